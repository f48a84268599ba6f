#include "common/cmnGeometry.h"

#include <array>
#include <numbers>
#include <optional>

namespace {

// The unit vector along the axis that `v` of this length lies on, if any.
std::optional<cmnPoint_t> axisOf(cmnPoint_t v, float length) {
    if (cmnIsNear(std::fabs(v.x), length)) {
        return cmnPoint_t{v.x > 0 ? 1.0f : -1.0f, 0};
    }
    if (cmnIsNear(std::fabs(v.y), length)) {
        return cmnPoint_t{0, v.y > 0 ? 1.0f : -1.0f};
    }
    return std::nullopt;
}

// (cos, sin)
cmnPoint_t directionOf(float degrees) {
    if (cmnIsNear(degrees, 90)) {
        return {0, 1};
    }
    if (cmnIsNear(degrees, 180)) {
        return {-1, 0};
    }
    if (cmnIsNear(degrees, 270)) {
        return {0, -1};
    }
    const float radians = degrees * 0.017453292f;
    return {std::cos(radians), std::sin(radians)};
}

float snapToQuarterTurn(float degrees) {
    for (const float turn : {0.0f, 90.0f, 180.0f, -180.0f, -90.0f}) {
        if (std::fabs(degrees - turn) < 0.5f) {
            return turn < 0 ? turn + 360 : turn;
        }
    }
    return degrees;
}

float largerMagnitude(float a, float b) { return std::max(std::fabs(a), std::fabs(b)); }

}  // namespace

void cmnPoint_t::normalize() {
    const float size = length();
    if (!(size > 0)) {
        *this = {};
        return;
    }
    const cmnPoint_t unit = *this * (1 / size);
    *this = axisOf(*this, size).value_or(axisOf(unit, 1).value_or(unit));
}

void cmnMatrix_t::scale(float sx, float sy) {
    *this = identity ? cmnMatrix_t(sx, 0, 0, sy, 0, 0)
                     : cmnMatrix_t(m11 * sx, m12 * sy, m21 * sx, m22 * sy, dx * sx, dy * sy);
}

void cmnMatrix_t::translate(float tx, float ty) {
    if (tx != 0 || ty != 0) {
        dx += tx;
        dy += ty;
        identity = false;
    }
}

void cmnMatrix_t::rotate(float degrees) {
    if (!cmnIsNear(degrees, 0)) {
        const auto [cos, sin] = directionOf(degrees);
        multiply({cos, sin, -sin, cos, 0, 0});
    }
}

cmnRectF_t cmnMatrix_t::transformRect(const cmnRectF_t& rect) const {
    if (identity) {
        return rect;
    }
    const cmnPoint_t first = transformPoint({rect.left, rect.top});
    cmnRectF_t box{first.x, first.y, first.x, first.y};
    box.include(transformPoint({rect.right, rect.bottom}));
    box.include(transformPoint({rect.left, rect.bottom}));
    box.include(transformPoint({rect.right, rect.top}));
    return box;
}

bool cmnMatrix_t::isFinite() const {
    return std::ranges::all_of(std::array{m11, m12, m21, m22, dx, dy},
                               [](float value) { return std::isfinite(value); });
}

cmnMatrix_t cmnMatrix_t::invert() const {
    if (identity) {
        return {};
    }
    const float r = 1 / determinant();
    return {m22 * r, -m12 * r, -m21 * r, m11 * r, (dy * m21 - dx * m22) * r, (dx * m12 - dy * m11) * r};
}

cmnMatrix_t::Parts_t cmnMatrix_t::decompose() const {
    constexpr float kSmallestShear = 0.00018f;
    if (identity) {
        return {};
    }
    const float d = determinant();
    const float sign = d >= 0 ? 1.0f : -1.0f;
    const float length = cmnPoint_t{m11, m12}.length();
    if (length == 0) {
        return {0, 0, 0, 0};
    }
    Parts_t parts;
    parts.scaleX = sign * length;
    parts.scaleY = m11 == m22 && m21 == -m12 ? length : d / parts.scaleX;
    const float radians = std::copysign(std::acos(std::clamp(m11 / parts.scaleX, -1.0f, 1.0f)), m12 / parts.scaleX);
    parts.rotation = snapToQuarterTurn(radians * float(180 / std::numbers::pi));
    const float shear = d == 0 ? 0 : (m12 * m22 + m11 * m21) * sign / d;
    parts.shear = std::fabs(shear) < kSmallestShear ? 0 : shear;
    return parts;
}

cmnPoint_t cmnMatrix_t::scaleFactors() const {
    if (determinant() == 0) {
        return {largerMagnitude(m11, m12), largerMagnitude(m21, m22)};
    }
    return {cmnPoint_t{m11, m12}.length(), cmnPoint_t{m21, m22}.length()};
}

float cmnMatrix_t::maxScale() const {
    if (determinant() == 0) {
        return 0;
    }
    const float largestEntry = std::max(largerMagnitude(m11, m12), largerMagnitude(m21, m22));
    if ((m12 == 0 && m21 == 0) || (m11 == 0 && m22 == 0)) {
        return largestEntry;
    }
    const cmnPoint_t diagonal{std::fabs(m11) + std::fabs(m21), std::fabs(m12) + std::fabs(m22)};
    return std::max(largestEntry, (diagonal * 0.70710677f).length());
}
