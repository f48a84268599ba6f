/*
 * Runs a list of functors through one scratch buffer, each on the result of the one before or each
 * on its own slice of the input. Stages are added through insert, which sets the port counts and
 * sizes the buffer for evaluate. The input is copied to scratch_ before a stage runs, so in and
 * out may share memory.
 */
#include "color/core/stages/cmmSequence.h"

void cmmSequence::insert(size_t index, cmmFunctorPtr stage) {
    stages_.insert(stages_.begin() + static_cast<ptrdiff_t>(index), std::move(stage));

    unsigned inputSum = 0;
    unsigned outputSum = 0;
    // Stages of 3 to 4 and 4 to 3 channels make a chain of 3 to 3 with a scratch of 14, or side by
    // side 7 to 7.
    for (const cmmFunctorPtr& each : stages_) {
        inputSum += each->inputs();
        outputSum += each->outputs();
    }
    if (mode_ == Mode::SideBySide) {
        setPorts(inputSum, outputSum);
        scratch_.resize(inputSum);
    } else {
        setPorts(stages_.front()->inputs(), stages_.back()->outputs());
        // One half for as many values as the stages can read, the other for as many as they can add.
        scratch_.resize(2 * size_t{std::max(inputSum, outputSum)});
    }
}

void cmmSequence::splice(cmmSequence&& other) {
    // other must be a different sequence, because append grows the list it adds to. The stages now
    // run in this sequence's mode.
    for (cmmFunctorPtr& stage : other.stages_) {
        append(std::move(stage));
    }
    other.stages_.clear();
}

void cmmSequence::evaluate(cmmInput_t in, cmmOutput_t out) {
    if (stages_.empty()) {
        for (size_t i = 0; i < out.size(); ++i) {
            out[i] = i < in.size() ? in[i] : 0.0f;
        }
    } else if (mode_ == Mode::Chained) {
        _evaluateChained(in, out);
    } else {
        _evaluateSideBySide(in, out);
    }
}

void cmmSequence::_evaluateChained(cmmInput_t in, cmmOutput_t out) {
    size_t width = std::min(in.size(), scratch_.size() / 2);
    for (size_t i = 0; i < width; ++i) {
        scratch_[i] = in[i];
    }
    for (const cmmFunctorPtr& stage : stages_) {
        // Four values through a stage of 3 inputs and 1 output leave two: the output and the
        // unread fourth.
        width = cmmChainStep(scratch_.data(), width, stage->inputs(), stage->outputs(),
                             [&stage](cmmInput_t from, cmmOutput_t to) { stage->evaluate(from, to); });
    }
    for (size_t i = 0; i < out.size(); ++i) {
        out[i] = i < width ? scratch_[i] : 0.0f;
    }
}

void cmmSequence::_evaluateSideBySide(cmmInput_t in, cmmOutput_t out) {
    // A stage that widens its slice would otherwise overwrite the input of the next when evaluated in place.
    for (size_t i = 0; i < std::min(in.size(), scratch_.size()); ++i) {
        scratch_[i] = in[i];
    }
    const float* from = scratch_.data();
    size_t written = 0;
    for (const cmmFunctorPtr& stage : stages_) {
        // A stage whose outputs do not fit ends the run, and the rest of out keeps its values.
        if (written + stage->outputs() > out.size()) {
            break;
        }
        stage->evaluate({from, stage->inputs()}, out.subspan(written, stage->outputs()));
        from += stage->inputs();
        written += stage->outputs();
    }
}

void cmmSequence::reset() {
    for (const cmmFunctorPtr& stage : stages_) {
        stage->reset();
    }
}
