/*
 * Has GDI draw glyphs straight into a 1-bit mask. activate keeps the strike's matrix, getGlyph
 * puts the strike and glyph id into the one shared Glyph, and its draw adds the position. A glyph
 * is therefore drawn with the matrix of the strike activated last.
 */
#include "font/gphFontRipGdi.h"

#include "font/gphFontStrike.h"
#include "render/gphBitmap.h"

namespace {

palRect_t toPlatform(const cmnRect_t& rect) { return {rect.left, rect.top, rect.right, rect.bottom}; }

}  // namespace

gphFontRipGdi::gphFontRipGdi(gphMemMgr& memMgr, const cfgBase& config, std::unique_ptr<palGdi> gdi)
    : gphFontRip(memMgr, config), gdi_(std::move(gdi)) {}

void gphFontRipGdi::activate(gphFontStrike& strike) { glyph_.world = strike.gdiMatrix(); }

const gphFontGlyph* gphFontRipGdi::getGlyph(gphFontStrike& strike, uint16_t glyph) {
    glyph_.strike = &strike;
    glyph_.id = glyph;
    return strike.face().reader().hasGlyphData(glyph) ? &glyph_ : nullptr;
}

void gphFontRipGdi::Glyph::draw(gphBitmap& mask, const cmnRect_t& clip, gphGlyphSink&, cmnPoint_t origin) const {
    const gphFontRip& rip = strike->rip();
    const cmnPoint_t at = strike->placement().transformPoint(origin);
    const pixSurface_t pixels = mask.beginDrawing();
    // Only the four linear terms of world are passed on; the translation comes from the origin,
    // which the placement has already taken to pixels.
    if (!rip.gdi()->glyphOut({pixels.bits, pixels.stride, toPlatform(mask.bounds())}, toPlatform(clip),
                             {world.m11, world.m12, world.m21, world.m22, at.x, at.y}, strike->gdiFont(), id)) {
        rip.recordGdiFailure("gphFontGlyphGdi::draw", "ExtTextOutW");
    }
}
