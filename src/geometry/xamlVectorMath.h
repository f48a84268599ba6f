// Vector arithmetic that flattening and stroking share.
#pragma once

#include <algorithm>
#include <numbers>
#include <span>

#include "common/cmnGeometry.h"

inline constexpr double kRadiansPerDegree = std::numbers::pi / 180;

constexpr float xamlDot(cmnPoint_t a, cmnPoint_t b) { return a.x * b.x + a.y * b.y; }
// Positive when b lies at a larger angle than a.
constexpr float xamlCross(cmnPoint_t a, cmnPoint_t b) { return a.x * b.y - a.y * b.x; }
// A quarter turn towards larger angles.
constexpr cmnPoint_t xamlNormal(cmnPoint_t direction) { return {-direction.y, direction.x}; }

inline bool xamlIsFinite(cmnPoint_t p) { return std::isfinite(p.x) && std::isfinite(p.y); }

// Whether the points lie all in one place, so that a line through them shows nothing but its caps.
inline bool xamlIsDot(std::span<const cmnPoint_t> points) {
    return std::ranges::all_of(points, [&](cmnPoint_t point) { return point.equals(points[0]); });
}

// The way from one point to another. Worked out in double precision, so that it holds at any size of geometry.
struct xamlStep_t {
    cmnPoint_t direction;  // of length 1, or zero between equal points
    double length = 0;

    xamlStep_t() = default;
    xamlStep_t(cmnPoint_t from, cmnPoint_t to) {
        const double dx = double(to.x) - from.x, dy = double(to.y) - from.y;
        length = std::sqrt(dx * dx + dy * dy);
        if (length > 0) {
            direction = {float(dx / length), float(dy / length)};
        }
    }
};

inline cmnPoint_t xamlDirection(cmnPoint_t from, cmnPoint_t to) { return xamlStep_t(from, to).direction; }

constexpr cmnRectF_t xamlGrown(const cmnRectF_t& box, float margin) {
    return {box.left - margin, box.top - margin, box.right + margin, box.bottom + margin};
}
