#include <gtest/gtest.h>

#include "common/cmnWorkMeter.h"
#include "font/engine/tvlApi.h"
#include "support/fontdata/testSfnt.h"

namespace {

// How many sizes of glyph 1 can be made for some twenty-five milliseconds of work.
int sizesMade(const testSfnt& font) {
    const testData file = font.build();
    tvlContext_t context;
    tvlInit(context);
    tvlEnter(context);
    const cmnWorkMeter meter({25'000'000'000});
    int count = 0;
    for (const tvlGlyph_t* glyph = nullptr; count < 100; ++count) {
        tvlFontRequest_t request;
        request.fontData = file.data();
        request.fontLength = file.size();
        request.xEmSize = request.yEmSize = 20 + count;
        request.m00 = request.m11 = 1;
        request.matrixShift = request.emSizeShift = 0;
        request.outputType = tvlOutputType::Bitmap;
        if (tvlSelectFont(context, request) != tvlErr::Ok || tvlMakeGlyph(context, 1, glyph) != tvlErr::Ok) {
            break;
        }
    }
    return count;
}

TEST(tvlWork, ProgramsAndOutlinesThatAreCostlyUseTheMeterUp) {
    const testData endless = {0xB8, 0xFF, 0xFD, 0x1C};
    const testContour square = testRectangle(0, 0, 500, 500);
    testSfnt plain = testTrueType({{}, testSimpleGlyph({square})});
    EXPECT_EQ(sizesMade(plain), 100);

    EXPECT_LT(sizesMade(testTrueType({{}, testSimpleGlyph({square}, endless)})), 20);
    plain.tables["prep"] = endless;
    EXPECT_LT(sizesMade(plain), 20);

    testContour zigzag;
    for (int i = 0; i < 10'000; ++i) {
        zigzag.push_back({i / 10, i % 2 * 1000});
    }
    EXPECT_LT(sizesMade(testTrueType({{}, testSimpleGlyph({zigzag})})), 50);
}

}  // namespace
