#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "font/engine/core/tvlPool.h"
#include "font/engine/raster/tvlEdgeTable.h"
#include "font/engine/tvlGlyph.h"

// Where an outline lies in a bitmap.
struct tvlScanArea_t {
    int shift = 0;      // The fraction bits of the coordinates.
    tvlPoint_t offset;  // Added to the outline, it puts the bitmap's bottom left corner at (0, 0).
    int32_t width = 0;
    int32_t height = 0;
    int32_t rowBytes = 0;   // Holds width + 1 pixels.
    bool mirrored = false;  // The transform has turned every contour round.
};

// Turns flat, closed outlines into bitmaps. A pixel is ink when a contour winds round its centre; a centre exactly on a
// left or bottom edge is outside, one on a right or top edge inside. What lies beyond the area is clipped. Throws
// tvlFailure for an outline that needs more than the temporary pool.
class tvlScanConverter {
public:
    // `image` comes in cleared. `smallSize` also draws the edges themselves, so that strokes thinner than a pixel
    // neither vanish nor break.
    void draw(const tvlOutline_t& outline, const tvlScanArea_t& area, bool smallSize, std::span<uint8_t> image);

private:
    tvlPool tempPool_{tvlPool::kTempBudget};
    tvlEdgeTable_t edges_;
    std::vector<uint8_t> secondary_;
};
