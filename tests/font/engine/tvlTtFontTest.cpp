/*
 * Builds tiny TrueType fonts table by table and checks what the engine makes of them, from
 * refusals and contours through composites and bytecode to character maps, vertical forms and
 * embedded bitmaps. Most tests describe glyphs, call build() and compare a path in 64ths of a
 * pixel or a picture made of # and dots. Several draw repeatedly from one engine, and there the
 * order of the calls is part of the test, since programs, sizes and earlier failures must leave
 * the right state behind.
 */
#include "font/engine/truetype/tvlTtFace.h"
#include "support/basic/testFolders.h"
#include "support/fontdata/testProgram.h"
#include "testEngine.h"

namespace {

using enum tvlOutputType;

const testContour kTriangle = {{0, 0}, {0, 200}, {100, 0}};
constexpr const char* kTrianglePath = "M0,0 L0,200 L100,0 L0,0";

// The em has 1024 units and 16 pixels have 1024 64ths, so at this size a path repeats the font
// units as they stand in the glyph.
testEngine outlinesOf(const testSfnt& font) { return {font.build(), 16, Quadratics}; }

TEST(tvlTtFont, RefusesBadFontsByNumber) {
    // Each entry damages a sound font with one triangle. The limits are missed narrowly: 'maxp' is
    // made to allow 2 points where the glyph has 3, or 0 contours where it has 1. A stray ENDF
    // outside a function counts as a bad instruction, 3006.
    const std::pair<std::function<void(testSfnt&)>, int> kCases[] = {
        {[](testSfnt& f) { f.setWord("head", 52, 0x9654); }, 96},
        {[](testSfnt& f) { f.setWord("head", 52, 0x0203); }, 98},
        {[](testSfnt& f) { f.tables.erase("glyf"); }, 440},
        {[](testSfnt& f) { f.setWord("maxp", 4, 0); }, 3005},
        {[](testSfnt& f) { f.tables["fpgm"] = {kENDF}; }, 3006},
        {[](testSfnt& f) { f.setWord("maxp", 6, 2); }, 3007},
        {[](testSfnt& f) { f.setWord("maxp", 8, 0); }, 3008},
        {[](testSfnt& f) { f.setWord("head", 12, 0); }, 3009},
        {[](testSfnt& f) { f.setWord("glyf", 0, -2); }, 3011},
        {[](testSfnt& f) { f.setWord("glyf", 12, 500); }, 3012},
        {[](testSfnt& f) { f.setWord("loca", 4, 1); }, 3013},
        {[](testSfnt& f) { f.tables.erase("hhea"); }, 3013},
    };
    for (const auto& [spoil, status] : kCases) {
        testSfnt font = testTrueType({testSimpleGlyph({kTriangle})});
        spoil(font);
        EXPECT_EQ(outlinesOf(font).status(0), tvlErr(status));
    }
    // The collection holds a single font, so face 1 is the first index past the end.
    testEngine collection(testCollection({testTrueType({{}})}), 16);
    collection.request.faceIndex = 1;
    EXPECT_EQ(collection.status(0), tvlErr(418));
}

TEST(tvlTtFont, DeliversContoursFromAnyFirstPoint) {
    testEngine engine = outlinesOf(testTrueType({
        testSimpleGlyph({{{0, 0, false}, {0, 100, false}, {100, 0, false}}}),
        testSimpleGlyph({{{0, 0, false}, {0, 100}, {100, 0}}}),
        testSimpleGlyph({{{900, 900}}, {{0, 0}, {0, 100}, {100, 0, false}}}),
    }));
    // With no point on the curve, the start is made up: 0,50 is halfway between the first two
    // points. If just the first point is off the curve, the contour starts at the next one. A
    // contour of a single point is dropped and does not widen the bounds either.
    EXPECT_EQ(engine.path(0), "M0,50 Q0,100 50,50 Q100,0 50,0 Q0,0 0,50");
    EXPECT_EQ(engine.path(1), "M0,100 L100,0 Q0,0 0,100");
    EXPECT_EQ(engine.path(2), "M0,0 L0,100 Q100,0 0,0");
    EXPECT_EQ(engine.last->bounds, (tvlBox_t{0, 0, 100, 100}));
}

// The first word of each component is its flags. Glyph 1 has a half-size copy and one whose offset
// is rounded to the grid, glyph 2 joins point 1 of a copy to point 2 of the base, 3 mirrors, and 4
// turns glyph 3. Glyph 5 has a program of its own, 6 takes over its component's metrics, 7
// contains itself, 8 names a point that does not exist, and 9 mirrors the mirrored glyph.
testSfnt compositeFont() {
    return testTrueType({
        testSimpleGlyph({kTriangle}),
        testCompositeGlyph(testWords({0x2B, 0, 40, 10, 0x2000, 0x07, 0, 100, 10})),
        testCompositeGlyph(testWords({0x22, 0, 0, 0x01, 0, 2, 1})),
        testCompositeGlyph(testWords({0x43, 0, 300, 0, -0x4000, 0x4000})),
        testCompositeGlyph(testWords({0x83, 3, 0, 20, 0, 0x4000, -0x4000, 0})),
        testCompositeGlyph(testWords({0x0103, 0, 30, 0, 4}) + testProgram({0, {kMDAP, 1}})),
        testCompositeGlyph(testWords({0x0202, 0, 0})),
        testCompositeGlyph(testWords({0x02, 7, 0})),
        testCompositeGlyph(testWords({0x01, 0, 5, 0})),
        testCompositeGlyph(testWords({0x43, 3, 300, 0, -0x4000, 0x4000})),
    });
}

TEST(tvlTtFont, AssemblesComposites) {
    testEngine engine = outlinesOf(compositeFont().setWord("hmtx", 0, 320));
    // The offset 100,10 is rounded to whole pixels, 128,0, while 40,10 lacks the rounding flag and
    // stays.
    EXPECT_EQ(engine.path(1), "M40,10 L40,110 L90,10 L40,10 M128,0 L128,200 L228,0 L128,0");
    // Point 2 of the base is 100,0 and point 1 of the copy 0,200, so the copy moves by 100,-200.
    EXPECT_EQ(engine.path(2), std::string(kTrianglePath) + " M100,-200 L100,0 L200,-200 L100,-200");
    EXPECT_EQ(engine.path(3), "M300,0 L300,200 L200,0 L300,0");
    EXPECT_TRUE(engine.last->outline.contours[0].reversed);
    // Two mirrorings cancel out, in the coordinates and in the reversed flag alike.
    EXPECT_EQ(engine.path(9), kTrianglePath);
    EXPECT_FALSE(engine.last->outline.contours[0].reversed);
    EXPECT_EQ(engine.path(4), "M0,320 L-200,320 L0,220 L0,320");
    // The program rounds point 0 from 30 to 0 and leaves the other two points where the offset put
    // them.
    EXPECT_EQ(engine.path(5), "M0,0 L30,200 L130,0 L0,0");
    // The component's advance of 320 units is 5 pixels, given in sixteenths.
    EXPECT_EQ(engine.glyph(6).deviceAdvance, 5 * 16);
    EXPECT_EQ(engine.status(7), tvlErr::BadComposite);
    EXPECT_EQ(engine.status(8), tvlErr::BadComposite);

    // A nested component takes a stretching, turning transform just once.
    engine.setMatrix(0, 2, -1, 0);
    // The transform sends x,y to -y,2x: the point 0,320 goes to -320,0 and -200,320 to -320,-400.
    // Applied at both levels of nesting, it would turn and stretch twice.
    EXPECT_EQ(engine.path(4), "M-320,0 L-320,-400 L-220,0 L-320,0");

    std::vector<testData> doubling = {{}};
    // Every glyph holds the one before it twice, so glyph 15 stands for 2^15 = 32768 copies of an
    // empty glyph. A small file must not be able to cost that much work.
    for (int i = 0; i < 15; ++i) {
        doubling.push_back(testCompositeGlyph(testWords({0x22, i, 0, 0x02, i, 0})));
    }
    EXPECT_EQ(outlinesOf(testTrueType(doubling)).status(15), tvlErr::BadComposite);
}

TEST(tvlTtFont, FallsBackToTheUnhintedOutline) {
    // Moves point 1 by 64, one whole pixel. The second glyph does so and then calls a function
    // that is not defined; its shift must vanish with the rest of its hinting.
    const testData shift = testProgram({1, 64, kSHPIX});
    testSfnt font = testTrueType({testSimpleGlyph({kTriangle}, shift),
                                  testSimpleGlyph({kTriangle}, shift + testProgram({3, kCALL})),
                                  testSimpleGlyph({kTriangle}, {kReserved})});
    testEngine engine = outlinesOf(font);
    EXPECT_EQ(engine.path(1), kTrianglePath);
    EXPECT_EQ(engine.path(2), "3006");
    // Drawn after the two failures, to show that neither of them spoils a glyph with a sound
    // program.
    EXPECT_EQ(engine.path(0), "M0,0 L64,200 L100,0 L0,0");

    // The first program switches glyph programs off, the second jumps backwards, and the third
    // pops an empty stack. All three cost the font its hinting but not its outlines.
    for (const auto& [table, program] :
         {std::pair("prep", testProgram({1, 1, kINSTCTRL})), std::pair("prep", testProgram({-3, kJMPR})),
          std::pair("fpgm", testData{kPOP})}) {
        testSfnt unhinted = font;
        unhinted.tables[table] = program;
        EXPECT_EQ(outlinesOf(unhinted).path(0), kTrianglePath);
    }
}

TEST(tvlTtFont, AThrownPointCostsAGlyphItsHinting) {
    // The composite stands six ems from its origin, and its program moves nothing that far.
    const testData shift = testProgram({1, 400, kSHPIX});
    testEngine engine =
        outlinesOf(testTrueType({testSimpleGlyph({kTriangle}, shift), testSimpleGlyph({kTriangle}),
                                 testCompositeGlyph(testWords({0x0103, 1, 6144, 0, int(shift.size())}) + shift)}));
    const struct {
        double size, stretch;
        uint32_t glyph;
        const char* path;
    } kCases[] = {
        {64, 1, 0, "M0,0 L400,800 L400,0 L0,0"},
        {16, 1, 0, kTrianglePath},
        {64, 0.25, 0, "M0,0 L0,800 L100,0 L0,0"},
        {64, 1, 2, "M24576,0 L24976,800 L24976,0 L24576,0"},
    };
    for (const auto& c : kCases) {
        engine.setSize(c.size);
        engine.setMatrix(c.stretch, 0, 0, 1);
        EXPECT_EQ(engine.path(c.glyph), c.path) << "case " << &c - kCases;
    }
}

TEST(tvlTtFont, ABadInstructionFailsOneGlyphASizeInPrepAndAllInFpgm) {
    for (const auto& [table, second] : {std::pair<const char*, std::string>("prep", kTrianglePath), {"fpgm", "3006"}}) {
        testSfnt font = testTrueType({testSimpleGlyph({kTriangle}, testProgram({1, 64, kSHPIX}))});
        font.tables[table] = {kReserved};
        testEngine engine = outlinesOf(font);
        EXPECT_EQ(engine.path(0), "3006") << table;
        // The same glyph again, with nothing changed. A failed 'prep' is reported once and the
        // outline then comes unhinted, while a failed 'fpgm' keeps failing.
        EXPECT_EQ(engine.path(0), second) << table;
        // A new size runs 'prep' again, so its error is reported once more.
        engine.setSize(32);
        EXPECT_EQ(engine.path(0), "3006") << table;
    }
}

TEST(tvlTtFont, EveryGlyphStartsFromWhatPrepLeft) {
    // Storage 60 is beyond what 'maxp' declares.
    const testData glyph =
        testSimpleGlyph({kTriangle}, testProgram({0, kCALL, 60, 999, kWS, 0, 999, kWCVTP, 2, {kMDAP, 1}}));
    const testData composite = testCompositeGlyph(testWords({0x22, 0, 0, 0x0102, 0, 0, 4}) + testProgram({0, kCALL}));
    testSfnt font = testTrueType({glyph, glyph, composite});
    font.tables["cvt "] = testWords({10});
    font.tables["fpgm"] = testProgram({0, kFDEF, 1, 60, kRS, 0, kRCVT, kADD, kSHPIX, kENDF});
    // Stores the pixel size and sets rounding down. At 16 the shift is 16 + 10 = 26, and point 2
    // goes from 100 down to 64, where plain rounding would give 128.
    font.tables["prep"] = testProgram({60, kMPPEM, kWS, kRDTG});
    testEngine engine = outlinesOf(font);
    EXPECT_EQ(engine.path(0), "M0,0 L26,200 L64,0 L0,0");
    EXPECT_EQ(engine.path(1), "M0,0 L26,200 L64,0 L0,0");
    // So does every component, and the composite's own program, which moves the point once more.
    EXPECT_EQ(engine.path(2), "M0,0 L52,200 L64,0 L0,0 M0,0 L26,200 L64,0 L0,0");
    engine.setSize(32);
    // Twice the size doubles the control value as well: 32 + 20 = 52. Point 2 goes from 200 down
    // to 192.
    EXPECT_EQ(engine.path(0), "M0,0 L52,400 L192,0 L0,0");
}

TEST(tvlTtFont, EmboldensRightAndUp) {
    const testContour square = testRectangle(0, 0, 512, 512);
    testEngine engine(
        testTrueType({testSimpleGlyph({square}), testSimpleGlyph({{square.rbegin(), square.rend()}})}).build(), 8);
    // The square is 4 pixels wide at size 8. This strength adds an eighth of an em, 128 units or
    // one pixel, to both sides and to the advance.
    engine.request.embolden = 2048;
    const std::string bold = "#####/#####/#####/#####/#####/";
    EXPECT_EQ(engine.picture(0), bold);
    EXPECT_EQ(engine.last->advance, 600 + 128);
    // Whichever way its contour runs.
    EXPECT_EQ(engine.picture(1), bold);
}

TEST(tvlTtFont, AStrokeThatMissesThePixelCentresShows) {
    // Pixel centres lie at 32, 96, 160 and so on, and each of these strokes fits between two of
    // them.
    const testContour strokes[] = {testRectangle(70, 0, 90, 192), testRectangle(0, 40, 192, 60),
                                   testRectangle(0, 40, 192, 64)};
    for (const testContour& stroke : strokes) {
        EXPECT_THAT(testEngine(testTrueType({testSimpleGlyph({stroke})}).build(), 16).picture(0),
                    testing::HasSubstr("#"));
    }
    // Also on the right edge of a glyph, and whichever way its contours run.
    const testContour block = testRectangle(0, 0, 128, 192), stem = testRectangle(168, 0, 184, 192);
    const auto turned = [](const testContour& contour) { return testContour(contour.rbegin(), contour.rend()); };
    for (const std::vector<testContour>& letter :
         {std::vector{block, stem}, {turned(block), turned(stem)}, {block, turned(stem)}}) {
        EXPECT_EQ(testEngine(testTrueType({testSimpleGlyph(letter)}).build(), 16).picture(0), "##../##.#/##../");
    }
}

TEST(tvlTtFont, AThinArchKeepsItsWidth) {
    // The control point of the hole lies far outside.
    const testContour outside = {{20, 0}, {170, 400}, {320, 490}, {470, 400}, {620, 0}},
                      hole = {{560, 40}, {320, 840, false}, {80, 40}};
    // The hole's curve peaks at (40 + 2 * 840 + 40) / 4 = 440, which is 50 units below the top of
    // the arch at 490. Its control point at 840 says nothing about where the curve runs.
    EXPECT_THAT(testEngine(testTrueType({testSimpleGlyph({outside, hole})}).build(), 16).picture(0),
                testing::EndsWith("/....##..../...#..#.../..#....#../..#....#../..#.....#./.#......#./.#......#./"
                                  ".#########/"));
}

// Glyph n is a rectangle n pixels wide.
testSfnt mappedFont(const std::vector<testCmapSubtable>& subtables) {
    std::vector<testData> glyphs;
    for (int width = 0; width < 4; ++width) {
        glyphs.push_back(testSimpleGlyph({testRectangle(0, 0, 64 * width, 64)}));
    }
    testSfnt font = testTrueType(glyphs);
    font.tables["cmap"] = testCmap(subtables);
    return font;
}

TEST(tvlTtFont, MapsCharactersBySymbolSet) {
    const testData trimmed = testWords({6, 0, 0, 'A', 1, 3});
    testEngine engine(mappedFont({{1, 0, trimmed},
                                  {3, 1, testSegmentMap('A', 'B', 1)},
                                  {3, 10, testGroupMap(0x10400, 0x10400, 2)},
                                  {3, 7, testWords({10})}})
                          .build(),
                      16);
    const testData table = testWords({0, 0, 1, 28, 0x5501, 0, 0, 0, 7, 1, 0, 0, 0, 0, 0, 36, 3, 1, 'B'});
    tvlSetSymbolData(engine.context, {.trueType = table});
    // The width in pixels doubles as the glyph number, since glyph n is n wide. Failures give
    // their status instead, and those numbers are too large to be mistaken for a width.
    const auto glyphOf = [&](uint16_t symbolSet, uint32_t code) {
        engine.request.symbolSet = symbolSet;
        const tvlErr status = engine.status(code);
        return status == tvlErr::Ok ? engine.last->bitmap.width : int(status);
    };
    EXPECT_EQ(glyphOf(kTvlSymbolSetUnicode, 'A'), 1);
    EXPECT_EQ(glyphOf(kTvlSymbolSetUnicode, 'C'), 69);
    EXPECT_EQ(glyphOf(kTvlSymbolSetUcs4, 0x10400), 2);
    EXPECT_EQ(glyphOf(0xFFFE, 'A'), 69);
    EXPECT_EQ(glyphOf(0x0155, 7), 2);
    EXPECT_EQ(glyphOf(0x0155, 8), 69);
    tvlMetrics_t metrics;
    // Metrics take no request of their own, so this uses symbol set 0x0155 from the line before,
    // where code 8 is not mapped.
    EXPECT_EQ(tvlGlyphMetrics(engine.context, 8, metrics), tvlErr(32767));

    // A map that is there, one that is not, and one that is listed but has a format that cannot be
    // read.
    for (const auto& [platform, encoding, expected] :
         {std::tuple(1, 0, 3), std::tuple(3, 5, 3010), std::tuple(3, 7, 3014)}) {
        engine.request.cmapPlatform = platform;
        engine.request.cmapEncoding = encoding;
        EXPECT_EQ(glyphOf(kTvlSymbolSetExplicitCmap, 'A'), expected);
    }
    engine.request.options = tvlOption::MissingGlyph;
    // The code that failed above now yields glyph 0, which is empty and therefore 0 pixels wide.
    EXPECT_EQ(glyphOf(0x0155, 8), 0);
    engine.request.options = tvlOption::SubstituteCode;
    engine.request.packedCmap = 0x13;
    tvlSetSubstitute(engine.context, 'B');
    EXPECT_EQ(glyphOf(kTvlSymbolSetNone, 'A'), 2);
}

TEST(tvlTtFont, StandsVerticalFormsUpright) {
    // The two spellings of a coverage table, a list of glyphs and a list of ranges, both naming
    // glyph 1. The substitution replaces it with glyph 3.
    for (const testData& coverage : {testWords({1, 1, 1}), testWords({2, 1, 1, 1, 0})}) {
        testSfnt font = mappedFont({}).setWord("hmtx", 12, 1024);
        font.tables["GSUB"] = testWords({1, 0, 0, 10, 18, 1}) + testBytes("vert") +
                              testWords({0, 1, 4, 1, 0, 1, 8, 2, 8, 1, 3}) + coverage;
        font.tables["vhea"] = font.tables["hhea"];
        font.tables["vmtx"] = testWords({0, 0, 0, 0, 0, 0, 900, 128});
        testEngine engine(font.build(), 16);
        engine.request.options = tvlOption::Vertical | tvlOption::VerticalForms;
        EXPECT_EQ(engine.picture(2), "##/");
        // Three pixels high because it is glyph 3 turned on its side. Glyph 2 has no vertical form
        // and stays upright. The advance of 900 is likewise glyph 3's entry in 'vmtx'.
        EXPECT_EQ(engine.picture(1), "#/#/#/");
        // Turned, the glyph spans -1 to 0 by 0 to 3; it moves 18 pixels right and 2 up.
        EXPECT_EQ(std::tuple(engine.last->advance, engine.last->bitmap.left, engine.last->bitmap.top),
                  std::tuple(900, 17 * 16, 5 * 16));
    }
}

TEST(tvlTtFont, ReadsTheStyle) {
    testSfnt font = mappedFont({}).setWord("post", 14, 1).setWord("hmtx", 12, 512);
    // The class at offset 30 is 8, sans serif, and the selection bits at offset 62 hold 0x20,
    // bold.
    font.tables["OS/2"] = testData(30) + testWords({0x0801}) + testData(30) + testWords({0x20});
    const testData file = font.build();
    EXPECT_EQ(tvlTtFace(file, 0).style(),
              cmnFlags(tvlFontStyle::Bold) | tvlFontStyle::SansSerif | tvlFontStyle::TwelvePitch);
}

// One strike of 16 pixels. Glyph 0 is a byte-aligned image, which composites can use; glyph 1 is as given.
testData strikeFont(const testData& subtable, const testData& image, int flags = 0) {
    // Five bytes of metrics (1 high, 2 wide) and one of pixels. With the 4 bytes of the table's
    // header before it, this ends at 10, the offset at which the subtables under test look for
    // their image.
    const testData bar = testData{1, 2, 0, 0, 0} + testBits("11");
    testSfnt font = mappedFont({});
    font.tables["EBDT"] = testLongs({0x20000}) + bar + image;
    font.tables["EBLC"] = testLongs({0x20000, 1, 56, 0, 2, 0}) + testData(24) +
                          testWords({0, 1, 0x1010, 0x100 | flags}) + testWords({0, 0, 0, 16, 1, 1, 0, 28}) +
                          testWords({3, 1, 0, 4, 0, 6}) + subtable;
    return font.build();
}

TEST(tvlTtFont, PrefersEmbeddedBitmaps) {
    // Height 2, width 3, left 1, top 2 and advance 5, all in pixels; the larger form adds three
    // bytes for vertical text.
    const testData small = {2, 3, 1, 2, 5}, big = small + testData(3);
    const testData bytes = testBits("11000000 011"), bits = testBits("110 011");
    // Places glyph 0, the bar of two pixels, at 0,0 and at 1,1. Together they form the same
    // picture as the plain images.
    const testData components = testWords({2, 0, 0x0000, 0, 0x0101});
    const auto offsets = [](int format) { return testWords({1, format, 0, 10}); };
    // The pairs cover the ways to index a strike and to store an image. Each has to lead to the
    // same picture and metrics.
    const std::pair<testData, testData> kCases[] = {
        {offsets(1) + testLongs({0, 7}), small + bytes},
        {testWords({3, 2, 0, 10, 0, 6}), small + bits},
        {testWords({2, 5, 0, 10, 0, 1}) + big, bits},
        {testWords({5, 5, 0, 10, 0, 1}) + big + testWords({0, 2, 9, 1}), testData(1) + bits},
        {testWords({4, 6, 0, 10, 0, 1, 1, 0, 0, 10}), big + bytes},
        {offsets(7) + testLongs({0, 9}), big + bits},
        {offsets(8) + testLongs({0, 16}), small + testData(1) + components},
        {offsets(9) + testLongs({0, 18}), big + components},
    };
    for (const auto& c : kCases) {
        testEngine engine(strikeFont(c.first, c.second), 16);
        EXPECT_EQ(engine.picture(1), "##./.##/") << "case " << &c - kCases;
        EXPECT_EQ(std::tuple(engine.last->bitmap.left, engine.last->bitmap.top, engine.last->advance),
                  std::tuple(16, 32, 320));
        testSurvivesDamage(engine.data, {0, 1}, 300);
    }

    // An unknown format, an image cut short, a missing component, and one that contains itself.
    const std::pair<testData, testData> kUnreadable[] = {
        {offsets(4) + testLongs({0, 7}), small + bytes},
        {offsets(1) + testLongs({0, 6}), small + bytes},
        {offsets(9) + testLongs({0, 14}), big + testWords({1, 2, 0})},
        {offsets(9) + testLongs({0, 14}), big + testWords({1, 1, 0})},
    };
    for (const auto& [subtable, image] : kUnreadable) {
        // One pixel is the outline of glyph 1: an unreadable bitmap is passed over without an
        // error.
        EXPECT_EQ(testEngine(strikeFont(subtable, image), 16).picture(1), "#/");
    }

    const auto isEmbedded = [&](int flags, double size, uint16_t embolden, double slant) {
        testEngine engine(strikeFont(kCases[0].first, kCases[0].second, flags), size);
        engine.request.embolden = embolden;
        engine.setMatrix(1, 0, slant, 1);
        return engine.glyph(1).bitmap.embedded;
    };
    // A strike serves its own size of 16 and not 17. Emboldening by 3278 or a slant of 0.2 rules
    // it out as well, unless the strike carries the flags 0x0C.
    EXPECT_TRUE(isEmbedded(0, 16, 328, 0.36));
    EXPECT_FALSE(isEmbedded(0, 17, 0, 0));
    EXPECT_FALSE(isEmbedded(0, 16, 3278, 0));
    EXPECT_FALSE(isEmbedded(0, 16, 0, 0.2));
    EXPECT_TRUE(isEmbedded(0x0C, 16, 3278, 0.2));
}

TEST(tvlTtFont, DamagedCompositesNeitherCrashNorHang) {
    testSurvivesDamage(compositeFont().build(), {1, 2, 3, 4, 5, 6}, 3000);
}

}  // namespace
