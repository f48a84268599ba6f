/*
 * Prepares tone curves for use in a colour chain: scales their parameters so that they end at 1,
 * reads them from a marked sample, and appends them with a matrix as stages for either direction.
 */
#include "color/wcs/models/cmmTone.h"

#include "color/core/stages/cmmMatrix.h"

cmmToneParams_t cmmToneNormalise(cmmToneParams_t tone) {
    const double end = tone(1);
    cmmRequire(std::isnormal(end) && end > 0 && tone.gamma > 0, cmmStatus_t::UnusableData);
    // Gain and offset act inside the power, so they are divided by the root, the linear part by
    // the end itself. With gamma 2 and an end of 4, that is 2 and 4.
    const double root = std::pow(end, 1.0 / tone.gamma);
    tone.gain = static_cast<float>(tone.gain / root);
    tone.offset = static_cast<float>(tone.offset / root);
    tone.linearGain = static_cast<float>(tone.linearGain / end);
    return tone;
}

std::optional<cmmToneParams_t> cmmToneEntryFind(const cmmPointMap& samples) {
    // Searched backwards, so the last entry wins.
    for (size_t i = samples.count(); i-- > 0;) {
        const cmmInput_t in = samples.inputArray()[i];
        const cmmInput_t out = samples.outputArray()[i];
        if (cmmIsToneEntry(in)) {
            cmmToneParams_t tone{in[1], in[2], out[0]};
            if (const float transition = out[1]; transition > 0) {
                // Makes the linear part meet the power curve at the transition, so it is computed
                // before transition is set.
                tone.linearGain = static_cast<float>(tone(transition) / transition);
                tone.transition = transition;
            }
            return cmmToneNormalise(tone);
        }
    }
    return std::nullopt;
}

void cmmAdditiveStagesAdd(cmmSequence& chain, const cmmRgbTones_t& tones, const cmmMatrix3_t& matrix,
                          cmmDirection_t direction) {
    cmmCurve curves(3, 5, cmmCurveKind_t::Gamma);
    for (unsigned c = 0; c < 3; ++c) {
        const cmmToneParams_t& tone = tones[c];
        size_t row = 0;
        for (const float parameter : {tone.gamma, tone.gain, tone.offset, tone.linearGain, tone.transition}) {
            curves.at(row++, 0, c) = 255 * parameter;
        }
    }
    if (direction == cmmDirection_t::Forward) {
        chain.append(std::move(curves));
        chain.append(cmmMatrix(matrix));
    } else {
        // The inverse undoes the matrix first, then the curves.
        curves.invert();
        chain.append(cmmMatrix(cmmInvert(matrix)));
        chain.append(std::move(curves));
    }
}
