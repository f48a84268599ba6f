#include "font/gphFontRipGdi.h"

#include "render/gphBitmap.h"

namespace {

palRect_t toPlatform(const cmnRect_t& rect) { return {rect.left, rect.top, rect.right, rect.bottom}; }

}  // namespace

gphFontRipGdi::gphFontRipGdi(gphMemMgr& memMgr, const cfgBase& config, std::unique_ptr<palGdi> gdi)
    : gphFontRip(memMgr, config), gdi_(std::move(gdi)) {}

// GDI applies the world transform to glyph and position alike, so the position is taken back through the part that is
// meant for the glyph alone.
void gphFontRipGdi::activate(gphFontStrike& strike) {
    cmnMatrix_t glyphMatrix = strike.styleMatrix();
    glyphMatrix.scale(1 / gphFontStrike::kGdiScale, 1 / gphFontStrike::kGdiScale);
    const cmnMatrix_t world = glyphMatrix * strike.placement();
    glyph_.toWorld = glyphMatrix.invert();
    glyph_.world = {world.m11, world.m12, world.m21, world.m22, world.dx, world.dy};
}

const gphFontGlyph* gphFontRipGdi::getGlyph(gphFontStrike& strike, uint16_t glyph) {
    glyph_.strike = &strike;
    glyph_.id = glyph;
    return &glyph_;
}

bool gphFontRipGdi::Glyph::draw(gphBitmap& mask, const cmnRect_t& clip, gphGlyphSink&, cmnPoint_t origin) const {
    constexpr float kNudge = 0.0005f;
    const cmnPoint_t position = toWorld.transformPoint(origin);
    const pixSurface_t pixels = mask.beginDrawing();
    return strike->rip().gdi()->glyphOut({pixels.bits, pixels.stride, toPlatform(mask.bounds())}, toPlatform(clip),
                                         world, strike->gdiFont(), cmnSaturate<int32_t>(position.x + kNudge),
                                         cmnSaturate<int32_t>(position.y + kNudge), id);
}
