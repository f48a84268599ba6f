/*
 * Remembers how good the best point of a search is: start fixes the target and judges the first
 * point, and each accepted candidate then becomes the one to beat.
 */
#include "color/wcs/numerics/cmmCandidateScorer.h"

cmmCandidateScorer_t::cmmCandidateScorer_t(cmmFunctorPtr forward, cmmScorerMode_t mode)
    : forward_(std::move(forward)), mode_(mode), target_(forward_->outputs()) {}

void cmmCandidateScorer_t::start(cmmInput_t target, cmmInput_t point, cmmOutput_t color) {
    std::copy_n(target.begin(), target_.size(), target_.begin());
    best_ = _judge(point, color);
}

bool cmmCandidateScorer_t::accept(cmmInput_t point, cmmOutput_t color) {
    // A point out of range leaves `color` untouched, while one that loses on merit has already
    // overwritten it.
    if (!cmmAreLevels(point)) {
        return false;
    }
    const Merit candidate = _judge(point, color);
    if (!_beatsBest(candidate)) {
        return false;
    }
    best_ = candidate;
    return true;
}

// The length of the process colorants (one more than the colour has channels), and that of any others at a premium.
float cmmCandidateScorer_t::_inkMeasure(cmmInput_t point) const {
    const unsigned needed = std::min(dimension(), outputs());
    float process = 0;
    float extra = 0;
    for (size_t i = 0; i < point.size(); ++i) {
        (i <= needed ? process : extra) += point[i] * point[i];
    }
    // With three channels and six inks, the fifth ink alone at 100 counts as sqrt(3 x 100 x 100),
    // about 173.
    return std::sqrt(static_cast<float>(needed) * extra) + std::sqrt(process);
}

cmmCandidateScorer_t::Merit cmmCandidateScorer_t::_judge(cmmInput_t point, cmmOutput_t color) {
    forward_->evaluate(point, color);
    return {std::sqrt(cmmSquaredDistance(target_, color)), _inkMeasure(point)};
}

bool cmmCandidateScorer_t::_beatsBest(Merit candidate) const {
    // From distance 4 and ink 300, a candidate at 3.7 and 305 scores 379 against 380 but still
    // fails: its ink is over 303 and its distance over 3.6.
    if (mode_ == cmmScorerMode_t::Balanced) {
        return candidate.score() < best_.score() &&
               (candidate.ink <= 1.01f * best_.ink || candidate.distance <= 0.9f * best_.distance);
    }
    return candidate.distance < best_.distance &&
           (mode_ == cmmScorerMode_t::Distance || candidate.distance + 3 <= best_.distance ||
            candidate.ink > best_.ink);
}
