/*
 * Runs the current glyph of a PostScript font through hints and outline, and turns the result into
 * metrics or a finished glyph. The derived class supplies the DICT and draws, while `run` sets up
 * the hints around it. makeGlyph runs the glyph twice, and metrics alone take one run at one pixel
 * to the unit.
 */
#include "font/engine/postscript/tvlPsFont.h"

#include "font/engine/core/tvlFixed.h"

namespace {

// One pixel to the charstring unit, as an entry of a tvlPsMatrix_t.
constexpr int32_t kUnitScale = 32768;
constexpr tvlBox_t kLargestGuard = {-8191, -8191, 8191, 8191};

}  // namespace

// Compares no more values than the font has axes, so a font without axes fits any request.
bool tvlPsFont_t::hasDesign(const tvlFontRequest_t& request, size_t axisCount) const {
    return std::equal(design_.begin(), design_.begin() + std::min(axisCount, design_.size()),
                      request.designVector.begin());
}

tvlMetrics_t tvlPsFont_t::run(const tvlPsMatrix_t& matrix, const tvlBox_t& guard, cmnFlags<tvlFormatFlag> flags,
                              tvlOutline_t& result) {
    const tvlPsFontDict_t& font = dict();
    // Without a guard from the caller the font's box is used, and if that is empty too, the
    // largest one.
    tvlPsHints hints(font.hints, matrix,
                     guard != tvlBox_t()      ? guard
                     : font.box != tvlBox_t() ? font.box
                                              : kLargestGuard);
    tvlPsOutline outline(hints, flags, result);
    const tvlPsWidths_t widths = tvlPsGuarded([&] { return draw(outline); });
    outline.closePath();
    // The default unit of 0.001 gives 1000 units per em.
    return {outline.box(), widths.sideBearing, widths.advance,
            tvlRoundToShort(tvlDivide(1, font.matrix.value_or(kTvlPsDefaultMatrix)[0]))};
}

tvlMetrics_t tvlPsFont_t::glyphMetrics() {
    tvlOutline_t discarded;
    return run({kUnitScale, 0, 0, kUnitScale}, {}, {}, discarded);
}

void tvlPsFont_t::makeGlyph(const tvlFontRequest_t& request, const tvlTransform_t& t, tvlOutlineInfo_t& info) {
    const tvlPsFontMatrix f = dict().matrix.value_or(kTvlPsDefaultMatrix);
    const auto entry = [](double pixelsPerUnit) { return tvlRoundToLong(pixelsPerUnit * kUnitScale); };
    // Joins the font matrix, which leads from units to ems, with the transform from ems to pixels.
    // At 20 pixels per em and 0.001 the entry is 0.02 * 32768, rounded to 655.
    const tvlPsMatrix_t matrix{entry(t.m00 * f[0] + t.m10 * f[1]), entry(t.m00 * f[2] + t.m10 * f[3]),
                               entry(t.m01 * f[0] + t.m11 * f[1]), entry(t.m01 * f[2] + t.m11 * f[3])};

    // The guard edges depend on the glyph's box, which only a first run can tell.
    const tvlBox_t guard = run(matrix, {}, request.formatFlags, info.outline).box;
    const tvlMetrics_t metrics = run(matrix, guard, request.formatFlags, info.outline);

    info.bounds = tvlBoxOf(info.outline.points);
    info.advance = metrics.advance;
    info.unitsPerEm = uint16_t(metrics.unitsPerEm);
    const double ems = metrics.advance * f[0];
    // Rounded to whole pixels before scaling: 500 units at 20.4 pixels per em are 10.2, stored as
    // 10 * kTvlOne.
    info.advanceVector = {tvlRoundToShort(ems * t.m00) * kTvlOne, tvlRoundToShort(ems * t.m01) * kTvlOne};
}

std::string_view tvlPsFontName(const tvlFontRequest_t& request) {
    // A name that fills the whole array has no terminator; the search then ends at the array's
    // end.
    return {request.fontName.begin(), std::ranges::find(request.fontName, '\0')};
}

tvlErr tvlPsStatusOf(cmnCFFFault fault) {
    switch (fault) {
        case cmnCFFFault::OffsetSize: return tvlErr::BadOffsetSize;
        case cmnCFFFault::NoSuchItem: return tvlErr::NoSuchCharString;
        case cmnCFFFault::FdSelectFormat: return tvlErr::BadFdSelect;
        case cmnCFFFault::ShortCurve: return tvlErr::ShortCurve;
        case cmnCFFFault::Store: return tvlErr::BadStore;
        case cmnCFFFault::Load: return tvlErr::BadLoad;
        case cmnCFFFault::Put: return tvlErr::BadPut;
        case cmnCFFFault::Get: return tvlErr::BadGet;
        case cmnCFFFault::StackIndex: return tvlErr::IndexOutOfRange;
        default: return tvlErr::BadCharString;
    }
}
