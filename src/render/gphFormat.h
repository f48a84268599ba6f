// How the pixels of a bitmap are laid out: up to eight planes, each with its own depth and meaning.
#pragma once

#include <array>
#include <cstdint>

#include "common/cmnColor.h"
#include "common/cmnFlags.h"
#include "common/cmnGeometry.h"

// A colour profile as the colour manager numbers it. It is also the colour space of a format.
using gphProfileId = uint32_t;
inline constexpr gphProfileId kGphProfileNone = 0;  // not registered; the colour space of a mask
inline constexpr gphProfileId kGphProfileSrgb = 1;
inline constexpr gphProfileId kGphProfileScRgb = 2;
inline constexpr gphProfileId kGphProfileSgray = 3;
inline constexpr gphProfileId kGphProfileScGray = 4;
inline constexpr gphProfileId kGphProfileDevice1 = 5;  // device format 1, and the page's device override profile
inline constexpr gphProfileId kGphProfileDevice2 = 6;
inline constexpr gphProfileId kGphProfileFirstFree = 7;

// The standard formats. Any other id is a serial from gphColorMgr::nextFormatId().
using gphFormatId = uint32_t;
inline constexpr gphFormatId kGphFormatMask = 1;  // 1-bit coverage
inline constexpr gphFormatId kGphFormatRgb = 2;
inline constexpr gphFormatId kGphFormatRgbAlpha = 3;
inline constexpr gphFormatId kGphFormatBgr = 4;
inline constexpr gphFormatId kGphFormatBgrAlpha = 5;
inline constexpr gphFormatId kGphFormatScRgb = 6;
inline constexpr gphFormatId kGphFormatScRgbAlpha = 7;
inline constexpr gphFormatId kGphFormatComposite1 = 8;  // 8 to 13 are laid out by the output
inline constexpr gphFormatId kGphFormatComposite1Tag = 9;
inline constexpr gphFormatId kGphFormatPlanes1 = 10;
inline constexpr gphFormatId kGphFormatComposite2 = 11;
inline constexpr gphFormatId kGphFormatComposite2Tag = 12;
inline constexpr gphFormatId kGphFormatPlanes2 = 13;
inline constexpr gphFormatId kGphFormatAlpha8 = 14;
inline constexpr gphFormatId kGphFormatAlpha16 = 15;
inline constexpr gphFormatId kGphFormatGray = 16;
inline constexpr gphFormatId kGphFormatGrayAlpha = 17;
inline constexpr gphFormatId kGphFormatScGray = 18;
inline constexpr gphFormatId kGphFormatRgb16 = 19;
inline constexpr gphFormatId kGphFormatRgb16Alpha = 20;
inline constexpr gphFormatId kGphFormatGray16 = 21;
inline constexpr gphFormatId kGphFormatGray16Alpha = 22;

// Erasing a plane gives white paper, transparency or an empty mask; inking gives black, opacity or coverage.
// Without a flag that says otherwise, either value is all bits clear.
enum class gphPlaneFormatFlag : uint16_t {
    EraseOnes = 0x1,
    EraseScRgbOne = 0x2,
    InkOnes = 0x4,
    InkScRgbZero = 0x8,
    Alpha = 0x10,  // with several channels: alpha is the last of them
    Indexed = 0x20,
    Reversed = 0x40,  // blue first; an interleaved alpha stays last
    ScRgb = 0x80,     // alone: value x 8192 + 4096
    // The encodings of decoded images, which only conversion reads.
    Half = 0x100,
    Float = 0x200,
    Fixed = 0x400,
    SharedExponent = 0x800,
    Packed = 0x1000,  // 5-5-5 (15 bits and 1 extra) or 5-6-5
    Tag = 0x2000,     // what kind of object painted each pixel
};
CMN_FLAGS(gphPlaneFormatFlag)
using gphPlaneFormatFlags = cmnFlags<gphPlaneFormatFlag>;

enum class gphFormatFlag : uint32_t {
    Alpha = 0x1,
    Tag = 0x2,
    MixedSampling = 0x4000,  // some plane's sampling differs from the format's
};
CMN_FLAGS(gphFormatFlag)

// Samples per inch. A plane has (its sampling / the format's sampling) samples per pixel.
struct gphSampling_t {
    int32_t x = 1, y = 1;

    friend bool operator==(gphSampling_t, gphSampling_t) = default;
};

// A sum of sizes that sticks at UINT64_MAX, which no allocation grants.
constexpr uint64_t gphAddSizes(uint64_t a, uint64_t b) { return a > UINT64_MAX - b ? UINT64_MAX : a + b; }

struct gphPlaneFormat_t {
    gphPlaneFormatFlags flags;
    uint16_t bitsPerPixel = 0;
    uint8_t channels = 0;
    uint8_t extraBits = 0;  // filler after each pixel
    gphSampling_t sampling;

    bool has(gphPlaneFormatFlags any) const { return flags.has(any); }
    // What a pixel takes up.
    uint32_t bits() const { return uint32_t(bitsPerPixel) + extraBits; }
    uint32_t bitsPerChannel() const { return channels ? bitsPerPixel / channels : 0; }
    // Rows are padded to 32 bits.
    uint64_t rowBytes(uint32_t width) const { return (uint64_t(width) * bits() + 31) / 32 * 4; }

    bool isEncoded() const {
        using enum gphPlaneFormatFlag;
        return has(Half | Float | Fixed | SharedExponent);
    }
    bool isAlphaOnly() const { return has(gphPlaneFormatFlag::Alpha) && channels == 1; }
    bool hasInterleavedAlpha() const { return has(gphPlaneFormatFlag::Alpha) && channels > 1; }

    // The bytes of `height` rows; UINT64_MAX when that overflows.
    uint64_t storageSize(uint32_t width, uint32_t height) const;
    bool sameLayout(const gphPlaneFormat_t& other) const {
        return flags == other.flags && bitsPerPixel == other.bitsPerPixel && channels == other.channels &&
               extraBits == other.extraBits;
    }

    // A colour without a value yet, whose channel count, sample width, encoding and order are this plane's.
    cmnColor_t colorLayout() const;

    friend bool operator==(const gphPlaneFormat_t&, const gphPlaneFormat_t&) = default;
};

// A plain value. Device formats keep their ids when the module changes them, so compare formats whole.
struct gphFormat_t {
    static constexpr uint32_t kMaxPlanes = 8;

    gphFormatId id = 0;
    gphProfileId colorSpace = kGphProfileNone;
    cmnFlags<gphFormatFlag> flags;
    uint32_t planeCount = 0;
    gphSampling_t sampling;
    std::array<gphPlaneFormat_t, kMaxPlanes> planes{};

    // A standard format; any other id gives one without planes.
    static gphFormat_t init(gphFormatId id, gphSampling_t sampling = {});

    // Appends a plane at the format's own sampling, and notes an alpha or tag plane in the flags.
    gphPlaneFormat_t& addPlane(gphPlaneFormatFlags planeFlags, uint32_t bitsPerPixel, uint32_t channels = 1);

    bool hasAlpha() const { return flags.has(gphFormatFlag::Alpha); }
    bool hasTag() const { return flags.has(gphFormatFlag::Tag); }
    bool isAlphaOnly() const { return id == kGphFormatAlpha8 || id == kGphFormatAlpha16; }
    bool isDevicePlanes() const { return id == kGphFormatPlanes1 || id == kGphFormatPlanes2; }
    // The index of the first such plane; planeCount when there is none.
    uint32_t alphaPlane() const { return findPlane(gphPlaneFormatFlag::Alpha); }
    uint32_t tagPlane() const { return findPlane(gphPlaneFormatFlag::Tag); }
    // Whether a colour plane has fewer than 4 bits.
    bool hasLowDepthPlane() const;

    // Whether pixels of the one format are pixels of the other, whatever their ids and sampling.
    bool sameLayout(const gphFormat_t& other) const;

    // The bytes of all planes at the full size, sampling ignored; UINT64_MAX when that overflows.
    uint64_t storageSize(uint32_t width, uint32_t height) const;
    uint64_t storageSize(const cmnRect_t& rect) const {
        return storageSize(uint32_t(rect.width()), uint32_t(rect.height()));
    }

    // Whether this layout of a decoded image must be converted before use; if so, `standard` gets the format to
    // convert it to. It keeps a standard id even where the channel count is not that id's.
    bool deriveStandard(gphFormat_t& standard) const;

    friend bool operator==(const gphFormat_t&, const gphFormat_t&) = default;

private:
    uint32_t findPlane(gphPlaneFormatFlag flag) const;
};

// The colour table of an indexed plane, with the colour space of its entries.
class gphPalette : public cmnColorPalette {
public:
    gphPalette(uint32_t requested, gphProfileId space) : cmnColorPalette(requested), colorSpace(space) {}

    gphProfileId colorSpace;
};

// VNO_HINT_ bits: what kind of object a colour or an image belongs to. The output may change them in passing.
using gphHints = uint32_t;
