#pragma once

#include "color/core/stages/cmmInverse.h"

enum class cmmScorerMode_t {
    Balanced,    // weighs accuracy against ink: more ink must buy a clearly nearer colour
    InkSeeking,  // a nearer colour must also take more ink, unless it is nearer by 3 or more
    Distance,
};

// Judges the device values of a printer by their colour's distance from the target and by the ink that they take.
// Values outside 0..255 are rejected unseen.
class cmmCandidateScorer_t final : public cmmCloneable<cmmCandidateScorer_t, cmmObjective_t> {
public:
    cmmCandidateScorer_t(cmmFunctorPtr forward, cmmScorerMode_t mode);

    unsigned dimension() const override { return forward_->inputs(); }
    unsigned outputs() const override { return forward_->outputs(); }
    void start(cmmInput_t target, cmmInput_t point, cmmOutput_t color) override;
    bool accept(cmmInput_t point, cmmOutput_t color) override;

private:
    struct Merit {
        float distance = 0;
        float ink = 0;

        float score() const { return 20 * distance + ink; }
    };

    float _inkMeasure(cmmInput_t point) const;
    Merit _judge(cmmInput_t point, cmmOutput_t color);
    bool _beatsBest(Merit candidate) const;

    cmmFunctorPtr forward_;
    cmmScorerMode_t mode_;
    std::vector<float> target_;
    Merit best_;
};
