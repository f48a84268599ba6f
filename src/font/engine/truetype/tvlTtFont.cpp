#include "font/engine/truetype/tvlTtFont.h"

#include "font/engine/raster/tvlPen.h"
#include "font/engine/truetype/tvlTtStrokes.h"

namespace {

// Between two control points in a row lies an on-curve point that the font leaves out.
void appendContour(std::span<const tvlTtPoint_t> points, bool reversed, bool closed, tvlOutline_t& outline) {
    const tvlTtPoint_t& first = points[0];
    const tvlTtPoint_t& second = points[1];
    const tvlPoint_t start = first.onCurve    ? first.current
                             : second.onCurve ? second.current
                                              : tvlMidpoint(first.current, second.current);
    outline.moveTo(start, reversed);

    std::optional<tvlPoint_t> control;
    const auto visit = [&](tvlPoint_t point, bool onCurve) {
        if (control) {
            outline.quadTo(*control, onCurve ? point : tvlMidpoint(*control, point));
        } else if (onCurve) {
            outline.lineTo(point);
        }
        control = onCurve ? std::nullopt : std::optional(point);
    };
    for (const tvlTtPoint_t& point : points.subspan(!first.onCurve && second.onCurve ? 2 : 1)) {
        visit(point.current, point.onCurve);
    }
    if (closed) {
        if (!first.onCurve) {
            visit(first.current, false);
        }
        visit(start, true);
    }
}

// A contour of one point is an anchor for instructions or components, and draws nothing.
void buildOutline(const tvlTtZone_t& zone, bool closed, tvlOutline_t& outline) {
    for (const tvlTtContour_t& contour : zone.contours) {
        if (contour.count > 1) {
            appendContour(zone.pointsOf(contour), contour.reversed, closed, outline);
        }
    }
}

bool isOddEighthTurn(const tvlTtMatrix_t& m) {
    return tvlAbs(m.xx) == kTvlOne && tvlAbs(m.xy) == kTvlOne && m.yy == m.xx && m.yx == -m.xy;
}

}  // namespace

tvlTtFont::tvlTtFont(const tvlFontRequest_t& request, tvlPool& pool)
    : faceIndex_(request.faceIndex),
      face_(cmnByteView(request.fontData, request.fontLength), request.faceIndex),
      cff_(face_.openTable("CFF ")),
      charMap_(face_),
      bitmaps_(face_),
      hinter_(face_, pool) {}

void tvlTtFont::selectCharMap(const tvlFontRequest_t& request, const tvlCharacter_t& character) {
    if (charMap_.exists() && !tvlIsDirectSymbolSet(request.symbolSet)) {
        charMap_.select(request, character);
    }
}

bool tvlTtFont::mapChar(const tvlFontRequest_t& request, const tvlCharacter_t& character) {
    const bool isGlyphIndex = !charMap_.exists() || request.symbolSet == kTvlSymbolSetGlyphIds ||
                              (cff_ && tvlIsDirectSymbolSet(request.symbolSet));
    setGlyph(character.secondAttempt ? 0
             : isGlyphIndex          ? uint16_t(character.code)
                                     : charMap_.glyphOf(request, character));

    verticalMetric_ = {};
    if (request.options.has(tvlOption::VerticalForms)) {
        if (!verticalForms_) {
            verticalForms_.emplace(face_);
        }
        if (const std::optional<uint16_t> substitute = verticalForms_->substituteOf(glyph_)) {
            setGlyph(*substitute);
            verticalMetric_ = face_.verticalMetric(glyph_);
        }
    }
    tvlRequire(glyph_ != 0 || isGlyphIndex || request.options.has(tvlOption::MissingGlyph), tvlErr::CodeNotMapped);
    // Full-width glyphs stand upright; the others lie on their side, as the line does.
    return request.options.has(tvlOption::Vertical) && advance() == face_.unitsPerEm();
}

void tvlTtFont::setGlyph(uint16_t glyph) {
    tvlRequire(glyph < face_.limits().glyphs, tvlErr::BadGlyphIndex);
    glyph_ = glyph;
}

void tvlTtFont::addVerticalMetrics(tvlOutlineInfo_t& info) const {
    info.descender = face_.descender();
    info.topSideBearing = verticalMetric_.bearing;
    info.verticalAdvance = verticalMetric_.advance;
}

tvlMetrics_t tvlTtFont::glyphMetrics() {
    // At this size a font unit is one unit of the outline.
    const int32_t em = face_.unitsPerEm() << 10;
    const tvlTtScale_t scale({em, 0, 0, em}, face_.unitsPerEm(), false);
    tvlTtLoader glyph(face_, scale, nullptr, glyph_);
    tvlOutline_t outline;
    buildOutline(glyph.zone(), true, outline);
    const tvlTtMetric_t metric = face_.horizontalMetric(glyph_);
    return {tvlBoxOf(outline.points), {metric.bearing, 0}, metric.advance, face_.unitsPerEm()};
}

// A bad instruction in 'prep' fails only the glyph that set the size; those after it come unhinted.
void tvlTtFont::setTransform(const tvlFontRequest_t& request, const tvlTransform_t& t) {
    const auto cell = [](double value) { return tvlRoundToLong(value * kTvlOne); };
    const Size_t size{{cell(t.m00), cell(t.m01), cell(t.m10), cell(t.m11)}, request.pixelDiameter};
    if (size_ != size) {
        hinter_.runFontProgram();
        size_ = size;
        scale_ = tvlTtScale_t(size.pixelsPerEm, face_.unitsPerEm(), face_.wantsWholePixelEm());
        hinter_.setSize(scale_, size.pixelDiameter);
    }
}

tvlTtLoader tvlTtFont::loadGlyph(const tvlFontRequest_t& request, const tvlTtPen_t& pen) {
    // Instructions measure a stretched glyph in font units that are stretched too, and so must be finer than pixels.
    const bool isCoarse = scale_.ppem() > face_.unitsPerEm() / 2 && !tvlTtStretch_t(scale_.normalized()).identity;
    if (hinter_.isUsable() && !isCoarse && !request.options.has(tvlOption::NoHinting)) {
        try {
            hinter_.beginGlyph(pen);
            return tvlTtLoader(face_, scale_, &hinter_, glyph_);
        } catch (const tvlTtProgramFault&) {
        }
    }
    return tvlTtLoader(face_, scale_, nullptr, glyph_);
}

void tvlTtFont::makeGlyph(const tvlFontRequest_t& request, const tvlTransform_t& transform, tvlOutlineInfo_t& info) {
    tvlRequire(!face_.isObsolete(), tvlErr::OldStrokeFormat);
    setTransform(request, transform);
    const tvlTtPen_t pen{transform.emPixels, int32_t(request.strokeWeight)};
    tvlTtLoader glyph = loadGlyph(request, pen);
    const std::span<const tvlTtPoint_t> phantoms = glyph.zone().points.last(kTvlTtPhantomCount);

    buildOutline(glyph.zone(), !glyph.isStrokeGlyph(), info.outline);
    info.origin = phantoms[2].current;
    setAdvances(phantoms, transform, info);
    addVerticalMetrics(info);
    if (!glyph.isStrokeGlyph()) {
        info.bounds = tvlBoxOf(info.outline.points);
        return;
    }
    tvlTtWidenAdvance(pen, info);
    if (pen.pixels() >= 1 && pen.pixels() <= kTvlMaxPenSize && request.m01 == 0 && request.m10 == 0 &&
        request.embolden == 0 && !tvlIsOutlineType(request.outputType)) {
        tvlTtPrepareSmallPen(pen, info);
    } else {
        tvlTtExpandStrokes(pen, transform.mirrors, info);
    }
}

// Along an axis the hinted advance is reported as whole pixels and the exact one as the vector.
void tvlTtFont::setAdvances(std::span<const tvlTtPoint_t> phantoms, const tvlTransform_t& transform,
                            tvlOutlineInfo_t& info) const {
    info.advance = advance();
    info.unitsPerEm = face_.unitsPerEm();
    const tvlPoint_t hinted = phantoms[1].current - phantoms[0].current;
    const bool alongAxis = !transform.mirrors && (transform.keepsAxes() || transform.swapsAxes());
    if (alongAxis || isOddEighthTurn(scale_.normalized())) {
        info.advanceVector = scale_.normalized().apply({tvlFixMulDiv(info.advance, scale_.em(), info.unitsPerEm), 0});
    } else {
        info.advanceVector = {hinted.x << 10, hinted.y << 10};
    }
    const int32_t sixteenths = (transform.keepsAxes() ? hinted.x : hinted.y) / 4;
    if (alongAxis && sixteenths % 16 == 0) {
        info.deviceAdvance = uint16_t(sixteenths);
    }
}

std::optional<tvlGlyph_t> tvlTtFont::embeddedBitmap(const tvlFontRequest_t& request, const tvlTransform_t& transform,
                                                    uint32_t rowAlignment) {
    return bitmaps_.glyph(glyph_, request, transform, rowAlignment);
}
