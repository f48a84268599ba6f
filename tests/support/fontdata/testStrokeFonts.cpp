/*
 * Makes stroke fonts by taking a plain font from testTrueType and then replacing tables and
 * patching single words. The packed font goes further and rewrites glyphs, offsets and metrics as
 * bit strings.
 */
#include "support/fontdata/testStrokeFonts.h"

#include <bitset>

#include "common/cmnByteView.h"
#include "support/fontdata/testProgram.h"

namespace {

const testContour kLine = {{96, 96}, {480, 96}};

}  // namespace

testSfnt testFittedStrokeFont() {
    const testContour hook = {{100, 100}, {100, 900, false}, {900, 900}, {900, 500}};
    testSfnt font =
        testTrueType({testSimpleGlyph({hook, kLine}), testSimpleGlyph({hook, kLine}, testProgram({1, kStrokeFit})),
                      testSimpleGlyph({hook}, testProgram({0x2000, 0x7F12, 0, 16, 8, 8, 253, kStrokeFit}))});
    font.tables["cvt "] = testWords({910, 900, 500, 510, 100, 90, 5, 5, 0, 0, 0, 0});
    return font.setWord("head", 52, 0x9655);
}

testSfnt testPackedStrokeFont() {
    // Drops the four words of the bounding box and keeps the contour count before them.
    const auto packed = [](testData glyph) {
        glyph.erase(glyph.begin() + 2, glyph.begin() + 10);
        return glyph;
    };
    const std::string one = "0000000000000001", half = "0010000000000000";
    // The spaces only group the bits, as testBits skips them. The 7 is the length of the program
    // after it: two pushes of 3 bytes and one opcode.
    const testData composite = testBits("1 10" + ("0 0 110" + one + "00000000 00000000" + half + "0") +
                                        ("0 0 0" + one + "01111111 11000000" + half + half + "0 1")) +
                               testWords({7}) + testProgram({0, -64, kSHPIX});
    testSfnt font = testTrueType(
        {packed(testSimpleGlyph({kLine})), packed(testSimpleGlyph({{{0, 0}, {0, 128}, {128, 0}}})), composite});
    std::string loca;  // in as many bits as the size of the glyph table needs
    // Reads the long offsets before they are replaced. The glyphs take 16, 21 and 25 bytes, so the
    // offsets are 0, 16, 37 and 62. Beyond 63 bytes, six bits would silently lose the top of an
    // offset.
    for (int i = 0; i < 4; ++i) {
        loca += std::bitset<6>(cmnByteView(font.tables["loca"]).u32(4 * i)).to_string();
    }
    font.tables["loca"] = testBits(loca);
    font.tables["hmtx"] = testWords({-2, 2, 500, 3}) + testBits("001 10, 111 10, 11");
    font.tables["olst"] = testWords({1, 1});
    return font.setWord("head", 52, 0x0602).setWord("hhea", 34, 2);
}
