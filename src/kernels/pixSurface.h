// How the raster kernels see pixels.
//
// A plane is rows of pixels of one depth. At 1 to 4 bits per pixel a row is a
// string of bits, leftmost pixel in the most significant bits of the first
// byte; at 8 bits and above a pixel is whole bytes in native sample order.
// Strides are in bytes and may be negative. Rectangles exclude their right and
// bottom edge; an empty one changes nothing.
//
// The records own nothing. Kernels keep no state, so any thread may call them,
// and they clip nothing: the caller guarantees that every plane and mask holds
// the pixels asked for. In return a kernel touches only bytes that hold such
// pixels, at any alignment.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

struct pixPoint_t {
    int32_t x = 0;
    int32_t y = 0;
};

struct pixSize_t {
    int32_t width = 0;
    int32_t height = 0;
};

// Rows that a kernel reads. Where a kernel says so, a stride of 0 marks one
// value that stands for every pixel.
struct pixConstRows_t {
    const uint8_t* bits = nullptr;
    ptrdiff_t stride = 0;

    const uint8_t* row(ptrdiff_t y) const { return bits + y * stride; }
    bool isConstant() const { return stride == 0; }
};

// Rows that a kernel writes.
struct pixRows_t {
    uint8_t* bits = nullptr;
    ptrdiff_t stride = 0;

    uint8_t* row(ptrdiff_t y) const { return bits + y * stride; }
    operator pixConstRows_t() const { return {bits, stride}; }
};

// A 1-bit plane whose set bits select the pixels to write.
using pixCoverageMask_t = pixConstRows_t;

// A run-length mask laid over a rectangle. Each row starts uncovered and switches at each of its transitions.
struct pixRunCoverage_t {
    const uint32_t* rowEnds = nullptr;  // for each row, the number of transitions up to and including it
    const uint16_t* transitions = nullptr;
    pixPoint_t point;  // the pixel over the rectangle's top-left pixel; not negative
};

// What is covered of a rectangle: the pixels that both the mask and the runs select, as far as there are any.
struct pixCoverage_t {
    pixCoverageMask_t mask;
    pixPoint_t point;  // the mask pixel over the rectangle's top-left pixel; not negative
    pixRunCoverage_t runs{};

    bool coversAll() const { return !mask.bits && !runs.rowEnds; }

    // An aligned mask starts at the rectangle's top row and at the multiple of 32 at or left of its left edge.
    static pixCoverage_t aligned(pixCoverageMask_t mask, int32_t left) { return {mask, {left & 31, 0}}; }
};

// The colours of an indexed source, as finished destination pixels. There is an
// entry for every 8-bit index, so no index in a file can reach past the table.
class pixPalette_t {
public:
    static constexpr size_t kEntryCount = 256;

    // Every entry starts as the pixel `black`, or as zero bytes without one.
    explicit pixPalette_t(size_t pixelBytes, const void* black = nullptr);

    // Copies pixelBytes() bytes. An index past the table is ignored.
    void set(size_t index, const void* pixel);

    size_t pixelBytes() const { return pixelBytes_; }
    const uint8_t* entry(size_t index) const { return entries_.data() + index * pixelBytes_; }

private:
    size_t pixelBytes_;
    std::vector<uint8_t> entries_;
};

// A plane with its size and depth. Only bltRop reads the origin and the
// palette.
struct pixSurface_t {
    uint8_t* bits = nullptr;  // row 0
    ptrdiff_t stride = 0;
    int32_t originX = 0;
    int32_t originY = 0;
    int32_t width = 0;
    int32_t height = 0;
    int32_t bitsPerPixel = 0;
    const pixPalette_t* palette = nullptr;

    uint8_t* row(ptrdiff_t y) const { return bits + y * stride; }
    pixRows_t rows() const { return {bits, stride}; }
};
