#pragma once

#include "font/gphFontEngine.h"
#include "font/gphFontRip.h"

class gphOut;

// The rasteriser that takes its glyphs from the font scaling engine, and leaves them in the engine's cache.
class gphFontRipTovl final : public gphFontRip {
public:
    // The output, which must outlive this, may overrule the settings' weight of bold once a document has begun.
    gphFontRipTovl(gphMemMgr& memMgr, const cfgBase& config, const gphOut& out);

    gphEmboldening_t emboldening() const override;
    void activate(gphFontStrike& strike) override;
    const gphFontGlyph* getGlyph(gphFontStrike& strike, uint16_t glyph) override;
    void forgetFace(const gphFontFace& face) noexcept override;
    // Losing any font empties the engine.
    void blockReleased(gphMemBlk&) override { engine_.tovlExit(); }

private:
    struct Glyph final : gphFontGlyph {
        void draw(gphBitmap& mask, const cmnRect_t& clip, gphGlyphSink& sink, cmnPoint_t origin) const override;
        bool writeGeom(cmnPoint_t origin, float unit, xamlPathGen& figures) const override;

        const gphFontStrike* strike = nullptr;
        const tvlGlyph_t* record = nullptr;
    };

    const gphOut& out_;
    float boldPercent_;
    gphFontEngine engine_;
    Glyph glyph_;
};
