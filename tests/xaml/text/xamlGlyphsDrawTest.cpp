/*
 * Glyphs elements are parsed, laid out and drawn here, with results checked by position, ink box,
 * pixel count or colour. Small helpers build the markup, a test page with a chosen rasteriser and
 * font draws it, and the parameterised tests run once for the engine and once for GDI. Built fonts
 * with simple square glyphs allow exact pixel counts, while installed fonts serve for comparing
 * one drawing with another. Many tests also read the page's log, because a glyph that fails to
 * draw can leave a message there without an exception.
 */
#include <gmock/gmock.h>

#include <set>

#include "support/basic/testMarkup.h"
#include "support/text/testTextPage.h"
#include "xaml/xamlFactory.h"

namespace {

using testing::HasSubstr;
using enum cfgRasterizer;

constexpr uint32_t kRed = 0xFF0000, kBlack = 0;

// At the default size and place: the pixels from (8, 24) to (16, 32).
std::string redSquare(const std::string& more = "", std::string_view content = {}) {
    // The glyph is a square of half the em standing on the baseline: an em of 16 at 8,32 gives 8
    // by 8 pixels, hence the 64 in many of the checks.
    return testGlyphs("UnicodeString='A' Fill='#FF0000' " + more, 16, 8, 32, content);
}

// Viewbox and viewport are the same 64 by 64 square, so the visual is painted at its own
// coordinates without scaling.
std::string visualBrush(const std::string& visual) {
    return testVisualBrush("Viewbox='0,0,64,64' Viewport='0,0,64,64'", visual);
}

TEST(xamlGlyphs, PlacesGlyphsByTextAndIndices) {
    // With an em of 100, every advance of the font is kStep.
    constexpr float kStep = 600 * 100 / 1024.f;
    using Placed = std::tuple<int, float, float>;
    // Advances and offsets are in hundredths of the em, here equal to units. "{}" at the start is
    // an escape and places no glyph. (2:1) joins two characters into one glyph, (1:2) splits one
    // into two, so C lands at 10 + 20 = 30. A positive vertical offset moves up, giving -20. Right
    // to left, an origin lies one font advance left of the pen, and a given advance moves just the
    // pen: the second glyph is at -kStep - 50. An unmapped character becomes glyph 0.
    const std::pair<const char*, std::vector<Placed>> cases[] = {
        {"UnicodeString='{}AB'", {{1, 0, 0}, {2, kStep, 0}}},
        {"UnicodeString='ABC' Indices='(2:1)2'", {{2, 0, 0}, {3, kStep, 0}}},
        {"UnicodeString='AC' Indices='(1:2)2,10;1,20'", {{2, 0, 0}, {1, 10, 0}, {3, 30, 0}}},
        {"UnicodeString='AB' Indices=',0;,0'", {{1, 0, 0}, {2, 0, 0}}},
        {"UnicodeString='A?' Indices=',50,10,20'", {{1, 10, -20}, {0, 50, 0}}},
        {"UnicodeString='AB' BidiLevel='1' Indices=',50,10,20'", {{1, -kStep - 10, -20}, {2, -kStep - 50, 0}}},
        {"Indices='3,5;,5'", {{3, 0, 0}, {3, 5, 0}}},
    };
    testTextPage page;
    for (const auto& [attributes, expected] : cases) {
        const auto root = page.parse(testGlyphs(attributes, 100, 0, 0));
        // The assertion ends the test before a null tree could be dereferenced below.
        ASSERT_TRUE(root) << page.log.text();
        std::vector<Placed> placed;
        for (const xamlGlyphPlaced_t& glyph : static_cast<xamlGlyphs*>(root->firstChild())->glyphsFlatten()) {
            placed.emplace_back(glyph.glyph, glyph.origin.x, glyph.origin.y);
        }
        EXPECT_EQ(placed, expected) << attributes;
    }
    // Index 4 is one past the last glyph of this font. The exception comes while drawing, so the
    // pin on the font has to be released as the stack unwinds.
    EXPECT_THROW(page.draw(testGlyphs("Indices='4'")), cmnException);
    EXPECT_THAT(page.log.text(), HasSubstr("[M5.4]: Glyph index 0x0004 is out of range for font /f.ttf"));
    EXPECT_FALSE(page.font->isPinned());
}

class xamlGlyphsDraw : public testing::TestWithParam<cfgRasterizer> {};
// The name generator makes the runs readable as Engine and Gdi instead of numbered.
INSTANTIATE_TEST_SUITE_P(, xamlGlyphsDraw, testing::Values(Engine, Gdi),
                         [](const auto& test) { return test.param == Gdi ? "Gdi" : "Engine"; });

TEST_P(xamlGlyphsDraw, PaintsUnderTransformsClipsAndMasks) {
    // The boxes follow from the square at 8..16 by 24..32. Matrix 2,0,0,1,3,5 maps x to 2x+3,
    // giving 19..35, and y to 29..37, so 16 by 8 is 128 pixels. The clip at 11 leaves 3 columns of
    // 8. The canvas clip leaves 4 columns in the rows above 28 and all 8 below, 16 + 32 = 48. The
    // mask ends at row 26 and leaves 2 rows. An em of 4000 covers the whole page, while no fill, a
    // space or a zero em paints nothing.
    const struct {
        std::string markup;
        cmnRect_t box;
        size_t pixels;
        uint32_t color = kRed;
    } cases[] = {
        {redSquare(), {8, 24, 16, 32}, 64},
        {redSquare("RenderTransform='2,0,0,1,3,5'"), {19, 29, 35, 37}, 128},
        {redSquare("RenderTransform='0,1,-1,0,40,0'"), {8, 8, 16, 16}, 64},
        {redSquare("Clip='M0,0 H11 V64 H0 Z'"), {8, 24, 11, 32}, 24},
        {"<Canvas Clip='M0,0 H12 V28 H64 V64 H0 Z'>" + redSquare() + "</Canvas>", {8, 24, 16, 32}, 48},
        {redSquare("Opacity='0.5'"), {8, 24, 16, 32}, 64, 0xFF7F7F},
        {redSquare("", "<Glyphs.OpacityMask>" + visualBrush("<Path Fill='#000000' Data='M0,0 H64 V26 H0 Z'/>") +
                           "</Glyphs.OpacityMask>"),
         {8, 24, 16, 26},
         16},
        {testFilled(64, visualBrush(redSquare())), {8, 24, 16, 32}, 64},
        {testGlyphs("UnicodeString='A'"), cmnRect_t::empty(), 0},
        {testGlyphs("UnicodeString=' ' Fill='#FF0000'"), cmnRect_t::empty(), 0},
        {testGlyphs("UnicodeString='A' Fill='#FF0000'", 0), cmnRect_t::empty(), 0},
        {testGlyphs("UnicodeString='A' Fill='#FF0000'", 4000, -100, 500), {0, 0, 64, 64}, 64 * 64},
    };
    testTextPage page(GetParam());
    for (const auto& c : cases) {
        // Bands of 5 rows cut through the 8 rows of the square, so these exact counts also hold
        // across band borders.
        const testPicture picture = page.draw(c.markup, {.bandHeight = 5});
        EXPECT_EQ(testInkBox(picture), c.box) << c.markup;
        EXPECT_EQ(picture.inked(), c.pixels) << c.markup;
        // An empty box has no corner pixel to sample. The tolerance of one allows for rounding
        // when the half opaque red is blended with the page.
        if (c.pixels != 0) {
            EXPECT_LE(testColorDistance(picture.at(c.box.left, c.box.top), c.color), 1) << c.markup;
        }
    }
    EXPECT_EQ(page.log.text(), "");
}

TEST_P(xamlGlyphsDraw, IsTheSameInAnyBandsAndAfterAPurge) {
    std::string content;
    // Fractional sizes and baselines put glyph edges between pixels, where a band border would
    // most easily change the result. The second run of each pair is turned by a pure rotation,
    // since 0.8 and 0.6 square to a sum of 1.
    for (const auto& [em, y] : {std::pair(7.3, 10.4), {11.0, 25.5}, {30.0, 60.7}}) {
        content += testGlyphs("UnicodeString='.-Hxo_g,T' Fill='#000000'", em, 2.2, y);
        content += testGlyphs(
            "UnicodeString='.-Hxo_g,T' Fill='#000000' StyleSimulations='BoldItalicSimulation' "
            "RenderTransform='0.8,0.6,-0.6,0.8,110,0'",
            em, 2.2, y);
    }
    // This size lies above the 1024 at which another test expects outlines instead of bitmaps, so
    // both kinds share the page. The baseline at 330 is below the page's 160 rows, leaving part of
    // the letter visible.
    content += testGlyphs("UnicodeString='o' Fill='#FF0000'", 1100, 130, 330);
    const std::string markup = testPage::Markup(content, 300, 160);
    for (const char* font : {kTestLiberation, kTestNimbusOtf}) {
        testTextPage page(GetParam(), testInstalledFont(font));
        const testPicture whole = page.draw(markup);
        EXPECT_GT(whole.count(kBlack), 1000u);
        EXPECT_GT(whole.count(kRed), 1000u);
        EXPECT_EQ(page.draw(markup, {.bandHeight = 1}).differences(whole), 0u) << font;
        // Purging at the bands throws away cached data in the middle of a drawing, so later bands
        // have to obtain their glyphs again. The callback is set after the first two drawings,
        // which run with the caches left alone.
        page.out.onBand = [&] {
            page.memMgr().purgeAll();
            return !page.font->isLocked();
        };
        EXPECT_EQ(page.draw(markup, {.bandHeight = 7}).differences(whole), 0u) << font;
        EXPECT_EQ(page.log.text(), "");
    }
}

TEST_P(xamlGlyphsDraw, BitmapsAndOutlinesAgreeWhereTheyMeet) {
    for (const char* font : {kTestLiberation, kTestNimbusOtf}) {
        testTextPage page(GetParam(), testInstalledFont(font));
        const auto at = [&](double em) {
            return page.draw(testPage::Markup(testGlyphs("UnicodeString='g' Fill='#000000'", em, 5, 500), 540, 760));
        };
        // The two sizes lie just either side of the switch from bitmap to outline. That the
        // pictures differ at all shows that both ways were really taken; the stray ink check then
        // limits how far they may differ.
        const testPicture bitmap = at(1023.99), outline = at(1024);
        EXPECT_NE(bitmap, outline);
        EXPECT_GT(bitmap.inked(), 50'000u);
        EXPECT_EQ(testStrayInk(bitmap, outline), 0u) << font;
    }
}

TEST_P(xamlGlyphsDraw, KeepsItsSizeWhateverTheUnitOfTheDrawing) {
    testTextPage page(GetParam(), testInstalledFont(kTestLiberation));
    // Size and position are divided by the scale that the transform multiplies back in, so the run
    // stays at an em of 40 pixels with its origin at 4,48. With a unit of 0.01 the em in the
    // markup is 4000; with 3000 it is about 0.013. The pictures must be equal, not merely close.
    const auto inUnitsOf = [&](double pixels) {
        const std::string attributes =
            cmnFormat("UnicodeString='Ag' Fill='#000000' RenderTransform='%g,0,0,%g,0,0'", pixels, pixels);
        return page.draw(testGlyphs(attributes, 40 / pixels, 4 / pixels, 48 / pixels));
    };
    for (const double unit : {1.0 / 914400, 0.01, 96.0, 3000.0}) {
        EXPECT_EQ(inUnitsOf(unit), inUnitsOf(1)) << unit;
    }
}

TEST_P(xamlGlyphsDraw, DrawsTheChosenFaceOfACollection) {
    // Face 0 is the installed font and face 1 the block font, so 64 inked pixels identify the
    // second face.
    testTextPage page(GetParam(),
                      testCollection({testSfnt::parse(testInstalledFont(kTestLiberation)), testBlockFont()}));
    std::string markup = redSquare();
    EXPECT_NE(page.draw(markup).inked(), 64u);
    // The face is chosen by a zero-based number after "#" in the font's address. The replacement
    // alters the markup in place, so the drawing of the default face has to come first.
    EXPECT_EQ(page.draw(markup.replace(markup.find(".ttf"), 4, ".ttf#1")).inked(), 64u);
}

TEST_P(xamlGlyphsDraw, HintingMovesNoInkOutOfTheRun) {
    testTextPage page(GetParam(), testInstalledFont(kTestLiberation));
    for (const auto& [style, em] : {std::pair("None", 12), {"None", 33}, {"BoldSimulation", 48}}) {
        std::set<int> heights;
        // Eight baselines an eighth of a pixel apart are tried. The set must end up with a single
        // height: if hinting pushed a row of the underscore out of the area drawn, the box would
        // be lower at some of the positions.
        for (double y = 30; y < 31; y += 0.125) {
            const std::string attributes = cmnFormat("UnicodeString='_' Fill='#000000' StyleSimulations='%s'", style);
            heights.insert(testInkBox(page.draw(testGlyphs(attributes, em, 8, y))).height());
        }
        EXPECT_EQ(heights.size(), 1u) << style << ' ' << em;
    }
}

TEST_P(xamlGlyphsDraw, AThinStemAtTheEndOfARunShows) {
    // At 1024 units to the em, a stem of 32 units is a quarter of a pixel at em 8, and one of 4
    // units is half a pixel at em 128. In the second case the letter ends at 340 / 8 = 42.5
    // pixels, so its 43rd column holds nothing but that stem.
    const struct {
        double em;
        int stemWidth, inkWidth;
    } kCases[] = {{8, 32, 4}, {128, 4, 43}};
    for (const auto& c : kCases) {
        const testData letter =
            testSimpleGlyph({testRectangle(0, 0, 128, 1024), testRectangle(336, 0, 336 + c.stemWidth, 1024)});
        // Glyph 0 is left empty and the letter is glyph 1, which the markup below selects by
        // index, so no character map is needed.
        testTextPage page(GetParam(), testTrueType({{}, letter}).build());
        for (double x = 8; x < 9; x += 0.125) {
            EXPECT_EQ(testInkBox(page.draw(testGlyphs("Indices='1' Fill='#000000'", c.em, x))).width(), c.inkWidth)
                << c.em << " " << x;
        }
    }
}

TEST_P(xamlGlyphsDraw, RecordsAGlyphThatCannotBeDrawn) {
    // The first word is the glyph's contour count, a signed 16-bit number, so 0xFFF0 reads as -16.
    // The other four give a bounding box of 512 by 512 units.
    const testData badContourCount = testWords({0xFFF0, 0, 0, 512, 512});
    testSfnt font = testTrueType({{}, badContourCount});
    // The square is requested through the text 'A', so the font needs a map that leads from that
    // character to glyph 1.
    font.tables["cmap"] = testCmap({{3, 1, testSegmentMap('A', 'A', 1)}});
    testTextPage page(GetParam(), font.build());
    // The failure does not throw: the page stays blank and the rasteriser in use leaves its own
    // message in the log.
    EXPECT_EQ(page.draw(redSquare()).inked(), 0u);
    EXPECT_EQ(page.log.text(), GetParam() == Gdi ? "gphFontGlyphGdi::draw: ExtTextOutW failed; err: 31\n"
                                                 : "gphFontRipTovl::getGlyph: returning NULL glyph due to 3011\n");
}

TEST_P(xamlGlyphsDraw, SurvivesDamagedFonts) {
    const testData sound = testCollection({testBlockFont(), testBlockFont()});
    int drawn = 0;
    for (uint32_t seed = 0; seed < 300; ++seed) {
        testTextPage page(GetParam(), testMutated(sound, seed));
        // A damaged font may draw something, draw nothing or throw a cmnException; another kind of
        // exception fails the test. The page is built outside the try, so damage has to surface
        // during drawing.
        try {
            drawn += page.draw(testGlyphs("UnicodeString='ABC' Fill='#000000'")).inked() != 0;
        } catch (const cmnException&) {
        }
        // The pin must be gone both after a normal return and after an exception.
        EXPECT_FALSE(page.font->isPinned());
    }
    // Enough of the 300 fonts have to remain drawable, or the loop would exercise little more than
    // rejection.
    EXPECT_GT(drawn, 30);
}

TEST(xamlGlyphs, TheTwoRasterisersAgreeWithinAPixel) {
    // The right-to-left run extends to the left of its origin, so it is shifted by 400 to stay on
    // the page. The last size is above 1024 and brings in large outlines as well.
    const std::pair<const char*, double> cases[] = {
        {"", 83},
        {"BidiLevel='1' RenderTransform='1,0,0,1,400,0'", 83},
        {"StyleSimulations='BoldSimulation'", 150},
        {"StyleSimulations='ItalicSimulation'", 83},
        {"IsSideways='true'", 83},
        {"IsSideways='true' StyleSimulations='BoldItalicSimulation'", 150},
        {"", 1500},
    };
    for (const char* font : {kTestLiberation, kTestNimbusOtf}) {
        testTextPage engine(Engine, testInstalledFont(font)), gdi(Gdi, testInstalledFont(font));
        for (const auto& [attributes, em] : cases) {
            const std::string markup = testPage::Markup(
                testGlyphs(std::string("UnicodeString='aRg' Fill='#000000' ") + attributes, em, 10.3, 720.6), 800, 800);
            const testPicture expected = engine.draw(markup);
            // Without this check a blank reference could agree with a blank result.
            EXPECT_GT(expected.inked(), 1500u);
            EXPECT_EQ(testStrayInk(gdi.draw(markup), expected), 0u) << font << ' ' << attributes << ' ' << em;
        }
    }
}

TEST(xamlGlyphs, BlackTextRecoloursOnlyFillsThatShow) {
    testTextPage page;
    EXPECT_EQ(page.draw(redSquare(), {.blackText = true}).count(kBlack), 64u);
    // Alpha 00 makes this fill fully transparent, so recolouring it must not bring the glyph into
    // view, directly or inside a visual brush.
    const std::string transparent = testGlyphs("UnicodeString='A' Fill='#00FFFFFF'");
    for (const std::string& hidden :
         {testGlyphs("UnicodeString='A'"), transparent, testFilled(64, visualBrush(transparent))}) {
        EXPECT_EQ(page.draw(hidden, {.blackText = true}).inked(), 0u) << hidden;
    }

    // In an opacity mask the alpha counts, not the colour. Alpha 0x40 lets about a quarter of the
    // red through; replacing the mask's fill with opaque black would let all of it through, so
    // text in a mask has to keep its fill.
    const std::string masked = "<Path Fill='#FF0000' Data='M0,0 H64 V64 H0 Z'><Path.OpacityMask>" +
                               visualBrush(testGlyphs("UnicodeString='A' Fill='#40FFFFFF'")) +
                               "</Path.OpacityMask></Path>";
    const testPicture plain = page.draw(masked);
    EXPECT_EQ(plain.inked(), 64u);
    EXPECT_EQ(page.draw(masked, {.blackText = true}), plain);
}

// Both limits are inclusive, as the sizes tried below show: a run of 30 device pixels is already
// greeked and one of 50 already vectorised, while 32 stays text.
void convertBySize(cfgSettings_t& settings) {
    settings.glyphsGreek = settings.glyphsVectorize = true;
    settings.glyphsGreekThreshold = 30;
    settings.glyphsVectorizeThreshold = 50;
}

TEST_P(xamlGlyphsDraw, IsGreekedOrVectorisedByItsSizeOnTheDevice) {
    const testData font = testInstalledFont(kTestLiberation);
    // The plain page has no conversions switched on and serves as the reference for the vectorised
    // text.
    testTextPage plain(GetParam(), font), page(GetParam(), font, convertBySize);
    // The transform doubles everything, so an em of 15 here is 30 on the device. That makes it
    // visible whether the limits are applied to the device size or to the size in the markup.
    const auto run = [](double em) {
        return testGlyphs("UnicodeString='O' Fill='#FF0000' RenderTransform='2,0,0,2,0,0' Clip='M0,0 H17 V32 H0 Z'", em,
                          2, 28);
    };
    const auto typeAfterPasses = [&](double em) {
        // The child is read after the passes have run, because its type is what tells whether the
        // glyphs were turned into a path. On GDI the run of 50 pixels remains glyphs.
        const auto root = page.parse(run(em));
        page.optimize(*root);
        return root->firstChild()->type();
    };
    EXPECT_EQ(typeAfterPasses(15), xamlNodeType::Path);
    EXPECT_EQ(typeAfterPasses(16), xamlNodeType::Glyphs);
    EXPECT_EQ(typeAfterPasses(25), GetParam() == Gdi ? xamlNodeType::Glyphs : xamlNodeType::Path);

    for (const std::string& markup : {run(15), testFilled(64, visualBrush(run(15)))}) {
        const testPicture greeked = page.draw(markup);
        const cmnRect_t box = testInkBox(greeked);
        EXPECT_GT(box.height(), 18);
        // A greeked run is a solid bar: the red pixels fill the whole ink box, which an O with its
        // hole would not do.
        EXPECT_EQ(greeked.count(kRed), size_t(box.width() * box.height()));
    }
    // At an em of 30 the spaces are within the greeking limit, yet they must not turn into a bar
    // at any of these positions.
    for (double x = 8; x < 9; x += 0.25) {
        EXPECT_EQ(page.draw(testGlyphs("UnicodeString='    ' Fill='#FF0000'", 30, x)).inked(), 0u);
    }
    // The em is 60 pixels on the device whatever the unit, above the limit of 50, although the
    // markup says 6000, 60 or 0.6.
    for (const double unit : {0.01, 1.0, 100.0}) {
        const std::string attributes =
            cmnFormat("UnicodeString='O' Fill='#FF0000' RenderTransform='%g,0,0,%g,0,0'", unit, unit);
        const std::string large = testGlyphs(attributes, 60 / unit, 2 / unit, 55 / unit);
        EXPECT_GT(page.draw(large).inked(), 200u);
        EXPECT_EQ(testStrayInk(page.draw(large), plain.draw(large)), 0u) << unit;
    }
    EXPECT_EQ(page.log.text(), "");
}

TEST_P(xamlGlyphsDraw, StrokedTextIsOutlinedOrLeftOutWithAnEvent) {
    testTextPage page(GetParam());
    const auto root = page.parse("<Path Fill='#000000' Data='M60,60 H62 V62 H60 Z'/>");
    // The square of 32 pixels has its edges on half pixels, from 8.5 to 40.5, so a stroke one
    // pixel wide fills whole pixels. The ring measures 33 outside and 31 inside: 33 * 33 - 31 * 31
    // = 128, the 4 * 32 expected below.
    root->append(xamlFactory::newGlyphsStroked(u"A", *page.font, 64, {nullptr, cmnColor_t::rgb8(255, 0, 0)},
                                               {8.5f, 40.5f}, 1, gphFontStrikeStyle::Bold));
    const testPicture picture = page.draw(*root);
    // The small black path shows that the rest of the page is still drawn when GDI leaves the
    // stroked text out and logs it.
    EXPECT_EQ(picture.count(kBlack), 4u);
    EXPECT_EQ(picture.count(kRed), GetParam() == Gdi ? 0u : 4u * 32);
    EXPECT_EQ(page.log.text(),
              GetParam() == Gdi ? "xamlGlyphsStroked::OptiConvertStrokedGlyphs: Failed to vectorize glyphs\n" : "");
}

}  // namespace
