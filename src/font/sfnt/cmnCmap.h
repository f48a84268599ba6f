#pragma once

#include <cstdint>
#include <optional>

#include "common/cmnByteView.h"

// An encoding record of the 'cmap' table.
struct cmnCmapRecord_t {
    uint16_t platform, encoding;
    uint32_t offset;

    static uint32_t count(cmnByteView cmap) { return cmap.u16(2); }
    static cmnCmapRecord_t read(cmnByteView cmap, uint32_t index);
    // The first record of the platform with the encoding, or with any.
    static std::optional<cmnCmapRecord_t> find(cmnByteView cmap, uint16_t platform, std::optional<uint16_t> encoding);
};

// One subtable of 'cmap', read in place. Throws cmnRangeError where a lookup would leave the data.
class cmnCmap {
public:
    explicit cmnCmap(cmnByteView subtable);

    uint16_t format() const { return format_; }
    bool isReadable() const;

    // Nothing when no segment or group covers the code. Formats 2, 4 and 6 see its low 16 bits.
    std::optional<uint16_t> lookup(uint32_t code) const;

private:
    uint32_t rangeEnd(uint32_t index) const;
    uint32_t findRange(uint32_t code) const;
    std::optional<uint16_t> lookupTwoByte(uint16_t code) const;
    std::optional<uint16_t> lookupSegment(uint16_t code) const;
    std::optional<uint16_t> lookupTrimmed(uint16_t code) const;
    std::optional<uint16_t> lookupGroup(uint32_t code) const;

    cmnByteView data_;
    uint16_t format_;
    // The segments of format 4 or the groups of formats 8 and 12.
    uint32_t rangeOffset_ = 0;
    uint32_t rangeCount_ = 0;
    bool sorted_ = false;
};
