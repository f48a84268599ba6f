#pragma once

#include "common/cmnByteView.h"
#include "common/cmnGeometry.h"
#include "font/engine/tvlApi.h"

// The longer side of the box around the em square.
float gphEmPixels(float emSize, const cmnMatrix_t& toPixels);

// A face at one size, transform and weight, as either rasteriser wants its glyphs.
struct gphFontOrder_t {
    cmnByteView file;
    uint32_t faceIndex = 0;
    float emSize = 1;
    cmnMatrix_t toPixels;  // from the units of the em size
    float embolden = 0;    // of the em

    // For pixels, or for an outline of straight lines where the glyphs are large.
    tvlFontRequest_t request() const;
};

// An engine context that starts when it is first needed, and again after it has been left.
class gphFontEngine {
public:
    // Throws when the engine does not start or refuses the request.
    void select(tvlFontRequest_t request);
    // Needs a selection; see tvlMakeGlyph. Throws when the thread's cmnWorkMeter has run out.
    tvlErr makeGlyph(uint16_t id, const tvlGlyph_t*& glyph);

    // Each ends the selection. They run when memory is given up, so a failure is recorded and not thrown.
    void forgetFont(const uint8_t* file) noexcept;
    void tovlExit() noexcept;

private:
    void tovlEnter();

    tvlContext_t context_;
    bool entered_ = false;
};
