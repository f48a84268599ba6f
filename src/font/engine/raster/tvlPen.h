#pragma once

#include "font/engine/tvlGlyph.h"

constexpr int kTvlMaxPenSize = 4;

// Draws the centre lines of a stroke glyph (16.16 pixels, lines and quadratics) with a square pen of 1 to
// kTvlMaxPenSize pixels. `topLeft` is the pixel that the bitmap's first bit stands for. A stamp of the pen that would
// leave the bitmap is dropped.
void tvlDrawStrokes(const tvlOutline_t& strokes, int penSize, int32_t emPixels, tvlPoint_t topLeft,
                    tvlBitmap_t& bitmap);
