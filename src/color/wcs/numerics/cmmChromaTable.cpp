#include "color/wcs/numerics/cmmChromaTable.h"

#include <optional>

namespace {

constexpr float kEmpty = -HUGE_VALF;
// Keeps a ray from slipping through the joint of two segments by rounding.
constexpr double kOverlap = 1e-9;

// The cross product in the a-b plane: positive when `to` lies counter-clockwise of `from`.
double turn(const cmmVector3_t& from, const cmmVector3_t& to) { return cmmCross(from, to)[0]; }

// The point of that lightness on the line through an edge; none for a level edge.
std::optional<cmmVector3_t> pointAt(double lightness, const cmmVector3_t& from, const cmmVector3_t& to) {
    if (from[0] == to[0]) {
        return std::nullopt;
    }
    const double t = (lightness - from[0]) / (to[0] - from[0]);
    return cmmVector3_t{lightness, from[1] + t * (to[1] - from[1]), from[2] + t * (to[2] - from[2])};
}

}  // namespace

cmmChromaTable::cmmChromaTable(const cmmMeshGeometry& geometry)
    : lightness_(geometry.lightness()), levels_(kTopLevel + 1) {
    Directions directions{};
    for (int cell = 0; cell < kHueCells; ++cell) {
        cmmSetChromaAndHue(directions[cell], 1, cell * 360.0 / kHueCells);
    }
    for (Level& level : levels_) {
        level.fill(kEmpty);
    }
    for (const cmmMeshGeometry::Triangle& triangle : geometry.surface()) {
        _addTriangle(geometry, triangle, directions);
    }
    std::ranges::for_each(levels_, _fillGaps);
}

// Each level that the triangle touches gets its section through the middle of the level.
void cmmChromaTable::_addTriangle(const cmmMeshGeometry& geometry, const cmmMeshGeometry::Triangle& triangle,
                                  const Directions& directions) {
    const cmmVector3_t& p0 = geometry.vertex(triangle[0]).color;
    const cmmVector3_t& p1 = geometry.vertex(triangle[1]).color;
    const cmmVector3_t& p2 = geometry.vertex(triangle[2]).color;
    std::array<cmmVector3_t, 3> rising = {p0, p1, p2};
    std::ranges::sort(rising);
    const auto& [lowest, between, highest] = rising;
    const double height = (lightness_.high - lightness_.low) / double{kTopLevel};
    const int last = std::min(cmnCeil(lightness_.fraction(highest[0]) * kTopLevel), kTopLevel);
    for (int index = std::max(cmnFloor(lightness_.fraction(lowest[0]) * kTopLevel), 0); index <= last; ++index) {
        const double bottom = lightness_.low + index * height;
        const double middle = bottom + height / 2;
        const auto crosses = [&](const cmmVector3_t& p, const cmmVector3_t& q) {
            return std::min(p[0], q[0]) < bottom + height && std::max(p[0], q[0]) >= bottom;
        };
        const auto add = [&](std::optional<cmmVector3_t> from, std::optional<cmmVector3_t> to) {
            if (from && to) {
                _addSegment(levels_[index], *from, *to, directions);
            }
        };
        add(pointAt(middle, p0, crosses(p0, p1) ? p1 : p2),
            pointAt(middle, crosses(p0, p1) && crosses(p0, p2) ? p0 : p1, p2));
        // When all three edges touch the level, those two need not be the ones that pass its middle. A gap in the
        // outline would leave only the negative chroma of the far side there, and turn a colour's hue round.
        if (crosses(between, between) && lowest[0] <= middle && middle <= highest[0]) {
            add(pointAt(middle, lowest, highest), pointAt(middle, between, middle < between[0] ? lowest : highest));
        }
    }
}

void cmmChromaTable::_addSegment(Level& level, cmmVector3_t from, cmmVector3_t to, const Directions& directions) {
    if (turn(from, to) < 0) {
        std::swap(from, to);
    }
    const double area = std::abs(turn(from, to));
    const double start = cmmHueOf(from);
    const double end = start + std::atan2(area, from[1] * to[1] + from[2] * to[2]) / kCmmDegree;
    const cmmVector3_t along = cmmSubtract(to, from);
    for (int ray = cmnCeil(start * kHueCells / 360 - kOverlap); ray <= end * kHueCells / 360 + kOverlap; ++ray) {
        const double approach = turn(directions[ray % kHueCells], along);
        if (approach > 0) {
            const auto chroma = static_cast<float>(area / approach);
            float& ahead = level[ray % kHueCells];
            float& behind = level[(ray + kHueCells / 2) % kHueCells];
            ahead = std::max(ahead, chroma);
            behind = std::max(behind, -chroma);
        }
    }
}

// An empty cell takes the limit of the next lower hue that has one. A level without any sets no limit.
void cmmChromaTable::_fillGaps(Level& level) {
    const auto last = std::find_if(level.rbegin(), level.rend(), [](float limit) { return limit != kEmpty; });
    float previous = last != level.rend() ? *last : HUGE_VALF;
    for (float& limit : level) {
        previous = limit = limit != kEmpty ? limit : previous;
    }
}

void cmmChromaTable::clip(cmmVector3_t& color) const {
    const int index = std::clamp(cmnFloor(lightness_.fraction(color[0]) * kTopLevel), 0, kTopLevel);
    const double hue = cmmHueOf(color);
    const double limit = levels_[index][std::min(cmnFloor(hue * kHueCells / 360), kHueCells - 1)];
    const double chroma = cmmChromaOf(color);
    if (chroma <= limit) {
        return;
    }
    if (chroma >= kCmmHuelessChroma) {
        cmmScaleChroma(color, limit / chroma);
    } else {
        cmmSetChromaAndHue(color, limit, hue);
    }
}
