#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "font/engine/tvlGlyph.h"

// Thrown when a hinting program breaks a bound. The glyph is then delivered without hinting.
struct tvlTtProgramFault {};

inline void tvlTtCheck(bool withinBounds) {
    if (!withinBounds) [[unlikely]] {
        throw tvlTtProgramFault();
    }
}

// The element that a number from a program designates.
template <class Container>
auto& tvlTtAt(Container& container, int32_t index) {
    tvlTtCheck(uint32_t(index) < container.size());
    return container[uint32_t(index)];
}

struct tvlTtPoint_t {
    tvlPoint_t current;   // 26.6, as hinted so far
    tvlPoint_t scaled;    // 26.6, before hinting
    tvlPoint_t unscaled;  // font units
    bool onCurve = false;
    bool touchedX = false;
    bool touchedY = false;
};

// Never empty.
struct tvlTtContour_t {
    int32_t first = 0;
    int32_t count = 0;
    bool reversed = false;
};

// After the points of a glyph: the origin, the advance, the origin again, and the left edge.
constexpr int32_t kTvlTtPhantomCount = 4;

// The points that a program works on. The contours cover them from the first, the phantom points excepted.
struct tvlTtZone_t {
    std::span<tvlTtPoint_t> points;
    std::span<const tvlTtContour_t> contours;

    tvlTtPoint_t& operator[](int32_t index) const { return tvlTtAt(points, index); }
    std::span<tvlTtPoint_t> pointsOf(const tvlTtContour_t& contour) const {
        return points.subspan(size_t(contour.first), size_t(contour.count));
    }
    const tvlTtContour_t& contourOf(int32_t point) const {
        tvlTtCheck(point >= 0 && point < outlineCount());
        return *(std::ranges::upper_bound(contours, point, {}, &tvlTtContour_t::first) - 1);
    }
    int32_t outlineCount() const { return contours.empty() ? 0 : contours.back().first + contours.back().count; }
    std::span<tvlTtPoint_t> outline() const { return points.first(size_t(outlineCount())); }
};
