#pragma once

#include <cstdint>
#include <optional>

#include "font/engine/truetype/tvlTtFace.h"

// The one-bit strikes of a face's 'EBLC' and 'EBDT' tables.
class tvlTtBitmaps {
public:
    explicit tvlTtBitmaps(const tvlTtFace& face);

    // Nothing when no strike has the glyph at this size and style, or its image cannot be read: the outline serves
    // then. `rowAlignment` is in bytes.
    std::optional<tvlGlyph_t> glyph(uint16_t index, const tvlFontRequest_t& request, const tvlTransform_t& transform,
                                    uint32_t rowAlignment) const;

private:
    std::optional<cmnByteView> findStrike(const tvlFontRequest_t& request, const tvlTransform_t& transform) const;

    const tvlTtFace& face_;
    cmnByteView locations_, images_;
};
