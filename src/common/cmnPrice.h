// What work costs; see cmnWorkMeter.h. To check a price, run a job that does much of that work under `xpsbench`.
#pragma once

#include <cstdint>

// Roughly the picoseconds that each of these takes on an ordinary processor.
enum class cmnPrice : uint64_t {
    // The page tree.
    Child = 4'000,      // looked at, to see whether it meets an area
    Move = 12'000,      // of a child to another parent
    Node = 200'000,     // drawn into an area, apart from its rows and pixels
    Brush = 1'500'000,  // the same for a brush that has pixels of its own
    Tile = 100'000,     // placed
    Glyph = 60'000,     // looked up and placed
    Sample = 15'000,    // of a gradient: one or more for each run of a colour

    // Lines and rows.
    Line = 12'000,        // of a thin stroke, apart from its rows; or one step of a dash pattern
    Edge = 4'000,         // looked at
    Crossing = 3'000,     // of an edge with a row
    Comparison = 1'200,   // in sorting those
    Row = 6'000,          // of a rectangle, or a run, apart from its pixels
    BlendedRun = 25'000,  // the same with a translucent colour

    // Pixels.
    Mask = 6,          // of one bit
    GlyphPixel = 30,   // of a glyph's bitmap
    Fill = 45,         // with an opaque colour
    Clear = 120,       // of a bitmap that is to be drawn into, or takes an upright and opaque image
    MaskedFill = 130,  // with an opaque colour under a clip, or with a tile
    Blend = 400,       // with a translucent colour
    Copy = 600,        // converted and painted from a bitmap
    Image = 2'500,     // resampled from an image that is turned or has alpha
    Wide = 4'500,      // blended or converted in 16 bits a sample
    Smooth = 24'000,   // interpolated from an image
    Average = 3'000,   // summed up

    // Bytes, of any data.
    CopiedByte = 250,
    Byte = 2'000,        // inflated, decoded or converted
    PackedByte = 8'000,  // of a file that decodes quickly
    CodedByte = 32'000,  // of an entropy-coded file
    Jump = 1'000'000,    // to another place in a file

    // Fonts.
    FontEntry = 3'000,        // of a table, looked at; or one instruction of a program
    FontPoint = 20'000,       // of an outline, each time that it is worked on
    FontComponent = 150'000,  // of a glyph, apart from its points
    FontGlyph = 2'000'000,    // made, apart from those
    FontFault = 20'000'000,   // in a glyph or a program, which throws

    // Images and colour.
    ImageRow = 64'000,        // apart from its bytes
    ImageFile = 50'000'000,   // opened
    Process = 6'000'000'000,  // started, to decode one
    ProfileByte = 64'000,     // checked and read
    ProfilePoint = 200'000,   // of a colour world's table
};
