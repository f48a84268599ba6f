/*
 * Checks the sample conversions and alpha operations that work on rows of pixels. Tables of single
 * samples pin the scaling, rounding and clamping between encodings, and random planes pin the
 * layout of split, palette and mask handling against a per-pixel model. Expected planes start as
 * copies of the random output planes, so bytes that should stay untouched are compared as well.
 * Alpha and colour follow different rounding rules and so have separate tables.
 */
#include "kernels/planes/cvtSamples.h"

#include <array>
#include <bit>
#include <cmath>
#include <cstring>

#include "kernels/planes/alphaOps.h"
#include "testPlane.h"

namespace {

using enum pixSampleEncoding;

uint32_t f32(float value) { return std::bit_cast<uint32_t>(value); }

template <class T>
pixRows_t rowsOf(T& value, ptrdiff_t stride = sizeof(T)) {
    return {reinterpret_cast<uint8_t*>(&value), stride};
}

struct Case {
    pixSampleEncoding from;
    // Holds signed fixed-point values as well as float bit patterns. The conversion reads just the
    // low bytes that the encoding needs, which relies on little-endian memory.
    int64_t sample;
    pixSampleEncoding to;
    uint32_t expected;
};

TEST(CvtSamples, ColourRules) {
    // In Sc16, 0 is 4096 and 1 is 12288, and values outside the range clamp. Floats going to
    // integers truncate, so 0.5 * 255 = 127.5 becomes 127, and NaN becomes 0. U8 widens by
    // repeating its byte, 0x80 to 0x8080, and U16 narrows to its high byte.
    const Case cases[] = {
        {F32, f32(-0.5f), Sc16, 1},       {F32, f32(-0.6f), Sc16, 0},      {F32, f32(1), Sc16, 12288},
        {F32, f32(7.4999f), Sc16, 65535}, {F32, f32(1e30f), Sc16, 65535},  {F32, f32(NAN), Sc16, 0},
        {F32, f32(0.5f), U8, 127},        {F32, f32(1.5f), U16, 65535},    {F32, f32(NAN), U8, 0},
        {F16, 0x3C00, Sc16, 12288},       {F16, 0xB800, Sc16, 0},          {F16, 0xB400, Sc16, 2048},
        {F16, 0x7BFF, Sc16, 65535},       {F16, 0x8000, Sc16, 4096},       {F16, 0xBC00, F32, f32(-1)},
        {F16, 0, F32, f32(0x1p-15f)},     {Fx16, -4095, Sc16, 0},          {Fx16, -4094, Sc16, 2},
        {Fx16, 0xE000, F32, f32(-1)},     {Fx32, 1 << 24, Sc16, 12288},    {Fx32, 15 << 23, Sc16, 65535},
        {Fx32, -(1 << 22), Sc16, 2048},   {Fx32, 1 << 23, F32, f32(0.5f)}, {U8, 0x80, U16, 0x8080},
        {U16, 0xABCD, U8, 0xAB},          {U8, 51, F32, f32(0.2f)},
    };
    for (Case c : cases) {
        uint32_t result = 0;
        EXPECT_TRUE(cvtSamples({rowsOf(c.sample), c.from}, {rowsOf(result), c.to}, {1, 1}, 1));
        EXPECT_EQ(result, c.expected) << c.sample;
    }
    // Unsupported pairs return false. The rows are empty, so the refusal must come before a pixel
    // is touched.
    EXPECT_FALSE(cvtSamples({{}, U8}, {{}, Sc16}, {1, 1}, 1));
    EXPECT_FALSE(cvtSamples({{}, F16}, {{}, U8}, {1, 1}, 1));
}

TEST(CvtSamples, AlphaRules) {
    // Float alpha rounds to nearest where colour truncates: 0.5 becomes 128. Full Fx16 alpha is
    // 8191, so 8190 gives 65527. A Bit is set for values above zero, even U16 0xFF, which narrows
    // to 0 in U8; NaN gives 0 in U8 yet sets the bit.
    const Case cases[] = {
        {F32, f32(0.5f), U8, 128},  {F32, f32(0.5f), U16, 32768}, {F32, f32(NAN), U8, 0},
        {F32, f32(NAN), Bit, 0x80}, {F32, f32(-0.0f), Bit, 0},    {F16, 0x3800, U16, 32768},
        {F16, 0x3C00, U8, 255},     {F16, 0xB800, U16, 0},        {F16, 0, U16, 0},
        {F16, 0x8001, Bit, 0},      {Fx16, 8191, U16, 65535},     {Fx16, 8190, U16, 65527},
        {Fx16, 4096, U8, 128},      {Fx16, -1, Bit, 0},           {Fx32, 1 << 24, U8, 255},
        {Fx32, -5, U16, 0},         {Fx32, 1 << 23, U16, 32768},  {U16, 0xFF, U8, 0},
        {U16, 0xFF, Bit, 0x80},
    };
    for (Case c : cases) {
        uint32_t result = 0;
        EXPECT_TRUE(cvtAlpha({rowsOf(c.sample), c.from}, {rowsOf(result), c.to}, {1, 1}));
        EXPECT_EQ(result, c.expected) << c.sample;
    }
}

TEST(CvtSamples, SharedExponentClampsAtOne) {
    // The fourth byte is a shared exponent: with 129, 128 means 1 and 64 means 0.5. Exponent 0
    // makes the pixel black whatever the other bytes hold, and 200 yields values far above 1,
    // which clamp. Half comes out as 8208 in Sc16, not 8192.
    uint8_t pixels[] = {128, 64, 0, 129, 9, 9, 9, 0, 1, 0, 255, 200};
    std::array<uint16_t, 9> fixed{};
    std::array<float, 9> real{};
    cvtSamples({rowsOf(pixels), Rgbe}, {rowsOf(fixed), Sc16}, {3, 1}, 3);
    cvtSamples({rowsOf(pixels), Rgbe}, {rowsOf(real), F32}, {3, 1}, 3);
    EXPECT_EQ(fixed, (std::array<uint16_t, 9>{12288, 8208, 4096, 4096, 4096, 4096, 12288, 4096, 12288}));
    EXPECT_EQ(real, (std::array<float, 9>{1, 0.5f, 0, 0, 0, 0, 1, 0, 1}));
}

TEST(CvtSamples, FloatAlphaTruncatesOnlyBesideIntegerColour) {
    float pixel[] = {0.5f, 1.5f, -0.25f, 0.5f};
    std::array<uint16_t, 3> colour{};
    uint16_t alpha = 0;
    // The last argument reverses the colours, so -0.25 comes first and clamps to 0. Alpha 0.5 *
    // 65535 = 32767.5 truncates to 32767 here and rounds to 32768 beside Sc16.
    cvtSplit({rowsOf(pixel), F32, 4}, {rowsOf(colour), U16}, {rowsOf(alpha), U16}, {1, 1}, true);
    EXPECT_EQ(colour, (std::array<uint16_t, 3>{0, 65535, 32767}));
    EXPECT_EQ(alpha, 32767);
    cvtSplit({rowsOf(pixel), F32, 4}, {rowsOf(colour), Sc16}, {rowsOf(alpha), U16}, {1, 1});
    EXPECT_EQ(alpha, 32768);
}

// A 1-bit alpha row ends in zero bits.
void expectAlpha(testPlane& expected, int x, int y, uint64_t wide) {
    expected.set(x, y, expected.depth == 1 ? wide != 0 : wide >> (16 - expected.depth));
    for (int pad = expected.width; expected.depth == 1 && pad % 8 != 0; ++pad) {
        expected.set(pad, y, 0);
    }
}

pixSampleEncoding integerEncoding(int bits) { return bits == 1 ? Bit : bits == 8 ? U8 : U16; }

TEST(CvtSamples, SplitKeepsOrderAndStrides) {
    testRandom random;
    for (int round = 0; round < 300; ++round) {
        const int n = random.between(2, 5);
        const pixSize_t size{random.between(1, 40), 3};
        const bool reversed = random.coin();
        testPlane source(random, size.width * n, 3, random.pick({8, 16}));
        testPlane colour(random, size.width * (n - 1), 3, random.pick({8, 16}));
        testPlane alpha(random, size.width, 3, random.pick({1, colour.depth}));
        testPlane expectedColour = colour;
        testPlane expectedAlpha = alpha;
        forEachPixel({0, 0, size.width, 3}, [&](int x, int y) {
            // Multiplying an 8-bit sample by 257 repeats its byte, 0xAB to 0xABAB, so one shift
            // serves both output depths.
            const auto wide = [&](int c) { return source.get(x * n + c, y) * (source.depth == 8 ? 257 : 1); };
            for (int c = 0; c < n - 1; ++c) {
                // Reversal touches just the colours: with n = 4 they come from samples 2, 1, 0,
                // and alpha stays the last sample.
                expectedColour.set(x * (n - 1) + c, y, wide(reversed ? n - 2 - c : c) >> (16 - colour.depth));
            }
            expectAlpha(expectedAlpha, x, y, wide(n - 1));
        });
        ASSERT_TRUE(cvtSplit({source.rows(), integerEncoding(source.depth), static_cast<uint32_t>(n)},
                             {colour.rows(), integerEncoding(colour.depth)},
                             {alpha.rows(), integerEncoding(alpha.depth)}, size, reversed));
        ASSERT_EQ(colour.bytes, expectedColour.bytes) << "round " << round;
        ASSERT_EQ(alpha.bytes, expectedAlpha.bytes) << "round " << round;
    }
}

TEST(CvtSamples, IndicesPastThePaletteAreBlack) {
    testRandom random;
    const uint64_t black = 0x1000100010001000;
    const uint64_t entries[] = {0x0102030405060708, 0x1112131415161718, 0x2122232425262728};
    for (int round = 0; round < 300; ++round) {
        const int bits = random.pick({1, 2, 4, 8});
        // With a step of 2 an alpha sample follows each index, which is drawn for 4 and 8 bits
        // only.
        const int step = bits >= 4 ? random.between(1, 2) : 1;
        const pixSize_t size{random.between(1, 40), 3};
        testPlane source(random, size.width * step, 3, bits);
        testPlane colour(random, size.width, 3, 8 * random.between(1, 8));
        testPlane alpha(random, size.width, 3, random.pick({1, 8, 16}));
        // The second argument fills the entries that are not set, so index 3 and above must give
        // black.
        pixPalette_t palette(static_cast<size_t>(colour.depth / 8), &black);
        for (size_t i = 0; i < 3; ++i) {
            palette.set(i, &entries[i]);
        }
        testPlane expectedColour = colour;
        testPlane expectedAlpha = alpha;
        forEachPixel({0, 0, size.width, 3}, [&](int x, int y) {
            const uint64_t index = source.get(x * step, y);
            expectedColour.set(x, y, index < 3 ? entries[index] : black);
            if (step == 2) {
                // Multiplying by 0x1111 repeats a 4-bit sample up to 16 bits, so 0xA becomes
                // 0xAAAA.
                expectAlpha(expectedAlpha, x, y, source.get(x * 2 + 1, y) * (bits == 4 ? 0x1111 : 257));
            }
        });
        ASSERT_TRUE(step == 1 ? cvtPalette(source.rows(), bits, palette, colour.rows(), size)
                              : cvtSplitIndexed(source.rows(), bits, palette, colour.rows(),
                                                {alpha.rows(), integerEncoding(alpha.depth)}, size));
        ASSERT_EQ(colour.bytes, expectedColour.bytes) << "round " << round;
        ASSERT_EQ(alpha.bytes, expectedAlpha.bytes) << "round " << round;
    }
    EXPECT_FALSE(cvtPalette({}, 16, pixPalette_t(3), {}, {1, 1}));
}

TEST(AlphaOps, MultiplyRoundsAndDivideTruncatesAndClamps) {
    // U8 64 at alpha 128 multiplies to 32.1, stored as 32, and divides to 127.5, stored as 127.
    // Sc16 works on the distance from 4096: 8192 at about half gives 2048 + 4096 = 6144. Dividing
    // by alpha 0 gives black, which is 0 or 4096.
    const struct {
        pixSampleEncoding encoding;
        uint16_t sample, alpha, multiplied, divided;
    } cases[] = {
        {U8, 255, 128, 128, 255},          {U8, 64, 128, 32, 127},          {U8, 64, 0, 0, 0},
        {U16, 32768, 65535, 32768, 32768}, {U16, 40000, 2, 1, 65535},       {Sc16, 8192, 32768, 6144, 12287},
        {Sc16, 0, 32768, 2049, 0},         {Sc16, 3072, 32768, 3585, 2049}, {Sc16, 9000, 0, 4096, 4096},
    };
    for (auto c : cases) {
        uint16_t sample = c.sample;
        const alphaColourPlane_t plane{rowsOf(sample), {1, 1}, c.encoding, 1};
        alphaPreMult(plane, rowsOf(c.alpha));
        EXPECT_EQ(sample, c.multiplied) << c.sample;
        sample = c.sample;
        alphaUndoPreMult(plane, rowsOf(c.alpha));
        EXPECT_EQ(sample, c.divided) << c.sample;
    }
}

TEST(AlphaOps, AlphaBelongsToItsPixelOrToAll) {
    using Pixels = std::array<uint8_t, 8>;
    Pixels pixels;
    const alphaColourPlane_t plane{rowsOf(pixels, 4), {2, 2}, U8, 2};
    // A sample of 255 multiplied by alpha equals that alpha. The 99 is row padding, skipped by the
    // stride of 3.
    uint8_t alpha[] = {1, 2, 99, 3, 4};
    pixels.fill(255);
    alphaPreMult(plane, rowsOf(alpha, 3));
    EXPECT_EQ(pixels, (Pixels{1, 1, 2, 2, 3, 3, 4, 4}));
    pixels.fill(255);
    alphaPreMultConst(plane, 0.5f);
    // NaN must leave the pixels at the 127 that the line before produced.
    alphaPreMultConst(plane, NAN);
    EXPECT_EQ(pixels, (Pixels{127, 127, 127, 127, 127, 127, 127, 127}));
}

TEST(AlphaOps, MeansAreExactAndIgnoreUncoveredPixels) {
    testRandom random;
    for (int round = 0; round < 200; ++round) {
        const int bits = random.pick({8, 16});
        const uint32_t white = (1u << bits) - 1;
        testPlane mask = testPlane::mask(random, random.between(1, 200), 3);
        testPlane plane(random, mask.width * 2, 3, bits);
        uint32_t covered = 0;
        uint32_t sum = 0;
        forEachPixel({0, 0, mask.width, 3}, [&](int x, int y) {
            if (mask.get(x, y)) {
                // Channel 0 is made white just where the mask covers it; the random values
                // elsewhere could pull the mean below white if they were counted.
                plane.set(x * 2, y, white);
                sum += static_cast<uint32_t>(plane.get(x * 2 + 1, y));
                ++covered;
            }
        });
        // Starting at 9 shows that the means are written even when nothing is covered, where they
        // must be 0.
        uint32_t means[2] = {9, 9};
        EXPECT_FLOAT_EQ(planeSumMasked(plane.rows(), bits, mask.rows(), {mask.width, 3}, means),
                        static_cast<float>(covered) / static_cast<float>(mask.width * 3));
        ASSERT_EQ(means[0], covered ? white : 0);
        ASSERT_EQ(means[1], covered ? sum / covered : 0);
    }
}

}  // namespace
