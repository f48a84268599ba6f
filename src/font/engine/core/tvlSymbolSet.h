#pragma once

#include <cstdint>
#include <optional>

#include "common/cmnByteView.h"
#include "font/engine/tvlFontRequest.h"

// Whether the set stands for one of the font's own character maps.
constexpr bool tvlIsCmapSymbolSet(uint16_t id) { return id >> 8 == 0xFF; }
// Whether codes reach glyphs without a character map.
constexpr bool tvlIsDirectSymbolSet(uint16_t id) {
    return id == kTvlSymbolSetGlyphIds || id == kTvlSymbolSetFontEncoding || id == kTvlSymbolSetUnmapped;
}

// One entry of a symbol-set table: a range of codes and the Unicode character of each.
class tvlSymbolSet_t {
public:
    static std::optional<tvlSymbolSet_t> find(cmnByteView table, uint16_t id);

    bool covers(uint32_t code) const { return code - entry_.u16(8) < entry_.u16(10); }
    // 0 outside the range.
    uint16_t characterOf(uint32_t code) const {
        return covers(code) ? table_.u16(uint64_t(entry_.u32(20)) + 2 * (code - entry_.u16(8))) : 0;
    }

    // Only the TrueType table has these.
    uint16_t cmapPlatform() const { return entry_.u16(24); }
    uint16_t cmapEncoding() const { return entry_.u16(26); }

private:
    tvlSymbolSet_t(cmnByteView table, cmnByteView entry) : table_(table), entry_(entry) {}

    cmnByteView table_;
    cmnByteView entry_;
};
