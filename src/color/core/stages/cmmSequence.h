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

// One step of a chain, in place: `stage` takes the first of the `width` values and those it does not read move
// behind its outputs. Returns the new width. `values` must have room for the stage's inputs and for the result.
size_t cmmChainStep(cmmFunctor& stage, float* values, size_t width);

// The width that cmmChainStep returns.
constexpr size_t cmmChainWidth(size_t width, size_t inputs, size_t outputs) {
    return width > inputs ? width - inputs + outputs : outputs;
}
