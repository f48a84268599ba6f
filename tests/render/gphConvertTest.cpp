/*
 * Checks conversion between pixel layouts and the alpha operations on bitmaps of a single row.
 * row() builds a bitmap from literal bytes, the code under test converts, scans or changes it, and
 * testPixel() or testPixels() reads a plane back as numbers. The larger tests walk a table of
 * cases and print the index of the entry that fails.
 */
#include <gmock/gmock.h>

#include <bit>
#include <cstring>

#include "support/basic/testErrorLog.h"
#include "testPixels.h"

using enum gphPlaneFormatFlag;
using testing::ElementsAre;

namespace {

using Bytes = std::vector<uint8_t>;

// The bytes fill plane 0 from its start and must fit the row, since nothing checks their number.
// Whatever they leave over, a second plane included, keeps the cleared value.
std::unique_ptr<gphBitmap> row(const gphFormat_t& format, uint32_t width, const Bytes& bytes) {
    auto bitmap = std::make_unique<gphBitmapFeral>(format, width, 1);
    bitmap->clear(true);
    std::ranges::copy(bytes, bitmap->beginDrawing().bits);
    return bitmap;
}

// Copies the samples as they lie in memory, in the byte order of the machine.
template <class Sample>
Bytes bytesOf(std::initializer_list<Sample> samples) {
    const auto* first = reinterpret_cast<const uint8_t*>(samples.begin());
    return {first, first + samples.size() * sizeof(Sample)};
}

gphPalette twoColors() {
    gphPalette palette(2, kGphProfileSrgb);
    palette.entries = {cmnColor_t::rgb8(1, 2, 3), cmnColor_t::rgb8(4, 5, 6)};
    return palette;
}

}  // namespace

TEST(gphConvert, DecodedLayoutsBecomeStandardOnes) {
    const struct {
        gphFormat_t from;
        Bytes pixel;
        gphFormatId derived;  // 0: usable as it is
        gphFormatId to;
        // Plane 0 of the target. Narrow channels are stretched to the full range: 1, 32 and 31 of
        // a 5-6-5 pixel become 0x08, 0x82 and 0xFF. Sixteen bits shrink to their high byte, 0x1FF
        // to 1. Plain floats are clamped, 1.5 to 0xFFFF and -0.25 to 0, while scRGB ones map by v
        // * 8192 + 4096, so 0.5 gives 0x2000.
        uint64_t color;
        // Plane 1, compared only for targets with two planes. A source without alpha has to come
        // out opaque, as 255 in the first case.
        uint64_t alpha = 0;
    } cases[] = {
        {testFormat({}, 24, 3), {1, 2, 3}, 0, kGphFormatBgrAlpha, 0x010203, 255},
        {testFormat(Reversed, 24, 3, 8), {1, 2, 3, 9}, 2, kGphFormatRgb, 0x010203},
        {testFormat(Alpha | Reversed, 32, 4), {1, 2, 3, 9}, 3, kGphFormatRgbAlpha, 0x010203, 9},
        {testFormat(Alpha, 32, 4), {1, 2, 3, 9}, 3, kGphFormatRgb, 0x030201},
        {testFormat(Alpha, 32, 4), {1, 2, 3, 9}, 3, kGphFormatAlpha16, 0x0909},
        {testFormat(Alpha, 16, 2), {7, 9}, 17, kGphFormatGray16Alpha, 0x0707, 0x0909},
        {testFormat(Alpha, 64, 4), bytesOf<uint16_t>({0x1FF, 0x2FF, 0x3FF, 0x9FF}), 20, kGphFormatRgbAlpha, 0x030201,
         9},
        {testFormat(Packed | Reversed, 16, 3), bytesOf<uint16_t>({0xF800 | 0x20 << 5 | 1}), 2, kGphFormatRgb, 0x0882FF},
        {testFormat(Packed | Reversed, 15, 3, 1), bytesOf<uint16_t>({0x7C00 | 0x10 << 5}), 2, kGphFormatBgr, 0xFF8400},
        {testFormat(Reversed, 30, 3, 2), bytesOf<uint32_t>({0x3FFu << 20 | 0x200}), 19, kGphFormatRgb16,
         0x8020'0000'FFFF},
        {testFormat(Float | ScRgb, 96, 3), bytesOf<float>({0, 1, 0.5f}), 6, kGphFormatScRgb, 0x2000'3000'1000},
        {testFormat(Float, 96, 3), bytesOf<float>({1.5f, -0.25f, 1}), 19, kGphFormatRgb16, 0xFFFF'0000'FFFF},
        {testFormat(Fixed | ScRgb, 16), bytesOf<int16_t>({8192}), 18, kGphFormatScGray, 12288},
        {testFormat(Half | ScRgb | Alpha, 64, 4), bytesOf<uint16_t>({0x3C00, 0x3C00, 0x3800, 0x3C00}), 7,
         kGphFormatScRgbAlpha, 0x2000'3000'3000, 65535},
        {testFormat(EraseOnes, 1), {0x80}, 0, kGphFormatGray, 255},
        {testFormat(InkOnes, 1), {0x80}, 0, kGphFormatGray, 0},
        {testFormat(Alpha | InkOnes, 1), {0x80}, 0, kGphFormatAlpha8, 255},
        {testFormat(Indexed, 2), {0x40}, 0, kGphFormatBgr, 0x040506},
        {testFormat(Indexed, 8), {200}, 0, kGphFormatRgb16, 0},
        {testFormat(Indexed | Alpha, 16, 2), {1, 9}, 3, kGphFormatRgbAlpha, 0x060504, 9},
    };
    const gphPalette palette = twoColors();
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        gphFormat_t standard;
        EXPECT_EQ(c.from.deriveStandard(standard), c.derived != 0);
        EXPECT_EQ(standard.id, c.derived);

        const auto source = row(c.from, 1, c.pixel);
        // Set for every case, though only the indexed ones need it. Index 1 gives the second
        // colour, and 200, beyond the two entries, gives 0.
        source->plane(0).palette = &palette;
        gphBitmapFeral target(gphFormat_t::init(c.to), 1, 1);
        ASSERT_TRUE(gphBitmap::convert(*source, target));
        EXPECT_EQ(testPixel(target, 0, 0, 0), c.color);
        if (target.format().planeCount == 2) {
            EXPECT_EQ(testPixel(target, 1, 0, 0), c.alpha);
        }
    }
}

TEST(gphConvert, UniformPlanesStayUniformAndAReusedTargetForgetsThem) {
    gphBitmapFeral source(gphFormat_t::init(kGphFormatRgbAlpha), 2, 1),
        target(gphFormat_t::init(kGphFormatBgrAlpha), 2, 1);
    source.setConstant(0, "\1\2\3", 3);
    source.plane(0).flags.set(gphPlaneFlag::Premultiplied);
    source.plane(1).setErased();
    ASSERT_TRUE(gphBitmap::convert(source, target));
    EXPECT_TRUE(target.plane(0).isConstant() && target.plane(0).isPremultiplied() && target.plane(1).isErased());
    EXPECT_THAT(testPixels(target), ElementsAre(0x010203, 0x010203));

    // The target still carries uniform and premultiplied flags from the first conversion. If they
    // stayed, the second pixel would read like the first and the new colour would count as
    // premultiplied.
    ASSERT_TRUE(gphBitmap::convert(*row(testFormat(Alpha, 32, 4), 2, {1, 1, 1, 5, 2, 2, 2, 6}), target));
    EXPECT_FALSE(target.plane(0).isPremultiplied());
    EXPECT_THAT(testPixels(target, 0), ElementsAre(0x010101, 0x020202));
    EXPECT_THAT(testPixels(target, 1), ElementsAre(5, 6));
}

TEST(gphConvert, AlphaBecomesAMaskWhereItIsNotZero) {
    const auto alpha = row(gphFormat_t::init(kGphFormatAlpha8), 3, {1, 0, 255});
    gphBitmapFeral mask(gphFormat_t::init(kGphFormatMask), 3, 1, false);
    ASSERT_TRUE(
        gphPlane_t::convert(alpha->plane(0), alpha->format().planes[0], mask.plane(0), mask.format().planes[0]));
    // An alpha of 1 is enough to set the bit; there is no threshold at half.
    EXPECT_THAT(testPixels(mask), ElementsAre(1, 0, 1));
}

TEST(gphConvert, APairWithoutAConverterFails) {
    testErrorLog log;
    gphBitmapFeral target(gphFormat_t::init(kGphFormatRgb), 1, 1);
    EXPECT_FALSE(gphBitmap::convert(*row(testFormat({}, 12, 3), 1, {}), target));
    const gphPalette palette = twoColors();
    const auto indexed = row(testFormat(Indexed, 3), 1, {});
    // With a palette in place, it is the index depth of 3 that makes this fail. The log is
    // compared whole, so the 12-bit pair above has to fail without a message.
    indexed->plane(0).palette = &palette;
    EXPECT_FALSE(gphBitmap::convert(*indexed, target));
    EXPECT_EQ(log.text(), "gphBitmap::Plane_t::convertPaletted: Illegal bitdepth for palette index: 3\n");
}

TEST(gphAlpha, ScanTellsOpaqueFromTwoValuedFromGraded) {
    const struct {
        gphFormat_t format;
        // In the 2-bit case 0x3F is a clear pixel with set bits behind the end of the row, which
        // must not count. The half float 0x4000 is 2 and still opaque, while 0x3BFF lies just
        // below 1 and is partial. The fixed-point format has its 1 at 1 << 24.
        Bytes opaque, clear, partial;
    } cases[] = {
        {testFormat(Alpha, 16, 2), {0, 255}, {255, 0}, {255, 254}},
        {testFormat(Alpha, 16), {255, 255}, {0, 0}, {255, 0}},
        {testFormat(Alpha, 2), {0xC0}, {0x3F}, {0x80}},
        {testFormat(Alpha | Float, 32), bytesOf({1.f}), bytesOf({0.f}), bytesOf({0.999f})},
        {testFormat(Alpha | Half, 16), {0, 0x40}, {0, 0}, {0xFF, 0x3B}},
        {testFormat(Alpha | Fixed, 32), bytesOf({1 << 24}), bytesOf({0}), bytesOf({1 << 23})},
    };
    for (const auto& c : cases) {
        const auto scan = [&](const Bytes& bytes) {
            bool allOpaque = false;
            const bool twoValued = row(c.format, 1, bytes)->plane(0).scanAlpha(c.format.planes[0], allOpaque);
            // Opaque is also two-valued, hence 2 for opaque, 1 for clear and 0 for anything
            // between.
            return twoValued + allOpaque;
        };
        EXPECT_THAT((std::array{scan(c.opaque), scan(c.clear), scan(c.partial)}), ElementsAre(2, 1, 0)) << &c - cases;
    }
}

TEST(gphAlpha, PremultiplyingHappensOnceAndCanBeUndone) {
    for (const bool constant : {false, true}) {
        const auto bitmap = row(gphFormat_t::init(kGphFormatGrayAlpha), 2, {200, 100});
        std::memset(bitmap->plane(1).data, 51, 2);
        if (constant) {
            bitmap->setConstant(1, bitmap->plane(1).data, 1);
        }
        bitmap->preMultAlpha();
        // The second call must do nothing: 200 * 51 / 255 is 40, and multiplying again would give
        // 8. As 51 is a fifth of 255, undoing it here loses nothing to rounding.
        bitmap->preMultAlpha();
        EXPECT_THAT(testPixels(*bitmap), ElementsAre(40, 20));
        bitmap->undoPreMultAlpha();
        EXPECT_THAT(testPixels(*bitmap), ElementsAre(200, 100));
        EXPECT_FALSE(bitmap->plane(0).isPremultiplied());
    }
}

TEST(gphAlpha, TheAverageIsTakenUnderTheMaskAndIsNotPremultiplied) {
    const auto bitmap = row(gphFormat_t::init(kGphFormatGrayAlpha), 4, {10, 30, 255, 255});
    std::memset(bitmap->plane(1).data, 51, 4);
    const auto mask = row(gphFormat_t::init(kGphFormatMask), 4, {0xC0});
    // The mask covers the first two pixels, but the average is over all four: alpha is 2 * 0.2 / 4
    // = 0.1. The stored colour is summed as already multiplied by alpha, (10 + 30) / 4 = 10, and
    // dividing by 0.1 gives 100.
    cmnColor_t average = bitmap->averageColor(&mask->plane(0));
    EXPECT_NEAR(average.u8[0], 100, 1);
    EXPECT_FLOAT_EQ(average.alpha, 0.1f);

    // With no alpha at all there is nothing to divide by, and the colour comes back as 0.
    bitmap->plane(1).setErased();
    average = bitmap->averageColor();
    EXPECT_EQ(average.u8[0], 0);
    EXPECT_EQ(average.alpha, 0);
}
