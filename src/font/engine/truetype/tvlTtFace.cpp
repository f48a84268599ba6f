#include "font/engine/truetype/tvlTtFace.h"

#include <bit>

#include "font/engine/core/tvlFixed.h"
#include "font/engine/truetype/tvlTtBitReader.h"

namespace {

constexpr uint32_t kHeadMagic = 0x5F0F3CF5;
constexpr uint16_t kHeadWholePixelEm = 0x8;

constexpr uint16_t kStrokeFormat = 0x9655;
constexpr uint16_t kOldStrokeFormat = 0x9654;
constexpr uint16_t kPackedFormat = 0x0602;
constexpr uint16_t kOldPackedFormat = 0x0202;

cmnSfntDirectory directoryOf(cmnByteView file, uint32_t faceIndex) {
    tvlRequire(file.data(), tvlErr::NoFontData);
    const std::optional<uint32_t> offset = cmnSfntFaceOffset(file, faceIndex);
    tvlRequire(offset.has_value(), tvlErr::BadFaceIndex);
    tvlRequire(file.has(*offset, cmnSfntDirectory::kHeaderSize), tvlErr::BadDirectory);
    const cmnSfntDirectory directory(file, *offset);
    tvlRequire(file.has(*offset, cmnSfntDirectory::kHeaderSize + cmnSfntDirectory::kRecordSize * directory.count()),
               tvlErr::BadDirectory);
    return directory;
}

uint32_t readField(cmnByteView table, uint64_t position, uint32_t bits) {
    tvlRequire(bits <= 32, tvlErr::OutsideFontData);
    tvlTtBitReader reader(table, position);
    const uint32_t value = reader.read(bits);
    tvlRequire(!reader.overran(), tvlErr::OutsideFontData);
    return value;
}

// After a header of bias and width for the bearings and for the advances, the table is laid out as the plain one.
tvlTtMetric_t packedMetric(const cmnSfntMetrics_t& metrics, uint32_t glyph) {
    const cmnByteView header = metrics.table;
    const uint32_t bearingBits = header.u16(2);
    const uint32_t advanceBits = header.u16(6);
    const uint32_t pair = std::min(glyph, std::max(metrics.longCount, 1u) - 1);
    const uint64_t advance = 64 + uint64_t(advanceBits + bearingBits) * pair;
    const uint64_t bearing = advance + advanceBits + uint64_t(bearingBits) * (glyph - pair);
    return {uint16_t(readField(metrics.table, advance, advanceBits) + header.u16(4)),
            int16_t(readField(metrics.table, bearing, bearingBits) + header.u16(0))};
}

}  // namespace

tvlTtFace::tvlTtFace(cmnByteView file, uint32_t faceIndex) : file_(file), directory_(directoryOf(file, faceIndex)) {
    tvlRequire(directory_.find(cmnTag("glyf")) || directory_.find(cmnTag("CFF ")), tvlErr::NoOutlineTable);
    readHead();
    const cmnByteView hhea = required("hhea");
    descender_ = hhea.i16(6);
    horizontal_ = {openTable("hmtx").value_or(cmnByteView()), hhea.u16(34)};
    if (const auto vhea = openTable("vhea"); vhea && vhea->has(34, 2)) {
        vertical_ = {openTable("vmtx").value_or(cmnByteView()), vhea->u16(34)};
    }
    readLimits();
    glyf_ = table("glyf").value_or(cmnByteView());
    loca_ = openTable("loca").value_or(cmnByteView());
    olst_ = table("olst").value_or(cmnByteView());
}

std::optional<cmnByteView> tvlTtFace::table(const char (&tag)[5]) const {
    const auto record = directory_.find(cmnTag(tag));
    return record && record->length ? std::optional(file_.clipped(record->offset, record->length)) : std::nullopt;
}

std::optional<cmnByteView> tvlTtFace::openTable(const char (&tag)[5]) const {
    const auto record = directory_.find(cmnTag(tag));
    return record && record->length ? std::optional(file_.clipped(record->offset, file_.size())) : std::nullopt;
}

cmnByteView tvlTtFace::required(const char (&tag)[5]) const {
    const std::optional<cmnByteView> found = openTable(tag);
    tvlRequire(found.has_value(), tvlErr::MissingTable);
    return *found;
}

void tvlTtFace::readHead() {
    const cmnByteView head = required("head");
    const uint16_t format = head.u16(52);
    if (format >> 8 == kOldPackedFormat >> 8 || (format >> 8 == kPackedFormat >> 8 && format >= kPackedFormat)) {
        tvlRequire(format == kPackedFormat || format == kOldPackedFormat, tvlErr::BadGlyphDataFormat);
        glyphFormat_ = tvlTtGlyphFormat::PackedStrokes;
    } else if (format == kStrokeFormat || format == kOldStrokeFormat) {
        glyphFormat_ = tvlTtGlyphFormat::Strokes;
    }
    obsolete_ = format == kOldPackedFormat || format == kOldStrokeFormat;

    tvlRequire(head.u32(12) == kHeadMagic, tvlErr::BadMagic);
    wholePixelEm_ = head.u16(16) & kHeadWholePixelEm;
    unitsPerEm_ = head.u16(18);
    tvlRequire(unitsPerEm_ != 0, tvlErr::DivisionByZero);
    longLoca_ = head.u16(50) != 0;
}

void tvlTtFace::readLimits() {
    const cmnByteView maxp = required("maxp");
    limits_.glyphs = maxp.u16(4);
    if (!table("CFF ")) {
        limits_ = {maxp.u16(4),  maxp.u16(6),  maxp.u16(8),  maxp.u16(16), maxp.u16(18),
                   maxp.u16(20), maxp.u16(22), maxp.u16(24), maxp.u16(28)};
    }
}

uint32_t tvlTtFace::location(uint32_t index) const {
    if (longLoca_ && glyphFormat_ == tvlTtGlyphFormat::PackedStrokes) {
        const uint32_t bits = uint32_t(std::bit_width(glyf_.size() + 1));
        return readField(loca_, uint64_t(bits) * index, bits);
    }
    return cmnSfntLocation(loca_, longLoca_, index);
}

cmnByteView tvlTtFace::glyphData(uint32_t glyph) const {
    tvlRequire(glyph < limits_.glyphs, tvlErr::BadGlyphIndex);
    tvlRequire(!loca_.empty(), tvlErr::MissingTable);
    const uint32_t start = location(glyph);
    const uint32_t length = location(glyph + 1) - start;
    if (length == 0) {
        return {};
    }
    tvlRequire(glyf_.has(start, length), tvlErr::MissingTable);
    return glyf_.sub(start, length);
}

tvlTtMetric_t tvlTtFace::metric(const cmnSfntMetrics_t& metrics, uint32_t glyph, bool withBearing) const {
    tvlRequire(!metrics.table.empty(), tvlErr::MissingTable);
    if (glyphFormat_ == tvlTtGlyphFormat::PackedStrokes) {
        return packedMetric(metrics, glyph);
    }
    return {metrics.advance(glyph), withBearing ? metrics.bearing(glyph) : int16_t(0)};
}

bool tvlTtFace::isOutlineGlyph(uint32_t glyph) const {
    tvlRequire(!olst_.empty(), tvlErr::MissingTable);
    const auto listed = [this](uint32_t i) { return olst_.u16(2 + 2 * i); };
    const uint32_t index = cmnSfntLowerBound(olst_.u16(0), true, glyph, listed);
    return index < olst_.u16(0) && listed(index) == glyph;
}

cmnFlags<tvlFontStyle> tvlTtFace::style() const {
    constexpr uint16_t kSansSerifClass = 8;
    cmnFlags<tvlFontStyle> style = pitchStyle();
    if (const auto os2 = table("OS/2"); os2 && os2->has(0, 64)) {
        style.set(tvlFontStyle::Bold, os2->u16(62) & 0x20);
        style.set(tvlFontStyle::Italic, os2->u16(62) & 0x01);
        style.set(tvlFontStyle::SansSerif, os2->u8(30) == kSansSerifClass || os2->u16(30) == kSansSerifClass);
    } else if (const auto pclt = table("PCLT"); pclt && pclt->has(0, 53)) {
        const int serifStyle = pclt->u8(52) & 63;
        style.set(tvlFontStyle::Bold, pclt->u8(50) != 0);
        style.set(tvlFontStyle::Italic, pclt->u8(15) & 0x3);
        style.set(tvlFontStyle::SansSerif, serifStyle <= 1 || serifStyle == 9);
    }
    return style;
}

// The pitch is that of 12-point type, in characters to the inch. The first three glyphs are not characters.
cmnFlags<tvlFontStyle> tvlTtFace::pitchStyle() const {
    const auto post = table("post");
    if (!post || !post->has(12, 4) || post->u32(12) == 0) {
        return {};
    }
    for (uint32_t glyph = 3; glyph < horizontal_.longCount && horizontal_.table.has(4 * glyph, 2); ++glyph) {
        if (const uint16_t width = horizontal_.advance(glyph)) {
            const int32_t pitch = tvlFixMulDiv(6, unitsPerEm_, width);
            return pitch == 10   ? tvlFontStyle::TenPitch
                   : pitch == 12 ? tvlFontStyle::TwelvePitch
                                 : cmnFlags<tvlFontStyle>();
        }
    }
    return tvlFontStyle::FixedPitch;
}
