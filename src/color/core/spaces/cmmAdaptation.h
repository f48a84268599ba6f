// The matrices of additive devices.
#pragma once

#include "color/core/cmmMatrix3.h"

// From linear RGB to XYZ: the columns of `primaries`, scaled so that (1, 1, 1) gives `white`. Throws SingularMatrix.
constexpr cmmMatrix3_t cmmPrimariesMatrix(const cmmMatrix3_t& primaries, const cmmVector3_t& white) {
    return cmmScaleColumns(primaries, cmmMultiply(cmmInvert(primaries), white));
}

// The Bradford transform, which takes one white exactly onto another. Throws SingularMatrix when the source is no
// colour that all three cones see.
constexpr cmmMatrix3_t cmmWhiteAdaptMatrix(const cmmVector3_t& source, const cmmVector3_t& destination) {
    constexpr cmmMatrix3_t kCones = {{{0.8951, 0.2664, -0.1614}, {-0.7502, 1.7135, 0.0367}, {0.0389, -0.0685, 1.0296}}};
    const cmmVector3_t from = cmmMultiply(kCones, source);
    const cmmVector3_t to = cmmMultiply(kCones, destination);
    if (from[0] * from[1] * from[2] == 0) {
        throw cmmError(cmmStatus_t::SingularMatrix);
    }
    return cmmCompose(cmmScaleColumns(cmmInvert(kCones), {to[0] / from[0], to[1] / from[1], to[2] / from[2]}), kCones);
}
