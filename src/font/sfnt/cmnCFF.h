#pragma once

#include <cstdint>
#include <optional>
#include <unordered_map>

#include "font/sfnt/cmnType2.h"

// The 'CFF ' table as far as metrics need it: which glyphs have charstrings, and how high they reach. It reads the
// caller's bytes in place and throws cmnException for bad data. One thread at a time.
class cmnCFF {
public:
    explicit cmnCFF(cmnByteView table);

    const cmnCFFIndex_t& charStrings() const { return charStrings_; }

    // The highest point, control points included, in font units; at least 0.
    int32_t glyphYMax(uint16_t glyph);

private:
    // Nothing when the DICT has no Private entry.
    std::optional<cmnCFFIndex_t> localSubrsOf(cmnByteView fontDict) const;

    cmnByteView table_;
    cmnCFFIndex_t charStrings_;
    cmnType2Font_t font_;
    cmnByteView cidTopDict_;  // Empty unless the font is CID-keyed.
    std::optional<cmnCFFFdSelect> fdSelect_;
    std::unordered_map<uint16_t, int32_t> yMax_;
};
