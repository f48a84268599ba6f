// Conversions that are safe for any input, and the rounding divides of pixel arithmetic.
#pragma once

#include <concepts>
#include <cstdint>
#include <limits>
#include <utility>

// Truncates towards zero; beyond Int's range gives the nearest limit, and NaN gives 0.
template <std::integral Int, std::floating_point Real>
constexpr Int cmnSaturate(Real value) {
    using Limits = std::numeric_limits<Int>;
    if (value > Real(Limits::min()) && value < Real(Limits::max())) {
        return Int(value);
    }
    return value > 0 ? Limits::max() : value < 0 ? Limits::min() : Int(0);
}

template <std::integral Int, std::integral Other>
constexpr Int cmnSaturate(Other value) {
    using Limits = std::numeric_limits<Int>;
    return std::in_range<Int>(value) ? Int(value) : value > 0 ? Limits::max() : Limits::min();
}

// floor(v), ceil(v) and floor(v + 0.5), saturated likewise.
template <std::signed_integral Int = int32_t, std::floating_point Real>
constexpr Int cmnFloor(Real value) {
    const Int whole = cmnSaturate<Int>(value);
    return Int(whole - (Real(whole) > value && whole != std::numeric_limits<Int>::min()));
}

template <std::signed_integral Int = int32_t, std::floating_point Real>
constexpr Int cmnCeil(Real value) {
    const Int whole = cmnSaturate<Int>(value);
    return Int(whole + (Real(whole) < value && whole != std::numeric_limits<Int>::max()));
}

template <std::signed_integral Int = int32_t, std::floating_point Real>
constexpr Int cmnRound(Real value) {
    return cmnFloor<Int>(value + Real(0.5));
}

// Equal to within FLT_EPSILON, whatever their size. NaN is near nothing.
constexpr bool cmnIsNear(float a, float b) {
    constexpr float kEpsilon = std::numeric_limits<float>::epsilon();
    return a - b < kEpsilon && b - a < kEpsilon;
}

// Division and remainder that round down; the divisor is positive.
template <std::signed_integral Int>
constexpr Int cmnFloorDiv(Int value, Int divisor) {
    return value / divisor - (value % divisor < 0);
}

template <std::signed_integral Int>
constexpr Int cmnFloorMod(Int value, Int divisor) {
    const Int rest = value % divisor;
    return rest < 0 ? rest + divisor : rest;
}

// These formulas define the pixels. They are close to true rounding, but not equal to it.
constexpr uint32_t pixDiv255(uint32_t t) { return (t + (t >> 8) + 128) >> 8; }
constexpr uint32_t pixDiv65535(uint32_t t) { return (t + (t >> 16) + 32768) >> 16; }
// For a product of three 8-bit factors.
constexpr uint32_t pixDiv65025(uint32_t t) { return (t + (t >> 7) + 32768) >> 16; }
