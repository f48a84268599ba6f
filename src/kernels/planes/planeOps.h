// Fills and copies on one plane, over a rectangle or through a coverage mask.
//
// `rect` is in the destination plane's own pixels; of the destination only bits, stride and depth are read. Depths are
// 1, 2, 3 and 4 bits (packed) or any whole number of bytes.
#pragma once

#include "common/cmnGeometry.h"
#include "kernels/pixSurface.h"

// Whole-byte depths: writes the pixel that `value` points to.
void planeFill(const pixSurface_t& destination, const cmnRect_t& rect, const void* value,
               const pixCoverage_t& coverage = {});

// Packed depths: sets (`ones`) or clears every bit of the covered pixels.
void planeFillBits(const pixSurface_t& destination, const cmnRect_t& rect, bool ones,
                   const pixCoverage_t& coverage = {});

// Any depth: copies from a plane of the same depth, whose pixel `sourcePoint` lands on the rectangle's top-left pixel.
// The planes must not overlap.
void planeCopy(const pixSurface_t& destination, const cmnRect_t& rect, pixConstRows_t source,
               const pixCoverage_t& coverage = {}, pixPoint_t sourcePoint = {});

// A repeating pattern of the destination's depth, in word order: each row is whole native 32-bit words whose bit 31 is
// the leftmost. planeSwapBytes32 brings an ordinary plane into that order.
struct pixTile_t {
    pixConstRows_t rows;
    pixSize_t size;
};

// Packed depths: repeats the tile so that its pixel `phase` (any value; reduced here) falls on the rectangle's top-left
// pixel, with or without a mask. A tile without pixels draws nothing.
void planeTileFill(const pixSurface_t& destination, const cmnRect_t& rect, const pixTile_t& tile, pixPoint_t phase,
                   const pixCoverage_t& coverage = {});

// Reverses the bytes of every 32-bit word of `height` rows, padding included.
void planeSwapBytes32(const pixSurface_t& surface);

// A window into a run-length coded 1-bit plane. A row starts uncovered and switches at each of its transitions.
struct pixRunMask_t {
    const uint16_t* transitions = nullptr;
    const uint32_t* rowEnds = nullptr;  // for each row, the number of transitions up to and including it
    int32_t x0 = 0;
    int32_t y0 = 0;
    int32_t width = 0;
    int32_t height = 0;
};

// Overwrites `rect` of a 1-bit plane with the window, one to one: covered runs set bits, the others clear them. Where
// the two differ in size, the common top-left part is drawn.
void planeFillRuns1(const pixSurface_t& destination, const pixRunMask_t& runs, const cmnRect_t& rect);
