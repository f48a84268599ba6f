/*
 * Builds a device outline from path operators in charstring units, passing each point through the
 * hints. A move only notes the start of a contour, which is opened by the first segment after it,
 * so a move without segments leaves no trace. The box grows in charstring units and takes in
 * control points.
 */
#include "font/engine/postscript/tvlPsOutline.h"

#include "font/engine/core/tvlFixed.h"

namespace {

// Twice what TrueType outlines can have.
constexpr size_t kMaxPoints = 1 << 17;

// The two flags form an index: neither gives 8, medium 16, coarse 20 and both 100.
int32_t flexPercentOf(cmnFlags<tvlFormatFlag> flags) {
    constexpr int32_t kPercents[] = {8, 16, 20, 100};
    return kPercents[flags.has(tvlFormatFlag::FlexMedium) + 2 * flags.has(tvlFormatFlag::FlexCoarse)];
}

}  // namespace

tvlPsOutline::tvlPsOutline(tvlPsHints& hints, cmnFlags<tvlFormatFlag> flags, tvlOutline_t& result)
    : hints_(hints), flexPercent_(flexPercentOf(flags)), result_(result) {
    result_.clear();
}

void tvlPsOutline::restart() {
    hints_.reset();
    result_.clear();
    box_.reset();
    start_.reset();
    hasSegments_ = false;
}

void tvlPsOutline::moveTo(tvlPoint_t to) {
    closePath();
    start_ = {to, hints_.transform(to)};
}

void tvlPsOutline::lineTo(tvlPoint_t to) {
    beginSegment();
    result_.lineTo(place(to));
}

void tvlPsOutline::curveTo(std::span<const tvlPoint_t, 3> points) {
    beginSegment();
    result_.cubicTo(place(points[0]), place(points[1]), place(points[2]));
}

void tvlPsOutline::flex(tvlPoint_t start, std::span<const tvlPoint_t, 6> curves, int32_t height) {
    const tvlPoint_t joint = curves[2];
    const tvlPoint_t end = curves[5];
    const tvlPoint_t chord = hints_.transform(end) - hints_.transform(start);
    // An end of the chord, from which the joint's rise is measured.
    const tvlPoint_t base = chord.x == 0 || chord.y == 0 ? start : end;
    const bool isLevel = tvlAbs(chord.x) > tvlAbs(chord.y);
    const tvlPoint_t rise =
        hints_.transform(joint) - hints_.transform(isLevel ? tvlPoint_t{joint.x, base.y} : tvlPoint_t{base.x, joint.y});
    // With height 50 and 8 percent, a rise of 4 sixteenths of a pixel keeps the curves; a smaller
    // one gives a straight line.
    if (tvlAbs(isLevel ? rise.y : rise.x) >= int64_t(height) * flexPercent_ / 100) {
        curveTo(curves.first<3>());
        curveTo(curves.last<3>());
    } else {
        lineTo(end);
    }
}

void tvlPsOutline::closePath() {
    if (hasSegments_) {
        // The contour is already open, so this only checks the limit on points.
        beginSegment();
        result_.lineTo(start_->device);
    }
    hasSegments_ = false;
    start_.reset();
}

void tvlPsOutline::beginSegment() {
    tvlRequire(start_.has_value(), tvlErr::NoCurrentPoint);
    tvlRequire(result_.points.size() < kMaxPoints, tvlErr::WorkBufferFull);
    if (!hasSegments_) {
        // PostScript outlines have their ink on the left.
        result_.moveTo(start_->device, true);
        include(start_->units);
        hasSegments_ = true;
    }
}

tvlPoint_t tvlPsOutline::place(tvlPoint_t point) {
    include(point);
    return hints_.transform(point);
}

void tvlPsOutline::include(tvlPoint_t point) {
    // The first point starts a box of no size.
    const tvlBox_t box = box_.value_or(tvlBox_t{point.x, point.y, point.x, point.y});
    const tvlPoint_t corners[] = {{box.xMin, box.yMin}, {box.xMax, box.yMax}, point};
    box_ = tvlBoxOf(corners);
}
