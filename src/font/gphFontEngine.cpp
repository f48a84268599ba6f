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

// Glyphs show no finer steps than 1/64 pixel. Each more would be a font of its own to the glyph cache, in a document
// that fits every line to its width.
constexpr uint16_t kMatrixShift = 6;

int32_t toRequestUnits(float pixels) { return cmnSaturate<int32_t>(std::round(pixels * (1 << kMatrixShift))); }

}  // namespace

float gphEmPixels(float emSize, const cmnMatrix_t& toPixels) {
    const cmnRectF_t em = toPixels.transformRect({0, 0, emSize, emSize});
    return std::max(em.width(), em.height());
}

tvlFontRequest_t gphFontOrder_t::request() const {
    // All of the size goes into the matrix. Beside it, an em size would lose what its own unit cuts off, which is much
    // in a drawing measured in inches.
    cmnMatrix_t em = toPixels;
    em.scale(emSize, emSize);

    tvlFontRequest_t request;
    request.fontData = file.data();
    request.fontLength = file.size();
    request.faceIndex = uint16_t(faceIndex);
    request.xEmSize = request.yEmSize = 1;
    // The engine's y runs upwards.
    request.m00 = toRequestUnits(em.m11);
    request.m01 = toRequestUnits(-em.m12);
    request.m10 = toRequestUnits(-em.m21);
    request.m11 = toRequestUnits(em.m22);
    request.matrixShift = kMatrixShift;
    // The hairlines of a light font are thinner than a pixel far beyond small sizes.
    request.options = tvlOption::SmallSize;
    request.embolden = cmnSaturate<uint16_t>(embolden * 16383.5f + 0.5f);
    constexpr float kBitmapLimit = 1024;
    request.outputType = gphEmPixels(emSize, toPixels) < kBitmapLimit ? tvlOutputType::Bitmap : tvlOutputType::Lines;
    return request;
}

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
    if (status == tvlErr::Ok || status == tvlErr::EmptyGlyph) {
        return status;
    }
    cmnSpend(cmnPrice::FontFault);
    // Text that is squeezed to nothing has nothing to show.
    return status == tvlErr::SingularTransform ? tvlErr::EmptyGlyph : status;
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
