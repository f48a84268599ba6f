/*
 * Moves the outline points of a zone in place so that stroke centres land on the grid. Each axis
 * pass first collects source and target pairs in a SnapTable and only then moves the points
 * through it, so targets depend on the coordinates from before the pass. fitAdvance rescales x and
 * sets the advance, then hands over to fitZones, which snaps x, aligns y with the zones and tidies
 * the contours last. fitPlain snaps both axes without zones.
 */
#include "font/engine/truetype/hint/tvlTtStrokeFit.h"

#include "font/engine/tvlFontRequest.h"

namespace {

constexpr int32_t kPixel = 64;
constexpr int32_t kZoneFuzz = 4;

// The difference is taken in 64 bits so that it cannot overflow. Exactly 32 apart does not count.
bool withinHalfPixel(int32_t a, int32_t b) { return tvlAbs(int64_t(a) - b) < kPixel / 2; }

// A piecewise-linear map through the first 32 coordinates that it is given.
class SnapTable {
public:
    void add(int32_t source, int32_t target) {
        // Pairs stay sorted by source, which both binary searches need. The first target given for
        // a source wins.
        const auto place = std::ranges::lower_bound(pairs_, source, {}, &Pair::source);
        if (pairs_.size() < kCapacity && (place == pairs_.end() || place->source != source)) {
            pairs_.insert(place, {source, target});
        }
    }

    // Beyond either end a coordinate moves as that end does. The table is not empty.
    int32_t map(int32_t value) const {
        // A value equal to a source takes that pair as its lower end, so it lands exactly on the
        // target. Between pairs (0, 0) and (100, 128), 50 maps to 50 * 128 / 100 = 64.
        const auto above = std::ranges::upper_bound(pairs_, value, {}, &Pair::source);
        const Pair& from = above == pairs_.begin() ? *above : above[-1];
        int32_t offset = tvlSub(value, from.source);
        if (above != pairs_.begin() && above != pairs_.end()) {
            offset = tvlFixMulDiv(offset, tvlSub(above->target, from.target), tvlSub(above->source, from.source));
        }
        return tvlAdd(from.target, offset);
    }

private:
    static constexpr size_t kCapacity = 32;
    struct Pair {
        int32_t source, target;
    };

    std::vector<Pair> pairs_;
};

}  // namespace

void tvlTtStrokeFit::fitPlain() {
    if (zone_.outlineCount() != 0) {
        snapAxis(x_);
        snapAxis(y_);
    }
}

void tvlTtStrokeFit::fitZones(const Zones& zones) {
    if (zone_.outlineCount() != 0) {
        snapAxis(x_);
        snapZonesY(zones);
        tidyContours();
    }
}

void tvlTtStrokeFit::fitAdvance(const Zones& zones, int32_t leftBias, int32_t bias, const tvlTtPen_t& pen) {
    // The second phantom point, held by reference so that each assignment writes into the zone.
    int32_t& advance = zone_[zone_.outlineCount() + 1].current.x;
    if (zone_.outlineCount() < 2) {
        advance = tvlTtRoundToPixel(advance);
        return;
    }
    const auto rounded = [](int64_t value) { return int64_t(tvlTtRoundToPixel(tvlClamp(value))); };
    const auto [left, right] = extremes(x_);
    const int32_t width = tvlSub(right, left);
    // The snapped bias is added here and subtracted on the right, so it cancels in the advance.
    // For an odd pen it puts the left extreme on a half pixel: with both biases 0 and left at 64,
    // the result is 32 - 0 + 64 = 96.
    const int64_t leftBearing = x_.snap(bias) - rounded(int64_t(bias) + leftBias) + rounded(int64_t(leftBias) + left);
    const int64_t rightBearing = rounded(int64_t(bias) + advance - right) - x_.snap(bias);
    for (tvlTtPoint_t& point : zone_.outline()) {
        point.current.x =
            tvlClamp(leftBearing + tvlFixMulDiv(tvlSub(point.current.x, left), tvlTtRoundToPixel(width), width));
    }
    // A pen lighter than the default makes this negative, which can narrow the advance.
    const int64_t halfExtraPen = (int64_t(pen.weight) - kTvlDefaultStrokeWeight) * pen.emPixels >> 11;
    advance = tvlClamp(leftBearing + rounded(width) + rightBearing + rounded(halfExtraPen));
    // Must follow the scaling: the x extremes now lie where snapping would put them, so the
    // advance still fits.
    fitZones(zones);
}

// Without points this returns the inverted limits, so callers check the outline count first.
std::pair<int32_t, int32_t> tvlTtStrokeFit::extremes(const Axis_t& axis) const {
    std::pair<int32_t, int32_t> range{INT32_MAX, INT32_MIN};
    for (tvlTtPoint_t& point : zone_.outline()) {
        range = {std::min(range.first, axis.of(point)), std::max(range.second, axis.of(point))};
    }
    return range;
}

void tvlTtStrokeFit::snapAxis(const Axis_t& axis) {
    const std::span<tvlTtPoint_t> points = zone_.outline();
    SnapTable table;
    for (size_t i = 1; i < points.size(); ++i) {
        if (axis.of(points[i]) == axis.of(points[i - 1])) {
            table.add(axis.of(points[i]), axis.snap(axis.of(points[i])));
        }
    }
    // Extremes go in after the level runs, which therefore take places in the table first.
    const auto [low, high] = extremes(axis);
    table.add(low, axis.snap(low));
    table.add(high, axis.snap(high));
    for (tvlTtPoint_t& point : points) {
        axis.of(point) = table.map(axis.of(point));
    }
    // Interpolation can leave the end of a contour off the grid, so both ends are snapped once
    // more.
    for (const tvlTtContour_t& contour : zone_.contours) {
        snapEnds(axis, zone_.pointsOf(contour));
    }
}

void tvlTtStrokeFit::snapZonesY(const Zones& zones) {
    // Overshoots are kept in whole pixels, and the x-height at least two pixels below the cap height.
    Zones targets;
    for (size_t i = 0; i < zones.size(); ++i) {
        const int32_t flat = y_.snap(zones[i].flat);
        // The overshoot distance is cut down to whole pixels: 40 becomes 0 and 70 becomes 64. The
        // baseline overshoots downwards, the other two zones upwards.
        targets[i] = {flat, i == 0 ? tvlSub(flat, tvlSub(zones[i].flat, zones[i].overshoot) & ~63)
                                   : tvlAdd(flat, tvlSub(zones[i].overshoot, zones[i].flat) & ~63)};
    }
    for (const auto edge : {&Zone_t::flat, &Zone_t::overshoot}) {
        // Flat and overshoot edges are tested separately. A gap of 64 becomes 128.
        if (tvlSub(targets[1].*edge, targets[2].*edge) <= kPixel) {
            targets[2].*edge = tvlSub(targets[2].*edge, kPixel);
        }
    }
    const auto targetOf = [&](int32_t y) {
        for (size_t i = 0; i < zones.size(); ++i) {
            const auto [flat, overshoot] = zones[i];
            // The bounds swap for the baseline, whose overshoot lies below its flat edge.
            if (y >= int64_t(i == 0 ? overshoot : flat) - kZoneFuzz &&
                y <= int64_t(i == 0 ? flat : overshoot) + kZoneFuzz) {
                // The flat edge is tried first, so a height near both edges takes the flat target.
                return withinHalfPixel(y, flat)        ? targets[i].flat
                       : withinHalfPixel(y, overshoot) ? targets[i].overshoot
                                                       : y_.snap(y);
            }
        }
        return y_.snap(y);
    };

    const std::span<tvlTtPoint_t> points = zone_.outline();
    const auto [low, high] = extremes(y_);
    SnapTable table;
    for (size_t i = 0; i < points.size(); ++i) {
        const int32_t y = points[i].current.y;
        if (y == low || y == high || (i + 1 < points.size() && points[i + 1].current.y == y)) {
            table.add(y, targetOf(y));
        }
    }
    for (tvlTtPoint_t& point : points) {
        point.current.y = table.map(point.current.y);
    }
}

void tvlTtStrokeFit::snapEnds(const Axis_t& axis, std::span<tvlTtPoint_t> contour) {
    for (tvlTtPoint_t* end : {&contour.front(), &contour.back()}) {
        axis.of(*end) = axis.snap(axis.of(*end));
    }
}

// A stroke of under half a pixel becomes a dot, and the ends of open strokes go on the grid.
void tvlTtStrokeFit::tidyContours() {
    for (const tvlTtContour_t& contour : zone_.contours) {
        const std::span<tvlTtPoint_t> points = zone_.pointsOf(contour);
        tvlPoint_t& first = points.front().current;
        tvlPoint_t& last = points.back().current;
        if (points.size() == 2 && (first.x == last.x || first.y == last.y) && withinHalfPixel(first.x, last.x) &&
            withinHalfPixel(first.y, last.y)) {
            // The dot takes the larger coordinate on each axis. Its ends are now equal, so the
            // step below passes it by.
            first = last = {std::max(first.x, last.x), std::max(first.y, last.y)};
        }
        // Coinciding ends mean a closed contour. Ends already on a zone target stay put, since
        // targets are snapped heights plus whole pixels.
        if (first != last) {
            snapEnds(x_, points);
            snapEnds(y_, points);
        }
    }
}
