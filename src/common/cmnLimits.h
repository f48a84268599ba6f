// What a job may ask for, in the order of docs/limits.md. Each limit grows with the job's bytes, since a real job that
// asks for much is large, and with the pixels of the sheet where those alone make a page take more.
#pragma once

#include <algorithm>
#include <cstdint>

struct cmnJobSize_t {
    uint64_t bytes = 0;   // that really are there, whatever the job says of itself
    uint64_t pixels = 0;  // of the sheet
};

struct cmnLimit_t {
    uint64_t base, perByte = 0, perPixel = 0;

    constexpr uint64_t of(const cmnJobSize_t& size) const {
        constexpr uint64_t kMost = uint64_t(1) << 40;
        return base + perByte * std::min(size.bytes, kMost) + perPixel * std::min(size.pixels, kMost);
    }
};

namespace cmnLimits {

inline constexpr uint64_t kMegabyte = 1 << 20, kSecond = 1'000'000'000'000;

// Picoseconds of work for one side; see cmnWorkMeter.h. A Letter sheet at 600 dpi gets half a minute.
inline constexpr cmnLimit_t kWork{3 * kSecond, 8'000'000, 800'000};

// What the members of an archive may inflate to, in step with their deflated size. The base is for all of them
// together. To pass this ratio, markup must repeat itself exactly, every kilobyte.
inline constexpr cmnLimit_t kInflated{16 * kMegabyte, 200};
// The same in the temporary folder. Nearly blank images pass it, and are inflated anew when they are needed.
inline constexpr cmnLimit_t kParked{128 * kMegabyte, 32};
// A page's content, with its resources and flipped tiles expanded.
inline constexpr cmnLimit_t kContent{384 * kMegabyte, 256};
// Points that the curves, strokes and dashes of one side are made into, of some 16 bytes each.
inline constexpr cmnLimit_t kPoints{16'000'000, 64, 1};
// What images hold outside the raster pool, all together.
inline constexpr cmnLimit_t kImages{256 * kMegabyte, 256};
// What stays until the job ends.
inline constexpr cmnLimit_t kKept{128 * kMegabyte, 128};
// The content of the pages and layers that layout puts on one side.
inline constexpr cmnLimit_t kSideContent{128 * kMegabyte, 128};
// One colour profile. Reading its tables takes many times their size.
inline constexpr cmnLimit_t kProfile{8 * kMegabyte, 8};

}  // namespace cmnLimits
