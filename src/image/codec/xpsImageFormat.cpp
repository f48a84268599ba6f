/*
 * Translates pixel-format GUIDs into channel and bit counts, and works out resolution and buffer
 * size for a header. The known GUIDs differ only in their last byte, so a lookup compares the
 * common prefix once and then searches a table by that byte. The other two methods absorb bad
 * header values: a useless resolution leaves the former one in place, and a size that overflows
 * becomes the largest number.
 */
#include "image/codec/xpsImageFormat.h"

namespace {

// All of the pixel-format GUIDs but their last byte: {6FDDC324-4E03-4BFE-B185-3D77768DC9nn}.
constexpr std::array<uint8_t, 15> kGuidPrefix{0x24, 0xC3, 0xDD, 0x6F, 0x03, 0x4E, 0xFE, 0x4B,
                                              0xB1, 0x85, 0x3D, 0x77, 0x76, 0x8D, 0xC9};

// A run of `count` identifiers, each with one channel more than the one before.
struct FormatRow {
    // The last byte of the GUID for the first format in the run.
    uint8_t firstId;
    xpsImageFormat_t format;
    uint8_t count = 1;
};

constexpr xpsImageFormatFlags kRgba = XPS_IMGFMT_RGB | XPS_IMGFMT_ALPHA;
constexpr xpsImageFormatFlags kBgra = XPS_IMGFMT_BGR | XPS_IMGFMT_ALPHA;

// Each format gives its flags, channels, bits per pixel and bits per channel. Bits per pixel can
// exceed what the channels fill: 0x0E has three channels of 8 bits in 32.
constexpr FormatRow kFormatTable[] = {
    {0x05, {XPS_IMGFMT_BILEVEL, 1, 1, 1}},
    {0x06, {XPS_IMGFMT_GRAY, 1, 2, 2}},
    {0x07, {XPS_IMGFMT_GRAY, 1, 4, 4}},
    {0x08, {XPS_IMGFMT_GRAY, 1, 8, 8}},
    {0x09, {XPS_IMGFMT_BGR | XPS_IMGFMT_555, 3, 16, 5}},
    {0x0A, {XPS_IMGFMT_BGR, 3, 16, 5}},
    {0x0B, {XPS_IMGFMT_GRAY, 1, 16, 16}},
    {0x0C, {XPS_IMGFMT_BGR, 3, 24, 8}},
    {0x0D, {XPS_IMGFMT_RGB, 3, 24, 8}},
    {0x0E, {XPS_IMGFMT_BGR, 3, 32, 8}},
    {0x0F, {kBgra, 4, 32, 8}},
    {0x10, {kBgra | XPS_IMGFMT_PREMULTIPLIED, 4, 32, 8}},
    {0x11, {XPS_IMGFMT_GRAY | XPS_IMGFMT_FLOAT, 1, 32, 32}},
    {0x12, {XPS_IMGFMT_RGB | XPS_IMGFMT_FIXED, 3, 48, 16}},
    {0x13, {XPS_IMGFMT_GRAY | XPS_IMGFMT_FIXED, 1, 16, 16}},
    {0x14, {XPS_IMGFMT_BGR | XPS_IMGFMT_PACKED10, 3, 32, 10}},
    {0x15, {XPS_IMGFMT_RGB, 3, 48, 16}},
    {0x16, {kRgba, 4, 64, 16}},
    {0x17, {kRgba | XPS_IMGFMT_PREMULTIPLIED, 4, 64, 16}},
    {0x18, {XPS_IMGFMT_RGB | XPS_IMGFMT_FIXED, 3, 96, 32}},
    {0x19, {kRgba | XPS_IMGFMT_FLOAT, 4, 128, 32}},
    {0x1A, {kRgba | XPS_IMGFMT_FLOAT | XPS_IMGFMT_PREMULTIPLIED, 4, 128, 32}},
    {0x1B, {XPS_IMGFMT_RGB | XPS_IMGFMT_FLOAT, 3, 128, 32}},
    {0x1C, {XPS_IMGFMT_CMYK, 4, 32, 8}},
    {0x1D, {kRgba | XPS_IMGFMT_FIXED, 4, 64, 16}},
    {0x1E, {kRgba | XPS_IMGFMT_FIXED, 4, 128, 32}},
    {0x1F, {XPS_IMGFMT_CMYK, 4, 64, 16}},
    {0x20, {XPS_IMGFMT_NCHANNEL, 3, 24, 8}, 6},
    {0x26, {XPS_IMGFMT_NCHANNEL, 3, 48, 16}, 6},
    {0x2C, {XPS_IMGFMT_CMYK | XPS_IMGFMT_ALPHA, 5, 40, 8}},
    {0x2D, {XPS_IMGFMT_CMYK | XPS_IMGFMT_ALPHA, 5, 80, 16}},
    {0x2E, {XPS_IMGFMT_NCHANNEL | XPS_IMGFMT_ALPHA, 4, 32, 8}, 6},
    {0x34, {XPS_IMGFMT_NCHANNEL | XPS_IMGFMT_ALPHA, 4, 64, 16}, 6},
    {0x3A, {kRgba | XPS_IMGFMT_HALF, 4, 64, 16}},
    {0x3B, {XPS_IMGFMT_RGB | XPS_IMGFMT_HALF, 3, 48, 16}},
    {0x3D, {XPS_IMGFMT_RGBE, 3, 32, 8}},
    {0x3E, {XPS_IMGFMT_GRAY | XPS_IMGFMT_HALF, 1, 16, 16}},
    {0x3F, {XPS_IMGFMT_GRAY | XPS_IMGFMT_FIXED, 1, 32, 32}},
    {0x40, {XPS_IMGFMT_RGB | XPS_IMGFMT_FIXED, 3, 64, 16}},
    {0x41, {XPS_IMGFMT_RGB | XPS_IMGFMT_FIXED, 3, 128, 32}},
    {0x42, {XPS_IMGFMT_RGB | XPS_IMGFMT_HALF, 3, 64, 16}},
};

}  // namespace

std::optional<xpsImageFormat_t> xpsImageFormat_t::fromGuid(const std::array<uint8_t, 16>& guid) {
    // The first three groups of a GUID are stored low byte first, so 6FDDC324 begins with 0x24 in
    // the prefix.
    if (!std::equal(kGuidPrefix.begin(), kGuidPrefix.end(), guid.begin())) {
        return std::nullopt;
    }
    for (const FormatRow& row : kFormatTable) {
        // Unsigned, so an identifier below the row's first wraps to a huge step and fails the same
        // test as one beyond the run.
        const uint32_t step = uint32_t(guid.back() - row.firstId);
        if (step < row.count) {
            xpsImageFormat_t format = row.format;
            // Identifier 0x22 is step 2 in the run from 0x20: 3 + 2 channels make 5, and 24 + 2 *
            // 8 bits make 40.
            format.channels += step;
            format.bitsPerPixel += step * format.bitsPerChannel;
            return format;
        }
    }
    return std::nullopt;
}

// Chooses for each axis separately. Zero, infinity and NaN keep the value already there; a
// negative number is taken over, and the core then refuses the header.
void xpsImageInfo_t::setResolution(float x, float y) {
    const auto choose = [](float value, float otherwise) {
        return value != 0 && std::isfinite(value) ? value : otherwise;
    };
    resolution = {choose(x, resolution.x), choose(y, resolution.y)};
}

uint64_t xpsImageInfo_t::bufferSize() const {
    uint64_t bytes = 0;
    // Rows are padded to a multiple of 4 bytes: 10 pixels of 24 bits take 30 bytes and count as
    // 32.
    const uint64_t stride = (format.rowBytes(size.width) + 3) / 4 * 4;
    // On overflow the answer is above every limit, so the core's size check rejects the image
    // instead of seeing a small wrapped number.
    return __builtin_mul_overflow(stride, uint64_t(size.height), &bytes) ? UINT64_MAX : bytes;
}
