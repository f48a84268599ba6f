#pragma once

#include "common/cmnGeometry.h"
#include "font/gphFontEngine.h"
#include "font/gphFontFace.h"
#include "platform/palGdi.h"

class gphFontRip;

enum class gphFontStrikeStyle : uint8_t { None, Bold, BoldItalic, Italic };

// How a run uses its face.
struct gphFontSetting_t {
    float emSize = 0;
    gphFontStrikeStyle style = gphFontStrikeStyle::None;
    bool sideways = false;
    bool rightToLeft = false;

    bool isBold() const { return style == gphFontStrikeStyle::Bold || style == gphFontStrikeStyle::BoldItalic; }
    bool isItalic() const { return style == gphFontStrikeStyle::Italic || style == gphFontStrikeStyle::BoldItalic; }
};

enum class gphGlyphForm { Pixels, Outline };

struct gphGlyphMetrics_t {
    float advance;      // negative from right to left
    cmnPoint_t origin;  // from the pen to the glyph's own origin
};

// A face at one size, transform and style, for as long as a run is laid out or drawn. Making one allocates nothing.
// It must not outlive the reference to its face.
class gphFontStrike {
public:
    // `placement` maps the units of the em size to pixels.
    gphFontStrike(const gphFontFace& face, const gphFontSetting_t& setting, const cmnMatrix_t& placement = {},
                  gphGlyphForm form = gphGlyphForm::Pixels);
    ~gphFontStrike();
    gphFontStrike(const gphFontStrike&) = delete;
    gphFontStrike& operator=(const gphFontStrike&) = delete;

    const gphFontFace& face() const { return face_; }
    gphFontRip& rip() const { return rip_; }
    const cmnMatrix_t& placement() const { return placement_; }
    float emPixels() const { return gphEmPixels(setting_.emSize, styleMatrix_ * placement_); }

    // In the units of the em size, with what the style adds.
    gphGlyphMetrics_t getGlyphMetrics(uint16_t glyph) const;
    // Around the glyph's ink, from its origin, before the placement.
    cmnRectF_t getGlyphBox(uint16_t glyph) const;

    tvlFontRequest_t buildRequest() const;
    // For a rasteriser that draws through GDI. The font is made on first use, and of one height: GDI takes whole
    // numbers, so the matrix, from its units to pixels, holds the em size.
    palFont gdiFont();
    cmnMatrix_t gdiMatrix() const;

private:
    const gphFontFace& face_;
    gphFontRip& rip_;
    gphFontSetting_t setting_;
    gphGlyphForm form_;
    cmnMatrix_t styleMatrix_;  // the quarter turn of sideways glyphs followed by the shear of italic ones
    cmnMatrix_t placement_;
    float boxMargin_;
    palFont gdiFont_ = palFont::None;
};
