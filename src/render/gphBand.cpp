/*
 * Walks down one side of a sheet in bands that share a block of the output's memory. The
 * constructor fixes the limits: rows from the budget, the output's wishes and the side, then bytes
 * for a full band in the larger format. first() and next() cut a rectangle off remaining_ and go
 * through moveTo() to resize(), which borrows the block when there is none and lays the planes out
 * in it. Switching formats lays out the same block anew.
 */
#include "render/gphBand.h"

#include "common/cmnErrorLog.h"
#include "config/cfgBase.h"
#include "render/gphOut.h"

gphBand::gphBand(const gphFormat_t& renderFormat, const gphFormat_t& outputFormat, const cmnRect_t& side,
                 const cfgBase& settings, gphOut& out)
    : gphBitmap(renderFormat, {}),
      out_(out),
      renderFormat_(renderFormat),
      outputFormat_(outputFormat),
      side_(side.isEmpty() ? cmnRect_t{} : side),
      remaining_(side_),
      maxWidth_(uint32_t(side_.width())) {
    maxRows_ = chooseRows(std::min(settings.memBand(), out.bandSizeMax().value_or(UINT32_MAX)));
    maxBytes_ = bytesFor(maxRows_);
    // bytesFor() has left the dimensions of a full band behind; the walk starts from an empty one
    // without memory.
    width_ = height_ = 0;
    _layout(nullptr);
}

gphBand::~gphBand() {
    if (memory_) {
        out_.bandFree(memory_);
    }
}

// What a full-width band needs in the larger of the two formats. Leaves the render format selected.
uint64_t gphBand::bytesFor(uint32_t rows) {
    width_ = maxWidth_;
    height_ = rows;
    uint64_t most = 0;
    // The render format comes last because the loop leaves its final format selected.
    for (const gphFormat_t& format : {outputFormat_, renderFormat_}) {
        format_ = format;
        uint64_t bytes = _layout(nullptr);
        if (format.flags.has(gphFormatFlag::MixedSampling)) {
            // Where a band starts decides whether such a plane has a row more.
            for (const Plane_t& plane : planes()) {
                bytes = gphAddSizes(bytes, plane.stride);
            }
        }
        most = std::max(most, bytes);
    }
    return most;
}

uint32_t gphBand::chooseRows(uint64_t budget) {
    constexpr uint64_t kMinRows = 8;
    uint64_t rows = out_.bandHeight().value_or(0);
    if (rows == 0) {
        // With a budget of 1,000,000 bytes and 40,000 needed for 8 rows this gives 200 rows, which
        // a multiple of 16 cuts to 192. The floor of 8 rows, or of one multiple, holds even where
        // it exceeds the budget.
        rows = std::max(budget * kMinRows / std::max<uint64_t>(bytesFor(kMinRows), 1), kMinRows);
        if (const auto multiple = out_.bandHeightMultiple()) {
            rows = std::max<uint64_t>(rows - rows % *multiple, *multiple);
        }
    }
    auto sideRows = uint64_t(side_.height());
    if (const auto aligned = out_.trimAlignment(); aligned && aligned->bottom > 0) {
        const auto step = uint64_t(aligned->bottom);
        // Rounded up to whole steps: a side of 1000 rows with an alignment of 64 allows 1024.
        sideRows = (sideRows + step - 1) / step * step;
    }
    return uint32_t(std::min({rows, sideRows, uint64_t(INT32_MAX)}));
}

bool gphBand::first(cmnRect_t& rect) {
    remaining_ = side_;
    return next(rect);
}

bool gphBand::next(cmnRect_t& rect) {
    rect = remaining_;
    // Added in 64 bits, as top plus a full band may pass the int32_t range. A side of 250 rows in
    // bands of 100 gives 0 to 100, 100 to 200, 200 to 250 and then an empty rectangle, which ends
    // the walk.
    rect.bottom = int32_t(std::min<int64_t>(rect.bottom, int64_t(rect.top) + maxRows_));
    remaining_.top = rect.bottom;
    moveTo(rect);
    return rect.isEmpty();
}

void gphBand::clipTo(const cmnRect_t& rect) { moveTo(bounds().intersected(rect)); }

void gphBand::moveTo(const cmnRect_t& rect) {
    origin_ = {rect.left, rect.top};
    resize(uint32_t(std::max(rect.width(), 0)), uint32_t(std::max(rect.height(), 0)));
}

void gphBand::resize(uint32_t width, uint32_t height) {
    if (width > maxWidth_ || height > maxRows_) {
        cmnErrorLog::Throw(cmnErrorCategory::Image, cmnErrorCode::Failure, "gphBand::resize",
                           "Cannot resize band beyond maximum dimensions; max:(%u,%u), dim(%u,%u)", maxWidth_, maxRows_,
                           width, height);
    }
    if (!memory_ && width != 0 && height != 0) {
        constexpr uint32_t kAlignmentExponent = 4;
        // Asks for maxBytes_ even when this band is small, since later bands and the other format
        // use the same block.
        memory_ = out_.bandAlloc(maxBytes_, kAlignmentExponent);
        if (!memory_) {
            cmnErrorLog::Throw(cmnErrorCategory::Buffer, cmnErrorCode::NoMemory, "gphBand::resize",
                               "Output module failed to allocate band memory; err: %d", out_.error());
        }
    }
    width_ = width;
    height_ = height;
    _layout(memory_);
}

void gphBand::useFormat(const gphFormat_t& format) {
    if (format != format_) {
        format_ = format;
        _layout(memory_);
    }
}

void gphBand::detachMemory() {
    // Forgotten and not freed here; with the pointer still set, the destructor would hand the
    // block back a second time.
    memory_ = nullptr;
    _layout(nullptr);
}
