#pragma once

#include <vector>

#include "color/core/stages/cmmFunctor.h"

// What a search needs of the forward model that it runs backwards: a judge of device points. It remembers the
// target and the best candidate, so it serves one search at a time.
//
// In every call `point` has dimension() values, and `color` receives the outputs() values that the point gives.
class cmmObjective_t {
public:
    virtual ~cmmObjective_t() = default;

    virtual unsigned dimension() const = 0;
    virtual unsigned outputs() const = 0;

    // Begins a search for `target`, with `point` as the best so far.
    virtual void start(cmmInput_t target, cmmInput_t point, cmmOutput_t color) = 0;
    // Whether `point` is better than the best so far, which it then becomes.
    virtual bool accept(cmmInput_t point, cmmOutput_t color) = 0;
    // An optional last adjustment of the result.
    virtual void finish(cmmOutput_t /*point*/, cmmOutput_t /*color*/) {}

    virtual std::unique_ptr<cmmObjective_t> clone() const = 0;
};

using cmmObjectivePtr = cmmOwned<cmmObjective_t>;

// Maps a colour to the best point of a regular grid over the whole device range. When fewer outputs are asked for
// than the device has channels, only those axes are walked.
class cmmGridSearch final : public cmmCloneable<cmmGridSearch, cmmFunctor> {
public:
    cmmGridSearch(cmmObjectivePtr forward, unsigned steps);

    cmmObjective_t& forward() const { return *forward_; }
    // Replaces the objective by one with the same counts.
    void setForward(cmmObjectivePtr forward);

    void evaluate(cmmInput_t target, cmmOutput_t point) override;

private:
    bool _advance(size_t axes);

    cmmObjectivePtr forward_;
    float step_;
    std::vector<float> current_;
    std::vector<float> best_;
    std::vector<float> color_;
};

// Runs a forward model backwards by a derivative-free search along rotating directions.
class cmmInverseFunctor final : public cmmCloneable<cmmInverseFunctor, cmmFunctor> {
public:
    // A stage limit below 1 counts as 4.
    cmmInverseFunctor(cmmObjectivePtr forward, float tolerance, int stageLimit);

    void setForward(cmmObjectivePtr forward) { startPoint_.setForward(std::move(forward)); }

    // Searches from the best point of a coarse grid.
    void evaluate(cmmInput_t target, cmmOutput_t point) override;
    // Searches from the values that `point` already holds.
    void refine(cmmInput_t target, cmmOutput_t point);

private:
    cmmOutput_t _direction(size_t index) { return {&directions_[index * outputs()], outputs()}; }
    void _search(cmmOutput_t result);
    void _useUnitDirections();
    bool _searchAlong(size_t index, float step);
    void _rotateDirections();

    cmmGridSearch startPoint_;
    float tolerance_;
    int stageLimit_;
    std::vector<float> target_;
    std::vector<float> color_;
    std::vector<float> point_;
    std::vector<float> trial_;
    std::vector<float> moves_;  // how far the current stage went along each direction
    std::vector<float> directions_;
};
