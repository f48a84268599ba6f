/*
 * Converts, blends, compares and premultiplies colours whose channels share one union. The flags
 * alone tell which member holds them, and the code asks in a fixed order: U8, then U16, else
 * float. Integer encodings are described by a Scale, so that one formula in recode() serves most
 * pairs of them. The flags must therefore be right before a call, those of a destination included.
 */
#include "common/cmnColor.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "common/cmnMath.h"

namespace {

using enum cmnColorFlag;

// An integer encoding: the codes of 0.0 and of 1.0 above it.
struct Scale {
    uint32_t zero, unit;
    friend bool operator==(Scale, Scale) = default;
};

constexpr Scale kScale8{0, 255};
constexpr Scale kScale16{0, 65535};
constexpr Scale kScaleScRgb{cmnColor_t::kScRgbZero, cmnColor_t::kScRgbUnit};

// The Float flag itself is not asked, in agreement with sampleBytes().
bool isFloat(const cmnColor_t& color) { return !color.flags.has(U8 | U16); }

Scale scaleOf(const cmnColor_t& color) {
    return color.flags.has(U8) ? kScale8 : color.flags.has(ScRgb) ? kScaleScRgb : kScale16;
}

// The union has room for 32, 16 or 8 channels of 1, 2 or 4 bytes; a larger count is cut so that
// loops stay inside it.
unsigned channelsOf(const cmnColor_t& color) {
    return std::min<unsigned>(color.count, sizeof color.u8 / color.sampleBytes());
}

uint32_t codeAt(const cmnColor_t& color, unsigned i) { return color.flags.has(U8) ? color.u8[i] : color.u16[i]; }

void setCode(cmnColor_t& color, unsigned i, auto code) {
    if (color.flags.has(U8)) {
        color.u8[i] = cmnSaturate<uint8_t>(code);
    } else {
        color.u16[i] = cmnSaturate<uint16_t>(code);
    }
}

uint32_t recode(uint32_t code, Scale from, Scale to) {
    // Equal scales skip the clamp below, so scRGB codes under 0.0 or over 1.0 survive a copy.
    if (from == to) {
        return code;
    }
    if (from == kScale16 && to == kScale8) {
        return code >> 8;
    }
    // Clamping keeps the subtraction from wrapping and the product within 32 bits (at most 65535 x
    // 8192). The division truncates: scRGB 8192 becomes 4096 x 255 / 8192 = 127 in 8 bits.
    return (std::clamp(code, from.zero, from.zero + from.unit) - from.zero) * to.unit / from.unit + to.zero;
}

void convertChannel(const cmnColor_t& source, unsigned from, cmnColor_t& destination, unsigned to) {
    const Scale in = scaleOf(source), out = scaleOf(destination);
    if (isFloat(destination)) {
        // Not clamped: scRGB code 0 becomes (0 - 4096) / 8192 = -0.5.
        destination.f32[to] =
            isFloat(source) ? source.f32[from] : (float(codeAt(source, from)) - float(in.zero)) / float(in.unit);
    } else if (isFloat(source)) {
        setCode(destination, to, source.f32[from] * float(out.unit) + (float(out.zero) + 0.5f));
    } else {
        setCode(destination, to, recode(codeAt(source, from), in, out));
    }
}

}  // namespace

cmnColor_t cmnColor_t::rgb8(uint8_t red, uint8_t green, uint8_t blue, float alpha) {
    return {.u8 = {red, green, blue}, .alpha = alpha, .count = 3, .flags = U8};
}

cmnColor_t cmnColor_t::lerp(float t, const cmnColor_t& from, const cmnColor_t& to) {
    cmnColor_t result = from;
    result.alpha += (to.alpha - from.alpha) * t;
    for (unsigned i = 0; i < channelsOf(from); ++i) {
        if (isFloat(from)) {
            result.f32[i] += (to.f32[i] - from.f32[i]) * t;
        } else {
            // Signed, because the difference is negative when a channel falls; unsigned codes
            // would wrap.
            const auto start = int64_t(codeAt(from, i));
            const int64_t end = from.flags.has(U8) ? to.u8[i] : to.u16[i];
            setCode(result, i, start + cmnSaturate<int32_t>(float(end - start) * t));
        }
    }
    return result;
}

bool cmnColor_t::equals(const cmnColor_t& other) const {
    if (count != other.count || flags != other.flags || !cmnIsNear(alpha, other.alpha)) {
        return false;
    }
    const unsigned channels = channelsOf(*this);
    return isFloat(*this) ? std::equal(f32, f32 + channels, other.f32, cmnIsNear)
                          : std::memcmp(u8, other.u8, size_t(channels) * sampleBytes()) == 0;
}

void cmnColor_t::premultiply() {
    if (flags.has(Premultiplied)) {
        return;
    }
    for (unsigned i = 0; i < channelsOf(*this); ++i) {
        if (flags.has(U8)) {
            // Alpha is first rounded to 8 bits: 0.5 becomes 128, and a channel of 200 then 200 x
            // 128 / 255, about 100.
            u8[i] = uint8_t(pixDiv255(u8[i] * uint32_t(cmnSaturate<uint8_t>(alpha * 255 + 0.5f))));
        } else if (flags.has(U16)) {
            // Only the distance from the code of 0.0 is scaled: 12288, which is 1.0, at alpha 0.5
            // gives 4096 + 4096 = 8192.
            u16[i] = cmnSaturate<uint16_t>(float(u16[i] - kScRgbZero) * alpha + (kScRgbZero + 0.5f));
        } else {
            f32[i] *= alpha;
        }
    }
    flags.set(Premultiplied);
}

// The destination's count and flags are left as they are, so the caller sets them. With three
// channels and differing order, channel 0 goes to 2.
void cmnColor_t::convert(cmnColor_t& destination) const {
    const cmnColor_t source = *this;  // the destination may be this colour
    const unsigned channels = std::min<unsigned>(channelsOf(source), sizeof u8 / destination.sampleBytes());
    const bool swap = source.flags.has(Reversed) != destination.flags.has(Reversed);
    for (unsigned i = 0; i < channels; ++i) {
        convertChannel(source, i, destination, swap ? channels - 1 - i : i);
    }
    destination.alpha = source.alpha;
}

void cmnColor_t::toBytes(uint8_t* bytes) const {
    for (unsigned i = 0; i < channelsOf(*this); ++i) {
        // Rounds where recode() truncates: 0x80FF gives 0x81 here and 0x80 there. 65535 would
        // round up to 256, hence the saturation.
        bytes[i] = flags.has(U8)    ? u8[i]
                   : flags.has(U16) ? cmnSaturate<uint8_t>((u16[i] + 128) >> 8)
                                    : cmnSaturate<uint8_t>(f32[i] * 255 + 0.5f);
    }
}

void cmnColor_t::reverse() {
    const unsigned channels = channelsOf(*this);
    if (flags.has(U8)) {
        std::reverse(u8, u8 + channels);
    } else if (flags.has(U16)) {
        std::reverse(u16, u16 + channels);
    } else {
        std::reverse(f32, f32 + channels);
    }
    // convert() relies on this flag to tell the order of the channels.
    flags.toggle(Reversed);
}

cmnColorPalette::cmnColorPalette(uint32_t requested)
    : entries(requested <= 2    ? 2
              : requested <= 4  ? 4
              : requested <= 16 ? 16
                                : std::max(requested, 256u)) {}
