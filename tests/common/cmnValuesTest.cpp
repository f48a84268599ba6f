/*
 * Checks small value types at their edges: floats beyond the integer range, NaN, near-axis
 * vectors, singular matrices, reads past the end and bits on either side of a word boundary. The
 * colour tests go through converted, which sets the wanted flags on a fresh colour and lets
 * convert fill it, so that nested calls carry one colour through several encodings.
 */
#include <gmock/gmock.h>

#include "common/cmnByteView.h"
#include "common/cmnColor.h"
#include "common/cmnContainers.h"
#include "common/cmnGeometry.h"

namespace {

using enum cmnColorFlag;

TEST(cmnRectF, ConversionsSaturate) {
    // toRectSat rounds outwards, so the result covers the source: -0.5 goes down to -1 and 10.2 up
    // to 11.
    EXPECT_EQ((cmnRectF_t{-0.5f, 0.5f, 10.2f, 10}.toRectSat()), (cmnRect_t{-1, 0, 11, 10}));
    EXPECT_EQ((cmnRectF_t{-1.5f, 1.49f, 2.5f, 3.51f}.toRectRound()), (cmnRect_t{-1, 1, 3, 4}));
    // Rounding is slightly lenient towards a half: 2.494 and -1.506, each 0.006 short of one, go
    // up to 3 and -1, but 1.491, 0.009 short, goes down to 1.
    EXPECT_EQ((cmnRectF_t{-1.506f, 1.491f, 2.494f, 1e9f}.toRectRound()), (cmnRect_t{-1, 1, 3, 1000000000}));
    EXPECT_EQ((cmnRectF_t{-3e9f, 0, INFINITY, 1}.toRectRound()), (cmnRect_t{INT32_MIN, 0, INT32_MAX, 1}));
    const cmnRectF_t huge{-3e9f, 0, INFINITY, 1};
    EXPECT_EQ(huge.toRectSat(), (cmnRect_t{INT32_MIN, 0, INT32_MAX, 1}));
    // Subtracting the two saturated edges in 32 bits would overflow, so the width has to saturate
    // as well.
    EXPECT_EQ(huge.widthOuter(), INT32_MAX);
    EXPECT_EQ((cmnRectF_t{0, 0, NAN, 1}.toRectRound()), cmnRect_t::empty());
    EXPECT_FALSE(cmnRectF_t::empty().intersectsRect({INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX}));
}

TEST(cmnPoint, NormalizeSnapsToTheAxes) {
    const std::pair<cmnPoint_t, cmnPoint_t> cases[] = {
        {{3, 0}, {1, 0}},         {{-3, 1e-9f}, {-1, 0}}, {{3e4f, -1}, {1, 0}}, {{1e-5f, -40}, {0, -1}},
        {{3, -4}, {0.6f, -0.8f}}, {{0, 0}, {0, 0}},       {{NAN, 1}, {0, 0}},
    };
    for (const auto& [vector, unit] : cases) {
        cmnPoint_t point = vector;
        point.normalize();
        // The comparison allows 4 units in the last place, so the leftover y of about -3.3e-5 from
        // {3e4, -1} must really be snapped to zero, not merely be small.
        EXPECT_FLOAT_EQ(point.x, unit.x) << vector.x;
        EXPECT_FLOAT_EQ(point.y, unit.y) << vector.x;
    }
}

TEST(cmnMatrix, OperationsActInOrderAndKeepTheFlag) {
    cmnMatrix_t matrix;
    matrix.scale(2, 4);
    matrix.rotate(90);
    matrix.translate(10, 0);
    // Scaling gives (2, 4), the quarter turn (-4, 2) and the shift (6, 2); another order would end
    // elsewhere.
    EXPECT_EQ(matrix.transformPoint({1, 1}), (cmnPoint_t{6, 2}));
    EXPECT_EQ(matrix.transformRect({0, 0, 1, 1}), (cmnRectF_t{6, 0, 10, 2}));
    EXPECT_TRUE((matrix * matrix.invert()).identity);
}

TEST(cmnMatrix, Decompose) {
    const struct {
        cmnMatrix_t matrix;
        cmnMatrix_t::Parts_t parts;
    } cases[] = {
        {{0, 2, -2, 0, 5, 5}, {2, 2, 0, 90}}, {{0, -1, 3, 0, 0, 0}, {1, 3, 0, 270}},
        {{-2, 0, 0, 3, 0, 0}, {-2, 3, 0, 0}}, {{1, 0, 1, 1, 0, 0}, {1, 1, 1, 0}},
        {{1, 0, 1, 0, 0, 0}, {1, 0, 0, 0}},   {{0, 0, 1, 1, 0, 0}, {0, 0, 0, 0}},
    };
    for (const auto& [matrix, parts] : cases) {
        EXPECT_THAT(matrix.decompose(), testing::FieldsAre(parts.scaleX, parts.scaleY, parts.shear, parts.rotation));
    }
    cmnMatrix_t turned(2, 0, 0, 2, 0, 0);
    turned.rotate(45);
    // The turned matrix has entries of size √2, about 1.41, and the expected 2.83 is the sum of
    // two of them, not the length 2.
    EXPECT_NEAR(turned.maxScale(), 2 * std::sqrt(2.0), 1e-5);
}

cmnColor_t converted(const cmnColor_t& source, cmnColorFlags flags) {
    cmnColor_t result{.count = source.count, .flags = flags};
    source.convert(result);
    return result;
}

TEST(cmnColor, BytesSurviveEveryEncodingAndOrder) {
    for (const cmnColorFlags encoding : {cmnColorFlags(U8), cmnColorFlags(U16), U16 | ScRgb, cmnColorFlags(Float)}) {
        const cmnColor_t color = cmnColor_t::rgb8(255, 0, 0, 0.5f);
        const cmnColor_t reversed = converted(converted(color, U8 | Reversed), encoding | Reversed);
        EXPECT_TRUE(converted(reversed, U8).equals(color)) << encoding.bits();
        EXPECT_EQ(converted(reversed, U8 | Reversed).u8[2], 255);
    }
    EXPECT_EQ(converted(cmnColor_t::rgb8(128, 0, 0), U16).u16[0], 128 * 257);
    // In this encoding 0 is stored as 4096 and 1 as 12288, which leaves room for negatives: below,
    // -0.25 becomes 4096 - 2048 = 2048.
    EXPECT_EQ(converted(cmnColor_t::rgb8(128, 0, 0), U16 | ScRgb).u16[0], 128 * 8192 / 255 + 4096);
}

TEST(cmnColor, ValuesOutOfRangeSaturate) {
    const cmnColor_t wild{.f32 = {1.5f, -0.25f, NAN}, .count = 3, .flags = Float};
    EXPECT_TRUE(converted(wild, U8).equals(cmnColor_t::rgb8(255, 0, 0)));
    EXPECT_EQ(converted(wild, U16 | ScRgb).u16[1], 2048);
    const cmnColor_t between{.f32 = {0.4f / 255, 0.6f / 255, 0.5f}, .count = 3, .flags = Float};
    EXPECT_TRUE(converted(between, U8).equals(cmnColor_t::rgb8(0, 1, 128)));
    uint8_t bytes[3] = {};
    between.toBytes(bytes);
    EXPECT_THAT(bytes, testing::ElementsAre(0, 1, 128));
    cmnColor_t{.u16 = {65535}, .count = 1, .flags = U16}.toBytes(bytes);
    EXPECT_EQ(bytes[0], 255);
}

TEST(cmnColor, LerpTruncatesAndPremultiplyActsOnce) {
    cmnColor_t color = cmnColor_t::lerp(0.5f, cmnColor_t::rgb8(0, 255, 255, 0), cmnColor_t::rgb8(255, 0, 255));
    // The step of 127.5 is truncated before it is applied, so red is 0 + 127 and green 255 - 127 =
    // 128.
    EXPECT_TRUE(color.equals(cmnColor_t::rgb8(127, 128, 255, 0.5f)));
    color.premultiply();
    color.premultiply();
    // 255 at alpha 0.5 rounds to 128; a second multiplication would have left 64.
    EXPECT_EQ(color.u8[2], 128);
}

TEST(cmnByteView, RefusesEveryReadPastTheEnd) {
    const std::vector<uint8_t> bytes{1, 2, 3, 0xFF};
    const cmnByteView view(bytes);
    EXPECT_EQ(view.u32le(0), 0xFF030201u);
    EXPECT_EQ(view.from(1).u24(0), 0x0203FFu);
    EXPECT_EQ(view.clipped(3, UINT64_MAX).size(), 1u);
    // The byte after the sub-view exists in the parent's data, but the limit is the view's own.
    EXPECT_THROW(view.sub(0, 2).u16(1), cmnRangeError);
    // Adding the read size to this offset would wrap round to a small number, so a bounds check
    // must not rely on that sum.
    EXPECT_THROW(view.u16(UINT64_MAX), cmnRangeError);
    EXPECT_THROW(view.sub(1, UINT64_MAX), cmnRangeError);
}

TEST(cmnNoCaseHash, IgnoresCaseButTellsCraftedNamesApart) {
    const cmnNoCaseHash hash;
    EXPECT_EQ(hash(u"/Pages/1.fpage"), hash(u"/PAGES/1.FPAGE"));
    // These pairs are equal under h x 33 + c, and so is every string of them.
    EXPECT_NE(hash(u"/a~a~"), hash(u"/b]b]"));
}

TEST(cmnSet, KeepsItsBitsAsItGrows) {
    cmnSet set;
    for (const uint32_t bit : {63u, 64u, 1000u}) {
        set.set(bit);
    }
    for (uint32_t bit = 0; bit < 2000; ++bit) {
        EXPECT_EQ(set.test(bit), bit == 63 || bit == 64 || bit == 1000);
    }
}

}  // namespace
