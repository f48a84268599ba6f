/*
 * Draws stroked paths straight into a bitmap by stamping a square pen at the pixels they pass
 * through. Curves are halved until they are nearly flat and then drawn as lines, and lines are
 * sampled at pixel centres along both axes. Coordinates are 16.16 pixels with y upwards, and
 * become bitmap rows only when a dot is set. One step counter covers all strokes of a call and
 * bounds the total work.
 */
#include "font/engine/raster/tvlPen.h"

#include "common/cmnWorkMeter.h"
#include "font/engine/core/tvlFixed.h"
#include "font/engine/raster/tvlOutlineFilters.h"

namespace {

constexpr int32_t kHalfPixel = kTvlOne / 2;
constexpr int32_t kMaxSteps = 1 << 20;

// The pixels whose centres lie between two coordinates.
struct Centres {
    // Both ends are inclusive. From 0.25 to 0.75 gives pixel 0 alone, while 0.6 to 1.4 gives first
    // 1 and last 0, which is empty.
    Centres(int32_t a, int32_t b)
        : first(int32_t((int64_t(std::min(a, b)) + kHalfPixel - 1) >> 16)),
          last(int32_t((int64_t(std::max(a, b)) - kHalfPixel) >> 16)) {}

    bool empty() const { return first > last; }

    int32_t first, last;
};

// Whether two points are within the same thousandth of a pixel or so.
bool coincide(tvlPoint_t a, tvlPoint_t b) { return a.x >> 6 == b.x >> 6 && a.y >> 6 == b.y >> 6; }

class Pen {
public:
    // The tolerance grows with the em: at 100 pixels it is 25600, or about 0.39 of a pixel.
    Pen(int size, int32_t emPixels, tvlPoint_t topLeft, tvlBitmap_t& bitmap)
        : size_(size), flatness_(256 * emPixels), topLeft_(topLeft), bitmap_(bitmap) {}

    void line(tvlPoint_t from, tvlPoint_t to) {
        const bool meetsCentre = !Centres(from.x, to.x).empty() || !Centres(from.y, to.y).empty();
        // So short a line becomes a single dot, with no slope taken from tiny differences. If it
        // meets no centre and has some length, the sweeps below plot nothing.
        if (from == to || (meetsCentre && coincide(from, to))) {
            dot(from.x >> 16, from.y >> 16);
            return;
        }
        // One pass along each axis keeps both steep and shallow lines connected.
        sweep(from, to, [this](int32_t x, int32_t y) { dot(x, y); });
        // The coordinates are swapped on the way in and swapped back in the callback, so that
        // sweep steps along y.
        sweep({from.y, from.x}, {to.y, to.x}, [this](int32_t y, int32_t x) { dot(x, y); });
    }

    void quad(tvlPoint_t from, tvlPoint_t control, tvlPoint_t to) {
        spend();
        // Ends the halving for a curve that has shrunk to a point, even if that point sits on a
        // pixel centre.
        if (coincide(from, control) && coincide(from, to)) {
            dot(from.x >> 16, from.y >> 16);
            return;
        }
        const tvlPoint_t hull[] = {from, control, to};
        const tvlBox_t box = tvlBoxOf(hull);
        // The curve stays within the box of its three points, so with no centre in either
        // direction its lines would plot nothing.
        if (Centres(box.xMin, box.xMax).empty() && Centres(box.yMin, box.yMax).empty()) {
            return;
        }
        const tvlPoint_t left = tvlMidpoint(from, control);
        const tvlPoint_t right = tvlMidpoint(control, to);
        const tvlPoint_t middle = tvlMidpoint(left, right);
        const tvlPoint_t bulge = middle - tvlMidpoint(from, to);
        const int64_t x = tvlAbs(bulge.x), y = tvlAbs(bulge.y);
        // Estimates the length of the bulge without a square root: 900 by 300 counts as 900 + 100
        // = 1000.
        if (std::max(x, y) + std::min(x, y) / 3 <= flatness_) {
            line(from, middle);
            line(middle, to);
        } else {
            quad(from, left, middle);
            quad(middle, right, to);
        }
    }

private:
    void spend() {
        cmnSpend(cmnPrice::FontPoint);
        // Halvings of curves and dots draw on the same allowance, and dots off the bitmap count
        // too.
        tvlRequire(++steps_ <= kMaxSteps, tvlErr::BitmapTooLarge);
    }

    // Plots the line at every pixel centre in x.
    template <class Plot>
    static void sweep(tvlPoint_t from, tvlPoint_t to, Plot plot) {
        // Avoids a division by zero; the sweep along the other axis draws such a line.
        if (from.x == to.x) {
            return;
        }
        if (from.x > to.x) {
            std::swap(from, to);
        }
        const Centres columns(from.x, to.x);
        const int32_t slope = tvlFixDiv(tvlSub(to.y, from.y), tvlSub(to.x, from.x));
        // Starts at the height of the first centre, not of the end point. From (0,0) to (2,1) the
        // slope is 0.5, so columns 0 and 1 are met at heights 0.25 and 0.75, both in row 0.
        int32_t y = tvlAdd(from.y, tvlFixMul(tvlSub(tvlAdd(columns.first << 16, kHalfPixel), from.x), slope));
        for (int32_t x = columns.first; x <= columns.last; ++x, y = tvlAdd(y, slope)) {
            plot(x, y >> 16);
        }
    }

    void dot(int32_t x, int32_t y) {
        spend();
        const int32_t left = x - topLeft_.x - size_ / 2;
        // Turns y upwards into rows downwards. A pen of 3 reaches one pixel to each side, and a
        // pen of 2 covers columns x - 1 and x.
        const int32_t top = topLeft_.y - y - (size_ - 1) / 2;
        // A dot that is partly outside is left out whole, so the loops below need no clipping.
        if (left < 0 || top < 0 || left + size_ > bitmap_.width || top + size_ > bitmap_.rows) {
            return;
        }
        for (int32_t row = 0; row < size_; ++row) {
            // The largest pen loses its four corner pixels, which rounds it.
            const int32_t corner = size_ == kTvlMaxPenSize && (row == 0 || row == size_ - 1);
            for (int32_t column = left + corner; column < left + size_ - corner; ++column) {
                // The leftmost pixel is the high bit: column 10 is bit 0x20 of byte 1.
                bitmap_.bits[size_t(top + row) * bitmap_.rowBytes + size_t(column >> 3)] |=
                    uint8_t(0x80 >> (column & 7));
            }
        }
    }

    int32_t size_;
    int32_t flatness_;
    tvlPoint_t topLeft_;
    tvlBitmap_t& bitmap_;
    int32_t steps_ = 0;
};

}  // namespace

void tvlDrawStrokes(const tvlOutline_t& strokes, int penSize, int32_t emPixels, tvlPoint_t topLeft,
                    tvlBitmap_t& bitmap) {
    Pen pen(penSize, emPixels, topLeft, bitmap);
    // An even pen has no middle pixel; this centres it on the path.
    const tvlPoint_t offset = penSize % 2 == 0 ? tvlPoint_t{kHalfPixel, kHalfPixel} : tvlPoint_t();
    for (const tvlContourHeader_t& contour : strokes.contours) {
        tvlForEachSegment(strokes, contour, [&](tvlSegment segment, const tvlPoint_t* p) {
            if (segment == tvlSegment::Line) {
                pen.line(p[0] + offset, p[1] + offset);
            } else {
                // Anything but a line is read as a quadratic with three points, so strokes must
                // not contain cubics.
                pen.quad(p[0] + offset, p[1] + offset, p[2] + offset);
            }
        });
    }
}
