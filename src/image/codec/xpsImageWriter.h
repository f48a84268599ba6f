#pragma once

#include "image/codec/xpsImageFormat.h"

// The rows of an image as the PNG and TIFF writers store them: a keyed format gets its alpha plane interleaved.
class xpsImageRowsToWrite {
public:
    // Whether these are grey or colour samples of 8 or 16 bits (keyed: 8), with all the planes that they need.
    static bool supports(const xpsImageFormat_t& format, pixConstRows_t alpha);
    // Records that the format cannot be written, and throws.
    [[noreturn]] static void refuse(const xpsImageFormat_t& format, const char* function);

    xpsImageRowsToWrite(const xpsImageInfo_t& description, pixConstRows_t pixels, pixConstRows_t alpha);

    uint32_t samplesPerPixel() const { return format_.channels + format_.has(XPS_IMGFMT_KEYED); }
    bool hasAlpha() const { return samplesPerPixel() % 2 == 0; }
    // A copy, which the libraries are free to change; valid until the next call.
    std::vector<uint8_t>& row(int32_t y);

private:
    xpsImageFormat_t format_;
    int32_t width_;
    pixConstRows_t pixels_, alpha_;
    std::vector<uint8_t> row_;
};
