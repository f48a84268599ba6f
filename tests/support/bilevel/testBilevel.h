// Screen sets to halftone with, and an independent decoder for JBIG streams.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

struct testScreen_t {
    uint16_t channel, bits, width, height, thresholdsPerPixel;
    std::vector<uint8_t> thresholds;
};

// The 8 x 8 ordered-dither screen of one bit.
testScreen_t testOrderedDither(uint16_t channel);
std::vector<uint8_t> testScreenSet(const std::vector<testScreen_t>& screens);

// Rows of whole bytes, the first pixel in the highest bit, 1 for black.
struct testBilevelImage_t {
    uint32_t width = 0, height = 0;
    std::vector<uint8_t> bits;

    size_t stride() const { return (width + 7) / 8; }
    bool at(size_t x, size_t y) const { return bits[y * stride() + x / 8] >> (7 - x % 8) & 1; }
};

// Runs Debian's jbgtopbm. Throws when it refuses the stream.
testBilevelImage_t testJbigDecode(const std::vector<uint8_t>& stream);
