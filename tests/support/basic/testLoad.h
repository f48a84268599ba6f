#pragma once

#include <cstdint>

// Pixel x of a row. Packed pixels count from the top bit; whole-byte pixels have their first byte lowest.
inline uint64_t testLoad(const uint8_t* row, uint32_t bits, int64_t x) {
    uint64_t value = 0;
    for (uint32_t i = 0; i < (bits < 8 ? bits : bits / 8); ++i) {
        const int64_t bit = x * bits + i;
        value = bits < 8 ? value << 1 | (row[bit / 8] >> (7 - bit % 8) & 1)
                         : value | uint64_t(row[x * bits / 8 + i]) << 8 * i;
    }
    return value;
}
