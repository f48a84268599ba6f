#include "color/core/stages/cmmInverse.h"

#include <numeric>

#include "color/core/cmmStatus.h"

namespace {

constexpr unsigned kStartGridSteps = 8;
constexpr float kInitialStep = 15.9375f;
constexpr int kDefaultStageLimit = 4;
// Bounds for an objective that keeps accepting; a search that converges stays far below them.
constexpr int kMaxStages = 200;
constexpr int kMaxTrials = 500;

}  // namespace

cmmGridSearch::cmmGridSearch(cmmObjectivePtr forward, unsigned steps)
    : cmmCloneable(forward->outputs(), forward->dimension()),
      forward_(std::move(forward)),
      step_(255.0f / static_cast<float>(std::max(steps, 1u))),
      current_(outputs()),
      best_(outputs()),
      color_(inputs()) {}

void cmmGridSearch::setForward(cmmObjectivePtr forward) {
    cmmRequire(forward->outputs() == inputs() && forward->dimension() == outputs(), cmmStatus_t::BadArgument);
    forward_ = std::move(forward);
}

// An odometer, axis 0 fastest. It ends where it began, at the origin.
bool cmmGridSearch::_advance(size_t axes) {
    for (size_t axis = 0; axis < axes; ++axis) {
        current_[axis] += step_;
        if (current_[axis] <= 255.0f) {
            return true;
        }
        current_[axis] = 0;
    }
    return false;
}

void cmmGridSearch::evaluate(cmmInput_t target, cmmOutput_t point) {
    const size_t axes = std::min(point.size(), best_.size());
    std::ranges::fill(best_, 0.0f);
    forward_->start(target, best_, color_);
    while (_advance(axes)) {
        if (forward_->accept(current_, color_)) {
            best_ = current_;
        }
    }
    forward_->finish(best_, color_);
    std::copy_n(best_.begin(), axes, point.begin());
}

cmmInverseFunctor::cmmInverseFunctor(cmmObjectivePtr forward, float tolerance, int stageLimit)
    : cmmCloneable(forward->outputs(), forward->dimension()),
      startPoint_(std::move(forward), kStartGridSteps),
      tolerance_(tolerance),
      stageLimit_(stageLimit < 1 ? kDefaultStageLimit : stageLimit),
      target_(inputs()),
      color_(inputs()),
      point_(outputs()),
      trial_(outputs()),
      moves_(outputs()),
      directions_(size_t{outputs()} * outputs()) {}

void cmmInverseFunctor::evaluate(cmmInput_t target, cmmOutput_t point) {
    std::copy_n(target.begin(), inputs(), target_.begin());
    startPoint_.evaluate(target_, point_);
    _search(point);
}

void cmmInverseFunctor::refine(cmmInput_t target, cmmOutput_t point) {
    std::copy_n(target.begin(), inputs(), target_.begin());
    std::copy_n(point.begin(), outputs(), point_.begin());
    _search(point);
}

void cmmInverseFunctor::_search(cmmOutput_t result) {
    startPoint_.forward().start(target_, point_, color_);
    _useUnitDirections();
    float step = kInitialStep;
    int settledStages = 0;
    for (int stage = 0; stage < kMaxStages; ++stage) {
        bool improved = false;
        for (size_t index = 0; index < outputs(); ++index) {
            improved |= _searchAlong(index, step);
        }
        // The directions are orthonormal, so this is the squared length of the stage's whole move.
        if (std::inner_product(moves_.begin(), moves_.end(), moves_.begin(), 0.0f) >= tolerance_ * tolerance_) {
            _rotateDirections();
            step = kInitialStep;
            continue;
        }
        ++settledStages;
        if ((!improved && settledStages > 1) || settledStages > stageLimit_) {
            break;
        }
        // Longer strides along the axes may still find a way out of a local minimum.
        _useUnitDirections();
        step = static_cast<float>(settledStages) * kInitialStep;
    }
    startPoint_.forward().finish(point_, color_);
    std::copy_n(point_.begin(), std::min(result.size(), point_.size()), result.begin());
}

void cmmInverseFunctor::_useUnitDirections() {
    std::ranges::fill(directions_, 0.0f);
    for (size_t index = 0; index < outputs(); ++index) {
        _direction(index)[index] = 1;
    }
}

// Doubles the step after a success, halves and reverses it after a failure. Returns whether the point moved.
bool cmmInverseFunctor::_searchAlong(size_t index, float step) {
    const cmmInput_t direction = _direction(index);
    bool moved = false;
    moves_[index] = 0;
    for (int trial = 0; trial < kMaxTrials; ++trial) {
        for (size_t c = 0; c < trial_.size(); ++c) {
            trial_[c] = point_[c] + step * direction[c];
        }
        if (startPoint_.forward().accept(trial_, color_)) {
            point_.swap(trial_);
            moves_[index] += step;
            moved = true;
            step *= 2;
        } else {
            step *= -0.5f;
            if (step > 0 && step < tolerance_) {
                break;
            }
        }
    }
    return moved;
}

// Gram-Schmidt over the accumulated moves A(k) = sum of move(j) x direction(j) for j >= k, so that the first new
// direction is the way the stage went. This closed form stays defined when a direction saw no move.
void cmmInverseFunctor::_rotateDirections() {
    std::vector<float>& accumulated = trial_;
    std::ranges::fill(accumulated, 0.0f);
    float length = 0;
    for (size_t k = outputs(); k-- > 0;) {
        const cmmInput_t direction = _direction(k);
        const float move = moves_[k];
        const float longer = std::hypot(length, move);
        for (size_t c = 0; c < accumulated.size(); ++c) {
            if (length > 0) {
                _direction(k + 1)[c] = (move * accumulated[c] / length - length * direction[c]) / longer;
            }
            accumulated[c] += move * direction[c];
        }
        length = longer;
    }
    for (size_t c = 0; length > 0 && c < accumulated.size(); ++c) {
        _direction(0)[c] = accumulated[c] / length;
    }
}
