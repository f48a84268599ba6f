/*
 * Decodes a rounding operand into period, phase and threshold, and applies such a state to the
 * magnitude of a distance, putting the sign back last.
 */
#include "font/engine/truetype/hint/tvlTtRound.h"

#include "font/engine/core/tvlFixed.h"

tvlTtRound_t tvlTtRound_t::super(int32_t selector, bool diagonal) {
    // The fourth period of each is reserved.
    constexpr int32_t kPeriods[] = {32, 64, 128, 999};
    constexpr int32_t kDiagonalPeriods[] = {379625062, 759250125, 1518500250, 999};
    const int32_t exactPeriod = diagonal ? kDiagonalPeriods[selector >> 6 & 3] : 0;
    const int32_t period = diagonal ? (exactPeriod + (1 << 23)) >> 24 : kPeriods[selector >> 6 & 3];
    const int32_t quarters = selector >> 4 & 3;
    const int32_t eighths = selector & 15;
    // With period 64, one quarter gives phase 16, and eighths of 8 give threshold (4 * 64 + 4) >>
    // 3 = 32.
    return {period, (quarters * period + 2) >> 2, eighths == 0 ? period - 1 : ((eighths - 4) * period + 4) >> 3,
            exactPeriod};
}

int32_t tvlTtRound_t::operator()(int32_t distance, int32_t compensation) const {
    int32_t value = tvlClamp(tvlAbs(distance) + compensation + threshold_ - phase_);
    value =
        exactPeriod_ ? tvlFixMul(tvlFixDiv(value, exactPeriod_, 30) & ~63, exactPeriod_, 30) : value & ~(period_ - 1);
    value = tvlClamp(int64_t(value) + phase_);
    // A result below zero would flip the sign, so the phase is used instead.
    if (value < 0 && distance != 0) {
        value = phase_;
    }
    return distance < 0 ? -value : value;
}
