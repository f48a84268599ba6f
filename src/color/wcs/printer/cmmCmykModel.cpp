/*
 * Models a CMYK press in both directions. Forward, it blends CMY models measured at several black
 * levels. For the inverse, it takes the black-free samples, replaces their colours by what they
 * print once black has been generated from them, and builds a Jab to CMY mesh on the result. A
 * lookup then finds CMY in that mesh, generates black with the same generator, optionally refines
 * the mixture, and applies the ink limit last.
 */
#include "color/wcs/printer/cmmCmykModel.h"

#include "color/core/spaces/cmmSpace.h"
#include "color/wcs/numerics/cmmCandidateScorer.h"
#include "color/wcs/printer/cmmBlackGenerator.h"

namespace {

constexpr float kRefineTolerance = 1 / 255.0f;
constexpr int kRefineStages = 4;

// Black has priority: it is cut only if it passes the limit by itself, and CMY share what is left.
// With a limit of 300 and all four at 255, black stays at 255 and CMY get 45 together, 15 each. A
// limit of 0 or less gives no ink at all.
cmmCmyk_t limitInk(cmmCmyk_t cmyk, double limit) {
    if (limit < 4 * 255 - 0.5) {
        cmyk[3] = cmmClamp(static_cast<float>(limit), 0.0f, cmyk[3]);
        std::ranges::copy(cmmInkLimitCompress(limit - cmyk[3], cmyk), cmyk.begin());
    }
    return cmyk;
}

// What CMYK values print within the ink limit, as XYZ with a neutral white and black.
class Press {
public:
    Press(const cmmDeviceModel_t& device, const cmmScaleParams_t& media)
        : model_(device), media_(media), inkLimit_(device.inkLimit) {}

    // The limit is applied before the model, so a mixture beyond it yields the colour of the
    // mixture that would really be laid down.
    cmmXyz_t print(const cmmCmyk_t& cmyk) {
        cmmXyz_t xyz;
        model_.evaluate(limitInk(cmyk, inkLimit_), xyz);
        cmmBlackScaleEval(xyz.data(), xyz.data(), media_);
        return xyz;
    }

private:
    cmmCmykModel_t model_;
    cmmScaleParams_t media_;
    double inkLimit_;
};

// Places a colour between the white and a black.
class ToneScale {
public:
    ToneScale(const cmmXyz_t& white, const cmmXyz_t& black) : white_(cmmJabOf(white)[0]), black_(cmmJabOf(black)[0]) {
        // Keeps the divisor in operator() above 0.
        cmmRequire(white_ > black_, cmmStatus_t::UnusableData);
    }

    cmmTone_t operator()(cmmInput_t jab) const {
        // Neutral lies at 128 in a and b, and 181 is about the distance from there to a corner of
        // their plane. With white at 250 and black at 50, a lightness of 150 has darkness 127.5.
        // Colours beyond either end fall outside 0..255.
        return {(white_ - jab[0]) * 255 / (white_ - black_), 255 * std::hypot(jab[1] - 128, jab[2] - 128) / 181};
    }

    // The inverse of the darkness in operator().
    float lightnessAt(float darkness) const { return (255 - darkness) / 255 * (white_ - black_) + black_; }

private:
    float white_;
    float black_;
};

cmmGamutMesh_t cmyMesh(cmmPointMap prepared) {
    return cmmRgbPrinterModel_t(std::move(prepared), kCmmNoCmyLimit, true).mesh(kCmmPrinterMeshCells);
}

// From a grey level, 0 white to 255 black, to the C, M and Y that print it neutral.
cmmCurve cmmGreyAxisCurve(const cmmPointMap& blackFree) {
    auto [samples, media] = cmmPrinterSamplesPrepare(blackFree);
    // The scale ends at the black of the black-free samples themselves, so level 255 asks for a
    // grey that CMY can reach alone.
    const ToneScale scale(media.white, media.black);
    cmmGamutMesh_t mesh = cmyMesh(std::move(samples));
    cmmCurve axis(3, 256, cmmCurveKind_t::Bezier);
    for (size_t level = 0; level < axis.rows(); ++level) {
        const cmmJab_t grey = {scale.lightnessAt(static_cast<float>(level)), 128, 128};
        mesh.evaluate(grey, axis.table()[level].subspan(3 * cmmCurve::kY, 3));
    }
    axis.prepare();
    return axis;
}

// Gives each black-free sample the colour that its CMY print once black has been generated from them, drawn towards
// the luminance of the richest black by the share of the ink that black generation touches.
void cmmCmykSliceRetarget(cmmPointMap& blackFree, cmmBlackGenerator& generator, Press& press, const ToneScale& scale,
                          const cmmXyz_t& richBlack) {
    // The greys run at the tone of the richest black, to find the largest exchange on the neutral
    // ramp. That is the unit for the shares below.
    const cmmTone_t richTone = scale(cmmJabOf(richBlack));
    float mostExchanged = 0;
    for (int level = 0; level <= 255; ++level) {
        const auto grey = static_cast<float>(level);
        mostExchanged = std::max(mostExchanged, generator.generate({grey, grey, grey}, richTone).exchanged);
    }
    for (size_t sample = 0; sample < blackFree.count(); ++sample) {
        const cmmInput_t cmy = blackFree.inputArray()[sample];
        const cmmOutput_t target = blackFree.outputArray()[sample];
        // The tone comes from the sample's present colour, which must be read before the transform
        // below overwrites it.
        const auto [cmyk, exchanged] = generator.generate({cmy[0], cmy[1], cmy[2]}, scale(cmmJabOf(target)));
        const cmmXyz_t xyz = press.print(cmyk);
        const float share = mostExchanged > 0 ? exchanged / mostExchanged : 0;
        // Scales luminance to (1 - share) * Y + share * the rich black's Y. With share 0.5, Y 20
        // and a rich black of 4 the factor is 0.6 and Y becomes 12. One factor for X, Y and Z
        // keeps the chromaticity. A luminance of 0 is left alone, as it can't be divided by.
        const float factor = xyz[1] > 0 ? 1 - share + share * richBlack[1] / xyz[1] : 1;
        std::ranges::transform(xyz, target.begin(), [&](float value) { return value * factor; });
    }
}

cmmInverseFunctor refinementOf(Press press) {
    // The lambda owns its Press and is mutable because print() isn't const.
    cmmFunctorPtr toJab = cmmCallbackFunctorCreate(4, 3, [press](const float* in, float* out) mutable {
        cmmCam02Forward(press.print({in[0], in[1], in[2], in[3]}).data(), out);
    });
    return {cmmCandidateScorer_t(std::move(toJab), cmmScorerMode_t::Balanced), kRefineTolerance, kRefineStages};
}

struct Separation {
    cmmGamutMesh_t cmyInverse;
    cmmBlackGenerator generator;
    ToneScale scale;
    std::optional<cmmInverseFunctor> refinement;
    double inkLimit;

    // The mesh delivers CMY in the first three values and the Jab they stand for in the last
    // three. Tone and refinement use that Jab rather than the request, so a colour out of gamut is
    // treated as the printable one found for it.
    void operator()(const float* in, float* out) {
        float found[6];
        cmyInverse.evaluate({in, 3}, found);
        const cmmInput_t inGamut(found + 3, 3);
        cmmCmyk_t cmyk{};
        // Bare paper stays bare, whatever the black settings say.
        if (const cmmCmy_t cmy = {found[0], found[1], found[2]}; cmy != cmmCmy_t{}) {
            cmyk = generator.generate(cmy, scale(inGamut)).cmyk;
            if (refinement) {
                refinement->refine(inGamut, cmyk);
            }
        }
        // Refinement judged its mixtures through Press, which applies this same limit, so limiting
        // here gives the mixture it judged.
        std::ranges::copy(limitInk(cmyk, inkLimit), out);
    }
};

}  // namespace

cmmCmykModel_t::cmmCmykModel_t(const cmmDeviceModel_t& device)
    : cmmCloneable(4, 3), blackLevels_(cmmCmykBlackLevels(device.samples)) {
    for (const float level : blackLevels_) {
        // Each slice may hold the CMY that the ink limit leaves beside its black.
        slices_.emplace_back(cmmPrinterBlackSlice(device.samples, level), double{device.inkLimit} - level, true);
    }
}

void cmmCmykModel_t::evaluate(cmmInput_t in, cmmOutput_t out) {
    const float black = cmmClamp(in[3], blackLevels_.front(), blackLevels_.back());
    // The search leaves out the last level, so full black selects the last pair with share 1
    // instead of running past the end. With levels 0, 100 and 255, a black of 40 blends the first
    // two slices with share 0.4.
    const auto above = std::upper_bound(blackLevels_.begin(), blackLevels_.end() - 1, black);
    const auto upper = static_cast<size_t>(above - blackLevels_.begin());
    const float share = (black - above[-1]) / (above[0] - above[-1]);
    cmmXyz_t lighter;
    cmmXyz_t darker;
    slices_[upper - 1].evaluate(in.first(3), lighter);
    slices_[upper].evaluate(in.first(3), darker);
    for (unsigned c = 0; c < 3; ++c) {
        out[c] = lighter[c] * (1 - share) + darker[c] * share;
    }
}

cmmFunctorPtr cmmCmykModelInvert(const cmmDeviceModel_t& device, const cmmPreparedSamples_t& prepared,
                                 cmmIntent_t intent) {
    const auto& [white, black] = prepared.media;
    Press press(device, prepared.media);
    const cmmXyz_t richBlack = press.print({255, 255, 255, 255});
    cmmPointMap blackFree = cmmPrinterBlackSlice(prepared.samples, 0);
    // The grey axis must be taken before cmmCmykSliceRetarget() overwrites the samples, since it
    // describes CMY printed without black.
    cmmBlackGenerator generator(device, cmmGreyAxisCurve(blackFree));
    cmmCmykSliceRetarget(blackFree, generator, press, ToneScale(white, black), richBlack);

    // The samples are prepared again because retargeting has changed their colours, and with them
    // their white and black.
    Separation separation{cmyMesh(cmmPrinterSamplesPrepare(std::move(blackFree)).samples), std::move(generator),
                          ToneScale(white, richBlack), std::nullopt, device.inkLimit};
    if (intent == cmmIntent_t::Relative) {
        separation.refinement = refinementOf(std::move(press));
    }
    return cmmCallbackFunctorCreate(3, 4, std::move(separation));
}
