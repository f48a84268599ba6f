// What optimising and drawing a side cost. A few kilobytes of markup can cover a sheet a million times, so whatever
// loops over nodes, edges or pixels pays the thread's cmnWorkMeter, which throws when the side has had its share.
#pragma once

#include "common/cmnGeometry.h"
#include "common/cmnWorkMeter.h"

// What is paid for. The value is its price: roughly the picoseconds that it takes.
enum class xamlPrice : uint32_t {
    Child = 4'000,        // looked at, to see whether it meets an area
    Move = 12'000,        // of a child to another parent
    Node = 200'000,       // drawn into an area, apart from its rows and pixels
    Brush = 1'500'000,    // the same for a brush that has pixels of its own
    Tile = 100'000,       // placed
    Glyph = 60'000,       // looked up and placed
    Sample = 40'000,      // of a gradient
    Band = 2'000'000,     // of a gradient, apart from its points
    Point = 40'000,       // of such a band
    Line = 12'000,        // of a thin stroke, apart from its rows; or one step of a dash pattern
    Edge = 4'000,         // looked at
    Crossing = 3'000,     // of an edge with a row
    Comparison = 1'200,   // in sorting those
    Row = 6'000,          // of a rectangle, or a run, apart from its pixels
    BlendedRun = 25'000,  // the same with a translucent colour

    // For each pixel.
    Mask = 6,          // of one bit
    GlyphPixel = 30,   // of a glyph's bitmap
    Fill = 45,         // with an opaque colour
    Clear = 120,       // of a bitmap that is to be drawn into, or takes an upright and opaque image
    MaskedFill = 130,  // with an opaque colour under a clip, or with a tile
    Blend = 400,       // with a translucent colour
    Copy = 600,        // converted and painted from a bitmap
    Image = 2'500,     // resampled from an image that is turned or has alpha
    Wide = 4'500,      // blended or converted in 16 bits a sample
    Smooth = 6'000,    // interpolated from an image; less than it takes, as it is the settings that ask for it
    Average = 3'000,   // summed up
};

inline void xamlSpend(xamlPrice price, uint64_t count = 1) { cmnWorkMeter::Spend(uint64_t(price) * count / 1000); }

// For each pixel of an area, and for its rows.
inline void xamlSpend(xamlPrice price, const cmnRect_t& area) {
    if (!area.isEmpty()) {
        cmnWorkMeter::Spend((uint64_t(xamlPrice::Row) * uint64_t(area.height()) + uint64_t(price) * area.pixelCount()) /
                            1000);
    }
}
