// The stretch blit: nearest-pixel scaling, mirroring and a raster operation in one pass.
#pragma once

#include "common/cmnGeometry.h"
#include "kernels/pixSurface.h"

// Bitwise on the destination pixel D and the source pixel S in the destination's format. Any other value copies.
enum bltRopCode : uint32_t {
    BLT_ROP_ANDNOT = 0x22,  // D & ~S
    BLT_ROP_NOTCOPY = 0x33,
    BLT_ROP_XOR = 0x66,
    BLT_ROP_AND = 0x88,
    BLT_ROP_COPY = 0xCC,
    BLT_ROP_OR = 0xEE,
};

// Stretches the source region over `rect` and writes it inside each of the `clipCount` clips in turn.
//
// The destination's origin is the position of its pixel (0, 0) in the space of `rect` and the clips. The source's
// origin (which may be negative) and size are the region within its plane; only the pixels that the clips select are
// read. The pixel at distance d into a rectangle of extent R takes source pixel floor(d * extent / R). An extent of 0
// repeats the origin pixel, a negative height counts as its magnitude, and a negative width draws nothing.
//
// A rectangle given bottom to top flips the whole image. One given right to left mirrors *each clipped span in place*:
// to get part of the mirror image, mirror the clip about the rectangle first. A reversed clip draws nothing, unless it
// is the very object passed as `rect`.
//
// Formats: equal depths of 1, 2, 4, 8, 16, 24, 32 or 48 bits; 16 (x-5-5-5) or 32 into 24; indices of 1, 2, 4 or 8 bits
// with a palette of destination pixels into 8, 16, 24, 32 or 48. Any other pair draws nothing.
void bltRop(const pixSurface_t& destination, const pixSurface_t& source, const cmnRect_t& rect, const cmnRect_t* clips,
            int32_t clipCount, uint32_t code);
