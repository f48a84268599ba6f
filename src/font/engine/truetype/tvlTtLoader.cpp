#include "font/engine/truetype/tvlTtLoader.h"

#include "common/cmnWorkMeter.h"

namespace {

// 'maxp' has limits for composites too, but subsetting tools do not keep them up.
constexpr int kMaxDepth = 16;
constexpr int kMaxComponents = 2048;
constexpr size_t kMaxPoints = 0xFFFF + kTvlTtPhantomCount;

void transform(std::span<tvlTtPoint_t> points, const tvlTtMatrix_t& matrix) {
    if (matrix != tvlTtMatrix_t()) {
        for (tvlTtPoint_t& point : points) {
            point.current = matrix.apply(point.current);
        }
    }
}

}  // namespace

tvlTtLoader::tvlTtLoader(const tvlTtFace& face, const tvlTtScale_t& scale, tvlTtHinter* hinter, uint16_t glyph)
    : face_(face), scale_(scale), hinter_(hinter) {
    const Level_t top = levelFor(scale.normalized(), 0);
    load(glyph, top);
    transform(points_, top.transform.after(top.stretch.ratio));
}

tvlTtLoader::Level_t tvlTtLoader::levelFor(const tvlTtMatrix_t& transform, int depth) const {
    return {points_.size(), contours_.size(), transform, tvlTtStretch_t(transform), depth};
}

tvlTtZone_t tvlTtLoader::zoneOf(const Level_t& level) {
    return {std::span(points_).subspan(level.firstPoint), std::span(contours_).subspan(level.firstContour)};
}

// Appends the glyph's points and its phantom points.
void tvlTtLoader::load(uint16_t glyph, const Level_t& level) {
    cmnSpend(cmnPrice::FontComponent);
    tvlTtGlyphData data(face_, glyph);
    if (data.isComposite()) {
        loadComposite(data, level);
    } else {
        loadSimple(data, level);
    }
}

void tvlTtLoader::loadSimple(tvlTtGlyphData& data, const Level_t& level) {
    data.readOutline(points_, contours_);
    cmnSpend(cmnPrice::FontPoint, points_.size() - level.firstPoint);
    appendPhantoms(data);
    tvlRequire(points_.size() <= kMaxPoints, tvlErr::TooManyPoints);
    const tvlTtZone_t zone = zoneOf(level);
    if (!zone.contours.empty()) {
        isStrokeGlyph_ = data.isStrokeGlyph();
    }
    scalePoints(zone.points, level, data.isStrokeGlyph());
    if (hinter_) {
        fitOrigin(zone.points, data.metric().advance, level);
        hinter_->hint(data.instructions(), zone, level.stretch, data.isStrokeGlyph());
    }
}

void tvlTtLoader::loadComposite(tvlTtGlyphData& data, const Level_t& level) {
    std::optional<std::array<tvlPoint_t, 2>> borrowedMetrics;
    while (const std::optional<tvlTtComponent_t> component = data.nextComponent()) {
        tvlRequire(level.depth < kMaxDepth && ++componentCount_ <= kMaxComponents, tvlErr::BadComposite);
        const Level_t child = levelFor(component->scale.then(level.transform), level.depth + 1);
        load(component->glyph, child);
        place(*component, child, level);
        const size_t end = points_.size() - kTvlTtPhantomCount;
        if (component->flags.has(tvlTtComponentFlag::UseMyMetrics) && !borrowedMetrics) {
            borrowedMetrics = {points_[end].current, points_[end + 1].current};
        }
        points_.resize(end);
    }

    appendPhantoms(data);
    const tvlTtZone_t zone = zoneOf(level);
    const std::span<tvlTtPoint_t> phantoms = zone.points.last(kTvlTtPhantomCount);
    scalePoints(phantoms, level, false);
    if (hinter_) {
        fitOrigin(phantoms, data.metric().advance, level);
    }
    if (borrowedMetrics) {
        phantoms[0].current = (*borrowedMetrics)[0];
        phantoms[1].current = (*borrowedMetrics)[1];
    }
    if (hinter_ && !data.instructions().empty()) {
        // To the composite's program, the hinted components are the original outline.
        for (tvlTtPoint_t& point : zone.points) {
            point = {point.current, point.current, scale_.toUnits(point.current), point.onCurve};
        }
        hinter_->hint(data.instructions(), zone, level.stretch, isStrokeGlyph_);
    }
}

void tvlTtLoader::place(const tvlTtComponent_t& component, const Level_t& child, const Level_t& parent) {
    const std::span<tvlTtPoint_t> points = zoneOf(child).points;
    cmnSpend(cmnPrice::FontPoint, points.size());
    const tvlTtMatrix_t& scale = component.scale;
    // A plain enlargement has reached the points through their stretch.
    if (scale.xy != 0 || scale.yx != 0 || scale.xx < 0 || scale.yy < 0) {
        const tvlPoint_t stretch = parent.stretch.ratio;
        transform(points, scale.then({stretch.x, 0, 0, stretch.y}).after(child.stretch.ratio));
    }

    tvlPoint_t offset;
    if (component.flags.has(tvlTtComponentFlag::ArgumentsAreOffsets)) {
        offset = parent.stretch.apply(scale_.toPixels(component.arguments));
        if ((hinter_ && component.flags.has(tvlTtComponentFlag::RoundToGrid)) || face_.hasStrokes()) {
            offset = {tvlTtRoundToPixel(offset.x), tvlTtRoundToPixel(offset.y)};
        }
    } else {
        const size_t anchor = uint16_t(component.arguments.x);
        const size_t own = uint16_t(component.arguments.y);
        tvlRequire(anchor < child.firstPoint - parent.firstPoint && own < points.size(), tvlErr::BadComposite);
        offset = points_[parent.firstPoint + anchor].current - points[own].current;
    }
    for (tvlTtPoint_t& point : points) {
        point.current = point.current + offset;
    }
    for (tvlTtContour_t& contour : std::span(contours_).subspan(child.firstContour)) {
        contour.first += int32_t(child.firstPoint - parent.firstPoint);
        contour.reversed ^= scale.mirrors();
    }
}

void tvlTtLoader::appendPhantoms(const tvlTtGlyphData& data) {
    for (const int32_t x : {data.origin(), data.origin() + data.metric().advance, data.origin(), data.xMin()}) {
        points_.push_back({.unscaled = {x, 0}});
    }
}

// Instructions measure in font units, so the stretch goes into those, which costs precision. Strokes have too few
// units to the em for that.
void tvlTtLoader::scalePoints(std::span<tvlTtPoint_t> points, const Level_t& level, bool stretchLast) const {
    for (tvlTtPoint_t& point : points) {
        if (stretchLast || !hinter_) {
            point.current = level.stretch.apply(scale_.toPixels(point.unscaled));
        } else {
            point.unscaled = level.stretch.apply(point.unscaled);
            point.current = scale_.toPixels(point.unscaled);
        }
    }
}

// Moves the points so that the origin is on the grid, and makes the advance whole pixels.
void tvlTtLoader::fitOrigin(std::span<tvlTtPoint_t> points, uint16_t advance, const Level_t& level) const {
    const std::span<tvlTtPoint_t> phantoms = points.last(kTvlTtPhantomCount);
    const int32_t origin = tvlTtRoundToPixel(phantoms[0].current.x);
    const tvlPoint_t shift{tvlSub(origin, phantoms[0].current.x), 0};
    for (tvlTtPoint_t& point : points) {
        point.scaled = point.current = point.current + shift;
    }
    phantoms[1].current.x = tvlAdd(origin, tvlTtRoundToPixel(level.stretch.apply({scale_.toPixels(advance), 0}).x));
}
