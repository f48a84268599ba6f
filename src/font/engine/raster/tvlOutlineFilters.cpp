/*
 * Rewrites outlines for the rasteriser: curves become lines or cubics, edges are shifted to
 * thicken a shape, and contours are tested for running the wrong way. The filters that produce an
 * outline clear the result and rebuild it contour by contour, carrying over the reversed flag.
 * Flattening picks a depth of halving from how much a curve bends, then splits it that often.
 * Thickening and the direction test read points as the corners of a polygon, so they need outlines
 * that are already flat.
 */
#include "font/engine/raster/tvlOutlineFilters.h"

#include <algorithm>
#include <bit>

#include "common/cmnWorkMeter.h"
#include "font/engine/core/tvlFixed.h"

namespace {

// Checked after each segment, so the result may pass the limit by the lines of one curve before
// the failure.
constexpr size_t kMaxFlatPoints = 1 << 17;

// How far three consecutive control points are from lying evenly on a line.
int64_t bend(tvlPoint_t a, tvlPoint_t b, tvlPoint_t c) {
    // The second difference, which is zero when b is midway between a and c. For (0,0), (10,20),
    // (40,0) it is 20 in x and 40 in y, and the result is 20 + 2 * 40 = 100.
    const int64_t x = tvlAbs(int64_t(a.x) - 2 * b.x + c.x);
    const int64_t y = tvlAbs(int64_t(a.y) - 2 * b.y + c.y);
    return std::min(x, y) + 2 * std::max(x, y);
}

// Each halving of a curve quarters its error.
int depthFor(int64_t error, int32_t pixel) {
    // With a pixel of 64 the limit is 512, so an error of 10000 falls to 2500, 625 and 156, which
    // gives depth 3.
    int depth = 0;
    for (; error > 8 * pixel; error >>= 2) {
        ++depth;
    }
    return depth;
}

tvlPoint_t roundedMidpoint(tvlPoint_t a, tvlPoint_t b) { return {(a.x + b.x + 1) >> 1, (a.y + b.y + 1) >> 1}; }

// Recurses into the first half and loops on the second, so lines come out in path order, 2 to the
// power of depth in all. Depth 0 is a single line to the end.
void tvlSplitQuad(tvlPoint_t p0, tvlPoint_t control, tvlPoint_t p1, int depth, tvlOutline_t& result) {
    for (; depth > 0; --depth) {
        const tvlPoint_t left = roundedMidpoint(p0, control);
        // Overwrites the control point with that of the second half, so `left` has to be taken
        // from the old one beforehand.
        control = roundedMidpoint(control, p1);
        const tvlPoint_t middle = roundedMidpoint(left, control);
        tvlSplitQuad(p0, left, middle, depth - 1, result);
        p0 = middle;
    }
    result.lineTo(p1);
}

void tvlSplitCubic(tvlPoint_t p0, tvlPoint_t c1, tvlPoint_t c2, tvlPoint_t p1, int depth, tvlOutline_t& result) {
    if (depth == 0) {
        result.lineTo(p1);
        return;
    }
    // The inner control point of a half, the midpoint of two midpoints, worked out with a single
    // rounding.
    const auto inner = [](tvlPoint_t a, tvlPoint_t b, tvlPoint_t c) {
        return tvlPoint_t{(a.x + 2 * b.x + c.x + 2) >> 2, (a.y + 2 * b.y + c.y + 2) >> 2};
    };
    // Both halves get this same point, so rounding cannot open a gap between them.
    const tvlPoint_t middle{(p0.x + 3 * (c1.x + c2.x) + p1.x + 4) >> 3, (p0.y + 3 * (c1.y + c2.y) + p1.y + 4) >> 3};
    tvlSplitCubic(p0, tvlMidpoint(p0, c1), inner(p0, c1, c2), middle, depth - 1, result);
    tvlSplitCubic(middle, inner(c1, c2, p1), tvlMidpoint(c2, p1), p1, depth - 1, result);
}

// A cubic matches a quadratic when its controls lie two thirds of the way from each end to the
// quadratic's control: from 0 towards 9 that is (0 + 2 * 9) / 3 = 6.
tvlPoint_t twoThirdsTowards(tvlPoint_t end, tvlPoint_t control) {
    return {int32_t((end.x + int64_t(2) * control.x) / 3), int32_t((end.y + int64_t(2) * control.y) / 3)};
}

double cross(tvlPoint_t a, tvlPoint_t b) { return double(a.x) * b.y - double(a.y) * b.x; }

}  // namespace

double tvlAreaOf(std::span<const tvlPoint_t> contour) {
    double area = 0;
    // Adds no closing edge, so the contour has to repeat its first point at the end. An empty
    // contour or a single point has area 0.
    for (size_t i = 1; i < contour.size(); ++i) {
        area += cross(contour[i - 1], contour[i]) / 2;
    }
    return area;
}

void tvlFlatten(const tvlOutline_t& source, int32_t pixel, tvlOutline_t& result) {
    result.clear();
    for (const tvlContourHeader_t& contour : source.contours) {
        result.moveTo(source.pointsOf(contour).front(), contour.reversed);
        tvlForEachSegment(source, contour, [&](tvlSegment segment, const tvlPoint_t* p) {
            const size_t before = result.points.size();
            if (segment == tvlSegment::Line) {
                result.lineTo(p[1]);
            } else if (segment == tvlSegment::Quadratic) {
                // If only one axis bends, by d, the error is 4 * 2d = 8d and splitting stops once
                // d is at most a pixel. The curve is then within d / 4, a quarter of a pixel, of
                // its chord.
                tvlSplitQuad(p[0], p[1], p[2], depthFor(4 * bend(p[0], p[1], p[2]), pixel), result);
            } else {
                // The larger bend of the two control triples governs, weighted twelve times as
                // heavily as for a quadratic.
                const int64_t error = 48 * std::max(bend(p[0], p[1], p[2]), bend(p[1], p[2], p[3]));
                tvlSplitCubic(p[0], p[1], p[2], p[3], depthFor(error, pixel), result);
            }
            cmnSpend(cmnPrice::FontPoint, result.points.size() - before);
            tvlRequire(result.points.size() <= kMaxFlatPoints, tvlErr::NoOutlineMemory);
        });
    }
}

void tvlEmbolden(const tvlOutline_t& source, tvlPoint_t vector, bool mirrored, tvlOutline_t& result) {
    result.clear();
    for (const tvlContourHeader_t& contour : source.contours) {
        const std::span<const tvlPoint_t> points = source.pointsOf(contour);
        tvlRequire(points.front() == points.back(), tvlErr::OpenContour);
        if (points.size() < 2) {
            continue;
        }
        const auto shiftOfEdgeTo = [&](size_t i) {
            const tvlPoint_t edge = points[i] - points[i - 1];
            // Positive when the vector points to the right of the edge. With vector (10,0), no
            // mirroring and an unreversed contour, an edge going up by 5 gives 50 and stays, while
            // one going down gives -50 and moves. A clockwise square thus grows to the right.
            const int64_t side = int64_t(edge.y) * vector.x - int64_t(edge.x) * vector.y;
            return ((mirrored ? -side : side) <= 0) != contour.reversed ? vector : tvlPoint_t();
        };
        const tvlPoint_t firstShift = shiftOfEdgeTo(1);
        tvlPoint_t shift = firstShift;
        result.moveTo(points[0] + shift, contour.reversed);
        for (size_t i = 1; i < points.size(); ++i) {
            // Where the shift changes, the corner is drawn under both shifts, and the line between
            // them joins the moved edge to the unmoved one.
            if (const tvlPoint_t next = shiftOfEdgeTo(i); next != shift) {
                shift = next;
                result.lineTo(points[i - 1] + shift);
            }
            result.lineTo(points[i] + shift);
        }
        // The last edge ended under another shift than the contour began with, so one more line
        // closes it.
        if (shift != firstShift) {
            result.lineTo(points[0] + firstShift);
        }
    }
}

void tvlToCubics(const tvlOutline_t& source, tvlOutline_t& result) {
    result.clear();
    for (const tvlContourHeader_t& contour : source.contours) {
        result.moveTo(source.pointsOf(contour).front(), contour.reversed);
        tvlForEachSegment(source, contour, [&](tvlSegment segment, const tvlPoint_t* p) {
            if (segment == tvlSegment::Line) {
                result.lineTo(p[1]);
            } else if (segment == tvlSegment::Quadratic) {
                result.cubicTo(twoThirdsTowards(p[0], p[1]), twoThirdsTowards(p[2], p[1]), p[2]);
            } else {
                result.cubicTo(p[1], p[2], p[3]);
            }
        });
    }
}

// What lies inside a contour is ink unless the contour is a hole, and those are surrounded by ink.
std::vector<bool> tvlFindWrongWay(const tvlOutline_t& outline, bool mirrored) {
    struct Place_t {
        tvlPoint_t at;
        size_t contour;
        int surroundings = 0;  // How often the other contours wind round it, their ink inside.
    };
    // Three for each contour, as hinting may push one side of a thin stroke past the other.
    std::vector<Place_t> places;
    // Samples the middle of three edges, such as 0, 2 and 4 out of 7. Every contour needs at least
    // two points for this; with fewer than three edges some samples coincide.
    for (size_t contour = 0; contour < outline.contours.size(); ++contour) {
        const std::span<const tvlPoint_t> points = outline.pointsOf(outline.contours[contour]);
        const size_t edges = points.size() - 1;
        for (const size_t edge : {size_t(0), edges / 3, 2 * edges / 3}) {
            places.push_back({tvlMidpoint(points[edge], points[edge + 1]), contour});
        }
    }
    // By height, so that each edge meets only the few beside it.
    const auto height = [](const Place_t& place) { return place.at.y; };
    std::ranges::sort(places, {}, height);

    // The sign of the area that a contour has, going by its header, when its ink is inside.
    const auto directionOf = [&](size_t contour) { return outline.contours[contour].reversed != mirrored ? 1 : -1; };
    for (size_t contour = 0; contour < outline.contours.size(); ++contour) {
        const std::span<const tvlPoint_t> points = outline.pointsOf(outline.contours[contour]);
        for (size_t i = 1; i < points.size(); ++i) {
            const tvlPoint_t from = points[i - 1], to = points[i];
            const int direction = from.y < to.y ? 1 : -1;
            // The upper end is excluded, so a corner between two rising edges counts once and a
            // level edge not at all.
            const int32_t end = std::max(from.y, to.y);
            uint64_t met = std::bit_width(places.size());  // in finding the first
            auto place = std::ranges::lower_bound(places, std::min(from.y, to.y), {}, height);
            for (; place != places.end() && place->at.y < end; ++place, ++met) {
                // Holds when the place is strictly to the left of the edge, which amounts to
                // counting the edges met by a ray to the right. A place on the edge itself is not
                // counted.
                if (place->contour != contour && direction * cross(to - from, place->at - from) > 0) {
                    place->surroundings += direction * directionOf(contour);
                }
            }
            cmnSpend(cmnPrice::Edge, met);
        }
    }

    std::vector<int> votes(outline.contours.size());
    for (const Place_t& place : places) {
        // Each place has one vote however deeply it is nested, so the total runs from -3 to 3.
        votes[place.contour] += std::clamp(place.surroundings, -1, 1);
    }
    std::vector<bool> wrongWay(votes.size());
    for (size_t contour = 0; contour < votes.size(); ++contour) {
        const double inside = directionOf(contour) * tvlAreaOf(outline.pointsOf(outline.contours[contour]));
        // Two agreeing places outweigh the area. The hole of a correct O has a negative `inside`
        // but 3 votes, so it passes. With both contours turned round, the outer one has no votes
        // and fails by its area, and the hole fails with -3.
        wrongWay[contour] = std::abs(votes[contour]) > 1 ? votes[contour] < 0 : inside < 0;
    }
    return wrongWay;
}
