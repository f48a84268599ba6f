#pragma once

#include <vector>

#include "color/core/stages/cmmFunctor.h"
#include "color/wcs/numerics/cmmSolvers.h"

struct cmmBoundedInverseOptions_t {
    unsigned iterationLimit = 1000;
    double damping = 0.001;  // at the start, relative to half the squared error
    double gradientThreshold = 1e-17;
    double stepThreshold = 1e-17;
    double errorThreshold = 1e-17;
};

// Runs a functor backwards within a box: finds the point whose output is nearest to a target, by a
// Levenberg-Marquardt search that falls back on a line search and on projected gradients.
class cmmBoundedInverse_t final : public cmmCloneable<cmmBoundedInverse_t, cmmFunctor> {
public:
    // One bound of each kind per input of `forward`. Throws BadArgument for a lower bound above its upper one.
    cmmBoundedInverse_t(cmmFunctorPtr forward, cmmInput_t lower, cmmInput_t upper,
                        const cmmBoundedInverseOptions_t& options = {});

    // Searches from the values that `point` holds and leaves the best point there, however the search ended. A point
    // whose output is not finite is never stepped to. Throws BadArgument for spans of another size.
    void evaluate(cmmInput_t target, cmmOutput_t point) override;

private:
    // A point with its error, target - forward(point), and the error's sum of squares.
    struct Estimate {
        std::vector<double> point;
        std::vector<double> error;
        double cost = 0;
    };

    void _measure(Estimate& estimate);
    void _project(std::span<const double> direction, double length);
    void _linearize();
    bool _isStationary() const;
    bool _solveDamped();
    bool _iterate();
    bool _lineSearch(double slope);
    bool _followGradient();

    cmmFunctorPtr forward_;
    cmmBoundedInverseOptions_t options_;
    std::vector<double> lower_;
    std::vector<double> upper_;
    std::vector<double> target_;
    std::vector<float> forwardIn_;
    std::vector<float> forwardOut_;
    Estimate best_;
    Estimate trial_;
    std::vector<double> jacobian_;  // one row per coordinate of the point
    std::vector<double> descent_;   // Jt e, the gradient of half the cost turned round
    std::vector<double> step_;
    cmmLuSolver_t solver_;
    double damping_ = 0;
    double gradientStride_ = 0;  // 0 unless the last fallback followed the gradient
};
