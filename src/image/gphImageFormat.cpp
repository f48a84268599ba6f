/*
 * Translates the description of decoded pixels into the renderer's plane format, and tells which
 * pixels can be drawn, which profile to assume and whether a given one fits. The functions keep no
 * state and can be called in any order. They agree on two readings: 16-bit BGR with 5-bit channels
 * is packed, and an indexed image has three colour channels whatever its own count says.
 */
#include "image/gphImageFormat.h"

#include "common/cmnByteView.h"

namespace {

using enum gphPlaneFormatFlag;

constexpr xpsImageFormatFlags kAnyGray = XPS_IMGFMT_GRAY | XPS_IMGFMT_BILEVEL;
constexpr xpsImageFormatFlags kScRgbEncodings = XPS_IMGFMT_HALF | XPS_IMGFMT_FLOAT | XPS_IMGFMT_FIXED | XPS_IMGFMT_RGBE;

// A row's flag is set when any of its format bits is present, so a half-float image gets both Half
// and ScRgb.
constexpr std::pair<xpsImageFormatFlags, gphPlaneFormatFlag> kPlaneFlags[] = {
    {XPS_IMGFMT_INDEXED, Indexed}, {XPS_IMGFMT_BGR, Reversed}, {XPS_IMGFMT_HALF, Half},
    {XPS_IMGFMT_FLOAT, Float},     {XPS_IMGFMT_FIXED, Fixed},  {XPS_IMGFMT_RGBE, SharedExponent},
    {kScRgbEncodings, ScRgb},
};

bool isPacked16(const xpsImageFormat_t& format) {
    return format.has(XPS_IMGFMT_BGR) && format.bitsPerPixel == 16 && format.bitsPerChannel == 5;
}

uint32_t colorChannels(const xpsImageFormat_t& format) {
    return format.has(XPS_IMGFMT_INDEXED) ? 3 : format.channels - format.hasAlphaChannel();
}

}  // namespace

gphFormat_t gphNativeFormat(const xpsImageInfo_t& info) {
    const xpsImageFormat_t& pixels = info.format;
    gphPlaneFormatFlags flags;
    for (const auto& [any, flag] : kPlaneFlags) {
        flags.set(flag, pixels.has(any));
    }
    flags.set(Alpha, pixels.hasAlphaChannel());
    flags.set(Packed, isPacked16(pixels));
    if (pixels.has(kAnyGray) && pixels.bitsPerPixel < 8) {
        flags.set(Indexed);
    }
    const bool is565 = isPacked16(pixels) && !pixels.has(XPS_IMGFMT_555);
    // Packed 565 spends all 16 bits on samples, where 3 channels of 5 bits would give 15. A 555
    // pixel does count 15, which leaves 1 extra bit below.
    const uint32_t sampleBits = is565 ? 16 : pixels.channels * pixels.bitsPerChannel;

    gphFormat_t format;
    // A resolution that is missing or rounds to 0 becomes 1.
    format.sampling = {std::max(cmnRound(info.resolution.x), 1), std::max(cmnRound(info.resolution.y), 1)};
    format.addPlane(flags, sampleBits, pixels.channels).extraBits = uint8_t(pixels.bitsPerPixel - sampleBits);
    if (info.alphaDepth() != 0) {
        format.addPlane(Alpha | InkOnes, info.alphaDepth());
    }
    return format;
}

bool gphIsDrawable(const xpsImageFormat_t& format) {
    const uint32_t depth = format.bitsPerChannel;
    if (format.has(XPS_IMGFMT_INDEXED)) {
        return depth == 4 || depth == 8 || ((depth == 1 || depth == 2) && !format.hasAlphaChannel());
    }
    if (format.has(kAnyGray) && format.channels == 1 && (depth == 1 || depth == 2 || depth == 4)) {
        return true;
    }
    return depth == 8 || depth == 16 || format.has(kScRgbEncodings | XPS_IMGFMT_PACKED10) || isPacked16(format);
}

gphAssumedProfile gphAssumedProfileOf(const xpsImageFormat_t& format) {
    using enum gphAssumedProfile;
    // Tested before plain grey, because grey in one of these encodings has to give ScGray.
    if (format.has(kScRgbEncodings)) {
        return format.has(kAnyGray) ? ScGray : ScRgb;
    }
    if (format.has(kAnyGray)) {
        return Gray;
    }
    return colorChannels(format) > 3 ? PageCmyk : PageRgb;
}

bool gphProfileFits(const xpsImageFormat_t& format, gphProfileFacts_t profile) {
    return profile.channels == colorChannels(format) &&
           (format.has(kAnyGray) || !format.has(kScRgbEncodings) || profile.colorSpace == cmnTag("RGBd"));
}

std::vector<cmnColor_t> gphGrayRamp(const xpsImageFormat_t& format) {
    std::vector<cmnColor_t> ramp(size_t(1) << format.bitsPerPixel);
    for (size_t i = 0; i < ramp.size(); ++i) {
        // Spreads the indices over 0 to 255: 2 bits give 0, 85, 170 and 255. At least 1 bit per
        // pixel is needed, or the divisor would be 0.
        ramp[i].u8[0] = uint8_t(i * 255 / (ramp.size() - 1));
        ramp[i].count = 1;
        ramp[i].flags = cmnColorFlag::U8;
    }
    if (format.has(XPS_IMGFMT_WHITEISZERO)) {
        std::ranges::reverse(ramp);
    }
    return ramp;
}
