/*
 * Classifies and transforms flat figure data. The view's queries only read borrowed arrays: they
 * tell a plain rectangle from other shapes, with or without a matrix, and give rounded bounds. The
 * owning class packs figures, segments and points into one block, which its constructors size
 * through allocate() before filling it. The accessors work out each array's place from the counts,
 * so block and counts must change together. Baking in a matrix rewrites the points in place,
 * except that an arc's middle point is a size and is mapped as an ellipse.
 */
#include "geometry/xamlGeomData.h"

#include <array>

#include "geometry/xamlVectorMath.h"

namespace {

constexpr uint32_t kRectangleFlags = xamlGeomFigure_t::kClosed | xamlGeomFigure_t::kFilled;

// One figure of one polyline through four points, or through five of which the last repeats the first.
bool isQuadrilateral(const xamlGeomView_t& geometry) {
    if (geometry.figures.size() != 1 || geometry.segments.size() != 1) {
        return false;
    }
    const xamlGeomSegment_t& segment = geometry.segments[0];
    // The kind is tested first because an arc's count holds the bits of its rotation.
    if (segment.kind != xamlSegmentKind::PolyLine || segment.count != geometry.points.size()) {
        return false;
    }
    return segment.count == 4 || (segment.count == 5 && geometry.points[4].equals(geometry.points[0]));
}

// Sides must alternate between level and upright, starting with either. The comparison is exact,
// and a shape without width or height passes too.
bool isAxisAligned(const cmnPoint_t* p) {
    return (p[0].y == p[1].y && p[1].x == p[2].x && p[2].y == p[3].y && p[3].x == p[0].x) ||
           (p[0].x == p[1].x && p[1].y == p[2].y && p[2].x == p[3].x && p[3].y == p[0].y);
}

// Gives the arc the ellipse that the matrix makes of its own, and answers the new size.
cmnPoint_t transformEllipse(xamlGeomSegment_t& arc, cmnPoint_t size, const cmnMatrix_t& m) {
    if (m.determinant() < 0) {
        arc.flags ^= xamlGeomSegment_t::kClockwise;
    }
    // A scaling or a quarter turn maps axes onto axes, so the size can be mapped as a vector: (3,
    // 1) under a quarter turn becomes (1, 3). A circle may drop its rotation first.
    const bool keepsAxes = (m.m12 == 0 && m.m21 == 0) || (m.m11 == 0 && m.m22 == 0);
    if (keepsAxes && (arc.rotation() == 0 || size.x == size.y)) {
        arc.setRotation(0);
        const cmnPoint_t mapped = m.transformVector(size);
        return {std::fabs(mapped.x), std::fabs(mapped.y)};
    }
    if (size.x == 0 || size.y == 0) {
        return size;
    }

    // The images u and v of the two half axes are conjugate diameters; the new axes are their singular vectors.
    const double angle = arc.rotation() * kRadiansPerDegree;
    const cmnPoint_t axis{float(std::cos(angle)), float(std::sin(angle))};
    const cmnPoint_t u = m.transformVector(axis * size.x), v = m.transformVector(xamlNormal(axis) * size.y);
    // Closed form for a 2x2 matrix with columns u and v: the half axes are q + r and |q - r|, the
    // longer first. For u = (3, 0) and v = (0, 1), e = 2, f = 1 and g = h = 0, which gives 3 and 1
    // at angle 0. Under a mirroring matrix q - r can be negative, hence the fabs.
    const double e = (double(u.x) + v.y) / 2, f = (double(u.x) - v.y) / 2;
    const double g = (double(u.y) + v.x) / 2, h = (double(u.y) - v.x) / 2;
    const double q = std::hypot(e, h), r = std::hypot(f, g);
    arc.setRotation(float((std::atan2(h, e) + std::atan2(g, f)) / 2 / kRadiansPerDegree));
    return {float(q + r), float(std::fabs(q - r))};
}

}  // namespace

bool xamlGeomView_t::hasArcs() const { return std::ranges::any_of(segments, &xamlGeomSegment_t::isArc); }

bool xamlGeomView_t::hasBeziers() const {
    return std::ranges::any_of(segments, [](const xamlGeomSegment_t& segment) {
        return segment.kind == xamlSegmentKind::PolyBezier || segment.kind == xamlSegmentKind::PolyQuadraticBezier;
    });
}

bool xamlGeomView_t::isAbbrExpressible() const {
    return std::ranges::all_of(figures, &xamlGeomFigure_t::isFilled) &&
           std::ranges::all_of(segments, &xamlGeomSegment_t::isStroked);
}

xamlShapeKind xamlGeomView_t::isRectangle() const {
    if (empty()) {
        return xamlShapeKind::Empty;
    }
    if (!isQuadrilateral(*this)) {
        return xamlShapeKind::General;
    }
    // Reached for quadrilaterals only; other unfilled shapes have already been answered as
    // General.
    if (!figures[0].isFilled()) {
        return xamlShapeKind::Empty;
    }
    return isAxisAligned(points.data()) ? xamlShapeKind::Rectangle : xamlShapeKind::General;
}

bool xamlGeomView_t::isRectUnder(const cmnMatrix_t& matrix) const {
    if (!isQuadrilateral(*this)) {
        return false;
    }
    std::array<cmnPoint_t, 4> p;
    for (size_t i = 0; i < p.size(); ++i) {
        p[i] = matrix.transformPoint(points[i]);
    }
    // Points 0 and 2 are opposite corners, so a difference in both coordinates rules out sides of
    // zero length.
    return isAxisAligned(p.data()) && p[0].x != p[2].x && p[0].y != p[2].y;
}

cmnRect_t xamlGeomView_t::rectBounds() const {
    if (points.size() != 4 && points.size() != 5) {
        return {INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX};
    }
    cmnRectF_t box = cmnRectF_t::empty();
    for (const cmnPoint_t& point : points.first(4)) {
        if (!xamlIsFinite(point)) {
            return cmnRect_t::empty();
        }
        box.include(point);
    }
    return box.toRectRoundSat();
}

xamlGeomData_t::xamlGeomData_t(const xamlGeomView_t& source) {
    if (source.empty()) {
        return;
    }
    allocate(source.figures.size(), source.segments.size(), source.points.size());
    std::uninitialized_copy(source.figures.begin(), source.figures.end(), figures());
    std::uninitialized_copy(source.segments.begin(), source.segments.end(), segments());
    std::uninitialized_copy(source.points.begin(), source.points.end(), points());
}

xamlGeomData_t::xamlGeomData_t(std::span<const cmnRectF_t> rectangles) {
    allocate(rectangles.size(), rectangles.size(), 4 * rectangles.size());
    for (uint32_t i = 0; i < rectangles.size(); ++i) {
        const cmnRectF_t& r = rectangles[i];
        const cmnPoint_t corners[] = {{r.left, r.top}, {r.right, r.top}, {r.right, r.bottom}, {r.left, r.bottom}};
        // The closed flag implies the fourth edge, so four points do. Rectangle 2 owns segment 2
        // and points 8 to 11.
        figures()[i] = {kRectangleFlags, i, 1};
        segments()[i] = {xamlSegmentKind::PolyLine, xamlGeomSegment_t::kStroked, 4 * i, 4};
        std::ranges::copy(corners, points() + 4 * i);
    }
}

xamlGeomData_t::xamlGeomData_t(std::span<const xamlGeomPoint_t> polyline, uint32_t figureFlags) {
    if (polyline.empty()) {
        return;
    }
    allocate(1, 1, polyline.size());
    figures()[0] = {figureFlags, 0, 1};
    segments()[0] = {xamlSegmentKind::PolyLine, xamlGeomSegment_t::kStroked, 0, pointCount_};
    std::ranges::copy(polyline, points());
}

void xamlGeomData_t::transform(const cmnMatrix_t& matrix) {
    if (matrix.identity) {
        return;
    }
    const cmnMatrix_t m = matrix;  // a local cannot alias the points, which lets the loop vectorise
    cmnPoint_t* const all = points();
    uint32_t done = 0;
    // Maps the points from `done` up to `end`, so each is mapped once. This needs segments in
    // ascending point order.
    const auto mapUpTo = [&](uint32_t end) {
        for (cmnPoint_t& point : std::span(all + done, all + end)) {
            point = m.transformPoint(point);
        }
    };
    for (xamlGeomSegment_t& segment : std::span(segments(), segmentCount_)) {
        if (!segment.isArc()) {
            continue;
        }
        // For an arc at point 4, points up to 4 are mapped, 5 is treated as the size, and 6, its
        // end, waits for the next run.
        const uint32_t size = segment.firstPoint + 1;
        mapUpTo(size);
        all[size] = transformEllipse(segment, all[size], m);
        done = size + 1;
    }
    mapUpTo(pointCount_);
}

void xamlGeomData_t::allocate(size_t figureCount, size_t segmentCount, size_t pointCount) {
    // Indexes are 32 bits wide, so larger counts are refused before they are narrowed.
    if (std::max({figureCount, segmentCount, pointCount}) > UINT32_MAX) {
        throw std::bad_alloc();
    }
    block_ = std::make_unique_for_overwrite<std::byte[]>(figureCount * sizeof(xamlGeomFigure_t) +
                                                         segmentCount * sizeof(xamlGeomSegment_t) +
                                                         pointCount * sizeof(xamlGeomPoint_t));
    figureCount_ = uint32_t(figureCount);
    segmentCount_ = uint32_t(segmentCount);
    pointCount_ = uint32_t(pointCount);
}

void xamlGeomData_t::swap(xamlGeomData_t& other) noexcept {
    std::swap(block_, other.block_);
    std::swap(figureCount_, other.figureCount_);
    std::swap(segmentCount_, other.segmentCount_);
    std::swap(pointCount_, other.pointCount_);
}
