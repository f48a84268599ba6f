// Font files: the readers, the scaling engine, and now and then a page of text.

#include "common/cmnException.h"
#include "font/engine/tvlApi.h"
#include "font/sfnt/cmnOtf.h"
#include "fuzzPrint.h"
#include "support/basic/testErrorLog.h"
#include "support/basic/testFolders.h"
#include "support/fontdata/testPostScript.h"
#include "support/fontdata/testProgram.h"
#include "support/fontdata/testStrokeFonts.h"

namespace {

// How many glyph indices are tried, and how many glyphs the cut-down real fonts are asked for.
// Fonts with fewer glyphs, such as smallFont with its three, are thereby also asked for indices
// past their end.
constexpr uint16_t kGlyphCount = 12;

// Runs the reader for its side effects: no result is kept, and the first cmnException ends the
// rest of the calls without making the input count as refused.
void metricsRead(fuzzInput input) {
    const testErrorLog log;
    try {
        const cmnOtf font(u"fuzz", cmnByteView(input));
        font.getDescription();
        // Covers plain letters, a space, an accented letter, an ideograph and a private-use code.
        // The last one is in the symbol map of the `vertical` seed.
        font.layoutText(u"AB \u00E9\u4E00\uF041", 100, 10, true);
        for (uint16_t glyph = 0; glyph < kGlyphCount; ++glyph) {
            font.getGlyphBox(glyph);
            // The parity of the index picks the flag, so that both of its values come up within
            // one font.
            font.getAdvance(glyph, glyph % 2);
            font.getGlyphOrigin(glyph, true, glyph % 2);
        }
    } catch (const cmnException&) {
    }
}

// What varies between requests to the scaling engine; glyphsMake copies it into the request.
struct Style {
    int32_t emPixels;
    tvlOutputType output;
    cmnFlags<tvlOption> options = {};
    uint16_t embolden = 0;
    bool turned = false;
};

// The first style is also the one used for access by character, so it should stay an ordinary one.
// The others are reached through the size of the input, which keeps replays the same.
constexpr Style kStyles[] = {
    {16, tvlOutputType::Bitmap},
    {9, tvlOutputType::Bitmap, tvlOption::SmallSize, 328},
    {83, tvlOutputType::Bitmap, {}, 328, true},
    {250, tvlOutputType::Bitmap, tvlOption::NoHinting},
    {2048, tvlOutputType::Cubics, {}, 328},
    {5000, tvlOutputType::Lines, {}, 0, true},
    {40, tvlOutputType::Quadratics, tvlOption::Vertical | tvlOption::VerticalForms | tvlOption::OriginFromTopBearing},
};

// Whether any glyph came out.
bool glyphsMake(fuzzInput input, tvlFontFormat format) {
    tvlContext_t context;
    tvlInit(context);
    tvlEnter(context);
    bool made = false;
    // The first pass asks for glyphs by index, the second through the font's map of characters. A
    // font with a broken map can thus still yield glyphs, and one context serves both passes.
    for (const bool byCharacter : {false, true}) {
        const Style& style = kStyles[byCharacter ? 0 : input.size() % std::size(kStyles)];
        tvlFontRequest_t request{.fontData = input.data(), .fontLength = input.size()};
        request.xEmSize = request.yEmSize = style.emPixels;
        request.matrixShift = 16;
        // With a shift of 16, 0x10000 is 1. The turned matrix holds 0.8 and 0.6, whose squares add
        // up to 1, so it rotates without a change of size.
        request.m00 = request.m11 = style.turned ? 0xCCCC : 0x10000;
        request.m01 = style.turned ? 0x9999 : 0;
        request.m10 = -request.m01;
        request.embolden = style.embolden;
        request.outputType = style.output;
        request.options = style.options;
        request.fontFormat = format;
        // Set only for access by character; the other pass leaves the field at its default.
        if (byCharacter) {
            request.symbolSet = format == tvlFontFormat::TrueType ? kTvlSymbolSetUnicode : kTvlSymbolSetFontEncoding;
        }
        // Gives up this pass only: a font refused in one style may be taken in the other.
        if (tvlSelectFont(context, request) != tvlErr::Ok) {
            continue;
        }
        const uint32_t first = byCharacter ? 'A' : 0;
        // Either 'A' to 'D' or indices 0 to 11. The maps that mapped() makes end at 'C', so 'D'
        // asks for a character they lack.
        for (uint32_t code = first; code < first + (byCharacter ? 4 : kGlyphCount); ++code) {
            const tvlGlyph_t* glyph = nullptr;
            // The call comes first on every round, so later glyphs are still made after one has
            // succeeded.
            made |= tvlMakeGlyph(context, code, glyph) == tvlErr::Ok;
        }
        tvlMetrics_t metrics;
        // Asked for the second code whether or not its glyph was made; the answer is not looked
        // at.
        tvlGlyphMetrics(context, first + 1, metrics);
    }
    return made;
}

// The three runs take different ways through the page: characters through the map, then bare
// indices turned sideways with simulated bold italic in a translucent colour, then one glyph far
// larger than the page.
void textPrint(fuzzInput input) {
    const std::string page = testPageMarkup(64, 64, R"(
        <Glyphs FontUri="/f.ttf" FontRenderingEmSize="16" OriginX="2" OriginY="20" Fill="#000000" UnicodeString="AB"/>
        <Glyphs FontUri="/f.ttf" FontRenderingEmSize="30" OriginX="2" OriginY="40" Fill="#80FF0000" Indices="1;2;0"
                IsSideways="true" StyleSimulations="BoldItalicSimulation"/>
        <Glyphs FontUri="/f.ttf" FontRenderingEmSize="3000" OriginX="0" OriginY="60" Fill="#0000FF" Indices="1"/>)");
    fuzzPrint(testPackage(kFuzzStored).part("/f.ttf", fuzzText(input)).page(page, {"/f.ttf"}).bytes(), input.size());
}

bool runSfnt(fuzzInput input) {
    metricsRead(input);
    const bool made = glyphsMake(input, tvlFontFormat::TrueType);
    // A page is costly, so it is printed only for a font that gave a glyph, and then for one size
    // in five. Its outcome does not change the result.
    if (made && input.size() % 5 == 0) {
        textPrint(input);
    }
    return made;
}

// Goes to the engine alone, since the reader in metricsRead is for sfnt files.
bool runPostScript(fuzzInput input) { return glyphsMake(input, tvlFontFormat::PostScript); }

// A bare CFF table starts with its major version, 1, while a font wrapped as an sfnt starts with
// another byte. Empty input goes to runSfnt.
bool runCff(fuzzInput input) { return fuzzText(input).starts_with('\x01') ? runPostScript(input) : runSfnt(input); }

// Replaces the map of a copy, so the caller's font stays as it was. 'A' to 'C' are entered twice,
// once for each of the two Unicode encodings of platform 3, to reach both forms of table.
testSfnt mapped(testSfnt font) {
    font.tables["cmap"] = testCmap({{3, 1, testSegmentMap('A', 'C', 0)}, {3, 10, testGroupMap('A', 'C', 0)}});
    return font;
}

testSfnt smallFont(const testData& instructions = {}) {
    const testContour curve = {{100, 100}, {100, 900, false}, {900, 900, false}, {900, 500}};
    // The composite refers to the first two glyphs by index, so their order matters.
    // `instructions` go to the middle glyph only.
    testSfnt font = testTrueType(
        {testSimpleGlyph({testRectangle(0, 0, 500, 700)}),
         testSimpleGlyph({curve, testRectangle(300, 400, 500, 600)}, instructions),
         testCompositeGlyph(testWords({0x2B, 0, 50, 50, 0x2000, 0x81, 1, 1, 2, 0x3000, 0x1000, -0x1000, 0x3000}))});
    font.tables["name"] = testNames({{3, 1, 0x409, 1, u"Small"}});
    font.tables["cvt "] = testWords({0, 64, 500, -700});
    return mapped(font);
}

fuzzSeeds trueTypeSeeds() {
    // The zeros behind it are harmless instructions, and room for others.
    const testData program = testProgram({0, {kMDAP, 1}, 1, 2, {kMIRP, 4}, 4, kALIGNRP, 2,      kIP,  3,
                                          9, kSHPIX,     5, 0, 1,          2, 3,        kISECT, kIUP, {kIUP, 1}}) +
                             testData(40);
    // Whatever instruction takes the place of one of these zeros finds operands that name points and values.
    testData primed = {kNPUSHB, 60};
    // The byte behind the opcode is the count of operands that it pushes. They run 0, 3, 2, 1 and
    // over again, small enough to name points of a short contour.
    for (uint8_t operand = 0; operand < primed[1]; ++operand) {
        primed.push_back(operand * 7 % 4);
    }
    // Appends the 60 zeros that mutations can overwrite, behind the operands already pushed.
    primed.resize(primed.size() + 60);
    testSfnt programmed = smallFont(primed);
    programmed.tables["prep"] = primed;
    programmed.tables["fpgm"] = testProgram({0, kFDEF, kSVTCA, kENDF, 1, kFDEF, kDUP, kPOP, kENDF});
    testSfnt vertical = smallFont(), strikes = smallFont();
    // The vertical tables have the layout of the horizontal ones, so copies of those will do.
    vertical.tables["vhea"] = vertical.tables["hhea"];
    vertical.tables["vmtx"] = vertical.tables["hmtx"];
    vertical.tables["cmap"] =
        testCmap({{3, 0, testSegmentMap(0xF041, 0xF042, 1)}, {1, 0, testWords({6, 14, 0, 65, 2, 1, 2})}});
    // Behind the four bytes of version come seven bytes for a single glyph.
    strikes.tables["EBDT"] = testLongs({0x20000}) + testData{2, 3, 1, 2, 5, 0xC0, 0x60};
    // The 56 is the offset of the part that follows the first 24 + 24 + 8 bytes, and the closing 0
    // and 7 bound the glyph's seven bytes in EBDT. A change of length in either table has to be
    // carried over to these numbers.
    strikes.tables["EBLC"] = testLongs({0x20000, 1, 56, 0, 1, 0}) + testData(24) + testWords({1, 1, 0x1010, 0x101}) +
                             testWords({1, 1, 0, 8, 1, 1, 0, 4}) + testLongs({0, 7});
    return {smallFont(program).build(),
            programmed.build(),
            mapped(testFittedStrokeFont()).build(),
            mapped(testPackedStrokeFont()).build(),
            vertical.build(),
            strikes.build(),
            testCollection({smallFont(), vertical}),
            fuzzSmallTrueType(kTestLiberation, kGlyphCount),
            fuzzSmallTrueType(kTestDejaVu, kGlyphCount)};
}

fuzzSeeds cffSeeds() {
    const std::string bar = "0 hmoveto 100 400 -100 hlineto endchar";
    // Subroutine numbers are biased by 107 in a small font, so -107 calls the first one.
    const std::string subroutine = "0 hmoveto -107 callsubr 200 vlineto endchar";
    // In the first font, the last endchar composes codes 65 and 193, A and grave, for which the
    // charset holds their string numbers 34 and 124. In the third, two glyphs have the same
    // program, but fdSelect gives them different font dictionaries, so the same call draws 90 in
    // one and 30 in the other.
    const testCff fonts[] = {
        {.glyphs = {"endchar", bar, "3 vmoveto 20 90 vlineto endchar", "40 5 20 65 193 endchar"},
         .charset = testData{0} + testWords({34, 124, 174}),
         .encoding = {1, 1, 65, 2}},
        {.glyphs = {"9 9 rmoveto 10 20 30 40 50 60 70 80 hvcurveto 1 2 3 4 5 hhcurveto 5 6 7 8 9 10 11 hflex endchar",
                    "0 hmoveto 1 2 3 4 5 6 7 8 9 10 11 12 50 flex 1 2 3 4 5 6 7 8 rcurveline endchar",
                    "0 hmoveto 9 7 mul 2 div dup 0 put 0 get exch 2 1 roll neg abs hlineto endchar"},
         .topDict = "0.002 0 0 0.002 0 0 FontMatrix"},
        {.glyphs = {subroutine, subroutine, bar},
         .fontDicts = {{"", {"90 hlineto return"}, "0.002 0 0 0.002 0 0 FontMatrix"}, {"", {"30 hlineto return"}}},
         .fdSelect = {3, 0, 2, 0, 0, 0, 0, 1, 1, 0, 3}},
        {.glyphs = {"0 hmoveto 100 400 1 blend 90 hlineto endchar"},
         .topDict = "2 200 4 391 392 MultipleMaster",
         .strings = {testType2("2 0 1 load 0 get 100 sub 400 div 1 put 1 0 1 1 store endchar"),
                     testType2("1 1 1 load 1 1 get sub 0 put 0 0 0 2 store endchar")}},
    };
    fuzzSeeds seeds = {fuzzSmallOpenType()};
    // Each font goes in bare and wrapped, one for either branch of runCff.
    for (const testCff& font : fonts) {
        seeds.push_back(font.build());
        seeds.push_back(mapped(font.wrap()).build());
    }
    return seeds;
}

fuzzSeeds type1Seeds() {
    // C is composed of codes 65 and 66, so A and B must be there. D hands subroutine 1 to
    // othersubr 3 and calls what it gets back, which is how hints are replaced.
    const testType1 font{
        .glyphs = {{".notdef", "0 500 hsbw endchar"},
                   {"A",
                    "20 600 hsbw 0 50 hstem 10 80 vstem 0 hmoveto 0 callsubr 9 90 90 9 vhcurveto closepath endchar"},
                   {"B", "0 0 600 0 sbw 9 9 rmoveto 900 3 div 50 60 70 -80 90 rrcurveto closepath endchar"},
                   {"C", "0 600 hsbw 30 40 50 65 66 seac"},
                   {"D", "0 600 hsbw 1 1 3 callothersubr pop callsubr 0 hmoveto 0 callsubr closepath endchar"}},
        .subrs = {"300 hlineto 400 vlineto return", "0 20 hstem return"},
        .privateDict = "/BlueValues [-10 0 400 410] def /StdVW [80] def /StemSnapH [50 60] def /BlueScale 0.04 def"};
    // A flex: othersubr 1 opens it, 2 follows each of the seven moves, and 0 closes it in the
    // first glyph of `blended`. The moves add up to 100, 0, the end point that is passed to the
    // closing call.
    std::string flex = "0 600 hsbw 0 hmoveto 0 1 callothersubr";
    for (const char* step : {"50 0", "-40 0", "20 5", "20 0", "20 0", "20 -5", "10 0"}) {
        flex += std::string(" ") + step + " rmoveto 0 2 callothersubr";
    }
    // In A, othersubr 14 blends one value from 100 and a difference of 400: with the weights 0.25
    // and 0.75 that is 100 + 0.75 * 400 = 400.
    const testType1 blended{
        .glyphs = {{".notdef",
                    flex + " 50 100 0 3 0 callothersubr pop pop setcurrentpoint 90 vlineto closepath endchar"},
                   {"A",
                    "0 600 hsbw 0 9 40 9 80 9 vstem3 0 hmoveto 100 400 2 14 callothersubr pop hlineto 90 vlineto "
                    "closepath endchar"}},
        .fontDict =
            "/WeightVector [0.25 0.75] def /BlendAxisTypes [/Weight] def /BlendDesignPositions [[0][1]] def\n"
            "/BlendDesignMap [[[100 0][900 1]]] def /Encoding 256 array dup 65 /A put readonly def",
        .privateDict = "/OtherBlues [-200 -190] def /FamilyBlues [-9 0] def /ForceBold true def /lenIV 4 def"};
    // One font in three encodings and once keyed by CID, so that each way of unpacking starts from
    // something valid.
    return {blended.build(), font.build(testType1Form::Binary), font.build(testType1Form::Hexadecimal),
            font.build(testType1Form::Segmented), font.buildCidKeyed()};
}

}  // namespace

const fuzzTarget kFuzzTrueType{"truetype", runSfnt, trueTypeSeeds, fuzzShape::Sfnt};
const fuzzTarget kFuzzCff{"cff", runCff, cffSeeds, fuzzShape::Sfnt};
const fuzzTarget kFuzzType1{"type1", runPostScript, type1Seeds, fuzzShape::Type1};
