#pragma once

#include "font/gphFontRip.h"
#include "platform/palGdi.h"

// The rasteriser that has GDI draw each glyph. It gives no outlines, and its bold is GDI's whatever the settings say.
class gphFontRipGdi final : public gphFontRip {
public:
    gphFontRipGdi(gphMemMgr& memMgr, const cfgBase& config, std::unique_ptr<palGdi> gdi);

    gphEmboldening_t emboldening() const override { return {.fraction = palLogFont_t::kEmboldening}; }
    void activate(gphFontStrike& strike) override;
    const gphFontGlyph* getGlyph(gphFontStrike& strike, uint16_t glyph) override;
    palGdi* gdi() const override { return gdi_.get(); }

private:
    struct Glyph final : gphFontGlyph {
        void draw(gphBitmap& mask, const cmnRect_t& clip, gphGlyphSink& sink, cmnPoint_t origin) const override;

        gphFontStrike* strike = nullptr;
        cmnMatrix_t world;  // of a glyph at the origin
        uint16_t id = 0;
    };

    std::unique_ptr<palGdi> gdi_;
    Glyph glyph_;
};
