/*
 * Combines a face with size, style and placement, and answers for layout and for both kinds of
 * rasteriser. The style matrix made in the constructor feeds the glyph box, the engine request and
 * the GDI matrix alike, so that they agree on turn and slant. Simulated bold comes from the
 * rasteriser, and is added to metrics and box margin here.
 */
#include "font/gphFontStrike.h"

#include "font/gphFont.h"
#include "font/gphFontRip.h"

namespace {

// Takes (1, 0) to (0, -1): what ran to the right runs up the page, as y points down.
constexpr cmnMatrix_t kQuarterTurn{0, -1, 1, 0, 0, 0};
// How far, in ems, hinting may move a glyph out of its box.
constexpr float kHintingMargin = 0.04f;
constexpr int32_t kGdiHeight = 1000;

}  // namespace

gphFontStrike::gphFontStrike(const gphFontFace& face, const gphFontSetting_t& setting, const cmnMatrix_t& placement,
                             gphGlyphForm form)
    : face_(face),
      rip_(face.font().rip()),
      setting_(setting),
      form_(form),
      styleMatrix_((setting.sideways ? kQuarterTurn : cmnMatrix_t()) *
                   (setting.isItalic() ? rip_.italicShear() : cmnMatrix_t())),
      placement_(placement),
      boxMargin_((kHintingMargin + (setting.isBold() ? rip_.emboldening().fraction : 0)) * setting.emSize) {}

gphFontStrike::~gphFontStrike() {
    // The rasteriser's gdi() may be null, but then gdiFont() has made no font and the first test
    // ends it.
    if (gdiFont_ != palFont::None && !rip_.gdi()->deleteFont(gdiFont_)) {
        rip_.recordGdiFailure("gphFontStrike::~gphFontStrike", "DeleteObject");
    }
}

// Scales the face's metrics, adds the bold along and across the run, then slants and swaps the
// axes for sideways glyphs. The swap must come last, as the steps before it count x along the run.
gphGlyphMetrics_t gphFontStrike::getGlyphMetrics(uint16_t glyph) const {
    const float em = setting_.emSize;
    float advance = face_.getGlyphWidth(glyph, setting_.sideways, setting_.rightToLeft) * em;
    cmnPoint_t origin = face_.getGlyphOrigin(glyph, setting_.sideways, setting_.rightToLeft) * em;
    if (setting_.isBold()) {
        const gphEmboldening_t bold = rip_.emboldening();
        const float direction = setting_.rightToLeft ? -1 : 1;
        advance += bold.fraction * em * direction;
        // Moves the glyph back by half its growth. Upright, from left to right, at em 100 with low
        // -0.01 and high 0.01, the origin goes 1 left and 1 down.
        origin = origin + (setting_.sideways ? cmnPoint_t{bold.high * em * direction, -bold.low * em}
                                             : cmnPoint_t{bold.low * em * direction, bold.high * em});
    }
    if (setting_.sideways) {
        if (setting_.isItalic()) {
            // This is the italic shear applied to the offset before its axes are swapped: x, about
            // to become the vertical part, slants y, about to become the horizontal one.
            origin.y += rip_.italicShear().m21 * origin.x;
        }
        std::swap(origin.x, origin.y);
    }
    return {advance, origin};
}

cmnRectF_t gphFontStrike::getGlyphBox(uint16_t glyph) const {
    const cmnRectF_t ems = face_.getGlyphBox(glyph);
    const float em = setting_.emSize;
    // The margin widens every side before the style matrix is applied, so it is turned and slanted
    // with the box. At em 100 it is 4, or 6 with a bold fraction of 0.02.
    const cmnRectF_t box{ems.left * em - boxMargin_, ems.top * em - boxMargin_, ems.right * em + boxMargin_,
                         ems.bottom * em + boxMargin_};
    return styleMatrix_.identity ? box : styleMatrix_.transformRect(box);
}

tvlFontRequest_t gphFontStrike::buildRequest() const {
    tvlFontRequest_t request = gphFontOrder_t{.file = face_.font().file(),
                                              .faceIndex = face_.index(),
                                              .emSize = setting_.emSize,
                                              .toPixels = styleMatrix_ * placement_,
                                              .embolden = setting_.isBold() ? rip_.emboldening().fraction : 0}
                                   .request();
    // Curves are kept for whoever wants the outline itself; the sink fills only straight lines, so
    // glyphs of this form are not for masks.
    if (form_ == gphGlyphForm::Outline) {
        request.outputType = tvlOutputType::Cubics;
    }
    return request;
}

palFont gphFontStrike::gdiFont() {
    if (gdiFont_ == palFont::None) {
        // A negative height asks GDI for the em height and not the cell height. Italic is not
        // asked for, since the matrix already holds the shear.
        gdiFont_ = rip_.gdi()->createFont({.height = -kGdiHeight,
                                           .weight = setting_.isBold() ? palLogFont_t::kBold : palLogFont_t::kNormal,
                                           .faceName = face_.font().getLogfontName(face_.index())});
    }
    return gdiFont_;
}

cmnMatrix_t gphFontStrike::gdiMatrix() const {
    cmnMatrix_t matrix = styleMatrix_;
    // Brings the font's 1000 units down to the em size: at em 12 the factor is 0.012, and 1000
    // units become 12 before the placement.
    matrix.scale(setting_.emSize / kGdiHeight, setting_.emSize / kGdiHeight);
    return matrix * placement_;
}
