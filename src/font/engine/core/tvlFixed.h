// Fixed-point arithmetic. Products and quotients round half away from zero and saturate at +-kTvlFixMax.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/cmnMath.h"
#include "font/engine/core/tvlFailure.h"
#include "font/engine/tvlGlyph.h"

// The range is symmetric. INT32_MIN is left out, so a clamped result can be negated without
// overflow.
constexpr int32_t kTvlFixMax = INT32_MAX;
constexpr int32_t kTvlOne = 0x10000;  // in 16.16

constexpr int64_t tvlAbs(int64_t value) { return value < 0 ? -value : value; }
constexpr int32_t tvlClamp(int64_t value) { return int32_t(std::clamp<int64_t>(value, -kTvlFixMax, kTvlFixMax)); }

// Sums and differences of numbers that a font controls wrap around.
constexpr int32_t tvlAdd(int32_t a, int32_t b) { return int32_t(uint32_t(a) + uint32_t(b)); }
constexpr int32_t tvlSub(int32_t a, int32_t b) { return int32_t(uint32_t(a) - uint32_t(b)); }
constexpr tvlPoint_t operator+(tvlPoint_t a, tvlPoint_t b) { return {tvlAdd(a.x, b.x), tvlAdd(a.y, b.y)}; }
constexpr tvlPoint_t operator-(tvlPoint_t a, tvlPoint_t b) { return {tvlSub(a.x, b.x), tvlSub(a.y, b.y)}; }

// Rounds down.
constexpr tvlPoint_t tvlMidpoint(tvlPoint_t a, tvlPoint_t b) {
    // The sum is taken in 64 bits because two large coordinates would overflow 32. The shift then
    // floors, so -3 and 0 give -2.
    return {int32_t((int64_t(a.x) + b.x) >> 1), int32_t((int64_t(a.y) + b.y) >> 1)};
}

// a * b / 2^shift
constexpr int32_t tvlFixMul(int32_t a, int32_t b, int shift = 16) {
    const int64_t product = int64_t(a) * b;
    // Rounding the magnitude treats both signs alike: 3 times 0x8000 is 1.5 and gives 2, and -3
    // gives -2. The half needs a shift of at least 1.
    const int64_t magnitude = (tvlAbs(product) + (int64_t(1) << (shift - 1))) >> shift;
    return tvlClamp(product < 0 ? -magnitude : magnitude);
}

constexpr int32_t tvlRoundedQuotient(int64_t dividend, int32_t divisor) {
    if (divisor == 0) {
        // A zero divisor saturates by the dividend's sign, and a zero dividend goes to the
        // negative limit. tvlFixMulDiv catches zero factors before they get here.
        return dividend > 0 ? kTvlFixMax : -kTvlFixMax;
    }
    // Half the divisor is added before the truncating division, so 7 / 2 becomes (7 + 1) / 2 = 4.
    const int64_t magnitude = (tvlAbs(dividend) + tvlAbs(divisor) / 2) / tvlAbs(divisor);
    return tvlClamp((dividend < 0) != (divisor < 0) ? -magnitude : magnitude);
}

// a * 2^shift / b
constexpr int32_t tvlFixDiv(int32_t a, int32_t b, int shift = 16) { return tvlRoundedQuotient(int64_t(a) << shift, b); }

// a * b / c; 0 when a factor is, whatever c.
constexpr int32_t tvlFixMulDiv(int32_t a, int32_t b, int32_t c) {
    return a == 0 || b == 0 ? 0 : tvlRoundedQuotient(int64_t(a) * b, c);
}

constexpr double tvlFixToDouble(int32_t value, int16_t shift) {
    const double unit = double(uint32_t(1) << (tvlAbs(shift) & 31));
    return shift < 0 ? value * unit : value / unit;
}

constexpr int32_t tvlRoundToLong(double value) {
    return tvlClamp(cmnSaturate<int64_t>(value >= 0 ? value + 0.5 : value - 0.5));
}

// The limits leave out -32768, so the result can be negated within 16 bits.
constexpr int16_t tvlRoundToShort(double value) { return int16_t(std::clamp(tvlRoundToLong(value), -32767, 32767)); }

inline double tvlDivide(double numerator, double denominator) {
    // A zero denominator throws here, where tvlRoundedQuotient would saturate.
    tvlRequire(denominator != 0, tvlErr::DivisionByZero);
    return numerator / denominator;
}

// The box of some points, or all zero for none.
constexpr tvlBox_t tvlBoxOf(std::span<const tvlPoint_t> points) {
    if (points.empty()) {
        return {};
    }
    // Starting from the first point, not from zero, keeps the origin out of the box unless the
    // points reach it.
    tvlBox_t box{points[0].x, points[0].y, points[0].x, points[0].y};
    for (const tvlPoint_t point : points) {
        box = {std::min(box.xMin, point.x), std::min(box.yMin, point.y), std::max(box.xMax, point.x),
               std::max(box.yMax, point.y)};
    }
    return box;
}
