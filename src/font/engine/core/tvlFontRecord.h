// What the core and the font drivers know of each other.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "common/cmnFlags.h"
#include "font/engine/core/tvlSymbolSet.h"
#include "font/engine/core/tvlTransform.h"
#include "font/engine/tvlGlyph.h"

// A character to find in a font.
struct tvlCharacter_t {
    uint32_t code = 0;
    std::string_view glyphName;
    std::optional<tvlSymbolSet_t> symbolSet;  // When the request's set comes from a table.
    bool secondAttempt = false;               // It has no glyph, and the font's missing glyph will do.
};

// A glyph as a driver delivers it.
struct tvlOutlineInfo_t {
    // In 26.6 pixels from TrueType outlines, in 28.4 from PostScript ones.
    tvlOutline_t outline;
    tvlBox_t bounds;
    tvlPoint_t origin;

    // When not 0, `outline` holds open centre lines in 16.16 pixels, to be drawn with a pen this many pixels wide.
    int penSize = 0;

    // In design units.
    int32_t advance = 0;
    uint16_t unitsPerEm = 0;
    int16_t descender = 0;
    int16_t topSideBearing = 0;
    uint16_t verticalAdvance = 0;

    // As in tvlGlyph_t.
    uint16_t deviceAdvance = 0;
    tvlPoint_t advanceVector;

    // Clears everything but keeps the outline's memory.
    void reset() {
        outline.clear();
        *this = {std::move(outline)};
    }
};

enum class tvlFontStyle : uint16_t {
    Bold = 1,
    SansSerif = 2,
    Italic = 4,
    FixedPitch = 8,
    TenPitch = 16,
    TwelvePitch = 32,
};

// One open font. A driver's constructor opens it and its destructor closes it. Per glyph the core calls mapChar,
// which makes a glyph current, and then asks for that glyph. Failures are thrown as tvlFailure or cmnRangeError, and
// leave the record fit for the next glyph.
class tvlFontRecord_t {
public:
    virtual ~tvlFontRecord_t() = default;

    virtual tvlFontFormat outlineFormat() const = 0;
    virtual cmnFlags<tvlFontStyle> style() const = 0;
    // Whether a request for the same data asks for this font and not another that the data can give.
    virtual bool matches(const tvlFontRequest_t& request) const = 0;

    virtual void selectCharMap(const tvlFontRequest_t&, const tvlCharacter_t&) {}
    // Answers whether the glyph must be turned a quarter to stand upright in vertical text.
    virtual bool mapChar(const tvlFontRequest_t& request, const tvlCharacter_t& character) = 0;

    virtual tvlMetrics_t glyphMetrics() = 0;
    // `info` comes in reset. What depends on the transform alone is worked out again only when that changes.
    virtual void makeGlyph(const tvlFontRequest_t& request, const tvlTransform_t& transform,
                           tvlOutlineInfo_t& info) = 0;
    // The glyph from a bitmap strike of the font, when one serves the request.
    virtual std::optional<tvlGlyph_t> embeddedBitmap(const tvlFontRequest_t&, const tvlTransform_t&,
                                                     uint32_t /*rowAlignment*/) {
        return std::nullopt;
    }
};
