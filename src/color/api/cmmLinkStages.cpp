/*
 * Builds the functors that a link adds around its profile tables: grey axes, the gamut warning,
 * and the upkeep of black and of pure colorants. The factories do the preparation once, such as
 * reading the destination's table, and the lambdas they return then run per colour. The
 * preservation lambdas find the converted colour at the front of their input and the carried copy
 * right behind it. The CMYK ones measure the converted colour through the destination's own
 * rendering before they touch an ink, then search for inks that print that measurement again.
 */
#include "color/api/cmmLinkStages.h"

#include "color/api/cmmLink.h"
#include "color/core/spaces/cmmSpace.h"
#include "color/core/stages/cmmLabDistance.h"

namespace {

using Cmyk = std::array<float, 4>;
using Triple = std::array<float, 3>;

constexpr unsigned kBlack = 3;

Cmyk cmykAt(const float* values) { return {values[0], values[1], values[2], values[3]}; }

float largestColorant(const float* cmyk) { return std::max({cmyk[0], cmyk[1], cmyk[2]}); }

// From the destination's CMYK to the colour that it prints.
cmmSequence innerRendering(const cmmProfile& destination, cmmSignature_t space) {
    // The colorimetric table is preferred because the stages compare printed colours; "A2B0"
    // stands in where a profile has no "A2B1".
    const cmmSignature_t tag = destination.findTag(cmnTag("A2B1")) ? cmnTag("A2B1") : cmnTag("A2B0");
    cmmSequence rendering = cmmLutTagRead(destination, tag, cmmDirection_t::Forward);
    // The table ends in the profile's own connection space, so this step lets the callers work in
    // Lab or Luv whichever that is.
    cmmSpaceConvertBuild(rendering, destination.header().pcs, space);
    return rendering;
}

// Evaluating needs a non-const functor, which is why the lambdas that capture a rendering are
// mutable.
Triple render(cmmFunctor& rendering, cmmInput_t input) {
    Triple color;
    rendering.evaluate(input, color);
    return color;
}

bool isSubtractive(cmmSignature_t space) {
    return space == kCmmCmy || space == kCmmCmyk || space == cmmColorantSpace(4);
}

// Which of the first three channels carry no colorant, for a colour whose other channels are all alike.
std::array<bool, 3> unusedColorants(const float* color, cmmDeviceSpace_t space) {
    const bool subtractive = isSubtractive(space.signature);
    // Real black ink means the colour is no pure primary or secondary, so nothing counts as
    // unused. The channel count is tested first because a CMY colour has no fourth value to read.
    if (subtractive && space.channels > kBlack && color[kBlack] > 0.1f) {
        return {};
    }
    std::array<bool, 3> unused{};
    float first = 0;
    float sum = 0;
    float used = 0;
    for (unsigned c = 0; c < 3; ++c) {
        // On an additive scale full light is what leaves a colorant out, so 255 in RGB plays the
        // part of 0 in CMYK.
        unused[c] = subtractive ? color[c] < 0.1f : color[c] > 254.9f;
        if (!unused[c]) {
            first = used == 0 ? color[c] : first;
            sum += color[c];
            ++used;
        }
    }
    // Two used channels must be nearly equal to make a pure secondary. CMYK (200, 200, 0, 0) has
    // the mean 200, equal to the first, and yellow is reported unused; (200, 100, 0, 0) has the
    // mean 150, 50 away from the first, and nothing is reported.
    return used >= 2 && std::abs(sum / used - first) > 0.1f ? std::array<bool, 3>{} : unused;
}

}  // namespace

cmmFunctorPtr cmmGrayStage(cmmSignature_t pcs, cmmDirection_t direction) {
    cmmRequire(pcs == kCmmXyz || pcs == kCmmLab, cmmStatus_t::SpaceMismatch);
    const bool isXyz = pcs == kCmmXyz;
    if (direction == cmmDirection_t::Inverse) {
        // White has its Y near the middle of the XYZ encoding, about 127.5 on the 0..255 scale, so
        // doubling brings it to 255. In Lab the lightness is the grey level already.
        return cmmCallbackFunctorCreate(3, 1, [=](const float* in, float* out) { *out = isXyz ? 2 * in[1] : in[0]; });
    }
    return cmmCallbackFunctorCreate(1, 3, [=](const float* in, float* out) {
        const float level = in[0];
        for (unsigned c = 0; c < 3; ++c) {
            // Grey in XYZ is the D50 white scaled by the level; in Lab it is the level with both
            // chroma channels at 128, their neutral point.
            out[c] = isXyz ? level * kCmmD50[c] / 255 : c == 0 ? level : 128;
        }
    });
}

cmmFunctorPtr cmmGamutWarningStage(const cmmProfile& destination) {
    const cmmProfile lab = cmmSpaceProfileCreate(kCmmLab);
    const cmmProfile* const profiles[] = {&lab, &destination, &lab};
    // Three profiles make two pairs, and both need an intent here, or the link would fall back on
    // the source profile's own.
    const cmmIntent_t intents[] = {cmmIntent_t::Relative, cmmIntent_t::Relative};
    return cmmCallbackFunctorCreate(
        3, 3, [roundTrip = cmmLinkBuild(profiles, intents, {}).chain](const float* in, float* out) mutable {
            // A colour that the destination can print returns from the round trip nearly unmoved,
            // so the distance tells how far out of gamut it lies. At distance 16 the fade is (256
            // - 64) / 336 = 0.57, and a chroma channel of 198 drops to 158.
            const float squared = cmmSquaredDistance(render(roundTrip, {in, 3}), {in, 3});
            // The chroma fades between the distances 8 and 20.
            const float fade = cmmClamp((squared - 64) / 336, 0.0f, 1.0f);
            out[0] = in[0];
            out[1] = in[1] + (128 - in[1]) * fade;
            out[2] = in[2] + (128 - in[2]) * fade;
        });
}

cmmFunctorPtr cmmPreserveKOnlyStage(const cmmProfile& destination) {
    return cmmCallbackFunctorCreate(
        8, 4, [rendering = innerRendering(destination, kCmmLab)](const float* in, float* out) mutable {
            Cmyk color = cmykAt(in);
            const float* source = in + 4;
            // Less than 1 in total on the 0..255 scale counts as no coloured ink, so blank paper
            // takes this branch too.
            if (source[0] + source[1] + source[2] < 1) {
                // The lightness has to be measured before the inks are cleared, since it is the
                // goal of the search for black.
                const float lightness = render(rendering, color)[0];
                color = {};
                color[kBlack] = cmmMatchLightness(rendering, color, 0, lightness).lastTrial;
            }
            std::ranges::copy(color, out);
        });
}

cmmFunctorPtr cmmPreserveNeutralsStage(const cmmProfile& destination) {
    return cmmCallbackFunctorCreate(
        7, 4, [rendering = innerRendering(destination, kCmmLab)](const float* in, float* out) mutable {
            Cmyk color = cmykAt(in);
            const float* lab = in + 4;
            const float chroma = std::hypot(lab[1] - 128, lab[2] - 128);
            // The neutral zone narrows from a chroma of 30 at black to 10 at white. It therefore
            // stays above 3, and the division by threshold - 3 below cannot meet zero.
            const float threshold = 30 - 20 * lab[0] / 255;
            if (chroma < threshold) {
                const float lightness = render(rendering, color)[0];
                for (unsigned c = 0; c < 3; ++c) {
                    // The factor reaches 1 at the threshold, so there is no jump to the colours
                    // left alone outside it. At lightness 127.5 the threshold is 20, and a chroma
                    // of 10 keeps 7/17 of the coloured inks: 100 becomes about 41.
                    color[c] *= chroma > 3 ? (chroma - 3) / (threshold - 3) : 0;
                }
                // The ends of the lightness scale get full black or none without a search.
                color[kBlack] = lab[0] < 0.5f ? 255
                                : lab[0] > 254.5f
                                    ? 0
                                    : cmmMatchLightness(rendering, color, in[kBlack], lightness).nextTrial;
            }
            std::ranges::copy(color, out);
        });
}

cmmFunctorPtr cmmKeepBlackStage(const cmmProfile& destination) {
    cmmSequence rendering = innerRendering(destination, kCmmLuv);
    const cmmLabDistanceParams_t distance{
        .outputSpace = kCmmLuv, .comparisonSpace = kCmmLuv, .searchAllInputs = true, .plainDistance = true};
    // The inverse is built while the rendering is still intact; the capture below moves it away.
    cmmInverseFunctor inverse(cmmLabDistance(rendering, distance), 1.0f / 255, 2);
    return cmmCallbackFunctorCreate(
        8, 4, [rendering = std::move(rendering), inverse = std::move(inverse)](const float* in, float* out) mutable {
            Cmyk color = cmykAt(in);
            const float* source = in + 4;
            const float total = source[kBlack] + largestColorant(source);
            const Triple target = render(rendering, color);
            // Black starts at the source's share of the largest converted colorant. Source (60,
            // 40, 20, 180) has the share 180 / 240 = 0.75, so a largest colorant of 200 gives
            // black 150. A blank source would divide by zero and uses its tiny total as the share
            // instead. The target was rendered beforehand, from the unchanged colour.
            color[kBlack] = (total > 0.0001f ? source[kBlack] / total : total) * largestColorant(in);
            inverse.refine(target, color);
            std::ranges::copy(color, out);
        });
}

cmmFunctorPtr cmmPurePrimariesStage(cmmDeviceSpace_t source, cmmDeviceSpace_t destination) {
    const unsigned outputs = destination.channels;
    const float blank = isSubtractive(destination.signature) ? 0 : 255;
    return cmmCallbackFunctorCreate(outputs + source.channels, outputs, [=](const float* in, float* out) {
        // Channels correspond by index, red to cyan and so on. RGB yellow (255, 255, 0) leaves the
        // first two unused, so a CMYK result gets cyan and magenta 0 and keeps its yellow and
        // black. A source of fewer than three channels changes nothing.
        const auto unused = source.channels >= 3 ? unusedColorants(in + outputs, source) : std::array<bool, 3>{};
        for (unsigned c = 0; c < outputs; ++c) {
            out[c] = c < unused.size() && unused[c] ? blank : in[c];
        }
    });
}
