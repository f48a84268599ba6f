#include "color/wcs/models/cmmDisplayModel.h"

#include "color/core/spaces/cmmAdaptation.h"
#include "color/wcs/numerics/cmmBoundedInverse.h"

namespace {

using Triple = std::array<float, 3>;

struct Grey {
    float level;
    cmmVector3_t xyz;
};

struct Measurements {
    std::array<std::vector<cmmVector3_t>, 3> ramps;
    std::vector<Grey> greys;
    cmmVector3_t white = cmmVector3(kCmmD50.data());
    Triple black{};
};

// Loading a profile runs the fits, so their cost must not grow with whatever a job supplies.
template <class Sample>
void thinOut(std::vector<Sample>& samples) {
    constexpr size_t kMaxSamples = 256;
    if (samples.size() > kMaxSamples) {
        for (size_t i = 0; i < kMaxSamples; ++i) {
            samples[i] = samples[i * (samples.size() - 1) / (kMaxSamples - 1)];
        }
        samples.resize(kMaxSamples);
    }
}

Measurements classify(const cmmPointMap& samples) {
    Measurements measured;
    for (size_t i = 0; i < samples.count(); ++i) {
        const cmmInput_t rgb = samples.inputArray()[i];
        const cmmVector3_t xyz = cmmVector3(samples.outputArray()[i].data());
        if (cmmIsToneEntry(rgb)) {
            continue;
        }
        const auto lit = std::ranges::count_if(rgb, [](float level) { return level > 0; });
        if (lit == 0) {
            cmmStore(xyz, measured.black.data());
        } else if (lit == 1) {
            measured.ramps[static_cast<size_t>(std::ranges::max_element(rgb) - rgb.begin())].push_back(xyz);
        } else if (std::ranges::min(rgb) >= 255) {
            measured.white = xyz;
        }
        if (rgb[0] == rgb[1] && rgb[1] == rgb[2]) {
            measured.greys.push_back({rgb[0], xyz});
        }
    }
    std::ranges::for_each(measured.ramps, thinOut<cmmVector3_t>);
    thinOut(measured.greys);
    return measured;
}

struct Chromaticity {
    double x = 0;
    double y = 0;
    double scatter = 0;  // the sum of the samples' squared distances from the mean
    size_t count = 0;
};

// The mean chromaticity of a ramp once the flare is taken away. Samples that are no brighter than it do not count.
Chromaticity chromaticityOf(const std::vector<cmmVector3_t>& ramp, const float* flare) {
    Chromaticity mean;
    for (const cmmVector3_t& xyz : ramp) {
        const double sum = xyz[0] - flare[0] + xyz[1] - flare[1] + xyz[2] - flare[2];
        if (sum > std::numeric_limits<float>::epsilon()) {
            const double dx = (xyz[0] - flare[0]) / sum - mean.x;
            const double dy = (xyz[1] - flare[1]) / sum - mean.y;
            const auto count = static_cast<double>(++mean.count);
            mean.x += dx / count;
            mean.y += dy / count;
            mean.scatter += (dx * dx + dy * dy) * (count - 1) / count;
        }
    }
    return mean;
}

// The three parameters within the bounds that bring the `count` values of `residuals(parameters, out)` nearest to 0.
//
// The minimiser takes its slopes over steps of 0.1, so it is given the parameters in thousandths.
template <class Residuals>
Triple minimise(size_t count, Residuals residuals, const Triple& start, const Triple& lower, const Triple& upper) {
    constexpr float kUnits = 1000;
    const auto scaled = [](const float* p, float factor) {
        return Triple{p[0] * factor, p[1] * factor, p[2] * factor};
    };
    const auto forward = [&](const float* in, float* out) { residuals(scaled(in, 1 / kUnits), out); };
    cmmBoundedInverse_t minimiser(cmmCallbackFunctorCreate(3, static_cast<unsigned>(count), forward),
                                  scaled(lower.data(), kUnits), scaled(upper.data(), kUnits), {.iterationLimit = 200});
    Triple point = scaled(start.data(), kUnits);
    minimiser.evaluate(std::vector<float>(count), point);
    return scaled(point.data(), 1 / kUnits);
}

// The flare is the black under which each ramp keeps one chromaticity. Returns the primaries as columns.
cmmMatrix3_t fitPrimaries(const Measurements& measured) {
    const auto cmmDisplayChromaCost = [&](const Triple& flare, float* scatters) {
        for (const auto& ramp : measured.ramps) {
            *scatters++ = static_cast<float>(chromaticityOf(ramp, flare.data()).scatter);
        }
    };
    const Triple flare = minimise(3, cmmDisplayChromaCost, measured.black, {0, 0, 0}, {255, 255, 255});
    cmmMatrix3_t primaries;
    for (unsigned c = 0; c < 3; ++c) {
        const Chromaticity mean = chromaticityOf(measured.ramps[c], flare.data());
        cmmRequire(mean.count > 0, cmmStatus_t::UnusableData);
        primaries[c] = {mean.x, mean.y, 1 - mean.x - mean.y};
    }
    return cmmTranspose(primaries);
}

// `toLinear` is the channel's row of the inverse matrix. The minimiser sees each grey's error: on their root sum of
// squares alone it stalls far from the curve.
cmmToneParams_t fitTone(const std::vector<Grey>& greys, const cmmVector3_t& toLinear) {
    if (greys.empty()) {
        return {};
    }
    const auto fit = [&](bool withOffset) {
        const auto toneOf = [=](const Triple& p) { return cmmToneParams_t{p[0], withOffset ? p[1] : 0, p[2]}; };
        const auto cmmDisplayToneCost = [&](const Triple& parameters, float* errors) {
            for (const auto& [level, xyz] : greys) {
                *errors++ =
                    static_cast<float>(255 * toneOf(parameters)(level / 255.0) - cmmMultiply({toLinear}, xyz)[0]);
            }
        };
        return toneOf(minimise(greys.size(), cmmDisplayToneCost, {1, 0, 1}, {0.25f, -255, 0}, {4, 255, 255}));
    };
    // The offset may not be negative. Most displays lie on that bound, along which the minimiser only creeps, so it
    // is not given the bound: when the free fit crosses it, the offset is held at 0 instead.
    const cmmToneParams_t tone = fit(true);
    return tone.offset >= 0 ? tone : fit(false);
}

cmmTag_t curveTag(const cmmToneParams_t& tone, uint32_t version) {
    constexpr unsigned kIntervals = 1024;
    if (version >= kCmmVersion4) {
        return cmmTagParametric(
            3, std::array<double, 5>{tone.gamma, tone.gain, tone.offset, tone.linearGain, tone.transition});
    }
    std::vector<uint16_t> entries;
    for (unsigned i = 0; i < kIntervals; ++i) {
        entries.push_back(cmnSaturate<uint16_t>(65535 * tone(double(i) / kIntervals)));
    }
    entries.push_back(65535);
    return cmmTagCurve(entries);
}

}  // namespace

cmmDisplayFit_t cmmDisplayModelFit(const cmmDeviceModel_t& device) {
    const Measurements measured = classify(device.samples);
    const cmmVector3_t& white = measured.white;
    const cmmMatrix3_t matrix =
        cmmPrimariesMatrix(fitPrimaries(measured), {white[0] / 255, white[1] / 255, white[2] / 255});
    cmmDisplayFit_t fit{cmmCompose(cmmWhiteAdaptMatrix(white, cmmVector3(kCmmD50.data())), matrix)};

    const bool hasMidGrey =
        std::ranges::any_of(measured.greys, [](const Grey& g) { return g.level > 0 && g.level < 255; });
    if (const auto tone = hasMidGrey ? std::nullopt : cmmToneEntryFind(device.samples)) {
        fit.tones.fill(*tone);
        return fit;
    }
    const cmmMatrix3_t inverse = cmmInvert(matrix);
    for (unsigned c = 0; c < 3; ++c) {
        fit.tones[c] = fitTone(measured.greys, inverse[c]);
    }
    return fit;
}

void cmmDisplayModelBuild(cmmSequence& chain, const cmmDeviceModel_t& device, cmmDirection_t direction) {
    const cmmDisplayFit_t fit = cmmDisplayModelFit(device);
    cmmAdditiveStagesAdd(chain, fit.tones, fit.matrix, direction);
}

void cmmDisplayIccTagsWrite(const cmmDeviceModel_t& device, cmmProfile& profile) {
    const auto [matrix, tones] = cmmDisplayModelFit(device);
    const cmmVector3_t ends = {tones[0](1), tones[1](1), tones[2](1)};
    const double whiteY = cmmMultiply(matrix, ends)[1];
    cmmRequire(whiteY > 0, cmmStatus_t::UnusableData);
    const cmmMatrix3_t colorants =
        cmmTranspose(cmmScaleColumns(matrix, {ends[0] / whiteY, ends[1] / whiteY, ends[2] / whiteY}));
    for (unsigned c = 0; c < 3; ++c) {
        profile.putTag(kCmmColorantTags[c], cmmTagXyz(colorants[c]));
        profile.putTag(kCmmRgbCurveTags[c], curveTag(cmmToneNormalise(tones[c]), profile.header().version));
    }
}
