/*
 * Estimates how much room a geometry and its stroke take, without flattening anything.
 * xamlGeomBounds gathers points that enclose each segment into a Hull and maps the resulting box
 * through the matrix. xamlGeomHasCorner and xamlStrokeReach serve strokes: one tells whether joins
 * can occur, the other how far the outline extends beyond the path.
 */
#include "geometry/xamlGeomBounds.h"

#include "geometry/xamlFlattener.h"
#include "geometry/xamlVectorMath.h"

namespace {

// The box starts out empty, with left above right, which xamlGeomBounds takes as no points. The
// flag is kept apart from it, so a single bad coordinate voids the result.
struct Hull {
    cmnRectF_t box = cmnRectF_t::empty();
    bool finite = true;

    void add(cmnPoint_t point) {
        box.include(point);
        finite &= xamlIsFinite(point);
    }
    void add(std::span<const cmnPoint_t> points) {
        for (const cmnPoint_t& point : points) {
            add(point);
        }
    }
};

// The control points of a curve's two halves hug it much closer than its own.
void addCubics(Hull& hull, std::span<const cmnPoint_t> p) {
    for (; p.size() >= 4; p = p.subspan(3)) {
        const cmnPoint_t a = cmnPoint_t::midpoint(p[0], p[1]), b = cmnPoint_t::midpoint(p[1], p[2]);
        const cmnPoint_t c = cmnPoint_t::midpoint(p[2], p[3]);
        // The point where the halves meet is left out because it lies between its two neighbours
        // here. For heights 0, 4, 4, 0 the box reaches 3, the curve's true peak, instead of 4.
        for (cmnPoint_t point : {p[0], a, cmnPoint_t::midpoint(a, b), cmnPoint_t::midpoint(b, c), c, p[3]}) {
            hull.add(point);
        }
    }
}

void addQuadratics(Hull& hull, std::span<const cmnPoint_t> p) {
    for (; p.size() >= 3; p = p.subspan(2)) {
        for (cmnPoint_t point : {p[0], cmnPoint_t::midpoint(p[0], p[1]), cmnPoint_t::midpoint(p[1], p[2]), p[2]}) {
            hull.add(point);
        }
    }
}

void addArc(Hull& hull, const xamlGeomSegment_t& segment, const cmnPoint_t* p, float pixel) {
    hull.add(p[0]);
    hull.add(p[2]);
    if (xamlArcIsStraight(p)) {
        return;
    }

    const xamlArcCenter_t arc = xamlArcCenter(segment, p);
    const double cos = std::cos(arc.rotation), sin = std::sin(arc.rotation);
    const auto [low, high] = std::minmax(arc.startAngle, arc.endAngle);
    // Kept apart so that the extra pixel widens only this arc's box and not what the hull already
    // holds.
    Hull own;
    own.add(p[0]);
    own.add(p[2]);
    // Each coordinate has an extreme every half turn.
    for (const double extreme : {std::atan2(-sin * arc.ry, cos * arc.rx), std::atan2(cos * arc.ry, sin * arc.rx)}) {
        // The first extreme at or after the lower angle: for low 1 and extreme -0.5 it is about
        // 2.64. The sweep stays within a full turn, so this one and the next are all that can fall
        // inside.
        const double first = extreme + std::ceil((low - extreme) / std::numbers::pi) * std::numbers::pi;
        for (const double t : {first, first + std::numbers::pi}) {
            const double x = std::cos(t) * arc.rx, y = std::sin(t) * arc.ry;
            if (t < high) {
                own.add({float(arc.cx + x * cos - y * sin), float(arc.cy + x * sin + y * cos)});
            }
        }
    }
    hull.box = hull.box.united(xamlGrown(own.box, pixel));
    hull.finite &= own.finite;
}

}  // namespace

cmnRectF_t xamlGeomBounds(const xamlGeomView_t& geometry, const cmnMatrix_t& matrix) {
    Hull hull;
    for (const xamlGeomSegment_t& segment : geometry.segments) {
        const std::span<const cmnPoint_t> points = geometry.pointsOf(segment);
        switch (segment.kind) {
            case xamlSegmentKind::PolyLine: hull.add(points); break;
            case xamlSegmentKind::PolyBezier: addCubics(hull, points); break;
            case xamlSegmentKind::PolyQuadraticBezier: addQuadratics(hull, points); break;
            case xamlSegmentKind::Arc: {
                const float scale = matrix.maxScale();
                // One device pixel in geometry units, 0.25 at scale 4; a vanishing scale adds
                // nothing instead of dividing by zero.
                addArc(hull, segment, points.data(), scale >= FLT_EPSILON ? 1 / scale : 0);
                break;
            }
        }
    }
    if (!hull.finite || hull.box.left > hull.box.right) {
        return cmnRectF_t::empty();
    }
    if (matrix.identity) {
        return hull.box;
    }
    // The box is mapped, not the points, so under a rotation the result can be larger than the
    // geometry needs.
    const cmnRectF_t box = matrix.transformRect(hull.box);
    const bool finite = xamlIsFinite({box.left, box.top}) && xamlIsFinite({box.right, box.bottom});
    return finite ? box : cmnRectF_t::empty();
}

bool xamlGeomHasCorner(const xamlGeomView_t& geometry) {
    const auto joinsSegments = [](const xamlGeomFigure_t& figure) {
        return figure.isClosed() || figure.segmentCount > 1;
    };
    const auto hasSeveralPieces = [](const xamlGeomSegment_t& segment) {
        // The count includes the start point: a cubic segment of 4 points is one piece, one of 7
        // is two. No angles are examined, so a smooth joint counts as a corner too.
        return segment.pointCount() > 1 + xamlPointsPerPiece(segment.kind);
    };
    return std::ranges::any_of(geometry.figures, joinsSegments) ||
           std::ranges::any_of(geometry.segments, hasSeveralPieces);
}

float xamlStrokeReach(const xamlStrokeStyle_t& style, float width, const cmnMatrix_t& m, bool mitered) {
    const cmnPoint_t diagonal = m.transformVector({1, 1});
    // The diagonal alone can collapse under a shear; the lengths of the columns cannot.
    const float stretch = std::max({std::fabs(diagonal.x), std::fabs(diagonal.y), cmnPoint_t{m.m11, m.m21}.length(),
                                    cmnPoint_t{m.m12, m.m22}.length()});
    float factor = mitered && style.lineJoin == xamlLineJoin::Miter ? std::max(style.miterLimit, 1.0f) : 1;
    if (style.startCap == xamlLineCap::Square || style.endCap == xamlLineCap::Square ||
        (!style.dashes.empty() && style.dashCap == xamlLineCap::Square)) {
        factor = std::max(factor, std::numbers::sqrt2_v<float>);
    }
    // Width 4 under the identity with a miter limit of 10 reaches 20; with square caps and no
    // miter it is 2.83, the distance to a cap's corner. The larger factor covers both cases.
    return 0.5f * std::fabs(width) * stretch * factor;
}
