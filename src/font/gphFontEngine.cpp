#include "font/gphFontEngine.h"

#include <utility>

#include "common/cmnErrorLog.h"
#include "common/cmnWorkMeter.h"

namespace {

void require(tvlErr status, const char* function, const char* step) {
    if (status != tvlErr::Ok) {
        throw cmnException(function, "%s failed; err: %d", step, status);
    }
}

void expect(tvlErr status, const char* function, const char* step) noexcept {
    try {
        require(status, function, step);
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::FontEngine, function, exception);
    }
}

}  // namespace

void gphFontEngine::tovlEnter() {
    constexpr const char* kFunction = "gphFontRipTovl::tovlEnter";
    require(tvlInit(context_), kFunction, "fonts initialization");
    require(tvlConfigure(context_, {.rowAlignment = 4, .evictionSize = 0xFFFF}), kFunction, "fonts configuration");
    require(tvlSetSymbolData(context_), kFunction, "fonts rom init");
    require(tvlEnter(context_), kFunction, "fonts enter");
    entered_ = true;
}

void gphFontEngine::select(tvlFontRequest_t request) {
    if (!entered_) {
        tovlEnter();
    }
    require(tvlSelectFont(context_, request), "gphFontRipTovl::activate", "font select");
}

tvlErr gphFontEngine::makeGlyph(uint16_t id, const tvlGlyph_t*& glyph) {
    // A glyph that fails is not cached: it throws inside the engine, and is reported, each time.
    const tvlErr status = tvlMakeGlyph(context_, id, glyph);
    if (status != tvlErr::Ok && status != tvlErr::EmptyGlyph) {
        cmnSpend(cmnPrice::FontFault);
    }
    return status;
}

void gphFontEngine::forgetFont(const uint8_t* file) noexcept {
    if (entered_) {
        expect(tvlForgetFont(context_, {.fontData = file}), "gphFontRipTovl::forgetFace", "font face purge");
    }
}

void gphFontEngine::tovlExit() noexcept {
    if (std::exchange(entered_, false)) {
        tvlPurge(context_, tvlPurgeMode::All);
        expect(tvlExit(context_), "gphFontRipTovl::tovlExit", "fonts exit");
    }
}
