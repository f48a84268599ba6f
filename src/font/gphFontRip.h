#pragma once

#include "common/cmnGeometry.h"
#include "render/gphMemMgr.h"

class cfgBase;
class gphBitmap;
class gphFontFace;
class gphFontStrike;
class gphGlyphSink;
class palGdi;
class xamlPathGen;

// One glyph of a strike. It belongs to its rasteriser, and is valid until the next call on that.
class gphFontGlyph {
public:
    // Sets the glyph's pixels within `clip` in a 1-bit mask. `origin` is in the coordinates that the strike's placement
    // maps to pixels.
    virtual void draw(gphBitmap& mask, const cmnRect_t& clip, gphGlyphSink& sink, cmnPoint_t origin) const = 0;
    // Appends the outline at `origin`, with `unit` for a pixel. False for a glyph that has only pixels.
    virtual bool writeGeom(cmnPoint_t /*origin*/, float /*unit*/, xamlPathGen& /*figures*/) const { return false; }

protected:
    ~gphFontGlyph() = default;
};

// Simulated bold, in ems: how much wider a glyph gets, and how far it must move to stay centred.
struct gphEmboldening_t {
    float fraction = 0;
    float low = 0;
    float high = 0;
};

// Turns glyph ids into pixels or outlines, and owns the memory blocks of the font parts. A job has one, used on the
// job's thread.
class gphFontRip : public gphMemUser {
public:
    virtual gphEmboldening_t emboldening() const = 0;
    const cmnMatrix_t& italicShear() const { return italicShear_; }

    // Comes before a strike's glyphs are asked for, and again once any memory block has been loaded. Throws on failure.
    virtual void activate(gphFontStrike& strike) = 0;
    // Null when there is nothing to draw; a glyph that cannot be made has been recorded.
    virtual const gphFontGlyph* getGlyph(gphFontStrike& strike, uint16_t glyph) = 0;
    // The face is being destroyed.
    virtual void forgetFace(const gphFontFace&) noexcept {}

    // The service that draws the glyphs, for a rasteriser that has one. It needs the fonts under names of their own.
    virtual palGdi* gdi() const { return nullptr; }
    bool wantsPlainFont() const { return !gdi(); }
    // Records "<call> failed" with that service's error.
    void recordGdiFailure(const char* function, const char* call) const noexcept;

protected:
    gphFontRip(gphMemMgr& memMgr, const cfgBase& config);

private:
    cmnMatrix_t italicShear_;
};
