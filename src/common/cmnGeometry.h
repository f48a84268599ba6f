// Points, rectangles and the affine matrix. All single precision; right and bottom edges are exclusive.
#pragma once

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "common/cmnMath.h"

// Also a vector.
struct cmnPoint_t {
    float x = 0, y = 0;

    friend constexpr cmnPoint_t operator+(cmnPoint_t a, cmnPoint_t b) { return {a.x + b.x, a.y + b.y}; }
    friend constexpr cmnPoint_t operator-(cmnPoint_t a, cmnPoint_t b) { return {a.x - b.x, a.y - b.y}; }
    friend constexpr cmnPoint_t operator-(cmnPoint_t a) { return {-a.x, -a.y}; }
    friend constexpr cmnPoint_t operator*(cmnPoint_t a, float s) { return {a.x * s, a.y * s}; }
    friend constexpr bool operator==(cmnPoint_t, cmnPoint_t) = default;

    static constexpr cmnPoint_t midpoint(cmnPoint_t a, cmnPoint_t b) { return (a + b) * 0.5f; }
    static float distance(cmnPoint_t a, cmnPoint_t b) { return (b - a).length(); }
    float length() const { return std::sqrt(x * x + y * y); }
    // Equal to within FLT_EPSILON on both axes.
    bool equals(cmnPoint_t other) const { return cmnIsNear(x, other.x) && cmnIsNear(y, other.y); }
    // Scales to length 1, snapping to an axis that is within FLT_EPSILON; the zero vector stays.
    void normalize();
};

// Which dots a shape covers: those whose sampling point lies inside it. The edges of a page that was laid out at twice
// the resolution all lie in the middle of dots, where rounding errors would decide, so the point lies a little before
// the middle: by more than coordinates of three decimals, or single precision on large sheets, are off at 1200 dpi.
// As a binary fraction it keeps diagonals exact, which pass through one dot after the other at the same point.
inline constexpr double kCmnSamplingPoint = 0.5 - 1.0 / 128;

// The first dot beyond an edge, within limits. All that is drawn has to ask this, or neighbours part or overlap.
constexpr int32_t cmnRoundEdge(double edge, int32_t low = INT32_MIN, int32_t high = INT32_MAX) {
    // From the lower limit on, truncation rounds down.
    return int32_t(int64_t(std::min<double>(high, std::max<double>(low, edge + (1 - kCmnSamplingPoint))) - low) + low);
}

struct cmnRect_t {
    int32_t left = 0, top = 0, right = 0, bottom = 0;

    // The canonical empty rectangle, which a union ignores.
    static constexpr cmnRect_t empty() { return {INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN}; }

    constexpr bool isEmpty() const { return left >= right || top >= bottom; }
    // Saturated; negative when the edges are reversed.
    constexpr int32_t width() const { return cmnSaturate<int32_t>(int64_t(right) - left); }
    constexpr int32_t height() const { return cmnSaturate<int32_t>(int64_t(bottom) - top); }
    constexpr uint64_t pixelCount() const { return isEmpty() ? 0 : uint64_t(width()) * uint64_t(height()); }

    // Edge by edge: an empty intersection is not the canonical one, and a union ignores only that.
    constexpr cmnRect_t intersected(const cmnRect_t& o) const {
        return {std::max(left, o.left), std::max(top, o.top), std::min(right, o.right), std::min(bottom, o.bottom)};
    }
    constexpr cmnRect_t united(const cmnRect_t& o) const {
        return {std::min(left, o.left), std::min(top, o.top), std::max(right, o.right), std::max(bottom, o.bottom)};
    }
    constexpr bool intersects(const cmnRect_t& o) const { return !intersected(o).isEmpty(); }
    constexpr bool contains(const cmnRect_t& o) const {
        return left <= o.left && top <= o.top && right >= o.right && bottom >= o.bottom;
    }
    constexpr cmnRect_t translated(int64_t dx, int64_t dy) const {
        return {cmnSaturate<int32_t>(left + dx), cmnSaturate<int32_t>(top + dy), cmnSaturate<int32_t>(right + dx),
                cmnSaturate<int32_t>(bottom + dy)};
    }

    friend constexpr bool operator==(const cmnRect_t&, const cmnRect_t&) = default;
};

struct cmnRectF_t {
    float left = 0, top = 0, right = 0, bottom = 0;

    // The canonical empty rectangle, which a union ignores.
    static constexpr cmnRectF_t empty() { return {FLT_MAX, FLT_MAX, -FLT_MAX, -FLT_MAX}; }
    static constexpr cmnRectF_t from(const cmnRect_t& r) {
        return {float(r.left), float(r.top), float(r.right), float(r.bottom)};
    }

    // True as well when an edge is NaN.
    constexpr bool isEmpty() const { return !(right > left && bottom > top); }
    constexpr float width() const { return right - left; }
    constexpr float height() const { return bottom - top; }

    // Edge by edge, as for cmnRect_t.
    constexpr cmnRectF_t intersected(const cmnRectF_t& o) const {
        return {std::max(left, o.left), std::max(top, o.top), std::min(right, o.right), std::min(bottom, o.bottom)};
    }
    constexpr cmnRectF_t united(const cmnRectF_t& o) const {
        return {std::min(left, o.left), std::min(top, o.top), std::max(right, o.right), std::max(bottom, o.bottom)};
    }
    constexpr bool intersects(const cmnRectF_t& o) const { return !intersected(o).isEmpty(); }
    constexpr bool contains(const cmnRectF_t& o) const {
        return left <= o.left && top <= o.top && right >= o.right && bottom >= o.bottom;
    }
    constexpr void include(cmnPoint_t p) { *this = united({p.x, p.y, p.x, p.y}); }

    // The enclosing pixels. Every conversion saturates; all but toRect() turn empty into cmnRect_t::empty().
    constexpr cmnRect_t toRect() const { return {cmnFloor(left), cmnFloor(top), cmnCeil(right), cmnCeil(bottom)}; }
    constexpr cmnRect_t toRectSat() const { return isEmpty() ? cmnRect_t::empty() : toRect(); }
    // The pixels that a shape of these edges covers.
    constexpr cmnRect_t toRectRound() const {
        return isEmpty() ? cmnRect_t::empty()
                         : cmnRect_t{cmnRoundEdge(left), cmnRoundEdge(top), cmnRoundEdge(right), cmnRoundEdge(bottom)};
    }
    constexpr cmnRect_t toRectRoundSat() const { return toRectRound(); }
    constexpr int32_t widthOuter() const { return toRect().width(); }
    constexpr int32_t heightOuter() const { return toRect().height(); }
    constexpr bool intersectsRect(const cmnRect_t& o) const {
        const cmnRect_t r = toRectRound();
        return r.left < o.right && r.right > o.left && r.top < o.bottom && r.bottom > o.top;
    }

    friend constexpr bool operator==(const cmnRectF_t&, const cmnRectF_t&) = default;
};

// Points are row vectors: x' = x m11 + y m21 + dx, y' = x m12 + y m22 + dy. The six numbers can always be read;
// to change them, use an operation or construct a new matrix, which keeps `identity` true to them.
struct cmnMatrix_t {
    bool identity = true;
    float m11 = 1, m12 = 0, m21 = 0, m22 = 1, dx = 0, dy = 0;

    constexpr cmnMatrix_t() = default;
    constexpr cmnMatrix_t(float a11, float a12, float a21, float a22, float x, float y)
        : identity(a11 == 1 && a12 == 0 && a21 == 0 && a22 == 1 && x == 0 && y == 0),
          m11(a11),
          m12(a12),
          m21(a21),
          m22(a22),
          dx(x),
          dy(y) {}

    // First a, then b.
    friend constexpr cmnMatrix_t operator*(const cmnMatrix_t& a, const cmnMatrix_t& b) {
        if (a.identity || b.identity) {
            return a.identity ? b : a;
        }
        return {a.m11 * b.m11 + a.m12 * b.m21, a.m11 * b.m12 + a.m12 * b.m22,      a.m21 * b.m11 + a.m22 * b.m21,
                a.m21 * b.m12 + a.m22 * b.m22, a.dx * b.m11 + a.dy * b.m21 + b.dx, a.dx * b.m12 + a.dy * b.m22 + b.dy};
    }
    friend constexpr bool operator==(const cmnMatrix_t&, const cmnMatrix_t&) = default;

    constexpr void multiply(const cmnMatrix_t& after) { *this = *this * after; }
    constexpr void premultiply(const cmnMatrix_t& before) { *this = before * *this; }
    // Each acts after what the matrix already does. Quarter turns are exact.
    void scale(float sx, float sy);
    void translate(float tx, float ty);
    void rotate(float degrees);

    constexpr cmnPoint_t transformPoint(cmnPoint_t p) const {
        return identity ? p : cmnPoint_t{p.x * m11 + p.y * m21 + dx, p.x * m12 + p.y * m22 + dy};
    }
    [[nodiscard]] constexpr cmnPoint_t transformVector(cmnPoint_t v) const {
        return identity ? v : cmnPoint_t{v.x * m11 + v.y * m21, v.x * m12 + v.y * m22};
    }
    // The box around the four corners. Test for an empty rectangle first: its edges are put in order too.
    [[nodiscard]] cmnRectF_t transformRect(const cmnRectF_t& rect) const;

    constexpr float determinant() const { return m11 * m22 - m12 * m21; }
    bool isFinite() const;
    // The inverse, which for a singular matrix is not finite.
    [[nodiscard]] cmnMatrix_t invert() const;

    struct Parts_t {
        float scaleX = 1;  // negative when the matrix mirrors
        float scaleY = 1;
        float shear = 0;
        float rotation = 0;  // degrees; snapped to 0, 90, 180 or 270 from within half a degree
    };
    Parts_t decompose() const;
    // The lengths of the two rows; for a singular matrix, their larger entries.
    cmnPoint_t scaleFactors() const;
    // An upper bound of the largest stretch; 0 for a singular matrix.
    float maxScale() const;
};
