// Private to the kernels: the blend loops behind the composite entry points.
#pragma once

#include "kernels/composite/composite.h"

// How source alpha As, opacity P and opacity-mask sample M become a pixel's alpha; d is the rounding divide. The
// straight orders differ by at most one code, and printed pixels depend on which one a form uses.
enum class compositeRounding {
    Premultiplied,  // d(As * d(M * P)), and the colour is scaled by d(M * P) in place of the alpha
    Triple,         // As * M * P in one divide; 8-bit samples only
    OpacityFirst,   // d(d(As * P) * M)
    MaskFirst,      // d(As * d(M * P))
};

// A composite with every choice made. Here a stride of 0 marks a constant in all three source views, and a view
// without bits is a constant at full scale.
struct compositePlan_t {
    pixSize_t size;
    pixCoverage_t coverage;
    pixConstRows_t colour;  // not read for coverage planes, whose source is `alpha`
    pixConstRows_t alpha;
    pixConstRows_t opacityMask;
    pixRows_t destination;
    pixRows_t destinationAlpha;
    uint32_t opacity = 0;
    compositeRounding rounding = compositeRounding::OpacityFirst;
    bool unscaled = false;  // 48 bits: add the source as it is stored, which keeps negative samples exact
};

// For planes of 8, 16, 24 or 48 bits per pixel.
void compositeBlend(const compositePlan_t& plan, int32_t bitsPerPixel);
