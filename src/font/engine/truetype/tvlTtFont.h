#pragma once

#include <optional>

#include "font/engine/core/tvlFontRecord.h"
#include "font/engine/truetype/hint/tvlTtHinter.h"
#include "font/engine/truetype/tvlTtBitmaps.h"
#include "font/engine/truetype/tvlTtCharMap.h"
#include "font/engine/truetype/tvlTtLoader.h"

// The TrueType driver: one face of an sfnt file. For a face with CFF outlines it only maps characters and gives
// metrics.
class tvlTtFont final : public tvlFontRecord_t {
public:
    tvlTtFont(const tvlFontRequest_t& request, tvlPool& pool);

    const std::optional<cmnByteView>& cffTable() const { return cff_; }

    // Of the current glyph.
    uint16_t glyphIndex() const { return glyph_; }
    uint16_t advance() const { return face_.advance(glyph_); }
    void addVerticalMetrics(tvlOutlineInfo_t& info) const;

    tvlFontFormat outlineFormat() const override { return tvlFontFormat::TrueType; }
    cmnFlags<tvlFontStyle> style() const override { return face_.style(); }
    bool matches(const tvlFontRequest_t& request) const override { return request.faceIndex == faceIndex_; }
    void selectCharMap(const tvlFontRequest_t& request, const tvlCharacter_t& character) override;
    bool mapChar(const tvlFontRequest_t& request, const tvlCharacter_t& character) override;
    tvlMetrics_t glyphMetrics() override;
    void makeGlyph(const tvlFontRequest_t& request, const tvlTransform_t& transform, tvlOutlineInfo_t& info) override;
    std::optional<tvlGlyph_t> embeddedBitmap(const tvlFontRequest_t& request, const tvlTransform_t& transform,
                                             uint32_t rowAlignment) override;

private:
    struct Size_t {
        tvlTtMatrix_t pixelsPerEm;
        uint32_t pixelDiameter;

        bool operator==(const Size_t&) const = default;
    };

    void setGlyph(uint16_t glyph);
    void setTransform(const tvlFontRequest_t& request, const tvlTransform_t& transform);
    tvlTtLoader loadGlyph(const tvlFontRequest_t& request, const tvlTtPen_t& pen);
    void setAdvances(std::span<const tvlTtPoint_t> phantoms, const tvlTransform_t& transform,
                     tvlOutlineInfo_t& info) const;

    uint16_t faceIndex_;
    tvlTtFace face_;
    std::optional<cmnByteView> cff_;
    tvlTtCharMap charMap_;
    std::optional<tvlTtVerticalForms> verticalForms_;
    tvlTtBitmaps bitmaps_;
    tvlTtHinter hinter_;

    std::optional<Size_t> size_;
    tvlTtScale_t scale_;

    uint16_t glyph_ = 0;
    tvlTtMetric_t verticalMetric_;  // Only for a vertical form.
};
