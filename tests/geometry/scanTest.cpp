/*
 * Checks which pixels the scanner and the thin line renderers mark. Random polygons are compared
 * with a slow winding count, and drawing in bands is compared with drawing in one go. Fixed cases
 * spell out the expected runs or pixels, and extreme coordinates must end in a full, empty or
 * refused result. Masks collect the output, so a comparison covers the bits of the whole window.
 */
#include <gmock/gmock.h>

#include "common/cmnException.h"
#include "geometry/xamlPathGen.h"
#include "geometry/xamlThinStroke.h"
#include "testShapes.h"

using testing::ElementsAre;

TEST(Scanner, RandomPolygonsMatchTheWindingNumber) {
    std::mt19937 random(1);
    // One scanner serves all the polygons and both rules, so anything left over from an earlier
    // scan would show up as a wrong pixel.
    xamlScanner scanner;
    // The larger ones take the other two ways of sorting a row, and more than one batch of rows.
    for (const auto& [corners, width] : {std::pair(3, 50), {4, 50}, {7, 50}, {30, 50}, {120, 700}, {1500, 50}}) {
        for (const xamlFillRule rule : {xamlFillRule::EvenOdd, xamlFillRule::NonZero}) {
            testPoints points = testRandomPoints(random, size_t(corners), -10, 60);
            for (cmnPoint_t& point : points) {
                // The corners reach beyond the 50 rows and, once stretched, beyond the columns
                // too, so clipping is tried on all sides.
                point.x *= float(width) / 50;
            }
            const xamlGeomData_t shape(points, kOpen);
            testMask rounded{width, 50}, truncated{width, 50};
            rounded.add(scanner.scanSpans(shape.view(), rule, rounded.rect()));
            scanner.scanFill(shape.view(), rule, truncated.rect(), truncated.rows());

            const auto inside = [&](double x, double y) {
                const int winding = testWinding(shape.view(), x, y);
                // The winding number can be negative, and -1 % 2 is -1 in C++, hence the
                // comparison with zero instead of one.
                return rule == xamlFillRule::EvenOdd ? winding % 2 != 0 : winding != 0;
            };
            for (int y = 0; y < 50; ++y) {
                // Wide masks are sampled: at width 700 the step is 14, which still checks 50
                // columns in each row.
                for (int x = 0; x < width; x += width / 50) {
                    const double sampledY = y + kCmnSamplingPoint;
                    ASSERT_EQ(rounded.at(x, y), inside(x + kCmnSamplingPoint, sampledY))
                        << corners << ": " << x << "," << y;
                    // Cutting both ends of a span down to whole pixels is the same as asking at
                    // the pixel's right edge. A span from 2.7 to 5.3 covers pixels 2 to 4: 3 and 5
                    // lie inside, 6 does not.
                    ASSERT_EQ(truncated.at(x, y), inside(x + 1, sampledY)) << corners << ": " << x << "," << y;
                }
            }
        }
    }
}

TEST(Scanner, BandsAndTheRowIndexChangeNoPixel) {
    std::mt19937 random(2);
    xamlPathGen shape;
    for (int figure = 0; figure < 300; ++figure) {
        const cmnPoint_t centre = testRandomPoints(random, 1, 0, 200)[0];
        // The index has to be taken before the points are pushed, since adoptPolyline turns
        // everything from there on into the new figure.
        const size_t first = shape.points.size();
        for (cmnPoint_t point : testRandomPoints(random, figure % 50 ? 5 : 150, -9, 9)) {
            shape.points.push_back(point + cmnPoint_t{centre.x, float(figure) * 0.7f});
        }
        // Every seventh figure has no filled flag, so bands and index must agree about those as
        // well.
        shape.adoptPolyline(first, 0, figure % 7 ? kOpen : 0);
    }
    xamlScanner scanner;
    testMask whole{200, 200};
    whole.add(scanner.scanSpans(shape.view(), xamlFillRule::EvenOdd, whole.rect()));

    const xamlRowIndex index(shape.view());
    for (const int height : {1, 7, 64}) {
        testMask banded{200, 200};
        for (int top = 0; top < 200; top += height) {
            for (const int left : {0, 100}) {
                // Each band starts 5 columns early and passes that 5 as the part to leave blank.
                // The two halves therefore meet at column 100 without drawing it twice, though
                // their runs are counted from -5 and 95.
                const cmnRect_t band{left - 5, top, left + 100, std::min(top + height, 200)};
                banded.add(scanner.scanSpans(shape.view(), xamlFillRule::EvenOdd, band, 5, &index));
            }
        }
        EXPECT_EQ(banded.bits, whole.bits) << height;
    }
}

TEST(Scanner, RunsHaveTheRunLengthMaskForm) {
    const cmnRectF_t boxes[] = {{12, 1, 17.6f, 2}, {18.4f, 1, 21, 2}, {23, 1, 25, 2}, {26, 2, 99, 3}};
    xamlScanner scanner;
    const xamlRuns_t runs = scanner.scanSpans(xamlGeomData_t(boxes).view(), xamlFillRule::NonZero, {10, 0, 30, 4}, 5);
    // Transitions count from the window's left edge at 10, and each row closes with its width, 20.
    // In row 1, 17.6 and 18.4 both round to 18, so two boxes merge into 2 to 11, and the blank
    // margin cuts that to 5 to 11. Rows 0 and 3 hold only the closing 20. The ink box is in page
    // coordinates.
    EXPECT_THAT(std::vector(runs.rowEnds.begin(), runs.rowEnds.end()), ElementsAre(1, 6, 8, 9));
    EXPECT_THAT(std::vector(runs.transitions.begin(), runs.transitions.end()),
                ElementsAre(20, 5, 11, 13, 15, 20, 16, 20, 20));
    EXPECT_EQ(runs.ink, (cmnRect_t{15, 1, 30, 3}));
}

TEST(Scanner, SurvivesExtremeInput) {
    xamlScanner scanner;
    const cmnRect_t window{0, 0, 8, 8};
    const auto ink = [&](const testPoints& points, xamlFillRule rule = xamlFillRule::NonZero) {
        return scanner.scanSpans(xamlGeomData_t(points, kClosed).view(), rule, window).ink;
    };
    // The corners are finite, but the distance between two of them overflows a float. The triangle
    // still covers the whole window.
    const testPoints huge = {{-FLT_MAX, -FLT_MAX}, {FLT_MAX, -FLT_MAX}, {0, FLT_MAX}};
    EXPECT_EQ(ink(huge), window);
    EXPECT_TRUE(ink(huge, xamlFillRule(0)).isEmpty());
    EXPECT_TRUE(ink({{0, 0}, {8, 0}, {8, INFINITY}}).isEmpty());
    // One bad corner empties the result even though the other three would enclose an area.
    EXPECT_TRUE(ink({{0, 0}, {8, 0}, {8, 8}, {NAN, 8}}).isEmpty());
    EXPECT_THROW(scanner.scanSpans(xamlGeomData_t(huge, kClosed).view(), xamlFillRule::NonZero, {0, 0, 65536, 1}),
                 cmnException);
}

namespace {

// Draws in bands of the given height, each cut to the line's reach if there are several; a pen of width 0 stands for
// the hairline renderer.
testMask thinLine(const testPoints& points, xamlThinPen_t pen, int width, int height, int bandHeight = 1000) {
    testMask mask{width, height};
    const xamlGeomData_t line(points, kOpen);
    for (int top = 0; top < height; top += bandHeight) {
        cmnRect_t band{0, top, width, std::min(top + bandHeight, height)};
        // Only a drawing in several bands is cut to the reach. Comparing it with a single band
        // then also shows a reach that is too small, because pixels would go missing.
        if (bandHeight < height) {
            band = xamlThinStrokeReach(line.view(), pen, band);
        }
        pen.width ? xamlStrokeThin(line.view(), pen, band, mask.rows())
                  : xamlStrokeHairline(line.view(), pen, band, mask.rows());
    }
    return mask;
}

}  // namespace

TEST(ThinStroke, DrawsTheExpectedPixels) {
    // The line is flatter than 45 degrees, so each of the 11 columns gets one pixel: 2, 4, 3 and 2
    // in the four rows. The steep line after it gets one pixel per row instead.
    EXPECT_EQ(thinLine({{0.4f, 0.4f}, {10.4f, 3.4f}}, {0}, 11, 4).sketch(),
              "##.........|..####.....|......###..|.........##|");
    EXPECT_EQ(thinLine({{0, 4}, {1, 0}}, {0}, 2, 5).sketch(), ".#|.#|.#|#.|#.|");
    // An open figure gets no closing edge.
    EXPECT_EQ(thinLine({{0, 0}, {2, 2}, {0, 2}}, {0}, 3, 3).sketch(), "#..|.#.|###|");
    // A line without length is drawn as wide as it is high where it has caps.
    EXPECT_EQ(thinLine({{1, 1}, {1, 1}}, {3}, 3, 2).sketch(), "...|...|");
    EXPECT_EQ(thinLine({{1, 1}, {1, 1}}, {.width = 0, .hasCaps = true}, 3, 2).sketch(), "...|.#.|");
    // With 600 against 300, a column is half as wide as a row is high, and the width counts in
    // rows. A width of 1 therefore makes a dot two columns wide, and a width of 2 makes a vertical
    // line four columns wide.
    EXPECT_EQ(thinLine({{2, 1}, {2, 1}}, {1, 600, 300, true}, 4, 3).sketch(), "....|.##.|....|");
    EXPECT_EQ(thinLine({{1, 2}, {3, 2}}, {2, 600, 300}, 5, 4).sketch(), ".....|.###.|.###.|.....|");
    EXPECT_EQ(thinLine({{3, 0}, {3, 1}}, {2, 600, 300}, 6, 2).sketch(), ".####.|.####.|");
}

TEST(ThinStroke, FollowsItsLineInEveryDirectionAndBand) {
    std::mt19937 random(3);
    for (int round = 0; round < 120; ++round) {
        // Some lines start and end very far outside the window.
        testPoints ends = testRandomPoints(random, 2, -5, 45);
        if (round % 4 == 0) {
            // Both ends move outward along the same line by ten thousand times its length, so the
            // window still sees the same line.
            ends = {ends[0] + (ends[0] - ends[1]) * 1e4f, ends[1] + (ends[1] - ends[0]) * 1e4f};
        }
        const xamlThinPen_t pen{uint32_t(round % 3)};
        const testMask mask = thinLine(ends, pen, 40, 40);
        ASSERT_EQ(thinLine(ends, pen, 40, 40, 3).bits, mask.bits);
        // Adding one keeps this pen off the hairline renderer, and the columns are four times as
        // wide or a quarter as wide as the rows are high.
        const xamlThinPen_t uneven{pen.width + 1, round % 2 ? 300u : 4800u, 1200};
        ASSERT_EQ(thinLine(ends, uneven, 40, 40, 3).bits, thinLine(ends, uneven, 40, 40).bits);
        ASSERT_EQ(thinLine({ends[1], ends[0]}, pen, 40, 40).bits, mask.bits);
        for (int y = 0; y < 40; ++y) {
            for (int x = 0; x < 40; ++x) {
                const double distance = testDistanceToPolyline({float(x), float(y)}, ends);
                // A marked pixel must lie near the line, within 3.5 for a width of 2. The reverse,
                // that a pixel on the line is marked, is asked only from width 2 on.
                ASSERT_TRUE(!mask.at(x, y) || distance < 2 + pen.width * 0.75) << round << " " << mask.sketch();
                ASSERT_TRUE(mask.at(x, y) || pen.width < 2 || distance > 0.1) << round << " " << mask.sketch();
            }
        }
    }
}
