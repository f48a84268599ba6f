// Where a brush puts an image on the device. Nothing here touches a pixel.
#pragma once

#include "common/cmnGeometry.h"
#include "kernels/pixSurface.h"

// For each side, 0 or 1 pixel.
struct gphImageMargins_t {
    int32_t left = 0, top = 0, right = 0, bottom = 0;

    bool any() const { return *this != gphImageMargins_t{}; }
    friend bool operator==(const gphImageMargins_t&, const gphImageMargins_t&) = default;
};

// The viewbox in image pixels, and the part of it that the image has.
struct gphImageViewbox_t {
    cmnRectF_t whole, clipped;
    pixSize_t imageSize;

    // `clipped`, rounded: at least one pixel, and inside the image.
    cmnRect_t pixels() const;
};

struct gphImagePlacement_t {
    // In device pixels.
    static gphImagePlacement_t onPage(const gphImageViewbox_t& viewbox, const cmnRectF_t& viewport,
                                      const cmnMatrix_t& matrix, const cmnRect_t& clip);
    // Relative to the tile's own box, so that it holds for every position of the tile.
    static gphImagePlacement_t asTile(const gphImageViewbox_t& viewbox, const cmnRectF_t& viewport,
                                      const cmnMatrix_t& matrix, const cmnRect_t& clip, gphImageMargins_t margins);

    // The same on the device, with the pixels of `source` resampled to those of `grid`.
    gphImagePlacement_t ofGrid(const cmnRect_t& grid) const;

    // Nothing is drawn, and the result has no pixels.
    bool isEmpty() const { return clip.isEmpty(); }
    // The pixels of the result, relative to `bounds`: the clip and its borders.
    cmnRect_t area() const {
        return {clip.left - borders.left, clip.top - borders.top, clip.right + borders.right,
                clip.bottom + borders.bottom};
    }
    // Whether there are no more pixels in the source than on the device.
    bool enlarges() const { return clipped.width() * clipped.height() <= boundsF.width() * boundsF.height(); }

    cmnMatrix_t transform;  // from image pixels
    cmnRectF_t clipped;     // the image pixels shown
    cmnRect_t source;       // the same in whole pixels
    cmnRectF_t boundsF;     // the box around what is drawn
    cmnRect_t bounds;       // the same, rounded
    cmnRect_t clip;         // relative to `bounds`, and inside them
    cmnPoint_t pixelOffset;

    gphImageMargins_t margins;  // as asked for
    gphImageMargins_t borders;  // those that lie outside `bounds`, and repeat the edge

    // The outline of what is drawn, in a space where the top-left pixel of `bounds` is `outlineOrigin`.
    cmnPoint_t outline[4];
    pixPoint_t outlineOrigin;

    // When axis-aligned, the transform is a scale, a mirroring of x if `mirror`, and then this clockwise turn.
    bool axisAligned = false;
    bool mirror = false;
    uint32_t angle = 0;
};
