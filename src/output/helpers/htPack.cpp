#include "output/helpers/htPack.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

// Eight levels fill a whole number of bytes at every depth.
constexpr size_t kGroup = 8;

template <unsigned Bits>
void packGroup(const uint8_t* levels, uint8_t* packed) {
    if constexpr (Bits == 1 && std::endian::native == std::endian::little) {
        // The product gathers the lowest bit of each byte in its top byte.
        uint64_t word;
        std::memcpy(&word, levels, sizeof word);
        *packed = uint8_t(word * 0x8040201008040201u >> 56);
    } else {
        uint32_t word = 0;
        for (size_t i = 0; i < kGroup; ++i) {
            word = word << Bits | levels[i];
        }
        for (unsigned i = 0; i < Bits; ++i) {
            packed[i] = uint8_t(word >> 8 * (Bits - 1 - i));
        }
    }
}

template <unsigned Bits>
void packRow(const uint8_t* levels, size_t count, uint8_t* packed) {
    for (; count >= kGroup; count -= kGroup, levels += kGroup, packed += Bits) {
        packGroup<Bits>(levels, packed);
    }
    uint8_t rest[kGroup] = {}, bytes[Bits];
    std::copy_n(levels, count, rest);
    packGroup<Bits>(rest, bytes);
    std::copy_n(bytes, (count * Bits + 7) / 8, packed);
}

}  // namespace

void htPackRow(const uint8_t* levels, size_t count, unsigned bits, uint8_t* packed) {
    constexpr void (*kPackers[])(const uint8_t*, size_t, uint8_t*) = {packRow<1>, packRow<2>, packRow<3>, packRow<4>};
    kPackers[bits - 1](levels, count, packed);
}
