/*
 * Serves a glyph from an embedded one-bit strike when one fits the request exactly. findStrike
 * picks the strike record by size and style, Strike::imageOf goes through the index to the metrics
 * and bits, blankGlyph sets up an empty bitmap, and Strike::draw paints into it, recursing for
 * images built of components. A missing glyph, an unsupported format or a cmnRangeError on the way
 * all end in an empty result.
 */
#include "font/engine/truetype/tvlTtBitmaps.h"

#include "common/cmnWorkMeter.h"
#include "font/engine/core/tvlFixed.h"

namespace {

constexpr uint32_t kStrikeRecordSize = 48;
constexpr uint8_t kBoldStrike = 0x04;
constexpr uint8_t kObliqueStrike = 0x08;
// Lighter emboldening than this is not worth giving up a strike for.
constexpr uint32_t kBoldThreshold = 3277;

constexpr uint32_t kSmallMetricsSize = 5;
constexpr uint32_t kBigMetricsSize = 8;
constexpr int kMaxDepth = 8;
constexpr int kMaxComponents = 256;

struct ImageFormat {
    uint16_t number;
    uint32_t headerSize;  // The metrics and their padding; 0 when the metrics are in the index.
    enum { ByteAligned, BitAligned, Components } layout;
};

constexpr ImageFormat kImageFormats[] = {
    {1, kSmallMetricsSize, ImageFormat::ByteAligned},
    {2, kSmallMetricsSize, ImageFormat::BitAligned},
    {5, 0, ImageFormat::BitAligned},
    {6, kBigMetricsSize, ImageFormat::ByteAligned},
    {7, kBigMetricsSize, ImageFormat::BitAligned},
    {8, kSmallMetricsSize + 1, ImageFormat::Components},
    {9, kBigMetricsSize, ImageFormat::Components},
};

struct Image {
    const ImageFormat& format;
    cmnByteView metrics;  // Small and big metrics begin alike.
    cmnByteView data;

    int32_t height() const { return metrics.u8(0); }
    int32_t width() const { return metrics.u8(1); }
};

// The place of an image within the strike's image data. A length of 0 means that there is no
// image.
struct Extent {
    uint64_t offset = 0;
    uint32_t length = 0;
};

// Where an index subtable puts a glyph, the `ordinal`th of its range.
Extent extentOf(cmnByteView subtable, uint16_t glyph, uint32_t ordinal) {
    const auto between = [](uint32_t start, uint32_t end) { return Extent{start, end - start}; };
    const auto nth = [&](uint64_t n) { return Extent{n * subtable.u32(8), subtable.u32(8)}; };
    // Gives the position in the subtable's own glyph list, not in the range. The scan is linear,
    // so its length is capped and each step is metered.
    const auto search = [&](uint32_t countAt, uint32_t stride) -> std::optional<uint32_t> {
        for (uint32_t i = 0; i < std::min<uint32_t>(subtable.u32(countAt), UINT16_MAX); ++i) {
            cmnSpend(cmnPrice::FontEntry);
            if (subtable.u16(countAt + 4 + stride * i) == glyph) {
                return i;
            }
        }
        return std::nullopt;
    };
    switch (subtable.u16(0)) {
        // Offsets are stored one after another, and the next one ends the image: ordinal 3 reads
        // those at 20 and 24. Equal offsets give length 0, hence no image.
        case 1: return between(subtable.u32(8 + 4 * ordinal), subtable.u32(12 + 4 * ordinal));
        case 2: return nth(ordinal);
        case 3: return between(subtable.u16(8 + 2 * ordinal), subtable.u16(10 + 2 * ordinal));
        case 4: {
            // Each entry is a glyph and an offset of two bytes each, so the end is the offset in
            // the following entry.
            const auto i = search(8, 4);
            return i ? between(subtable.u16(14 + 4 * *i), subtable.u16(18 + 4 * *i)) : Extent();
        }
        case 5: {
            const auto i = search(20, 2);
            return i ? nth(*i) : Extent();
        }
        default: return {};
    }
}

// Meant for one glyph: the component count grows through the whole drawing and is not reset.
class Strike {
public:
    Strike(cmnByteView record, cmnByteView locations, cmnByteView images)
        : ranges_(locations.from(record.u32(0))), rangeCount_(record.u16(10)), images_(images) {}

    std::optional<Image> imageOf(uint16_t glyph) const {
        // Searches the last glyph of each 8-byte range record, so the start must be checked
        // afterwards. With ranges 10 to 20 and 30 to 40, glyph 25 finds the second and is rejected
        // because that starts at 30.
        const uint32_t index =
            cmnSfntLowerBound(rangeCount_, true, glyph, [&](uint32_t i) { return ranges_.u16(8 * i + 2); });
        if (index == rangeCount_ || glyph < ranges_.u16(8 * index)) {
            return std::nullopt;
        }
        const cmnByteView subtable = ranges_.from(ranges_.u32(8 * index + 4));
        const Extent extent = extentOf(subtable, glyph, glyph - ranges_.u16(8 * index));
        const auto* format = std::ranges::find(kImageFormats, subtable.u16(2), &ImageFormat::number);
        // Only these two index formats hold metrics shared by all their glyphs, at byte 12. An
        // image format without its own metrics can be used with no other.
        const bool indexHasMetrics = subtable.u16(0) == 2 || subtable.u16(0) == 5;
        if (extent.length == 0 || format == std::end(kImageFormats) || (format->headerSize == 0 && !indexHasMetrics)) {
            return std::nullopt;
        }
        const cmnByteView data = images_.sub(subtable.u32(4) + extent.offset, extent.length);
        return Image{*format, format->headerSize ? data : subtable.from(12), data.from(format->headerSize)};
    }

    // With the image's top left corner at a column and row of the bitmap. False when a component is missing.
    bool draw(const Image& image, tvlPoint_t at, int depth, tvlBitmap_t& bitmap) {
        if (image.format.layout != ImageFormat::Components) {
            copyBits(image, at, bitmap);
            return true;
        }
        // Each component is placed relative to its parent, so offsets add up through the levels.
        // The depth and count limits also end a component that contains itself. A failure can
        // leave the bitmap partly painted, and the caller must drop it.
        for (uint32_t i = 0; i < image.data.u16(0); ++i) {
            const cmnByteView component = image.data.sub(2 + 4 * i, 4);
            const std::optional<Image> part = imageOf(component.u16(0));
            if (!part || depth == kMaxDepth || ++componentCount_ > kMaxComponents ||
                !draw(*part, at + tvlPoint_t{component.i8(2), component.i8(3)}, depth + 1, bitmap)) {
                return false;
            }
        }
        return true;
    }

private:
    static void copyBits(const Image& image, tvlPoint_t at, tvlBitmap_t& bitmap) {
        // Byte-aligned rows are padded: a width of 13 takes 16 bits per row, while bit-aligned
        // rows follow each other after 13.
        const int32_t stride =
            image.format.layout == ImageFormat::ByteAligned ? (image.width() + 7) & ~7 : image.width();
        // The full area is charged before clipping, even if little of it is painted.
        cmnSpend(cmnPrice::FontEntry, uint64_t(image.width() * image.height()));
        const int32_t right = std::min<int32_t>(at.x + image.width(), bitmap.width);
        const int32_t bottom = std::min<int32_t>(at.y + image.height(), bitmap.rows);
        for (int32_t y = std::max(at.y, 0); y < bottom; ++y) {
            // Clipping starts at column 0 of the bitmap, not of the image: with at.x of -3, x = 0
            // reads image column 3.
            for (int32_t x = std::max(at.x, 0); x < right; ++x) {
                const uint32_t bit = uint32_t((y - at.y) * stride + x - at.x);
                if (image.data.u8(bit / 8) & 0x80 >> bit % 8) {
                    // Bits are only ever set, so overlapping components merge.
                    bitmap.bits[size_t(y * bitmap.rowBytes + x / 8)] |= uint8_t(0x80 >> x % 8);
                }
            }
        }
    }

    cmnByteView ranges_;
    uint32_t rangeCount_;
    cmnByteView images_;
    int componentCount_ = 0;
};

tvlGlyph_t blankGlyph(const Image& image, uint16_t unitsPerEm, uint8_t ppem, uint32_t rowAlignment) {
    const int32_t advance = image.metrics.u8(4);
    // Converts pixels to font units: 9 pixels at 12 per em and 2048 units give 1536. The lower
    // limit of 1 avoids dividing by zero.
    tvlGlyph_t glyph{.advance = uint16_t(unitsPerEm * advance / std::max<int32_t>(ppem, 1)),
                     .unitsPerEm = unitsPerEm,
                     .deviceAdvance = uint16_t(16 * advance),
                     .advanceVector = {advance * kTvlOne, 0}};
    tvlBitmap_t& bitmap = glyph.bitmap;
    bitmap.width = uint16_t(image.width());
    bitmap.rows = bitmap.height = uint16_t(image.height());
    // Rounds the row up to the alignment, which must not be 0: width 13 with alignment 4 gives 44
    // / 32 * 4 = 4 bytes.
    bitmap.rowBytes = uint16_t((bitmap.width + 8 * rowAlignment - 1) / (8 * rowAlignment) * rowAlignment);
    bitmap.left = 16 * image.metrics.i8(2);
    bitmap.top = 16 * image.metrics.i8(3);
    bitmap.embedded = true;
    bitmap.bits.resize(size_t(bitmap.rowBytes) * bitmap.rows);
    return glyph;
}

}  // namespace

tvlTtBitmaps::tvlTtBitmaps(const tvlTtFace& face) : face_(face) {
    // Locations are useless without images, so both views stay empty unless both tables exist.
    // glyph() then skips the search.
    if (const auto locations = face.table("EBLC"), images = face.table("EBDT"); locations && images) {
        locations_ = *locations;
        images_ = *images;
    }
}

std::optional<cmnByteView> tvlTtBitmaps::findStrike(const tvlFontRequest_t& request, const tvlTransform_t& t) const {
    const bool bold =
        request.embolden > kBoldThreshold || (face_.hasStrokes() && request.strokeWeight > kBoldThreshold);
    // A slant of 10 to 14 degrees.
    const bool oblique = t.m00 > 0 && t.m11 > 0 && t.m10 >= t.m11 * 11555 / 65536 && t.m10 < t.m11 * 16340 / 65536;
    const int style = (bold ? kBoldStrike : 0) | (oblique ? kObliqueStrike : 0);
    for (uint32_t i = 0; i < locations_.u32(4); ++i) {
        cmnSpend(cmnPrice::FontEntry, 2);
        // The offset is computed in 64 bits, so a large strike count cannot wrap it round.
        const cmnByteView record = locations_.sub(8 + uint64_t(kStrikeRecordSize) * i, kStrikeRecordSize);
        // Both sizes must match after rounding, and the depth must be one bit. Strikes are not
        // scaled, and the first match wins. Sizes are single bytes, so nothing above 255 can
        // match.
        if (record.u8(44) == tvlRoundToShort(t.m00) && record.u8(45) == tvlRoundToShort(t.m11) && record.u8(46) == 1 &&
            (record.u8(47) & (kBoldStrike | kObliqueStrike)) == style) {
            return record;
        }
    }
    return std::nullopt;
}

std::optional<tvlGlyph_t> tvlTtBitmaps::glyph(uint16_t index, const tvlFontRequest_t& request,
                                              const tvlTransform_t& transform, uint32_t rowAlignment) const {
    try {
        if (const auto record = locations_.empty() ? std::nullopt : findStrike(request, transform)) {
            // A fresh Strike for each call starts the component count at zero.
            Strike strike(*record, locations_, images_);
            if (const std::optional<Image> image = strike.imageOf(index)) {
                tvlGlyph_t glyph = blankGlyph(*image, face_.unitsPerEm(), record->u8(44), rowAlignment);
                if (strike.draw(*image, {}, 0, glyph.bitmap)) {
                    return glyph;
                }
            }
        }
    } catch (const cmnRangeError&) {
    }
    return std::nullopt;
}
