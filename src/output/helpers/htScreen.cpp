#include "output/helpers/htScreen.h"

#include "common/cmnMath.h"

namespace {

constexpr size_t kShortestRun = 128;

}  // namespace

void htLevelTableFill(htLevelTable& table, unsigned levels) {
    const double step = 255.0 / (levels - 1);
    for (int value = 0; value < 256; ++value) {
        for (int threshold = 0; threshold < 256; ++threshold) {
            table[value][threshold] = uint8_t((value + (255 - threshold) * step / 256) / step);
        }
    }
}

std::optional<htScreenData_t> htScreenData_t::Find(cmnByteView set, uint32_t channel, uint32_t bits) {
    constexpr size_t kHeaderSize = 8, kEntrySize = 12;
    const cmnByteView entries = set.sub(kHeaderSize, set.u16le(4) * kEntrySize);
    for (size_t entry = 0; entry < entries.size(); entry += kEntrySize) {
        if (entries.u16le(entry) == channel && entries.u16le(entry + 2) == bits) {
            const cmnByteView screen = set.from(entries.u32le(entry + 4));
            const uint32_t width = screen.u16le(0), height = screen.u16le(2), perPixel = screen.u16le(4);
            return htScreenData_t{width, height, perPixel,
                                  screen.sub(kHeaderSize, uint64_t(width) * height * perPixel)};
        }
    }
    return bits >= 2 && bits <= 4 ? Find(set, channel, 1) : std::nullopt;
}

htScreen_t::htScreen_t(const htScreenData_t& data, const htLevelTable* levelTable)
    : width_(data.width),
      height_(data.height),
      thresholdsPerPixel_(data.thresholdsPerPixel),
      run_((kShortestRun + width_ - 1) / width_ * width_),
      thresholds_((run_ + width_) * thresholdsPerPixel_ * height_),
      levelTable_(levelTable) {
    // A level ends at the first threshold, from the top, that the sample reaches. With no threshold above the one
    // before it, that is simply the number of thresholds reached.
    const size_t length = run_ + width_;
    for (size_t row = 0; row < height_; ++row) {
        for (size_t column = 0; column < length; ++column) {
            const size_t pixel = (row * width_ + column % width_) * thresholdsPerPixel_;
            uint8_t lowest = 255;
            for (size_t rank = 0; rank < thresholdsPerPixel_; ++rank) {
                lowest = std::min(lowest, data.thresholds.u8(pixel + rank));
                thresholds_[(row * thresholdsPerPixel_ + rank) * length + column] = lowest;
            }
        }
    }
}

uint32_t htScreen_t::wrapWidth() const {
    const uint32_t padded = (width_ - 7 % width_ + 45) / 32 * 32;
    return (padded - 7) / width_ * width_;
}

void htScreen_t::screenRow(const uint8_t* samples, size_t count, int64_t x, int64_t y, uint8_t* levels) const {
    const size_t length = run_ + width_;
    const uint8_t* const row = thresholds_.data() +
                               size_t(cmnFloorMod<int64_t>(y, height_)) * thresholdsPerPixel_ * length +
                               cmnFloorMod<int64_t>(x, width_);
    for (size_t start = 0; start < count; start += run_) {
        const size_t size = std::min(run_, count - start);
        const uint8_t* const in = samples + start;
        uint8_t* __restrict const out = levels + start;
        if (levelTable_) {
            for (size_t i = 0; i < size; ++i) {
                out[i] = (*levelTable_)[in[i]][row[i]];
            }
            continue;
        }
        std::fill_n(out, size, 0);
        for (size_t rank = 0; rank < thresholdsPerPixel_; ++rank) {
            const uint8_t* const thresholds = row + rank * length;
            for (size_t i = 0; i < size; ++i) {
                out[i] += in[i] >= thresholds[i];
            }
        }
    }
}
