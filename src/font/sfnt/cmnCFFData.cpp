/*
 * Decodes the building blocks of a CFF table in place: INDEX arrays, DICTs and the map from glyphs
 * to Font DICTs. An INDEX reads its header at construction and works out item bounds on request,
 * so a bad offset shows up when its item is fetched. A DICT is walked by repeated calls to next(),
 * which leaves the operands of the returned operator on the stack until the following call.
 */
#include "font/sfnt/cmnCFFData.h"

#include <string>
#include <utility>

#include "common/cmnNumber.h"
#include "common/cmnWorkMeter.h"
#include "font/sfnt/cmnSfnt.h"

namespace {

const char* describe(cmnCFFFault fault) {
    switch (fault) {
        case cmnCFFFault::OffsetSize: return "Invalid INDEX offset size.";
        case cmnCFFFault::NoSuchItem: return "No such INDEX item.";
        case cmnCFFFault::FdSelectFormat: return "Invalid FDSelect format.";
        case cmnCFFFault::Limit: return "Charstring is nested too deeply or runs too long.";
        case cmnCFFFault::MissingEnd: return "Charstring has no end.";
        default: return "Invalid operands.";
    }
}

}  // namespace

cmnCFFError::cmnCFFError(cmnCFFFault fault) : cmnException("cmnCFF", "%s", describe(fault)), fault_(fault) {}

uint32_t cmnCFFReadOffset(cmnByteView data, uint64_t position, uint32_t size) {
    uint32_t value = 0;
    for (const uint8_t byte : data.sub(position, size)) {
        value = value << 8 | byte;
    }
    return value;
}

cmnCFFIndex_t::cmnCFFIndex_t(cmnByteView cff, uint64_t position)
    : cff_(cff), position_(position), count_(cff.u16(position)) {
    // An empty INDEX is just its two count bytes, so there is no offset size to read or check.
    if (count_ != 0) {
        offsetSize_ = cff.u8(position + 2);
        if (offsetSize_ < 1 || offsetSize_ > 4) {
            throw cmnCFFError(cmnCFFFault::OffsetSize);
        }
    }
}

uint64_t cmnCFFIndex_t::itemStart(uint32_t index) const {
    const uint64_t offsets = position_ + 3;
    // Stored offsets count from the byte before the item data, hence the -1. With position 0, two
    // items and one-byte offsets, the three offsets fill bytes 3 to 5, and a stored 1 gives 3 + 3
    // - 1 + 1 = 6.
    return offsets + (count_ + 1) * offsetSize_ - 1 +
           cmnCFFReadOffset(cff_, offsets + index * offsetSize_, offsetSize_);
}

cmnByteView cmnCFFIndex_t::item(uint32_t index) const {
    if (index >= count_) {
        throw cmnCFFError(cmnCFFFault::NoSuchItem);
    }
    const uint64_t start = itemStart(index);
    return cff_.sub(start, itemStart(index + 1) - start);
}

uint64_t cmnCFFIndex_t::end() const { return count_ ? itemStart(count_) : position_ + 2; }

std::optional<cmnCFFKey> cmnCFFDict_t::next() {
    // resume() keeps the operands for one call; the exchange drops the flag again.
    if (!std::exchange(keepOperands_, false)) {
        operands_.clear();
    }
    hasReal_ = false;
    while (position_ < data_.size()) {
        cmnSpend(cmnPrice::FontEntry, 4);
        const uint8_t first = data_.u8(position_++);
        if (first == 28) {
            operands_.push(data_.i16(position_));
            position_ += 2;
        } else if (first == 29 || first == 255) {
            operands_.push(data_.i32(position_) / (first == 255 ? 65536 : 1));
            position_ += 4;
        } else if (first == 30) {
            operands_.push(readReal());
            hasReal_ = true;
        } else if (first >= 32) {
            operands_.push(cmnCFFReadSmallInt(first, data_, position_));
        } else {
            return cmnCFFKey(first == 12 ? 0x0C00 | data_.u8(position_++) : first);
        }
    }
    return std::nullopt;
}

// Each byte holds two nibbles, high one first, and nibble 15 ends the number: 1A 5F reads as
// "1.5".
double cmnCFFDict_t::readReal() {
    static constexpr const char* kNibbles[] = {"0", "1", "2", "3", "4",  "5", "6", "7",
                                               "8", "9", ".", "E", "E-", "",  "-"};
    constexpr size_t kMaxLength = 64;
    std::string text;
    for (;;) {
        cmnSpend(cmnPrice::FontEntry, 16);
        const uint8_t byte = data_.u8(position_++);
        for (const int nibble : {byte >> 4, byte & 15}) {
            if (nibble == 15) {
                return cmnParseDouble(std::string_view(text)).value;
            }
            // Excess digits are dropped but still consumed, so position_ ends up behind the
            // number.
            if (text.size() < kMaxLength) {
                text += kNibbles[nibble];
            }
        }
    }
}

cmnCFFFdSelect::cmnCFFFdSelect(cmnByteView cff, uint64_t position) : data_(cff.from(position)) {
    if (data_.u8(0) == 3) {
        rangeCount_ = data_.u16(1);
        sorted_ = cmnSfntIsSorted(*rangeCount_, [this](uint32_t i) { return rangeStart(i); });
    } else if (data_.u8(0) != 0) {
        throw cmnCFFError(cmnCFFFault::FdSelectFormat);
    }
}

uint32_t cmnCFFFdSelect::fontDictOf(uint32_t glyph) const {
    if (!rangeCount_) {
        return data_.u8(1 + glyph);
    }
    // Searching for glyph + 1 finds the first range that starts after the glyph; the range before
    // it covers the glyph. With starts 0 and 10, glyph 10 gives 2, and byte 8 holds the second
    // range's Font DICT.
    const uint32_t after =
        cmnSfntLowerBound(*rangeCount_, sorted_, glyph + 1, [this](uint32_t i) { return rangeStart(i); });
    return after ? data_.u8(3 * after + 2) : 0;
}
