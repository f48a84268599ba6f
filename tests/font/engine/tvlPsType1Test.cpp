/*
 * Feeds small Type 1 fonts, spelled out as text, to the engine and compares outlines, metrics and
 * status numbers with known values. The builders describe a font, build() turns it into file
 * bytes, and engineOf wraps those in an engine whose path() gives a path or, on failure, the
 * status number as text. That lets one table mix good charstrings with bad ones. The tokenizer and
 * the dictionary parser are also called directly.
 */
#include "font/engine/postscript/type1/tvlPsType1Dict.h"
#include "support/basic/testFolders.h"
#include "support/fontdata/testPostScript.h"
#include "testEngine.h"

namespace {

// A size of 1000 on a 1000-unit em makes one pixel one font unit. Outline coordinates come in
// sixteenths of a pixel here, hence the 16 passed to path().
testEngine engineOf(const testData& font) { return {font, 1000, tvlOutputType::Cubics, tvlFontFormat::PostScript}; }

// With the subroutines that flex and hint replacement call, one that draws, and one that calls itself.
testType1 fontWith(const std::string& charString) {
    // Paths of A begin at its side bearing of 10. The order of the subroutines matters to the
    // tests: 0 ends a flex, 1 begins it, 2 records a point, 3 holds a hint, 4 draws and 5
    // recurses.
    return {{{"A", "10 500 hsbw " + charString + " endchar"},
             {"B", "20 600 hsbw 0 hmoveto 5 hlineto closepath endchar"},
             {"grave", "30 300 hsbw 0 hmoveto 7 vlineto closepath endchar"}},
            {"3 0 callothersubr pop pop setcurrentpoint return", "0 1 callothersubr return", "0 2 callothersubr return",
             "0 9 hstem return", "4 hlineto return", "5 callsubr"}};
}

// The first of the seven moves goes to the flex's reference point. From 10,0 they visit 40,0, then
// 20,0 30,1 40,1 50,1 60,0 70,0, which become two curves. The final 70 0 repeats the end point in
// absolute coordinates, so it fits only a start at 10,0. The height is in hundredths of a pixel.
std::string flexOf(int height) {
    std::string text = "0 hmoveto 1 callsubr ";
    for (const char* step : {"30 0", "-20 0", "10 1", "10 0", "10 0", "10 -1", "10 0"}) {
        text += step + std::string(" rmoveto 2 callsubr ");
    }
    return text + std::to_string(height) + " 70 0 0 callsubr 5 vlineto";
}

TEST(tvlPsReader, Tokenizes) {
    using enum tvlPsTokenKind;
    // The highest radix is 36, so 37#1 becomes a name. The odd hexadecimal digit 4 is padded to
    // 40, an @. The last closing brace has no partner and reads as End.
    const testData text = testBytes("/Name/x 8#17 36#Z 37#1 -.5 1e3 e3 % comment\n(a(b)\\101\\n\\)) <41 42 4>[{-7}]}");
    const std::tuple<tvlPsTokenKind, const char*, double> kExpected[] = {
        {Name, "Name", 0},       {Name, "x", 0},      {Integer, "8#17", 15}, {Integer, "36#Z", 35},
        {Name, "37#1", 0},       {Real, "-.5", -0.5}, {Real, "1e3", 1000},   {Name, "e3", 0},
        {String, "a(b)A\n)", 0}, {String, "AB@", 0},  {Bracket, "[", 0},     {Brace, "{", 0},
        {Integer, "-7", -7},     {Brace, "}", 0},     {Bracket, "]", 0},     {End, "", 0},
    };
    tvlPsReader reader(text);
    for (const auto& [kind, spelling, number] : kExpected) {
        const tvlPsToken_t token = reader.nextToken();
        EXPECT_EQ(std::tuple(token.kind, token.text, token.isNumber() ? token.number : 0),
                  std::tuple(kind, spelling, number));
    }
}

TEST(tvlPsType1, Draws) {
    std::string tooMany;
    for (int i = 0; i < 52; ++i) {
        tooMany += "1 ";
    }
    // Closepath leaves the current point alone, so after a line to 11,0 the next contour starts at
    // 11,0. In the sbw case 7 2 div is 3.5, which gives a start of 4.5,-1.5, printed as 5,-1. The
    // seac accent moves by 10 + 40 - 30 = 20 and adds its own bearing of 30. A flex one pixel deep
    // keeps its curves at height 50 and becomes a line at 250.
    const std::pair<std::string, std::string> kCases[] = {
        {"1 2 rmoveto 3 4 rlineto 5 hlineto 6 vlineto closepath", "M11,2 L14,6 L19,6 L19,12 L11,2"},
        {"0 vmoveto 1 2 3 4 5 6 rrcurveto 1 2 3 4 vhcurveto 1 2 3 4 hvcurveto",
         "M10,0 C11,2 14,6 19,12 C19,13 21,16 25,16 C26,16 28,19 28,23 L10,0"},
        {"100 200 moveto 1 2 lineto 3 4 5 6 7 8 curveto", "M100,200 L1,2 C3,4 5,6 7,8 L100,200"},
        {"0 hmoveto 1 hlineto closepath 2 vlineto closepath 1 hmoveto", "M10,0 L11,0 L10,0 M11,0 L11,2 L11,0"},
        {"1 2 0 0 sbw 7 2 div -7 2 div rmoveto 65536 256 div hlineto", "M5,-1 L261,-1 L5,-1"},
        {"3 1 3 callothersubr pop callsubr 1 2 2 12 callothersubr 0 hmoveto 4 callsubr", "M10,0 L14,0 L10,0"},
        {"0 2 10 2 20 2 vstem3 0 hmoveto 22 hlineto", "M10,0 L32,0 L10,0"},
        {flexOf(50), "M10,0 C20,0 30,1 40,1 C50,1 60,0 70,0 L70,5 L10,0"},
        {flexOf(250), "M10,0 L70,0 L70,5 L10,0"},
        {"30 40 50 66 193 seac", "M20,0 L25,0 L20,0 M50,50 L50,57 L50,50"},
        {"0 0 0 66 1 seac", "326"},
        {"0 0 0 65 65 seac", "325"},
        {"1 hlineto", "376"},
        {"6 callsubr", "313"},
        {"5 callsubr", "325"},
        {"0 callsubr", "325"},
        {"1 0 div", "325"},
        {"1 2 2 14 callothersubr", "325"},
        {"rlineto", "325"},
        {"return", "325"},
        {"#02", "325"},
        {tooMany, "325"},
    };
    for (const auto& [charString, expected] : kCases) {
        EXPECT_EQ(engineOf(fontWith(charString).build()).path('A', 16), expected) << charString;
    }
}

TEST(tvlPsType1, ReadsEveryFormOfFile) {
    for (const testType1Form form : {testType1Form::Binary, testType1Form::Hexadecimal, testType1Form::Segmented}) {
        testEngine engine = engineOf(fontWith("0 hmoveto 4 callsubr").build(form));
        EXPECT_EQ(engine.path(193, 16), "M30,0 L30,7 L30,0");
        EXPECT_EQ(engine.path('C'), "64");
        EXPECT_EQ(engine.path('A', 16), "M10,0 L14,0 L10,0");
        tvlMetrics_t metrics;
        tvlGlyphMetrics(engine.context, 'B', metrics);
        EXPECT_EQ(std::tuple(metrics.sideBearing.x, metrics.advance, metrics.unitsPerEm), std::tuple(20, 600, 1000));
        EXPECT_GT(tvlPurge(engine.context, tvlPurgeMode::Fonts), 6080u);
    }
}

TEST(tvlPsType1, RefusesBadDictionariesByNumber) {
    const std::tuple<const char*, const char*, int> kCases[] = {
        {"/FontMatrix [1 2 3] def", "", 301},
        {">", "", 303},
        {"/BlendAxisTypes [/A /B] def /WeightVector [1 0 0] def", "", 339},
        {"/BlendAxisTypes [1] def", "", 342},
        {"/BlendDesignMap [[[x]]] def", "", 344},
        {"/FontBBox {1 2 3} def", "", 348},
        {"", "/lenIV 1.5 def", 304},
        {"", "/StdVW 5 def", 305},
        {"", "/BlueValues [0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0] def", 307},
        {"", "/BlueScale x def", 309},
        {"", "/Subrs 1 dict", 312},
        {"", "/Subrs 1 array dup 1 1 RD x NP", 313},
        {"", "/CharStrings 1 dict begin /x y", 314},
        {"", "/CharStrings 1 dict begin /x 1 RD x ND /y 1 RD y ND", 315},
        {"", "/Subrs 9999999 array", 316},
        {"", "/StemSnapH [1 2 3 4 5 6 7 8 9 10 11 12 13] def", 337},
        {"", "/ForceBold 1 def", 1303},
        // Neither a procedure nor binary data holds keys.
        {"{/FontMatrix get} pop", "/Erode 8 RD /lenIV x ND", 0},
    };
    for (const auto& [fontDict, privateDict, status] : kCases) {
        testType1 font = fontWith("");
        font.fontDict = fontDict;
        font.privateDict = privateDict;
        // Drawing B, whose charstring is sound, leaves the dictionaries as the cause of a failure.
        EXPECT_EQ(engineOf(font.build()).status('B'), tvlErr(status)) << fontDict << privateDict;
    }
}

// Two axes, the first with a bend in its map.
testType1 multipleMasterFont() {
    // Othersubr 15 takes the first master's values, 100 and 7, then three differences for each.
    // The line is thus 100 + 100 w1 + 200 w2 + 400 w3 wide and stays 7 high.
    testType1 font = fontWith("0 hmoveto 100 7 100 200 400 0 0 0 8 15 callothersubr pop pop rlineto");
    font.fontDict =
        "/Weight (Bold) def /ItalicAngle -12.5 def /isFixedPitch true def"
        "/BlendDesignPositions [[0 0][1 0][0 1][1 1]] def /BlendDesignMap [[[0 0][100 0.5][500 1]] [[10 0][20 1]]] def"
        "/BlendAxisTypes [/Weight /Width] def /WeightVector [0.25 0.25 0.25 0.25] def /FontBBox {{0 0}{0 0}{9 9}{9 9}} "
        "def";
    font.privateDict =
        "/BlueValues [-5 0] def /BlueValues [[-10 -20 -30 -40][0 0 0 0]] def /StdVW [[40 80 40 80]] def /ForceBold "
        "[true false] def";
    return font;
}

TEST(tvlPsType1, BlendsMasters) {
    testEngine engine = engineOf(multipleMasterFont().build());
    // At 300,10 the axes map to 0.75 and 0, so the length is 100 + 0.75 * 100 = 175. A value
    // outside the map, such as 501, brings back the default weights: 100 + 0.25 * 700 = 275.
    for (const auto& [first, second, length] : {std::tuple(0xFFFF, 0xFFFF, 275), std::tuple(300, 10, 175),
                                                std::tuple(500, 20, 500), std::tuple(501, 20, 275)}) {
        engine.request.designVector = {uint16_t(first), uint16_t(second)};
        EXPECT_EQ(engine.glyph('A').bounds, (tvlBox_t{160, 0, 160 + 16 * length, 7 * 16})) << first;
    }

    tvlPool pool(tvlPool::kFontBudget);
    // 100,20 maps to 0.5 and 1, so the last two masters weigh one half each: (40 + 80) / 2 = 60
    // and (-30 - 40) / 2 = -35.
    const tvlPsType1Dict_t dict = tvlPsParseFont(engine.data, {100, 20}, pool);
    EXPECT_EQ(dict.hints.stdVW, 60);
    EXPECT_EQ(dict.hints.zones.at(0).overshoot, -35);
    EXPECT_EQ(dict.style, cmnFlags(tvlFontStyle::Bold) | tvlFontStyle::FixedPitch);
}

testData cidKeyedFont() {
    testType1 font = fontWith("0 hmoveto 4 callsubr");
    // Glyph ids follow the order of the names, so C takes 2 and moves grave to 3.
    font.glyphs["C"] = "";
    return font.buildCidKeyed();
}

TEST(tvlPsType1, DrawsCidKeyedFonts) {
    testEngine engine = engineOf(cidKeyedFont());
    EXPECT_EQ(engine.path(3, 16), "M30,0 L30,7 L30,0");
    EXPECT_EQ(engine.path(0, 16), "M10,0 L14,0 L10,0");
    EXPECT_EQ(engine.path(2), "64");
    EXPECT_EQ(engine.path(4), "315");
}

TEST(tvlPsType1, DamagedFontsNeitherCrashNorHang) {
    for (const testData& font :
         {fontWith(flexOf(50)).build(testType1Form::Segmented), cidKeyedFont(),
          fontWith("30 40 50 66 193 seac").build(testType1Form::Hexadecimal), multipleMasterFont().build()}) {
        testSurvivesDamage(font, {0, 1, 'A', 'B'}, 2000, [](testEngine& engine) {
            engine.request.fontFormat = tvlFontFormat::PostScript;
            engine.request.outputType = tvlOutputType::Lines;
            engine.request.designVector = {300, 15};
        });
    }
}

}  // namespace
