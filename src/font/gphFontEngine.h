#pragma once

#include "font/engine/tvlApi.h"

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
