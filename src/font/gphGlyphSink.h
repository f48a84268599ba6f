// From the engine's glyphs to the pixels of a 1-bit mask, and to figures.
#pragma once

#include "font/engine/tvlGlyph.h"
#include "geometry/xamlPathGen.h"
#include "geometry/xamlScanner.h"

// Appends each contour of an outline glyph as a closed figure, y downwards, with `unit` for a pixel.
void gphGlyphFigures(const tvlGlyph_t& glyph, cmnPoint_t origin, float unit, xamlPathGen& figures);

// Puts glyphs into masks. Whoever draws keeps one, so that the buffers for outlines are allocated once.
class gphGlyphSink {
public:
    // Sets the pixels of a bitmap glyph, or of an outline of straight lines, within `window`, which lies inside the
    // mask. The rows of the mask and of a bitmap are whole 32-bit words.
    void draw(const tvlGlyph_t& glyph, cmnPoint_t origin, const cmnRect_t& window, const xamlMaskRows_t& mask);

private:
    xamlPathGen figures_;
    xamlScanner scanner_;
};
