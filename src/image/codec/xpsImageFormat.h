// What the header of an image file says.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "common/cmnFlags.h"
#include "common/cmnGeometry.h"
#include "kernels/pixSurface.h"

enum xpsImageFormatFlag : uint32_t {
    XPS_IMGFMT_INDEXED = 0x1,
    XPS_IMGFMT_ALPHA = 0x2,
    XPS_IMGFMT_BILEVEL = 0x4,
    XPS_IMGFMT_RGB = 0x8,
    XPS_IMGFMT_BGR = 0x10,
    XPS_IMGFMT_RGBE = 0x20,
    XPS_IMGFMT_CMYK = 0x40,
    XPS_IMGFMT_GRAY = 0x80,
    XPS_IMGFMT_HALF = 0x100,
    XPS_IMGFMT_FLOAT = 0x200,
    XPS_IMGFMT_FIXED = 0x400,
    XPS_IMGFMT_PACKED10 = 0x800,
    XPS_IMGFMT_NCHANNEL = 0x1000,
    XPS_IMGFMT_PREMULTIPLIED = 0x2000,
    XPS_IMGFMT_KEYED = 0x4000,         // alpha is a plane of its own, not a channel
    XPS_IMGFMT_KEYED_BINARY = 0x8000,  // that plane has 1 bit, not 8
    XPS_IMGFMT_WHITEISZERO = 0x10000,  // as stored; 8 and 16 bits are decoded with white at the top
    XPS_IMGFMT_555 = 0x20000,          // 16-bit colour is 5-5-5, not 5-6-5
    XPS_IMGFMT_INTERLACED = 0x40000,
    XPS_IMGFMT_COMPRESSED = 0x80000,
};
CMN_FLAGS(xpsImageFormatFlag)
using xpsImageFormatFlags = cmnFlags<xpsImageFormatFlag>;

// Decoded pixels: samples are interleaved and little-endian; below 8 bits the first is in the top of its byte.
struct xpsImageFormat_t {
    xpsImageFormatFlags flags;
    uint32_t channels = 0;  // an interleaved alpha included
    uint32_t bitsPerPixel = 0;
    uint32_t bitsPerChannel = 0;
    uint32_t paletteCount = 0;  // PNG only

    bool has(xpsImageFormatFlags any) const { return flags.has(any); }
    bool hasAlphaChannel() const { return has(XPS_IMGFMT_ALPHA) && !has(XPS_IMGFMT_KEYED); }
    // Without padding.
    uint64_t rowBytes(int32_t width) const { return (uint64_t(width) * bitsPerPixel + 7) / 8; }

    // The layout that an HD Photo pixel-format GUID, as stored in the file, stands for.
    static std::optional<xpsImageFormat_t> fromGuid(const std::array<uint8_t, 16>& guid);

    friend bool operator==(const xpsImageFormat_t&, const xpsImageFormat_t&) = default;
};

struct xpsImageInfo_t {
    static constexpr float kDefaultDpi = 96;

    pixSize_t size;
    cmnPoint_t resolution{kDefaultDpi, kDefaultDpi};  // dots per inch
    xpsImageFormat_t format;
    std::vector<uint8_t> profile;  // the embedded ICC profile, if any

    // Takes each of the two values, unless it is 0 or not finite.
    void setResolution(float x, float y);
    // Of the decoded image, with rows padded to 32 bits.
    uint64_t bufferSize() const;
    // Of the separate alpha plane; 0 without one.
    uint32_t alphaDepth() const {
        return !format.has(XPS_IMGFMT_KEYED) ? 0 : format.has(XPS_IMGFMT_KEYED_BINARY) ? 1 : 8;
    }
};

// Rows in the caller's memory.
struct xpsImageBuffer_t {
    uint8_t* data = nullptr;
    size_t size = 0;
    size_t stride = 0;

    uint8_t* row(int32_t y) const { return data + size_t(y) * stride; }
    bool holds(uint64_t rowBytes, int32_t rows) const {
        return data && rows > 0 && rowBytes <= size &&
               (rows == 1 || (rowBytes <= stride && stride <= (size - rowBytes) / size_t(rows - 1)));
    }
};
