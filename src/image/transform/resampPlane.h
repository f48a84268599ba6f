// Affine resampling of one plane, and the repetition of edge pixels into borders.
#pragma once

#include <span>

#include "config/cfgSettings.h"
#include "image/transform/gphImagePlacement.h"
#include "render/gphFormat.h"

// The covered columns of one row.
struct resampSpan_t {
    int32_t start = 0, end = 0;

    bool isEmpty() const { return start >= end; }
    friend bool operator==(resampSpan_t, resampSpan_t) = default;
};

// From the centre of a device pixel, counted from the placement's bounds, to a position in its source rectangle, in
// 16.16 fixed point. The centres of the two boxes coincide. A pixel's position never depends on the clip.
class resampMap {
public:
    struct Position_t {
        int64_t u, v;
    };

    explicit resampMap(const gphImagePlacement_t& placement);

    Position_t at(int64_t x, int64_t y) const;
    Position_t alongRow() const { return alongRow_; }
    // Whether u depends on the column alone, and v on the row.
    bool isUpright() const { return alongRow_.v == 0 && alongColumn_.u == 0; }

private:
    Position_t start_, alongRow_, alongColumn_;
};

enum class resampSampleKind : uint32_t { Integer, ScRgb, Float, Fixed, SharedExponent };

resampSampleKind resampSampleKindOf(const gphPlaneFormat_t& format);

struct resampJob_t {
    resampMap map;
    gphPlaneFormat_t format;
    pixConstRows_t source;
    pixPoint_t sourceOffset;  // of the source rectangle's first pixel in `source`; may be negative
    cmnRect_t readable;       // relative to the source rectangle; positions outside are moved to its edge
    pixRows_t target;
    pixPoint_t targetOrigin;              // of the target's first pixel, counted from the placement's bounds
    std::span<const resampSpan_t> spans;  // for each row of the target
};

// Bilinear interpolates from the position on, with no shift by half a pixel; Bicubic is a smoothing B-spline. Samples
// that they do not know, such as those of fewer than 8 bits, take the nearest neighbour.
void resampPlane(const resampJob_t& job, cfgResample method);

// Within one row of a plane, and from one row to another.
void resampCopyPixel(uint8_t* row, uint32_t bitsPerPixel, int64_t to, int64_t from);
void resampCopySpan(const pixSurface_t& plane, resampSpan_t span, int32_t toRow, int32_t fromRow);
// Fills the borders of a plane from the pixels inside them.
void resampPadEdges(const pixSurface_t& plane, gphImageMargins_t borders);
