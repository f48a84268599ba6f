/*
 * Builds plane layouts for the standard format ids and answers questions about any layout. init()
 * looks an id up in one table and appends its planes through addPlane(), which raises planeCount
 * and the format's flags together. The searches and size sums read only the slots below
 * planeCount. deriveStandard() goes the other way: it picks a standard format for a decoded
 * image's first plane, then adjusts the channel count and depth to that image.
 */
#include "render/gphFormat.h"

#include <algorithm>

namespace {

using enum gphPlaneFormatFlag;

constexpr gphPlaneFormatFlags kAlphaPlane = Alpha | InkOnes;
// In this encoding 1.0 is 8192 + 4096 = 12288 and 0.0 is 4096, so neither white nor black is all
// ones or all zeros and both need a flag of their own.
constexpr gphPlaneFormatFlags kScRgbPlane = ScRgb | EraseScRgbOne | InkScRgbZero;

struct Standard_t {
    gphFormatId id;
    gphProfileId colorSpace;
    gphPlaneFormatFlags flags;
    uint8_t channels;
    uint8_t bitsPerChannel;
    bool alphaPlane;
};

// An id without a row here, such as those from 8 to 13, gets no planes from init().
constexpr Standard_t kStandards[] = {
    {kGphFormatMask, kGphProfileNone, InkOnes, 1, 1, false},
    {kGphFormatRgb, kGphProfileSrgb, EraseOnes, 3, 8, false},
    {kGphFormatRgbAlpha, kGphProfileSrgb, EraseOnes, 3, 8, true},
    {kGphFormatBgr, kGphProfileSrgb, EraseOnes | Reversed, 3, 8, false},
    {kGphFormatBgrAlpha, kGphProfileSrgb, EraseOnes | Reversed, 3, 8, true},
    {kGphFormatScRgb, kGphProfileScRgb, kScRgbPlane, 3, 16, false},
    {kGphFormatScRgbAlpha, kGphProfileScRgb, kScRgbPlane, 3, 16, true},
    {kGphFormatAlpha8, kGphProfileSrgb, kAlphaPlane, 1, 8, false},
    {kGphFormatAlpha16, kGphProfileScRgb, kAlphaPlane, 1, 16, false},
    {kGphFormatGray, kGphProfileSgray, EraseOnes, 1, 8, false},
    {kGphFormatGrayAlpha, kGphProfileSgray, EraseOnes, 1, 8, true},
    {kGphFormatScGray, kGphProfileScGray, kScRgbPlane, 1, 16, false},
    {kGphFormatRgb16, kGphProfileSrgb, EraseOnes, 3, 16, false},
    {kGphFormatRgb16Alpha, kGphProfileSrgb, EraseOnes, 3, 16, true},
    {kGphFormatGray16, kGphProfileSgray, EraseOnes, 1, 16, false},
    {kGphFormatGray16Alpha, kGphProfileSgray, EraseOnes, 1, 16, true},
};

gphFormatId integerStandard(bool gray, bool wide, bool alpha) {
    if (gray && alpha) {
        return wide ? kGphFormatGray16Alpha : kGphFormatGrayAlpha;
    }
    if (alpha) {
        return wide ? kGphFormatRgb16Alpha : kGphFormatRgbAlpha;
    }
    return wide ? kGphFormatRgb16 : kGphFormatRgb;
}

}  // namespace

// Only the product with the height can overflow, since a 32-bit width times the bits of a pixel
// stays far below 64 bits. Ten pixels of 24 bits take 240 bits, padded to 32 bytes a row.
uint64_t gphPlaneFormat_t::storageSize(uint32_t width, uint32_t height) const {
    uint64_t size;
    return __builtin_mul_overflow(rowBytes(width), height, &size) ? UINT64_MAX : size;
}

cmnColor_t gphPlaneFormat_t::colorLayout() const {
    cmnColor_t color;
    color.count = channels;
    color.flags = bitsPerChannel() == 16 ? cmnColorFlag::U16 : cmnColorFlag::U8;
    color.flags.set(cmnColorFlag::Reversed, has(Reversed));
    color.flags.set(cmnColorFlag::ScRgb, has(ScRgb));
    return color;
}

gphFormat_t gphFormat_t::init(gphFormatId id, gphSampling_t sampling) {
    gphFormat_t format;
    format.id = id;
    // Must be set before a plane is added, because addPlane() copies it into the plane.
    format.sampling = sampling;
    const auto* standard = std::ranges::find(kStandards, id, &Standard_t::id);
    if (standard != std::end(kStandards)) {
        format.colorSpace = standard->colorSpace;
        format.addPlane(standard->flags, standard->channels * standard->bitsPerChannel, standard->channels);
        if (standard->alphaPlane) {
            format.addPlane(kAlphaPlane, standard->bitsPerChannel);
        }
    }
    return format;
}

gphPlaneFormat_t& gphFormat_t::addPlane(gphPlaneFormatFlags planeFlags, uint32_t bitsPerPixel, uint32_t channels) {
    // at() throws for a ninth plane, before the count has changed.
    gphPlaneFormat_t& plane = planes.at(planeCount);
    ++planeCount;
    plane = {planeFlags, uint16_t(bitsPerPixel), uint8_t(channels), 0, sampling};
    if (plane.has(Alpha)) {
        flags.set(gphFormatFlag::Alpha);
    }
    if (plane.has(Tag)) {
        flags.set(gphFormatFlag::Tag);
    }
    return plane;
}

uint32_t gphFormat_t::findPlane(gphPlaneFormatFlag flag) const {
    uint32_t index = 0;
    // The bound is tested first: with eight planes and no match, planes[8] would lie past the
    // array.
    while (index < planeCount && !planes[index].has(flag)) {
        ++index;
    }
    return index;
}

bool gphFormat_t::hasLowDepthPlane() const {
    return std::any_of(planes.begin(), planes.begin() + planeCount,
                       [](const gphPlaneFormat_t& plane) { return !plane.has(Alpha | Tag) && plane.bits() < 4; });
}

// A differing MixedSampling flag still makes two layouts differ, although the samplings themselves
// are not compared. Equal counts are established before the planes are walked.
bool gphFormat_t::sameLayout(const gphFormat_t& other) const {
    return colorSpace == other.colorSpace && flags == other.flags && planeCount == other.planeCount &&
           std::equal(planes.begin(), planes.begin() + planeCount, other.planes.begin(),
                      [](const gphPlaneFormat_t& a, const gphPlaneFormat_t& b) { return a.sameLayout(b); });
}

uint64_t gphFormat_t::storageSize(uint32_t width, uint32_t height) const {
    uint64_t size = 0;
    for (uint32_t i = 0; i < planeCount; ++i) {
        // For kGphFormatRgbAlpha at 100 by 2 pixels the colour plane takes 2 x 300 bytes and the
        // alpha plane 2 x 100, together 800.
        size = gphAddSizes(size, planes[i].storageSize(width, height));
    }
    return size;
}

bool gphFormat_t::deriveStandard(gphFormat_t& standard) const {
    // This copy and the alpha flag are taken before `standard` is written, so the caller may pass
    // this same format as the result.
    const gphPlaneFormat_t plane = planes[0];
    if (!plane.isEncoded() && !plane.has(Packed) && plane.extraBits == 0 && !plane.hasInterleavedAlpha()) {
        return false;
    }
    const bool alpha = hasAlpha();
    if (plane.has(ScRgb)) {
        // The table has no scRGB gray with alpha, so gray that has alpha becomes three-channel
        // scRGB.
        const gphFormatId opaque = plane.channels == 1 ? kGphFormatScGray : kGphFormatScRgb;
        standard = init(alpha ? kGphFormatScRgbAlpha : opaque, sampling);
        return true;
    }
    // An index stands for a whole RGB colour.
    const uint32_t colorChannels = plane.has(Indexed) ? 3 : plane.channels - plane.hasInterleavedAlpha();
    // A 5-6-5 pixel of three channels has 16 / 3 = 5 bits per channel and widens to 8; 48 bits
    // over three channels give 16.
    const bool wide = plane.bitsPerChannel() > 8;
    standard = init(integerStandard(colorChannels == 1, wide, alpha), sampling);
    // Only the colour plane is adjusted; an alpha plane that init() added stays as it is. Four
    // 8-bit channels without alpha end up with 32 bits per pixel under an RGB id.
    standard.planes[0].channels = uint8_t(colorChannels);
    standard.planes[0].bitsPerPixel = uint16_t(colorChannels * (wide ? 16 : 8));
    return true;
}
