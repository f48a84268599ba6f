/*
 * Checks the outlines made for strokes, solid and dashed. Most tests turn the outline into pixels
 * and compare them with a plain model, the distance of each pixel to the path or to the pieces of
 * it that a dash should cover. Where curves are stroked, the path is flattened first and the
 * flattened points serve as the model. Fixed cases compare outline points or sketches of pixels,
 * and the rest check that work stays limited on long paths and over many strokes in one scratch.
 */
#include <gtest/gtest.h>

#include "common/cmnException.h"
#include "geometry/xamlGeomBounds.h"
#include "geometry/xamlGeomScratch.h"
#include "geometry/xamlStrokeOutline.h"
#include "testShapes.h"

namespace {

using Cap = xamlLineCap;
using Join = xamlLineJoin;

xamlGeomData_t outline(const xamlGeomView_t& path, const xamlStrokeStyle_t& style,
                       const xamlGeomDevice_t& device = {}) {
    xamlGeomScratch scratch;
    // The outline is copied into data of its own before the scratch goes out of scope.
    return xamlGeomData_t(xamlStrokeOutline(path, style, device, scratch));
}

xamlGeomData_t outline(const testPoints& points, uint32_t flags, const xamlStrokeStyle_t& style,
                       const xamlGeomDevice_t& device = {}) {
    return outline(xamlGeomData_t(points, flags).view(), style, device);
}

testMask pixels(const xamlGeomData_t& shape, int width, int height) {
    testMask mask{width, height};
    xamlScanner scanner;
    // The parts of an outline may overlap at joins and tight turns, so coverage is counted with
    // the nonzero rule.
    mask.add(scanner.scanSpans(shape.view(), xamlFillRule::NonZero, mask.rect()));
    return mask;
}

// Every pixel well inside the pen's reach of one of the polylines is covered, and none well outside.
void expectRoundStroke(const xamlGeomData_t& shape, const std::vector<testPoints>& lines, float halfWidth) {
    const testMask mask = pixels(shape, 80, 80);
    for (int y = 0; y < 80; ++y) {
        for (int x = 0; x < 80; ++x) {
            // With no line, or with lines too short to have an edge, the distance stays infinite
            // and the pixel is expected blank.
            double distance = INFINITY;
            for (const testPoints& line : lines) {
                distance = std::min(distance, testDistanceToPolyline({float(x) + 0.5f, float(y) + 0.5f}, line));
            }
            // A pixel centre within 0.75 of the pen's edge is left out. That is just over half a
            // pixel's diagonal, so the rounding of edges cannot decide the result.
            if (std::fabs(distance - halfWidth) > 0.75) {
                ASSERT_EQ(mask.at(x, y), distance < halfWidth) << x << "," << y << " at " << distance;
            }
        }
    }
}

xamlStrokeStyle_t roundPen(float thickness) {
    return {.thickness = thickness,
            .dashCap = Cap::Round,
            .endCap = Cap::Round,
            .startCap = Cap::Round,
            .lineJoin = Join::Round};
}

// The part of a polyline between two distances along it.
testPoints stretch(const testPoints& line, float from, float to) {
    testPoints part;
    float walked = 0;
    for (size_t i = 1; i < line.size(); ++i) {
        const float length = cmnPoint_t::distance(line[i - 1], line[i]);
        for (const float at : {from, to}) {
            // Each edge that overlaps the range adds both limits, clamped to the edge. On a path
            // 10 right and then 10 down, the range 4 to 13 gives (4, 0), (10, 0), (10, 0), (10,
            // 3). The doubled corner does no harm to a distance. Each edge must have a length,
            // since it is divided by.
            if (from <= walked + length && to >= walked) {
                part.push_back(line[i - 1] + (line[i] - line[i - 1]) * std::clamp((at - walked) / length, 0.0f, 1.0f));
            }
        }
        walked += length;
    }
    return part;
}

}  // namespace

TEST(Stroke, RoundPenCoversWhatLiesNearThePath) {
    std::mt19937 random(1);
    for (int round = 0; round < 150; ++round) {
        SCOPED_TRACE(round);
        // Some paths are much smaller than their pen; some repeat a point or turn straight back.
        testPoints points =
            round % 3 ? testRandomPoints(random, 2 + round % 6, 10, 70) : testRandomPoints(random, 6, 36, 44);
        if (round % 5 == 0) {
            // Even rounds repeat the last point, and odd rounds go back to the one before it.
            points.push_back(points[points.size() - 1 - round % 2]);
        }
        const bool closed = round % 4 < 2;
        const xamlStrokeStyle_t pen = roundPen(float(3 + round % 23));
        const xamlGeomData_t shape = outline(points, closed ? kClosed : kOpen, pen);
        if (closed) {
            // The model needs the closing edge spelled out. It is added only after the outline was
            // made, which gets that edge from its flag.
            points.push_back(points.front());
        }
        ASSERT_NO_FATAL_FAILURE(expectRoundStroke(shape, {points}, pen.thickness / 2));
    }
}

TEST(Stroke, CurvesJoinRoundInsideWhateverTheJoin) {
    std::mt19937 random(2);
    for (int round = 0; round < 60; ++round) {
        SCOPED_TRACE(round);
        const testPoints control = testRandomPoints(random, 4, 15, 65);
        xamlPathGen curve;
        curve.newFigure(control[0], xamlSegmentKind::PolyBezier, xamlGeomSegment_t::kStroked, kOpen);
        for (size_t i = 1; i < 4; ++i) {
            curve.newPoint(control[i]);
        }
        xamlStrokeStyle_t pen = roundPen(float(4 + round % 20));
        // Only the joints inside a flattened curve are met here, and they must come out round
        // although the pen asks for miters.
        pen.lineJoin = Join::Miter;
        if (round % 2) {
            // Lengths count in pen widths, so this dash is at least 4000 long and outlasts any of
            // the curves. The shape stays the same, but the dashing code has to make it.
            pen.dashes = {1000, 1};
        }
        xamlGeomScratch scratch;
        // The flat view is used after this call, both as the path and as the model, so its scratch
        // has to outlive them. The outline helper works in another one.
        const xamlGeomView_t flat = xamlFlattenCurves(curve.view(), {}, pen.thickness / 2, round % 4 < 2, scratch);
        ASSERT_NO_FATAL_FAILURE(
            expectRoundStroke(outline(flat, pen), {{flat.points.begin(), flat.points.end()}}, pen.thickness / 2));
    }
}

TEST(Stroke, OutlinesOfSimpleFigures) {
    const testPoints line = {{0, 0}, {10, 0}};
    // The closed line turns straight back at both ends, and each miter runs 10 past its end, to
    // -10 and 20. The bevel case swaps the outer corner (11, -1) for (11, 0) and (10, -1). A point
    // without length, or an infinite one, gives no outline.
    const struct {
        testPoints path;
        uint32_t flags;
        xamlStrokeStyle_t style;
        testPoints expected;
    } cases[] = {
        {{{0, 0}, {10, 0}, {10, 10}}, kOpen, {.thickness = 2}, {{0, -1}, {0, 1}, {9, 1}, {9, 10}, {11, 10}, {11, -1}}},
        {{{0, 0}, {10, 0}, {10, 10}},
         kOpen,
         {.thickness = 2, .lineJoin = Join::Bevel},
         {{0, -1}, {0, 1}, {9, 1}, {9, 10}, {11, 10}, {11, 0}, {10, -1}}},
        {line,
         kOpen,
         {.thickness = 2, .endCap = Cap::Triangle, .startCap = Cap::Square},
         {{-1, -1}, {-1, 1}, {10, 1}, {11, 0}, {10, -1}}},
        {line, kClosed, {.thickness = 2}, {{-10, -1}, {-10, 1}, {20, 1}, {20, -1}}},
        {{{3, 3}, {3, 3}}, kOpen, {.thickness = 2}, {}},
        // Steps too short to count by themselves still make a line.
        {{{0, 0}, {1e-7f, 0}, {2e-7f, 0}}, kOpen, {.thickness = 2}, {{0, -1}, {0, 1}, {0, 1}, {0, -1}}},
        {{{0, 0}, {INFINITY, 0}}, kOpen, {}, {}},
    };
    for (const auto& c : cases) {
        const xamlGeomData_t shape = outline(c.path, c.flags, c.style);
        const auto points = shape.view().points;
        // The sizes must agree before the loop, which indexes both lists. The printed number is
        // the position of the case in the table.
        ASSERT_EQ(points.size(), c.expected.size()) << &c - cases;
        for (size_t i = 0; i < points.size(); ++i) {
            EXPECT_LT(cmnPoint_t::distance(points[i], c.expected[i]), 1e-5) << &c - cases;
        }
    }
    // A closed figure without length makes a round dot even though no round cap is asked for,
    // while the open one in the table makes nothing.
    expectRoundStroke(outline({{40, 40}, {40, 40}}, kClosed, {.thickness = 30}), {{{40, 40}, {40, 40}}}, 15);
}

TEST(Stroke, MitersAreCutAtTheirLimit) {
    const testPoints hairpin = {{0, -1}, {100, 0}, {0, 1}};
    for (const std::vector<float>& dashes : {std::vector<float>{}, {1000, 1}}) {
        const auto tip = [&](const testPoints& path, float limit) {
            return xamlGeomBounds(outline(path, kOpen, {.miterLimit = limit, .thickness = 2, .dashes = dashes}).view(),
                                  {})
                .right;
        };
        // The sides close in by 1 over a length of 100, so a pen of half width 1 has its miter tip
        // 100 past the point, at 200. A limit of 5 cuts it off 5 half widths out, at 105, and does
        // not drop the miter altogether. When the corner point is repeated, the stroke ends just
        // one half width past it.
        EXPECT_NEAR(tip(hairpin, 1000), 200, 0.1);
        EXPECT_NEAR(tip(hairpin, 5), 105, 1e-3);
        EXPECT_NEAR(tip({{0, 0}, {100, 0}, {0, 0}}, 5), 105, 1e-3);
        EXPECT_NEAR(tip({{0, -1}, {100, 0}, {100, 0}, {0, 1}}, 5), 101, 1e-3);
    }
}

TEST(Stroke, OneEndlessDashCoversWhatTheSolidStrokeDoes) {
    std::mt19937 random(3);
    for (int round = 0; round < 90; ++round) {
        const testPoints points = testRandomPoints(random, 5, 10, 290);
        xamlStrokeStyle_t style{.miterLimit = 3,
                                .thickness = 6,
                                .endCap = Cap(round % 4),
                                .startCap = Cap(round / 4 % 4),
                                .lineJoin = Join(round % 3)};
        const uint32_t flags = round % 5 < 2 ? kClosed : kOpen;
        const testMask solid = pixels(outline(points, flags, style), 300, 300);
        style.dashes = {1e4, 1};
        // The offset starts the path inside the dash, not at its beginning. The dash is 60000
        // long, so it also covers the end, and on a closed figure its two parts have to join
        // across the seam.
        style.dashOffset = 1;
        const testMask dashed = pixels(outline(points, flags, style), 300, 300);
        int differences = 0;
        for (size_t i = 0; i < solid.bits.size(); ++i) {
            // The masks pack eight pixels into a byte, so differing bits are counted and not
            // differing bytes.
            differences += std::popcount(unsigned(solid.bits[i] ^ dashed.bits[i]));
        }
        EXPECT_LE(differences, 2) << round;
    }
}

TEST(Stroke, OutlinesOfAllKindsCountAmongThePoints) {
    std::mt19937 random(5);
    const xamlGeomData_t path(testRandomPoints(random, 100'000, 0, 1000), kOpen);
    for (const std::vector<float>& dashes : {std::vector<float>{}, {1e9f, 1}}) {
        xamlGeomScratch scratch;
        const auto strokeOften = [&] {
            for (int i = 0; i < 100; ++i) {
                // The strokes share one scratch and their points add up there. The long dash makes
                // the dashed outline take its share too.
                xamlStrokeOutline(path.view(), {.dashes = dashes}, {}, scratch);
            }
        };
        EXPECT_THROW(strokeOften(), cmnException) << dashes.size();
    }
}

TEST(Stroke, UnstrokedSegmentsLeaveAGapAndRestartTheDashes) {
    xamlPathGen path;
    path.beginFigure({1, 1}, kOpen);
    for (const float x : {6.0f, 9.0f, 16.0f}) {
        // The middle segment, from 6 to 9, is the one without a stroke.
        path.newSegment(xamlSegmentKind::PolyLine, x == 9 ? 0 : xamlGeomSegment_t::kStroked);
        path.newPoint({x, 1});
    }
    // Only the figure's own ends get caps. The first piece grows from 1 back to 0 but stops flat
    // at 6, and the last starts flat at 9 and grows from 16 to 17.
    EXPECT_EQ(
        pixels(outline(path.view(), {.thickness = 2, .endCap = Cap::Square, .startCap = Cap::Square}), 18, 1).sketch(),
        "######...########.|");
    // Dashes are 2 long. The first piece is cut off at 6 in the middle of its second dash, and
    // after the gap a full dash begins at 9 again.
    EXPECT_EQ(pixels(outline(path.view(), {.thickness = 2, .dashes = {1, 1}}), 18, 1).sketch(), ".##..#...##..##...|");
}

TEST(Dashes, Patterns) {
    const struct {
        std::vector<float> dashes;
        float offset;
        Cap cap;
        const char* expected;
    } cases[] = {
        {{1, 1}, 0, Cap::Flat, "##..##..##..##|"},         {{1, 1}, 1, Cap::Flat, "..##..##..##..|"},
        {{1, 1}, -4.5f, Cap::Flat, ".##..##..##..#|"},     {{2, 1, 0.5f, 1}, 0, Cap::Flat, "####..#..####.|"},
        {{0, 2.5f}, 0, Cap::Square, "#...##...##...|"},    {{0, 1}, 0, Cap::Flat, "..............|"},
        {{0, 0}, 0, Cap::Flat, "##############|"},         {{2, -1}, 0, Cap::Flat, "##############|"},
        {{1e-9f, 1e-9f}, 0, Cap::Flat, "##############|"}, {{0, 1e-9f}, 0, Cap::Flat, "..............|"},
    };
    for (const auto& c : cases) {
        // Dash lengths and offset count in pen widths, here 2 pixels. An offset of -4.5 is -9
        // pixels, which is 3 into a period of 4, so one blank pixel comes before the first dash.
        // Dashes of zero length show only through their caps. A pattern that is all zero, has a
        // negative entry or is too fine to follow gives a solid line, but a fine one with zero
        // dashes gives nothing.
        const xamlStrokeStyle_t style{.dashOffset = c.offset, .thickness = 2, .dashCap = c.cap, .dashes = c.dashes};
        EXPECT_EQ(pixels(outline({{0, 1}, {14, 1}}, kOpen, style), 14, 1).sketch(), c.expected) << &c - cases;
    }
    // A gap of zero must not split the line into a figure per dash.
    EXPECT_EQ(outline({{0, 1}, {999, 1}}, kOpen, {.dashes = {1, 0}}).view().figures.size(), 1u);
}

TEST(Dashes, RunOnAroundCornersAndAcrossTheSeam) {
    std::mt19937 random(4);
    for (int round = 0; round < 80; ++round) {
        SCOPED_TRACE(round);
        testPoints points = testRandomPoints(random, 4, 8, 72);
        xamlStrokeStyle_t pen = roundPen(5);
        // Every fourth round has dashes of zero length, which the round caps turn into dots.
        pen.dashes = {float(round % 4), 2.5f};
        pen.dashOffset = 0.3f * float(round % 7);
        const bool closed = round % 3 == 0;
        const xamlGeomData_t shape = outline(points, closed ? kClosed : kOpen, pen);

        if (closed) {
            points.push_back(points.front());
        }
        std::vector<testPoints> dashes;
        // Starts and lengths are scaled by the thickness of 5. The longest closed path has four
        // edges of at most 91 each, so 400 lies beyond any end, and starts before the path are
        // clipped by stretch.
        for (float start = -pen.dashOffset * 5; start < 400; start += (pen.dashes[0] + 2.5f) * 5) {
            dashes.push_back(stretch(points, start, start + pen.dashes[0] * 5));
        }
        ASSERT_NO_FATAL_FAILURE(expectRoundStroke(shape, dashes, 2.5f));
    }
}

TEST(Dashes, OnlyThoseNearTheVisibleAreaAreMade) {
    const xamlStrokeStyle_t style{.thickness = 2, .dashes = {1, 1}};
    const xamlGeomDevice_t device{.area = cmnRectF_t{0, 0, 14, 14}};
    const xamlGeomData_t shape = outline({{-4e9f, 1}, {4e9f, 1}, {4e9f, 4e9f}}, kOpen, style, device);
    // The full line would hold about two billion dashes. Those before the area are skipped, but
    // the pattern must stay in step: the start at -4e9 is a multiple of the period 4, so a dash
    // begins exactly at 0.
    EXPECT_LT(shape.view().figures.size(), 30u);
    EXPECT_EQ(pixels(shape, 14, 1).sketch(), "##..##..##..##|");

    EXPECT_LT(outline({{-1e30f, 1}, {1e30f, 1}}, kOpen, style, device).view().figures.size(), 30u);
    // Without an area nothing can be skipped, and the number of dashes has to end in an exception.
    EXPECT_THROW(outline({{0, 1}, {4e9f, 1}}, kOpen, style), cmnException);
}
