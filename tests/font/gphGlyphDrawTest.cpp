// Glyphs into 1-bit memory: the sink that both rasterisers use, and the text service.
#include <gtest/gtest.h>

#include <random>

#include "font/gphTextService.h"
#include "support/basic/testLoad.h"
#include "support/text/testTextPage.h"

namespace {

// A 1-bit bitmap whose top left pixel may lie anywhere, also at negative coordinates. Rows are
// padded to four bytes, so a width of 33 takes 8 bytes.
struct Dib {
    explicit Dib(cmnRect_t area)
        : rect(area), stride((area.width() + 31) / 32 * 4), bits(size_t(stride * area.height())) {}

    // Coordinates are those of rect, not of the buffer. There is no range check, but x may run
    // past rect.right into the padding of the row, which the sink test relies on.
    bool at(int x, int y) const { return testLoad(&bits[size_t((y - rect.top) * stride)], 1, x - rect.left); }
    // The view points into bits, so it is good only as long as this object lives and bits is not
    // resized.
    palDib_t view() { return {bits.data(), stride, {rect.left, rect.top, rect.right, rect.bottom}}; }
    // The smallest box around all set pixels, or the empty box if there are none. Padding is left
    // out.
    cmnRect_t ink() const {
        cmnRect_t box = cmnRect_t::empty();
        for (int y = rect.top; y < rect.bottom; ++y) {
            for (int x = rect.left; x < rect.right; ++x) {
                box = at(x, y) ? box.united({x, y, x + 1, y + 1}) : box;
            }
        }
        return box;
    }

    cmnRect_t rect;
    // Must stay ahead of bits: members are initialised in this order, and the size of bits is
    // computed from stride.
    ptrdiff_t stride;
    testData bits;
};

TEST(gphGlyphSink, OrsExactlyTheBitsOfTheGlyphInsideTheWindow) {
    // A negative edge makes sure that the step from pixel to byte rounds down and not towards
    // zero.
    constexpr int kLeft = -60;
    std::mt19937 random(1);
    const auto below = [&](int limit) { return int(random() % uint32_t(limit)); };
    // One sink serves all rounds, so anything left over from an earlier glyph would show up in a
    // later one.
    gphGlyphSink sink;
    for (int round = 0; round < 2000; ++round) {
        tvlGlyph_t glyph;
        tvlBitmap_t& bitmap = glyph.bitmap;
        bitmap.width = uint16_t(1 + below(140));
        bitmap.rows = bitmap.height = 3;
        bitmap.rowBytes = uint16_t((bitmap.width + 31) / 32 * 4);
        bitmap.bits.resize(3u * bitmap.rowBytes);
        // This fills the padding of the rows as well, so the sink must cut each row at the width
        // of the glyph.
        std::ranges::generate(bitmap.bits, std::ref(random));
        Dib mask({kLeft, 10, kLeft + 1 + below(150), 14});
        // Combining two random values leaves about a quarter of the bits set, so most pixels can
        // show whether the glyph was added.
        std::ranges::generate(mask.bits, [&] { return random() & random(); });
        const Dib before = mask;
        // The window is cut to the mask but chosen independently of the glyph, so it may miss the
        // glyph or be empty.
        const cmnRect_t window =
            mask.rect.intersected({kLeft - 40 + below(90), 9 + below(3), kLeft + below(180), 13 + below(2)});
        const int left = kLeft - 40 + below(150), top = 8 + below(6);

        // Either lies in the middle between two pixels, but for a rounding error.
        const cmnPoint_t origin{float(left) - 0.501f, float(top) - 0.499f};
        // Both coordinates must land on left and top. For left = 5 the origin is 4.499, which
        // plain rounding would take to 4.
        sink.draw(glyph, origin, window, {mask.bits.data(), mask.stride, kLeft, 10});

        const cmnRect_t area = window.intersected({left, top, left + bitmap.width, top + 3});
        for (int y = 10; y < 14; ++y) {
            // Runs to the end of the stride instead of the mask's right edge, so a stray write
            // into the padding fails the test too.
            for (int x = kLeft; x < kLeft + 8 * mask.stride; ++x) {
                const bool inked = area.contains({x, y, x + 1, y + 1}) &&
                                   testLoad(&bitmap.bits[size_t(y - top) * bitmap.rowBytes], 1, x - left);
                ASSERT_EQ(mask.at(x, y), before.at(x, y) || inked) << round << ": " << x << ',' << y;
            }
        }
    }
}

struct gphTextServiceTest : testing::Test {
    // Replaces the whole name table with a single record, the family name, which is what the
    // service finds a font by.
    static testSfnt named(const char16_t* family, testSfnt font = testBlockFont()) {
        font.tables["name"] = testNames({{3, 1, 0, 1, family}});
        return font;
    }

    // The ink of glyph 1 with its origin at pixel (10, 1990); the em is a thousand times too big in world units.
    cmnRect_t inkOf(const char16_t* family, int em, int weight = palLogFont_t::kNormal, palRect_t clip = kEverywhere) {
        Dib dib({-50, 0, 4200, 2100});
        // A negative height asks for the em and not for the cell height, as in GDI. The factor
        // 1000 is undone by the 0.001 in the matrix below.
        const palFont font = gdi.createFont({-1000 * em, weight, family});
        drawn = gdi.glyphOut(dib.view(), clip, {0.001f, 0, 0, 0.001f, 10, 1990}, font, 1);
        EXPECT_TRUE(gdi.deleteFont(font));
        return dib.ink();
    }

    // The width of this rectangle does not fit into 32 bits, so clipping must compare edges and
    // not compute right - left.
    static constexpr palRect_t kEverywhere{INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX};
    gphTextService gdi;
    // What the last call of inkOf got back from glyphOut; it tells a refused glyph from one that
    // left no ink.
    bool drawn = false;
};

TEST_F(gphTextServiceTest, KnowsAFamilyOnlyWhileItIsRegistered) {
    const palFontResource resource = gdi.addFontMemResource(testCollection({named(u"One"), named(u"Two")}));
    // The glyph is a square of half an em, so 16 gives 8 pixels, standing on the baseline at 1990.
    EXPECT_EQ(inkOf(u"Two", 16), (cmnRect_t{10, 1982, 18, 1990}));
    EXPECT_TRUE(drawn);
    EXPECT_TRUE(inkOf(u"Three", 16).isEmpty());
    EXPECT_FALSE(drawn);

    EXPECT_TRUE(gdi.removeFontMemResource(resource));
    EXPECT_TRUE(inkOf(u"Two", 16).isEmpty());
    // The handle is spent after the first removal, so a second one fails and sets the error.
    EXPECT_FALSE(gdi.removeFontMemResource(resource));
    EXPECT_EQ(gdi.lastError(), kPalInvalidHandle);
    EXPECT_FALSE(gdi.deleteFont(palFont{12345}));

    // The last entry is a whole font that differs from the accepted ones in lacking the name that
    // named() puts in.
    for (const testData& bad : {testData(), testData(64, 0xFF), testBlockFont().build()}) {
        EXPECT_EQ(gdi.addFontMemResource(bad), palFontResource::None);
        EXPECT_EQ(gdi.lastError(), kPalFileInvalid);
    }
}

TEST_F(gphTextServiceTest, EmboldensAroundTheOutlineUnlessTheFaceIsBold) {
    gdi.addFontMemResource(named(u"Light").build());
    // Byte 44 of head is macStyle, and its lowest bit marks the face as bold already.
    gdi.addFontMemResource(named(u"Heavy").setWord("head", 44, 1).build());
    // The square of 200 pixels grows by 2 percent of the em, 8 pixels, shared evenly: 4 on each
    // side. The bold face below keeps its 200.
    EXPECT_EQ(inkOf(u"Light", 400, palLogFont_t::kBold), (cmnRect_t{6, 1786, 214, 1994}));
    EXPECT_EQ(inkOf(u"Heavy", 400, palLogFont_t::kBold), (cmnRect_t{10, 1790, 210, 1990}));
}

TEST_F(gphTextServiceTest, DrawsGlyphsOfAnySizeWithinTheClip) {
    gdi.addFontMemResource(named(u"Block").build());
    gdi.addFontMemResource(
        named(u"Wide", testTrueType({{}, testSimpleGlyph({testRectangle(0, 0, 4096, 1536)})})).build());
    // 3900 / 2 = 1950 pixels fit into the bitmap. The 20000 pixels of the next line do not and are
    // cut at its top and right edges.
    EXPECT_EQ(inkOf(u"Block", 3900), (cmnRect_t{10, 40, 1960, 1990}));
    EXPECT_EQ(inkOf(u"Block", 40000), (cmnRect_t{10, 0, 4200, 1990}));
    // 4096 by 1536 units at 1024 to the em come to 4000 by 1500 pixels.
    EXPECT_EQ(inkOf(u"Wide", 1000), (cmnRect_t{10, 490, 4010, 1990}));
    // The smaller glyph covers 10 to 60 by 1940 to 1990, so the clip lies inside both sizes and
    // must come out completely filled.
    for (const int em : {100, 3900}) {
        EXPECT_EQ(inkOf(u"Block", em, palLogFont_t::kNormal, {13, 1950, 47, 1960}), (cmnRect_t{13, 1950, 47, 1960}));
    }
}

}  // namespace
