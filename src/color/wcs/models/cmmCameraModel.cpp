/*
 * Turns measured patches of a camera or scanner into a functor from device values to XYZ. The
 * patches are converted once, and white, black and a mid grey are picked from them; these set the
 * scale and the tone exponent of each channel. Two polynomials are then fitted to the normalised
 * samples, and an evaluation blends their results by the mean device level before scaling to D50.
 * The fits happen at construction, so evaluating needs only the stored references and polynomials.
 */
#include "color/wcs/models/cmmCameraModel.h"

#include "color/wcs/numerics/cmmGrid.h"

namespace {

using Triple = std::array<float, 3>;

// The default chroma of 255 lets nearly any real patch win the first comparison in extremeOf().
struct Patch {
    Triple device{};
    Triple xyz{};
    float lightness = 0;
    float chroma = 255;
};

// An S-shaped curve on 0..1; the identity for an exponent of 1.
float shaped(double t, double exponent) {
    t = cmmClamp(t, 0.0, 1.0);
    return static_cast<float>((std::pow(t, 2 * exponent) + 1 - std::pow(1 - t, 2 / exponent)) / 2);
}

float share(float value, float low, float high) { return (value - low) / (high - low); }

std::vector<Patch> patchesOf(const cmmPointMap& samples) {
    std::vector<Patch> patches(samples.count());
    for (size_t i = 0; i < patches.size(); ++i) {
        Patch& patch = patches[i];
        std::ranges::copy(samples.inputArray()[i], patch.device.begin());
        std::ranges::copy(samples.outputArray()[i], patch.xyz.begin());
        Triple polar;
        cmmXyzToLab(patch.xyz.data(), polar.data());
        cmmLabToLch(polar.data(), polar.data());
        patch.lightness = polar[0];
        patch.chroma = polar[1];
    }
    return patches;
}

// The lightest patch (`sign` 1) or the darkest (-1); of nearly equal ones the more neutral. Its device values are
// then scaled until one of them reaches the most extreme value measured in its channel.
Patch extremeOf(const std::vector<Patch>& patches, float sign) {
    Patch extreme{.lightness = sign > 0 ? 0.0f : 255.0f};
    for (const Patch& patch : patches) {
        const float lead = sign * (patch.lightness - extreme.lightness);
        // With a patch of lightness 95 and chroma 4 held, one of 95.3 wins only if its chroma is
        // below 4, one of 95.6 in any case.
        if (lead > 0 && (patch.chroma < extreme.chroma || lead > 0.5f)) {
            extreme = patch;
        }
    }
    // One factor for the three channels keeps their ratios. If white is 240, 250, 245 and some
    // patch has 255 in the first channel, the factor is at least 1.0625. Channels at 0 are
    // skipped, as they cannot be divided by.
    float factor = 1;
    for (const Patch& patch : patches) {
        for (unsigned c = 0; c < 3; ++c) {
            if (extreme.device[c] > 0 && sign * (patch.device[c] / extreme.device[c] - factor) > 0) {
                factor = patch.device[c] / extreme.device[c];
            }
        }
    }
    for (float& value : extreme.device) {
        value *= factor;
    }
    return extreme;
}

// The neutral patch nearest to the middle lightness, or one a little further off that is more neutral.
Patch greyOf(const std::vector<Patch>& patches, const Patch& white, const Patch& black) {
    const float middle = (white.lightness + black.lightness) / 2;
    Patch grey{.lightness = white.lightness, .chroma = white.chroma};
    for (const Patch& patch : patches) {
        // With a middle of 50 and a grey of lightness 52 and chroma 2 held, a patch of 56 and
        // chroma 1 is 4 further off and still taken.
        const float excess = std::abs(patch.lightness - middle) - std::abs(grey.lightness - middle);
        if (patch.chroma < 3 && (excess < 0 || (excess < 5 && patch.chroma < grey.chroma))) {
            grey = patch;
        }
    }
    return grey;
}

// Two tricubic polynomials between normalised device values and shaped XYZ: one rules the shadows, and one, fitted
// to the samples mirrored through the centre of the cube, the highlights.
class cmmCameraModel_t final : public cmmCloneable<cmmCameraModel_t, cmmFunctor> {
public:
    explicit cmmCameraModel_t(const std::vector<Patch>& patches)
        : cmmCloneable(3, 3), white_(extremeOf(patches, 1)), black_(extremeOf(patches, -1)) {
        const Triple exponents = _exponents(greyOf(patches, white_, black_));
        cmmPointMap samples(3, 3, patches.size());
        for (unsigned c = 0; c < 3; ++c) {
            shape_[c] = 1.2f / exponents[c];
            for (size_t i = 0; i < patches.size(); ++i) {
                samples.inputArray()[i][c] = cmmClamp(_deviceShare(patches[i].device[c], c), 0.0f, 1.0f);
                samples.outputArray()[i][c] = shaped(_xyzShare(patches[i].xyz[c], c), exponents[c]);
            }
        }
        // This fit must come before the loop below, which overwrites the samples in place with
        // their mirror images.
        direct_ = _fit(samples);
        for (const cmmArrayDesc_t<float>& array : {samples.inputArray(), samples.outputArray()}) {
            std::ranges::for_each(array.samples(), [](float& value) { value = 1 - value; });
        }
        mirrored_ = _fit(samples);
    }

    // Shares below the black are raised to 0, but those above the white are kept, to be handled
    // through excess. The divisions by the white hold because the constructor has required its
    // device values to be above 0.
    void evaluate(cmmInput_t in, cmmOutput_t out) override {
        Triple level;
        for (unsigned c = 0; c < 3; ++c) {
            level[c] = std::max(_deviceShare(in[c], c), 0.0f);
        }
        // What is brighter than the white is scaled down into the cube, and its colour up again.
        const float excess = std::max(std::ranges::max(level), 1.0f);
        for (unsigned c = 0; excess > 1 && c < 3; ++c) {
            level[c] /= excess * white_.device[1] / white_.device[c];
        }
        Triple shadow;
        Triple highlight;
        direct_->evaluate(level, shadow);
        mirrored_->evaluate(Triple{1 - level[0], 1 - level[1], 1 - level[2]}, highlight);
        // The weight of the highlights: 0 at black, 1 at white. A low of 0.4 and a high of 0.5 at
        // a mean of 0.25 give 0.425.
        const float mean = (level[0] + level[1] + level[2]) / 3;
        for (unsigned c = 0; c < 3; ++c) {
            const float low = cmmClamp(shadow[c], 0.0f, 1.0f);
            const float high = 1 - cmmClamp(highlight[c], 0.0f, 1.0f);
            out[c] = shaped(low + (high - low) * mean, shape_[c]) * kCmmD50[c] * excess * white_.xyz[1] / kCmmD50[1];
        }
    }

private:
    float _deviceShare(float value, unsigned c) const { return share(value, black_.device[c], white_.device[c]); }
    float _xyzShare(float value, unsigned c) const { return share(value, black_.xyz[c], white_.xyz[c]); }

    Triple _exponents(const Patch& grey) const {
        Triple exponents;
        for (unsigned c = 0; c < 3; ++c) {
            // Keeps the divisors in share() above 0. With no patches at all, white stays at 0 and
            // fails here too.
            cmmRequire(white_.device[c] > std::max(black_.device[c], 0.0f) && white_.xyz[c] > black_.xyz[c],
                       cmmStatus_t::UnusableData);
            const float device = _deviceShare(grey.device[c], c);
            const float light = _xyzShare(grey.xyz[c], c);
            // Strictly between 0 and 1, both logarithms are finite and negative, so the exponent
            // is positive. A device share of 0.5 with a light share of 0.25 gives 1, which makes
            // shaped() the identity.
            const bool between = device > 0 && device < 1 && light > 0 && light < 1;
            exponents[c] = between ? 2 * std::log(device) / std::log(light) : 2;
        }
        return exponents;
    }

    static cmmFunctorPtr _fit(const cmmPointMap& samples) {
        // Four coefficients along each of three axes make 4 * 4 * 4 = 64 per output.
        cmmGrid polynomial = cmmGridCreate(3, 3, 4, CMM_GRID_POLYNOMIAL);
        cmmTableFit(polynomial, samples.inputArray(), samples.outputArray());
        return polynomial;
    }

    Patch white_;
    Patch black_;
    Triple shape_;
    cmmFunctorPtr direct_;
    cmmFunctorPtr mirrored_;
};

}  // namespace

void cmmCameraModelBuild(cmmSequence& chain, const cmmDeviceModel_t& device, cmmDirection_t direction) {
    cmmRequire(direction == cmmDirection_t::Forward, cmmStatus_t::UnsupportedKind);
    chain.append(cmmCameraModel_t(patchesOf(device.samples)));
}
