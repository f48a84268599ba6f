/*
 * Draws small XAML pages and checks the pixels of filled, stroked and dashed paths, then the masks
 * that a geometry makes for a single row. Either two ways of drawing the same thing are compared,
 * or ink is looked for where the shape must leave it. drawThinStrokes changes the config of a page
 * for whatever that page draws later, so the order of calls within a test matters. The last two
 * tests work on a xamlStDraw that is built from the page's own parts.
 */
#include <gtest/gtest.h>

#include <random>

#include "support/page/testPage.h"
#include "xaml/path/xamlPath.h"
#include "xaml/xamlFactory.h"
#include "xaml/xamlStDraw.h"

namespace {

constexpr uint32_t kBlack = 0x000000, kRed = 0xFF0000, kWhite = testPicture::kWhite;

// Gives count + 1 points between -5 and 69. The second one carries the command and the rest repeat
// it, so count has to be a multiple of the points that a segment takes: 6 suits L, Q and C alike.
std::string randomData(std::mt19937& random, char command, int count) {
    std::string data;
    for (int i = 0; i <= count; ++i) {
        const int x = int(random() % 7400) - 500, y = int(random() % 7400) - 500;
        data += cmnFormat("%c%.2f,%.2f", i == 0 ? 'M' : i == 1 ? command : ' ', x / 100.0, y / 100.0);
    }
    return data;
}

// Most of them make an ellipse of a round pen.
const cmnMatrix_t kMatrices[] = {{1, 0, 0, 1, 0, 0},  {10, 0, 0, 1, 0, 0}, {1, 0, 0, 10, 0, 0},
                                 {-8, 0, 0, 1, 0, 0}, {7, 7, -1, 1, 0, 0}, {8.7f, 5, -0.5f, 0.87f, 0, 0},
                                 {1, 0, 6, 1, 0, 0},  {1, 1, -1, 1, 0, 0}, {0.94f, 0.34f, -0.34f, 0.94f, 0, 0}};

// A path whose data has its place on the page, whatever the matrix does to the pen.
std::string underMatrix(const cmnMatrix_t& m, const std::string& attributes, const std::string& figures) {
    // The geometry's transform undoes the render transform for the points, while the pen is shaped
    // by the latter alone. The matrix has to be invertible, and its offsets are not written out,
    // so they must be 0.
    const cmnMatrix_t back = m.invert();
    return cmnFormat(R"(<Path RenderTransform="%f,%f,%f,%f,0,0" Stroke="#80000000" %s><Path.Data>
                        <PathGeometry Transform="%f,%f,%f,%f,0,0" Figures="%s"/></Path.Data></Path>)",
                     m.m11, m.m12, m.m21, m.m22, attributes, back.m11, back.m12, back.m21, back.m22, figures);
}

bool hasInkNear(const testPicture& picture, float x, float y) {
    for (int i = 0; i < 25; ++i) {
        if (picture.at(int(x) + i % 5 - 2, int(y) + i / 5 - 2) != kWhite) {
            return true;
        }
    }
    return false;
}

// A pen up to widest becomes a line of whole pixels; a thicker one keeps its outline.
void drawThinStrokes(testPage& page, float widest) {
    page.config.settings().flattenThinStrokes = true;
    page.config.thinStrokeMaxSet(widest);
}

}  // namespace

TEST(PathDraw, FillRulesAndRounding) {
    testPage page;
    const char* squares = R"(<Path Fill="#000000" Data="F%d M0,0 H10 V10 H0 Z M5,5 H15 V15 H5 Z"/>)";
    // Two squares of 100 overlap in 25: even-odd leaves the overlap out, 200 - 50 = 150, and
    // nonzero counts it once, 200 - 25 = 175.
    EXPECT_EQ(page.draw(cmnFormat(squares, 0)).inked(), 150u);
    EXPECT_EQ(page.draw(cmnFormat(squares, 1)).inked(), 175u);

    // A rectangle takes a short cut, which has to give the pixels that scanning would.
    const testPicture rectangle = page.draw(R"(<Path Fill="#000000" Data="M33.5,1.4 H40.4 V7.5 H33.5 Z"/>)");
    // Edges go to the nearest whole pixel: 33.5 to 34 and 40.4 to 40 make 6 columns, 1.4 to 1 and
    // 7.5 to 8 make 7 rows. The next path has the same outline with a needless point at 36.
    EXPECT_EQ(rectangle.inked(), 6u * 7);
    EXPECT_EQ(page.draw(R"(<Path Fill="#000000" Data="M33.5,1.4 H36 H40.4 V7.5 H33.5 Z"/>)"), rectangle);
}

TEST(PathDraw, RunsAndMasksPaintAlike) {
    // A brush under an opacity mask goes through a coverage mask, a plain colour straight from the runs.
    const char* content = R"(<Path Fill="#FF8000" Data="M0,0 H64 V30 H0 Z"/>
        <Canvas Clip="M3,32 A29,29 0 1 1 61,32 A29,29 0 1 1 3,32">
          <Path Fill="%s" Data="M35,-5 L70,60 1,20 60,15 10,63 Z"/></Canvas>)";
    testPage page;
    for (const char* color : {"#FF0000FF", "#800000FF"}) {
        const testPicture clipped = page.draw(cmnFormat(content, color));
        const testPicture shapeAsClip = page.draw(cmnFormat(R"(<Path Fill="#FF8000" Data="M0,0 H64 V30 H0 Z"/>
            <Canvas Clip="M3,32 A29,29 0 1 1 61,32 A29,29 0 1 1 3,32">
              <Path Fill="%s" Data="M0,0 H64 V64 H0 Z" Clip="M35,-5 L70,60 1,20 60,15 10,63 Z"/></Canvas>)",
                                                            color));
        // The orange band alone is 64 * 30 pixels; the 200 more show that the second shape was
        // painted too, so two pictures that both lack it cannot pass as equal.
        EXPECT_GT(clipped.inked(), 64u * 30 + 200);
        EXPECT_EQ(clipped, shapeAsClip) << color;
    }
}

TEST(PathDraw, PixelsDoNotDependOnTheBandHeight) {
    std::mt19937 random(1);
    const char* paints[] = {
        R"(Fill="#FF0000")",
        R"(Fill="#8000FF00" Stroke="#0000FF" StrokeThickness="2.5" Clip="M32,0 L64,32 32,64 0,32")",
        R"(Stroke="#000000" StrokeThickness="0.3")",
        R"(Stroke="#00FFFF" StrokeThickness="0.9" RenderTransform="0.8,0.3,-0.3,0.8,12,0")",
        R"(Stroke="#FF00FF" StrokeThickness="2" StrokeDashArray="2 1.5" StrokeDashCap="Round" Opacity="0.5")",
    };
    std::string content;
    // With 5 paints and 3 commands, the first 15 paths already hold every pair.
    for (int i = 0; i < 20; ++i) {
        content += cmnFormat(R"(<Path %s Data="%s"/>)", paints[i % 5], randomData(random, "LCQ"[i % 3], 6));
    }
    for (const bool thin : {false, true}) {
        testPage page;
        if (thin) {
            drawThinStrokes(page, 1);
        }
        const testPicture whole = page.draw(content, {.dpi = 300});
        // Whatever a band worked out from its own rows alone, such as where a dash begins, would
        // show up as a difference here.
        for (const uint32_t height : {1u, 7u, 64u}) {
            EXPECT_EQ(page.draw(content, {.bandHeight = height, .dpi = 300}).differences(whole), 0u) << thin << height;
        }
    }
}

TEST(PathDraw, RectangleStrokesMatchTheGeneralOutline) {
    testPage page;
    // A miter limit below 2 keeps the stroke from being drawn side by side.
    const char* path = R"(<Path %s Stroke="#000000" StrokeThickness="4" StrokeMiterLimit="%s" Data="%s"/>)";
    // A right angle needs a miter of 1.41, so neither 10 nor 1.9 cuts the corners. Besides a
    // closed rectangle there is one that lacks a side, one that returns to its start without being
    // closed, and one only 2 wide, whose inside disappears under a pen of 4.
    for (const char* data :
         {"M10,10 H40 V30 H10 Z", "M10,10 V30 H40 V10", "M40,30 H10 V10 H40 V30", "M10,10 H12 V30 H10 V10 Z"}) {
        for (const char* more : {"", R"(Fill="#FF0000" RenderTransform="0,1,-1,0,50,3" Clip="M0,0 H35 V99 H0 Z")"}) {
            EXPECT_EQ(page.draw(cmnFormat(path, more, "10", data)), page.draw(cmnFormat(path, more, "1.9", data)))
                << data << more;
        }
    }
    const testPicture closingEdge = page.draw(R"(<Path Stroke="#000000" StrokeThickness="4"><Path.Data><PathGeometry>
        <PathFigure StartPoint="10,10" IsClosed="true"><PolyLineSegment Points="40,10 40,30 10,30" IsStroked="false"/>
        </PathFigure></PathGeometry></Path.Data></Path>)");
    // Only the edge that closes the figure is stroked, from 10,30 up to 10,10.
    EXPECT_EQ(closingEdge.inked(), 4u * 20);
}

TEST(PathDraw, FillAndStrokeAreBlendedAsOne) {
    testPage page;
    const testPicture picture = page.draw(R"(<Path Fill="#FF0000" Stroke="#000000" StrokeThickness="4" Opacity="0.5"
                                                   RenderTransform="2,0,0,2,0,0" Data="M4,4 H28 V28 Z"/>)");
    // The scale makes the pen 8 pixels wide, so the top edge covers rows 4 to 11. Blended one
    // after the other, fill and stroke would give 0x804040 where they overlap at 40,10, unlike the
    // outer half at 40,5.
    EXPECT_LE(testColorDistance(picture.at(45, 20), 0xFF8080), 1);
    EXPECT_LE(testColorDistance(picture.at(40, 10), 0x808080), 1);
    EXPECT_EQ(picture.at(40, 10), picture.at(40, 5));
}

TEST(PathDraw, AGeometrysOwnTransformDoesNotScaleThePen) {
    testPage page;
    const testPicture picture = page.draw(R"(<Path Fill="#FF0000" Stroke="#000000" StrokeThickness="2"><Path.Data>
        <PathGeometry Transform="10,0,0,10,0,0" Figures="M1,3 A2,2 0 0 1 5,3 Z"/></Path.Data></Path>)");
    // The arc's top is at 30 - 20 = 10, so a pen of 2 takes rows 9 and 10. Scaled with the
    // geometry it would be 20 wide and cover all four.
    const uint32_t column[] = {picture.at(30, 8), picture.at(30, 9), picture.at(30, 10), picture.at(30, 11)};
    EXPECT_EQ(std::vector(column, column + 4), (std::vector{kWhite, kBlack, kBlack, kRed}));
}

TEST(PathDraw, ThinStrokesBecomeLinesOfWholePixels) {
    const char* line = R"(<Path Stroke="#000000" StrokeThickness="%s" Data="M10,10.1 H19" %s/>)";
    testPage page;
    EXPECT_EQ(page.draw(cmnFormat(line, "0.1", "")).inked(), 0u);
    drawThinStrokes(page, 3);
    // A thin line includes the pixels of both its ends, 10 to 19, and is one longer than its
    // outline. So a width of 3 gives 10 * 3 = 30, but 4 is over the limit and gives 9 * 4 = 36.
    EXPECT_EQ(page.draw(cmnFormat(line, "0.1", "")).inked(), 10u);
    EXPECT_EQ(page.draw(cmnFormat(line, "0.1", R"(Fill="#FF0000")")).inked(), 10u);
    EXPECT_EQ(page.draw(cmnFormat(line, "3", "")).inked(), 30u);
    EXPECT_EQ(page.draw(cmnFormat(line, "4", "")).inked(), 36u);
    EXPECT_EQ(page.draw(cmnFormat(line, "0", "")).inked(), 0u);

    // Dashes stay outlines, but none is too thin or too short to be seen, and none of their gaps closes.
    for (const char* y : {"10.1", "10.5", "10.9"}) {
        const auto inked = [&](const char* way, const char* dashes) {
            const char* dashed =
                R"(<Path Stroke="#000000" StrokeThickness="0.1" Data="M8,%s %s" StrokeDashArray="%s"/>)";
            return page.draw(cmnFormat(dashed, y, way, dashes)).inked();
        };
        // Dashes are counted in thicknesses, here 0.1. "60 40" is a dash of 6 in every 10, three
        // times over a length of 30; "2 58" is a dash of 0.2 in every 6, and each of the five
        // still gets a pixel.
        EXPECT_EQ(inked("H38", "60 40"), 18u) << y;
        EXPECT_EQ(inked("H38", "2 58"), 5u) << y;
        // Thirty dashes of 0.5 cannot all show in 30 columns and keep their gaps, so half of the
        // columns stay white.
        EXPECT_EQ(inked("H38", "5 5"), 15u) << y;
        EXPECT_NEAR(double(inked("H38", "1 10")), 14, 1) << y;
        EXPECT_GE(inked("l21,21", "2 58"), 5u) << y;
        // The quote within the value ends StrokeDashArray early, and the template's own quote then
        // closes StrokeDashCap.
        EXPECT_GE(inked("H38", R"(0 58" StrokeDashCap="Round)"), 5u) << y;
    }
    // Lines on whole pixels, whose edges lie in the middle of a row but for rounding errors; and lines in the middle.
    for (int row = 20; row < 220; ++row) {
        // A dash of 1e4 * 0.1 = 1000 outlasts the line, which is thus dashed but has no gap. Its
        // 24 units are 90 pixels at 360 dpi; a second row of ink would double that.
        const std::string line =
            cmnFormat(R"(<Path Stroke="#000000" StrokeThickness="0.1" Data="M15,%.4f H39" StrokeDashArray="1e4 1"/>)",
                      row * 96 / 360.0);
        EXPECT_EQ(page.draw(line, {.dpi = 360}).inked(), 24u * 360 / 96) << row;
        // A line in the middle goes to the row below. Four decimals can fall just short: 21.5 is
        // written as 5.7333, which gives 21.4999, and still has to land in row 22.
        const std::string between =
            cmnFormat(R"(<Path Stroke="#000000" StrokeThickness="0.1" Data="M15,%.4f H39"/>)", (row + 0.5) * 96 / 360);
        EXPECT_EQ(page.draw(between, {.dpi = 360}).at(99, row + 1), kBlack) << row;
    }
}

TEST(PathDraw, NoSideOfAShapeVanishesWhereItsPenIsUneven) {
    testPage page;
    drawThinStrokes(page, 1);
    for (const cmnMatrix_t& m : kMatrices) {
        for (const char* data : {"M12,12 H52 V52 H12 Z", "M12,32 A20,20 0 0 1 52,32 A20,20 0 0 1 12,32 Z",
                                 "M12,32 L32,12 52,32 32,52 Z"}) {
            for (const char* more : {"", R"(StrokeLineJoin="Round" StrokeDashArray="1e4 1")"}) {
                const std::string path = underMatrix(m, cmnFormat(R"(StrokeThickness="0.3" %s)", more), data);
                const testPicture picture = page.draw(path);
                // The shapes run from 12 to 52 around 32. Staying 2 inside keeps opposite sides
                // apart on each row and column, so each half has to show ink of its own.
                for (int i = 14; i < 50; ++i) {
                    int left = 0, right = 0, above = 0, below = 0;
                    for (int j = 0; j < 64; ++j) {
                        (j < 32 ? left : right) += picture.at(j, i) != kWhite;
                        (j < 32 ? above : below) += picture.at(i, j) != kWhite;
                    }
                    ASSERT_TRUE(left && right && above && below) << path << i << picture;
                }
            }
        }
    }
}

TEST(PathDraw, NoPointFallsBetweenTheDots) {
    testPage page;
    drawThinStrokes(page, 1);
    std::string figures = "M2,2 h9";  // also beside a line
    // Steps of 16.25 give the points the fractions 0, .25, .5 and .75 in both directions, so the
    // dots are tried at various places within a pixel.
    for (int i = 0; i < 16; ++i) {
        figures += cmnFormat(" M%.2f,%.2f h0", 8 + i % 4 * 16.25, 8 + i / 4 * 16.25);
    }
    for (const cmnMatrix_t& m : kMatrices) {
        for (const char* thickness : {"0.1", "1", "1.2", "1.5"}) {
            for (const char* more : {"", R"(StrokeDashArray="0 4")"}) {
                const char* pen = R"(StrokeStartLineCap="Round" StrokeEndLineCap="Round" StrokeThickness="%s" %s)";
                const std::string path = underMatrix(m, cmnFormat(pen, thickness, more), figures);
                const testPicture picture = page.draw(path);
                for (int i = 0; i < 16; ++i) {
                    ASSERT_TRUE(hasInkNear(picture, 8 + i % 4 * 16.25f, 8 + i / 4 * 16.25f)) << path << i << picture;
                }
            }
        }
    }
    // With flat caps a line of no length has nothing to draw, and thin strokes must not add a
    // pixel for it.
    EXPECT_EQ(page.draw(R"(<Path Stroke="#000000" Data="M9,9 h0"/>)").inked(), 0u);
}

TEST(PathDraw, FineDashesNeitherVanishNorRunTogether) {
    testPage page;
    drawThinStrokes(page, 1);
    for (const float rise : {0.0f, 0.3f, 1.0f}) {
        // Along the line that is 4 * 1.05 = 4.2; step is its share in x, 2.97 for a rise of 1.
        const float step = 4.2f / std::hypot(1.0f, rise);  // the dots stand four thicknesses apart
        const testPicture dotted = page.draw(cmnFormat(
            R"(<Path Stroke="#000000" StrokeThickness="1.05" StrokeDashArray="0 4" StrokeDashCap="Round" Data="M3,3.5 l55,%f"/>)",
            55 * rise));
        for (int i = 1; i < 12; ++i) {
            EXPECT_TRUE(hasInkNear(dotted, 3 + float(i) * step, 3.5f + float(i) * step * rise)) << i << dotted;
        }
    }
    // Upright lines that are stretched sideways: half of each is ink.
    for (const char* thickness : {"0.0125", "0.04", "0.1"}) {
        // The matrix multiplies x by 10, so hundredths move the line by tenths of a pixel. Lengths
        // along it are not stretched: a dash of 2 * 0.0125 = 0.025 is far shorter than a pixel,
        // yet about half of the 40 rows must be inked.
        for (int x = 0; x < 10; ++x) {
            const testPicture line = page.draw(cmnFormat(
                R"(<Path RenderTransform="10,0,0,1,0,0" Stroke="#000000" StrokeThickness="%s" StrokeDashArray="2 2" Data="M%f,10 v40"/>)",
                thickness, 3 + x / 100.0));
            EXPECT_NEAR(double(line.inked()), 20, 8) << thickness << line;
        }
    }
    // A slanting line's dashes are cut off aslant there: what counts is how far apart the cuts lie.
    for (int x = 0; x < 10; ++x) {
        const testPicture line = page.draw(cmnFormat(
            R"(<Path RenderTransform="1,0,0,12,0,0" Stroke="#000000" StrokeThickness="0.25" StrokeDashArray="1 1" Data="M%f,1 l28,3.4"/>)",
            10 + x / 10.0));
        // On the page a dash measures 0.44 along the line, but its cuts stand nearly upright and
        // only 0.25 apart. About half of the 28 columns hold ink, each some 3 pixels high.
        EXPECT_NEAR(double(line.inked()), 47, 8) << x << line;
    }
}

TEST(PathDraw, AThinFrameKeepsItsFourSides) {
    testPage page;
    drawThinStrokes(page, 1);
    for (const char* corner : {"10,10", "10.5,10.5"}) {
        const testPicture frame = page.draw(
            cmnFormat(R"(<Path Stroke="#000000" StrokeLineJoin="Round" Data="M%s h20 v20 h-20 Z"/>)", corner));
        // A ring 21 pixels wide and high has 4 * 20 of them, with no corner missing or thickened.
        EXPECT_EQ(frame.inked(), 4u * 20) << corner;
    }
}

TEST(PathDraw, ExtremeNumbersEndInAPage) {
    const char* numbers[] = {"0", "1e-30", "-1e9", "3e38", "-1e39", "32"};
    const char* shapes[] = {"M%s,5 l%s,9 %s,-3e38 z", "M5,5 C%s,0 %s,%s 60,60", "M5,5 A%s,9 30 1 1 %s,%s",
                            "M%s,%s h9 v%s h-9 z"};
    std::mt19937 random(2);
    const auto number = [&] { return numbers[random() % std::size(numbers)]; };
    const auto size = [&] {
        const char* text = number();
        // Steps over the minus sign, for radii and thicknesses: "-1e9" becomes "1e9".
        return text + (*text == '-');
    };
    for (int round = 0; round < 300; ++round) {
        testPage page;
        if (round % 3 == 0) {
            drawThinStrokes(page, 1e30f);
        }
        const std::string data = cmnFormat(shapes[round % 4], size(), number(), number());
        // In every fifth round the path is its own clip. Every eleventh takes its scale from the
        // numbers, where 0 makes a matrix without an inverse.
        const std::string content = cmnFormat(
            R"(<Path Data="%s" Clip="%s" Fill="#FF0000" Stroke="#000000" StrokeThickness="%s" StrokeDashArray="%s"
                     StrokeLineJoin="%s" StrokeDashCap="Round" RenderTransform="%s,0.5,0,1,0,0"/>)",
            data, round % 5 ? "M0,0 H64 V64 H0" : data, size(),
            round % 7 < 3 ? cmnFormat("%s %s", size(), number()) : "", round % 2 ? "Round" : "Miter",
            round % 11 ? "1" : number());
        // Any picture will do, as long as drawing ends without an exception.
        EXPECT_NO_THROW(page.draw(content, {.bandHeight = 16})) << content;
    }
}

TEST(PathDraw, ATileFarFromThePageKeepsItsCurvesAndDashes) {
    const char* content = R"(<Path Data="M0,0 H64 V64 H0 Z"><Path.Fill>
        <VisualBrush TileMode="Tile" ViewboxUnits="Absolute" ViewportUnits="Absolute" Viewbox="0,0,32,32" Viewport="%d,0,32,32">
          <VisualBrush.Visual><Path Fill="#FF0000" Stroke="#000000" StrokeThickness="2" StrokeDashArray="1 1"
                                    Data="M3,28 C3,-5 29,-5 29,28 Z"/></VisualBrush.Visual>
        </VisualBrush></Path.Fill></Path>)";
    testPage page;
    const testPicture near = page.draw(cmnFormat(content, 0));
    EXPECT_GT(near.count(kRed), 1500u);
    // 3200 is 100 tiles of 32, so the lattice is the same and only rounding may tell the pictures
    // apart.
    EXPECT_LT(page.draw(cmnFormat(content, 3200)).differences(near), 20u);
}

TEST(xamlGeometry, AClipMaskHoldsTheRunsFromItsFirstColumnOn) {
    testPage page;
    page.draw(R"(<Path Fill="#000000" Data="M0,0 H8 V8 Z"/>)");
    const xamlDevice_t device{page.colorMgr(), page.config, page.progress};
    xamlStDraw state(device);
    xamlGeometry square(cmnRectF_t{1, 0, 6, 5});
    const cmnRect_t row{0, 2, 8, 3};
    // The square covers columns 1 to 5, and starting at 3 leaves 3, 4 and 5. The row's 8 pixels
    // fill one byte, with the leftmost in the top bit.
    const auto clip = square.makeClip(row, state, 3);
    ASSERT_TRUE(clip);
    gphBitmapFeral bits(state.formats().mask, row);
    bits.clear(false);
    bits.ropBlit(*clip, row, gphRop::Copy);
    EXPECT_EQ(bits.plane(0).data[0], 0b0001'1100);
    // Row 6 lies below the square, which ends at 5: no mask comes back, rather than an empty one.
    EXPECT_FALSE(square.makeClip({0, 6, 8, 7}, state));
}

TEST(xamlGeometry, RasterizesABandIntoAMask) {
    testPage page;
    page.draw(R"(<Path Fill="#000000" Data="M0,0 H8 V8 Z"/>)");
    const xamlDevice_t device{page.colorMgr(), page.config, page.progress};
    xamlStDraw state(device);
    const cmnRect_t row{0, 2, 8, 3};
    gphBitmapFeral mask(state.formats().mask, row);
    // Only row 2 is asked for. A rectangle wider than the row is cut to it, one that starts at row
    // 3 leaves it empty, and two side by side share the byte.
    const std::pair<std::vector<cmnRectF_t>, int> cases[] = {
        {{{1, 0, 6, 5}}, 0b0111'1100},
        {{{-1, 0, 9, 5}}, 0b1111'1111},
        {{{0, 3, 8, 5}}, 0},
        {{{0, 0, 2, 5}, {5, 2, 7, 3}}, 0b1100'0110},
    };
    for (const auto& [rects, expected] : cases) {
        // The cases share the scanner in state, so nothing from an earlier one may linger there.
        xamlFactory::newGeometryRects(rects, xamlFillRule::EvenOdd)->rasterize(row, state.scanner, mask);
        EXPECT_EQ(mask.plane(0).withPixels(mask.format().planes[0]).data[0], expected);
    }
}
