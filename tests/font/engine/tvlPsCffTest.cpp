/*
 * Checks how PostScript outlines in CFF fonts are read, fitted to the grid and found by code or
 * name. testCff assembles each font from char strings and dicts written as text, and bare opens it
 * without an sfnt around it, at a size where a font unit is one pixel. A test then compares the
 * path, the advance or the status number. The stem fitting is also tried directly on tvlPsHints,
 * with no font at all.
 */
#include "font/engine/postscript/tvlPsHints.h"
#include "support/basic/testFolders.h"
#include "support/fontdata/testPostScript.h"
#include "testEngine.h"

namespace {

using enum tvlOutputType;

// At 1,000 pixels to the em a unit is a pixel, 16 in the outline.
testEngine bare(const testCff& font) { return {font.build(), 1000, Cubics, tvlFontFormat::PostScript}; }

// Each copy is followed by a space, so more text can be added directly. It calls itself once for
// each copy.
std::string repeated(const std::string& text, int count) { return count ? text + " " + repeated(text, count - 1) : ""; }

// A line out and back, "M0,0 L10,0 L0,0", and the shortest glyph here that has an outline.
constexpr const char* kBar = "0 hmoveto 10 hlineto endchar";

TEST(tvlPsType2, Draws) {
    // Paths are in font units, and each contour is closed by a line to its start. A bare number is
    // the status of a refusal. Fractions are cut in the result but kept in between: 7 2 div 2 mul
    // is 7 again, while a start at 1.5 is shown as 1.
    const std::pair<std::string, std::string> kCases[] = {
        {"1 2 rmoveto 3 4 5 6 rlineto", "M1,2 L4,6 L9,12 L1,2"},
        {"1 hmoveto 2 3 4 hlineto 5 vmoveto 6 7 vlineto", "M1,0 L3,0 L3,3 L7,3 L1,0 M7,8 L7,14 L14,14 L7,8"},
        {"0 hmoveto 1 2 3 4 5 6 7 8 rcurveline", "M0,0 C1,2 4,6 9,12 L16,20 L0,0"},
        {"0 hmoveto 1 2 3 4 5 6 7 8 rlinecurve", "M0,0 L1,2 C4,6 9,12 16,20 L0,0"},
        {"0 hmoveto 9 1 2 3 4 1 1 1 1 hhcurveto", "M0,0 C1,9 3,12 7,12 C8,12 9,13 10,13 L0,0"},
        {"0 hmoveto 9 1 2 3 4 vvcurveto", "M0,0 C9,1 11,4 11,8 L0,0"},
        {"0 hmoveto 1 2 3 4 5 6 7 8 9 hvcurveto", "M0,0 C1,0 3,3 3,7 C3,12 9,19 17,28 L0,0"},
        {"0 hmoveto 1 2 3 4 5 6 7 hflex", "M0,0 C1,0 3,3 7,3 C12,3 18,0 25,0 L0,0"},
        {"0 hmoveto 1 2 3 4 5 6 7 -1 9 hflex1", "M0,0 C1,2 4,6 9,6 C15,6 22,5 31,0 L0,0"},
        {"0 hmoveto 1 9 1 9 1 9 -1 9 -1 9 9 flex1", "M0,0 C1,9 2,18 3,27 C2,36 1,45 0,54 L0,0"},
        {"0 hmoveto 9 0 9 1 9 0 9 0 9 -1 9 0 250 flex", "M0,0 L54,0 L0,0"},
        {"1.5 -1.5 rmoveto 7 2 div 2 mul hlineto", "M1,-1 L8,-1 L1,-1"},
        {"500 0 9 hstem 1 2 hintmask #C0 0 hmoveto -107 callsubr", "M0,0 L5,0 L5,6 L0,0"},
        {"5 hmoveto", "607"},
        {"1 hlineto", "376"},
        {"0 hmoveto 1 2 3 hvcurveto", "1201"},
        {"1 2", "1237"},
        {"0 0 65 66", "69"},
        {"1 0 put", "1217"},
        {"0 callsubr", "1229"},
        {"-106 callsubr", "325"},
        {repeated("1", 65), "325"},
        {repeated("1 1 hstem", 97), "350"},
    };
    for (const auto& [charString, expected] : kCases) {
        // With so few subroutines the bias is 107, so -107 calls the first and -106 the second.
        // The first local one draws a line and calls the global one; the second calls itself
        // without end and has to be stopped.
        const testCff font{{charString + " endchar"},
                           {{"", {"5 hlineto -107 callgsubr return", "-106 callsubr"}}},
                           {"6 vlineto return"}};
        EXPECT_EQ(bare(font).path(0, 16), expected) << charString.substr(0, 60);
    }
    // Shades drawn dot by dot take thousands of segments.
    const auto curves = [](int thousands) {
        // Forty operands make ten curves, and a hundred such lines make a thousand in each call of
        // the global subroutine.
        return bare({.glyphs = {"0 hmoveto " + repeated("-107 callgsubr", thousands) + "endchar"},
                     .globalSubrs = {repeated(repeated("1", 40) + "hhcurveto", 100) + "return"}});
    };
    EXPECT_EQ(curves(10).status(0), tvlErr::Ok);
    // Running out of room for the outline must end in a status of its own, not in a cut outline.
    EXPECT_EQ(curves(44).status(0), tvlErr::WorkBufferFull);
}

TEST(tvlPsType2, ComposesAccentedCharacters) {
    // "A", "grave", the two together, and "B" made of itself.
    testEngine engine =
        bare({.glyphs = {"endchar", kBar, "3 vmoveto 2 vlineto endchar", "40 5 20 65 193 endchar", "0 0 66 66 endchar"},
              .charset = testData{0} + testWords({34, 124, 174, 35})});
    // The accent's line from 3 to 5 is moved by 5 and 20, the operands before the two character
    // codes, and so runs from (5,23) to (5,25).
    EXPECT_EQ(engine.path(3, 16), "M0,0 L10,0 L0,0 M5,23 L5,25 L5,23");
    EXPECT_EQ(engine.last->advance, 40);
    // A character composed of itself has to be refused, or it would be built without end.
    EXPECT_EQ(engine.status(4), tvlErr::BadCharString);
}

TEST(tvlPsType2, TakesTheWidthFromTheFirstOperator) {
    // An operand more than the first operator needs is the width, as a difference from
    // nominalWidthX: 7 + 100 = 107. The bar has no such operand and takes defaultWidthX.
    const testCff font{{kBar, "7 1 2 hstem endchar", "8 1 2 rmoveto endchar", "9 hintmask endchar"},
                       {{"333 defaultWidthX 100 nominalWidthX"}}};
    testEngine engine = bare(font);
    testEngine wrapped(font.wrap().build(), 1000);
    for (const auto& [glyph, advance] : {std::pair(1, 107), std::pair(2, 108), std::pair(3, 109)}) {
        EXPECT_EQ(engine.glyph(glyph).advance, advance);
    }
    EXPECT_EQ(engine.glyph(0).advance, 333);
    // Inside an sfnt the advance comes from the font's metrics table, not from the char string.
    EXPECT_EQ(wrapped.glyph(0).advance, 600);
}

TEST(tvlPsType2, HintMasksChooseTheStems) {
    const std::string square = "103 hmoveto 100 50 -100 hlineto endchar";
    // Both glyphs have the same square and the same stem from 103 to 203, but the mask of the
    // second turns the stem off.
    testEngine engine = bare({{"103 100 vstem " + square, "103 100 hintmask #00 " + square}});
    engine.setSize(25);
    const tvlBox_t fitted = engine.glyph(0).bounds;
    // At 25 pixels to the em a unit is 0.4 sixteenths, so the stem's edges at 41.2 and 81.2 move
    // to whole pixels, 48 and 96, and it grows from 2.5 pixels to 3.
    EXPECT_EQ(std::pair(fitted.xMin, fitted.xMax), std::pair(48, 96));
    EXPECT_NEAR(engine.glyph(1).bounds.xMax, 203 * 0.4, 4);
}

TEST(tvlPsHints, FitsStemsToTheGrid) {
    // One unit to the sixteenth of a pixel.
    constexpr int32_t k = 2048;
    constexpr tvlBox_t kGuard{-1024, -1024, 1024, 1024};
    tvlPsPrivate_t values;
    // The third pair starts at 505, inside the second, which ends at 510. It is dropped, and two
    // zones remain.
    values.setBlueValues(std::vector<double>{-15, 0, 500, 510, 505, 600});
    // The vertical stem of 23 units below is taken as 28 and so rounded to two pixels; the
    // horizontal one of the same width becomes a single pixel.
    values.stdVW = 28;
    EXPECT_EQ(values.zones.size(), 2u);

    const struct {
        bool vertical;
        int32_t from, to, fittedFrom, fittedTo;
    } kStems[] = {
        {true, 10, 33, 16, 48},     // snaps to StdVW
        {false, 10, 33, 16, 32},    // does not
        {true, 100, 103, 96, 112},  // at least a pixel
        {false, -5, 43, 0, 48},     // by the flat edge of a zone
        {false, -10, 38, -16, 32},  // by its overshoot
        {false, 463, 507, 448, 496},
    };
    for (const auto& stem : kStems) {
        tvlPsHints hints(values, {k, 0, 0, k}, kGuard);
        hints.addStem(stem.vertical, stem.from, stem.to);
        const auto fitted = [&](int32_t at) {
            // A vertical stem moves only x and a horizontal one only y, so this reads the
            // coordinate that the hint acts on.
            return hints.transform({at, at}).*(stem.vertical ? &tvlPoint_t::x : &tvlPoint_t::y);
        };
        EXPECT_EQ(std::pair(fitted(stem.from), fitted(stem.to)), std::pair(stem.fittedFrom, stem.fittedTo))
            << stem.from;
        // Points between the two edges are interpolated, so the middle of the stem stays in the
        // middle.
        EXPECT_NEAR(fitted((stem.from + stem.to) / 2), (stem.fittedFrom + stem.fittedTo) / 2, 3);
        // A coordinate far outside the guard box is held at a limit instead of being carried
        // through as 9000.
        EXPECT_EQ(fitted(9000), 3072);
    }

    // An axis is fitted only while its result depends on a single coordinate. The shear of 7 is
    // small enough to be ignored, and a quarter turn swaps the axes. A full shear leaves one axis
    // fitted, and a turn by 45 degrees neither: 100 + 203 = 303. At 512 times the scale nothing is
    // fitted.
    const std::pair<tvlPsMatrix_t, tvlPoint_t> kShapes[] = {
        {{k, 7, 0, k}, {96, 208}}, {{0, -k, k, 0}, {-208, 96}}, {{k, k, 0, k}, {303, 208}},
        {{k, 0, k, k}, {96, 303}}, {{k, k, -k, k}, {303, 103}}, {{512 * k, 0, 0, k}, {51200, 203}},
    };
    for (const auto& [matrix, expected] : kShapes) {
        tvlPsHints hints(values, matrix, kGuard);
        hints.addStem(true, 100, 150);
        hints.addStem(false, 203, 250);
        EXPECT_EQ(hints.transform({100, 203}), expected);
    }

    tvlPsHints three(values, {k, 0, 0, k}, kGuard);
    three.addStem3(true, std::array{0, 40, 100, 40, 200, 40});
    // Each stem of 40 becomes 48 and each gap of 60 becomes 64. The third stem follows from these
    // sums and not from its own place, so the equal spacing is kept.
    EXPECT_EQ(three.transform({200, 0}).x, 48 + 64 + 48 + 64);

    tvlPsHints crowded(values, {k, 0, 0, k}, kGuard);
    for (int32_t x = -2000; x < 2000; x += 32) {
        crowded.addStem(true, x, x + 16);
    }
    // With 125 stems close together the roundings must not add up: the far end stays within 2 of
    // where it would be without hints.
    EXPECT_NEAR(crowded.transform({1999, 0}).x, 1999, 2);
}

TEST(tvlPsCffFont, FindsGlyphs) {
    // Glyph n has the width n. They are "A", "B" and a name of the font's own.
    testCff font{.glyphs = {"0 endchar", "1 endchar", "2 endchar", "3 endchar"}, .strings = {testBytes("own")}};
    // Gives the advance, which equals the glyph's number, or the status when there is no glyph. A
    // name is used only if it is not empty, through the substitution for this code.
    const auto glyphOf = [&](uint16_t symbolSet, uint32_t code, std::string_view name = {}) {
        testEngine engine = bare(font);
        engine.request.symbolSet = symbolSet;
        engine.request.options.set(tvlOption::SubstituteCode, !name.empty());
        tvlSetSubstitute(engine.context, code, name);
        const tvlErr status = engine.status(code);
        return engine.last ? engine.last->advance : int(status);
    };
    // The font has no charset yet, so the predefined one applies, where the space is glyph 1 and
    // the exclamation mark glyph 2.
    EXPECT_EQ(glyphOf(kTvlSymbolSetFontEncoding, '!'), 2);
    // The four glyphs are numbered 0 to 3, so 4 is the first number past the end.
    EXPECT_EQ(glyphOf(kTvlSymbolSetGlyphIds, 4), 1229);
    for (const testData& charset : {testData{0} + testWords({34, 35, 391}), testData{1, 0, 34, 1, 1, 135, 0},
                                    testData{2} + testWords({34, 1, 391, 0})}) {
        // The same three names are stored in each of the three charset formats, so every lookup
        // must give the same glyph.
        font.charset = charset;
        EXPECT_EQ(glyphOf(kTvlSymbolSetFontEncoding, 'B'), 2);
        EXPECT_EQ(glyphOf(kTvlSymbolSetUnicode, 'B'), 2);
        // The standard strings know "C", but this font has no such glyph.
        EXPECT_EQ(glyphOf(kTvlSymbolSetUnicode, 'C'), 69);
        EXPECT_EQ(glyphOf(kTvlSymbolSetUnmapped, 391), 3);
        EXPECT_EQ(glyphOf(kTvlSymbolSetNone, 0, "own"), 3);
        EXPECT_EQ(glyphOf(kTvlSymbolSetNone, 0, "A"), 1);
    }
    // Each encoding ends the file.
    for (const testData& encoding : {testData{0, 3, 9, 7, 8}, testData{1, 2, 9, 0, 7, 1}}) {
        // Both encoding formats give code 8 to glyph 3.
        font.encoding = encoding;
        EXPECT_EQ(glyphOf(kTvlSymbolSetFontEncoding, 8), 3);
    }
    // The Expert encoding: exclamsmall, onequarter and Ydieresissmall.
    font.encoding = {};
    font.topDict = "1 Encoding";
    font.charset = testData{0} + testWords({229, 158, 378});
    for (const auto& [code, glyph] : {std::pair(33, 1), std::pair(188, 2), std::pair(255, 3)}) {
        EXPECT_EQ(glyphOf(kTvlSymbolSetFontEncoding, uint32_t(code)), glyph);
    }
}

TEST(tvlPsCffFont, ChoosesAFontOfASet) {
    testEngine engine =
        bare({.glyphs = {kBar}, .topDict = "0 SyntheticBase 0.002 0 0 0.002 0 0 FontMatrix", .names = {"One", "Two"}});
    // Without a name in the request the first font of the set is used.
    EXPECT_EQ(engine.path(0, 16), "M0,0 L10,0 L0,0");
    // This font takes its glyphs from the first through SyntheticBase. Its matrix has 0.002 in
    // place of the usual 0.001, so the bar is twice as long.
    engine.request.fontName = {"Two"};
    EXPECT_EQ(engine.path(0, 16), "M0,0 L20,0 L0,0");
    engine.request.fontName = {"Three"};
    EXPECT_EQ(engine.status(0), tvlErr(1200));
}

TEST(tvlPsCffFont, RefusesBadDicts) {
    for (const auto& [dict, status] :
         {std::pair("0 SyntheticBase", 1222), std::pair("1 SyntheticBase", 1222), std::pair("-1 Encoding", 1224),
          std::pair("0 CharStrings", 1226), std::pair("#0C #27", 1228), std::pair("9 9999 Private", 1208),
          std::pair("11 22 Private", 1222)}) {
        EXPECT_EQ(bare({.glyphs = {kBar}, .topDict = dict}).status(0), tvlErr(status)) << dict;
    }
    testSfnt disguised = testCff{{kBar}}.wrap();
    // The table that should hold a CFF font holds a Type 1 program instead, so its contents have
    // to be checked and not only its tag.
    disguised.tables["CFF "] = testType1{{{"A", "0 0 hsbw endchar"}}}.build();
    EXPECT_EQ(testEngine(disguised.build(), 16).status(0), tvlErr::BadCharString);
}

testCff cidFont() {
    // The glyphs share this text, so what they draw depends only on the subroutines of the font
    // dict chosen for each.
    const std::string glyph = "0 hmoveto -107 callsubr endchar";
    return {.glyphs = {glyph, glyph, glyph, kBar},
            .fontDicts = {{"", {"1 hlineto return"}, "0.002 0 0 0.002 0 0 FontMatrix"}, {"", {"3 hlineto return"}}, {}},
            .fdSelect = {3, 0, 3, 0, 0, 0, 0, 1, 1, 0, 2, 2, 0, 4}};
}

TEST(tvlPsCffFont, EachFontDictHasItsOwnSubrsAndMatrix) {
    testCff font = cidFont();
    testEngine engine(font.wrap().build(), 1000, Cubics);
    EXPECT_EQ(engine.path(0, 16), "M0,0 L2,0 L0,0");
    EXPECT_EQ(engine.path(1, 16), "M0,0 L3,0 L0,0");
    // The third font dict has no subroutines, so the same call finds nothing.
    EXPECT_EQ(engine.path(2), "1229");

    // The two matrices are multiplied: 0.002 * 2 makes the first glyph's line of 1 unit 4 pixels
    // long. The second dict has no matrix of its own, so only the top one counts and 3 becomes 6.
    font.topDict = "0.002 0 0 0.002 0 0 FontMatrix";
    font.fontDicts[0].entries = "2 0 0 2 0 0 FontMatrix";
    EXPECT_EQ(bare(font).path(0, 16), "M0,0 L4,0 L0,0");
    EXPECT_EQ(bare(font).path(1, 16), "M0,0 L6,0 L0,0");
}

TEST(tvlPsCffFont, EmboldensByTheEm) {
    testEngine engine =
        bare({.glyphs = {"0 hmoveto 1024 1024 -1024 hlineto endchar", "0 hmoveto 1024 1024 -1024 vlineto endchar"},
              .topDict = "0.00048828125 0 0 0.00048828125 0 0 FontMatrix"});
    // The font has 2048 units to the em, so the square is 500 pixels wide, and this weight adds
    // 20, a fiftieth of the em, whatever the font's units.
    engine.request.embolden = 328;
    EXPECT_EQ(engine.glyph(0).bounds, (tvlBox_t{0, 0, 520 * 16, 520 * 16}));
    engine.request.outputType = Bitmap;
    // The two squares run in opposite directions, and both must grow instead of one shrinking.
    EXPECT_EQ(engine.picture(1), engine.picture(0));
    engine.request.outputType = Quadratics;
    EXPECT_EQ(engine.status(0), tvlErr(950));
    engine.setMatrix(1, 1, 1, 1);
    // This matrix flattens everything onto a line. The output type is still one that is refused,
    // so the status also shows that the matrix is checked first.
    EXPECT_EQ(engine.status(0), tvlErr(608));
}

// One axis from 100 to 500, with the default at 200.
testCff multipleMasterFont() {
    // The line is 100 long plus 400 times the weight of the second master. That weight is (design
    // - 100) / 400, so a design value of 400 gives 0.75 and a length of 400.
    return {.glyphs = {"0 hmoveto 100 400 1 blend hlineto endchar"},
            .fontDicts = {{"#1F #8B #EF #8C #10 #0E defaultWidthX"}},
            .topDict = "2 200 4 391 392 MultipleMaster",
            .strings = {testType2("2 0 1 load 0 get 100 sub 400 div 1 put 1 0 1 1 store endchar"),
                        testType2("1 1 1 load 1 1 get sub 0 put 0 0 0 2 store endchar")}};
}

TEST(tvlPsCffFont, BlendsMasters) {
    testCff font = multipleMasterFont();
    testEngine engine = bare(font);
    // Both 0xFFFF and 600, which lies beyond the axis, fall back to the default of 200, whose
    // weight of 0.25 gives a length of 200.
    for (const auto& [design, length] : {std::pair(0xFFFF, 200), std::pair(400, 400), std::pair(600, 200)}) {
        engine.request.designVector[0] = design;
        EXPECT_EQ(engine.glyph(0).bounds.xMax, 16 * length);
        // The default width is blended by the same weight, from 0 to 100: a length of 400 goes
        // with an advance of 75.
        EXPECT_EQ(engine.last->advance, (length - 100) / 4);
    }
    // A default of 900 lies outside the axis, so the font is refused and not moved to the nearest
    // end.
    font.topDict = "2 900 4 391 392 MultipleMaster";
    EXPECT_EQ(bare(font).status(0), tvlErr(1207));
}

TEST(tvlPsCffFont, RunsType1CharStrings) {
    // Type 1 subroutine numbers have no bias, so 0 is the first one. The 5 before hsbw is the side
    // bearing, where the outline starts.
    EXPECT_EQ(bare({.glyphs = {"5 70 hsbw 0 hmoveto 0 callsubr endchar"},
                    .fontDicts = {{"", {"9 vlineto return"}}},
                    .topDict = "1 CharstringType"})
                  .path(0, 16),
              "M5,0 L5,9 L5,0");
}

TEST(tvlPsCffFont, DamagedFontsNeitherCrashNorHang) {
    for (const testCff& font : {cidFont(), multipleMasterFont()}) {
        // Codes past the last glyph are asked for too: the second font has just one glyph, so
        // there only code 0 can add to the count of drawn glyphs.
        testSurvivesDamage(font.build(), {0, 1, 3}, 4000, [](testEngine& engine) {
            engine.request.fontFormat = tvlFontFormat::PostScript;
            engine.request.outputType = Cubics;
        });
    }
}

}  // namespace
