/*
 * Turns a requested design of a multiple-master font into one weight for each master, then merges
 * the per-master hinting numbers into single values. Axis coordinates become normalised positions,
 * and these become weights that overwrite the defaults in place. The size of the weight vector
 * stands for the number of masters throughout, so the defaults must be filled in before the call.
 */
#include "font/engine/postscript/type1/tvlPsMasters.h"

#include <numeric>

#include "font/engine/core/tvlFixed.h"

namespace {

// Nothing when a coordinate is beyond its axis.
std::optional<std::vector<double>> normalize(std::span<const double> map, std::span<const uint16_t> design) {
    std::vector<double> normalized;
    for (const uint16_t value : design) {
        const double coordinate = int16_t(value);
        tvlRequire(map.size() >= 2 && map[1] == 0, tvlErr::BadBlendWeights);
        std::optional<double> found;
        // The axis is walked to its end even after a match, because the next axis starts right
        // behind the pair whose normalised value is 1. With the pairs 200, 0 and 800, 1 a request
        // for 500 gives 300 / 600 = 0.5.
        for (; map[1] != 1; map = map.subspan(2)) {
            tvlRequire(map.size() >= 4, tvlErr::BadBlendWeights);
            if (!found && coordinate >= map[0] && coordinate <= map[2] && map[0] != map[2]) {
                found = map[1] + (map[3] - map[1]) * (coordinate - map[0]) / (map[2] - map[0]);
            }
        }
        map = map.subspan(2);
        if (!found) {
            return std::nullopt;
        }
        normalized.push_back(*found);
    }
    return normalized;
}

void weigh(std::span<const double> positions, std::span<const double> normalized, std::vector<double>& weights) {
    tvlRequire(!positions.empty(), tvlErr::NoBlendDesignPositions);
    tvlRequire(positions.size() >= weights.size() * normalized.size(), tvlErr::BadBlendWeights);
    auto position = positions.begin();
    for (double& weight : weights) {
        double product = 1;
        for (const double t : normalized) {
            tvlRequire(*position == 0 || *position == 1, tvlErr::BadBlendWeights);
            // At 0.25 and 0.5 on two axes, the master at 1, 0 gets 0.25 * (1 - 0.5) = 0.125.
            product *= *position++ == 0 ? 1 - t : t;
        }
        weight = tvlPsWeightOf(product);
    }
}

std::vector<double> blend(std::span<const double> values, std::span<const double> weights) {
    std::vector<double> blended;
    // Weights 0.25 and 0.75 blend 20 and 40 into 35. A last group shorter than the weights is
    // dropped.
    for (; !weights.empty() && values.size() >= weights.size(); values = values.subspan(weights.size())) {
        blended.push_back(cmnRound(std::inner_product(weights.begin(), weights.end(), values.begin(), 0.0)));
    }
    return blended;
}

}  // namespace

double tvlPsWeightOf(double exact) { return tvlFixToDouble(tvlRoundToLong(exact * kTvlOne), 16); }

void tvlPsBlendPrivate(const tvlPsMasters_t& masters, std::span<const uint16_t> design, std::vector<double>& weights,
                       tvlPsPrivate_t& hints) {
    if (!masters.designMap.empty() && design.front() != kTvlNoDesignValue) {
        if (const auto normalized = normalize(masters.designMap, design)) {
            weigh(masters.positions, *normalized, weights);
        }
    }
    for (const auto& [widths, width] :
         {std::pair(&masters.stdHW, &hints.stdHW), std::pair(&masters.stdVW, &hints.stdVW)}) {
        if (!weights.empty() && widths->size() == weights.size()) {
            *width = tvlRoundToShort(blend(*widths, weights).front());
        }
    }
    // Without this test an empty blend would replace the values of a plain list.
    if (!masters.blueValues.empty()) {
        hints.setBlueValues(blend(masters.blueValues, weights));
    }
    hints.addOtherBlues(blend(masters.otherBlues, weights));
}
