/*
 * Turns engine glyphs into mask pixels, or into figures for paths. A bitmap glyph is placed,
 * clipped and ORed into the mask a machine word at a time; an outline becomes figures, which the
 * scanner fills. Both ways work within the caller's window, and the blit only ever sets pixels, so
 * overlapping glyphs add up.
 */
#include "font/gphGlyphSink.h"

#include <bit>
#include <cstring>

#include "common/cmnWorkMeter.h"

namespace {

static_assert(std::endian::native == std::endian::little);

// The pixels of one word, the leftmost in bit 63.
template <class Word>
uint64_t loadPixels(const uint8_t* bytes) {
    // A 32-bit word is widened before the swap, so its pixels land in the upper half and both word
    // sizes share one layout: bytes 80 00 00 00 give a value with only bit 63 set.
    Word word;
    std::memcpy(&word, bytes, sizeof word);
    return __builtin_bswap64(word);
}

template <class Word>
void orPixels(uint8_t* bytes, uint64_t pixels) {
    Word word;
    std::memcpy(&word, bytes, sizeof word);
    // The swap brings the leftmost pixels to the low bytes, so narrowing to 32 bits keeps the
    // first 32 pixels and drops the rest, which the caller must have masked out.
    word |= Word(__builtin_bswap64(pixels));
    std::memcpy(bytes, &word, sizeof word);
}

// A word that holds a given pixel and does not reach beyond the row.
template <class Word>
struct WordAt {
    // Near the end of a row the word is pulled back to end with it, and bit grows to match. Pixel
    // 70 of a 12-byte row, read by 64-bit words, gives byte 4 and bit 38, with 26 pixels left. The
    // row must be at least one word long, or byte would be negative.
    WordAt(int32_t pixel, ptrdiff_t rowBytes)
        : byte(std::min<ptrdiff_t>(pixel / 8, rowBytes - ptrdiff_t(sizeof(Word)))), bit(int32_t(pixel - 8 * byte)) {}

    int32_t pixelsLeft() const { return 8 * int32_t(sizeof(Word)) - bit; }

    ptrdiff_t byte;
    int32_t bit;
};

// Column by column, each as wide as one word of the glyph and one of the mask can carry. Text takes one or two.
template <class From, class To>
void blitColumns(const tvlBitmap_t& bitmap, const cmnRect_t& rect, const cmnRect_t& area, const xamlMaskRows_t& mask) {
    const ptrdiff_t fromStride = bitmap.rowBytes, toStride = mask.stride, rows = area.bottom - area.top;
    const uint8_t* const fromRow = bitmap.bits.data() + (area.top - rect.top) * fromStride;
    uint8_t* const toRow = mask.bits + (area.top - mask.originY) * toStride;
    for (int32_t x = area.left, count = 0; x < area.right; x += count) {
        const WordAt<From> from(x - rect.left, fromStride);
        const WordAt<To> to(x - mask.originX, toStride);
        // At least 1, since both words hold the pixel at x, and at most 64. The mask below relies
        // on this, as a shift by 64 would be undefined.
        count = std::min({area.right - x, from.pixelsLeft(), to.pixelsLeft()});
        // Ones for count pixels, starting at the target's bit.
        const uint64_t column = ~uint64_t(0) << (64 - count) >> to.bit;
        // Lines up the source pixel with the target's. With bits 38 and 6 the rotation is 32 to
        // the left; a negative shift rotates to the right. Pixels that wrap round fall outside the
        // column mask.
        const int shift = from.bit - to.bit;
        const uint8_t* source = fromRow + from.byte;
        uint8_t* target = toRow + to.byte;
        for (ptrdiff_t row = 0; row < rows; ++row) {
            orPixels<To>(target + row * toStride,
                         std::rotl(loadPixels<From>(source + row * fromStride), shift) & column);
        }
    }
}

void blit(const tvlBitmap_t& bitmap, cmnPoint_t origin, const cmnRect_t& window, const xamlMaskRows_t& mask) {
    // The stated width and height are capped by the bytes and rows actually stored, so the copy
    // cannot run past them.
    const cmnRect_t size{0, 0, std::min<int32_t>(bitmap.width, 8 * bitmap.rowBytes),
                         std::min(bitmap.height, bitmap.rows)};
    // The bearings are in sixteenths of a pixel, with top counted upwards: a top of 160 puts the
    // first row 10 pixels above the origin.
    const cmnRect_t rect = size.translated(cmnRoundEdge(origin.x + float(bitmap.left) / 16),
                                           cmnRoundEdge(origin.y - float(bitmap.top) / 16));
    const cmnRect_t area = rect.intersected(window);
    if (area.isEmpty()) {
        return;
    }
    cmnSpend(cmnPrice::GlyphPixel, area.pixelCount());
    // A word must fit in the row it is taken from, so the shorter row decides: a 4-byte mask row
    // takes 32-bit words on both sides, and a 4-byte bitmap row only on its own.
    if (mask.stride < ptrdiff_t(sizeof(uint64_t))) {
        blitColumns<uint32_t, uint32_t>(bitmap, rect, area, mask);
    } else if (bitmap.rowBytes < sizeof(uint64_t)) {
        blitColumns<uint32_t, uint64_t>(bitmap, rect, area, mask);
    } else {
        blitColumns<uint64_t, uint64_t>(bitmap, rect, area, mask);
    }
}

xamlSegmentKind kindOf(tvlSegment segment) {
    return segment == tvlSegment::Line        ? xamlSegmentKind::PolyLine
           : segment == tvlSegment::Quadratic ? xamlSegmentKind::PolyQuadraticBezier
                                              : xamlSegmentKind::PolyBezier;
}

}  // namespace

void gphGlyphFigures(const tvlGlyph_t& glyph, cmnPoint_t origin, float unit, xamlPathGen& figures) {
    // Points are whole numbers scaled by a power of two: with unit 1 and exponent -6, a coordinate
    // of 640 is 10 pixels.
    const float scale = std::ldexp(unit, glyph.exponent);
    const auto place = [&](tvlPoint_t point) {
        return cmnPoint_t{origin.x + float(point.x) * scale, origin.y - float(point.y) * scale};
    };
    for (const tvlContourHeader_t& contour : glyph.outline.contours) {
        const tvlPoint_t* point = glyph.outline.pointsOf(contour).data();
        figures.beginFigure(place(*point++), xamlGeomFigure_t::kClosed | xamlGeomFigure_t::kFilled);
        tvlSegment current = tvlSegment::Move;
        // The first segment is skipped because its point has already begun the figure.
        for (const tvlSegment segment : glyph.outline.segmentsOf(contour).subspan(1)) {
            // Neighbouring segments of one kind share a poly segment: line, line, quadratic opens
            // two. Starting from Move makes the first drawn segment open its own.
            if (std::exchange(current, segment) != segment) {
                figures.newSegment(kindOf(segment), xamlGeomSegment_t::kStroked);
            }
            for (uint32_t i = 0; i < tvlPointCount(segment); ++i) {
                figures.newPoint(place(*point++));
            }
        }
        figures.endFigure();
    }
}

void gphGlyphSink::draw(const tvlGlyph_t& glyph, cmnPoint_t origin, const cmnRect_t& window,
                        const xamlMaskRows_t& mask) {
    if (glyph.kind == tvlGlyphKind::Bitmap) {
        blit(glyph.bitmap, origin, window, mask);
    } else if (!window.isEmpty()) {
        // The figures are reused, so those of the glyph before must go first.
        figures_.clear();
        gphGlyphFigures(glyph, origin, 1, figures_);
        cmnSpend(cmnPrice::Edge, figures_.points.size());
        scanner_.scanFill(figures_.view(), xamlFillRule::NonZero, window, mask);
    }
}
