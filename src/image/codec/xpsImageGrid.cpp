/*
 * Picks some columns out of a row of packed pixels. The constructor turns an axis into a list of
 * moves once, and the call operator replays that list for each row, whatever the pixel depth.
 */
#include "image/codec/xpsImageGrid.h"

#include <span>

#include "kernels/pixBits.h"

xpsImageSampler::xpsImageSampler(const xpsImageAxis_t& columns, int32_t left, int32_t right, uint32_t bitsPerPixel,
                                 int32_t sourceLeft, int32_t sourceStep)
    : bits_(bitsPerPixel) {
    for (int32_t x = left; x < right; ++x) {
        const int32_t offset = columns.at(x) - sourceLeft;
        // With sourceLeft 1 and sourceStep 2, column 5 has offset 4 and is the source's sample 2;
        // column 4 has offset 3 and gets no move.
        if (offset >= 0 && offset % sourceStep == 0) {
            moves_.push_back({uint32_t(x - left), uint32_t(offset / sourceStep)});
        }
    }
}

void xpsImageSampler::operator()(uint8_t* row, const uint8_t* source) const {
    const auto copy = [=, moves = std::span(moves_)](auto bits) {
        for (const auto [to, from] : moves) {
            if (bits % 8 == 0) {
                std::memcpy(row + size_t(to) * (bits / 8), source + size_t(from) * (bits / 8), bits / 8);
            } else if (8 % bits == 0) {
                // At 2 bits the mask is 0xC0, and sample 3 is shifted down by 6.
                const uint32_t mask = uint8_t(0xFF00 >> bits), shift = to * bits % 8;
                const uint32_t value = uint32_t(source[from * bits / 8] << from * bits % 8) & mask;
                uint8_t& byte = row[to * bits / 8];
                byte = uint8_t((byte & ~(mask >> shift)) | value >> shift);
            } else {
                pixCombineBits(row, ptrdiff_t(to) * bits, source, ptrdiff_t(from) * bits, bits, pixOpCopy{});
            }
        }
    };
    if (!pixWithConstant<1u, 2u, 4u, 8u, 16u, 24u, 32u, 48u, 64u>(bits_, copy)) {
        copy(bits_);
    }
}
