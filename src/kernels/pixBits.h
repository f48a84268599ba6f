// Private to the kernels: unaligned access to samples and to strings of bits.
//
// A field is up to 56 consecutive bits of a row, held at the top of a 64-bit word, so that it fits one word whatever
// its position within a byte. Only bytes that hold bits of the field are touched.
#pragma once

#include <algorithm>
#include <bit>
#include <cstring>
#include <type_traits>

#include "kernels/pixSurface.h"

static_assert(std::endian::native == std::endian::little, "the bit loads swap bytes unconditionally");

template <class T>
T pixLoad(const uint8_t* samples, ptrdiff_t index = 0) {
    T value;
    std::memcpy(&value, samples + index * ptrdiff_t{sizeof(T)}, sizeof(T));
    return value;
}

template <class T>
void pixStore(uint8_t* samples, ptrdiff_t index, std::type_identity_t<T> value) {
    std::memcpy(samples + index * ptrdiff_t{sizeof(T)}, &value, sizeof(T));
}

// Calls fn with `value` as a compile-time constant if it is one of Values; false if it is none of them.
template <auto... Values, class T, class Fn>
bool pixWithConstant(T value, Fn&& fn) {
    return ((value == static_cast<T>(Values) && (fn(std::integral_constant<decltype(Values), Values>{}), true)) || ...);
}

// Pixel x of a row of 1, 2, 4 or 8 bits per pixel; x may be negative.
template <int Bits>
uint32_t pixPackedAt(const uint8_t* row, ptrdiff_t x) {
    const ptrdiff_t bit = x * Bits;
    return (row[bit >> 3] >> (8 - Bits - (bit & 7))) & ((1u << Bits) - 1);
}

// Packs pixel(0) to pixel(count - 1) into whole bytes; the unused bits of the last one are 0.
template <int Bits, class Fn>
void pixPackRow(uint8_t* row, ptrdiff_t count, Fn&& pixel) {
    constexpr int kPerByte = 8 / Bits;
    const auto pack = [&](ptrdiff_t x, ptrdiff_t n) {
        uint32_t byte = 0;
        for (int i = 0; i < n; ++i) {
            byte |= static_cast<uint32_t>(pixel(x + i)) << (8 - Bits - i * Bits);
        }
        *row++ = static_cast<uint8_t>(byte);
    };
    ptrdiff_t x = 0;
    for (; x + kPerByte <= count; x += kPerByte) {
        pack(x, kPerByte);
    }
    if (x < count) {
        pack(x, count - x);
    }
}

inline constexpr int kPixFieldBits = 56;

// The top `count` bits, 1 to 64.
constexpr uint64_t pixTopBits(int count) { return ~uint64_t{0} << (64 - count); }

// 1 to 8 bytes in memory order at the top of a word. Two overlapping accesses serve every length without a loop.
inline uint64_t pixLoadTop(const uint8_t* bytes, int count) {
    if (count >= 4) {
        const uint64_t last = pixLoad<uint32_t>(bytes + count - 4);
        return __builtin_bswap64(pixLoad<uint32_t>(bytes) | last << 8 * (count - 4));
    }
    if (count >= 2) {
        const uint64_t last = bytes[count - 1];
        return __builtin_bswap64(pixLoad<uint16_t>(bytes) | last << 8 * (count - 1));
    }
    return uint64_t{bytes[0]} << 56;
}

inline void pixStoreTop(uint8_t* bytes, int count, uint64_t word) {
    word = __builtin_bswap64(word);
    if (count >= 4) {
        pixStore<uint32_t>(bytes, 0, static_cast<uint32_t>(word));
        pixStore<uint32_t>(bytes + count - 4, 0, static_cast<uint32_t>(word >> 8 * (count - 4)));
    } else if (count >= 2) {
        pixStore<uint16_t>(bytes, 0, static_cast<uint16_t>(word));
        bytes[count - 1] = static_cast<uint8_t>(word >> 8 * (count - 1));
    } else {
        bytes[0] = static_cast<uint8_t>(word);
    }
}

// The place of a field within any row.
class pixField {
public:
    pixField(ptrdiff_t bit, int count)
        : offset_(bit >> 3),
          phase_(static_cast<int>(bit & 7)),
          bytes_((phase_ + count + 7) >> 3),
          bits_(pixTopBits(count)) {}

    uint64_t load(const uint8_t* row) const { return (pixLoadTop(row + offset_, bytes_) << phase_) & bits_; }

    // Replaces the bits that `select` marks with op(destination, source).
    template <class Op>
    void combine(uint8_t* row, uint64_t source, Op op, uint64_t select = ~uint64_t{0}) const {
        const uint64_t old = pixLoadTop(row + offset_, bytes_);
        const uint64_t changed = (old ^ op(old, source >> phase_)) & ((select & bits_) >> phase_);
        pixStoreTop(row + offset_, bytes_, old ^ changed);
    }

private:
    ptrdiff_t offset_;
    int phase_;
    int bytes_;
    uint64_t bits_;
};

struct pixOpCopy {
    uint64_t operator()(uint64_t, uint64_t source) const { return source; }
};

// D = op(D, S) over whole bytes.
template <class Op>
void pixCombineBytes(uint8_t* destination, const uint8_t* source, ptrdiff_t count, Op op) {
    if constexpr (std::is_same_v<Op, pixOpCopy>) {
        std::memmove(destination, source, static_cast<size_t>(count));
    } else {
        for (ptrdiff_t i = 0; i < count; ++i) {
            destination[i] = static_cast<uint8_t>(op(destination[i], source[i]));
        }
    }
}

// D = op(D, S) over `words` 64-bit words whose source starts `phase` (0 to 7) bits into its first byte.
template <class Op>
void pixCombineWords(uint8_t* destination, const uint8_t* source, int phase, ptrdiff_t words, Op op) {
    if (phase == 0) {
        pixCombineBytes(destination, source, words * 8, op);
        return;
    }
    for (ptrdiff_t i = 0; i < words; ++i) {
        const uint64_t shifted =
            __builtin_bswap64(pixLoad<uint64_t>(source, i)) << phase | uint64_t{source[i * 8 + 8]} >> (8 - phase);
        pixStore<uint64_t>(destination, i, op(pixLoad<uint64_t>(destination, i), __builtin_bswap64(shifted)));
    }
}

// D = op(D, S) over `count` bits of one row, each side at a bit position of its own.
template <class Op>
void pixCombineBits(uint8_t* destination, ptrdiff_t to, const uint8_t* source, ptrdiff_t from, ptrdiff_t count, Op op) {
    if (((to | from | count) & 7) == 0) {
        pixCombineBytes(destination + (to >> 3), source + (from >> 3), count >> 3, op);
        return;
    }
    const auto advance = [&](ptrdiff_t bits) {
        to += bits;
        from += bits;
        count -= bits;
    };
    const auto combineField = [&](ptrdiff_t bits) {
        const int n = static_cast<int>(bits);
        pixField(to, n).combine(destination, pixField(from, n).load(source), op);
        advance(bits);
    };
    if (count > 2 * kPixFieldBits) {
        if (to & 7) {
            combineField(8 - (to & 7));
        }
        pixCombineWords(destination + (to >> 3), source + (from >> 3), static_cast<int>(from & 7), count >> 6, op);
        advance(count & ~ptrdiff_t{63});
    }
    while (count > 0) {
        combineField(std::min<ptrdiff_t>(count, kPixFieldBits));
    }
}

// The same over `height` rows. Narrow areas, which is to say glyphs, go in vertical strips one field wide, so that
// the shifts, masks and lengths are worked out once.
template <class Op>
void pixCombineRows(pixRows_t destination, ptrdiff_t to, pixConstRows_t source, ptrdiff_t from, ptrdiff_t count,
                    ptrdiff_t height, Op op) {
    if (count > 3 * kPixFieldBits) {
        for (ptrdiff_t y = 0; y < height; ++y) {
            pixCombineBits(destination.row(y), to, source.row(y), from, count, op);
        }
        return;
    }
    for (ptrdiff_t done = 0; done < count; done += kPixFieldBits) {
        const int n = static_cast<int>(std::min<ptrdiff_t>(count - done, kPixFieldBits));
        const pixField target(to + done, n);
        const pixField origin(from + done, n);
        for (ptrdiff_t y = 0; y < height; ++y) {
            target.combine(destination.row(y), origin.load(source.row(y)), op);
        }
    }
}
