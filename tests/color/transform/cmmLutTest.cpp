/*
 * Compares the lookup table kernels with a slow reference in exact integers, then checks the
 * transforms built on such tables. Image supplies reproducible pixels in a chosen channel order,
 * and checkKernels runs combinations of channel counts, orders and sample sizes through lut.apply
 * and expected. The later tests take one small matrix as their chain and compare ways of running
 * it: separate buffers against a shared one, and one thread against several. Random values come
 * from fixed seeds, so a failure repeats on the next run.
 */
#include <numeric>
#include <random>

#include "color/core/stages/cmmMatrix.h"
#include "color/transform/cmmContext.h"
#include "platform/palSystem.h"
#include "support/color/testColor.h"

namespace {

// Pixels with padding behind each row, filled with random samples, runs and extremes.
struct Image {
    Image(std::vector<uint8_t> positions, unsigned sampleSize, uint32_t width, uint32_t rows)
        : buffer(make(std::move(positions), sampleSize, width, rows)) {
        std::minstd_rand random(width + sampleSize);
        // The loop also fills the padding. Pixel 0 is all 255 and pixel 1 all 0, and tests below
        // rely on these two. Pixels 3, 8, 13 and so on repeat the one before them, which gives
        // runs of equal input.
        for (size_t i = 0; i < buffer.byteCount(); ++i) {
            const size_t pixel = i / buffer.pixelBytes();
            buffer.pixels()[i] = pixel == 0       ? 255
                                 : pixel == 1     ? 0
                                 : pixel % 5 == 3 ? buffer.pixels()[i - buffer.pixelBytes()]
                                                  : uint8_t(random() >> 8);
        }
    }

    static cmmPixelBuffer_t make(std::vector<uint8_t> order, unsigned sampleSize, uint32_t width, uint32_t rows) {
        for (uint8_t& position : order) {
            // The buffer takes byte offsets, so sample position 2 becomes 4 when samples have two
            // bytes.
            position = uint8_t(position * sampleSize);
        }
        const auto channels = unsigned(order.size());
        return cmmPixelBuffer_t::owning(
            {channels, width, rows, sampleSize, 0, (width + 1) * channels * sampleSize, order});
    }

    // The channel is a logical one: position() turns it into its place in the pixel, so callers
    // can compare images of different channel orders. Two-byte samples are read low byte first.
    uint32_t sample(uint32_t x, uint32_t y, unsigned channel) const {
        const uint8_t* at = buffer.pixels() + y * buffer.rowBytes() + x * buffer.pixelBytes() +
                            buffer.position(channel) * buffer.sampleSize();
        return buffer.sampleSize() == 2 ? at[0] | at[1] << 8 : at[0];
    }
    // Includes the padding, so comparing two results also shows writes behind the end of a row.
    std::vector<uint8_t> bytes() const { return {buffer.pixels(), buffer.pixels() + buffer.byteCount()}; }

    cmmPixelBuffer_t buffer;
};

// Arrangement 0 keeps the order, 1 reverses it and 2 rotates it by one, so three channels give 0 1
// 2, 2 1 0 or 1 2 0. With two channels, 1 and 2 are the same. At least one channel is needed for
// the rotation.
std::vector<uint8_t> positions(unsigned channels, int arrangement = 0) {
    std::vector<uint8_t> order(channels);
    std::iota(order.begin(), order.end(), 0);
    if (arrangement == 1) {
        std::ranges::reverse(order);
    } else if (arrangement == 2) {
        std::ranges::rotate(order, order.begin() + 1);
    }
    return order;
}

// Simplex interpolation by its definition, in exact integers, with no shifts or tables.
template <class Sample>
uint64_t weightedSum(const cmmLut_t<Sample>& lut, const std::vector<uint64_t>& values, unsigned output) {
    const uint64_t full = lut.kFull;
    std::vector<std::pair<uint64_t, uint64_t>> steps;
    uint64_t index = output;
    uint64_t stride = lut.outputs();
    // The last input varies fastest in the table, so its stride is just the number of outputs.
    for (unsigned k = lut.inputs(); k-- > 0; stride *= lut.gridSize()) {
        const uint64_t place = values[k] * (lut.gridSize() - 1);
        // A full input would land on the last grid point, which has no cell after it. It is put in
        // the cell before, with a fraction equal to full.
        const uint64_t cell = std::min<uint64_t>(place / full, lut.gridSize() - 2);
        index += cell * stride;
        steps.emplace_back(place - cell * full, stride);
    }
    // Inputs with equal fractions may come in either order, because their two terms add up to the
    // same sum.
    std::ranges::sort(steps, std::greater());
    uint64_t sum = lut.samples()[index] * full;
    for (const auto& [fraction, step] : steps) {
        // The difference wraps when the next sample is lower, but the total is right again modulo
        // 2^64.
        sum += fraction * (uint64_t{lut.samples()[index + step]} - lut.samples()[index]);
        index += step;
    }
    return sum;
}

// Input 1 of these tables takes linear light between two codes.
constexpr uint16_t kBlack = 4096;
constexpr uint16_t kWhite = 50000;

// Input 1 is the one with a range, so the table needs at least two inputs. Tables with four or
// five are tested without ranges.
bool hasRange(unsigned inputs) { return inputs == 2 || inputs == 3; }

uint64_t srgbCurve(uint64_t sample) {
    const double light = std::clamp((double(sample) - kBlack) / (kWhite - kBlack), 0.0, 1.0);
    return uint64_t(65535 * (light < 0.0031308 ? 12.92 * light : 1.055 * std::pow(light, 1 / 2.4) - 0.055) + 0.5);
}

// What apply should give for one output sample. Input is first widened to 16 bits, 255 becoming
// 255 * 257 = 65535, then put through the curve if it has a range, and cut to the bits the table
// works with.
template <class Sample>
uint64_t expected(const cmmLut_t<Sample>& lut, const Image& source, uint32_t x, uint32_t y, unsigned output,
                  bool wide) {
    std::vector<uint64_t> values;
    for (unsigned k = 0; k < lut.inputs(); ++k) {
        const uint64_t sample = source.sample(x, y, k) * (source.buffer.sampleSize() == 1 ? 257 : 1);
        values.push_back((k == 1 && hasRange(lut.inputs()) ? srgbCurve(sample) : sample) >> (16 - lut.kBits));
    }
    if (lut.inputs() == 1) {
        const auto point = [&](uint64_t i) -> int64_t { return lut.samples()[i * lut.outputs() + output]; };
        if (lut.kBits == 8) {
            return point(values[0]);
        }
        // The remainder is divided by 15, not 16, so the next point is reached one step early: 31
        // gives point 2 in full, and so does 32. The difference is signed because a table may
        // fall.
        const uint64_t i = values[0] / 16;
        return (point(i) + (point(i + 1) - point(i)) * int64_t(values[0] % 16) / 15) >> (wide ? 0 : 8);
    }
    const uint64_t sum = weightedSum(lut, values, output);
    if (lut.kBits == 8 || wide) {
        return sum / lut.kFull;
    }
    // With three or four inputs an 8-bit result is rounded to the nearest, while the others are
    // cut off. 16776960 is 65535 * 256, which leaves the high byte, and twice 8421247 is one less
    // than 65535 * 257.
    return lut.inputs() == 3 || lut.inputs() == 4 ? (sum / 2 + 4210623) / 8421247 : sum / 16776960;
}

template <class Sample>
void checkKernels(unsigned sourceSize, unsigned destinationSize) {
    std::minstd_rand random;
    for (unsigned inputs = 1; inputs <= 5; ++inputs) {
        for (unsigned outputs = 1; outputs <= 5; ++outputs) {
            std::vector<cmmInputRange_t> ranges(hasRange(inputs) ? inputs : 0);
            if (!ranges.empty()) {
                ranges[1] = {kBlack, kWhite};
            }
            cmmLut_t<Sample> lut(inputs, outputs, 1 + (inputs + outputs) % 3, ranges);
            // About one sample in four has all bits set, so the largest sums occur often.
            std::ranges::generate(lut.samples(), [&] { return Sample(random() % 4 ? random() >> 8 : ~0u); });
            for (int arrangement = 0; arrangement < 3; ++arrangement) {
                // The source is narrower and taller than the result, so only 41 columns and 2 rows
                // are common to both. The last two columns of the result must keep what they held
                // before.
                const Image source(positions(inputs, arrangement), sourceSize, 41, 3);
                Image result(positions(outputs, (arrangement + 1) % 3), destinationSize, 43, 2);
                const Image before = result;
                lut.apply(source.buffer, result.buffer);
                for (uint32_t i = 0; i < 43 * 2 * outputs; ++i) {
                    const uint32_t c = i % outputs, x = i / outputs % 43, y = i / outputs / 43;
                    ASSERT_EQ(result.sample(x, y, c),
                              x < 41 ? expected(lut, source, x, y, c, destinationSize == 2) : before.sample(x, y, c))
                        << inputs << " to " << outputs << ", arrangement " << arrangement << ", sample " << i;
                }
            }
        }
    }
}

TEST(cmmLut, EveryKernelEqualsTheExactReference) {
    checkKernels<uint8_t>(1, 1);
    checkKernels<uint16_t>(1, 2);
    checkKernels<uint16_t>(2, 1);
    checkKernels<uint16_t>(2, 2);
}

TEST(cmmLut, GridSizesAndTheirBounds) {
    // The grid shrinks as inputs are added because the points multiply: 33^3 is 35937, 17^4 is
    // 83521 and 5^8 is 390625.
    EXPECT_EQ(cmmLutGridSize(3, 4), 33u);
    EXPECT_EQ(cmmLutGridSize(4, 0), 17u);
    EXPECT_EQ(cmmLutGridSize(6, 6), 17u);
    EXPECT_EQ(cmmLutGridSize(8, 0), 5u);
    EXPECT_EQ(cmmLut_t<uint8_t>(1, 3, 0).dataSize(), 1072u);
    EXPECT_EQ(cmmLut_t<uint16_t>(1, 3, 0).dataSize(), 24640u);
    EXPECT_EQ(testStatusOf([] { cmmLut_t<uint8_t>(0, 3, 0); }), cmmStatus_t::BadArgument);
    EXPECT_EQ(testStatusOf([] { cmmLut_t<uint8_t>(15, 3, 0); }), cmmStatus_t::OutOfMemory);
    EXPECT_EQ(testStatusOf([] { cmmLut_t<uint8_t>(5, 4, 6); }), cmmStatus_t::OutOfMemory);
}

// Four rows of three weights, each row with the sum 1, so three inputs give four outputs that stay
// in range.
cmmMatrix mixer() { return cmmMatrix(3, 4, testLevels{1, 0, 0, 0.5f, 0.5f, 0, 0, 0.2f, 0.8f, 0, 0, 1}); }

TEST(cmmXform, OneInputCurvesAreClamped) {
    cmmFunctorPtr overshoot =
        cmmCallbackFunctorCreate(1, 1, [](const float* in, float* out) { *out = *in * 1.1f - 5; });
    const cmmXform_t xform(*overshoot, 0);
    for (const unsigned sampleSize : {1, 2}) {
        Image image(positions(1), sampleSize, 2, 1);
        xform.applyImage(image.buffer, image.buffer);
        // Full input gives 255 * 1.1 - 5 = 275.5, and zero gives -5, so both ends leave the range
        // and must be clamped, not wrapped.
        EXPECT_EQ(image.sample(0, 0, 0), sampleSize == 1 ? 255u : 65535u);
        EXPECT_EQ(image.sample(1, 0, 0), 0u);
    }
}

TEST(cmmXform, ItsDigestTellsTablesApart) {
    cmmMatrix chain = mixer(), same = mixer(), other(3, 4, testLevels(12, 0.25f));
    const cmmDigest_t digest = cmmXform_t(chain, 0).digest();
    EXPECT_EQ(cmmXform_t(same, 0).digest(), digest);
    EXPECT_NE(cmmXform_t(other, 0).digest(), digest);
}

TEST(cmmXform, PixelsMayGrowInPlace) {
    cmmMatrix chain = mixer();
    const cmmXform_t xform(chain, 2);
    const Image source(positions(3), 1, 9, 4);
    Image apart(positions(4), 2, 9, 4);
    Image shared = apart;
    xform.applyImage(source.buffer, apart.buffer);
    std::ranges::copy(source.bytes(), shared.buffer.pixels());
    // Source and result begin at the same byte, but a source pixel takes 3 bytes and a result
    // pixel 8. Writing the first result directly would destroy source pixels 1 and 2 before they
    // are read. The row of 30 bytes is 10 pixels, one being padding.
    xform.applyImage(cmmPixelBuffer_t({3, 9, 4, 1, 0, 30}, shared.buffer.pixels()), shared.buffer);
    for (uint32_t i = 0; i < 9 * 4 * 4; ++i) {
        ASSERT_EQ(shared.sample(i % 9, i / 9 % 4, i / 36), apart.sample(i % 9, i / 9 % 4, i / 36)) << i;
    }
}

TEST(cmmContext, ThreadedEqualsSingleThreaded) {
    palSystemOverride machine;
    machine.cores = 12;
    cmmContext_t context;
    cmmMatrix chain = mixer();
    const cmmXform_t xform(chain, 2);
    const struct {
        // These cover a source with more rows than the result, one with fewer, and an image with
        // fewer rows than the 12 cores.
        uint32_t width, sourceRows, destinationRows;
    } kSizes[] = {{600, 100, 100}, {600, 203, 100}, {600, 90, 100}, {20000, 3, 3}};
    for (const auto& size : kSizes) {
        const Image source(positions(3), 1, size.width, size.sourceRows);
        Image alone(positions(4), 1, size.width, size.destinationRows);
        Image threaded = alone;
        xform.applyImage(source.buffer, alone.buffer);
        cmmXformApplyThreaded(context, xform, source.buffer, threaded.buffer);
        EXPECT_TRUE(threaded.bytes() == alone.bytes()) << &size - kSizes;
    }

    // 1003 colors do not divide evenly by 12, which leaves 7 over for the split to place.
    testLevels colors(3 * 1003), alone(4 * 1003), threaded(4 * 1003);
    std::iota(colors.begin(), colors.end(), 0.0f);
    cmmFunctorApplyArray(chain, {3, 1003, colors.data()}, {4, 1003, alone.data()});
    cmmArrayApplyThreaded(context, chain, {3, 1003, colors.data()}, {4, 1003, threaded.data()});
    EXPECT_EQ(threaded, alone);
}

TEST(cmmContext, BuffersWithTooFewChannelsAreRefused) {
    cmmContext_t context;
    cmmMatrix chain = mixer();
    const cmmXform_t xform(chain, 1);
    const auto statusFor = [&](std::vector<uint8_t> from, std::vector<uint8_t> to) {
        // Built outside the checked call, so only a refusal by the call itself or by the source
        // image counts.
        Image destination(to, 1, 2, 2);
        return testStatusOf(
            [&] { cmmXformApplyThreaded(context, xform, Image(from, 1, 2, 2).buffer, destination.buffer); });
    };
    EXPECT_EQ(statusFor(positions(4), positions(5)), std::nullopt);
    EXPECT_EQ(statusFor(positions(2), positions(4)), cmmStatus_t::BadArgument);
    EXPECT_EQ(statusFor(positions(3), positions(3)), cmmStatus_t::BadArgument);
    // There are enough channels here, but position 4 lies outside a pixel of four samples.
    EXPECT_EQ(statusFor(positions(3), {0, 1, 2, 4}), cmmStatus_t::BadArgument);
}

}  // namespace
