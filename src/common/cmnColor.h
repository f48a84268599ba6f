#pragma once

#include <cstdint>
#include <vector>

#include "common/cmnFlags.h"
#include "common/cmnMath.h"

enum class cmnColorFlag : uint16_t {
    U8 = 0x1,
    U16 = 0x2,
    Float = 0x4,
    Reversed = 0x8,  // last channel first: blue, green, red
    Premultiplied = 0x10,
    ScRgb = 0x20,  // with U16: value x 8192 + 4096
};
CMN_FLAGS(cmnColorFlag)
using cmnColorFlags = cmnFlags<cmnColorFlag>;

// A colour in no particular colour space: channels in one of four encodings, and an opacity.
struct cmnColor_t {
    static constexpr unsigned kMaxChannels = 8;  // in every encoding
    static constexpr uint16_t kScRgbZero = 4096;
    static constexpr uint16_t kScRgbUnit = 8192;

    union {
        uint8_t u8[32] = {};
        uint16_t u16[16];
        float f32[8];
    };
    float alpha = 1;
    uint8_t count = 0;
    cmnColorFlags flags;

    static cmnColor_t rgb8(uint8_t red, uint8_t green, uint8_t blue, float alpha = 1);
    // Between two colours of one encoding; integer channels are truncated towards `from`.
    static cmnColor_t lerp(float t, const cmnColor_t& from, const cmnColor_t& to);

    unsigned sampleBytes() const { return flags.has(cmnColorFlag::U8) ? 1 : flags.has(cmnColorFlag::U16) ? 2 : 4; }
    // Same encoding and channels; floats and alpha to within FLT_EPSILON.
    bool equals(const cmnColor_t& other) const;
    // To within FLT_EPSILON as well. What is drawn must agree with what the page was prepared for, so nobody compares
    // the alpha of a colour with 1 in another way.
    bool isOpaque() const { return cmnIsNear(alpha, 1); }

    // Multiplies the channels by alpha, once. 16-bit channels are taken as scRGB.
    void premultiply();
    // Writes this colour's channels and alpha in the encoding and order that the destination's flags name.
    void convert(cmnColor_t& destination) const;
    // `count` 8-bit samples, in the present order.
    void toBytes(uint8_t* bytes) const;
    // Reverses the channels and toggles the flag.
    void reverse();
};

// The colour table of an indexed image. The count and flags of entry 0 describe every entry.
class cmnColorPalette {
public:
    // Has as many entries as the narrowest index of 1, 2, 4 or 8 bits can name, or `requested` above 256.
    explicit cmnColorPalette(uint32_t requested);
    virtual ~cmnColorPalette() = default;
    cmnColorPalette(const cmnColorPalette&) = default;
    cmnColorPalette& operator=(const cmnColorPalette&) = default;

    std::vector<cmnColor_t> entries;
};
