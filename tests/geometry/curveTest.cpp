/*
 * Checks how curves and arcs become polylines, and what the bounds and rectangle tests say about
 * shapes. Two small builders make a figure with a single segment, and a third helper sends it
 * through the flattener with a scratch of its own and returns the points. Accuracy is judged
 * against curves evaluated independently from their formulas. Other tests feed huge, infinite or
 * NaN input and ask only for a bounded number of points or an exception, with the point count
 * adding up in a scratch shared between calls.
 */
#include <gtest/gtest.h>

#include "common/cmnException.h"
#include "geometry/xamlFlattener.h"
#include "geometry/xamlGeomBounds.h"
#include "geometry/xamlGeomScratch.h"
#include "testShapes.h"

namespace {

constexpr uint8_t kStroked = xamlGeomSegment_t::kStroked;

// The first point starts the figure and the rest go into its one segment, so the list must not be
// empty.
xamlPathGen curve(xamlSegmentKind kind, const testPoints& points) {
    xamlPathGen shape;
    shape.newFigure(points[0], kind, kStroked, kOpen);
    for (size_t i = 1; i < points.size(); ++i) {
        shape.newPoint(points[i]);
    }
    return shape;
}

xamlPathGen arc(cmnPoint_t from, cmnPoint_t size, float rotation, uint8_t flags, cmnPoint_t to) {
    xamlPathGen shape;
    shape.beginFigure(from, kOpen);
    shape.newArc(size, rotation, flags, to);
    return shape;
}

testPoints flattened(const xamlGeomView_t& shape, const xamlGeomDevice_t& device = {}, float halfWidth = 0) {
    xamlGeomScratch scratch;
    // The points are copied into the result while the scratch is still alive, so callers hold
    // nothing that depends on it.
    const auto points = xamlFlattenCurves(shape, device, halfWidth, false, scratch).points;
    return {points.begin(), points.end()};
}

}  // namespace

TEST(Flattener, BeziersStayWithinHalfADevicePixel) {
    std::mt19937 random(1);
    for (int round = 0; round < 40; ++round) {
        const bool cubic = round % 2;
        const testPoints control = testRandomPoints(random, cubic ? 4 : 3, 0, 100);
        const auto kind = cubic ? xamlSegmentKind::PolyBezier : xamlSegmentKind::PolyQuadraticBezier;
        const testPoints line = flattened(curve(kind, control).view(), {.scale = 10}, float(round % 3));
        // The cap on the point count keeps the flattener from meeting the distance check below by
        // mere oversplitting.
        EXPECT_LT(line.size(), 100u);
        for (float t = 0; t <= 1; t += 1.0f / 64) {
            testPoints p = control;
            // Repeated interpolation between neighbours (de Casteljau) leaves the curve's point at
            // t in p[0], for three control points as well as four.
            for (size_t n = p.size() - 1; n > 0; --n) {
                for (size_t i = 0; i < n; ++i) {
                    p[i] = p[i] * (1 - t) + p[i + 1] * t;
                }
            }
            // Distances are in shape units and the scale is 10, so half a device pixel is 0.05
            // units.
            ASSERT_LT(testDistanceToPolyline(p[0], line) * 10, 0.5) << round;
        }
    }
}

// Points are picked on a known ellipse; the arc between them has to be found again, bounded and transformed.
TEST(Flattener, ArcsFollowTheirEllipse) {
    std::mt19937 random(2);
    std::uniform_real_distribution<float> unit(0, 1);
    for (int round = 0; round < 200; ++round) {
        const cmnPoint_t size{20 + 80 * unit(random), 20 + 80 * unit(random)};
        const float rotation = 1440 * unit(random) - 720, start = 7 * unit(random);
        // The sweep stays between 0.1 and 6.1 radians, below a full turn, so the two ends stay
        // apart and the arc is defined by them. Its sign alternates to try both directions.
        const float sweep = (0.1f + 6 * unit(random)) * (round % 2 ? 1 : -1);
        cmnMatrix_t place(size.x, 0, 0, size.y, 0, 0);
        place.rotate(rotation);
        const auto at = [&](float t) {
            return place.transformPoint({std::cos(start + t * sweep), std::sin(start + t * sweep)});
        };
        // Two ends and two radii fit up to four arcs. The sign of the sweep picks the direction
        // and a sweep beyond half a turn picks the large one, so both flags must agree with the
        // points made by at().
        const uint8_t flags = (sweep > 0 ? xamlGeomSegment_t::kClockwise : 0) |
                              (std::fabs(sweep) > M_PI ? xamlGeomSegment_t::kLargeArc : 0);
        xamlGeomData_t shape(arc(at(0), size, rotation, flags, at(1)).view());

        // Half the rounds keep the identity. The others shear, and where the round divides by 3
        // they also mirror: the determinant is -1.5 + 0.08 = -1.42 instead of 1.58, which reverses
        // the arc's direction.
        const cmnMatrix_t skew =
            round % 4 < 2 ? cmnMatrix_t() : cmnMatrix_t(round % 3 ? 1 : -1, 0.4f, -0.2f, 1.5f, 7, 9);
        shape.transform(skew);
        const testPoints line = flattened(shape.view());
        cmnRectF_t exact = cmnRectF_t::empty();
        for (float t = 0; t <= 1; t += 1.0f / 128) {
            exact.include(skew.transformPoint(at(t)));
            ASSERT_LT(testDistanceToPolyline(skew.transformPoint(at(t)), line), 0.35) << round;
        }
        const cmnRectF_t box = xamlGeomBounds(shape.view(), {});
        // For arcs the box is expected one unit outside the true extent on each side. The extent
        // comes from samples and can fall slightly short, which the tolerance absorbs.
        for (const float margin :
             {exact.left - box.left, exact.top - box.top, box.right - exact.right, box.bottom - exact.bottom}) {
            ASSERT_NEAR(margin, 1, 0.15) << round;
        }
    }
}

TEST(Flattener, DegenerateCurves) {
    using enum xamlSegmentKind;
    const testPoints chord = {{0, 0}, {9, 0}};
    // A radius of zero leaves the straight chord, and so does a cubic whose points all lie on one
    // line. The quadratic ends where it starts, yet its turning point, half of (8, 4), has to
    // survive.
    EXPECT_EQ(flattened(arc({0, 0}, {0, 5}, 0, 0, {9, 0}).view()), chord);
    EXPECT_EQ(flattened(curve(PolyBezier, {{0, 0}, {1, 0}, {2, 0}, {9, 0}}).view()), chord);
    EXPECT_EQ(flattened(curve(PolyQuadraticBezier, {{0, 0}, {8, 4}, {0, 0}}).view()),
              (testPoints{{0, 0}, {4, 2}, {0, 0}}));
    // Radii too small for the chord grow into a half circle.
    for (const cmnPoint_t point : flattened(arc({-50, 0}, {1, 1}, 0, 0, {50, 0}).view())) {
        // The chord is 100 long, so both radii grow from 1 to 50 and the centre falls on the
        // origin.
        EXPECT_NEAR(point.length(), 50, 1e-3);
    }

    // A first segment without a whole curve must not leave the next one without a figure.
    xamlPathGen shape = curve(PolyBezier, {{5, 5}, {0, 0}});
    // A cubic needs three points after its start, and this segment has one. The expected line
    // begins at that point, (0, 0), not at the figure's start (5, 5).
    shape.segments[0].count = 1;
    shape.newSegment(PolyLine, kStroked);
    shape.newPoint({9, 0});
    EXPECT_EQ(flattened(shape.view()), chord);
}

TEST(Flattener, TwoArcsThatReturnAreAClosedEllipseWithTangentEnds) {
    xamlPathGen shape = arc({-20, 0}, {20, 20}, 0, xamlGeomSegment_t::kClockwise, {20, 0});
    shape.newArc({20, 20}, 0, xamlGeomSegment_t::kClockwise, {-20, 0});
    xamlGeomScratch scratch;
    const xamlGeomView_t flat = xamlFlattenCurves(shape.view(), {.scale = 2}, 1, false, scratch);
    EXPECT_TRUE(flat.figures[0].isClosed());
    // With y pointing down, a clockwise arc leaves (-20, 0) straight up. The second point must lie
    // on that tangent, where a plain chord of the circle would already lean to the right.
    EXPECT_LT(cmnPoint_t::distance(flat.points[1], {-20, -0.5f}), 1e-4);
}

TEST(Flattener, WorkIsBounded) {
    const xamlPathGen huge = curve(xamlSegmentKind::PolyBezier, {{0, 0}, {1e9f, 0}, {1e9f, 1e9f}, {0, 1e9f}});
    // The visible area keeps the count low although the curve spans a billion units. Without one,
    // a single curve may give at most 65536 edges, which is 65537 points.
    EXPECT_LT(flattened(huge.view(), {.area = cmnRectF_t{0, 0, 100, 100}}).size(), 40u);
    EXPECT_LE(flattened(huge.view(), {.scale = 1e20f}).size(), 65537u);
    for (const float bad : {INFINITY, NAN, FLT_MAX}) {
        EXPECT_LE(flattened(curve(xamlSegmentKind::PolyBezier, {{0, 0}, {bad, 0}, {0, bad}, {9, 9}}).view()).size(),
                  65537u);
        EXPECT_LE(flattened(arc({0, 0}, {bad, 1}, bad, xamlGeomSegment_t::kLargeArc, {9, 9}).view()).size(), 65537u);
    }

    xamlGeomScratch page;
    const auto repeat = [&] {
        for (int i = 0; i < 1000; ++i) {
            // The cap per curve does not help here: a thousand curves may reach 65.5 million
            // points together. They share one scratch, and its total has to end the loop.
            xamlFlattenCurves(huge.view(), {.scale = 1e20f}, 0, false, page);
        }
    };
    EXPECT_THROW(repeat(), cmnException);
}

TEST(Points, GrowWithTheSheetAndTheJob) {
    // Refused by default, this count is accepted once the scratch is told of a large sheet or of a
    // large job; either one is enough.
    constexpr uint64_t kMany = 40'000'000;
    EXPECT_THROW(xamlGeomScratch().addPoints(kMany), cmnException);
    EXPECT_NO_THROW(xamlGeomScratch({.pixels = 5100 * 6600}).addPoints(kMany));
    EXPECT_NO_THROW(xamlGeomScratch({.bytes = 1 << 20}).addPoints(kMany));
}

TEST(Bounds, OfCurvesAndStrokes) {
    const xamlPathGen hump = curve(xamlSegmentKind::PolyBezier, {{0, 0}, {0, 10}, {10, 10}, {10, 0}});
    // The hump peaks at three quarters of its control height, 7.5, and the matrix moves that to
    // 8.5. Control points do not widen the box.
    EXPECT_EQ(xamlGeomBounds(hump.view(), {2, 0, 0, 1, 1, 1}), (cmnRectF_t{1, 1, 21, 8.5f}));
    EXPECT_EQ(xamlGeomBounds({}, {2, 0, 0, 2, 0, 0}), cmnRectF_t::empty());
    // Ten times FLT_MAX overflows, and an extent that is not finite gives an empty box. A single
    // NaN coordinate does the same for the whole shape.
    EXPECT_EQ(xamlGeomBounds(hump.view(), {FLT_MAX, 0, 0, 1, 0, 0}), cmnRectF_t::empty());
    EXPECT_EQ(xamlGeomBounds(xamlGeomData_t(testPoints{{0, 0}, {NAN, 1}, {2, 2}}, kOpen).view(), {}),
              cmnRectF_t::empty());

    // Half of 2 is 1, and the last argument raises that tenfold. A square cap reaches its corner,
    // the diagonal of a unit square. Under the shear at the end, a unit circle spans hypot(3, 4) =
    // 5 sideways, so following one sample vector would give far too little.
    EXPECT_EQ(xamlStrokeReach({}, 2, {}, false), 1);
    EXPECT_EQ(xamlStrokeReach({}, 2, {}, true), 10);
    EXPECT_FLOAT_EQ(xamlStrokeReach({.endCap = xamlLineCap::Square}, 2, {}, false), std::sqrt(2.0f));
    // This shear takes the vector (1, 1) to almost nothing.
    EXPECT_EQ(xamlStrokeReach({}, 2, {3, 0, -4, 0.1f, 0, 0}, false), 5);
}

TEST(FigureData, RecognisesRectangles) {
    const testPoints square = {{0, 0}, {4, 0}, {4, 4}, {0, 4}, {0, 0}};
    EXPECT_EQ(xamlGeomData_t(square, kOpen).view().isRectangle(), xamlShapeKind::Rectangle);
    // Without the filled flag the square counts as empty here, while isRectUnder below still looks
    // at its outline. A quarter turn keeps that a rectangle; a shear or a collapse to zero width
    // does not.
    EXPECT_EQ(xamlGeomData_t(square, 0).view().isRectangle(), xamlShapeKind::Empty);
    EXPECT_EQ(xamlGeomData_t(testPoints{{0, 0}, {4, 0}, {4, 4}, {0, 4}, {1, 1}}, kOpen).view().isRectangle(),
              xamlShapeKind::General);
    EXPECT_TRUE(xamlGeomData_t(square, 0).view().isRectUnder({0, 1, -1, 0, 0, 0}));
    EXPECT_FALSE(xamlGeomData_t(square, 0).view().isRectUnder({1, 0.5f, 0, 1, 0, 0}));
    EXPECT_FALSE(xamlGeomData_t(square, 0).view().isRectUnder({0, 0, 0, 1, 0, 0}));
}
