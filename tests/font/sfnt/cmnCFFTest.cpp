/*
 * Checks how the highest point of a CFF glyph is found and how Type 2 charstrings are run. Fonts
 * are written as readable charstring text, which testCff turns into a binary table. The first
 * tests go through cmnCFF, which has to find the charstring, the right subroutines and the
 * dictionaries before it can run a glyph. The computing test drives cmnType2 directly with its own
 * registers and stack, so that it can look at the values left behind. Bad programs must end in an
 * exception in both cases.
 */
#include "font/sfnt/cmnCFF.h"

#include <gmock/gmock.h>

#include "support/fontdata/testPostScript.h"

namespace {

int32_t yMaxOf(const testCff& font, uint16_t glyph = 0) {
    const testData table = font.build();
    return cmnCFF(table).glyphYMax(glyph);
}

TEST(cmnCFF, FindsTheHighestPoint) {
    // In vlineto the operands alternate, so 10 + 20 counts and 99 goes to x. 10.75 twice is 21.5
    // and is rounded up to 22. A glyph wholly below the baseline gives 0. The curve reports its
    // control points at 40, though the curve itself stays lower. In flex1 the steps add up to 3
    // across and 58 up, so the last operand is vertical: 58 + 30 = 88. The byte after hintmask is
    // mask data and must be skipped, not run.
    const std::pair<const char*, int32_t> kCases[] = {
        {"500 0 70 rmoveto 5 -5 rlineto", 70},
        {"0 hmoveto 10 99 20 vlineto", 30},
        {"0 hmoveto 0 10.75 rlineto 0 10.75 rlineto", 22},
        {"-50 vmoveto 5 -5 rlineto", 0},
        {"0 hmoveto 0 40 10 0 0 -30 rrcurveto", 40},
        {"0 hmoveto 1 20 1 20 1 20 0 -1 0 -1 30 flex1", 88},
        {"1 2 3 4 hstem 5 6 hintmask #E0 9 vmoveto", 9},
    };
    for (const auto& [charString, yMax] : kCases) {
        // The matrix holds reals in plain and exponent notation; it must parse and leave the
        // result in font units.
        EXPECT_EQ(
            yMaxOf({.glyphs = {std::string(charString) + " endchar"}, .topDict = "0.001 0 0 1E-3 0 0 FontMatrix"}),
            yMax)
            << charString;
    }
}

TEST(cmnCFF, UsesTheSubrsOfTheGlyphsFontDict) {
    // The same mapping in both formats: format 0 lists a font dict for each glyph, format 3 gives
    // ranges that end with the glyph count, 2.
    for (const testData& select : {testData{0, 0, 1}, testData{3, 0, 2, 0, 0, 0, 0, 1, 1, 0, 2}}) {
        // With few subroutines the bias is 107, so -107 calls number 0 of the glyph's own font
        // dict. That one ends the glyph, so the 99 after the second call must not count.
        const testCff font{.glyphs = {"-107 callsubr", "-107 callsubr 99 vlineto"},
                           .fontDicts = {{"", {"10 vmoveto endchar"}}, {"", {"20 vmoveto endchar"}}},
                           .fdSelect = select};
        EXPECT_EQ(yMaxOf(font, 0), 10);
        EXPECT_EQ(yMaxOf(font, 1), 20);
    }
}

TEST(cmnCFF, RefusesBadCharStrings) {
    const std::string tenCalls = "dup callgsubr dup callgsubr dup callgsubr dup callgsubr dup callgsubr ";
    std::vector<std::string> fanOut;
    // Each subroutine pushes the number of the next and calls it ten times, as tenCalls holds five
    // calls and is used twice. Thirteen such levels would make about 10^13 calls, so the glyph
    // must be refused long before it could finish.
    for (int i = 1; i < 14; ++i) {
        fanOut.push_back(std::to_string(i - 107) + " " + tenCalls + tenCalls + "drop return");
    }
    fanOut.push_back("return");
    // In turn: a glyph beyond the last, a program without endchar, a call with no local
    // subroutines present, a subroutine that calls itself, and the fan-out.
    EXPECT_THROW(yMaxOf({{"endchar"}}, 1), cmnException);
    EXPECT_THROW(yMaxOf({{"1 vmoveto"}}), cmnException);
    EXPECT_THROW(yMaxOf({{"0 callsubr endchar"}}), cmnException);
    EXPECT_THROW(yMaxOf({.glyphs = {"-107 callgsubr"}, .globalSubrs = {"-107 callgsubr"}}), cmnException);
    EXPECT_THROW(yMaxOf({.glyphs = {"-107 callgsubr endchar"}, .globalSubrs = fanOut}), cmnException);
}

TEST(cmnCFF, NamesWhatIsMissing) {
    // A real is no usable offset, and Private needs a size and an offset, so both entries count as
    // absent.
    for (const auto& [topDict, message] : {std::pair("1.5 CharStrings", "CFF Font has no Charstrings Index."),
                                           std::pair("1 Private", "CFF Font has no Private Dict.")}) {
        const testCff font{.glyphs = {"endchar"}, .topDict = topDict};
        EXPECT_THAT([&] { yMaxOf(font); }, testing::ThrowsMessage<cmnException>(testing::EndsWith(message)));
    }
}

TEST(cmnType2, BiasesSubroutineNumbersByTheirCount) {
    for (const auto& [count, bias] : {std::pair(1239, 107), std::pair(1240, 1131), std::pair(33900, 32768)}) {
        // Only number 0 draws anything; with a wrong bias the call would hit an empty subroutine
        // or none. The counts lie on both sides of the step at 1240 and on the one at 33900.
        testCff font{.glyphs = {std::to_string(-bias) + " callgsubr"}, .globalSubrs = std::vector<std::string>(count)};
        font.globalSubrs[0] = "7 vmoveto endchar";
        EXPECT_EQ(yMaxOf(font), 7) << count;
    }
}

TEST(cmnType2, Computes) {
    // Expected values run from the bottom of the stack to the top. A negative index copies the top
    // value. With weights 0.25 and 0.75, blend adds 0.75 of each delta: 100 + 30 and 200 - 30. In
    // the last case store replaces the weights by 1 and 0, so the delta of 40 no longer counts.
    const std::pair<const char*, std::vector<double>> kCases[] = {
        {"107 108 -108 1131 -1131 2000 1.5", {107, 108, -108, 1131, -1131, 2000, 1.5}},
        {"1 2 and 0 2 and 0 0 or 0 3 or 0 not 5 not", {1, 0, 0, 1, 1, 0}},
        {"3 3 eq 3 4 eq", {1, 0}},
        {"3 4 add 3 4 sub 3 4 div 3 4 div 6 mul", {7, -1, 0.75, 4.5}},
        {"-3 abs 3 neg 49 sqrt random", {3, -3, 7, 1}},
        {"1 2 3 3 ifelse 1 2 4 3 ifelse", {1, 2}},
        {"1 2 dup 3 exch 9 drop", {1, 2, 3, 2}},
        {"10 20 30 2 index -1 index", {10, 20, 30, 10, 10}},
        {"1 2 3 4 3 1 roll", {1, 4, 2, 3}},
        {"1 2 3 4 4 -1 roll", {2, 3, 4, 1}},
        {"42 1 put 1 get", {42}},
        {"100 200 40 -40 2 blend", {130, 170}},
        {"0 0 2 load 0 get 1 get", {0.25, 0.75}},
        {"1 0 put 0 1 put 0 0 0 2 store 100 40 1 blend", {100}},
    };
    const auto run = [](const char* text) {
        // Made anew for each program, because put and store change the registers and would leak
        // into the next case.
        cmnType2Registers_t registers{.masterCount = 2, .weights = {0.25, 0.75}, .buildCharArray = {0, 0}};
        cmnType2Client client;
        cmnCFFStack stack;
        cmnType2({}, registers, client, stack).runProgram(testType2(text));
        return std::vector(stack.values().begin(), stack.values().end());
    };
    for (const auto& [text, expected] : kCases) {
        EXPECT_EQ(run(text), expected) << text;
    }
    // The operands are too few, or an index points outside the stack, the array of two values or
    // the registers. The last one needs two values for its two masters but finds one.
    for (const char* text :
         {"1 add", "1 1 index", "1 2 1 roll", "1 2 put", "-1 get", "3 0 0 1 store", "0 1 2 load", "1 1 blend"}) {
        EXPECT_THROW(run(text), cmnCFFError) << text;
    }
}

}  // namespace
