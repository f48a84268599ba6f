// Font parts, faces and strikes.
#include <gmock/gmock.h>

#include "font/gphFontStrike.h"
#include "support/fontdata/testPostScript.h"
#include "support/text/testTextPage.h"

namespace {

using testing::HasSubstr;
using enum cfgRasterizer;
using Style = gphFontStrikeStyle;

// Both faces hold the same font, so nothing in the file tells their names apart.
testData twoFaces() { return testCollection({testBlockFont(), testBlockFont()}); }

// Takes the file by value, so the caller's data stays whole for the next case. It overwrites bytes
// in place and never grows the vector, so the written value must fit between offset and the end.
testData patched(testData file, size_t offset, uint32_t value) {
    std::ranges::copy(testLongs({value}), file.begin() + ptrdiff_t(offset));
    return file;
}

TEST(gphFont, IsPinnedExactlyWhileAFaceIsHeld) {
    testTextPage page(Gdi);
    // Creating the page loads no font; memory is charged only once a face or a name is asked for.
    EXPECT_EQ(page.memMgr().used(), 0u);
    {
        const gphFont::FaceRef face = page.font->refFace(0);
        page.font->getLogfontName(0);
        // The purge comes while the face is held and must leave it usable, so the glyph lookup
        // after it has to work from memory that is still there.
        page.memMgr().purgeAll();
        EXPECT_EQ(face->getGlyphID(u'B'), 2);
        EXPECT_TRUE(page.font->isPinned());
    }
    // The file has one face, so index 1 is out of range. The purge that follows must bring use
    // back to zero, which shows that the failed request left nothing pinned.
    EXPECT_THROW(page.font->refFace(1), cmnException);
    EXPECT_EQ(page.log.text(), "gphFont::refFace: [M2.38]: face reference /f.ttf#1 invalid; 1 faces\n");
    page.memMgr().purgeAll();
    EXPECT_EQ(page.memMgr().used(), 0u);
}

// For the engine a face is chosen by its index in the request, so the bytes need no renaming and
// must equal the file. Compare the GDI test below, where the block is rewritten.
TEST(gphFont, LeavesTheFileAsItIsForTheEngine) {
    const testData file = twoFaces();
    testTextPage page(Engine, file);
    const gphFont::FaceRef face = page.font->refFace(1);
    EXPECT_TRUE(std::ranges::equal(page.font->file(), file));
    EXPECT_EQ(gphFontStrike(*face, {12}).buildRequest().faceIndex, 1);
}

TEST(gphFont, GivesEachFaceAFreshFamilyNameForGdi) {
    // One byte more makes the length no multiple of four, so the padding before the appended data
    // is put to the test.
    const testData file = twoFaces() + testData(1);
    testTextPage page(Gdi, file);
    const cmnString names[] = {page.font->getLogfontName(0), page.font->getLogfontName(1)};
    EXPECT_NE(names[0], names[1]);
    const cmnByteView block = page.font->file();
    // The file is rounded up to a multiple of four, then grows by two pieces of 308 bytes. A file
    // of 1001 bytes, say, would take 1004 + 616 = 1620.
    EXPECT_EQ(block.size(), (file.size() + 3) / 4 * 4 + 2 * 308);
    for (const uint32_t face : {0, 1}) {
        // The name has 4 + 24 = 28 characters, which fits the 31 that a GDI face name can hold.
        EXPECT_THAT(palToUtf8(names[face]), testing::MatchesRegex("VnFt[A-Za-z0-9+_]{24}"));
        // Parsing the block again proves that it is still a well-formed collection with both faces
        // reachable.
        const cmnOtf reader(u"copy", block, face);
        EXPECT_THAT(reader.getName(6, 3), testing::ElementsAre(names[face], names[face]));
        EXPECT_THAT(reader.getName(2, 3), testing::ElementsAre(u"Regular", names[face]));
    }
    page.memMgr().purgeAll();
    // A font that is loaded again after a purge gets another name; the old one is not used twice.
    EXPECT_NE(page.font->getLogfontName(0), names[0]);
    EXPECT_EQ(page.log.text(), "");
}

TEST(gphFont, RefusesCountsAndOffsetsThatThePartCannotHold) {
    const testData file = twoFaces();
    // In a collection header byte 8 holds the number of fonts and byte 16 the offset of the second
    // face. A count of size / 4 would need as many bytes for offsets as the whole file has, with
    // no room for the header. The offset 0xFFFFFFF0 wraps around in 32 bits once 16 is added, and
    // size - 4 lies inside the file but leaves no room for a table directory.
    const std::pair<testData, const char*> cases[] = {
        {patched(file, 8, 0xFFFFFFFF), "Invalid font collection; numFonts: 4294967295"},
        {patched(file, 8, uint32_t(file.size() / 4)), "Invalid font collection"},
        {patched(file, 16, 0xFFFFFFF0), "table offset beyond the end of the file"},
        {patched(file, 16, uint32_t(file.size() - 4)), "table offset beyond the end of the file"},
    };
    for (const auto& [bytes, message] : cases) {
        testTextPage page(Gdi, bytes);
        // Face 0 is intact in the last two cases and fails all the same, because the faces are
        // renamed together.
        EXPECT_THROW(page.font->getLogfontName(0), cmnException);
        EXPECT_THAT(page.log.text(), HasSubstr(message));
        EXPECT_FALSE(page.font->isPinned());
    }
    // Neither size holds even the 12 bytes that an sfnt or collection header takes, so the engine
    // path must refuse them too.
    for (const size_t size : {0, 10}) {
        EXPECT_THROW(testTextPage(Engine, testData(size)).font->refFace(0), cmnException);
    }
}

TEST(gphFontFace, ReportsABadLookupWithTheFont) {
    testTextPage page;
    // The lookup still throws; the log adds which glyph of which face was asked for, with the ID
    // in hexadecimal.
    EXPECT_THROW(page.font->refFace(0)->getGlyphBox(0x123), cmnException);
    EXPECT_EQ(page.log.text(),
              "gphFontFace::getGlyphBox: Caught exception referencing glyphID 0x0123 in /f.ttf#0; possible bad font\n");
}

TEST(gphFontRip, ClampsTheBoldFractionWhichGdiIgnores) {
    // The setting is in percent and the result a fraction held between 0 and 1: 150 gives 1, -5
    // gives 0 and 4 gives 0.04. GDI stays at 0.02 throughout.
    for (const auto& [percent, fraction] : {std::pair(150.f, 1.f), {-5.f, 0.f}, {4.f, 0.04f}}) {
        const auto configure = [percent = percent](cfgSettings_t& s) { s.boldSimulationEmPercent = percent; };
        EXPECT_FLOAT_EQ(testTextPage(Engine, {}, configure).rip->emboldening().fraction, fraction);
        EXPECT_FLOAT_EQ(testTextPage(Gdi, {}, configure).rip->emboldening().fraction, 0.02f);
    }
}

TEST(gphFontRip, EmboldensAsTheOutputAsksOnceADocumentHasBegun) {
    testTextPage page;
    const std::string bold = testGlyphs("UnicodeString='A' Fill='#000000' StyleSimulations='BoldSimulation'");
    // 64 is the bare glyph of 8 by 8 pixels, so the default bold gains no pixel at this size.
    EXPECT_EQ(page.draw(bold).inked(), 64u);
    // The glyph is half an em wide, so the em is 16 pixels and 25 percent of it is 4. The side
    // grows from 8 to 12, and 12 * 12 = 144. The same page is used again, so the new value must
    // replace the one from the first document.
    EXPECT_EQ(page.draw(bold, {.overstrikePct = 25}).inked(), 144u);
}

TEST(gphFontStrike, BuildsTheEngineRequest) {
    testTextPage page;
    const gphFont::FaceRef face = page.font->refFace(0);
    const auto matrixOf = [](const tvlFontRequest_t& r) { return std::array{r.m00, r.m01, r.m10, r.m11}; };

    // Entries are in 1/64 pixel with the y axis turned over: 12.003 * 2 * 64 = 1536.4 gives 1536,
    // and 12.003 * 0.5 * 64 gives -384. Rounding comes last, as 12.003 * 3 * 64 = 2304.6 gives
    // 2305, where an em rounded first would give 2304. The translation of 7, 7 leaves no trace.
    const tvlFontRequest_t plain = gphFontStrike(*face, {12.003f}, {2, 0.5f, 0, 3, 7, 7}).buildRequest();
    EXPECT_EQ(matrixOf(plain), (std::array{1536, -384, 0, 2305}));
    EXPECT_EQ(plain.outputType, tvlOutputType::Bitmap);
    // A drawing measured in inches has the same text.
    EXPECT_EQ(gphFontStrike(*face, {12.003f / 96}, {192, 48, 0, 288, 7, 7}).buildRequest(), plain);
    // So has a line that is fitted to its width by less than shows.
    EXPECT_EQ(gphFontStrike(*face, {12.003f}, {1.9998f, 0.5f, 0, 3, 7, 7}).buildRequest(), plain);

    // The sideways glyph is turned by a quarter, which moves the em of 12 * 64 = 768 off the
    // diagonal. The slant adds 768 * 0.36397 = 279.5, rounded to 280.
    const tvlFontRequest_t styled = gphFontStrike(*face, {12, Style::BoldItalic, true}).buildRequest();
    EXPECT_EQ(matrixOf(styled), (std::array{280, 768, -768, 0}));
    EXPECT_EQ(styled.embolden, 328);

    // The switch from bitmaps to outlines comes at an em of exactly 1024 pixels; there the glyph
    // form decides between lines and cubics.
    EXPECT_EQ(gphFontStrike(*face, {1023}).buildRequest().outputType, tvlOutputType::Bitmap);
    EXPECT_EQ(gphFontStrike(*face, {1024}).buildRequest().outputType, tvlOutputType::Lines);
    EXPECT_EQ(gphFontStrike(*face, {1024}, {}, gphGlyphForm::Outline).buildRequest().outputType, tvlOutputType::Cubics);
}

TEST(gphFontRip, DrawsCffGlyphsWhole) {
    // Two squares of 8 pixels that overlap, in a font that states no box.
    const std::string square = " rmoveto 500 500 -500 hlineto ";
    // The first square ends at (0, 500), so the move by 250, -250 starts the second at (250, 250).
    // They share 250 by 250 units, which is 4 by 4 pixels.
    const testCff cff{.glyphs = {"endchar", "0 0" + square + "250 -250" + square + "endchar"}};
    for (const cfgRasterizer rasterizer : {Engine, Gdi}) {
        // Byte 40 of head is xMax. At -128 the font box no longer encloses the squares, so a mask
        // sized by it would lose ink.
        testTextPage page(rasterizer, cff.wrap().setWord("head", 40, -128).build());
        // The overlap counts once and stays filled. An even-odd fill would punch it out and leave
        // 96 pixels.
        EXPECT_EQ(page.draw(testGlyphs("Indices='1' Fill='#000000'")).inked(), 64u + 64u - 16u);
        // Far too small to see, which is no failure.
        EXPECT_EQ(page.draw(testGlyphs("Indices='1' Fill='#000000'", 1e-4)).inked(), 0u);
        EXPECT_EQ(page.log.text(), "");
    }
}

TEST(gphFontStrike, AddsTheStyleToTheMetrics) {
    testSfnt sfnt = testBlockFont();
    // Sets ascender and descender, which the sideways cases use: their advance is 800 + 200 =
    // 1000.
    sfnt.setWord("hhea", 4, 800).setWord("hhea", 6, -200);
    testTextPage page(Engine, sfnt.build());
    const gphFont::FaceRef face = page.font->refFace(0);
    // An em of 1024 makes one font unit one pixel, so the expected values can be read as font
    // units.
    constexpr float kEm = 1024, kBold = 0.02f * kEm, kShear = 0.36397f;
    // Bold adds 20.48 to the length of the advance and moves the origin by half of that, 10.24.
    // Right to left, the advance turns negative and x becomes -600 + 10.24. Sideways, the origin
    // is the ascender and half the width, 800 and 300, and the slant takes 0.36397 * 300 = 109.2
    // off x.
    const struct {
        gphFontSetting_t setting;
        float advance, x, y;
    } cases[] = {
        {{kEm}, 600, 0, 0},
        {{kEm, Style::Bold}, 600 + kBold, -kBold / 2, kBold / 2},
        {{kEm, Style::Bold, false, true}, -600 - kBold, -600 + kBold / 2, kBold / 2},
        {{kEm, Style::None, true}, 1000, 800, 300},
        {{kEm, Style::Bold, true}, 1000 + kBold, 800 + kBold / 2, 300 + kBold / 2},
        {{kEm, Style::Italic, true}, 1000, 800 - kShear * 300, 300},
    };
    for (const auto& c : cases) {
        const gphGlyphMetrics_t metrics = gphFontStrike(*face, c.setting).getGlyphMetrics(1);
        EXPECT_THAT((std::array{metrics.advance, metrics.origin.x, metrics.origin.y}),
                    testing::Pointwise(testing::FloatNear(0.01f), {c.advance, c.x, c.y}))
            << &c - cases;
    }
}

}  // namespace
