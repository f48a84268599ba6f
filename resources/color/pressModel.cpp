/*
 * Models a press in both directions. The constructor reads measured patches, finds the bare paper,
 * which every Lab value is relative to, then fits one polynomial per Lab channel and samples the
 * three into the table that print looks up. No formula leads back from colour to inks, so separate
 * searches for them, judging each trial through _residuals, which calls print. The fit and the
 * steps of the search both solve their equations with LeastSquares.
 */
#include "pressModel.h"

#include <fstream>
#include <numeric>
#include <sstream>
#include <stdexcept>

#include "color/wcs/numerics/cmmSolvers.h"

namespace {

using Inks = pressModel::Inks;
using Lab = pressModel::Lab;

constexpr unsigned kDegree = 6;
// The sum of all four inks: 310 percent, or 790.5 on the 0..255 scale.
constexpr float kInkLimit = 3.1f * 255;

struct Patch {
    Inks inks;
    cmmXyz_t xyz;
};

// Lines up to and including BEGIN_DATA are skipped, as is any later line that lacks its seven
// numbers, such as END_DATA. A file that cannot be opened gives an empty list, for which the
// constructor throws.
std::vector<Patch> readPatches(const std::string& path) {
    std::ifstream file(path);
    std::vector<Patch> patches;
    bool inData = false;
    for (std::string line; std::getline(file, line);) {
        std::istringstream fields(line);
        std::string first;
        Patch patch;
        auto& [inks, xyz] = patch;
        if (!(fields >> first) || !inData) {
            inData = inData || first == "BEGIN_DATA";
        } else if (fields >> inks[0] >> inks[1] >> inks[2] >> inks[3] >> xyz[0] >> xyz[1] >> xyz[2]) {
            std::ranges::for_each(inks, [](float& percent) { percent *= 2.55f; });
            // A Y of 100 becomes 127.5, so 1.0 lies at half of the scale.
            std::ranges::for_each(xyz, [](float& value) { value *= 1.275f; });
            patches.push_back(patch);
        }
    }
    return patches;
}

// A linear least-squares problem, collected row by row as its normal equations.
class LeastSquares {
public:
    explicit LeastSquares(size_t unknowns) : solver_(static_cast<unsigned>(unknowns)), sums_(unknowns) {}

    void add(std::span<const double> factors, double value) {
        for (size_t i = 0; i < sums_.size(); ++i) {
            const std::span<double> row = solver_.matrix()[i];
            for (size_t j = 0; j < row.size(); ++j) {
                row[j] += factors[i] * factors[j];
            }
            sums_[i] += factors[i] * value;
        }
    }

    // `damping` draws every unknown towards 0, and so keeps the equations regular.
    std::vector<double> solve(double damping) && {
        for (size_t i = 0; i < sums_.size(); ++i) {
            solver_.matrix()[i][i] += damping;
        }
        solver_.factor();
        solver_.solve(sums_);
        return std::move(sums_);
    }

private:
    cmmLuSolver_t solver_;
    std::vector<double> sums_;
};

// The terms of a polynomial in the four inks, each less its value on bare paper, so that any fit leaves the paper
// exactly as it is. The inks are centred, which keeps the equations well conditioned.
std::vector<double> termsOf(cmmInput_t inks) {
    std::array<std::array<double, kDegree + 1>, 4> powers;
    for (unsigned ink = 0; ink < 4; ++ink) {
        powers[ink][0] = 1;
        for (unsigned n = 1; n <= kDegree; ++n) {
            // An ink of 0 gives 1, 127.5 gives 0 and 255 gives -1. On bare paper every power is
            // therefore 1, and every term 1 - 1 = 0.
            powers[ink][n] = powers[ink][n - 1] * (1 - inks[ink] / 127.5);
        }
    }
    std::vector<double> terms;
    // The first term, with all exponents 0, is 0 for any inks. Its row and column in the normal
    // equations are 0 too, and only the damping makes them solvable. Coefficients are matched to
    // terms by position, so fitting and sampling must share this order.
    for (unsigned c = 0; c <= kDegree; ++c) {
        for (unsigned m = 0; c + m <= kDegree; ++m) {
            for (unsigned y = 0; c + m + y <= kDegree; ++y) {
                for (unsigned k = 0; c + m + y + k <= kDegree; ++k) {
                    terms.push_back(powers[0][c] * powers[1][m] * powers[2][y] * powers[3][k] - 1);
                }
            }
        }
    }
    return terms;
}

cmmClut fitTable(const std::vector<Patch>& patches, const cmmXyz_t& paper) {
    constexpr Lab kWhite = {255, 128, 128};
    constexpr double kSmoothing = 0.02;
    std::array<std::vector<double>, 3> coefficients;
    for (unsigned c = 0; c < 3; ++c) {
        LeastSquares fit(termsOf(Inks{}).size());
        for (const Patch& patch : patches) {
            Lab lab;
            cmmXyzToLab(patch.xyz.data(), lab.data(), paper);
            // The terms vanish on paper, so the fit describes the distance from white, which the
            // sampling below adds again as the starting value of its sum.
            fit.add(termsOf(patch.inks), lab[c] - kWhite[c]);
        }
        coefficients[c] = std::move(fit).solve(kSmoothing);
    }
    cmmClut table(std::vector(4, pressModel::kGridSize), 3);
    table.sample(*cmmCallbackFunctorCreate(4, 3, [&](const float* inks, float* lab) {
        const std::vector<double> terms = termsOf({inks, 4});
        for (unsigned c = 0; c < 3; ++c) {
            lab[c] = static_cast<float>(
                std::inner_product(terms.begin(), terms.end(), coefficients[c].begin(), double{kWhite[c]}));
        }
    }));
    return table;
}

// Black starts in the mid-tones and gives way to colour.
float wantedBlack(const Lab& color) {
    // Darkness is 0 from L* 70 upwards and 1 from L* 12 downwards. A neutral L* 41 has darkness
    // 0.5, and 255 * 0.5 * 0.707 gives a black of about 90.
    const float darkness = cmmClamp((70 - color[0] / 2.55f) / 58, 0.0f, 1.0f);
    const float neutrality = std::max(1 - std::hypot(color[1] - 128, color[2] - 128) / 70, 0.0f);
    return 255 * darkness * std::sqrt(darkness) * neutrality;
}

double squaredLength(std::span<const double> vector) {
    return std::inner_product(vector.begin(), vector.end(), vector.begin(), 0.0);
}

}  // namespace

pressModel::pressModel(const std::string& path) : table_(std::array{1u}, 1) {
    const std::vector<Patch> patches = readPatches(path);
    const auto paper = std::ranges::find(patches, Inks{}, &Patch::inks);
    if (paper == patches.end()) {
        throw std::runtime_error("no measurement of the bare paper in " + path);
    }
    paper_ = paper->xyz;
    table_ = fitTable(patches, paper_);
}

Lab pressModel::print(const Inks& inks) {
    Lab color;
    table_.evaluate(inks, color);
    return color;
}

// Lightness counts half as much again as in delta E, so that colours outside the gamut keep their tone.
pressModel::Residuals pressModel::_residuals(const Inks& inks, const Lab& target, float black) {
    // One unit of L* is 2.55 levels and counts 1.5. Black is only a wish: 50 levels off it weigh
    // as much as 1 unit of a or b. Ink beyond the limit is penalised, so a sum of 800 adds a
    // residual of 4.75.
    const Lab color = print(inks);
    const double excess = std::accumulate(inks.begin(), inks.end(), -kInkLimit);
    return {(color[0] - target[0]) * 1.5 / 2.55, color[1] - target[1], color[2] - target[2], (inks[3] - black) * 0.02,
            std::max(excess, 0.0) * 0.5};
}

// Damped Gauss-Newton steps, in which an ink that presses against the end of its range is held there.
Inks pressModel::separate(const Lab& color) {
    constexpr int kMaxSteps = 40;
    constexpr float kProbe = 1;
    const float black = wantedBlack(color);
    float rgb[3];
    cmmLabToXyz(color.data(), rgb);
    cmmXyzToSrgb(rgb, rgb);
    const float share = 1 - black / 1020;
    Inks inks = {(255 - rgb[0]) * share, (255 - rgb[1]) * share, (255 - rgb[2]) * share, black};

    Residuals residuals = _residuals(inks, color, black);
    double damping = 1e-3;
    for (int step = 0; step < kMaxSteps && damping < 100 && squaredLength(residuals) > 1e-6; ++step) {
        std::array<Residuals, 4> slopes;
        for (unsigned ink = 0; ink < 4; ++ink) {
            // The probe points into the range: an ink at 0 is tried at 1, and one at 255 at 254.
            const float probe = inks[ink] < 128 ? kProbe : -kProbe;
            Inks probed = inks;
            probed[ink] += probe;
            std::ranges::transform(_residuals(probed, color, black), residuals, slopes[ink].begin(),
                                   [probe](double moved, double here) { return (moved - here) / probe; });
            const double gradient = std::inner_product(residuals.begin(), residuals.end(), slopes[ink].begin(), 0.0);
            // A positive gradient asks for less ink, a negative one for more. If the ink is
            // already at that end, zero slopes make its move 0; otherwise the other inks would be
            // set to suit a move that the clamp then takes away.
            if (gradient > 0 ? inks[ink] == 0 : inks[ink] == 255) {
                slopes[ink] = {};
            }
        }
        LeastSquares linearised(4);
        for (size_t r = 0; r < residuals.size(); ++r) {
            linearised.add(std::array{slopes[0][r], slopes[1][r], slopes[2][r], slopes[3][r]}, -residuals[r]);
        }
        Inks trial;
        std::ranges::transform(inks, std::move(linearised).solve(damping), trial.begin(),
                               [](float ink, double move) { return cmmClampLevel(static_cast<float>(ink + move)); });
        const Residuals tried = _residuals(trial, color, black);
        // Only a step that lowers the error is taken, so the result is no worse than the first
        // guess. After a refusal the next round starts from the same inks with ten times the
        // damping, which shortens the move.
        if (squaredLength(tried) < squaredLength(residuals)) {
            inks = trial;
            residuals = tried;
            damping /= 3;
        } else {
            damping *= 10;
        }
    }
    return inks;
}
