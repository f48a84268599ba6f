// Private to the kernels: coverage as runs of pixels, and filling such runs.
#pragma once

#include "common/cmnGeometry.h"
#include "kernels/pixBits.h"

// Calls fn(x, count) for each maximal run of set bits among the `width` bits from `firstBit` of a mask row.
template <class Fn>
void pixForEachRunInRow(const uint8_t* row, ptrdiff_t firstBit, ptrdiff_t width, Fn&& fn) {
    const uint8_t* bytes = row + (firstBit >> 3);
    const int phase = static_cast<int>(firstBit & 7);
    uint64_t keep = ~uint64_t{0} >> phase;
    uint64_t inside = 0;  // all ones while a run is open
    ptrdiff_t start = 0;
    for (ptrdiff_t x = -phase; x < width; x += 64, bytes += 8, keep = ~uint64_t{0}) {
        uint64_t word;
        if (width - x >= 64) {
            word = __builtin_bswap64(pixLoad<uint64_t>(bytes)) & keep;
        } else {
            const int rest = static_cast<int>(width - x);
            word = pixLoadTop(bytes, (rest + 7) >> 3) & pixTopBits(rest) & keep;
        }
        // An edge is a bit that differs from the one on its left.
        for (uint64_t edges = word ^ (word >> 1 | inside << 63); edges != 0; inside = ~inside) {
            const int at = 63 - std::countl_zero(edges);
            edges ^= uint64_t{1} << at;
            if (inside) {
                fn(start, x + 63 - at - start);
            } else {
                start = x + 63 - at;
            }
        }
    }
    if (inside) {
        fn(start, width - start);
    }
}

// Calls fn(x, y, count) for each covered run of an area, in the area's own coordinates.
template <class Fn>
void pixForEachRun(const pixCoverage_t& coverage, pixSize_t size, Fn&& fn) {
    if (size.width <= 0) {
        return;
    }
    const pixCoverage_t local = coverage;  // a copy cannot alias the pixels that fn writes
    const auto throughMask = [&](ptrdiff_t start, ptrdiff_t y, ptrdiff_t width) {
        if (local.mask.bits) {
            pixForEachRunInRow(local.mask.row(local.point.y + y), local.point.x + start, width,
                               [&](ptrdiff_t x, ptrdiff_t count) { fn(start + x, y, count); });
        } else {
            fn(start, y, width);
        }
    };
    const pixRunCoverage_t& runs = local.runs;
    for (ptrdiff_t y = 0; y < size.height; ++y) {
        if (!runs.rowEnds) {
            throughMask(0, y, size.width);
            continue;
        }
        const ptrdiff_t row = runs.point.y + y;
        for (size_t i = row == 0 ? 0 : runs.rowEnds[row - 1], end = runs.rowEnds[row]; i + 1 < end; i += 2) {
            const ptrdiff_t from = std::max(runs.transitions[i] - runs.point.x, 0);
            const ptrdiff_t to = std::min(runs.transitions[i + 1] - runs.point.x, size.width);
            if (from < to) {
                throughMask(from, y, to - from);
            }
        }
    }
}

// 0 by 0 for an empty rectangle, whose edges may be too far apart to subtract.
inline pixSize_t pixSizeOf(const cmnRect_t& rect) {
    if (rect.left >= rect.right || rect.top >= rect.bottom) {
        return {};
    }
    return {rect.right - rect.left, rect.bottom - rect.top};
}

// Writes runs of one pixel value with a few wide stores each.
class pixRunFiller {
public:
    static constexpr ptrdiff_t kPatternBytes = 48;

    static bool supports(ptrdiff_t pixelBytes) { return kPatternBytes % pixelBytes == 0; }

    pixRunFiller(const uint8_t* pixel, ptrdiff_t pixelBytes) {
        for (ptrdiff_t i = 0; i < kPatternBytes; ++i) {
            pattern_[i] = i < pixelBytes ? pixel[i] : pattern_[i - pixelBytes];
        }
        uniform_ = std::equal(pattern_, pattern_ + pixelBytes - 1, pattern_ + 1);
    }

    // `bytes` is a whole number of pixels, at least one.
    void fill(uint8_t* run, ptrdiff_t bytes) const {
        if (bytes >= 16) {
            fillLong(run, bytes);
        } else if (bytes >= 8) {
            fillEnds<8>(run, bytes);
        } else if (bytes >= 4) {
            fillEnds<4>(run, bytes);
        } else if (bytes >= 2) {
            fillEnds<2>(run, bytes);
        } else {
            run[0] = pattern_[0];
        }
    }

private:
    // Run and pattern both end on a pixel boundary, so the pattern's last bytes are the run's last bytes.
    template <ptrdiff_t N>
    void fillEnds(uint8_t* run, ptrdiff_t bytes) const {
        std::memcpy(run, pattern_, N);
        std::memcpy(run + bytes - N, pattern_ + kPatternBytes - N, N);
    }

    void fillLong(uint8_t* run, ptrdiff_t bytes) const {
        if (bytes <= 32) {
            fillEnds<16>(run, bytes);
        } else if (bytes <= 64) {
            fillEnds<32>(run, bytes);
        } else if (uniform_) {
            std::memset(run, pattern_[0], static_cast<size_t>(bytes));
        } else {
            uint8_t pattern[kPatternBytes];  // stays in registers, which a member could not beside byte stores
            std::memcpy(pattern, pattern_, kPatternBytes);
            for (ptrdiff_t i = 0; i + kPatternBytes < bytes; i += kPatternBytes) {
                std::memcpy(run + i, pattern, kPatternBytes);
            }
            std::memcpy(run + bytes - kPatternBytes, pattern, kPatternBytes);
        }
    }

    uint8_t pattern_[kPatternBytes];
    bool uniform_;
};
