#include "font/engine/raster/tvlScanConverter.h"

#include <optional>

#include "common/cmnWorkMeter.h"
#include "font/engine/core/tvlFixed.h"
#include "font/engine/raster/tvlOutlineFilters.h"

namespace {

// Crossings and pixels of runs; a thousand times what the largest real glyph has.
constexpr int64_t kMaxWork = 1 << 24;

// A one-bit image addressed by rows from the bottom.
class BitRows {
public:
    BitRows(std::span<uint8_t> bytes, int32_t rowBytes) : bytes_(bytes), rowBytes_(size_t(rowBytes)) {}

    void toggle(int32_t row, int32_t column) { byteOf(row, column) ^= bitOf(column); }
    void set(int32_t row, int32_t column) { byteOf(row, column) |= bitOf(column); }

private:
    static uint8_t bitOf(int32_t column) { return uint8_t(0x80 >> (column & 7)); }
    uint8_t& byteOf(int32_t row, int32_t column) {
        return bytes_[bytes_.size() - size_t(row + 1) * rowBytes_ + size_t(column >> 3)];
    }

    std::span<uint8_t> bytes_;
    size_t rowBytes_;
};

// Drop-out control for one contour. Every left edge inks its own pixel, and wherever the contour passes along the
// underside of the ink, the row above is inked from one crossing to the next. Where a stroke is at least a pixel
// thick, these pixels are ink anyway.
class Connector {
public:
    // `pixels` has one row more than the image.
    Connector(BitRows pixels, bool reversed, int64_t& work) : pixels_(pixels), reversed_(reversed), work_(work) {}

    // `rowAbove` is the row above the stretch of the contour that led here.
    void cross(int32_t row, int32_t column, bool isLeftEdge, int32_t rowAbove) {
        const Crossing crossing{row, column, isLeftEdge};
        if (start_) {
            join(column, rowAbove);
            stamp(crossing);
        } else {
            start_ = {column, rowAbove};
            first_ = crossing;
        }
        column_ = column;
        last_ = crossing;
        ++crossings_;
    }

    // A point of a segment that crosses no scanline.
    void pass(int32_t column, int32_t rowAbove) {
        if (start_) {
            join(column, rowAbove);
        } else {
            start_ = {column, rowAbove};
        }
        column_ = column;
    }

    void close() {
        if (start_) {
            join(start_->x, start_->y);
        }
        if (first_) {
            stamp(*first_);
        }
    }

    // Whether the contour is so small that it was nothing but tips.
    bool isLost() const { return start_ && isUpright_ && crossings_ <= 4; }
    void inkDot() { pixels_.set(first_ ? first_->row : start_->y, column_); }

private:
    struct Crossing {
        int32_t row, column;
        bool isLeftEdge;
    };

    void join(int32_t column, int32_t row) {
        isUpright_ = isUpright_ && column == column_;
        const int32_t end = reversed_ ? column : column_;
        for (int32_t x = reversed_ ? column_ : column; x < end; ++x, ++work_) {
            pixels_.set(row, x);
        }
    }

    // Where the contour turns within one pixel, the tip that its left edge has set is taken back.
    void stamp(const Crossing& crossing) {
        if (crossing.isLeftEdge) {
            pixels_.set(crossing.row, crossing.column);
        }
        if (last_ && last_->column == crossing.column && last_->isLeftEdge != crossing.isLeftEdge) {
            pixels_.toggle(crossing.row, crossing.column);
        }
    }

    BitRows pixels_;
    bool reversed_;
    int64_t& work_;
    std::optional<tvlPoint_t> start_;  // The column and the row above of the first point heard of.
    std::optional<Crossing> first_;    // That point, when it is a crossing; it is stamped last.
    std::optional<Crossing> last_;
    int32_t column_ = 0;
    bool isUpright_ = true;  // All in one column.
    int crossings_ = 0;
};

// Finds where an outline crosses the scanlines through the pixel centres. Rows count upwards from 0; a crossing's
// column is that of the first pixel whose centre lies to its right.
class Tracer {
public:
    // `freeBytes` bounds the edges.
    Tracer(const tvlScanArea_t& area, tvlEdgeTable_t& edges, size_t freeBytes, std::optional<BitRows> secondary)
        : area_(area), half_(1 << (area.shift - 1)), edges_(edges), freeBytes_(freeBytes), secondary_(secondary) {}

    void trace(const tvlOutline_t& outline) {
        for (const tvlContourHeader_t& contour : outline.contours) {
            traceContour(outline.pointsOf(contour), contour.reversed != area_.mirrored);
        }
    }

private:
    void traceContour(std::span<const tvlPoint_t> points, bool reversed) {
        std::optional<Connector> connector;
        if (secondary_) {
            connector.emplace(*secondary_, reversed, work_);
        }
        // With half a pixel added, the scanline of row r lies at y = (r + 1) pixels and columns need no rounding.
        const tvlPoint_t offset = area_.offset + tvlPoint_t{half_, half_};
        bool upwards = false;
        for (size_t i = 1; i < points.size(); ++i) {
            if (points[i].y == points[i - 1].y) {
                continue;
            }
            if (upwards != (points[i].y > points[i - 1].y)) {
                closeEdge(upwards);
                upwards = !upwards;
            }
            const int64_t before = work_;
            traceLine(points[i - 1] + offset, points[i] + offset, upwards != reversed, connector);
            cmnSpend(cmnPrice::FontPoint);
            cmnSpend(cmnPrice::Crossing, uint64_t(work_ - before));
            tvlRequire(work_ <= kMaxWork, tvlErr::BitmapTooLarge);
        }
        closeEdge(upwards);
        if (connector) {
            connector->close();
            // A full stop may lie between the centres of the pixels. Lesser specks are flaws of the font.
            const double quarterPixel = double(half_) * half_;
            if (connector->isLost() && (reversed ? 1 : -1) * tvlAreaOf(points) >= quarterPixel) {
                connector->inkDot();
            }
        }
    }

    void closeEdge(bool upwards) {
        edges_.closeEdge(upwards);
        tvlRequire(edges_.size() <= freeBytes_, tvlErr::NoBitmapMemory);
    }

    int32_t rowAbove(int32_t y) const { return std::clamp(y >> area_.shift, 0, area_.height); }
    int32_t columnOf(int64_t x) const { return int32_t(std::clamp<int64_t>(x >> area_.shift, 0, area_.width)); }

    void traceLine(tvlPoint_t from, tvlPoint_t to, bool isLeftEdge, std::optional<Connector>& connector) {
        const int32_t firstBand = rowAbove(from.y);
        const int32_t count = std::abs(rowAbove(to.y) - firstBand);
        if (count == 0) {
            if (connector) {
                connector->pass(columnOf(tvlMidpoint(from, to).x), firstBand);
            }
            return;
        }
        work_ += count;
        const bool upwards = to.y > from.y;
        int32_t row = upwards ? firstBand : firstBand - 1;

        // x is from.x + floor(dx * distance / dy), stepped with its remainder.
        const int64_t dx = to.x - from.x;
        const int64_t dy = tvlAbs(to.y - from.y);
        const int64_t first = dx * tvlAbs((int64_t(row + 1) << area_.shift) - from.y);
        int64_t x = from.x + cmnFloorDiv(first, dy);
        int64_t remainder = cmnFloorMod(first, dy);
        const int64_t step = count > 1 ? cmnFloorDiv(dx << area_.shift, dy) : 0;
        const int64_t stepRemainder = (dx << area_.shift) - step * dy;
        for (int32_t i = 0; i < count; ++i, row += upwards ? 1 : -1) {
            edges_.add(row, columnOf(x));
            if (connector) {
                connector->cross(row, columnOf(x), isLeftEdge, upwards ? row : row + 1);
            }
            remainder += stepRemainder;
            const bool carry = remainder >= dy;
            remainder -= carry ? dy : 0;
            x += step + carry;
        }
    }

    const tvlScanArea_t& area_;
    int32_t half_;
    tvlEdgeTable_t& edges_;
    size_t freeBytes_;
    std::optional<BitRows> secondary_;
    int64_t work_ = 0;
};

// A pixel becomes ink when an odd number of marks lie at or to the left of it. Every row has an even number.
void tvlParityFill(std::span<uint8_t> image) {
    uint32_t carry = 0;
    for (uint8_t& byte : image) {
        uint32_t bits = byte;
        bits ^= bits >> 1;
        bits ^= bits >> 2;
        bits ^= bits >> 4;
        byte = uint8_t(bits ^ carry);
        carry = byte & 1 ? 0xFF : 0;
    }
}

// The secondary buffer's extra row, above the image, falls into the top row.
void tvlMergeSecondary(std::span<const uint8_t> secondary, size_t rowBytes, std::span<uint8_t> image) {
    for (size_t i = 0; i < image.size(); ++i) {
        image[i] |= secondary[rowBytes + i] | (i < rowBytes ? secondary[i] : 0);
    }
}

}  // namespace

void tvlScanConverter::draw(const tvlOutline_t& outline, const tvlScanArea_t& area, bool smallSize,
                            std::span<uint8_t> image) {
    cmnSpend(cmnPrice::Byte, image.size());
    const size_t rowBytes = size_t(area.rowBytes);
    tvlPool::Block block;
    std::optional<BitRows> secondary;
    if (smallSize) {
        block = tempPool_.take(image.size() + rowBytes, tvlErr::NoBitmapMemory);
        secondary_.assign(image.size() + rowBytes, 0);
        secondary.emplace(secondary_, area.rowBytes);
    }
    edges_.clear();
    Tracer(area, edges_, tempPool_.freeBytes(), secondary).trace(outline);
    BitRows marks(image, area.rowBytes);
    edges_.walk(area.height, [&](int32_t row, int32_t column) { marks.toggle(row, column); });
    tvlParityFill(image);
    if (smallSize) {
        tvlMergeSecondary(secondary_, rowBytes, image);
    }
}
