/*
 * Maps character codes to glyphs through one 'cmap' subtable, and finds the encoding record that
 * leads to it. The constructor locates the ranges of formats 4, 8 and 12 and tests whether their
 * end codes are sorted, which findRange passes on to the search. lookup() then branches by format.
 * An empty result means that nothing covers the code, whereas 0 is an answer, and callers can
 * treat the two differently.
 */
#include "font/sfnt/cmnCmap.h"

#include "common/cmnWorkMeter.h"
#include "font/sfnt/cmnSfnt.h"

namespace {

constexpr uint64_t kGroupSize = 12;

// Glyph 0 means missing and must stay 0. The sum wraps at 16 bits, so a delta of 0xFFFE turns
// glyph 5 into 3.
uint16_t applyDelta(uint16_t glyph, uint16_t delta) { return glyph ? uint16_t(glyph + delta) : 0; }

}  // namespace

cmnCmapRecord_t cmnCmapRecord_t::read(cmnByteView cmap, uint32_t index) {
    cmnSpend(cmnPrice::FontEntry, 2);
    const cmnByteView record = cmap.sub(4 + 8 * index, 8);
    return {record.u16(0), record.u16(2), record.u32(4)};
}

std::optional<cmnCmapRecord_t> cmnCmapRecord_t::find(cmnByteView cmap, uint16_t platform,
                                                     std::optional<uint16_t> encoding) {
    for (uint32_t i = 0, end = count(cmap); i < end; ++i) {
        const cmnCmapRecord_t record = read(cmap, i);
        if (record.platform == platform && record.encoding == encoding.value_or(record.encoding)) {
            return record;
        }
    }
    return std::nullopt;
}

cmnCmap::cmnCmap(cmnByteView subtable) : data_(subtable), format_(subtable.u16(0)) {
    if (format_ == 4) {
        rangeOffset_ = 14;
        rangeCount_ = data_.u16(6) / 2;
    } else if (format_ == 8 || format_ == 12) {
        // Format 8 has an 8192-byte table ahead of its groups. In both formats the group count is
        // the four bytes before the first group.
        rangeOffset_ = format_ == 8 ? 16 + 8192 : 16;
        rangeCount_ = data_.u32(rangeOffset_ - 4);
    }
    // The size test comes first, so that the sort test does not run past data that is cut short.
    sorted_ = data_.has(rangeOffset_, rangeCount_ * (format_ == 4 ? uint64_t(2) : kGroupSize)) &&
              cmnSfntIsSorted(rangeCount_, [this](uint32_t i) { return rangeEnd(i); });
}

bool cmnCmap::isReadable() const { return format_ == 12 || (format_ <= 8 && format_ % 2 == 0); }

std::optional<uint16_t> cmnCmap::lookup(uint32_t code) const {
    switch (format_) {
        case 0: return code < 256 ? data_.u8(6 + code) : 0;
        case 2: return lookupTwoByte(uint16_t(code));
        case 4: return lookupSegment(uint16_t(code));
        case 6: return lookupTrimmed(uint16_t(code));
        case 8:
        case 12: return lookupGroup(code);
        default: return 0;
    }
}

uint32_t cmnCmap::rangeEnd(uint32_t index) const {
    return format_ == 4 ? data_.u16(rangeOffset_ + 2 * index) : data_.u32(rangeOffset_ + kGroupSize * index + 4);
}

uint32_t cmnCmap::findRange(uint32_t code) const {
    return cmnSfntLowerBound(rangeCount_, sorted_, code, [this](uint32_t i) { return rangeEnd(i); });
}

std::optional<uint16_t> cmnCmap::lookupTwoByte(uint16_t code) const {
    const uint32_t high = code >> 8;
    const uint32_t key = data_.u16(6 + 2 * high);
    // Key 0 selects the subheader for single-byte codes, so a high byte with that key starts no
    // two-byte code.
    if (high != 0 && key == 0) {
        return std::nullopt;
    }
    const uint32_t header = 6 + 512 + key;
    // A low byte below the first code wraps to a large index and fails the count test.
    const uint16_t index = uint16_t((code & 0xFF) - data_.u16(header));
    if (index >= data_.u16(header + 2)) {
        return std::nullopt;
    }
    return applyDelta(data_.u16(header + 6 + data_.u16(header + 6) + 2 * index), data_.u16(header + 4));
}

std::optional<uint16_t> cmnCmap::lookupSegment(uint16_t code) const {
    const uint32_t segment = findRange(code);
    if (segment == rangeCount_) {
        return std::nullopt;
    }
    const uint32_t stride = 2 * rangeCount_;
    // The end codes are followed by two padding bytes, then by starts, deltas and offsets, one
    // stride apart. With three segments, segment 1 has its start at 24, its delta at 30 and its
    // offset at 36.
    const uint32_t startField = 16 + stride + 2 * segment;
    const uint16_t start = data_.u16(startField);
    // findRange() compares end codes alone, so a code in the gap before the segment gets this far.
    if (code < start) {
        return std::nullopt;
    }
    const uint16_t delta = data_.u16(startField + stride);
    const uint32_t offsetField = startField + 2 * stride;
    const uint16_t offset = data_.u16(offsetField);
    return offset ? applyDelta(data_.u16(offsetField + offset + 2 * (code - start)), delta) : uint16_t(code + delta);
}

std::optional<uint16_t> cmnCmap::lookupTrimmed(uint16_t code) const {
    const uint16_t index = uint16_t(code - data_.u16(6));
    return index < data_.u16(8) ? std::optional(data_.u16(10 + 2 * index)) : std::nullopt;
}

std::optional<uint16_t> cmnCmap::lookupGroup(uint32_t code) const {
    const uint32_t index = findRange(code);
    if (index == rangeCount_) {
        return std::nullopt;
    }
    const cmnByteView group = data_.sub(rangeOffset_ + kGroupSize * index, kGroupSize);
    return code >= group.u32(0) ? std::optional(uint16_t(group.u32(8) + code - group.u32(0))) : std::nullopt;
}
