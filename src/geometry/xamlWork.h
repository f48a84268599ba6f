// The work of optimising and drawing one side. A few kilobytes of markup can cover a sheet a million times, so whatever
// loops over nodes, edges or pixels pays here first, and cmnException ends the side when its allowance is used up.
#pragma once

#include "common/cmnAllowance.h"
#include "common/cmnGeometry.h"

// What is paid for. The value is its price: roughly the picoseconds that it takes. Only the proportions matter, and
// those only to within a factor of two or so.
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
    Line = 12'000,        // of a thin stroke, apart from its rows
    Edge = 4'000,         // looked at
    Crossing = 3'000,     // of an edge with a row
    Comparison = 1'200,   // in sorting those
    Row = 6'000,          // of a rectangle, or a run, apart from its pixels
    BlendedRun = 25'000,  // the same with a translucent colour

    // For each pixel.
    Mask = 6,          // of one bit
    GlyphPixel = 30,   // of a glyph's bitmap
    Fill = 45,         // with an opaque colour
    Clear = 120,       // of a bitmap that is to be drawn into
    MaskedFill = 130,  // with an opaque colour under a clip, or with a tile
    Blend = 400,       // with a translucent colour
    Copy = 600,        // converted and painted from a bitmap, which may be an upright and opaque image
    Image = 2'500,     // the same from any other image
    Average = 3'000,   // summed up
};

class xamlWork {
public:
    // Without a limit.
    xamlWork() = default;
    explicit xamlWork(uint64_t allowance)
        : allowance_(allowance, "xamlNode::draw", "The page takes too much drawing for the size of the job") {}

    // What a side may spend on a sheet of this many pixels, in a job of this many bytes.
    static uint64_t AllowanceFor(const cmnRect_t& sheet, uint64_t jobBytes);

    uint64_t left() const { return allowance_.left(); }

    void spend(xamlPrice price, uint64_t count = 1) { allowance_.spend(uint64_t(price) * count); }
    // For each pixel of an area, and for its rows.
    void spend(xamlPrice price, const cmnRect_t& area) {
        if (!area.isEmpty()) {
            spend(xamlPrice::Row, uint64_t(area.height()));
            spend(price, area.pixelCount());
        }
    }

private:
    cmnAllowance allowance_;
};
