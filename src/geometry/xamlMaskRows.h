// The rows of a 1-bit coverage mask, addressed in page pixels. It borrows the memory and checks no bounds.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

struct xamlMaskRows_t {
    uint8_t* bits = nullptr;  // the leftmost pixel is the most significant bit of the first byte
    ptrdiff_t stride = 0;
    int32_t originX = 0;
    int32_t originY = 0;

    // Covers the pixels from x0 up to x1 of row y; x0 < x1.
    void cover(int32_t y, int32_t x0, int32_t x1) const {
        uint8_t* row = bits + (y - originY) * stride;
        const auto first = static_cast<uint32_t>(x0 - originX);
        const auto last = static_cast<uint32_t>(x1 - 1 - originX);
        const auto head = static_cast<uint8_t>(0xFF >> first % 8);
        const auto tail = static_cast<uint8_t>(0xFF80 >> last % 8);
        if (first / 8 == last / 8) {
            row[first / 8] |= head & tail;
            return;
        }
        row[first / 8] |= head;
        row[last / 8] |= tail;
        if (const uint32_t whole = last / 8 - first / 8 - 1) {
            std::memset(row + first / 8 + 1, 0xFF, whole);
        }
    }
};
