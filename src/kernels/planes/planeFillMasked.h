// Private to the kernels: one value through a 1-bit mask, eight pixels at a time.
//
// Text is millions of short runs, and finding the ends of each costs more than writing it. Here every mask byte that
// is not zero selects between the value and the pixels that are there, without a branch.
#pragma once

#include <array>

#include "kernels/pixRuns.h"

template <ptrdiff_t PixelBytes>
class planeMaskedFiller {
public:
    explicit planeMaskedFiller(const uint8_t* pixel) : runFiller_(pixel, PixelBytes) {
        for (size_t i = 0; i < value_.size(); ++i) {
            value_[i] = pixel[i % PixelBytes];
        }
    }

    // The `width` pixels from `pixels` on, under the bits from `firstBit` of a mask row.
    void fillRow(uint8_t* pixels, const uint8_t* mask, ptrdiff_t firstBit, ptrdiff_t width) const {
        const ptrdiff_t head = std::min(-firstBit & 7, width), groups = (width - head) / 8, tail = head + 8 * groups;
        fillRuns(pixels, mask, firstBit, head);
        for (ptrdiff_t done = 0; done < groups; done += kBatch) {
            fillGroups(pixels + head * PixelBytes + done * kGroupBytes, mask + (firstBit + head) / 8 + done,
                       std::min(kBatch, groups - done));
        }
        fillRuns(pixels + tail * PixelBytes, mask, firstBit + tail, width - tail);
    }

private:
    static constexpr ptrdiff_t kGroupBytes = 8 * PixelBytes;
    static constexpr ptrdiff_t kBatch = 64;  // groups, one for each bit of a word
    using Group = std::array<uint8_t, kGroupBytes>;

    // For each mask byte, ones in the bytes of the pixels that it selects.
    static constexpr std::array<Group, 256> kSelectors = [] {
        std::array<Group, 256> selectors{};
        for (size_t bits = 0; bits < selectors.size(); ++bits) {
            for (size_t i = 0; i < kGroupBytes; ++i) {
                selectors[bits][i] = bits << i / PixelBytes & 0x80 ? 0xFF : 0;
            }
        }
        return selectors;
    }();

    void fillRuns(uint8_t* pixels, const uint8_t* mask, ptrdiff_t firstBit, ptrdiff_t width) const {
        if (width > 0) {
            pixForEachRunInRow(mask, firstBit, width, [&](ptrdiff_t x, ptrdiff_t count) {
                runFiller_.fill(pixels + x * PixelBytes, count * PixelBytes);
            });
        }
    }

    // Bit i says that byte i of the word, counted from the lowest, is not zero.
    static uint64_t nonZeroBytes(uint64_t word) {
        constexpr uint64_t kLow = 0x7F7F7F7F7F7F7F7F, kGather = 0x0002040810204081;
        return ((((word & kLow) + kLow) | word) & ~kLow) * kGather >> 56;
    }

    void fillGroups(uint8_t* pixels, const uint8_t* mask, ptrdiff_t count) const {
        uint64_t marked = 0;
        ptrdiff_t at = 0;
        for (; at + 8 <= count; at += 8) {
            const auto word = pixLoad<uint64_t>(mask + at);
            if (word == ~uint64_t{0}) {
                runFiller_.fill(pixels + at * kGroupBytes, 8 * kGroupBytes);
            } else {
                marked |= nonZeroBytes(word) << at;
            }
        }
        for (; at < count; ++at) {
            marked |= uint64_t{mask[at] != 0} << at;
        }

        const Group value = value_;  // a copy cannot alias the pixels
        for (; marked != 0; marked &= marked - 1) {
            const ptrdiff_t index = std::countr_zero(marked);
            uint8_t* const group = pixels + index * kGroupBytes;
            const uint8_t* const selector = kSelectors[mask[index]].data();
#pragma GCC unroll 4
            for (ptrdiff_t i = 0; i < PixelBytes; ++i) {
                const auto old = pixLoad<uint64_t>(group, i);
                pixStore<uint64_t>(group, i,
                                   old ^ ((old ^ pixLoad<uint64_t>(value.data(), i)) & pixLoad<uint64_t>(selector, i)));
            }
        }
    }

    pixRunFiller runFiller_;
    Group value_;
};
