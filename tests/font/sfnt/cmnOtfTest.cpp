/*
 * Reads sfnt fonts through cmnOtf and checks its refusals, character mapping, glyph boxes,
 * metrics, line layout and names. Each test starts from a small valid font, replaces or patches
 * single tables, and builds the bytes that the reader is opened on. Errors in the table structure
 * show up as a cmnException, with the reason in the error log. The last test feeds in thousands of
 * damaged files to show that nothing but that exception gets out.
 */
#include "font/sfnt/cmnOtf.h"

#include <gmock/gmock.h>

#include <functional>

#include "common/stream/cmnStreamMem.h"
#include "support/basic/testErrorLog.h"
#include "support/fontdata/testPostScript.h"

namespace {

using testing::ElementsAre;

// An empty glyph, a simple one and a composite.
testSfnt smallFont() {
    return testTrueType(
        {{}, testSimpleGlyph({testRectangle(128, -64, 512, 768)}), testCompositeGlyph(testWords({2, 1, 0}))});
}

testData withCmap(const std::vector<testCmapSubtable>& subtables, testSfnt font = smallFont()) {
    font.tables["cmap"] = testCmap(subtables);
    return font.build();
}

// Five, the version, and 60 zero bytes put selection at byte 62, firstChar at 64 and the
// typographic ascender and descender at 68 and 70. The table is 78 bytes long.
testData os2Table(int selection, int firstChar, int ascender, int descender) {
    return testWords({5}) + testData(60) + testWords({selection, firstChar, 0, ascender, descender, 0, 0, 0});
}

// Returns the first message logged while the file is opened, or an empty string if there was none,
// so a silent refusal fails the comparison too.
std::string refusalOf(const testData& file, uint32_t face = 0) {
    testErrorLog log;
    EXPECT_THROW(cmnOtf(u"f", file, face), cmnException);
    return log.events().empty() ? "" : log.events().front().message;
}

TEST(cmnOtf, RefusesWhatFailsItsChecks) {
    // Versions are printed as two hexadecimal halves, so the tag "true" reads 7472.7565. The tag
    // 61627F63 is refused for its control character, 7F.
    const std::pair<std::function<void(testSfnt&)>, const char*> kCases[] = {
        {[](testSfnt& f) { f.version = cmnTag("true"); }, "Invalid font; sfntVersion: 7472.7565"},
        {[](testSfnt& f) { f.version = cmnTag("OTTO"); }, "Missing 'CFF' table."},
        {[](testSfnt& f) { f.tables["ab\177c"]; }, "Invalid table tag: 61627F63"},
        {[](testSfnt& f) { f.tables.erase("post"); }, "Missing 'post' table."},
        {[](testSfnt& f) { f.tables.erase("loca"); }, "Missing 'loca' table."},
        {[](testSfnt& f) { f.setWord("cmap", 0, 1); }, "Invalid 'cmap' table; tableVersion: 0001"},
        {[](testSfnt& f) {
             f.tables["cmap"] = testCmap({{3, 1, testWords({10})}});
         },
         "Invalid cmap subtable; format: 000A"},
        {[](testSfnt& f) { f.setWord("head", 2, 1); }, "Invalid 'head' table; tableVersion: 0001.0001"},
        {[](testSfnt& f) { f.setWord("head", 18, 0); }, "Invalid 'head' table; unitsPerEm: 0"},
        {[](testSfnt& f) { f.setWord("name", 0, 2); }, "Invalid 'name' table; format: 0002"},
        {[](testSfnt& f) { f.tables["OS/2"] = testWords({6}); }, "Invalid 'OS/2' table; version: 0006"},
        {[](testSfnt& f) { f.setWord("post", 0, 4); }, "Invalid 'post' table; formatType: 0004.0000"},
        {[](testSfnt& f) {
             f.tables["vhea"] = testWords({2, 0});
         },
         "Invalid 'vhea' table; version: 0002.0000"},
    };
    for (const auto& [spoil, message] : kCases) {
        // Every case starts from a sound font, so the message can come only from the one thing
        // spoiled.
        testSfnt font = smallFont();
        spoil(font);
        EXPECT_EQ(refusalOf(font.build()), std::string("f: [M2.39]: ") + message);
    }
    // The collection has one face, so 1 is just past the end. This refusal carries another code
    // than damaged tables do.
    EXPECT_EQ(refusalOf(testCollection({smallFont()}), 1), "f: [M2.38]: Invalid face selection; face: 1");

    testErrorLog log;
    EXPECT_THROW(cmnOtf(u"f", cmnStreamMem(testData())), cmnException);
    EXPECT_EQ(log.text(), "cmnOtf::cmnOtf: f: Failed to read font data\n");
}

TEST(cmnOtf, MapsThroughThePreferredSubtable) {
    testData byteMap = testWords({0, 262, 0}) + testData(256);
    // 0x8E is é in Mac Roman, the encoding of platform 1. あ does not exist there and must give 0.
    byteMap[6 + 0x8E] = 7;
    // Lead byte 0x82 leads to the second subheader.
    testData twoByteMap = testWords({2, 0, 0}) + testData(512) + testWords({'A', 1, 0, 10, 0xA0, 1, 5, 4, 3, 4});
    // A key is eight times the number of the subheader, so 8 picks the second. あ is 0x82A0 in
    // Shift-JIS; its range offset leads to the 4 at the end, and the delta of 5 makes it 9. The
    // single byte A goes through the first subheader to 3.
    twoByteMap[6 + 2 * 0x82 + 1] = 8;
    // The groups are out of order, so a binary search would miss y; it belongs to the first group,
    // as 1 + 1 = 2.
    const testData unsorted = testLongs({12 << 16, 0, 0, 3, 'x', 'z', 1, 'a', 'b', 5, 'c', 'd', 7});

    // The full Unicode map wins over the basic one, giving B glyph 12 and not 2, and Unicode wins
    // over Mac. In the hand-written segment the range offset leads B to 40, and the delta of 2 is
    // added after that. The encodings 3, 4 and 5 need the character converted first, to GBK, Big5
    // and Korean.
    const struct {
        std::vector<testCmapSubtable> subtables;
        char16_t code;
        uint16_t glyph;
    } kCases[] = {
        {{{3, 1, testSegmentMap('A', 'C', 1)}, {3, 10, testGroupMap('A', 'C', 11)}}, u'B', 12},
        {{{1, 0, byteMap}, {0, 3, testSegmentMap('A', 'C', 1)}}, u'C', 3},
        {{{3, 1, testSegmentMap('A', 'C', 1)}}, u'D', 0},
        {{{3, 1, testWords({4, 0, 0, 2, 0, 0, 0, 'B', 0, 'A', 2, 2, 0, 40})}}, u'B', 42},
        {{{3, 10, unsorted}}, u'y', 2},
        {{{1, 0, byteMap}}, u'é', 7},
        {{{1, 0, byteMap}}, u'あ', 0},
        {{{1, 0, testWords({6, 16, 0, 'A', 3, 5, 6, 7})}}, u'B', 6},
        {{{3, 2, twoByteMap}}, u'A', 3},
        {{{3, 2, twoByteMap}}, u'あ', 9},
        {{{3, 3, testSegmentMap(0xD6D0, 0xD6D0, 5)}}, u'中', 5},
        {{{3, 4, testSegmentMap(0xA4A4, 0xA4A4, 5)}}, u'中', 5},
        {{{3, 5, testSegmentMap(0xB0A1, 0xB0A1, 5)}}, u'가', 5},
        {{}, u'A', 0},
    };
    for (const auto& c : kCases) {
        const testData file = withCmap(c.subtables);
        EXPECT_EQ(cmnOtf(u"f", file).charToGlyph(c.code), c.glyph) << "case " << &c - kCases;
    }
}

TEST(cmnOtf, SymbolFontsFallBackToTheirOwnRange) {
    testSfnt symbols = smallFont();
    symbols.tables["OS/2"] = os2Table(0, 0xF020, 0, 0);
    const testData file = withCmap({{3, 0, testSegmentMap(0xF020, 0xF0FF, 1)}}, symbols);
    const cmnOtf font(u"f", file);
    // A is 0x21 past the space, so it is looked up at 0xF020 + 0x21 = 0xF041, which is glyph 1 +
    // 0x21 = 0x22. The flag must be set for this; the next line gets 0.
    EXPECT_EQ(font.charToGlyph(u'A', true), 0x22);
    EXPECT_EQ(font.charToGlyph(u'A', false), 0);
}

TEST(cmnOtf, GivesGlyphBoxes) {
    // Byte 6 of hmtx is the left side bearing of glyph 1. It now differs from the outline's own
    // left edge, 128.
    testSfnt source = smallFont().setWord("hmtx", 6, 256);
    testData file = source.build();
    const cmnOtf font(u"f", file);
    EXPECT_EQ(font.getGlyphBox(0), cmnRectF_t());
    // Boxes are in ems. The bearing sets the left edge, 256 / 1024 = 0.25, and the width of 384
    // units is kept, which gives 0.625 on the right.
    EXPECT_EQ(font.getGlyphBox(1), (cmnRectF_t{0.25f, 0.75f, 0.625f, -0.0625f}));
    EXPECT_EQ(font.getGlyphBox(2), (cmnRectF_t{-0.125f, 0.875f, 1, -0.25f}));
    EXPECT_THROW(font.getGlyphBox(3), cmnException);
    EXPECT_TRUE(font.hasGlyphData(0));
    // Asking whether there is data for a glyph past the last is allowed, while asking for its box
    // throws.
    EXPECT_FALSE(font.hasGlyphData(3));

    // Bit 1 of the head flags says that the bearing lies at x = 0. The outline then stays where it
    // is, at 128 / 1024 = 0.125.
    const testData atZero = source.setWord("head", 16, 2).build();
    EXPECT_EQ(cmnOtf(u"f", atZero).getGlyphBox(1).left, 0.125f);

    // Bytes 36 and 40 are xMin and xMax of the font box. With no width there, a composite glyph
    // must still get a box that reaches one em to the right.
    const testData boxless = source.setWord("head", 40, 0).setWord("head", 36, 0).build();
    EXPECT_GE(cmnOtf(u"f", boxless).getGlyphBox(2).right, 1) << "of a composite glyph";
}

TEST(cmnOtf, TakesVerticalMetricsFromTheBestSource) {
    const auto metricsOf = [](const testSfnt& source) {
        const testData file = source.build();
        const cmnOtf font(u"f", file);
        return std::pair(font.getVertOrigin(1, true), font.getAdvance(1, true, true));
    };
    const auto withVmtx = [](testSfnt font) {
        // The last word says that there is one full vertical metric. Glyph 1 therefore shares the
        // advance of 1111 with glyph 0 and has only a top bearing of its own, 30.
        font.tables["vhea"] = testWords({1, 0x1000}) + testData(30) + testWords({1});
        font.tables["vmtx"] = testWords({1111, 0, 30});
        return font;
    };
    testSfnt font = smallFont();
    EXPECT_EQ(metricsOf(font), std::pair(800.f, 1024.f));
    font.tables["OS/2"] = os2Table(0, 0, 700, -200);
    // With OS/2 present the origin is its ascender, and the advance is 700 + 200 = 900.
    EXPECT_EQ(metricsOf(font), std::pair(700.f, 900.f));
    // The top of the glyph plus its top bearing gives the origin: 768 + 30 = 798.
    EXPECT_EQ(metricsOf(withVmtx(font)), std::pair(798.f, 1111.f));

    font = withVmtx(testCff{{"endchar", "0 hmoveto 500 vlineto endchar"}}.wrap());
    // CFF has no stored glyph box, so the top comes from running the charstring: 500 + 30.
    EXPECT_EQ(metricsOf(font).first, 530);
    // VORG goes before vmtx. The second set of records is out of order and must still be found;
    // the third has none for glyph 1, which gets the default of 880.
    for (const auto& [records, origin] :
         {std::pair(testWords({0, 1, 1, 850}), 850), std::pair(testWords({2, 1, 1, 850}), 850),
          std::pair(testWords({0, 1, 2, 850}), 880)}) {
        font.tables["VORG"] = testWords({1, 0, 880, 2}) + records;
        EXPECT_EQ(metricsOf(font).first, origin);
    }

    const testData file = smallFont().build();
    const cmnOtf reader(u"f", file);
    // Sideways the origin is half the advance of 600 and the ascender, here in ems, whereas
    // getAdvance answers in font units.
    EXPECT_EQ(reader.getGlyphOrigin(1, true, false), (cmnPoint_t{300.f / 1024, 800.f / 1024}));
    EXPECT_EQ(reader.getGlyphOrigin(1, false, true), (cmnPoint_t{-600.f / 1024, 0}));
    // A glyph past the last takes the last advance and does not throw; right to left makes it
    // negative.
    EXPECT_EQ(reader.getAdvance(9, false, true), -600);
}

TEST(cmnOtf, LaysOutALine) {
    const testData file = smallFont().build();
    const cmnOtf font(u"f", file);
    // Each character is 600 wide. Four would take exactly 2400, which no longer counts as fitting,
    // so three remain. Breaking at words goes back to the space at 2, and a line without a space
    // gives 0.
    EXPECT_EQ(font.layoutText(u"ab cd", 2400, 1024, false), 3u);
    EXPECT_EQ(font.layoutText(u"ab cd", 2400, 1024, true), 2u);
    EXPECT_EQ(font.layoutText(u"abcde", 2400, 1024, true), 0u);
    EXPECT_EQ(font.layoutText(u"ab cd", 3001, 1024, true), 5u);
}

TEST(cmnOtf, ReadsNames) {
    testSfnt source = smallFont();
    // 0x20 is the bold bit of the selection field.
    source.tables["OS/2"] = os2Table(0x20, 0, 0, 0);
    // The second name is cut at its embedded zero. Both languages are listed, but the description
    // prefers 1033, US English.
    source.tables["name"] = testNames({{3, 1, 1031, 1, u"Probe"}, {3, 1, 1033, 1, {u"Test\0x", 6}}});
    source.setWord("name", 0, 1);  // allows for tags of further languages after the records
    // Encoding 4 of the character map is what makes the charset big5.
    const testData file = withCmap({{3, 4, testSegmentMap(1, 1, 1)}}, source);
    const cmnOtf font(u"f", file);
    EXPECT_THAT(font.getName(1), ElementsAre(u"Probe", u"Test"));
    const cmnOtfDescription_t description = font.getDescription().value();
    EXPECT_EQ(std::tie(description.faceName, description.charset, description.bold, description.italic),
              std::tuple(u"Test", u"big5", true, false));
    const testData nameless = smallFont().build();
    EXPECT_FALSE(cmnOtf(u"f", nameless).getDescription());
}

TEST(cmnOtf, DamagedFontsOnlyThrow) {
    testSfnt cff = testCff{{"endchar", "-107 callsubr", "0 hmoveto -107 callgsubr"},
                           {{"", {"1 2 rmoveto endchar"}}},
                           {"5 vlineto endchar"}}
                       .wrap();
    // The horizontal tables serve as vertical ones too, so that damage to that path is covered.
    cff.tables["vhea"] = cff.tables["hhea"];
    cff.tables["vmtx"] = cff.tables["hmtx"];
    testErrorLog log;
    int opened = 0;
    for (const testData& intact :
         {withCmap({{3, 1, testSegmentMap('A', 'C', 0)}}), withCmap({{3, 10, testGroupMap('A', 'C', 0)}}, cff)}) {
        for (uint32_t seed = 0; seed < 3000; ++seed) {
            const testData file = testMutated(intact, seed);
            // Only cmnException is caught, so any other exception ends the test as a failure.
            try {
                const cmnOtf font(u"f", file);
                ++opened;
                font.getDescription();
                // The literal includes its closing zero, so character 0 is looked up as well.
                for (const char16_t code : u"ABC") {
                    const uint16_t glyph = font.charToGlyph(code);
                    font.hasGlyphData(glyph);
                    font.getGlyphBox(glyph);
                    font.getGlyphOrigin(glyph, true, false);
                }
            } catch (const cmnException&) {
            }
        }
    }
    // Of the 6000 files enough must get past the constructor, or the calls after it would hardly
    // be tested.
    EXPECT_GT(opened, 1000);
}

}  // namespace
