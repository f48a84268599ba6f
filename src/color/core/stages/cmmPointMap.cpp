/*
 * Keeps samples in two flat arrays that run in step, finds the nearest input by a linear scan, and
 * can pass the stored points through another functor.
 */
#include "color/core/stages/cmmPointMap.h"

#include "color/core/cmmStatus.h"

cmmPointMap::cmmPointMap(unsigned inputs, unsigned outputs, size_t count)
    : cmmCloneable(inputs, outputs), count_(count), inputs_(count * inputs), outputs_(count * outputs) {}

void cmmPointMap::append(cmmInput_t in, cmmInput_t out) {
    // Checked before either array grows, so a refused sample leaves both in step.
    cmmRequire(in.size() == inputs() && out.size() == outputs(), cmmStatus_t::BadArgument);
    inputs_.insert(inputs_.end(), in.begin(), in.end());
    outputs_.insert(outputs_.end(), out.begin(), out.end());
    ++count_;
}

void cmmPointMap::evaluate(cmmInput_t in, cmmOutput_t out) {
    size_t best = 0;
    // The largest squared distance within 0..255, for three inputs 195075. A sample must be
    // strictly nearer to win; otherwise the first one answers.
    float bestDistance = static_cast<float>(inputs()) * 255.0f * 255.0f;
    for (size_t k = 0; k < count_; ++k) {
        const float distance = cmmSquaredDistance(inputArray()[k], in);
        if (distance < bestDistance) {
            bestDistance = distance;
            best = k;
        }
    }
    for (unsigned c = 0; c < outputs(); ++c) {
        out[c] = count_ ? outputArray()[best][c] : 0.0f;
    }
}

void cmmPointMapApply(cmmPointMap& map, cmmFunctor& functor, cmmPointMapMode_t mode) {
    cmmFunctorApplyArray(functor, mode == cmmPointMapMode_t::InPlaceOnOutput ? map.outputArray() : map.inputArray(),
                         mode == cmmPointMapMode_t::InPlaceOnInput ? map.inputArray() : map.outputArray());
}
