/*
 * Builds the chain of stages that turns one colour encoding into another, and reports how many
 * channels a signature has. A constant table describes a tree of encodings, and a conversion walks
 * up it from the source and down to the target, one stage per edge. cmmSpaceConvertBuild checks
 * both signatures first, because the walk relies on each being XYZ or in the table. Direct stages
 * between sRGB and scRGB bypass the tree.
 */
#include "color/core/spaces/cmmSpace.h"

#include "color/core/spaces/cmmSpectral.h"

namespace {

using Kernel = void (*)(const float*, float*);

// The encodings form a tree whose root is XYZ; each is one step away from its parent.
struct Encoding {
    cmmSignature_t space;
    cmmSignature_t parent;
    Kernel toParent;
    Kernel fromParent;
};

// Built once, at the first use, and shared by both spectral directions: daylight of 5000 K and the
// 1931 observer.
const cmmSpectralSetup_t& defaultSpectralSetup() {
    static const cmmSpectralSetup_t kSetup;
    return kSetup;
}

// A parent must be XYZ or have a row of its own, or addPath cannot go on from it. cmmWithDefaults
// is needed because a plain function pointer loses default arguments.
constexpr Encoding kEncodings[] = {
    {kCmmLab, kCmmXyz, cmmWithDefaults<cmmLabToXyz>, cmmWithDefaults<cmmXyzToLab>},
    {kCmmLuv, kCmmXyz, cmmWithDefaults<cmmLuvToXyz>, cmmWithDefaults<cmmXyzToLuv>},
    {kCmmJab, kCmmXyz, cmmWithDefaults<cmmCam02Inverse>, cmmWithDefaults<cmmCam02Forward>},
    {kCmmScrgb, kCmmXyz, cmmWithDefaults<cmmScrgbToXyz>, cmmWithDefaults<cmmXyzToScrgb>},
    {kCmmSrgb, kCmmXyz, cmmWithDefaults<cmmSrgbToXyz>, cmmWithDefaults<cmmXyzToSrgb>},
    {kCmmYxy, kCmmXyz, cmmYxyToXyz, cmmXyzToYxy},
    {kCmmLch, kCmmLab, cmmLchToLab, cmmLabToLch},
    {kCmmLchuv, kCmmLuv, cmmLchToLab, cmmLabToLch},
    {kCmmJch, kCmmJab, cmmLchToLab, cmmLabToLch},
    {kCmmYcc, kCmmSrgb, cmmYccToSrgb, cmmSrgbToYcc},
    {kCmmSpectrum, kCmmXyz, [](const float* in, float* out) { cmmSpectrumToXyz(in, out, defaultSpectralSetup()); },
     [](const float* in, float* out) { cmmXyzToSpectrum(in, out, defaultSpectralSetup()); }},
};

// Null for XYZ itself and for the spaces that need a profile.
const Encoding* findEncoding(cmmSignature_t space) {
    const auto found = std::ranges::find(kEncodings, space, &Encoding::space);
    return found != std::end(kEncodings) ? found : nullptr;
}

void addStep(std::vector<cmmFunctorPtr>& stages, cmmSignature_t from, cmmSignature_t to, Kernel kernel) {
    stages.push_back(cmmCallbackFunctorCreate(cmmSpaceChannels(from), cmmSpaceChannels(to), kernel));
}

// Climbs from `from` and descends to `to`, through XYZ only when they share no nearer ancestor.
void addPath(std::vector<cmmFunctorPtr>& stages, cmmSignature_t from, cmmSignature_t to) {
    if (from == to) {
        return;
    }
    const Encoding* source = findEncoding(from);
    const Encoding* target = findEncoding(to);
    // Climbs unless the target hangs directly below `from`. XYZ has no row, so from there the walk
    // descends, and the target is then never null. Lch to Jch climbs to Lab and XYZ; the descent
    // recurses first, so that Jab is added before Jch.
    if (source && !(target && target->parent == from)) {
        addStep(stages, from, source->parent, source->toParent);
        addPath(stages, source->parent, to);
    } else {
        addPath(stages, from, target->parent);
        addStep(stages, target->parent, to, target->fromParent);
    }
}

std::vector<cmmFunctorPtr> conversionStages(cmmSignature_t from, cmmSignature_t to) {
    std::vector<cmmFunctorPtr> stages;
    if (from == kCmmScrgb && to == kCmmSrgb) {
        addStep(stages, from, to, cmmScrgbToSrgb);
    } else if ((from == kCmmSrgb || from == kCmmYcc) && to == kCmmScrgb) {
        // Adds the step from YCC to sRGB, and nothing when `from` is sRGB already.
        addPath(stages, from, kCmmSrgb);
        addStep(stages, kCmmSrgb, to, cmmSrgbToScrgb);
    } else {
        addPath(stages, from, to);
    }
    return stages;
}

}  // namespace

bool cmmSpaceTest(cmmSignature_t space) { return space == kCmmXyz || findEncoding(space); }

unsigned cmmExportSpaceChannels(cmmSignature_t space) {
    switch (space) {
        case kCmmGray: return 1;
        case kCmmCmyk: return 4;
        case cmnTag("MCH6"): return 6;
        case kCmmSpectrum: return 0;
        case kCmmCmy:
        case kCmmRgb:
        case cmnTag("HSV "):
        case cmnTag("HLS "): return 3;
        default: break;
    }
    // A first character below '0' wraps to a huge unsigned number and fails the bound. Comparing
    // the whole signature rejects others that merely start with a fitting character.
    const unsigned colorants = (space >> 24) - '0';
    if (colorants <= 15 && space == cmmColorantSpace(colorants)) {
        return colorants;
    }
    return cmmSpaceTest(space) ? 3 : 0;
}

unsigned cmmSpaceChannels(cmmSignature_t space) {
    // Must come first: the exported count of a spectrum is 0, which would turn into 3 below.
    if (space == kCmmSpectrum) {
        return kCmmSpectrumSamples;
    }
    const unsigned channels = cmmExportSpaceChannels(space);
    return channels ? channels : 3;
}

void cmmSpaceConvertBuild(cmmSequence& chain, cmmSignature_t from, cmmSignature_t to, cmmChainEnd_t end) {
    // Returns before the check, so equal signatures are accepted even for a space that fails
    // cmmSpaceTest.
    if (from == to) {
        return;
    }
    cmmRequire(cmmSpaceTest(from) && cmmSpaceTest(to), cmmStatus_t::SpaceMismatch);
    size_t index = end == cmmChainEnd_t::Back ? chain.size() : 0;
    for (cmmFunctorPtr& stage : conversionStages(from, to)) {
        // Advancing the index keeps the order at the front too: two new stages land at 0 and 1,
        // ahead of the old ones.
        chain.insert(index++, std::move(stage));
    }
}

void cmmSequenceAddBlackScale(cmmSequence& chain, const cmmScaleParams_t& scale, cmmIntent_t intent) {
    if (intent != cmmIntent_t::Absolute) {
        chain.append(cmmKernelStage(intent == cmmIntent_t::Perceptual ? cmmBlackScaleEval : cmmWhiteScaleEval, scale));
    }
}
