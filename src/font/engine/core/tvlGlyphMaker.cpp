/*
 * Turns the current glyph of a font into a bitmap or outline record that is charged to the glyph
 * pool. An embedded bitmap is returned at once. Otherwise load fills info_, and the later steps
 * change it in place, writing to scratch_ and swapping the two. make sets shift_ first, because
 * flattening, scan area and offsets all depend on it. A filled glyph whose bitmap does not fit
 * falls back to an outline of lines made from the same info_.
 */
#include "font/engine/core/tvlGlyphMaker.h"

#include "font/engine/core/tvlFixed.h"
#include "font/engine/raster/tvlOutlineFilters.h"
#include "font/engine/raster/tvlPen.h"

namespace {

constexpr int64_t kMaxImageSize = 0x3FFFFF - tvlGlyphRecord_t::kHeaderSize;
constexpr uint16_t kMaxEmbolden = 32768;
// An amount of 16384 is one em, so the largest amount, 32768, is two.
constexpr double kEmboldenUnit = 16384;
// Far beyond any glyph that is not broken, and small enough for 32-bit sums of a few coordinates.
constexpr int32_t kMaxCoordinate = 1 << 26;

bool isInRange(const tvlBox_t& box) {
    return std::min(box.xMin, box.yMin) > -kMaxCoordinate && std::max(box.xMax, box.yMax) < kMaxCoordinate;
}

// Outline units to 1/16 pixel.
int32_t toSixteenths(int64_t value, int shift) { return tvlRoundedQuotient(value * 16, 1 << shift); }

// The leftmost pixel is the high bit of its byte. Column 10 is tested in byte 1 of every row with
// the mask 0x80 >> 2 = 0x20. The column must lie within the row's bytes.
bool hasInkInColumn(const tvlBitmap_t& bitmap, size_t column) {
    for (size_t at = column / 8; at < bitmap.bits.size(); at += bitmap.rowBytes) {
        if (bitmap.bits[at] & 0x80 >> column % 8) {
            return true;
        }
    }
    return false;
}

}  // namespace

tvlGlyphRecord_t tvlGlyphMaker::make(const Order_t& order) {
    const tvlFontRequest_t& request = order.request;
    const tvlOutputType type = request.outputType;
    const bool isTrueType = order.font.outlineFormat() == tvlFontFormat::TrueType;
    const tvlTransform_t transform = tvlTransformFromRequest(request, order.font.outlineFormat(), order.turned);
    tvlRequire(type == tvlOutputType::Bitmap || tvlIsOutlineType(type), tvlErr::BadOutputType);
    // Quadratic curves can be had from TrueType outlines alone.
    tvlRequire(isTrueType || type != tvlOutputType::Quadratics, tvlErr::BadOutputType);

    // A strike's glyph goes out as it comes: emboldening, the vertical origin and the escapement
    // below are not applied to it.
    if (type == tvlOutputType::Bitmap && request.m01 == 0) {
        if (auto glyph = order.font.embeddedBitmap(request, transform, order.rowAlignment)) {
            // The size is read before the glyph is moved from, as the record and the pool charge
            // both need it.
            const size_t size = glyph->bitmap.bits.size();
            return {std::move(*glyph), size,
                    glyphPool_.take(tvlGlyphRecord_t::kHeaderSize + size, tvlErr::NoBitmapMemory)};
        }
    }

    shift_ = isTrueType ? 6 : 4;
    load(order, transform);
    // A pen glyph consists of open centre lines, so it has no inside to fill or contour direction
    // to correct. An outline that is not emboldened keeps its curves here.
    if (info_.penSize == 0 && (request.embolden != 0 || !tvlIsOutlineType(type))) {
        flatten();
        if (request.embolden != 0 || transform.smallSize) {
            turnWrongWay(transform.mirrors);
        }
    }
    if (request.embolden != 0) {
        embolden(request.embolden, transform, isTrueType);
    }

    tvlGlyphRecord_t record;
    // This must run before the advance is copied, because it may replace info_.advance with the
    // vertical advance.
    const std::optional<tvlPoint_t> vertical = verticalOrigin(order, transform);
    record.glyph.advance = uint16_t(info_.advance);
    record.glyph.unitsPerEm = info_.unitsPerEm;
    record.glyph.deviceAdvance = info_.deviceAdvance;
    record.glyph.advanceVector = info_.advanceVector;
    if (tvlIsOutlineType(type) || !makeBitmap(order, transform, vertical.value_or(tvlPoint_t()), record)) {
        // The fraction bits count as a negative power of two. With a scaleDown of 0, a TrueType
        // outline gets -6, for its 64 units to the pixel.
        record.glyph.exponent = int16_t(transform.scaleDown - shift_);
        makeOutline(tvlIsOutlineType(type) ? type : tvlOutputType::Lines,
                    vertical && isTrueType ? tvlPoint_t{vertical->x << shift_, vertical->y << shift_}
                                           : tvlPoint_t() - info_.origin,
                    record);
    }
    return record;
}

void tvlGlyphMaker::load(const Order_t& order, const tvlTransform_t& transform) {
    info_.reset();
    order.font.makeGlyph(order.request, transform, info_);
    // The points of a pen glyph are in 16.16, where this limit would be just 1024 pixels, so for
    // those the bounds alone are tested.
    tvlRequire(isInRange(info_.bounds) && (info_.penSize != 0 || isInRange(tvlBoxOf(info_.outline.points))),
               tvlErr::ScaleTooLarge);
}

// Drop-out control and emboldening need to know on which side of a contour the ink is, and in many fonts some or all
// run the wrong way.
void tvlGlyphMaker::turnWrongWay(bool mirrored) {
    const std::vector<bool> wrongWay = tvlFindWrongWay(info_.outline, mirrored);
    for (size_t i = 0; i < wrongWay.size(); ++i) {
        // The flag is flipped and the points keep their order. A contour that was already marked
        // as reversed is turned back.
        info_.outline.contours[i].reversed ^= wrongWay[i];
    }
}

void tvlGlyphMaker::embolden(uint16_t amount, const tvlTransform_t& transform, bool isTrueType) {
    tvlRequire(amount <= kMaxEmbolden, tvlErr::EmboldenTooLarge);
    const double ems = amount / kEmboldenUnit;
    info_.advance += tvlRoundToShort(info_.unitsPerEm * ems);
    tvlPoint_t& advance = info_.advanceVector;
    advance = {tvlFixMul(advance.x, kTvlOne + amount), tvlFixMul(advance.y, kTvlOne + amount)};
    if (info_.deviceAdvance != 0) {
        // Rounds the 16.16 advance to a whole pixel and stores it in sixteenths: 10.5 pixels
        // become 11, then 176.
        info_.deviceAdvance = uint16_t(tvlAdd(advance.x, kTvlOne / 2) >> 16 << 4);
    }

    // TrueType outlines grow slightly less than their 64 units to the pixel would give.
    const double length = ems * (isTrueType ? 63.488 : 16);
    // Both rows of the transform are used, so the ink grows along both design axes even when the
    // text is rotated. An amount of 1024 is 1/16 em; for a PostScript outline with m00 at 20
    // pixels per em, that makes a vector of 20 units, or 1.25 pixels.
    for (const auto& [x, y] : {std::pair(transform.m00, transform.m01), std::pair(transform.m10, transform.m11)}) {
        // A bound moves on the side to which the vector points, so the box keeps enclosing the
        // grown outline.
        const tvlPoint_t vector{tvlRoundToLong(length * x), tvlRoundToLong(length * y)};
        (vector.x < 0 ? info_.bounds.xMin : info_.bounds.xMax) += vector.x;
        (vector.y < 0 ? info_.bounds.yMin : info_.bounds.yMax) += vector.y;
        tvlEmbolden(info_.outline, vector, transform.mirrors, scratch_);
        std::swap(info_.outline, scratch_);
    }
}

void tvlGlyphMaker::flatten() {
    tvlFlatten(info_.outline, 1 << shift_, scratch_);
    std::swap(info_.outline, scratch_);
}

// In whole pixels, how far a glyph of vertical text moves so that it hangs from its origin.
std::optional<tvlPoint_t> tvlGlyphMaker::verticalOrigin(const Order_t& order, const tvlTransform_t& transform) {
    // No value differs from a zero one: without it the outline is moved by its own origin, while a
    // turned TrueType outline with a zero shift stays where it is.
    if (!order.turned) {
        return std::nullopt;
    }
    const tvlFontRequest_t& request = order.request;
    const bool byDefault = order.font.outlineFormat() == tvlFontFormat::TrueType &&
                           !request.options.has(tvlOption::OriginFromDescender | tvlOption::OriginFromTopBearing) &&
                           !request.formatFlags.has(tvlFormatFlag::KeepFontNumber);
    // The top bearing wins when both origin options are set.
    const bool fromBearing = byDefault || request.options.has(tvlOption::OriginFromTopBearing);
    if (!fromBearing && !request.options.has(tvlOption::OriginFromDescender)) {
        return tvlPoint_t();
    }
    if (fromBearing && info_.verticalAdvance != 0) {
        info_.advance = info_.verticalAdvance;
    }
    const int16_t metric = fromBearing ? info_.topSideBearing : info_.descender;
    // With a descender of -200 in an em of 1000 units, x is -0.2 em and y is -(-200 + 1000) / 1000
    // = -0.8 em. The transform then turns both into pixels. An em of 0 units throws.
    const double x = tvlDivide(metric, info_.unitsPerEm);
    const double y = tvlDivide(int16_t(-(metric + info_.unitsPerEm)), info_.unitsPerEm);
    return tvlPoint_t{tvlRoundToLong(y * transform.m10 + x * transform.m00),
                      tvlRoundToLong(y * transform.m11 + x * transform.m01)};
}

// The pixels whose centres can lie within the bounds.
tvlScanArea_t tvlGlyphMaker::scanArea(const tvlTransform_t& transform, uint32_t rowAlignment) const {
    const tvlBox_t& box = info_.bounds;
    const int32_t pixel = 1 << shift_;
    const int32_t half = pixel / 2;
    tvlScanArea_t area{.shift = shift_, .mirrored = transform.mirrors};
    // The offset moves the box by whole pixels so that the area starts at 0. For TrueType bounds
    // from 70 to 200 in x, it is -((70 + 32) & -64) = -64, and the width is (200 - 64 + 32) >> 6 =
    // 2, for the centres at 96 and 160.
    area.offset = {-((box.xMin + half) & -pixel), (half - box.yMin) & -pixel};
    area.width = (box.xMax + area.offset.x + half) >> shift_;
    area.height = (box.yMax + area.offset.y + half) >> shift_;
    // A stroke that misses every centre still needs a pixel for drop-out control to ink.
    if (area.width == 0 && box.xMin != box.xMax) {
        area.width = 1;
    }
    if (area.height == 0 && box.yMin != box.yMax) {
        area.height = 1;
    }
    if (info_.penSize != 0) {
        ++area.width;
        ++area.height;
    }
    // One more column than the width takes the marks of crossings on the right edge.
    area.rowBytes = (area.width / int32_t(8 * rowAlignment) + 1) * int32_t(rowAlignment);
    // The strict limit leaves room for one more column or row in the bitmap's 16-bit fields, which
    // makeBitmap may add. A width of 32 at an alignment of 4 has (32 / 32 + 1) * 4 = 8 bytes to
    // the row, so column 32 exists.
    tvlRequire(std::max(area.width, area.height) < UINT16_MAX && int64_t(area.rowBytes) * area.height <= kMaxImageSize,
               tvlErr::BitmapTooLarge);
    return area;
}

// False for a glyph whose pixels take more memory or work than there is. Its outline still serves.
bool tvlGlyphMaker::makeBitmap(const Order_t& order, const tvlTransform_t& transform, tvlPoint_t shift,
                               tvlGlyphRecord_t& record) try {
    // Read as a signed number, a positive escapement replaces the font's advance. This comes
    // before the test for contours so that blank glyphs get it too.
    if (int16_t(order.escapement) > 0) {
        record.glyph.advance = order.escapement;
    }
    if (info_.outline.contours.empty()) {
        record.block = glyphPool_.take(tvlGlyphRecord_t::kHeaderSize, tvlErr::NoBitmapMemory);
        return true;
    }
    const tvlScanArea_t area = scanArea(transform, order.rowAlignment);
    tvlBitmap_t& bitmap = record.glyph.bitmap;
    bitmap.width = uint16_t(area.width);
    bitmap.height = uint16_t(area.height);
    bitmap.rows = uint16_t(area.height + (info_.penSize != 0));
    bitmap.rowBytes = uint16_t(area.rowBytes);
    // The position is in sixteenths of a pixel: a TrueType glyph with its origin at 0 and an
    // offset of -64 gets 64 * 16 / 64 = 16, one pixel. The vertical shift is in whole pixels,
    // hence the shift by 4.
    bitmap.left = tvlAdd(toSixteenths(-(int64_t(info_.origin.x) + area.offset.x), shift_), shift.x << 4);
    bitmap.top =
        tvlAdd(toSixteenths((int64_t(area.height) << shift_) - info_.origin.y - area.offset.y, shift_), shift.y << 4);

    record.size = size_t(bitmap.rowBytes) * bitmap.rows;
    // The charge comes before the bits are allocated, so a refused image costs no memory. It may
    // evict cached glyphs.
    record.block = glyphPool_.take(tvlGlyphRecord_t::kHeaderSize + record.size, tvlErr::NoBitmapMemory);
    bitmap.bits.resize(record.size);

    if (info_.penSize != 0) {
        tvlDrawStrokes(info_.outline, info_.penSize, transform.emPixels,
                       {info_.bounds.xMin >> shift_, info_.bounds.yMax >> shift_}, bitmap);
    } else {
        scanConverter_.draw(info_.outline, area, transform.smallSize, bitmap.bits);
        // Drop-out control may have put a thin stroke on the right edge there.
        bitmap.width += hasInkInColumn(bitmap, bitmap.width);
    }
    return true;
} catch (const tvlFailure& failure) {
    const tvlErr status = failure.status();
    // The centre lines of a pen glyph cannot stand in for a filled outline, so its failures are
    // passed on, as are those that have nothing to do with size.
    if (info_.penSize != 0 || (status != tvlErr::NoBitmapMemory && status != tvlErr::BitmapTooLarge)) {
        throw;
    }
    record.glyph.bitmap = {};
    // Gives back the bitmap's bytes before makeOutline takes a block of its own.
    record.block = {};
    return false;
}

void tvlGlyphMaker::makeOutline(tvlOutputType type, tvlPoint_t offset, tvlGlyphRecord_t& record) {
    if (type == tvlOutputType::Lines) {
        flatten();
    }
    for (tvlPoint_t& point : info_.outline.points) {
        point = point + offset;
    }
    if (type == tvlOutputType::Cubics) {
        tvlToCubics(info_.outline, scratch_);
        std::swap(info_.outline, scratch_);
    }
    const tvlOutline_t& outline = info_.outline;
    const tvlBox_t& box = info_.bounds;
    // The charge counts 1 byte for a segment, 8 for a point and 20 for a contour: 4 segments, 10
    // points and one contour make 4 + 80 + 20 = 104.
    record.size = outline.segments.size() + 8 * outline.points.size() + 20 * outline.contours.size();
    record.block = glyphPool_.take(tvlGlyphRecord_t::kHeaderSize + record.size, tvlErr::NoOutlineMemory);
    record.glyph.kind = tvlGlyphKind::Outline;
    // The outline is copied, not moved, so that info_ keeps its memory for the next glyph.
    record.glyph.outline = outline;
    record.glyph.bounds = {tvlAdd(box.xMin, offset.x), tvlAdd(box.yMin, offset.y), tvlAdd(box.xMax, offset.x),
                           tvlAdd(box.yMax, offset.y)};
}
