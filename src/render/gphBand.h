#pragma once

#include "render/gphBitmap.h"

class cfgBase;
class gphOut;

// The bitmap that walks down one side of a sheet, band by band, in memory that the output lends it:
//
//   for (bool done = band.first(rect); !done; done = band.next(rect)) {
//       band.clear(false);
//       ... draw ...
//       out.bandDeliver(band);
//   }
//
// The memory is large enough for either format. Delivery may take it away; the next band then borrows anew.
class gphBand final : public gphBitmap {
public:
    // Starts in the render format (the one for colour), empty. An empty side has no bands.
    gphBand(const gphFormat_t& renderFormat, const gphFormat_t& outputFormat, const cmnRect_t& side,
            const cfgBase& settings, gphOut& out);
    ~gphBand() override;

    // Move to the first or the next band and give its rectangle. True when the walk is *over*.
    bool first(cmnRect_t& rect);
    bool next(cmnRect_t& rect);
    // The part of the side below the current band.
    const cmnRect_t& remaining() const { return remaining_; }

    // Each loses the content if it changes anything.
    void clipTo(const cmnRect_t& rect);
    void useRenderFormat() { useFormat(renderFormat_); }
    void useOutputFormat() { useFormat(outputFormat_); }
    // Throws beyond the size of a full band.
    void resize(uint32_t width, uint32_t height) override;

    // For the output, on delivery: the memory is no longer the band's.
    void detachMemory();

private:
    void moveTo(const cmnRect_t& rect);
    void useFormat(const gphFormat_t& format);
    uint64_t bytesFor(uint32_t rows);
    uint32_t chooseRows(uint64_t budget);

    gphOut& out_;
    gphFormat_t renderFormat_, outputFormat_;
    cmnRect_t side_, remaining_;
    uint32_t maxWidth_ = 0, maxRows_ = 0;
    uint64_t maxBytes_ = 0;
    uint8_t* memory_ = nullptr;
};
