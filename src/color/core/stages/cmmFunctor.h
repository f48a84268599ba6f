#pragma once

#include <memory>
#include <span>

#include "color/core/cmmArray.h"
#include "color/core/cmmOwned.h"

using cmmInput_t = std::span<const float>;
using cmmOutput_t = std::span<float>;

// A transform stage: maps inputs() floats to outputs() floats, every channel on the scale 0..255.
//
// Evaluation may write scratch inside the functor, so one functor serves one thread at a time; clone() gives a
// deep, independent copy. It allocates nothing, and must accept `out` starting at the same address as `in`.
class cmmFunctor {
public:
    virtual ~cmmFunctor() = default;

    unsigned inputs() const { return inputs_; }
    unsigned outputs() const { return outputs_; }

    // The spans normally hold inputs() and outputs() values. A functor that accepts other sizes says so.
    virtual void evaluate(cmmInput_t in, cmmOutput_t out) = 0;
    virtual std::unique_ptr<cmmFunctor> clone() const = 0;
    // Restores the identity, where the stage has one.
    virtual void reset() {}

protected:
    cmmFunctor(unsigned inputs, unsigned outputs) : inputs_(inputs), outputs_(outputs) {}
    cmmFunctor(const cmmFunctor&) = default;
    cmmFunctor& operator=(const cmmFunctor&) = default;

    void setPorts(unsigned inputs, unsigned outputs) {
        inputs_ = inputs;
        outputs_ = outputs;
    }

private:
    unsigned inputs_;
    unsigned outputs_;
};

using cmmFunctorPtr = cmmOwned<cmmFunctor>;

// A stage that calls `callback(const float* in, float* out)`, whatever the sizes of the spans. What the callback
// captures by value is its parameter block and is copied with the stage.
template <class Callback>
class cmmCallback final : public cmmCloneable<cmmCallback<Callback>, cmmFunctor> {
public:
    cmmCallback(unsigned inputs, unsigned outputs, Callback callback)
        : cmmCloneable<cmmCallback, cmmFunctor>(inputs, outputs), callback_(std::move(callback)) {}

    void evaluate(cmmInput_t in, cmmOutput_t out) override { callback_(in.data(), out.data()); }

private:
    Callback callback_;
};

template <class Callback>
cmmFunctorPtr cmmCallbackFunctorCreate(unsigned inputs, unsigned outputs, Callback callback) {
    return cmmCallback<Callback>(inputs, outputs, std::move(callback));
}

// Copies its inputs to its outputs, repeating them across a wider output. Accepts spans of any size.
class cmmPassFunctor final : public cmmCloneable<cmmPassFunctor, cmmFunctor> {
public:
    cmmPassFunctor(unsigned inputs, unsigned outputs) : cmmCloneable(inputs, outputs) {}

    void evaluate(cmmInput_t in, cmmOutput_t out) override;
};

// Throws BadArgument unless the arrays have the functor's channels and `to` has room for every colour of `from`.
void cmmFunctorCheckArrays(const cmmFunctor& functor, cmmArrayDesc_t<const float> from, cmmArrayDesc_t<float> to);

// Evaluates the functor for every colour of `from`. The two may be the same array.
void cmmFunctorApplyArray(cmmFunctor& functor, cmmArrayDesc_t<const float> from, cmmArrayDesc_t<float> to);

// Calls `callback(const float* in, float* out)` for every colour of `from`.
template <class Callback>
void cmmArrayForEach(cmmArrayDesc_t<const float> from, cmmArrayDesc_t<float> to, Callback&& callback) {
    for (size_t i = 0; i < from.count; ++i) {
        callback(from[i].data(), to[i].data());
    }
}
