#include "font/gphFontStrike.h"

#include "font/gphFont.h"
#include "font/gphFontRip.h"

namespace {

constexpr cmnMatrix_t kQuarterTurn{0, -1, 1, 0, 0, 0};
constexpr uint16_t kRequestShift = 8;

int32_t toRequestUnits(float value) { return cmnSaturate<int32_t>(value * (1 << kRequestShift)); }

// Request units keep too few bits of a tiny em size or a tiny matrix, as in a drawing whose unit is far from a pixel.
// Only their product matters, so such a pair is brought to the same magnitude.
void balance(float& emSize, cmnMatrix_t& matrix) {
    constexpr float kTiny = 0.125f;
    const float scale = matrix.maxScale();
    if (std::isnormal(emSize) && std::isnormal(scale) && std::min(std::abs(emSize), scale) < kTiny) {
        const float factor = std::ldexp(1.0f, (std::ilogb(emSize) - std::ilogb(scale)) / 2);
        emSize /= factor;
        matrix.scale(factor, factor);
    }
}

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
      boxMargin_((setting.isBold() ? rip_.emboldening().fraction : rip_.boxMargin()) * setting.emSize) {
    const cmnRect_t em = (styleMatrix_ * placement).transformRect({0, 0, setting.emSize, setting.emSize}).toRect();
    emPixels_ = std::max(em.width(), em.height());
}

gphFontStrike::~gphFontStrike() {
    if (gdiFont_ != palFont::None && !rip_.gdi()->deleteFont(gdiFont_)) {
        rip_.recordGdiFailure("gphFontStrike::~gphFontStrike", "DeleteObject");
    }
}

gphGlyphMetrics_t gphFontStrike::getGlyphMetrics(uint16_t glyph) const {
    const float em = setting_.emSize;
    float advance = face_.getGlyphWidth(glyph, setting_.sideways, setting_.rightToLeft) * em;
    cmnPoint_t origin = face_.getGlyphOrigin(glyph, setting_.sideways, setting_.rightToLeft) * em;
    if (setting_.isBold()) {
        const gphEmboldening_t bold = rip_.emboldening();
        const float direction = setting_.rightToLeft ? -1 : 1;
        advance += bold.fraction * em * direction;
        origin = origin + (setting_.sideways ? cmnPoint_t{bold.high * em * direction, -bold.low * em}
                                             : cmnPoint_t{bold.low * em * direction, bold.high * em});
    }
    if (setting_.sideways) {
        if (setting_.isItalic()) {
            origin.y += rip_.italicShear().m21 * origin.x;
        }
        std::swap(origin.x, origin.y);
    }
    return {advance, origin};
}

cmnRectF_t gphFontStrike::getGlyphBox(uint16_t glyph) const {
    const cmnRectF_t ems = face_.getGlyphBox(glyph);
    const float em = setting_.emSize;
    const cmnRectF_t box{ems.left * em - boxMargin_, ems.top * em - boxMargin_, ems.right * em + boxMargin_,
                         ems.bottom * em + boxMargin_};
    return styleMatrix_.identity ? box : styleMatrix_.transformRect(box);
}

tvlFontRequest_t gphFontStrike::buildRequest() const {
    const cmnByteView file = face_.font().file();
    const cmnOtf& reader = face_.reader();
    cmnMatrix_t matrix = styleMatrix_ * placement_;
    float emSize = setting_.emSize;
    balance(emSize, matrix);

    tvlFontRequest_t request;
    request.fontData = file.data();
    request.fontLength = file.size();
    request.faceIndex = uint16_t(face_.index());
    request.xEmSize = request.yEmSize = toRequestUnits(emSize);
    // The engine's y runs upwards.
    request.m00 = toRequestUnits(matrix.m11);
    request.m01 = toRequestUnits(-matrix.m12);
    request.m10 = toRequestUnits(-matrix.m21);
    request.m11 = toRequestUnits(matrix.m22);
    request.matrixShift = request.emSizeShift = kRequestShift;
    request.embolden = setting_.isBold() ? gphEmboldenAmount(rip_.emboldening().fraction) : 0;
    request.outputType = form_ == gphGlyphForm::Outline ? tvlOutputType::Cubics
                         : isTooBig()                   ? tvlOutputType::Lines
                                                        : tvlOutputType::Bitmap;
    request.formatFlags.set(tvlFormatFlag::WindingFill, reader.hasTrueTypeOutlines());
    request.options.set(tvlOption::OrientationProbe,
                        reader.wantsOrientationCheck() && reader.hasTrueTypeOutlines() && !isTooBig());
    return request;
}

palFont gphFontStrike::gdiFont() {
    if (gdiFont_ == palFont::None) {
        gdiFont_ =
            rip_.gdi()->createFont({.height = -cmnSaturate<int32_t>(std::abs(kGdiScale * setting_.emSize) + 0.5f),
                                    .weight = setting_.isBold() ? palLogFont_t::kBold : palLogFont_t::kNormal,
                                    .faceName = face_.font().getLogfontName(face_.index())});
    }
    return gdiFont_;
}
