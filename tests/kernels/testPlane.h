// Planes for comparing a kernel with a per-pixel reference.
#pragma once

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "common/cmnGeometry.h"
#include "kernels/pixSurface.h"

// The fixed seed gives each new object the same sequence, so a failing round can be repeated.
// Adding or reordering draws changes the input of all later rounds.
class testRandom {
public:
    // Both ends are included, and low must not exceed high.
    int between(int low, int high) { return std::uniform_int_distribution<int>(low, high)(engine_); }
    bool coin() { return between(0, 1) != 0; }

    template <class T>
    T pick(std::initializer_list<T> values) {
        return values.begin()[between(0, static_cast<int>(values.size()) - 1)];
    }

    cmnRect_t rectWithin(int width, int height) {
        const int left = between(0, width - 1);
        const int top = between(0, height - 1);
        // The right and bottom edges start one past the left and top, so the rectangle has at
        // least one pixel. Width and height must be at least 1.
        return {left, top, between(left + 1, width), between(top + 1, height)};
    }

private:
    std::mt19937 engine_{20240229};
};

// Noise in a buffer that ends with the last pixel, so that the sanitizers see any access past it. Rows have random
// padding, hence any alignment, and may run bottom-up.
class testPlane {
public:
    testPlane(testRandom& random, int width, int height, int depth) : width(width), height(height), depth(depth) {
        const int rowBytes = (width * depth + 7) / 8;
        stride_ = rowBytes + random.between(0, 3);
        // The last row in memory has no padding, which puts the end of the buffer right after its
        // pixels.
        bytes.resize(static_cast<size_t>(stride_ * (height - 1) + rowBytes));
        for (uint8_t& byte : bytes) {
            byte = static_cast<uint8_t>(random.between(0, 255));
        }
        if (random.coin()) {
            // The offset needs the positive stride. With stride 8 and height 3, row 0 starts at
            // byte 16 and row 2 at byte 0.
            firstRow_ = stride_ * (height - 1);
            stride_ = -stride_;
        }
    }

    // Replaces the noise by runs of up to `longest` equal pixels.
    template <class Fn>
    testPlane& fillRuns(testRandom& random, int longest, Fn value) {
        uint64_t current = 0;
        // left starts at 0, so the first pixel already asks for a value. Runs go on across row
        // ends.
        for (int i = 0, left = 0; i < width * height; ++i, --left) {
            if (left == 0) {
                left = random.between(1, longest);
                current = value();
            }
            set(i % width, i / width, current);
        }
        return *this;
    }

    static testPlane mask(testRandom& random, int width, int height) {
        return testPlane(random, width, height, 1).fillRuns(random, random.pick({1, 9, 400}), [&] {
            return random.coin();
        });
    }

    // Whole-byte pixels are little-endian numbers.
    uint64_t get(int x, int y) const {
        uint64_t value = 0;
        for (int bit = 0; bit < depth; ++bit) {
            const auto [index, shift] = locate(x, y, bit);
            value |= uint64_t{bytes[index] >> shift & 1u} << bit;
        }
        return value;
    }

    void set(int x, int y, uint64_t value) {
        for (int bit = 0; bit < depth; ++bit) {
            const auto [index, shift] = locate(x, y, bit);
            // Only one bit changes, so neighbours in the same byte and the padding are kept.
            bytes[index] = static_cast<uint8_t>((bytes[index] & ~(1u << shift)) | (value >> bit & 1) << shift);
        }
    }

    // The division drops a remainder, so at packed depths x must fall on a byte boundary.
    pixRows_t rows(int x = 0, int y = 0) { return {bytes.data() + firstRow_ + y * stride_ + x * depth / 8, stride_}; }
    pixSurface_t surface() { return {rows().bits, stride_, 0, 0, width, height, depth}; }

    int width;
    int height;
    int depth;
    std::vector<uint8_t> bytes;

private:
    std::pair<size_t, int> locate(int x, int y, int bit) const {
        // Packed pixels have their highest bit first: at depth 3, bit 0 of pixel 1 is position 5,
        // which is byte 0, shift 2. For whole-byte pixels the ^ 7 cancels the reversal in the
        // shift: at depth 16, bit 9 becomes position 14, which is byte 1, shift 1.
        const int position = depth < 8 ? x * depth + depth - 1 - bit : x * depth + (bit ^ 7);
        return {static_cast<size_t>(firstRow_ + y * stride_ + position / 8), 7 - position % 8};
    }

    ptrdiff_t firstRow_ = 0;
    ptrdiff_t stride_ = 0;
};

template <class Fn>
void forEachPixel(const cmnRect_t& rect, Fn fn) {
    for (int y = rect.top; y < rect.bottom; ++y) {
        for (int x = rect.left; x < rect.right; ++x) {
            fn(x, y);
        }
    }
}
