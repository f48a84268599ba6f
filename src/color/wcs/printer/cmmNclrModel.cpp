/*
 * Models a printer with any number of colorants and inverts the model. Forward, each of X, Y and Z
 * has its own curves from colorant amounts to coverages, and the coverages blend the colours
 * measured at the corners of the colorant cube. The inverse builds one gamut mesh for each set of
 * three colorants, leaving out the last colorant. A lookup asks every mesh, prints each answer
 * through the forward model and keeps the closest.
 */
#include "color/wcs/printer/cmmNclrModel.h"

#include <map>

#include "color/core/spaces/cmmCam02.h"
#include "color/wcs/numerics/cmmGamutMesh.h"
#include "color/wcs/printer/cmmPrinterSamples.h"

namespace {

constexpr unsigned kTermMeshCells = 6;

using Amounts = std::array<float, kCmmMaxModelColorants>;

struct RampPoint {
    float amount;
    float value;
};

// One component of the patches that hold no other colorant, in rising order; the last patch of a level counts.
std::vector<RampPoint> rampOf(const cmmPointMap& samples, unsigned colorant, unsigned component) {
    const auto inked = [](float amount) { return amount > 0.1f; };
    std::map<size_t, RampPoint> levels;
    for (size_t sample = 0; sample < samples.count(); ++sample) {
        const cmmInput_t amounts = samples.inputArray()[sample];
        // Holds for a patch with this colorant alone and also for bare paper, where both sides are
        // 0. Paper thus opens the ramp of each colorant.
        if (std::ranges::count_if(amounts, inked) == inked(amounts[colorant])) {
            levels[cmmLevelIndex(amounts[colorant])] = {amounts[colorant], samples.outputArray()[sample][component]};
        }
    }
    std::vector<RampPoint> ramp;
    for (const auto& [level, point] : levels) {
        ramp.push_back(point);
    }
    return ramp;
}

// Turns the measured values into coverages from 0 to 255, and evens out single reversals.
void normalize(std::vector<RampPoint>& ramp) {
    const float first = ramp.front().value;
    const float range = ramp.back().value - first;
    for (RampPoint& point : ramp) {
        point.value = (point.value - first) / range * 255;
        cmmRequire(std::isfinite(point.value), cmmStatus_t::UnusableData);
    }
    for (size_t i = 1; i + 1 < ramp.size(); ++i) {
        // A point above its successor becomes the mean of its neighbours: 0, 100, 90, 255 turns
        // into 0, 45, 90, 255. The two ends stay at 0 and 255.
        if (ramp[i + 1].value < ramp[i].value) {
            ramp[i].value = (ramp[i + 1].value + ramp[i - 1].value) / 2;
        }
    }
}

float interpolate(std::span<const RampPoint> ramp, float amount) {
    // Leaving the first and last points out of the search guarantees a neighbour on both sides, so
    // the ramp needs two points. Amounts outside the ramp take the value of its nearer end.
    const auto above = std::ranges::upper_bound(ramp.begin() + 1, ramp.end() - 1, amount, {}, &RampPoint::amount);
    const float share = (amount - above[-1].amount) / (above->amount - above[-1].amount);
    return std::lerp(above[-1].value, above->value, cmmClamp(share, 0.0f, 1.0f));
}

// A colorant that leaves the component alone keeps the identity.
cmmCurve cmmNclrCoverageCurves(const cmmPointMap& samples, unsigned component) {
    const auto differ = [](RampPoint a, RampPoint b) { return std::abs(a.value - b.value) > 0.1f; };
    cmmCurve curves(samples.inputs(), 256, cmmCurveKind_t::Linear);
    for (unsigned colorant = 0; colorant < samples.inputs(); ++colorant) {
        std::vector<RampPoint> ramp = rampOf(samples, colorant, component);
        // Also false for a ramp of fewer than two points, which normalize() and interpolate()
        // couldn't handle.
        if (std::ranges::adjacent_find(ramp, differ) != ramp.end()) {
            normalize(ramp);
            for (size_t level = 0; level < curves.rows(); ++level) {
                curves.at(level, 0, colorant) = interpolate(ramp, static_cast<float>(level));
            }
        }
    }
    return curves;
}

// An overprint that was not measured keeps the grid's identity ramp.
cmmGrid cmmNclrPrimaries(const cmmPointMap& samples) {
    // Two nodes per colorant, one without ink and one at full ink, so four colorants make 16
    // corners. Samples in between don't enter the grid; they shape the coverage curves.
    cmmGrid primaries = cmmGridCreate(samples.inputs(), 3, 2, CMM_GRID_LINEAR);
    for (size_t sample = 0; sample < samples.count(); ++sample) {
        if (const auto corner = cmmCornerIndex(samples.inputArray()[sample], 0.01f)) {
            std::ranges::copy(samples.outputArray()[sample], primaries.table()[*corner].begin());
        }
    }
    return primaries;
}

// Three of the colorants, printed with all others at 0.
struct Term {
    std::array<unsigned, 3> colorants;

    Amounts spread(const float* three) const {
        Amounts amounts{};
        for (unsigned i = 0; i < 3; ++i) {
            amounts[colorants[i]] = three[i];
        }
        return amounts;
    }
};

class NclrInverse final : public cmmCloneable<NclrInverse, cmmFunctor> {
public:
    explicit NclrInverse(cmmNclrModel_t model) : cmmCloneable(3, model.inputs()), model_(std::move(model)) {
        // The last colorant gets no term, and its amount stays 0 in the result. Six colorants
        // leave five usable ones and so ten terms. The first term needs four colorants.
        const unsigned usable = outputs() - 1;
        for (unsigned first = 0; first < usable; ++first) {
            for (unsigned second = first + 1; second < usable; ++second) {
                for (unsigned third = second + 1; third < usable; ++third) {
                    _addTerm({first, second, third});
                }
            }
        }
    }

    void evaluate(cmmInput_t in, cmmOutput_t out) override {
        Amounts best{};
        float least = HUGE_VALF;
        for (auto& [term, mesh] : terms_) {
            float three[3];
            mesh.evaluate(in, three);
            const Amounts amounts = term.spread(three);
            // Meshes return an answer even for a colour their three colorants can't print, so the
            // answers are compared by what they really print. On a tie the earlier term wins.
            if (const float distance = cmmSquaredDistance(_print(amounts), in); distance < least) {
                least = distance;
                best = amounts;
            }
        }
        std::copy_n(best.begin(), outputs(), out.begin());
    }

private:
    void _addTerm(Term term) {
        // The callback refers to the parameter `term` and to this object, so it is valid only
        // during this call. It also needs model_, which is initialized before the constructor's
        // body adds terms.
        cmmCallback forward(3, 3,
                            [&](const float* in, float* out) { std::ranges::copy(_print(term.spread(in)), out); });
        terms_.emplace_back(term, cmmGamutMesh_t(forward, kTermMeshCells));
    }

    // The model takes exactly as many amounts as this functor has outputs, so the unused tail of
    // the array is cut off.
    cmmJab_t _print(const Amounts& amounts) {
        cmmXyz_t xyz;
        model_.evaluate(std::span(amounts).first(outputs()), xyz);
        return cmmJabOf(xyz);
    }

    cmmNclrModel_t model_;
    std::vector<std::pair<Term, cmmGamutMesh_t>> terms_;
};

}  // namespace

cmmNclrModel_t::cmmNclrModel_t(const cmmPointMap& samples)
    : cmmCloneable(samples.inputs(), 3), primaries_(cmmNclrPrimaries(samples)) {
    for (unsigned component = 0; component < 3; ++component) {
        coverage_.push_back(cmmNclrCoverageCurves(samples, component));
    }
}

void cmmNclrModel_t::evaluate(cmmInput_t in, cmmOutput_t out) {
    cmmXyz_t xyz;
    // The coverages differ for each component, so the grid is evaluated three times and one
    // component is kept from each result.
    for (unsigned component = 0; component < 3; ++component) {
        Amounts coverages{};
        cmmXyz_t mixed;
        coverage_[component].evaluate(in, coverages);
        primaries_.evaluate(coverages, mixed);
        xyz[component] = mixed[component];
    }
    // Written only after the last read of `in`, so a caller may pass the same buffer for both.
    std::ranges::copy(xyz, out.begin());
}

cmmFunctorPtr cmmNclrModelInvert(cmmNclrModel_t model) { return NclrInverse(std::move(model)); }
