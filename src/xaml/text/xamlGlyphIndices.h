// The Indices attribute of Glyphs.
#pragma once

#include <span>
#include <vector>

#include "common/cmnFlags.h"
#include "common/cmnString.h"

class xamlStParse;

enum class xamlGlyphField : uint16_t {
    CodeUnits = 0x8000,  // the entry opens a cluster
    GlyphCount = 0x4000,
    Glyph = 0x2000,
    Advance = 0x0800,
    UOffset = 0x0400,
    VOffset = 0x0200,
};
CMN_FLAGS(xamlGlyphField)

// One entry. Distances are in hundredths of the em.
struct xamlGlyphIndex_t {
    cmnFlags<xamlGlyphField> given;
    uint16_t codeUnits = 1;  // that it consumes: a cluster's first entry takes them all
    uint16_t glyphCount = 1;
    uint16_t glyph = 0;
    float advance = 0;
    float uOffset = 0;  // along the run
    float vOffset = 0;  // upwards
};

using xamlGlyphIndices = std::vector<xamlGlyphIndex_t>;

// Fails through the state.
xamlGlyphIndices xamlParseIndices(const xamlStParse& state, cmnStringView value);
cmnString xamlIndicesText(std::span<const xamlGlyphIndex_t> indices);
