/*
 * Draws glyphs whose contours are the centre lines of pen strokes, and checks the ink, paths,
 * advances and errors that result. strokeFont makes such a font from ordinary TrueType glyphs, and
 * a testEngine renders it, with its request changed between calls to vary weight, size and
 * hinting. The width of the pen is a fraction of the em, strokeWeight / 65,536, and the sizes used
 * here turn it into whole pixels. In the expected pictures '#' is ink and '/' ends a row.
 */
#include <cmath>

#include "common/cmnByteView.h"
#include "support/fontdata/testProgram.h"
#include "support/fontdata/testStrokeFonts.h"
#include "testEngine.h"

namespace {

using enum tvlOutputType;

const testContour kLine = {{96, 96}, {480, 96}};
// A curve with its control point at (100, 900), then a straight line down.
// InkCoversTheCentreLineAtPenWidth repeats this shape as formulas, so the two must change
// together.
const testContour kHook = {{100, 100}, {100, 900, false}, {900, 900}, {900, 500}};

// The word at byte 52 of the head table is what has the contours read as strokes and not as the
// edges of filled areas.
testSfnt strokeFont(const std::vector<testData>& glyphs) { return testTrueType(glyphs).setWord("head", 52, 0x9655); }

TEST(tvlTtStrokes, SmallPensStampTheCentreLine) {
    testEngine engine(strokeFont({testSimpleGlyph({kLine})}).build(), 16);
    const auto inkOf = [&](int pen) {
        // At 32 pixels to the em this is 2048 * 32 / 65,536 = 1 pixel for each unit of pen.
        engine.request.strokeWeight = 2048 * pen;
        engine.setSize(32);
        std::string rows;
        std::istringstream picture(engine.picture(0));
        for (std::string row; std::getline(picture, row, '/');) {
            const auto count = std::ranges::count(row, '#');
            // Rows without ink are left out, so the result does not depend on the margins of the
            // picture.
            rows += count ? std::to_string(count) + " " : "";
        }
        return rows;
    };
    // The line is 384 units long, 12 pixels at this size, and the pen adds its own width: 12 + 1 =
    // 13. The pen of 4 has its corners cut, which shortens the outer rows from 16 to 14.
    EXPECT_EQ(inkOf(1), "13 ");
    EXPECT_EQ(inkOf(2), "14 14 ");
    EXPECT_EQ(inkOf(3), "15 15 15 ");
    EXPECT_EQ(inkOf(4), "14 16 16 14 ");
}

TEST(tvlTtStrokes, ALineBecomesACapsule) {
    testEngine engine(
        strokeFont({testSimpleGlyph({kLine}), testSimpleGlyph({{{64, 64}, {64, 64}}}), testSimpleGlyph({{{64, 64}}})})
            .build(),
        16, Quadratics);
    engine.request.options = tvlOption::NoHinting;
    // One unit is 1/64 pixel at this size, so the 32 on either side of the line make a pen of one
    // pixel. A contour of two equal points still gives a dot, but one of a single point gives
    // nothing.
    EXPECT_EQ(engine.path(0), "M96,128 L480,128 Q512,128 512,96 Q512,64 480,64 L96,64 Q64,64 64,96 Q64,128 96,128");
    EXPECT_EQ(engine.path(1), "M32,64 Q32,96 64,96 Q96,96 96,64 Q96,32 64,32 Q32,32 32,64");
    EXPECT_EQ(engine.status(2), tvlErr::EmptyGlyph);

    // Twice the weight at 100 pixels adds 2.5 of them to the advance, and moves the glyph by 1.
    engine.setSize(100);
    engine.request.strokeWeight = 6554;
    // This 600 is the advance in font units, to which 2.5 * 1024 / 100 = 25.6 is added. The 600
    // below is 96 units at 100 pixels, 96 * 6400 / 1024, in 1/64 pixel.
    EXPECT_EQ(engine.glyph(0).advance, 600 + 26);
    EXPECT_EQ(engine.last->outline.points[0].x, 600 + 64);
}

TEST(tvlTtStrokes, InkCoversTheCentreLineAtPenWidth) {
    std::vector<std::pair<double, double>> centreLine;
    // The step is a power of two, so t adds up without error and the ends of the curve and the
    // line are included.
    for (double t = 0; t <= 1; t += 1.0 / 512) {
        centreLine.emplace_back(100 + 800 * t * t, 900 - 800 * (1 - t) * (1 - t));
        centreLine.emplace_back(900, 500 + 400 * t);
    }
    testEngine engine(strokeFont({testSimpleGlyph({kHook})}).build(), 0);
    engine.request.options = tvlOption::NoHinting;
    for (const auto& [size, mirror] : {std::pair(60, 1), std::pair(200, 1), std::pair(200, -1)}) {
        engine.setSize(size);
        engine.setMatrix(mirror, 0, 0, 1);
        const tvlBitmap_t bitmap = engine.glyph(0).bitmap;
        // The division by 20 is between integers, as the pen is 3 or 10 pixels wide; only its half
        // may have a fraction.
        const double halfPen = size / 20 / 2.0;
        // Goes two pixels beyond the bitmap on each side, to find ink that was cut off at its
        // edge.
        for (int row = -2; row < bitmap.height + 2; ++row) {
            for (int column = -2; column < bitmap.width + 2; ++column) {
                double distance = 1e9;
                for (const auto& [x, y] : centreLine) {
                    // Measures from the centre of the pixel. The bitmap's left and top are in 1/16
                    // pixel, and rows count downward while y goes up.
                    distance =
                        std::min(distance, std::hypot(mirror * x * size / 1024 - (bitmap.left / 16.0 + column + 0.5),
                                                      y * size / 1024 - (bitmap.top / 16.0 - row - 0.5)));
                }
                // Pixels near the edge of the stroke may go either way, depending on how the curve
                // is approximated and sampled.
                if (std::abs(distance - halfPen) > 0.9) {
                    ASSERT_EQ(testInkAt(bitmap, column, row), distance < halfPen)
                        << size << ": " << column << "," << row;
                }
            }
        }
    }
}

TEST(tvlTtStrokes, TheProgramOfACompositeLearnsOfThePen) {
    // Moves the start of the line by the two pixels of the pen.
    const testData byPenWidth = testProgram({0, 0, kRS, kSHPIX});
    testEngine engine(strokeFont({testSimpleGlyph({kLine}),
                                  testCompositeGlyph(testWords({0x0102, 0, 0, int(byPenWidth.size())}) + byPenWidth)})
                          .build(),
                      32);
    EXPECT_EQ(engine.picture(0),
              "................./................./.##############../.##############../................./");
    EXPECT_EQ(engine.picture(1), ".............../.............../.############../.############../.............../");
}

TEST(tvlTtStrokes, MarkedGlyphsAreOutlines) {
    testData marked = testSimpleGlyph({testRectangle(0, 0, 128, 64)});
    // With one contour and no program, the flags of the first point follow 10 bytes of header, 2
    // of contour end and 2 of program length.
    marked[14] |= 0x80;
    EXPECT_EQ(testEngine(strokeFont({marked}).build(), 16).picture(0), "##/");
}

TEST(tvlTtStrokes, ReadsThePackedFormat) {
    testEngine engine(testPackedStrokeFont().build(), 16, Quadratics);
    // The same capsule as from the plain format; its start is enough to tell, as the caps are
    // compared in full above.
    EXPECT_THAT(engine.path(0), testing::StartsWith("M96,128 L480,128 Q"));
    EXPECT_EQ(engine.last->advance, 501);
    EXPECT_EQ(engine.path(1), "M0,0 L0,128 L128,0 L0,0");
    EXPECT_EQ(engine.path(2), "M-64,0 L0,64 L64,0 L-64,0 M128,-64 L128,0 L192,-64 L128,-64");
    tvlMetrics_t metrics;
    tvlGlyphMetrics(engine.context, 2, metrics);
    EXPECT_EQ(std::pair(metrics.advance, metrics.sideBearing.x), std::pair(507, 1));

    testSfnt unlisted = testPackedStrokeFont();
    unlisted.tables.erase("olst");
    EXPECT_EQ(testEngine(unlisted.build(), 16).status(0), tvlErr::MissingTable);
}

TEST(tvlTtStrokes, DamagedFontsNeitherCrashNorHang) {
    testSurvivesDamage(testFittedStrokeFont().build(), {0, 1, 2}, 3000);
    testSurvivesDamage(testPackedStrokeFont().build(), {0, 1, 2}, 3000);
}

}  // namespace
