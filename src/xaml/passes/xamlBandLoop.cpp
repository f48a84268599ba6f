/*
 * Draws one side of a page band by band and hands the bands to the output. For each band,
 * fitBand() narrows the rectangle and picks a pixel format, or has the band skipped; drawBand()
 * then clears it and draws the page into it. One drawing state serves all bands, with the side's
 * clip at the bottom of its stack. Cancelling or a failure throws, so drawEnd() is reached only
 * after the last band.
 */
#include "common/cmnException.h"
#include "common/cmnProgress.h"
#include "render/gphBand.h"
#include "render/gphOut.h"
#include "xaml/passes/xamlPagePasses.h"
#include "xaml/xamlStDraw.h"

namespace {

constexpr const char* kFunction = "xamlNode::draw";

void require(bool succeeded, const gphOut& out, const char* format) {
    if (!succeeded) {
        throw cmnException(kFunction, format, out.error());
    }
}

// Gray content does without the render format only if the output has capsOptGray. Content with
// neither colour nor gray does without it if the output has either capability.
bool needsColorFormat(xamlRenderFlags content, const gphOut& out) {
    if (content.has(xamlRender::Color)) {
        return true;
    }
    return !out.capsOptGray() && (content.has(xamlRender::Gray) || !out.capsOptBw());
}

// Fits the band's rectangle and format to its content, as far as the output allows. False when it is to be skipped.
bool fitBand(gphBand& band, cmnRect_t& rect, xamlFixedPage& page, gphOut& out, bool color) {
    const bool byExtent = out.capsTrim() || out.capsBandSkip();
    const bool byColor = color && out.capsHeteroBanding();
    // Starts empty when gatherExtent() is to fill it in; otherwise the whole band stands as its
    // extent.
    cmnRect_t extent = byExtent ? cmnRect_t::empty() : rect;
    xamlRenderFlags content;
    if (byExtent || byColor) {
        page.gatherExtent(rect, byExtent ? &extent : nullptr, byColor ? &content : nullptr);
    }
    if (extent.isEmpty() && out.capsBandSkip()) {
        return false;
    }
    if (out.capsTrim() && extent != rect) {
        out.trimRect(extent, rect);
        band.clipTo(rect);
        // Read back from the band, so that drawing is clipped to the bounds the band actually has.
        rect = band.bounds();
    }
    if (byColor ? needsColorFormat(content, out) : color) {
        band.useRenderFormat();
    } else {
        band.useOutputFormat();
    }
    return true;
}

void drawBand(gphBand& band, const cmnRect_t& rect, xamlFixedPage& page, xamlStDraw& state) {
    band.clear(false);
    state.remaining = cmnRectF_t::from(band.remaining());
    state.bandOrigin = band.origin();
    // Popped after drawing because the next band uses the same stack. If drawing throws, the entry
    // stays, but the state ends with xamlDrawPage().
    state.clips.pushRect(rect);
    page.draw(rect, state, nullptr, band);
    state.clips.pop();
}

}  // namespace

void xamlDrawPage(xamlFixedPage& page, cmnRect_t side, const xamlDevice_t& device, bool color) {
    xamlStDraw state(device);
    gphOut& out = state.out();
    state.clips.pushRect(side);
    require(out.drawBegin(color, side), out, "Failed to start side on output; err: %d");

    gphBand band(out.media().planes1, out.media().planes2, side, device.config, out);
    cmnRect_t rect;
    for (bool done = band.first(rect); !done; done = band.next(rect)) {
        if (device.progress.cancelled()) {
            throw cmnException(kFunction, "Cancel detected");
        }
        if (!fitBand(band, rect, page, out, color)) {
            continue;
        }
        drawBand(band, rect, page, state);
        // A band that passed fitBand() may still be unmarked after drawing. It is dropped only if
        // the output allows skipped bands.
        if (band.isMarked() || !out.capsBandSkip()) {
            require(out.bandDeliver(band), out, "Out module failed on band delivery; err: %d");
        }
    }
    require(out.drawEnd(), out, "Failed to deliver side end to output; err: %d");
}
