#include "color/wcs/numerics/cmmGridFit.h"

#include <array>
#include <bit>
#include <numeric>
#include <unordered_map>

#include "color/core/cmmStatus.h"
#include "color/wcs/numerics/cmmSolvers.h"

namespace {

constexpr unsigned kMaxFitInputs = 8;
// A sample speaks for a node up to this mean distance per input, in node spacings of the level being fitted.
constexpr float kReach = 0.1f;

// The nodes of one level are numbered as in its table, the last input fastest.
struct Level {
    unsigned inputs;
    unsigned size;

    float place(float deviceValue) const { return cmmClampLevel(deviceValue) * static_cast<float>(size - 1) / 255; }

    // Calls `visit(float distance)` with the distance between a point and a node along each input, in node spacings.
    template <class Visit>
    void forEachDistance(cmmInput_t point, size_t node, Visit visit) const {
        for (unsigned i = inputs; i-- > 0; node /= size) {
            visit(std::abs(place(point[i]) - static_cast<float>(node % size)));
        }
    }

    float weight(cmmInput_t point, size_t node) const {
        float product = 1;
        forEachDistance(point, node, [&](float distance) { product *= std::max(1 - distance, 0.0f); });
        return product;
    }

    // The numbers of the nodes whose coordinates are multiples of `spacing`, the first `count` of them on each input.
    std::vector<size_t> block(unsigned count, unsigned spacing) const {
        std::vector<size_t> nodes = {0};
        for (unsigned i = 0; i < inputs; ++i) {
            std::vector<size_t> longer;
            for (const size_t node : nodes) {
                for (unsigned j = 0; j < count; ++j) {
                    longer.push_back(node * size + j * spacing);
                }
            }
            nodes = std::move(longer);
        }
        return nodes;
    }
};

// The least-squares values of `nodes` from the chosen samples, as if all other nodes were 0.
void fitNodes(cmmGrid& grid, std::span<const size_t> nodes, const cmmPointMap& samples,
              std::span<const size_t> chosen) {
    const Level level{grid.inputs(), grid.gridSizes()[0]};
    cmmSvdSolver_t solver(chosen.size(), static_cast<unsigned>(nodes.size()));
    std::vector<float> measured;
    for (size_t row = 0; row < chosen.size(); ++row) {
        for (size_t column = 0; column < nodes.size(); ++column) {
            solver.matrix()[row][column] = level.weight(samples.inputArray()[chosen[row]], nodes[column]);
        }
        std::ranges::copy(samples.outputArray()[chosen[row]], std::back_inserter(measured));
    }
    solver.factor();
    std::vector<float> values(nodes.size() * grid.outputs());
    const cmmArrayDesc_t<float> solution{grid.outputs(), nodes.size(), values.data()};
    solver.solve({grid.outputs(), chosen.size(), measured.data()}, solution);
    for (size_t column = 0; column < nodes.size(); ++column) {
        std::ranges::copy(solution[column], grid.table()[nodes[column]].begin());
    }
}

cmmGrid fitCorners(const cmmPointMap& samples, unsigned finalSize) {
    const std::vector<size_t> corners = Level{samples.inputs(), 2}.block(2, 1);
    cmmRequire(samples.count() >= corners.size(), cmmStatus_t::UnusableData);

    const Level finest{samples.inputs(), finalSize};
    const auto cornerDistance = [&](size_t sample) {
        float distance = 0;
        for (const float value : samples.inputArray()[sample]) {
            distance = std::max(distance, finest.place(std::min(value, 255 - value)));
        }
        return std::min(distance, 1.0f);
    };
    std::vector<size_t> chosen;
    for (float reach = kReach; chosen.size() < corners.size(); reach *= 1.5f) {
        chosen.clear();
        for (size_t sample = 0; sample < samples.count(); ++sample) {
            if (cornerDistance(sample) <= reach) {
                chosen.push_back(sample);
            }
        }
    }
    cmmGrid grid = cmmGridCreate(samples.inputs(), samples.outputs(), 2, CMM_GRID_LINEAR);
    fitNodes(grid, corners, samples, chosen);
    return grid;
}

// For each node that has a sample within reach: that sample, and those that are no more than `slack` further away.
// A sample can only reach the corners of the cell that it lies in.
std::unordered_map<size_t, std::vector<size_t>> nearestSamples(const cmmPointMap& samples, Level level, float slack) {
    std::unordered_map<size_t, std::vector<std::pair<float, size_t>>> candidates;
    const std::vector<size_t> corners = level.block(2, 1);
    for (size_t sample = 0; sample < samples.count(); ++sample) {
        const cmmInput_t point = samples.inputArray()[sample];
        size_t origin = 0;
        for (const float value : point) {
            origin = origin * level.size + std::min(static_cast<unsigned>(level.place(value)), level.size - 2);
        }
        for (const size_t corner : corners) {
            float sum = 0;
            level.forEachDistance(point, origin + corner, [&](float distance) { sum += distance; });
            if (const float mean = sum / static_cast<float>(level.inputs); mean <= kReach + slack) {
                candidates[origin + corner].emplace_back(mean, sample);
            }
        }
    }
    std::unordered_map<size_t, std::vector<size_t>> nearest;
    for (const auto& [node, close] : candidates) {
        const float least = std::ranges::min(close).first;
        for (const auto& [distance, sample] : close) {
            if (least <= kReach && distance < least + slack) {
                nearest[node].push_back(sample);
            }
        }
    }
    return nearest;
}

// Halves the spacing. A node between two cells keeps the value that the later cell gives it.
cmmGrid refine(cmmGrid& coarse, const cmmPointMap& samples, unsigned finalSize) {
    const Level level{coarse.inputs(), 2 * coarse.gridSizes()[0] - 1};
    cmmGrid interpolated = cmmGridCreate(level.inputs, coarse.outputs(), level.size, CMM_GRID_LINEAR);
    interpolated.sample(coarse);
    cmmGrid fine = interpolated;

    const float slack = 0.001f * static_cast<float>(level.size - 1) / static_cast<float>(finalSize - 1);
    const auto nearest = nearestSamples(samples, level, slack);
    std::vector<size_t> newNodes;
    std::ranges::set_difference(level.block(3, 1), level.block(2, 2), std::back_inserter(newNodes));

    std::vector<size_t> chosenFor(samples.count(), SIZE_MAX);
    for (const size_t cell : level.block(level.size / 2, 2)) {
        std::vector<size_t> fitted;
        std::vector<size_t> chosen;
        for (const size_t offset : newNodes) {
            const size_t node = cell + offset;
            const size_t chosenBefore = chosen.size();
            if (const auto close = nearest.find(node); close != nearest.end()) {
                std::ranges::copy_if(close->second, std::back_inserter(chosen),
                                     [&](size_t sample) { return std::exchange(chosenFor[sample], cell) != cell; });
            }
            if (chosen.size() > chosenBefore) {
                fitted.push_back(node);
            } else {
                std::ranges::copy(interpolated.table()[node], fine.table()[node].begin());
            }
        }
        if (!fitted.empty()) {
            fitNodes(fine, fitted, samples, chosen);
        }
    }
    return fine;
}

constexpr unsigned kWindow = kCmmSmoothingWindow;
constexpr unsigned kWindowNodes = kWindow * kWindow * kWindow;
constexpr unsigned kMonomials = 17;

using Coordinates = std::array<unsigned, 3>;
using Basis = std::array<double, kMonomials>;

Coordinates windowCoordinates(unsigned node) {
    return {node / (kWindow * kWindow), node / kWindow % kWindow, node % kWindow};
}

// Every monomial of degree 3 at most in which no input is cubed.
Basis basisAt(unsigned node) {
    const auto [i, j, k] = windowCoordinates(node);
    const double x = i / (kWindow - 1.0), y = j / (kWindow - 1.0), z = k / (kWindow - 1.0);
    return {1,     z,         z * z, y,         y * z,     y * z * z, y * y,     y * y * z, x,
            x * z, x * z * z, x * y, x * y * z, x * y * y, x * x,     x * x * z, x * x * y};
}

// 1 at the window's corners, and a tenth for every step inwards.
double windowWeight(unsigned node) {
    double depth = 0;
    for (const unsigned coordinate : windowCoordinates(node)) {
        depth += std::min(coordinate, kWindow - 1 - coordinate);
    }
    return std::pow(10.0, -depth);
}

// The fit is linear in the values: [to][from] is the share of one window node in the fitted value of another.
std::vector<std::array<double, kWindowNodes>> smoothingShares() {
    cmmLuSolver_t normal(kMonomials);
    for (unsigned node = 0; node < kWindowNodes; ++node) {
        const Basis basis = basisAt(node);
        const double weight = windowWeight(node);
        for (unsigned row = 0; row < kMonomials; ++row) {
            for (unsigned column = 0; column < kMonomials; ++column) {
                normal.matrix()[row][column] += weight * basis[row] * basis[column];
            }
        }
    }
    normal.factor();
    std::vector<std::array<double, kWindowNodes>> shares(kWindowNodes);
    for (unsigned from = 0; from < kWindowNodes; ++from) {
        Basis coefficients = basisAt(from);
        normal.solve(coefficients);
        const double weight = windowWeight(from);
        for (unsigned to = 0; to < kWindowNodes; ++to) {
            shares[to][from] =
                weight * std::inner_product(coefficients.begin(), coefficients.end(), basisAt(to).begin(), 0.0);
        }
    }
    return shares;
}

}  // namespace

cmmGrid cmmPrinterGridFit(const cmmPointMap& samples, unsigned size) {
    cmmRequire(std::has_single_bit(size - 1) && samples.inputs() >= 1 && samples.inputs() <= kMaxFitInputs,
               cmmStatus_t::BadArgument);
    cmmGrid grid = fitCorners(samples, size);
    while (grid.gridSizes()[0] < size) {
        grid = refine(grid, samples, size);
    }
    return grid;
}

// A node is fitted in the window that starts at it, pushed back where that would leave the grid.
void cmmGridSmooth(cmmClut& grid) {
    const std::span<const unsigned> sizes = grid.gridSizes();
    cmmRequire(sizes.size() == 3 && std::ranges::min(sizes) >= kWindow, cmmStatus_t::BadArgument);
    const auto shares = smoothingShares();
    std::array<size_t, kWindowNodes> offsets;
    for (unsigned node = 0; node < kWindowNodes; ++node) {
        const auto [i, j, k] = windowCoordinates(node);
        offsets[node] = i * grid.stride(0) + j * grid.stride(1) + k * grid.stride(2);
    }

    const std::span<float> table = grid.table().samples();
    const std::vector<float> source(table.begin(), table.end());
    for (size_t index = 0; index < table.size(); ++index) {
        size_t placeInWindow = 0;
        for (unsigned i = 0; i < 3; ++i) {
            const size_t coordinate = index / grid.stride(i) % sizes[i];
            placeInWindow = placeInWindow * kWindow + coordinate - std::min<size_t>(coordinate, sizes[i] - kWindow);
        }
        const float* window = &source[index - offsets[placeInWindow]];
        double sum = 0;
        for (unsigned node = 0; node < kWindowNodes; ++node) {
            sum += shares[placeInWindow][node] * window[offsets[node]];
        }
        table[index] = static_cast<float>(sum);
    }
}
