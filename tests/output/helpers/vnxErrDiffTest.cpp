/*
 * Checks an error diffusion engine that turns rows of 8-bit samples into rows of 1-bit dots. The
 * tests build a configuration, create an engine from it and pass bands of a shared buffer through
 * diffuse, which finds the rows of both buffers by y. The engine carries state from band to band,
 * so the bands of a sheet go in from top to bottom, and configuring it again begins a new sheet.
 */
#include <gtest/gtest.h>
#include <xpsfilter/vnxErrDiff.h>

#include <algorithm>
#include <bit>
#include <memory>
#include <numeric>
#include <random>

namespace {

using Bytes = std::vector<uint8_t>;
using Engine = std::unique_ptr<VnxErrDiff_t, decltype(&VnxErrDiffDestroy)>;

constexpr uint32_t kWidth = 203, kHeight = 200, kStride = (kWidth + 7) / 8;

VnxErrDiffConfig_t configFor(uint32_t channels, uint8_t bits = 1) {
    VnxErrDiffConfig_t config{kWidth, {.value = 9, .planeCount = channels}};
    for (VnoRasterPlane_t& plane : config.halftone.planes) {
        plane.bitsPerSample = bits;
    }
    return config;
}

Engine create(const VnxErrDiffConfig_t& config) {
    return {VnxErrDiffCreate(VNX_ERRDIFF_BUILTIN, nullptr, &config), VnxErrDiffDestroy};
}

int32_t diffuse(const Engine& engine, Bytes& samples, Bytes& dots, uint32_t y, uint32_t rows, uint32_t width = kWidth) {
    const VnoBand_t source{
        .y = int32_t(y),
        .planeCount = 1,
        .planes = {
            {.bitsPerSample = 8, .width = width, .height = rows, .stride = kWidth, .data = &samples[y * kWidth]}}};
    VnoBand_t destination{
        .format = 9, .planeCount = 1, .planes = {{.bitsPerSample = 1, .stride = kStride, .data = &dots[y * kStride]}}};
    return VnxErrDiffImage(engine.get(), &source, &destination);
}

TEST(VnxErrDiff, DensityFollowsTheInput) {
    for (const int value : {0, 5, 64, 128, 200, 250, 255}) {
        // The dots start as ones so that stale bits are counted. A row has 26 * 8 = 208 bits for
        // 203 pixels; five padding bits left set in 200 rows would add 1000.
        Bytes samples(kWidth * kHeight, uint8_t(value)), dots(kStride * kHeight, 0xFF);
        ASSERT_EQ(diffuse(create(configFor(1)), samples, dots, 0, kHeight), VNX_ERR_SUCCESS);
        const int count =
            std::accumulate(dots.begin(), dots.end(), 0, [](int n, uint8_t b) { return n + std::popcount(b); });
        // Set dots are dark: 255 must give none and 0 one per pixel, both without tolerance, while
        // 64 needs about 191 in 255.
        EXPECT_NEAR(count * 255.0 / (kWidth * kHeight), 255 - value, value % 255 ? 1 : 0) << value;
    }
}

TEST(VnxErrDiff, BandsJoinAndAConfigurationStartsAfresh) {
    std::mt19937 random(1);
    Bytes samples(kWidth * kHeight), whole(kStride * kHeight), banded = whole;
    std::ranges::generate(samples, [&] { return uint8_t(random()); });
    const VnxErrDiffConfig_t config = configFor(1);
    const Engine engine = create(config);
    ASSERT_EQ(diffuse(engine, samples, whole, 0, kHeight), VNX_ERR_SUCCESS);
    // Without this, error left from the last rows could flow into the first band and change its
    // dots.
    ASSERT_EQ(VnxErrDiffConfigure(engine.get(), &config), VNX_ERR_SUCCESS);
    for (uint32_t y = 0; y < kHeight; y += 25) {
        diffuse(engine, samples, banded, y, 25);
    }
    EXPECT_EQ(banded, whole);
}

TEST(VnxErrDiff, RefusesWhatItIsNotConfiguredFor) {
    EXPECT_TRUE(create(configFor(6)));
    EXPECT_FALSE(create(configFor(2)));
    EXPECT_FALSE(create(configFor(1, 2)));
    EXPECT_EQ(VnxErrDiffCreate(VNX_ERRDIFF_EXTERNAL, nullptr, nullptr), nullptr);

    Bytes samples(kWidth + 1), dots(kStride);
    const Engine engine = create(configFor(1));
    EXPECT_EQ(diffuse(engine, samples, dots, 0, 1, kWidth + 1), VNX_ERR_BADFORMAT);
    const VnxErrDiffConfig_t bad = configFor(1, 2);
    // A refused configuration also ends the earlier one: the next call has a width that fitted
    // before, yet gets VNX_ERR_BADFORMAT.
    EXPECT_EQ(VnxErrDiffConfigure(engine.get(), &bad), VNX_ERR_UNSUPPORTED);
    EXPECT_EQ(diffuse(engine, samples, dots, 0, 1), VNX_ERR_BADFORMAT);
}

}  // namespace
