#pragma once

#include <cstdint>

#include "font/engine/core/tvlFontRecord.h"
#include "font/engine/core/tvlGlyphCache.h"
#include "font/engine/raster/tvlScanConverter.h"

// Takes the current glyph of a font from the driver's outline to the form that a request asks for. It keeps nothing
// between glyphs but its working memory.
class tvlGlyphMaker {
public:
    struct Order_t {
        tvlFontRecord_t& font;
        const tvlFontRequest_t& request;
        bool turned;
        uint16_t escapement;
        uint32_t rowAlignment;  // in bytes
    };

    explicit tvlGlyphMaker(tvlPool& glyphPool) : glyphPool_(glyphPool) {}

    tvlGlyphRecord_t make(const Order_t& order);

private:
    void load(const Order_t& order, const tvlTransform_t& transform);
    void turnWrongWay(bool mirrored);
    void embolden(uint16_t amount, const tvlTransform_t& transform, bool isTrueType);
    void flatten();
    std::optional<tvlPoint_t> verticalOrigin(const Order_t& order, const tvlTransform_t& transform);
    tvlScanArea_t scanArea(const tvlTransform_t& transform, uint32_t rowAlignment) const;
    bool makeBitmap(const Order_t& order, const tvlTransform_t& transform, tvlPoint_t shift, tvlGlyphRecord_t& record);
    void makeOutline(tvlOutputType type, tvlPoint_t offset, tvlGlyphRecord_t& record);

    tvlPool& glyphPool_;
    tvlScanConverter scanConverter_;
    tvlOutlineInfo_t info_;
    tvlOutline_t scratch_;
    int shift_ = 0;  // The fraction bits of info_'s coordinates.
};
