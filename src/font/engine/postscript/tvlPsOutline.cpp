#include "font/engine/postscript/tvlPsOutline.h"

#include "font/engine/core/tvlFixed.h"

namespace {

// What the work buffer is charged.
constexpr size_t kPointSize = 8;
constexpr size_t kSegmentSize = 1;
constexpr size_t kContourSize = 4 + kPointSize;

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
    bufferUsed_ = 0;
}

void tvlPsOutline::moveTo(tvlPoint_t to) {
    closePath();
    start_ = {to, hints_.transform(to)};
}

void tvlPsOutline::lineTo(tvlPoint_t to) {
    beginSegment(1);
    result_.lineTo(place(to));
}

void tvlPsOutline::curveTo(std::span<const tvlPoint_t, 3> points) {
    beginSegment(3);
    result_.cubicTo(place(points[0]), place(points[1]), place(points[2]));
}

void tvlPsOutline::flex(tvlPoint_t start, std::span<const tvlPoint_t, 6> curves, int32_t height) {
    const tvlPoint_t joint = curves[2];
    const tvlPoint_t end = curves[5];
    const tvlPoint_t chord = hints_.transform(end) - hints_.transform(start);
    const tvlPoint_t base = chord.x == 0 || chord.y == 0 ? start : end;
    const bool isLevel = tvlAbs(chord.x) > tvlAbs(chord.y);
    const tvlPoint_t rise =
        hints_.transform(joint) - hints_.transform(isLevel ? tvlPoint_t{joint.x, base.y} : tvlPoint_t{base.x, joint.y});
    if (tvlAbs(isLevel ? rise.y : rise.x) >= int64_t(height) * flexPercent_ / 100) {
        curveTo(curves.first<3>());
        curveTo(curves.last<3>());
    } else {
        lineTo(end);
    }
}

void tvlPsOutline::closePath() {
    if (hasSegments_) {
        beginSegment(1);
        result_.lineTo(start_->device);
    }
    hasSegments_ = false;
    start_.reset();
}

void tvlPsOutline::beginSegment(size_t pointCount) {
    tvlRequire(start_.has_value(), tvlErr::NoCurrentPoint);
    bufferUsed_ += kSegmentSize + kPointSize * pointCount + (hasSegments_ ? 0 : kContourSize);
    tvlRequire(bufferUsed_ <= kWorkBufferSize, tvlErr::WorkBufferFull);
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
    const tvlBox_t box = box_.value_or(tvlBox_t{point.x, point.y, point.x, point.y});
    const tvlPoint_t corners[] = {{box.xMin, box.yMin}, {box.xMax, box.yMax}, point};
    box_ = tvlBoxOf(corners);
}
