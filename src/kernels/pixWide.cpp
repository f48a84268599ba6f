#include "kernels/pixWide.h"

#include <array>

#include "kernels/pixBits.h"

// Lane i of the result is lane order[i] of the vector.
#ifdef __clang__
#define PIX_SHUFFLE __builtin_shufflevector
#else
#define PIX_SHUFFLE __builtin_shuffle
#endif

namespace {

using Bytes32 [[gnu::vector_size(32)]] = uint8_t;
using Words32 [[gnu::vector_size(32)]] = uint32_t;
using Bytes16 [[gnu::vector_size(16)]] = uint8_t;

// A block of N-byte pixels is N vectors, and one word of a mask.
constexpr ptrdiff_t kBlockPixels = 32;

// Vector number `vector` of a block, with byteOf(pixel, channel) in each byte.
template <ptrdiff_t PixelBytes, class Fn, ptrdiff_t... I>
[[PIX_WIDE]] constexpr Bytes32 vectorOf(ptrdiff_t vector, Fn byteOf, std::integer_sequence<ptrdiff_t, I...>) {
    return Bytes32{uint8_t(byteOf((vector * 32 + I) / PixelBytes, (vector * 32 + I) % PixelBytes))...};
}
constexpr auto kLanes = std::make_integer_sequence<ptrdiff_t, 32>();

// Text has a few short runs in every word, so deciding run by run would be a mispredicted branch each.
template <ptrdiff_t PixelBytes, ptrdiff_t Vector>
[[PIX_WIDE]] void selectVector(uint8_t* block, uint32_t mask, const uint8_t* source) {
    // Each half of the vector takes from its own copy of the word, which makes the shuffle one instruction.
    constexpr auto kMaskByte = vectorOf<PixelBytes>(
                                   Vector, [](auto x, auto) { return x / 8; }, kLanes) +
                               vectorOf<16>(
                                   0, [](auto half, auto) { return half * 16; }, kLanes);
    constexpr auto kMaskBit = vectorOf<PixelBytes>(
        Vector, [](auto x, auto) { return 0x80 >> x % 8; }, kLanes);
    const Bytes32 bits = PIX_SHUFFLE(Bytes32(Words32{} + mask), kMaskByte) & kMaskBit;
    Bytes32 old, fresh;
    std::memcpy(&old, block + Vector * 32, sizeof old);
    std::memcpy(&fresh, source + Vector * 32, sizeof fresh);
    fresh = bits == 0 ? old : fresh;
    std::memcpy(block + Vector * 32, &fresh, sizeof fresh);
}

// Up to 64 words of a mask row, shifted to start at a whole byte.
class MaskWords {
public:
    static constexpr ptrdiff_t kCapacity = 64;

    // Answers which of them have a pixel set, as bit 0 upwards.
    [[PIX_WIDE]] uint64_t load(const uint8_t* __restrict row, int phase, ptrdiff_t count) {
        words_ = row;
        if (phase != 0) {
            const auto factor = uint16_t(1 << phase);
            for (ptrdiff_t i = 0; i < count * 4; ++i) {
                shifted_[i] = uint8_t(uint16_t((row[i] << 8 | row[i + 1]) * factor) >> 8);
            }
            words_ = shifted_;
        }
        uint64_t set = 0;
        ptrdiff_t i = 0;
#ifdef __x86_64__
        for (Words32 eight; i + 8 <= count; i += 8) {
            using Floats32 [[gnu::vector_size(32)]] = float;
            std::memcpy(&eight, words_ + i * 4, sizeof eight);
            set |= uint64_t(__builtin_ia32_movmskps256(Floats32(eight != 0))) << i;
        }
#endif
        for (; i < count; ++i) {
            set |= uint64_t{(*this)[i] != 0} << i;
        }
        return set;
    }

    uint32_t operator[](ptrdiff_t index) const { return pixLoad<uint32_t>(words_, index); }

private:
    const uint8_t* words_;
    uint8_t shifted_[kCapacity * 4];
};

// `sourceStep` is the bytes from one block of the source to the next: 0 repeats its first.
template <ptrdiff_t PixelBytes, ptrdiff_t... Vectors>
[[PIX_WIDE, gnu::flatten]] void selectBlocks(pixRows_t target, pixConstRows_t source, ptrdiff_t sourceStep,
                                             pixCoverage_t coverage, ptrdiff_t blocks, ptrdiff_t height,
                                             std::integer_sequence<ptrdiff_t, Vectors...>) {
    constexpr ptrdiff_t kBlockBytes = kBlockPixels * PixelBytes;
    MaskWords words;
    for (ptrdiff_t y = 0; y < height; ++y) {
        const uint8_t* row = coverage.mask.row(coverage.point.y + y) + (coverage.point.x >> 3);
        for (ptrdiff_t first = 0; first < blocks; first += MaskWords::kCapacity) {
            const ptrdiff_t count = std::min(blocks - first, MaskWords::kCapacity);
            for (uint64_t set = words.load(row + first * 4, coverage.point.x & 7, count); set != 0; set &= set - 1) {
                const ptrdiff_t i = std::countr_zero(set);
                const uint8_t* from = source.row(y) + (first + i) * sourceStep;
                uint8_t* to = target.row(y) + (first + i) * kBlockBytes;
                if (const uint32_t mask = words[i]; mask == UINT32_MAX) {
                    std::memcpy(to, from, kBlockBytes);
                } else {
                    (selectVector<PixelBytes, Vectors>(to, mask, from), ...);
                }
            }
        }
    }
}

bool canSelect(ptrdiff_t pixelBytes, pixSize_t size, const pixCoverage_t& coverage) {
    return coverage.mask.bits && !coverage.runs.rowEnds && size.width >= kBlockPixels && pixelBytes <= 4 &&
           pixHasWideVectors();
}

int32_t select(pixRows_t target, ptrdiff_t pixelBytes, pixSize_t size, const pixCoverage_t& coverage,
               pixConstRows_t source, ptrdiff_t sourceStep) {
    const ptrdiff_t blocks = size.width / kBlockPixels;
    const bool known = pixWithConstant<1, 2, 3, 4>(pixelBytes, [&](auto bytes) {
        selectBlocks<bytes>(target, source, sourceStep, coverage, blocks, size.height,
                            std::make_integer_sequence<ptrdiff_t, bytes>());
    });
    return known ? int32_t(blocks * kBlockPixels) : 0;
}

// Four pixels at a time, which are loaded and stored as sixteen bytes.
[[PIX_WIDE]] void gatherRows(pixRows_t target, pixConstRows_t source, ptrdiff_t sourceBytes, pixSize_t size,
                             bool reversed) {
    Bytes16 order{};
    for (int i = 0; i < 12; ++i) {
        order[i] = uint8_t(i / 3 * sourceBytes + (reversed ? 2 - i % 3 : i % 3));
    }
    for (ptrdiff_t y = 0; y < size.height; ++y) {
        const uint8_t* from = source.row(y);
        uint8_t* to = target.row(y);
        for (ptrdiff_t x = 0; x < size.width; x += 4) {
            pixStore<Bytes16>(to + x * 3, 0, PIX_SHUFFLE(pixLoad<Bytes16>(from + x * sourceBytes), order));
        }
    }
}

}  // namespace

int32_t pixWideFill(pixRows_t target, ptrdiff_t pixelBytes, pixSize_t size, const pixCoverage_t& coverage,
                    const uint8_t* value) {
    if (!canSelect(pixelBytes, size, coverage)) {
        return 0;
    }
    std::array<uint8_t, kBlockPixels * 4> block;
    for (ptrdiff_t i = 0; i < kBlockPixels * pixelBytes; ++i) {
        block[size_t(i)] = i < pixelBytes ? value[i] : block[size_t(i - pixelBytes)];
    }
    return select(target, pixelBytes, size, coverage, {block.data(), 0}, 0);
}

int32_t pixWideCopy(pixRows_t target, ptrdiff_t pixelBytes, pixSize_t size, const pixCoverage_t& coverage,
                    pixConstRows_t source) {
    return canSelect(pixelBytes, size, coverage)
               ? select(target, pixelBytes, size, coverage, source, kBlockPixels * pixelBytes)
               : 0;
}

int32_t pixWideGather24(pixRows_t target, pixConstRows_t source, ptrdiff_t sourceBytes, pixSize_t size, bool reversed) {
    constexpr int32_t kSpilledColumns = 2;
    const int32_t columns = pixHasWideVectors() ? std::max(size.width - kSpilledColumns, 0) / 4 * 4 : 0;
    if (columns > 0) {
        gatherRows(target, source, sourceBytes, {columns, size.height}, reversed);
    }
    return columns;
}
