/*
 * Converts rows of samples between encodings, separates alpha from colour, and expands palette
 * indices. The public functions turn run-time encodings and index depths into compile-time
 * constants, which pick a row loop and its per-sample rule; an unsupported combination returns
 * false with nothing written. Colour and alpha have separate rules because they round and clamp
 * differently. Splitting runs the colour path over all samples of a pixel but the last, then the
 * alpha path over that last one.
 */
#include "kernels/planes/cvtSamples.h"

#include <cmath>
#include <limits>

#include "kernels/pixBits.h"
#include "kernels/pixWide.h"

namespace {

using enum pixSampleEncoding;

// The type in which a sample is loaded and stored. F16 falls through to uint16_t and is handled as
// a raw bit pattern; a Bit is a byte until its row is packed.
template <pixSampleEncoding E>
using Stored = std::conditional_t<
    E == U8 || E == Bit, uint8_t,
    std::conditional_t<E == F32, float,
                       std::conditional_t<E == Fx16, int16_t, std::conditional_t<E == Fx32, int32_t, uint16_t>>>>;

template <pixSampleEncoding E>
constexpr Stored<E> kMax = std::numeric_limits<Stored<E>>::max();

constexpr uint32_t kHalfSign = 0x8000;
constexpr uint32_t kHalfExponent = 0x7C00;

// Zero, subnormals, infinity and NaN are read like any other number: a half 0 is 2^-15.
float halfToFloat(uint32_t half) {
    // Moving exponent and mantissa up 13 bits and adding 112 changes the exponent bias from 15 to
    // 127: 0x3C00 becomes 0x3F800000, which is 1.0.
    return std::bit_cast<float>((half & kHalfSign) << 16 | (((half & ~kHalfSign) << 13) + (112u << 23)));
}

// Tests the bits, because halfToFloat turns zero into a small positive number.
bool halfIsPositive(uint32_t half) { return half != 0 && !(half & kHalfSign); }

template <pixSampleEncoding From>
float toFloat(Stored<From> sample) {
    if constexpr (From == F16) {
        return halfToFloat(sample);
    } else if constexpr (From == Fx16) {
        return static_cast<float>(sample) / kFx16One;
    } else if constexpr (From == Fx32) {
        return static_cast<float>(sample) / kFx32One;
    } else if constexpr (From == F32) {
        return sample;
    } else {
        return static_cast<float>(sample) / kMax<From>;
    }
}

scRgbFixed16 offsetScRgb(int32_t scaled) {
    return static_cast<scRgbFixed16>(std::clamp(scaled + kScRgbZero, 0, 65535));
}

template <pixSampleEncoding From>
scRgbFixed16 toScRgb(Stored<From> sample) {
    if constexpr (From == F32) {
        // NaN fails the comparison and becomes 0 like anything below -0.5, and the cap of 8.0
        // keeps the cast within int32_t.
        return sample >= -0.5f ? offsetScRgb(static_cast<int32_t>(std::min(sample, 8.0f) * 8192.0f + 0.5f)) : 0;
    } else if constexpr (From == F16) {
        // Zero and subnormals, whose exponent bits are clear, go straight to scRGB zero. Even the
        // largest pattern stays below 2^17, so 8192 times it still fits int32_t.
        return sample & kHalfExponent ? offsetScRgb(static_cast<int32_t>(halfToFloat(sample) * 8192.0f)) : kScRgbZero;
    } else {
        // Only Fx16 and Fx32 get here. Dropping 11 bits brings Fx32 to the 8192 steps per unit of
        // Fx16.
        const int32_t scaled = From == Fx32 ? sample >> 11 : sample;
        return scaled <= -4095 ? 0 : offsetScRgb(scaled);
    }
}

// Tells cvtSamples which pairs get a loop. Between different encodings, Sc16 is never a source,
// F32 pairs with the rest in both directions, U8 and U16 convert to each other but not to Sc16,
// and F16, Fx16 and Fx32 reach Sc16 but not the integers.
template <pixSampleEncoding From, pixSampleEncoding To>
constexpr bool kHasColourRule = From == To ? From == U8 || From == U16 || From == F32 || From == Sc16
                                           : From != Sc16 && (To == F32 || From == F32 ||
                                                              (From == U8 || From == U16) != (To == Sc16));

template <pixSampleEncoding From, pixSampleEncoding To>
Stored<To> convertColour(Stored<From> sample) {
    if constexpr (From == To) {
        return sample;
    } else if constexpr (To == F32) {
        return toFloat<From>(sample);
    } else if constexpr (To == Sc16) {
        return toScRgb<From>(sample);
    } else if constexpr (From == F32) {
        // Truncates: 0.5 becomes 127 in U8. NaN fails the comparison and gives 0.
        return static_cast<Stored<To>>(sample >= 0.0f ? std::min(sample, 1.0f) * kMax<To> : 0.0f);
    } else {
        // Times 257 repeats the byte, 0x12 becoming 0x1212, so 255 reaches 65535 and the shift
        // back restores the byte exactly.
        return static_cast<Stored<To>>(From == U8 ? sample * 257 : sample >> 8);
    }
}

template <pixSampleEncoding From>
uint16_t encodedAlphaToU16(Stored<From> sample) {
    if constexpr (From == F16) {
        return halfIsPositive(sample) ? static_cast<uint16_t>(std::min(halfToFloat(sample) * 65536.0f, 65535.0f)) : 0;
    } else if constexpr (From == Fx16) {
        // Widens 13 fraction bits to 16 by repeating the top ones: 4096, which is 0.5, gives 32768
        // | 4 = 32772. From 8191 upwards alpha is opaque.
        return sample < 0 ? 0 : sample < 8191 ? static_cast<uint16_t>(sample << 3 | sample >> 10) : 65535;
    } else {
        return static_cast<uint16_t>(std::clamp(sample >> 8, 0, 65535));
    }
}

template <pixSampleEncoding From, pixSampleEncoding To>
Stored<To> convertAlpha(Stored<From> sample) {
    if constexpr (To == Bit && From == F16) {
        // A raw half with its sign bit set would pass the numeric test below.
        return halfIsPositive(sample);
    } else if constexpr (To == Bit) {
        return !(sample <= 0);  // NaN counts as visible
    } else if constexpr (To == F32 || From == U8 || From == U16) {
        return convertColour<From, To>(sample);
    } else if constexpr (From == F32) {
        // Rounds where the colour rule truncates: 0.5 becomes 128 in U8, not 127.
        return static_cast<Stored<To>>(sample > 0.0f ? std::min(sample, 1.0f) * kMax<To> + 0.5f : 0.0f);
    } else {
        return convertColour<U16, To>(encodedAlphaToU16<From>(sample));
    }
}

template <pixSampleEncoding From, pixSampleEncoding To>
void convertColourRows(cvtSource_t source, pixRows_t target, pixSize_t size, ptrdiff_t channels, bool reversed) {
    const ptrdiff_t step = source.samplesPerPixel;
    // Where count is a compile-time constant the inner loop has a fixed length. Samples of a pixel
    // beyond count are skipped by pitch.
    const auto convertRow = [&](const uint8_t* from, uint8_t* to, ptrdiff_t pixels, auto count, ptrdiff_t pitch) {
        const ptrdiff_t first = reversed ? count - 1 : 0;
        const ptrdiff_t direction = reversed ? -1 : 1;
        for (ptrdiff_t x = 0; x < pixels; ++x) {
            for (ptrdiff_t c = 0; c < count; ++c) {
                const auto sample = pixLoad<Stored<From>>(from, x * pitch + first + c * direction);
                pixStore<Stored<To>>(to, x * count + c, convertColour<From, To>(sample));
            }
        }
    };
    if (From == U8 && To == U8 && channels == 3 && (step == 4 || (step == 3 && reversed))) {
        // Must run before the loop below. It works in groups of four columns and spills past them,
        // so it leaves at least two columns for the loop to overwrite: of width 10 it does 8.
        // Without wide vectors it does none.
        const int32_t done = pixWideGather24(target, source.rows, step, size, reversed);
        source.rows.bits += done * step;
        target.bits += done * channels;
        size.width -= done;
    }
    for (ptrdiff_t y = 0; y < size.height; ++y) {
        const uint8_t* from = source.rows.row(y);
        // Dense pixels in unchanged order need no grouping, so a row is converted as one long run
        // of single samples.
        if (step == channels && !reversed) {
            convertRow(from, target.row(y), size.width * channels, std::integral_constant<ptrdiff_t, 1>{}, 1);
        } else if (channels == 3) {
            convertRow(from, target.row(y), size.width, std::integral_constant<ptrdiff_t, 3>{}, step);
        } else {
            convertRow(from, target.row(y), size.width, channels, step);
        }
    }
}

// Both rules clamp at 1.0. In scRGB the mantissa is repeated, so that 255 stands for a whole step.
template <pixSampleEncoding To>
Stored<To> convertRgbe(uint32_t mantissa, int exponent) {
    if constexpr (To == F32) {
        // The exponent is biased by 128 and the mantissa has 8 fraction bits, hence 136: mantissa
        // 128 with exponent 129 gives 1.0.
        const auto factor = static_cast<float>(std::ldexp(1.0, exponent - 136));
        return exponent == 0 ? 0.0f : std::min(1.0f, static_cast<float>(mantissa) * factor);
    } else {
        // Mantissa 255 becomes 0xFFFFFF, and exponent 128 shifts it by 11 to 8191 steps above
        // zero. Products have at most 24 bits, so small exponents, including 0, shift everything
        // out and give black.
        const uint32_t scaled = mantissa * 0x010101 >> std::clamp(139 - exponent, 0, 31);
        return static_cast<scRgbFixed16>(std::min<uint32_t>(kScRgbZero + scaled, kScRgbOne));
    }
}

template <pixSampleEncoding To>
void convertRgbeRows(pixConstRows_t source, pixRows_t target, pixSize_t size, bool reversed) {
    for (ptrdiff_t y = 0; y < size.height; ++y) {
        for (ptrdiff_t x = 0; x < size.width; ++x) {
            const uint8_t* pixel = source.row(y) + x * 4;
            for (ptrdiff_t c = 0; c < 3; ++c) {
                pixStore<Stored<To>>(target.row(y), x * 3 + c, convertRgbe<To>(pixel[reversed ? 2 - c : c], pixel[3]));
            }
        }
    }
}

// Writes alpha(x) for every pixel of a row of an alpha plane.
template <pixSampleEncoding To, class Fn>
void writeAlphaRow(uint8_t* row, ptrdiff_t width, Fn alpha) {
    if constexpr (To == Bit) {
        pixPackRow<1>(row, width, alpha);
    } else {
        for (ptrdiff_t x = 0; x < width; ++x) {
            pixStore<Stored<To>>(row, x, alpha(x));
        }
    }
}

template <pixSampleEncoding From, pixSampleEncoding To, auto Rule>
void convertAlphaRows(cvtSource_t source, pixRows_t target, pixSize_t size) {
    const ptrdiff_t step = source.samplesPerPixel;
    for (ptrdiff_t y = 0; y < size.height; ++y) {
        const uint8_t* from = source.rows.row(y);
        writeAlphaRow<To>(target.row(y), size.width,
                          [=](ptrdiff_t x) { return Rule(pixLoad<Stored<From>>(from, x * step + step - 1)); });
    }
}

// index(row, x) is the palette index of a source pixel.
template <class Index>
void expandIndices(pixConstRows_t source, const pixPalette_t& palette, pixRows_t target, pixSize_t size, Index index) {
    const auto expand = [=, entries = palette.entry(0)](auto pixelBytes) {
        const size_t bytes = pixelBytes;
        for (ptrdiff_t y = 0; y < size.height; ++y) {
            const uint8_t* from = source.row(y);
            uint8_t* to = target.row(y);
            for (ptrdiff_t x = 0; x < size.width; ++x, to += bytes) {
                std::memcpy(to, entries + index(from, x) * bytes, bytes);
            }
        }
    };
    if (!pixWithConstant<1u, 2u, 3u, 4u, 6u, 8u>(palette.pixelBytes(), expand)) {
        expand(palette.pixelBytes());
    }
}

bool isInteger(pixSampleEncoding encoding) { return encoding == U8 || encoding == U16; }

}  // namespace

bool cvtSamples(const cvtSource_t& source, const cvtTarget_t& target, pixSize_t size, uint32_t channels,
                bool reversed) {
    if (source.encoding == Rgbe) {
        return pixWithConstant<F32, Sc16>(
            target.encoding, [&](auto to) { convertRgbeRows<to>(source.rows, target.rows, size, reversed); });
    }
    // Set inside, because matching both encodings does not yet mean that the pair has a colour
    // rule.
    bool converted = false;
    pixWithConstant<U8, U16, F32, F16, Fx16, Fx32, Sc16>(source.encoding, [&](auto from) {
        pixWithConstant<U8, U16, F32, Sc16>(target.encoding, [&](auto to) {
            constexpr pixSampleEncoding kFrom = decltype(from)::value;
            if constexpr (kHasColourRule<kFrom, to>) {
                convertColourRows<kFrom, to>(source, target.rows, size, channels, reversed);
                converted = true;
            }
        });
    });
    return converted;
}

bool cvtAlpha(const cvtSource_t& source, const cvtTarget_t& alpha, pixSize_t size) {
    bool converted = false;
    pixWithConstant<U8, U16, F32, F16, Fx16, Fx32>(source.encoding, [&](auto from) {
        converted = pixWithConstant<U8, U16, F32, Bit>(alpha.encoding, [&](auto to) {
            constexpr pixSampleEncoding kFrom = decltype(from)::value;
            convertAlphaRows<kFrom, to, convertAlpha<kFrom, decltype(to)::value>>(source, alpha.rows, size);
        });
    });
    return converted;
}

bool cvtSplit(const cvtSource_t& source, const cvtTarget_t& colour, const cvtTarget_t& alpha, pixSize_t size,
              bool reversed) {
    // A trial on an empty size writes nothing and only answers whether alpha has a rule, so that
    // failure is known before any colour is written.
    const bool hasAlphaRule = cvtAlpha(source, alpha, {});
    if (source.samplesPerPixel < 2 || !hasAlphaRule ||
        !cvtSamples(source, colour, size, source.samplesPerPixel - 1, reversed)) {
        return false;
    }
    // Float pixels split into integer planes truncate alpha like colour: 0.5 becomes 127 in U8,
    // where cvtAlpha gives 128.
    if (source.encoding == F32 && isInteger(colour.encoding) && isInteger(alpha.encoding)) {
        return pixWithConstant<U8, U16>(alpha.encoding, [&](auto to) {
            convertAlphaRows<F32, to, convertColour<F32, decltype(to)::value>>(source, alpha.rows, size);
        });
    }
    return cvtAlpha(source, alpha, size);
}

bool cvtPalette(pixConstRows_t source, uint32_t indexBits, const pixPalette_t& palette, pixRows_t target,
                pixSize_t size) {
    return pixWithConstant<1, 2, 4, 8>(indexBits, [&](auto bits) {
        expandIndices(source, palette, target, size,
                      [](const uint8_t* row, ptrdiff_t x) { return pixPackedAt<decltype(bits)::value>(row, x); });
    });
}

bool cvtSplitIndexed(pixConstRows_t source, uint32_t indexBits, const pixPalette_t& palette, pixRows_t colour,
                     const cvtTarget_t& alpha, pixSize_t size) {
    bool converted = false;
    // Pixels are pairs of equal width, the palette index first and alpha second, hence 2 * x and 2
    // * x + 1. Both planes are written only once the index depth and the alpha encoding have
    // matched.
    pixWithConstant<4, 8>(indexBits, [&](auto bits) {
        constexpr int kBits = decltype(bits)::value;
        converted = pixWithConstant<U8, U16, Bit>(alpha.encoding, [&](auto to) {
            expandIndices(source, palette, colour, size,
                          [](const uint8_t* row, ptrdiff_t x) { return pixPackedAt<kBits>(row, 2 * x); });
            for (ptrdiff_t y = 0; y < size.height; ++y) {
                writeAlphaRow<to>(alpha.rows.row(y), size.width, [row = source.row(y)](ptrdiff_t x) {
                    // Widens 4-bit alpha to the full byte range: 15 * 17 = 255 and 8 * 17 = 136.
                    const uint32_t value = pixPackedAt<kBits>(row, 2 * x + 1) * (kBits == 4 ? 17 : 1);
                    return convertAlpha<U8, decltype(to)::value>(static_cast<uint8_t>(value));
                });
            }
        });
    });
    return converted;
}
