#pragma once

#include <vector>

#include "color/core/stages/cmmFunctor.h"

// A list of stages, which it owns, run one after another or next to each other on consecutive channels.
//
// In a chain, channels that a stage does not read are carried behind its outputs, so a later, wider stage sees
// them again. A chain accepts spans of any size; without stages it copies and fills up with zeros.
class cmmSequence final : public cmmCloneable<cmmSequence, cmmFunctor> {
public:
    enum class Mode { Chained, SideBySide };

    explicit cmmSequence(Mode mode = Mode::Chained) : cmmCloneable(0, 0), mode_(mode) {}

    void append(cmmFunctorPtr stage) { insert(stages_.size(), std::move(stage)); }
    void insert(size_t index, cmmFunctorPtr stage);
    // Moves the stages of another chain to the end of this one.
    void splice(cmmSequence&& other);

    size_t size() const { return stages_.size(); }
    bool empty() const { return stages_.empty(); }
    cmmFunctor& stage(size_t index) const { return *stages_[index]; }

    // Gives an empty sequence its counts. Every insertion derives them from the stages again.
    using cmmFunctor::setPorts;

    void evaluate(cmmInput_t in, cmmOutput_t out) override;
    void reset() override;

private:
    void _evaluateChained(cmmInput_t in, cmmOutput_t out);
    void _evaluateSideBySide(cmmInput_t in, cmmOutput_t out);

    Mode mode_;
    std::vector<cmmFunctorPtr> stages_;
    std::vector<float> scratch_;
};

// How many values there are after a stage of these counts has run on `width` values.
constexpr size_t cmmChainWidth(size_t width, size_t inputs, size_t outputs) {
    return width > inputs ? width - inputs + outputs : outputs;
}

// One step of a chain, in place: `evaluate(in, out)` takes the first of the `width` values, and those it does not
// read move behind its outputs. Returns the new width. `values` must have room for the inputs and for the result.
template <class Evaluate>
size_t cmmChainStep(float* values, size_t width, size_t inputs, size_t outputs, Evaluate&& evaluate) {
    if (width > inputs && inputs < outputs) {
        std::copy_backward(values + inputs, values + width, values + width - inputs + outputs);
    }
    evaluate(cmmInput_t(values, std::min(width, inputs)), cmmOutput_t(values, outputs));
    if (width > inputs && inputs > outputs) {
        std::copy(values + inputs, values + width, values + outputs);
    }
    return cmmChainWidth(width, inputs, outputs);
}
