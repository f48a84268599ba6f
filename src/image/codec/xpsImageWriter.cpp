/*
 * Decides which images can be written as plain grey or colour samples, and builds their rows one
 * at a time in a single reused buffer. Check supports before asking for rows, as row itself tests
 * neither the format nor the alpha plane.
 */
#include "image/codec/xpsImageWriter.h"

#include "image/codec/xpsImageCore.h"
#include "kernels/pixBits.h"

bool xpsImageRowsToWrite::supports(const xpsImageFormat_t& format, pixConstRows_t alpha) {
    const uint32_t colors = format.has(XPS_IMGFMT_RGB | XPS_IMGFMT_BGR) ? 3 : format.has(XPS_IMGFMT_GRAY) ? 1 : 0;
    // Padding and extra channels are ruled out: 8-bit BGR with alpha must have exactly 4 channels
    // and 32 bits, so 3 channels in 32 bits are refused.
    if (colors == 0 || format.has(XPS_IMGFMT_INDEXED | XPS_IMGFMT_HALF | XPS_IMGFMT_FIXED) ||
        format.channels != colors + format.hasAlphaChannel() ||
        format.bitsPerPixel != format.channels * format.bitsPerChannel) {
        return false;
    }
    if (format.has(XPS_IMGFMT_KEYED)) {
        return format.bitsPerChannel == 8 && alpha.bits;
    }
    return format.bitsPerChannel == 8 || format.bitsPerChannel == 16;
}

void xpsImageRowsToWrite::refuse(const xpsImageFormat_t& format, const char* function) {
    xpsImageThrow(cmnErrorCode::Unsupported, function, "Unsupported encoding format. Flags: %i", format.flags.bits());
}

xpsImageRowsToWrite::xpsImageRowsToWrite(const xpsImageInfo_t& description, pixConstRows_t pixels, pixConstRows_t alpha)
    : format_(description.format), width_(description.size.width), pixels_(pixels), alpha_(alpha) {}

std::vector<uint8_t>& xpsImageRowsToWrite::row(int32_t y) {
    const uint8_t* from = pixels_.row(y);
    if (!format_.has(XPS_IMGFMT_KEYED)) {
        row_.assign(from, from + format_.rowBytes(width_));
        return row_;
    }
    row_.clear();
    const bool binary = format_.has(XPS_IMGFMT_KEYED_BINARY);
    for (int32_t x = 0; x < width_; ++x, from += format_.channels) {
        row_.insert(row_.end(), from, from + format_.channels);
        // A binary mask holds one bit per pixel, so 0 or 1 becomes 0 or 255; other masks already
        // hold a byte per pixel.
        row_.push_back(binary ? uint8_t(pixPackedAt<1>(alpha_.row(y), x) * 255) : alpha_.row(y)[x]);
    }
    return row_;
}
