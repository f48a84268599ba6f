#pragma once

#include <vector>

#include "color/core/stages/cmmFunctor.h"

// Measured samples: pairs of an input point and an output point, zero at first. As a functor it answers with the
// output of the nearest input point, the first among equally near ones.
class cmmPointMap final : public cmmCloneable<cmmPointMap, cmmFunctor> {
public:
    cmmPointMap() : cmmPointMap(0, 0, 0) {}
    cmmPointMap(unsigned inputs, unsigned outputs, size_t count);

    size_t count() const { return count_; }
    // Adds one sample; the spans hold inputs() and outputs() values.
    void append(cmmInput_t in, cmmInput_t out);

    cmmArrayDesc_t<float> inputArray() { return {inputs(), count_, inputs_.data()}; }
    cmmArrayDesc_t<float> outputArray() { return {outputs(), count_, outputs_.data()}; }
    cmmArrayDesc_t<const float> inputArray() const { return {inputs(), count_, inputs_.data()}; }
    cmmArrayDesc_t<const float> outputArray() const { return {outputs(), count_, outputs_.data()}; }

    void evaluate(cmmInput_t in, cmmOutput_t out) override;

private:
    size_t count_;
    std::vector<float> inputs_;
    std::vector<float> outputs_;
};

enum class cmmPointMapMode_t { InputToOutput, InPlaceOnInput, InPlaceOnOutput };

// Evaluates the functor once for every sample, in order.
void cmmPointMapApply(cmmPointMap& map, cmmFunctor& functor, cmmPointMapMode_t mode);
