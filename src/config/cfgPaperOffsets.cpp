/*
 * Finds a sheet's border in a binary table by walking its fixed-size rows. The two public lookups
 * differ just in the test they hand to firstBorder, which reads the rows in place through a Row
 * view on data_ and converts the border of the matching one.
 */
#include "config/cfgPaperOffsets.h"

#include "common/cmnByteView.h"

namespace {

// A row is 27 signed 16-bit words.
enum Word {
    kInUse = 0,
    kPaperBitmap = 1,
    kMinWidth = 17,
    kMaxWidth,
    kMinHeight,
    kMaxHeight,
    kOrientations,
    kResolution,
    kLeft,
    kTop,
    kRight,
    kBottom,
    kWordCount,
};

struct Row {
    cmnByteView bytes;

    int16_t operator[](Word word) const { return int16_t(bytes.u16le(2 * word)); }
    // The highest bit of a byte is the lowest code: code 9 is mask 0x40 in the second bitmap byte.
    // The bitmap fills words 1 to 16, so codes must stay below 256.
    bool hasPaper(uint32_t code) const { return bytes.u8(2 * kPaperBitmap + code / 8) & (0x80 >> code % 8); }
    bool spans(float length, Word least, Word most) const {
        return length >= (*this)[least] && length <= (*this)[most];
    }

    std::optional<cfgBorder_t> border() const {
        if ((*this)[kResolution] <= 0) {
            return std::nullopt;
        }
        // Device dots to 1/96 inch: 100 at a resolution of 600 gives 16.
        const auto length = [&](Word word) { return float((*this)[word] * 96.0 / (*this)[kResolution]); };
        return cfgBorder_t{length(kLeft), length(kTop), length(kRight), length(kBottom)};
    }
};

template <class Predicate>
std::optional<cfgBorder_t> firstBorder(cmnByteView data, Predicate fits) {
    constexpr size_t kRowBytes = 2 * kWordCount;
    // An incomplete row at the end is ignored.
    for (size_t offset = 0; data.has(offset, kRowBytes); offset += kRowBytes) {
        const Row row{data.sub(offset, kRowBytes)};
        if (row[kInUse] == 0) {
            break;
        }
        if (fits(row)) {
            return row.border();
        }
    }
    return std::nullopt;
}

}  // namespace

std::optional<cfgBorder_t> cfgPaperOffsets::forPaperCode(uint32_t code, std::optional<Orientations> orientation) const {
    return firstBorder(data_, [&](const Row& row) {
        return row.hasPaper(code) && (!orientation || (row[kOrientations] & *orientation));
    });
}

std::optional<cfgBorder_t> cfgPaperOffsets::forCustomSize(float width, float height) const {
    return firstBorder(data_, [&](const Row& row) {
        return row.spans(width, kMinWidth, kMaxWidth) && row.spans(height, kMinHeight, kMaxHeight);
    });
}
