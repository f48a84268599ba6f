/*
 * Checks that the kernels treat coverage given as runs like a bitmap of the same shape. The runs
 * are first drawn into a 1-bit mask with planeFillRuns1 and, in the second pass, combined with a
 * noise clip. Each kernel then draws on two copies of the same noise, once with that mask and once
 * with the runs and clip themselves, and the whole buffers must agree.
 */
#include <gtest/gtest.h>

#include <random>

#include "kernels/planes/planeOps.h"

// Coverage given as runs, alone or together with a mask, writes what the same coverage does as one mask.
TEST(RunCoverage, WritesWhatTheEquivalentMaskDoes) {
    // Row 0 covers columns 0 to 2 and 9 to 79, row 1 nothing, and row 2 column 70 and 95 to 99.
    // The window shows columns 2 to 97, so it cuts runs at both sides.
    const uint16_t transitions[] = {0, 3, 9, 80, 100, 100, 70, 71, 95, 100};
    const uint32_t rowEnds[] = {5, 6, 10};
    // Starting at column 7 keeps the pixels of packed planes out of step with the mask's bytes.
    const cmnRect_t rect{7, 0, 7 + 96, 3};
    constexpr int32_t kFirstColumn = 2;
    std::mt19937 random(1);
    const auto noise = [&](size_t size) {
        std::vector<uint8_t> bytes(size);
        std::ranges::generate(bytes, [&] { return uint8_t(random()); });
        return bytes;
    };
    const std::vector<uint8_t> clip = noise(3 * 12), source = noise(3 * 320), paper = noise(3 * 320);

    for (const bool clipped : {false, true}) {
        std::vector<uint8_t> mask(3 * 12);
        planeFillRuns1({mask.data(), 12, 0, 0, 96, 3, 1}, {transitions, rowEnds, kFirstColumn, 0, 96, 3},
                       {0, 0, 96, 3});
        for (size_t i = 0; clipped && i < mask.size(); ++i) {
            mask[i] &= clip[i];
        }
        const pixCoverage_t asMask{{mask.data(), 12}, {}};
        const pixCoverage_t asRuns{
            {clipped ? clip.data() : nullptr, 12}, {}, {rowEnds, transitions, {kFirstColumn, 0}}};

        for (const int32_t depth : {1, 2, 3, 4, 8, 24}) {
            // The tile fill is only run at depths below 8.
            for (int kernel = 0; kernel < (depth < 8 ? 3 : 2); ++kernel) {
                const auto draw = [&](const pixCoverage_t& coverage) {
                    std::vector<uint8_t> pixels = paper;
                    const pixSurface_t plane{pixels.data(), 320, 0, 0, 104, 3, depth};
                    if (kernel == 0) {
                        planeCopy(plane, rect, {source.data(), 320}, coverage);
                    } else if (kernel == 2) {
                        planeTileFill(plane, rect, {{source.data(), 16}, {19, 2}}, {5, 1}, coverage);
                    } else if (depth < 8) {
                        planeFillBits(plane, rect, depth % 2 != 0, coverage);
                    } else {
                        planeFill(plane, rect, source.data(), coverage);
                    }
                    return pixels;
                };
                // Without this, a kernel that drew nothing for both forms would pass.
                EXPECT_NE(draw(asRuns), paper);
                EXPECT_EQ(draw(asRuns), draw(asMask)) << clipped << " " << depth << " " << kernel;
            }
        }
    }
}
