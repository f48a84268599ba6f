/*
 * Spreads inputs over outputs cyclically, and runs a functor over whole arrays of colours once
 * their shapes are checked.
 */
#include "color/core/stages/cmmFunctor.h"

#include "color/core/cmmStatus.h"

void cmmPassFunctor::evaluate(cmmInput_t in, cmmOutput_t out) {
    for (size_t i = 0; i < out.size(); ++i) {
        // Empty input gives zeros, which also avoids a modulo by 0.
        out[i] = in.empty() ? 0.0f : in[i % in.size()];
    }
}

void cmmFunctorCheckArrays(const cmmFunctor& functor, cmmArrayDesc_t<const float> from, cmmArrayDesc_t<float> to) {
    cmmRequire(from.channels >= functor.inputs() && to.channels >= functor.outputs() && to.count >= from.count,
               cmmStatus_t::BadArgument);
}

void cmmFunctorApplyArray(cmmFunctor& functor, cmmArrayDesc_t<const float> from, cmmArrayDesc_t<float> to) {
    cmmFunctorCheckArrays(functor, from, to);
    cmmArrayForEach(from, to, [&](const float* in, float* out) {
        // Channels beyond the functor's own counts are not passed on.
        functor.evaluate({in, functor.inputs()}, {out, functor.outputs()});
    });
}
