#include "font/engine/truetype/tvlTtStrokes.h"

#include <cmath>

#include "font/engine/raster/tvlOutlineFilters.h"

namespace {

// Strokes are worked on in 16.16 pixels.
constexpr int kExtraBits = 10;
constexpr int32_t kMaxCoordinate = 1 << (30 - kExtraBits);
constexpr size_t kMaxSegments = 8192;

constexpr int32_t kSineOfTwoDegrees = 2287;
constexpr int32_t kSineOfThirtyDegrees = kTvlOne / 2;
// How far the corners of a cap reach beyond half the pen.
constexpr int32_t kCapReach = 69512;

void toFinePixels(tvlOutline_t& strokes) {
    for (tvlPoint_t& point : strokes.points) {
        tvlRequire(std::max(tvlAbs(point.x), tvlAbs(point.y)) < kMaxCoordinate, tvlErr::NoStrokeRecord);
        point = {point.x << kExtraBits, point.y << kExtraBits};
    }
}

tvlPoint_t unit(tvlPoint_t v) {
    const double length = std::sqrt(double(v.x) * v.x + double(v.y) * v.y) / kTvlOne;
    return length == 0 ? tvlPoint_t() : tvlPoint_t{tvlRoundToLong(v.x / length), tvlRoundToLong(v.y / length)};
}

tvlPoint_t times(tvlPoint_t v, int32_t factor) { return {tvlFixMul(v.x, factor), tvlFixMul(v.y, factor)}; }
tvlPoint_t leftOf(tvlPoint_t v) { return {-v.y, v.x}; }
int32_t cross(tvlPoint_t a, tvlPoint_t b) { return tvlSub(tvlFixMul(a.x, b.y), tvlFixMul(a.y, b.x)); }

// Of the lines through two points along two directions; for parallel lines, the middle between the points.
tvlPoint_t tvlTtIntersectLines(tvlPoint_t a, tvlPoint_t alongA, tvlPoint_t b, tvlPoint_t alongB) {
    const int32_t determinant = cross(alongA, alongB);
    return determinant == 0 ? tvlMidpoint(a, b) : a + times(alongA, tvlFixDiv(cross(b - a, alongB), determinant));
}

// Half of what the pen is wider than the default one, in 16.16 pixels.
int32_t halfExtraWidth(const tvlTtPen_t& pen) {
    return tvlFixMulDiv(pen.emPixels, pen.weight - int32_t(kTvlDefaultStrokeWeight), 2);
}

// Draws clockwise contours round segments.
class Expander {
public:
    Expander(int32_t width, bool reversed, tvlOutline_t& result)
        : width_(width), reversed_(reversed), result_(result) {}

    void line(tvlPoint_t from, tvlPoint_t to) {
        if (from == to) {
            const tvlPoint_t up{0, width_ >> 1};
            result_.moveTo(from + leftOf(up), reversed_);
            cap(from, up);
            cap(from, tvlPoint_t() - up);
            return;
        }
        const tvlPoint_t ahead = halfPen(unit(to - from));
        result_.moveTo(from + leftOf(ahead), reversed_);
        result_.lineTo(to + leftOf(ahead));
        cap(to, ahead);
        result_.lineTo(from - leftOf(ahead));
        cap(from, tvlPoint_t() - ahead);
    }

    void quad(tvlPoint_t from, tvlPoint_t control, tvlPoint_t to) {
        if (from == control && from == to) {
            return;
        }
        const tvlPoint_t in = unit(control - from);
        const tvlPoint_t out = unit(to - control);
        const int64_t sine = tvlAbs(cross(in, out));
        const bool doublesBack = (in.x < 0) != (out.x < 0) && (in.y < 0) != (out.y < 0);
        if (sine < kSineOfTwoDegrees || (sine < kSineOfThirtyDegrees && doublesBack)) {
            line(from, to);
        } else {
            curve(from, control, to, in, out);
        }
    }

private:
    // A place on the centre line with its unit tangent.
    struct Station {
        tvlPoint_t point, tangent;
    };
    // The two sides of the stroke between two stations.
    struct Sides {
        tvlPoint_t leftControl, rightControl;
        bool straight;
    };

    tvlPoint_t halfPen(tvlPoint_t direction) const {
        const tvlPoint_t full = times(direction, width_);
        return {full.x >> 1, full.y >> 1};
    }
    tvlPoint_t left(const Station& at) const { return at.point + leftOf(halfPen(at.tangent)); }
    tvlPoint_t right(const Station& at) const { return at.point - leftOf(halfPen(at.tangent)); }

    // From the left of `ahead` round the end to its right.
    void cap(tvlPoint_t end, tvlPoint_t ahead) {
        const tvlPoint_t side = leftOf(ahead);
        result_.quadTo(end + side + ahead, end + ahead);
        result_.quadTo(end - side + ahead, end - side);
    }

    // In a curve that is small against the pen, the offset tangents can meet far away; lines then serve better.
    Sides sidesBetween(const Station& a, const Station& b, tvlPoint_t control, bool isShort) const {
        Sides sides{tvlTtIntersectLines(left(a), a.tangent, left(b), b.tangent),
                    tvlTtIntersectLines(right(b), b.tangent, right(a), a.tangent)};
        const auto isFar = [&](tvlPoint_t point) {
            const tvlPoint_t d = point - control;
            return double(d.x) * d.x + double(d.y) * d.y > 4.0 * width_ * width_;
        };
        sides.straight = isShort && (isFar(sides.leftControl) || isFar(sides.rightControl));
        return sides;
    }

    void side(bool straight, tvlPoint_t control, tvlPoint_t to) {
        if (straight) {
            result_.lineTo(to);
        } else {
            result_.quadTo(control, to);
        }
    }

    void curve(tvlPoint_t from, tvlPoint_t control, tvlPoint_t to, tvlPoint_t in, tvlPoint_t out) {
        const tvlPoint_t firstControl = tvlMidpoint(from, control);
        const tvlPoint_t secondControl = tvlMidpoint(control, to);
        const Station start{from, in};
        const Station middle{tvlMidpoint(firstControl, secondControl), unit(secondControl - firstControl)};
        const Station end{to, out};
        const bool isShort = std::max(tvlAbs((to - from).x), tvlAbs((to - from).y)) < 2 * int64_t(width_);
        const Sides first = sidesBetween(start, middle, firstControl, isShort);
        const Sides second = sidesBetween(middle, end, secondControl, isShort);

        result_.moveTo(left(start), reversed_);
        side(first.straight, first.leftControl, left(middle));
        side(second.straight, second.leftControl, left(end));
        cap(to, halfPen(out));
        side(second.straight, second.rightControl, right(middle));
        side(first.straight, first.rightControl, right(start));
        cap(from, tvlPoint_t() - halfPen(in));
    }

    int32_t width_;
    bool reversed_;
    tvlOutline_t& result_;
};

}  // namespace

void tvlTtPrepareSmallPen(const tvlTtPen_t& pen, tvlOutlineInfo_t& info) {
    toFinePixels(info.outline);
    const int32_t margin = ((pen.emPixels * pen.weight + kTvlOne / 2) >> 1 & -(kTvlOne / 2)) + kTvlOne;
    const auto down = [](int32_t value) { return value >> 16 << 6; };
    const tvlBox_t box = tvlBoxOf(info.outline.points);
    info.bounds = {down(box.xMin - margin), down(box.yMin - margin), down(box.xMax + margin + kTvlOne - 1),
                   down(box.yMax + margin + kTvlOne - 1)};
    info.penSize = pen.pixels();
}

void tvlTtExpandStrokes(const tvlTtPen_t& pen, bool mirrored, tvlOutlineInfo_t& info) {
    tvlOutline_t strokes = std::exchange(info.outline, {});
    tvlRequire(strokes.segments.size() <= kMaxSegments, tvlErr::NoStrokeRecord);
    toFinePixels(strokes);
    const int32_t width = std::max(pen.pixels(), 1) * kTvlOne;

    // The contours are drawn after the transform, so a mirror has not turned them.
    Expander expander(width, mirrored, info.outline);
    for (const tvlContourHeader_t& contour : strokes.contours) {
        tvlForEachSegment(strokes, contour, [&](tvlSegment segment, const tvlPoint_t* p) {
            if (segment == tvlSegment::Line) {
                expander.line(p[0], p[1]);
            } else {
                expander.quad(p[0], p[1], p[2]);
            }
        });
    }

    // A heavier pen keeps its left side bearing, in whole pixels.
    const int32_t shift = halfExtraWidth(pen) >> 17 << 16;
    for (tvlPoint_t& point : info.outline.points) {
        point = {tvlAdd(point.x, shift) >> kExtraBits, point.y >> kExtraBits};
    }
    const tvlBox_t box = tvlBoxOf(strokes.points);
    const int32_t reach = tvlFixMul(width, kCapReach) >> 1;
    info.bounds = {(box.xMin - reach + shift) >> kExtraBits, (box.yMin - reach) >> kExtraBits,
                   (box.xMax + reach + shift) >> kExtraBits, (box.yMax + reach) >> kExtraBits};
}

void tvlTtWidenAdvance(const tvlTtPen_t& pen, tvlOutlineInfo_t& info) {
    const int32_t extra = halfExtraWidth(pen);
    if (extra == 0) {
        return;
    }
    info.advanceVector = info.advanceVector + times(unit(info.advanceVector), extra);
    info.deviceAdvance = uint16_t(tvlAdd(info.advanceVector.x, kTvlOne / 2) >> 16 << 4);
    info.advance += tvlFixMulDiv(info.unitsPerEm, extra, pen.emPixels * kTvlOne);
}
