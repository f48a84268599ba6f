// Installed fonts, and tiny sfnt fonts built in code.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <span>
#include <string>
#include <vector>

using testData = std::vector<uint8_t>;

testData operator+(testData a, const testData& b);
// Big-endian.
testData testWords(std::initializer_list<int> values);
testData testLongs(std::initializer_list<int64_t> values);
// From a text of '0' and '1'; anything else is passed over, and the last byte is padded.
testData testBits(std::string_view digits);

// Paths below the system's font folder.
inline constexpr const char* kTestDejaVu = "truetype/dejavu/DejaVuSans.ttf";
inline constexpr const char* kTestLiberation = "truetype/liberation/LiberationSerif-Regular.ttf";
inline constexpr const char* kTestNimbusOtf = "opentype/urw-base35/NimbusRoman-Regular.otf";
inline constexpr const char* kTestNimbusPfb = "X11/Type1/NimbusRoman-Regular.pfb";
inline constexpr const char* kTestNimbusT1 = "type1/urw-base35/NimbusRoman-Regular.t1";
testData testInstalledFont(const char* path);

struct testSfnt {
    static testSfnt parse(const testData& file);

    testSfnt& setWord(const std::string& tag, size_t offset, int value);
    // `position` is where in a file the face will lie.
    testData build(size_t position = 0) const;

    uint32_t version = 0x10000;
    std::map<std::string, testData> tables;
};

testData testCollection(const std::vector<testSfnt>& faces);

struct testGlyphPoint {
    int x, y;
    bool onCurve = true;
};
using testContour = std::vector<testGlyphPoint>;

// Clockwise from the bottom left.
testContour testRectangle(int left, int bottom, int right, int top);
testData testSimpleGlyph(const std::vector<testContour>& contours, const testData& instructions = {});
testData testCompositeGlyph(const testData& components);

// A valid font of 1,024 units to the em, so that at 16 pixels a unit is 1/64 pixel. Every advance is 600, every
// bearing the glyph's xMin, and there is no character map.
testSfnt testTrueType(const std::vector<testData>& glyphs);

struct testCmapSubtable {
    int platform, encoding;
    testData data;
};
testData testCmap(const std::vector<testCmapSubtable>& subtables);
// Format 4 and format 12, mapping the codes from `first` to `last` to the glyphs from `glyph` on.
testData testSegmentMap(int first, int last, int glyph);
testData testGroupMap(int first, int last, int glyph);

struct testName {
    int platform, encoding, language, id;
    std::u16string text;
};
testData testNames(const std::vector<testName>& names);

// The font with a few of its bytes changed, as the seed decides.
testData testMutated(testData font, uint32_t seed);
