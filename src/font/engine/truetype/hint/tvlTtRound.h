#pragma once

#include <cstdint>

// The round state of the interpreter. Every mode is a grid of some period and phase, and a threshold that says how
// far below a grid line a distance still goes up to it.
class tvlTtRound_t {
public:
    static constexpr tvlTtRound_t toGrid() { return {64, 0, 32}; }
    static constexpr tvlTtRound_t toHalfGrid() { return {64, 32, 32}; }
    static constexpr tvlTtRound_t toDoubleGrid() { return {32, 0, 16}; }
    static constexpr tvlTtRound_t downToGrid() { return {64, 0, 0}; }
    static constexpr tvlTtRound_t upToGrid() { return {64, 0, 63}; }
    static constexpr tvlTtRound_t off() { return {1, 0, 0}; }
    // From the operand of SROUND or, `diagonal`, of S45ROUND.
    static tvlTtRound_t super(int32_t selector, bool diagonal);

    // Rounds the magnitude of a 26.6 distance plus the compensation, and never changes its sign.
    int32_t operator()(int32_t distance, int32_t compensation = 0) const;

private:
    constexpr tvlTtRound_t(int32_t period, int32_t phase, int32_t threshold, int32_t exactPeriod = 0)
        : period_(period), phase_(phase), threshold_(threshold), exactPeriod_(exactPeriod) {}

    int32_t period_, phase_, threshold_;
    int32_t exactPeriod_;  // 2.30 pixels, for a period that 26.6 cannot hold; else 0.
};
