/*
 * Turns raw printer measurements into samples that a model can be fitted to, and extracts levels,
 * slices and corners from them. Preparation checks the values, lets EndRepair settle which samples
 * are the white and the black, and scales all colours by that pair. EndRepair keeps a Jab copy of
 * the colours beside the XYZ samples and changes both together. The remaining functions search
 * device values with small tolerances and use rounded level indices to treat nearly equal levels
 * as one.
 */
#include "color/wcs/printer/cmmPrinterSamples.h"

#include <bit>
#include <map>

#include "color/core/spaces/cmmCam02.h"

namespace {

constexpr size_t kMaxLevels = 64;
constexpr float kLargestXyz = 1e6f;
// A chroma of 10, squared so that no root is needed.
constexpr float kNeutralSquaredChroma = 100;
// How far the device's own white or black may fall short of the most extreme neutral and still be put beyond it.
constexpr float kRepairRange = 10;
// How far a colour may lie beyond the most extreme neutral before it serves as the white or black itself.
constexpr float kNeutralRange = 20;

float squaredChroma(const cmmJab_t& jab) { return (jab[1] - 128) * (jab[1] - 128) + (jab[2] - 128) * (jab[2] - 128); }

// The light or the dark end of the samples, and the sample that stands for it.
struct End {
    struct Holder {
        float lightness;
        std::optional<size_t> sample;
    };

    // The sign lets one piece of code serve both ends: at the dark end, a lightness of 15 against
    // a holder at 20 gives 5 beyond.
    float outwards;  // +1 at the light end, -1 at the dark one
    Holder extreme;
    Holder reference = extreme;
    std::optional<size_t> deviceExtreme;  // the sample of no ink or of all inks

    float beyond(const Holder& holder, float lightness) const { return outwards * (lightness - holder.lightness); }
    // Not negative, as the extreme is chosen from all samples and the reference from the
    // near-neutral ones among them.
    float overshoot() const { return beyond(reference, extreme.lightness); }

    // Both comparisons are strict, so of equally light samples the first one stays.
    void consider(size_t sample, const cmmJab_t& jab) {
        if (beyond(extreme, jab[0]) > 0) {
            extreme = {jab[0], sample};
        }
        if (squaredChroma(jab) <= kNeutralSquaredChroma && beyond(reference, jab[0]) > 0) {
            reference = {jab[0], sample};
        }
    }
};

// Finds the white and the black, and rewrites the lightness of the samples that compete with them.
class EndRepair {
public:
    // The colours are stored in sample order, because one index serves both colors_ and samples_.
    explicit EndRepair(cmmPointMap& samples) : samples_(samples) {
        for (size_t sample = 0; sample < samples.count(); ++sample) {
            colors_.push_back(cmmJabOf(samples.outputArray()[sample]));
            dark_.consider(sample, colors_.back());
            light_.consider(sample, colors_.back());
        }
    }

    // Both references must be settled before the fold, which compares each sample with either end.
    // The XYZ values are read last, since the fold may move the references too. The result is
    // empty when an end has no near-neutral sample and its extreme lies within kNeutralRange of
    // the starting lightness, as when the lightest sample has a lightness of 15.
    std::optional<cmmScaleParams_t> run() {
        _findDeviceExtremes();
        _chooseReference(dark_);
        _chooseReference(light_);
        if (!dark_.reference.sample || !light_.reference.sample) {
            return std::nullopt;
        }
        if (dark_.overshoot() > 0 || light_.overshoot() > 0) {
            _foldOvershoot();
        }
        return cmmScaleParams_t{_xyzOf(*light_.reference.sample), _xyzOf(*dark_.reference.sample)};
    }

private:
    cmmXyz_t _xyzOf(size_t sample) const {
        const cmmInput_t xyz = samples_.outputArray()[sample];
        return {xyz[0], xyz[1], xyz[2]};
    }

    // Keeps a and b, and writes the XYZ at once so that the samples and colors_ do not drift
    // apart.
    void _setLightness(size_t sample, float lightness) {
        colors_[sample][0] = lightness;
        cmmCam02Inverse(colors_[sample].data(), samples_.outputArray()[sample].data());
    }

    // Which of the two is the white is told by their lightness, so this serves inks and lights alike.
    void _findDeviceExtremes() {
        std::optional<size_t> zero;
        std::optional<size_t> full;
        for (size_t sample = 0; sample < samples_.count(); ++sample) {
            const auto [least, most] = std::ranges::minmax(samples_.inputArray()[sample]);
            zero = most <= 0.01f ? sample : zero;
            full = least >= 254.99f ? sample : full;
        }
        const float middle = (dark_.extreme.lightness + light_.extreme.lightness) / 2;
        // A missing sample counts as the middle, so one end is enough to decide. With no ink at
        // 90, no full-ink sample and a middle of 50, 90 < 50 is false and the device is taken as
        // subtractive.
        const auto lightness = [&](std::optional<size_t> sample) { return sample ? colors_[*sample][0] : middle; };
        const bool additive = lightness(zero) < lightness(full);
        dark_.deviceExtreme = additive ? zero : full;
        light_.deviceExtreme = additive ? full : zero;
    }

    void _chooseReference(End& end) {
        if (end.deviceExtreme && end.reference.sample && end.deviceExtreme != end.reference.sample) {
            // With a light reference at 95, a device white at 88 has a lead of -7 and is raised to
            // 96; at 84 the lead is -11 and it is left alone. The reference takes over the sample
            // but keeps the lightness of 95, from which the overshoot is still measured.
            const float lead = end.beyond(end.reference, colors_[*end.deviceExtreme][0]);
            if (lead > -kRepairRange && lead <= kNeutralRange) {
                _setLightness(*end.deviceExtreme, end.reference.lightness + end.outwards);
                end.reference.sample = end.deviceExtreme;
            }
        }
        // Also serves an end without a near-neutral sample: the reference lightness is then still
        // the starting value, so a lightest sample at 90 overshoots 0 by 90 and becomes the white,
        // whatever its chroma.
        if (end.overshoot() > kNeutralRange) {
            end.reference = end.extreme;
        }
    }

    // Samples beyond a reference, or no further inside than the extreme is outside, move inside by their chroma.
    void _foldOvershoot() {
        // Taken once for the whole loop; this holds because the fold changes lightness and leaves
        // a and b.
        const float mostChroma = squaredChroma(std::ranges::max(colors_, {}, squaredChroma));
        for (size_t sample = 0; sample < colors_.size(); ++sample) {
            for (const End* end : {&dark_, &light_}) {
                // With a light reference at 90 and an extreme at 96, the overshoot is 6 and
                // samples above 84 are rewritten: a neutral one to 90, one with half the greatest
                // squared chroma to 87, the most chromatic to 84.
                if (end->beyond(end->reference, colors_[sample][0]) > -end->overshoot()) {
                    const float share = mostChroma > 0 ? squaredChroma(colors_[sample]) / mostChroma : 0;
                    _setLightness(sample, end->reference.lightness - end->outwards * end->overshoot() * share);
                    // A sample near both ends is moved once, for the dark one.
                    break;
                }
            }
        }
    }

    cmmPointMap& samples_;
    std::vector<cmmJab_t> colors_;
    // Each end starts from the opposite limit of lightness, so that samples further out can
    // replace it.
    End dark_{-1, {255}};
    End light_{1, {0}};
};

void requireSaneColors(const cmmPointMap& samples) {
    // The comparison is false for NaN, so NaN is refused together with infinities and huge values.
    const auto sane = [](float value) { return std::abs(value) <= kLargestXyz; };
    cmmRequire(std::ranges::all_of(samples.outputArray().samples(), sane), cmmStatus_t::UnusableData);
}

// The first value seen of each level of one colorant. Ramps of a single colorant do not count.
std::map<size_t, float> measuredLevels(const cmmPointMap& samples, unsigned channel, bool subtractive) {
    const auto inked = [&](float value) { return subtractive ? value > 0.1f : value < 254.9f; };
    // The two ends are entered first and emplace does not overwrite, so a measured 0.3, which
    // rounds to index 0, leaves the level at exactly 0. They also count towards kMaxLevels.
    std::map<size_t, float> levels = {{0, 0.0f}, {255, 255.0f}};
    for (size_t sample = 0; sample < samples.count(); ++sample) {
        const cmmInput_t values = samples.inputArray()[sample];
        if (inked(values[channel]) && std::ranges::count_if(values, inked) > 1) {
            levels.emplace(cmmLevelIndex(values[channel]), values[channel]);
        }
    }
    cmmRequire(levels.size() <= kMaxLevels, cmmStatus_t::UnusableData);
    return levels;
}

}  // namespace

cmmJab_t cmmJabOf(cmmInput_t xyz) {
    cmmJab_t jab;
    cmmCam02Forward(xyz.data(), jab.data());
    return jab;
}

cmmPreparedSamples_t cmmPrinterSamplesPrepare(cmmPointMap samples) {
    cmmRequire(samples.count() > 0 && samples.inputs() > 0 && samples.outputs() == 3 &&
                   cmmAreLevels(samples.inputArray().samples()),
               cmmStatus_t::UnusableData);
    requireSaneColors(samples);
    // Rewrites the local samples. The returned white and black are copies, so the scaling below
    // cannot change them while it overwrites the samples they came from.
    const std::optional<cmmScaleParams_t> media = EndRepair(samples).run();
    if (media) {
        const auto& [white, black] = *media;
        cmmRequire(white[0] != black[0] && white[1] > black[1] && white[2] != black[2] && std::ranges::min(white) > 0,
                   cmmStatus_t::UnusableData);
        cmmArrayForEach(samples.outputArray(), samples.outputArray(),
                        [&](const float* in, float* out) { cmmBlackScaleEval(in, out, *media); });
        // Scaling can enlarge the values, so the limit is checked again.
        requireSaneColors(samples);
    }
    // Without a white and a black the samples stay unscaled, and D50 with a zero black is
    // reported.
    return {std::move(samples), media.value_or(cmmScaleParams_t{kCmmD50, {0, 0, 0}})};
}

// Keeps the levels that all three channels share, with the first channel's value for each. There
// are at least two, as every channel's map holds 0 and 255.
cmmCurve cmmPrinterLevelCurve(const cmmPointMap& samples, bool subtractive) {
    const auto second = measuredLevels(samples, 1, subtractive);
    const auto third = measuredLevels(samples, 2, subtractive);
    std::vector<float> levels;
    for (const auto& [index, value] : measuredLevels(samples, 0, subtractive)) {
        if (second.contains(index) && third.contains(index)) {
            levels.push_back(value);
        }
    }
    // The lowest intervals are halved until the count suits the grid fit.
    const size_t nodes = std::max<size_t>(std::bit_ceil(levels.size() - 1), 2) + 1;
    // Levels 0, 64, 128, 192, 224, 255 make five intervals, rounded up to eight, so nine nodes are
    // needed: 32, 96 and 160 are added. Stepping by 2 skips the interval just split. The iterator
    // is taken anew from insert, which may move the vector's storage.
    for (auto upper = levels.begin() + 1; levels.size() < nodes; upper += 2) {
        upper = levels.insert(upper, (upper[-1] + upper[0]) / 2);
    }
    cmmCurve curve(3, nodes, cmmCurveKind_t::InversLinear);
    for (size_t node = 0; node < nodes; ++node) {
        std::ranges::fill(curve.table()[node], levels[node]);
    }
    return curve;
}

cmmPointMap cmmPrinterBlackSlice(const cmmPointMap& samples, float blackLevel) {
    cmmPointMap slice(3, samples.outputs(), 0);
    for (size_t sample = 0; sample < samples.count(); ++sample) {
        const cmmInput_t cmyk = samples.inputArray()[sample];
        if (std::abs(cmyk[3] - blackLevel) <= 0.1f) {
            slice.append(cmyk.first(3), samples.outputArray()[sample]);
        }
    }
    return slice;
}

std::vector<float> cmmCmykBlackLevels(const cmmPointMap& samples) {
    constexpr unsigned kAllCorners = 0xff;
    std::array<unsigned, 256> cornersSeen{};
    std::vector<float> levels;
    for (size_t sample = 0; sample < samples.count(); ++sample) {
        const cmmInput_t cmyk = samples.inputArray()[sample];
        unsigned& seen = cornersSeen[cmmLevelIndex(cmyk[3])];
        // Each corner sets one of eight bits. A level is stored when its last missing corner turns
        // up, and the test against kAllCorners keeps later samples from storing it twice.
        if (const auto corner = cmmCornerIndex(cmyk.first(3), 0.1f); corner && seen != kAllCorners) {
            seen |= 1u << *corner;
            if (seen == kAllCorners) {
                levels.push_back(cmyk[3]);
            }
        }
    }
    cmmRequire(levels.size() <= kMaxLevels && cornersSeen.front() == kAllCorners && cornersSeen.back() == kAllCorners,
               cmmStatus_t::UnusableData);
    std::ranges::sort(levels);
    return levels;
}

// Reads the values as binary digits: 255, 0, 255 gives 1, then 2, then 5.
std::optional<size_t> cmmCornerIndex(cmmInput_t values, float tolerance) {
    size_t index = 0;
    for (const float value : values) {
        if (value > tolerance && value < 255 - tolerance) {
            return std::nullopt;
        }
        index = 2 * index + (value > tolerance);
    }
    return index;
}
