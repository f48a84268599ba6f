// Turns a printer's measurements into the nodes of a multilinear grid.
#pragma once

#include "color/core/stages/cmmPointMap.h"
#include "color/wcs/numerics/cmmGrid.h"

// A grid of `size` nodes per input, fitted coarse to fine: the corners first, then at each halving of the spacing
// the new nodes, each from the samples next to it or, without any, from the coarser grid.
//
// `size` is a power of two plus 1 and the samples have 1 to 8 inputs, else BadArgument. Throws UnusableData for fewer
// samples than the grid has corners, and NoConvergence.
cmmGrid cmmPrinterGridFit(const cmmPointMap& samples, unsigned size);

inline constexpr unsigned kCmmSmoothingWindow = 5;

// Replaces each node by a weighted cubic fit over a window of nodes. Throws BadArgument unless the grid has three
// inputs and room for the window.
void cmmGridSmooth(cmmClut& grid);
