/*
 * Checks that each costly part of making a glyph is charged to cmnWorkMeter. workOf adds up the
 * charges for one font over twenty sizes, and the test compares fonts that are heavy in one
 * respect with a plain one. A kind of work that went uncharged would leave its font near the plain
 * total and fail its row.
 */
#include <gtest/gtest.h>

#include "common/cmnErrorLog.h"
#include "common/cmnWorkMeter.h"
#include "font/engine/tvlApi.h"
#include "support/basic/testRepeated.h"
#include "support/fontdata/testPostScript.h"

namespace {

// The milliseconds that are charged for making glyph 1 in twenty sizes.
double workOf(const testData& file) {
    tvlContext_t context;
    tvlInit(context);
    tvlEnter(context);
    const uint64_t before = cmnWorkMeter::Total();
    {
        const cmnWorkMeter meter({UINT64_MAX});
        for (int size = 20; size < 40; ++size) {
            // The sizes differ, so work that is done once for each size, such as the control
            // program, is charged twenty times.
            tvlFontRequest_t request;
            request.fontData = file.data();
            request.fontLength = file.size();
            request.xEmSize = request.yEmSize = size;
            request.m00 = request.m11 = 1;
            request.matrixShift = request.emSizeShift = 0;
            request.outputType = tvlOutputType::Bitmap;
            const tvlGlyph_t* glyph = nullptr;
            // Errors are passed over, because some of these fonts are not expected to give a glyph
            // and only the charges matter.
            if (tvlSelectFont(context, request) == tvlErr::Ok) {
                tvlMakeGlyph(context, 1, glyph);
            }
        }
    }
    // Total keeps counting across calls, so only the difference belongs to this font; 1e9 of its
    // units make a millisecond.
    return double(cmnWorkMeter::Total() - before) / 1e9;
}

TEST(tvlWork, EveryKindIsPaidFor) {
    // Jumps back to its own first instruction, so it runs until the interpreter stops it.
    const testData endless = {0xB8, 0xFF, 0xFD, 0x1C};
    const testContour square = testRectangle(0, 0, 500, 500);
    const testSfnt plain = testTrueType({{}, testSimpleGlyph({square})});
    testContour zigzag;
    for (int i = 0; i < 3000; ++i) {
        zigzag.push_back({i / 10, i % 2 * 1000});
    }
    // The 500 boxes lie just right of the zigzag, which ends at x = 99, and share its heights.
    // With four points each they make 2,000 points, and the zigzag's 1,000 bring them to the 3,000
    // set in maxp; the 501 there counts the contours.
    std::vector<testContour> crossed(500, testRectangle(100, 500, 110, 510));
    crossed.push_back({zigzag.begin(), zigzag.begin() + 1000});
    testSfnt costlySizes = plain, strikes = plain;
    costlySizes.tables["prep"] = endless;
    strikes.tables["EBDT"] = testLongs({0x20000});
    // Announces 5,000 strikes with records of 48 zero bytes, none of which fits a requested size,
    // so a search has to go through them all.
    strikes.tables["EBLC"] = testLongs({0x20000, 5000}) + testData(48 * 5000);
    const auto cff = [](const std::string& glyph, const std::string& privateDict = {}) {
        return testCff{.glyphs = {"endchar", glyph}, .fontDicts = {{privateDict}}}.wrap().build();
    };
    const std::string box = "0 0 rmoveto 500 0 rlineto 0 500 rlineto -500 0 rlineto ";
    const struct {
        const char* name;
        testData font;
        double least;
    } kinds[] = {
        {"a glyph's program", testTrueType({{}, testSimpleGlyph({square}, endless)}).build(), 50},
        {"the control program", costlySizes.build(), 50},
        {"an outline", testTrueType({{}, testSimpleGlyph({zigzag})}).setWord("maxp", 6, 3000).build(), 3},
        {"contours beside each other",
         testTrueType({{}, testSimpleGlyph(crossed)}).setWord("maxp", 6, 3000).setWord("maxp", 8, 501).build(), 100},
        {"a charstring", cff(testRepeated("0 hmoveto ", 10'000) + box + "endchar"), 2},
        {"embedded bitmaps", strikes.build(), 0.4},
        {"stem hints", cff(testRepeated("1 1 hstem ", 90) + box + "endchar"), 0.1},
    };
    const double least = workOf(plain.build());
    // The plain font must cost something, or nothing would be measured, but little enough not to
    // hide the differences below.
    EXPECT_GT(least, 0.04);
    EXPECT_LT(least, 1);
    for (const auto& kind : kinds) {
        // The least is what a kind adds over all twenty sizes: 50 stands for 2.5 milliseconds at
        // each.
        EXPECT_GT(workOf(kind.font), least + kind.least) << kind.name;
    }
}

}  // namespace
