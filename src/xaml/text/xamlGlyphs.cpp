// Laying out, bounding and drawing a run of glyphs.
#include "xaml/text/xamlGlyphs.h"

#include <xpsfilter/vnoConstants.h>

#include "common/cmnErrorLog.h"
#include "font/gphFont.h"
#include "font/gphFontRip.h"
#include "font/gphGlyphSink.h"
#include "geometry/xamlVectorMath.h"
#include "xaml/path/xamlGeometry.h"
#include "xaml/xamlStDraw.h"

// An odd bidiLevel means right to left. The choice of a device font is made in the body because it
// reads font_, text_ and indices_, which must be in place by then.
xamlGlyphs::xamlGlyphs(xamlGlyphsAttrs_t& attrs)
    : xamlVisual(xamlNodeType::Glyphs, attrs),
      fill_(std::move(attrs.fill)),
      font_(attrs.font),
      renderFont_(opcPartAs<gphFont>(attrs.font)),
      heldPart_(attrs.font),
      faceIndex_(attrs.faceIndex),
      bidiLevel_(attrs.bidiLevel),
      setting_{attrs.emSize, attrs.style, attrs.sideways, attrs.bidiLevel % 2 != 0},
      origin_{attrs.originX, attrs.originY},
      text_(attrs.text.value_or(u"")),
      indices_(std::move(attrs.indices)) {
    usesDeviceFont_ = font_->hasFlag(opcPartFlags::DeviceFontMatched) && _deviceFontUsable();
    if (usesDeviceFont_) {
        _dropIndexGlyphs();
    }
}

// A device font is addressed by characters, so the indices must say nothing that the text does not.
bool xamlGlyphs::_deviceFontUsable() const {
    if (faceIndex_ != 0 || text_.empty()) {
        return false;
    }
    // Without entries there is nothing that could contradict the text.
    if (!indices_ || indices_->empty()) {
        return true;
    }
    // More entries than characters cannot match one to one. Ruling that out first also keeps
    // std::equal below from running past the end of text_, and avoids reading the font file for
    // nothing.
    const std::optional<std::vector<uint8_t>> file = indices_->size() <= text_.size() ? font_->readAll() : std::nullopt;
    if (!file) {
        return false;
    }
    const cmnOtf reader(font_->name(), *file);
    // Compares each entry with the character at the same position. A glyph count, where given,
    // must equal the code units, and a named glyph must be the one the font maps that character
    // to. Advances and offsets are not looked at, as they remain in use with a device font.
    const auto isPlain = [&](const xamlGlyphIndex_t& entry, char16_t code) {
        return (!entry.given.has(xamlGlyphField::GlyphCount) || entry.glyphCount == entry.codeUnits) &&
               (!entry.given.has(xamlGlyphField::Glyph) || entry.glyph == reader.charToGlyph(code));
    };
    return std::equal(indices_->begin(), indices_->end(), text_.begin(), isPlain);
}

void xamlGlyphs::_dropIndexGlyphs() {
    if (!indices_) {
        return;
    }
    for (xamlGlyphIndex_t& entry : *indices_) {
        entry.given.clear(xamlGlyphField::CodeUnits | xamlGlyphField::GlyphCount | xamlGlyphField::Glyph);
        // Entries inside a cluster had 0 here. With the clusters gone, each entry has to consume
        // its own character, or layOut would fall behind the text.
        entry.codeUnits = 1;
    }
}

xamlRenderFlags xamlGlyphs::contentFlags(bool recompute) {
    xamlRenderFlags flags = xamlRender::Glyphs;
    if (fill_) {
        flags |= fill_->renderFlags(recompute);
    }
    if (!isOverlay()) {
        flags |= xamlRender::AppData;
    }
    return flags;
}

bool xamlGlyphs::isInvisible(const cmnMatrix_t& matrix) {
    return xamlVisual::isInvisible(matrix) || (fill_ && fill_->opacity() == 0);
}

// Lays out on the first call and returns the stored list from then on. Without a usable font the
// list stays empty, and laidOut_ is set all the same.
const std::vector<xamlGlyphPlaced_t>& xamlGlyphs::glyphsFlatten() {
    if (!laidOut_ && renderFont_) {
        const gphFont::FaceRef face = renderFont_->refFace(faceIndex_);
        layOut(gphFontStrike(*face, setting_));
    }
    laidOut_ = true;
    return placed_;
}

void xamlGlyphs::layOut(const gphFontStrike& strike) {
    const gphFontFace& face = strike.face();
    // Entry distances are hundredths of the em, so an advance of 50 at an em of 20 moves the pen
    // by 10, or by -10 from right to left.
    const float em = setting_.emSize, direction = setting_.rightToLeft ? -1 : 1;
    cmnStringView text = xamlUnescaped(text_);
    float pen = origin_.x;
    uint16_t glyph = 0;

    // An entry beyond the text that names no glyph repeats the one before it.
    const auto place = [&](const xamlGlyphIndex_t& entry) {
        if (entry.given.has(xamlGlyphField::Glyph)) {
            glyph = entry.glyph;
            // The last valid index is one below the count, so an index equal to it fails too.
            if (glyph >= face.reader().glyphCount()) {
                cmnErrorLog::Throw(cmnErrorCategory::Content, cmnErrorCode::Invalid, "xamlGlyphs::glyphsFlatten",
                                   "[M5.4]: Glyph index 0x%04X is out of range for font %ls", glyph, font_->name());
            }
        } else if (!text.empty()) {
            glyph = face.getGlyphID(text.front());
        }
        const gphGlyphMetrics_t metrics = strike.getGlyphMetrics(glyph);
        // The offsets shift this glyph but not the pen. The v-offset is subtracted because it
        // counts upwards while y grows downwards.
        const cmnPoint_t at{pen + metrics.origin.x + entry.uOffset * em * direction * 0.01f,
                            origin_.y + metrics.origin.y - entry.vOffset * em * 0.01f};
        const cmnRectF_t box = strike.getGlyphBox(glyph);
        placed_.push_back({glyph, at, {box.left + at.x, box.top + at.y, box.right + at.x, box.bottom + at.y}});
        extent_ = extent_.united(placed_.back().box);
        // An advance in the entry replaces the one from the font; it is not added to it.
        pen += entry.given.has(xamlGlyphField::Advance) ? entry.advance * em * direction * 0.01f : metrics.advance;
        // Later entries of a cluster have 0 code units and leave the text where it is. The min
        // covers a cluster that claims more than is left.
        text.remove_prefix(std::min<size_t>(entry.codeUnits, text.size()));
    };

    placed_.clear();
    placed_.reserve(std::max(text.size(), indices_ ? indices_->size() : 0));
    if (indices_) {
        std::ranges::for_each(*indices_, place);
    }
    // Characters beyond the last entry get a default one, which consumes a single code unit, so
    // the loop comes to an end.
    while (!text.empty()) {
        place({});
    }
}

// Stores its result in box_, which draw cuts its area with, so this has to run before drawing. The
// layout it triggers also fills placed_, without which draw returns at once.
cmnRectF_t xamlGlyphs::bounds(const cmnMatrix_t& matrix, const cmnRectF_t& clipRect) {
    glyphsFlatten();
    if (extent_.isEmpty()) {
        return box_ = cmnRectF_t::empty();
    }
    const cmnMatrix_t own = transformUnder(matrix);
    // A stroke that misses the centres of the pixels takes some beside it.
    const cmnRectF_t ink = xamlGrown(own.transformRect(extent_), 1);
    box_ = ink.intersected(hasClip() ? clip()->bounds(own, clipRect) : clipRect);
    // Each brush receives the box left by the step before, so clip, opacity mask and fill take
    // effect one after another.
    for (xamlBrush* brush : {opacityMask(), fillBrush()}) {
        if (brush) {
            box_ = brush->bounds(own, box_);
        }
    }
    return box_;
}

void xamlGlyphs::applyTransform(const cmnMatrix_t& matrix) {
    // The layout must exist before the transform, since the loop below moves the boxes it made.
    // One made later would start from the untransformed origin.
    glyphsFlatten();
    const cmnMatrix_t own = bakeEffects(matrix);
    if (fill_) {
        fill_.own()->applyTransform(own);
    }
    // Glyph origins stay in the coordinates of the layout. The matrix gathers in placement_, from
    // which rasterize builds its strike, while the boxes are moved at once because they are
    // compared with bands.
    placement_.multiply(own);
    extent_ = cmnRectF_t::empty();
    for (xamlGlyphPlaced_t& placed : placed_) {
        placed.box = own.transformRect(placed.box);
        extent_ = extent_.united(placed.box);
    }
}

// Adds the glyphs near area to mask. It uses renderFont_ untested, because without a font placed_
// is empty and draw never gets here.
void xamlGlyphs::rasterize(const cmnRect_t& area, xamlStDraw& state, gphBitmap& mask) const {
    const gphFont::FaceRef face = renderFont_->refFace(faceIndex_);
    gphFontStrike strike(*face, setting_, placement_);
    gphFontRip& rip = strike.rip();
    gphGlyphSink& sink = state.scratch<gphGlyphSink>();
    // The strike is made active before the loop asks for its glyphs.
    rip.activate(strike);

    // Rounding and hinting put pixels outside a glyph's box, which the band that holds them must not miss.
    const float slack = 2 + strike.emPixels() / 16;
    // At an em of 64 pixels the slack is 2 + 64 / 16 = 6, so glyphs whose boxes end up to 6 pixels
    // outside the area are still tried.
    const cmnRectF_t reach{float(area.left) - slack, float(area.top) - slack, float(area.right) + slack,
                           float(area.bottom) + slack};
    // Looking through the list is charged for all placed glyphs, as each band does so again; the
    // charge after the loop covers just those within reach.
    cmnSpend(cmnPrice::Child, placed_.size());
    uint64_t shown = 0;
    for (const xamlGlyphPlaced_t& placed : placed_) {
        if (!placed.box.intersects(reach)) {
            continue;
        }
        ++shown;
        // A glyph for which the rip returns null is passed over, and the run goes on with the
        // next.
        if (const gphFontGlyph* glyph = rip.getGlyph(strike, placed.glyph)) {
            glyph->draw(mask, area, sink, placed.origin);
        }
    }
    cmnSpend(cmnPrice::Glyph, shown);
}

void xamlGlyphs::draw(const cmnRect_t& band, xamlStDraw& state, gphBitmap* coverage, gphBitmap& target) {
    cmnRect_t area = box_.toRectSat().intersected(band);
    if (!fill_ || placed_.empty() || area.isEmpty()) {
        return;
    }
    // The clip may shrink area, so it is tested again below, and the scope has to last until
    // paintMask is done.
    const xamlStDraw::Clip clipScope(state, *this, target, area);
    if (area.isEmpty()) {
        return;
    }
    // Charged after clipping, so the cost follows the area that is really masked.
    cmnSpend(cmnPrice::Mask, area);
    const xamlScratchMask mask(state, target.alignedMaskRect(area));
    // Cleared first, so that isMarked below speaks for the glyphs of this run alone.
    mask->clear(false);
    rasterize(area, state, *mask);
    if (mask->isMarked()) {
        gphHints hints = VNO_HINT_TYPE_TEXT | xamlInfoHints(renderFlags(false));
        state.paintMask(*this, *fill_, area, *mask, coverage, target, hints);
    }
}
