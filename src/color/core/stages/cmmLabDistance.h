#pragma once

#include <array>

#include "color/core/cmmSignature.h"
#include "color/core/stages/cmmInverse.h"
#include "color/core/stages/cmmSequence.h"

// A weight of 0 asks for its default.
struct cmmLabDistanceParams_t {
    cmmSignature_t outputSpace = kCmmLab;
    cmmSignature_t comparisonSpace = kCmmLab;
    float darkWeight = 0;
    float lightWeight = 0;
    float hueWeight = 0;
    // Search every input of the forward functor. Otherwise a fourth input is held at 0 during the search and set
    // afterwards to meet the target's lightness.
    bool searchAllInputs = false;
    // Judge by the squared distance alone.
    bool plainDistance = false;
};

// The objective that judges a point of a three-output forward functor by a weighted colour difference.
class cmmLabDistance final : public cmmCloneable<cmmLabDistance, cmmObjective_t> {
public:
    cmmLabDistance(cmmFunctorPtr forward, const cmmLabDistanceParams_t& parameters);

    unsigned dimension() const override { return chain_.inputs(); }
    unsigned outputs() const override { return 3; }
    void start(cmmInput_t target, cmmInput_t point, cmmOutput_t color) override;
    bool accept(cmmInput_t point, cmmOutput_t color) override;
    void finish(cmmOutput_t point, cmmOutput_t color) override;

private:
    static constexpr unsigned kBlack = 3;

    bool _setsBlackLast() const { return !parameters_.searchAllInputs && chain_.inputs() > kBlack; }
    double _distance(cmmInput_t point, cmmOutput_t color);

    cmmLabDistanceParams_t parameters_;
    cmmSequence conversion_;
    cmmSequence chain_;
    std::vector<float> point_;
    std::array<float, 3> target_{};
    std::array<float, 3> targetPolar_{};
    double lightnessScale_ = 0;
    double chromaWeight_ = 0;
    double hueWeight_ = 0;
    double best_ = 0;
};

struct cmmBlackMatch_t {
    float lastTrial;
    float nextTrial;
};

// Bisects the fourth of `colorants`, in place, between `leastBlack` and 255, until the first of the three outputs
// of `rendering` meets `lightness`.
cmmBlackMatch_t cmmMatchLightness(cmmFunctor& rendering, cmmOutput_t colorants, float leastBlack, float lightness);
