#pragma once

#include <cstdint>

#include "font/engine/tvlFontRequest.h"

// The glyph transform of a request in pixels per em, and what follows from it. A point (x, y) goes to
// (x m00 + y m10, x m01 + y m11).
struct tvlTransform_t {
    double m00 = 0, m01 = 0, m10 = 0, m11 = 0;

    int scaleDown = 0;     // How often the four were halved to keep coordinates in range.
    int16_t emPixels = 0;  // The length of the em along its x axis.
    bool mirrors = false;
    bool smallSize = false;  // Strokes may be thinner than a pixel.

    bool keepsAxes() const { return m01 == 0 && m10 == 0; }
    bool swapsAxes() const { return m00 == 0 && m11 == 0; }
};

constexpr bool tvlIsOutlineType(tvlOutputType type) {
    return type == tvlOutputType::Lines || type == tvlOutputType::Quadratics || type == tvlOutputType::Cubics;
}

// `outlines` is the kind that the font has; `turned` stands the glyph upright in vertical text.
tvlTransform_t tvlTransformFromRequest(const tvlFontRequest_t& request, tvlFontFormat outlines, bool turned);
