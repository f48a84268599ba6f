#include "color/wcs/numerics/cmmBoundedInverse.h"

#include <numeric>

#include "color/core/cmmStatus.h"

namespace {

constexpr double kDifferenceStep = 0.1;
constexpr double kSufficientRatio = 0.9999000025;  // a damped step counts when it brings the cost down to this share
constexpr double kSufficientSlope = 1e-4;          // the share of the promised descent that a fallback must reach
constexpr int kMaxDampingDoublings = 30;

double dot(std::span<const double> a, std::span<const double> b) {
    return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
}

// One look along a line: how far, and the half cost there less its value at the start.
struct Probe {
    double length;
    double rise;
};

// Where the cubic through two probes, starting with `slope`, is lowest. NaN when it has no minimum.
double cubicMinimum(Probe last, Probe previous, double slope) {
    const auto curvature = [&](Probe p) { return (p.rise - p.length * slope) / (p.length * p.length); };
    const double span = last.length - previous.length;
    const double a = 3 * (curvature(last) - curvature(previous)) / span;
    const double b = (curvature(previous) * last.length - curvature(last) * previous.length) / span;
    const double discriminant = b * b - a * slope;
    const double root = std::copysign(std::sqrt(discriminant), a);
    return (discriminant > b * b ? root - b : -root - b) / a;
}

}  // namespace

cmmBoundedInverse_t::cmmBoundedInverse_t(cmmFunctorPtr forward, cmmInput_t lower, cmmInput_t upper,
                                         const cmmBoundedInverseOptions_t& options)
    : cmmCloneable(forward->outputs(), forward->inputs()),
      forward_(std::move(forward)),
      options_(options),
      lower_(lower.begin(), lower.end()),
      upper_(upper.begin(), upper.end()),
      target_(inputs()),
      forwardIn_(outputs()),
      forwardOut_(inputs()),
      best_{std::vector<double>(outputs()), std::vector<double>(inputs())},
      trial_(best_),
      jacobian_(size_t{inputs()} * outputs()),
      descent_(outputs()),
      step_(outputs()),
      solver_(outputs()) {
    cmmRequire(lower.size() == outputs() && std::ranges::equal(lower, upper, std::less_equal()),
               cmmStatus_t::BadArgument);
}

void cmmBoundedInverse_t::evaluate(cmmInput_t target, cmmOutput_t point) {
    cmmRequire(target.size() == inputs() && point.size() == outputs(), cmmStatus_t::BadArgument);
    std::ranges::copy(target, target_.begin());
    for (unsigned j = 0; j < outputs(); ++j) {
        best_.point[j] = cmmClamp<double>(point[j], lower_[j], upper_[j]);
    }
    _measure(best_);
    damping_ = 0.5 * options_.damping * best_.cost;
    gradientStride_ = 0;
    for (unsigned round = 0; round < options_.iterationLimit; ++round) {
        if (!std::isfinite(best_.cost) || best_.cost <= options_.errorThreshold || !_iterate()) {
            break;
        }
        std::swap(best_, trial_);
    }
    std::ranges::transform(best_.point, point.begin(), [](double value) { return static_cast<float>(value); });
}

void cmmBoundedInverse_t::_measure(Estimate& estimate) {
    std::ranges::transform(estimate.point, forwardIn_.begin(), [](double value) { return static_cast<float>(value); });
    forward_->evaluate(forwardIn_, forwardOut_);
    std::ranges::transform(target_, forwardOut_, estimate.error.begin(), std::minus());
    estimate.cost = dot(estimate.error, estimate.error);
}

// Moves the trial point from the best one along `direction`, as far as the box allows; step_ is the move made.
void cmmBoundedInverse_t::_project(std::span<const double> direction, double length) {
    for (unsigned j = 0; j < outputs(); ++j) {
        trial_.point[j] = cmmClamp(best_.point[j] + length * direction[j], lower_[j], upper_[j]);
        step_[j] = trial_.point[j] - best_.point[j];
    }
}

void cmmBoundedInverse_t::_linearize() {
    const cmmArrayDesc_t<double> jacobian{inputs(), outputs(), jacobian_.data()};
    for (unsigned j = 0; j < outputs(); ++j) {
        const double difference = std::max(std::abs(1e-4 * best_.point[j]), kDifferenceStep);
        trial_.point = best_.point;
        trial_.point[j] += difference;
        _measure(trial_);
        for (unsigned i = 0; i < inputs(); ++i) {
            // A coordinate along which the functor stops being finite is held for this round.
            jacobian[j][i] = std::isfinite(trial_.cost) ? (best_.error[i] - trial_.error[i]) / difference : 0;
        }
        descent_[j] = dot(jacobian[j], best_.error);
    }
}

// Whether every coordinate is either level or pushed against its bound.
bool cmmBoundedInverse_t::_isStationary() const {
    for (unsigned j = 0; j < outputs(); ++j) {
        const bool held = best_.point[j] == upper_[j]   ? descent_[j] > 0
                          : best_.point[j] == lower_[j] ? descent_[j] < 0
                                                        : std::abs(descent_[j]) <= options_.gradientThreshold;
        if (!held) {
            return false;
        }
    }
    return true;
}

// (Jt J + damping) step = Jt e, with more damping for as long as that is singular.
bool cmmBoundedInverse_t::_solveDamped() {
    const cmmArrayDesc_t<double> jacobian{inputs(), outputs(), jacobian_.data()};
    for (int doublings = 1; doublings <= kMaxDampingDoublings; ++doublings) {
        for (unsigned i = 0; i < outputs(); ++i) {
            for (unsigned j = 0; j < outputs(); ++j) {
                solver_.matrix()[i][j] = dot(jacobian[i], jacobian[j]) + (i == j ? damping_ : 0);
            }
        }
        try {
            solver_.factor();
        } catch (const cmmError&) {
            damping_ = std::ldexp(damping_, doublings);
            continue;
        }
        step_ = descent_;
        solver_.solve(step_);
        return true;
    }
    return false;
}

// Looks for the next point. Returns whether trial_ holds one.
bool cmmBoundedInverse_t::_iterate() {
    _linearize();
    if (_isStationary() || !_solveDamped()) {
        return false;
    }
    const double size = dot(best_.point, best_.point);
    const double leastMove = options_.stepThreshold * options_.stepThreshold * size;
    _project(step_, 1);
    const double move = dot(step_, step_);
    if (move <= leastMove || move >= (size + options_.stepThreshold) * 0x1p104) {
        return false;
    }

    _measure(trial_);
    const double slope = -dot(descent_, step_);
    if (trial_.cost <= kSufficientRatio * best_.cost) {
        const double promised = damping_ * move - slope;
        if (promised > 0) {
            const double gain = 2 * (best_.cost - trial_.cost) / promised - 1;
            damping_ *= std::max(1 - gain * gain * gain, 0.3333333334);
        } else {
            damping_ = std::min(damping_, trial_.cost);
        }
        return true;
    }
    if (slope <= -1e-8 * std::pow(move, 1.05) && _lineSearch(slope)) {
        gradientStride_ = 0;
        return true;
    }
    return _followGradient() && dot(step_, step_) > leastMove;
}

// Backtracks along step_, to the lowest point of a parabola at first and of a cubic after that.
bool cmmBoundedInverse_t::_lineSearch(double slope) {
    const double longest = 1000 * std::max(1.0, std::sqrt(dot(best_.point, best_.point)));
    const double shortening = std::min(1.0, longest / std::sqrt(dot(step_, step_)));
    slope *= shortening;
    double relativeLength = 0;
    for (unsigned j = 0; j < outputs(); ++j) {
        step_[j] *= shortening;
        relativeLength = std::max(relativeLength, std::abs(step_[j]) / std::max(std::abs(best_.point[j]), 1.0));
    }

    Probe previous{0, 0};
    for (double length = 1;;) {
        for (unsigned j = 0; j < outputs(); ++j) {
            trial_.point[j] = best_.point[j] + length * step_[j];
        }
        _measure(trial_);
        const Probe probe{length, (trial_.cost - best_.cost) / 2};
        if (probe.rise <= kSufficientSlope * length * slope) {
            return true;
        }
        if (length * relativeLength < 1e-3) {
            return false;
        }
        if (!std::isfinite(probe.rise)) {
            previous = {0, 0};
            length *= 0.1;
            continue;
        }
        const double lowest = previous.length == 0 ? -length * slope / (2 * (probe.rise - slope))
                                                   : std::fmin(cubicMinimum(probe, previous, slope), 0.5 * length);
        previous = probe;
        length = std::fmax(lowest, 0.1 * length);
    }
}

// Walks down the gradient with ever shorter strides, from the last stride that worked when the previous fallback
// was of this kind too.
bool cmmBoundedInverse_t::_followGradient() {
    const double fullStride = std::min(1.0, 100 / (1 + std::sqrt(dot(descent_, descent_))));
    bool resumed = gradientStride_ > 0;
    for (double stride = resumed ? gradientStride_ : fullStride; stride > 1e-18; stride *= 0.9) {
        _project(descent_, stride);
        _measure(trial_);
        const double slope = -dot(descent_, step_);
        if (resumed && trial_.cost <= best_.cost + 1.99998 * slope) {
            // The cost falls as if it were a plane, so the old stride has become too timid.
            resumed = false;
            stride = fullStride;
        } else if (trial_.cost <= best_.cost + 2 * kSufficientSlope * slope) {
            gradientStride_ = stride;
            return true;
        }
    }
    return false;
}
