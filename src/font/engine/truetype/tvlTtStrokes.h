// Stroke glyphs: centre lines that get their thickness from a pen.
#pragma once

#include "font/engine/core/tvlFontRecord.h"
#include "font/engine/truetype/hint/tvlTtHintState.h"

// Both start from open centre lines in info.outline, in 26.6 pixels, and set the bounds.

// Leaves the lines to be drawn directly with a small pen.
void tvlTtPrepareSmallPen(const tvlTtPen_t& pen, tvlOutlineInfo_t& info);
// Replaces every segment by a closed contour round it. These overlap, and need the winding fill.
void tvlTtExpandStrokes(const tvlTtPen_t& pen, bool mirrored, tvlOutlineInfo_t& info);

// Adds what a pen of another weight than the default needs to the advances.
void tvlTtWidenAdvance(const tvlTtPen_t& pen, tvlOutlineInfo_t& info);
