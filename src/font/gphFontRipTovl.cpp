/*
 * Gets glyphs from the font engine and passes them on as mask pixels or path figures. activate
 * selects the strike's request in the engine; getGlyph then makes a glyph under that selection and
 * points the one shared Glyph at its record, which draw and writeGeom read.
 */
#include "font/gphFontRipTovl.h"

#include "common/cmnErrorLog.h"
#include "config/cfgBase.h"
#include "font/gphFont.h"
#include "font/gphFontStrike.h"
#include "font/gphGlyphSink.h"
#include "render/gphBitmap.h"
#include "render/gphOut.h"

gphFontRipTovl::gphFontRipTovl(gphMemMgr& memMgr, const cfgBase& config, const gphOut& out)
    : gphFontRip(memMgr, config), out_(out), boldPercent_(config.boldSimulationEmPercent()) {}

gphEmboldening_t gphFontRipTovl::emboldening() const {
    // A percentage from the output wins over the setting. With 2 percent, the fraction is 0.02,
    // low is -0.01 and high is 0.01; zero or less gives no emboldening.
    const float percent = out_.overstrikePct().value_or(boldPercent_);
    const float fraction = percent > 0 ? std::min(percent, 100.f) * 0.01f : 0;
    // The engine grows a glyph to the right and upwards only.
    return {fraction, -0.5f * fraction, 0.5f * fraction};
}

void gphFontRipTovl::activate(gphFontStrike& strike) { engine_.select(strike.buildRequest()); }

// The engine is told which font to drop by the address of its data.
void gphFontRipTovl::forgetFace(const gphFontFace& face) noexcept { engine_.forgetFont(face.font().data()); }

const gphFontGlyph* gphFontRipTovl::getGlyph(gphFontStrike& strike, uint16_t glyph) {
    if (!strike.face().reader().hasGlyphData(glyph)) {
        return nullptr;
    }
    const tvlErr status = engine_.makeGlyph(glyph, glyph_.record);
    if (status == tvlErr::Ok) {
        glyph_.strike = &strike;
        return &glyph_;
    }
    // An empty glyph, such as a space may be, is no failure and goes unrecorded.
    if (status != tvlErr::EmptyGlyph) {
        cmnErrorLog::Record(cmnErrorCategory::FontEngine, cmnErrorCode::Failure, "gphFontRipTovl::getGlyph",
                            "returning NULL glyph due to %d", status);
    }
    return nullptr;
}

void gphFontRipTovl::Glyph::draw(gphBitmap& mask, const cmnRect_t& clip, gphGlyphSink& sink, cmnPoint_t origin) const {
    const pixSurface_t pixels = mask.beginDrawing();
    // The clip is cut to the mask because the sink needs a window that lies inside it.
    sink.draw(*record, strike->placement().transformPoint(origin), clip.intersected(mask.bounds()),
              {pixels.bits, pixels.stride, pixels.originX, pixels.originY});
}

bool gphFontRipTovl::Glyph::writeGeom(cmnPoint_t origin, float unit, xamlPathGen& figures) const {
    if (record->kind != tvlGlyphKind::Outline) {
        return false;
    }
    gphGlyphFigures(*record, origin, unit, figures);
    return true;
}
