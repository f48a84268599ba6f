// The tone curve of additive devices.
#pragma once

#include <optional>

#include "color/core/icc/cmmTagStages.h"
#include "color/core/stages/cmmPointMap.h"

// On 0..1: (gain x + offset)^gamma from the transition point up, linearGain x below it. A negative base counts as 0.
struct cmmToneParams_t {
    float gamma = 1;
    float offset = 0;
    float gain = 1;
    float linearGain = 1;
    float transition = 0;

    double operator()(double x) const {
        return x >= transition ? std::pow(std::max(x * gain + offset, 0.0), gamma) : x * linearGain;
    }
};

using cmmRgbTones_t = std::array<cmmToneParams_t, 3>;

inline bool cmmIsToneEntry(cmmInput_t deviceValues) { return deviceValues[0] < 0; }

// The same curve multiplied so that it ends at 1. Throws UnusableData when it gives no light there.
cmmToneParams_t cmmToneNormalise(cmmToneParams_t tone);

// The curve of the last tone entry among a display's samples, normalised. Its toe ends where the power branch starts.
std::optional<cmmToneParams_t> cmmToneEntryFind(const cmmPointMap& samples);

// Appends the tone curves and then the matrix from linear RGB to XYZ, or their inverses the other way round. An
// inverse curve changes branches at linearGain x transition. Throws SingularMatrix.
void cmmAdditiveStagesAdd(cmmSequence& chain, const cmmRgbTones_t& tones, const cmmMatrix3_t& matrix,
                          cmmDirection_t direction);
