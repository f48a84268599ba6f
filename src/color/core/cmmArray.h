#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>
#include <type_traits>

#include "common/cmnMath.h"

// A view of `count` colours of `channels` samples each, one colour after the other. Floats are on the module's
// 0..255 scale; integers span that scale with `bits` significant bits.
template <class T>
struct cmmArrayDesc_t {
    unsigned channels = 0;
    size_t count = 0;
    T* data = nullptr;
    unsigned bits = 8 * sizeof(T);

    std::span<T> operator[](size_t index) const { return {data + index * channels, channels}; }
    std::span<T> samples() const { return {data, count * channels}; }
    cmmArrayDesc_t slice(size_t first, size_t length) const {
        return {channels, length, data + first * channels, bits};
    }

    operator cmmArrayDesc_t<const T>() const requires(!std::is_const_v<T>) { return {channels, count, data, bits}; }
};

// Like std::clamp, but a NaN gives `low`: what comes out is safe to index with.
template <class T>
constexpr T cmmClamp(T value, T low, T high) {
    return value > low ? (value < high ? value : high) : low;
}

// Onto the module's scale, 0..255.
constexpr float cmmClampLevel(float value) { return cmmClamp(value, 0.0f, 255.0f); }

// Whether every value lies on that scale.
inline bool cmmAreLevels(std::span<const float> values) {
    return std::ranges::all_of(values, [](float value) { return value >= 0 && value <= 255; });
}

// Over the channels of `a`; `b` has at least as many.
inline float cmmSquaredDistance(std::span<const float> a, std::span<const float> b) {
    float sum = 0;
    for (size_t c = 0; c < a.size(); ++c) {
        sum += (a[c] - b[c]) * (a[c] - b[c]);
    }
    return sum;
}

// The integer nearest to value x 2^fractionBits, saturating. 16 bits give an s15Fixed16 number.
inline int32_t cmmFloatToFixed(double value, unsigned fractionBits = 16) {
    return cmnRound(std::ldexp(value, static_cast<int>(fractionBits)));
}

// The floor of a value that was first rounded to 16 fraction bits, so that 99.999999 counts as 100.
inline int64_t cmmFloatToFixedFast(double value) {
    constexpr double kRounder = 0x1.8p36;
    return static_cast<int64_t>(((value + kRounder) - kRounder) * 65536.0) >> 16;
}

template <class T>
constexpr float cmmSampleToFloat(T sample, unsigned bits = 8 * sizeof(T)) {
    const uint64_t full = (uint64_t{1} << bits) - (std::is_same_v<T, int32_t> ? 0 : 1);
    return static_cast<float>(sample * 255.0 / static_cast<double>(full));
}

template <class T>
T cmmSampleFromFloat(float value, unsigned bits = 8 * sizeof(T)) {
    constexpr double kMax = std::numeric_limits<T>::max();
    const double x = value * static_cast<double>((uint64_t{1} << bits) - 1) / 255.0;
    if constexpr (std::is_same_v<T, uint8_t>) {
        // The lower half is truncated and the upper half rounded, so both ends of the scale are easy to reach.
        const double level = cmmClamp(x, 0.0, kMax);
        return static_cast<T>(level < 127.5 ? level : level + 0.5);
    } else if constexpr (std::is_same_v<T, int8_t>) {
        return static_cast<T>(cmmFloatToFixedFast(cmmClamp(x, -126.5, 126.5)));
    } else if constexpr (std::is_same_v<T, int32_t>) {
        return cmnSaturate<T>(x);
    } else {
        return static_cast<T>(cmmFloatToFixedFast(cmmClamp(x, std::is_signed_v<T> ? -kMax : 0.0, kMax)));
    }
}

// Copies the colours and channels that both arrays have, between equal types or between floats and integers.
template <class From, class To>
void cmmArrayConvert(const cmmArrayDesc_t<From>& from, const cmmArrayDesc_t<To>& to) {
    using Source = std::remove_const_t<From>;
    const unsigned channels = std::min(from.channels, to.channels);
    for (size_t i = 0; i < std::min(from.count, to.count); ++i) {
        for (unsigned c = 0; c < channels; ++c) {
            if constexpr (std::is_same_v<Source, To>) {
                to[i][c] = from[i][c];
            } else if constexpr (std::is_same_v<To, float>) {
                to[i][c] = cmmSampleToFloat<Source>(from[i][c], from.bits);
            } else {
                static_assert(std::is_same_v<Source, float>, "one side must be float");
                to[i][c] = cmmSampleFromFloat<To>(from[i][c], to.bits);
            }
        }
    }
}
