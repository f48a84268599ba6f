// Multiplying colour by alpha, dividing it again, and averaging it under a mask.
#pragma once

#include <span>

#include "kernels/pixSurface.h"
#include "kernels/planes/cvtSamples.h"

// Dense pixels of U8, U16 or Sc16 samples. The alpha that goes with them is U8 for U8 and U16 otherwise.
struct alphaColourPlane_t {
    pixRows_t rows;
    pixSize_t size;
    pixSampleEncoding encoding = pixSampleEncoding::U8;
    uint32_t channels = 1;
};

// Multiplies every sample by its pixel's alpha, rounding. `alpha` may be constant (stride 0).
void alphaPreMult(const alphaColourPlane_t& colour, pixConstRows_t alpha);

// The same by a factor in 0..1, which is first truncated to an alpha sample. 1 and NaN change nothing.
void alphaPreMultConst(const alphaColourPlane_t& colour, float alpha);

// Divides every sample by its pixel's alpha, truncating and clamping; alpha 0 gives black. `alpha` may be constant.
void alphaUndoPreMult(const alphaColourPlane_t& colour, pixConstRows_t alpha);

// Writes the truncated mean of each channel over the covered pixels (0 when there are none) and returns the covered
// fraction of the plane. Pixels have means.size() samples of `sampleBits` (8 or 16); a mask without bits covers all.
float planeSumMasked(pixConstRows_t plane, uint32_t sampleBits, pixCoverageMask_t mask, pixSize_t size,
                     std::span<uint32_t> means);
