// Conversions between sample encodings, from the interleaved pixels of a decoded image to dense drawing planes.
//
// Each function returns false, and writes nothing, for a pair of encodings that it does not list.
#pragma once

#include "kernels/pixSurface.h"

enum class pixSampleEncoding : uint8_t {
    U8,    // v * 255
    U16,   // v * 65535
    F32,   // IEEE single
    F16,   // IEEE half
    Fx16,  // signed, v * 2^13
    Fx32,  // signed, v * 2^24
    Sc16,  // scRgbFixed16
    Rgbe,  // three 8-bit mantissas and their shared exponent
    Bit,   // 1-bit alpha; the unused bits of a row's last byte are written as 0
};

// 1.0 as it is stored.
inline constexpr int16_t kF16One = 0x3C00;
inline constexpr int16_t kFx16One = 1 << 13;
inline constexpr int32_t kFx32One = 1 << 24;

// An scRGB sample: v * 8192 + 4096.
using scRgbFixed16 = uint16_t;
inline constexpr scRgbFixed16 kScRgbZero = 4096;
inline constexpr scRgbFixed16 kScRgbOne = 12288;

struct cvtSource_t {
    pixConstRows_t rows;
    pixSampleEncoding encoding = pixSampleEncoding::U8;
    uint32_t samplesPerPixel = 1;  // as stored, with alpha or padding; not read for Rgbe
};

struct cvtTarget_t {
    pixRows_t rows;
    pixSampleEncoding encoding = pixSampleEncoding::U8;
};

// Converts the first `channels` samples of each pixel (Rgbe: always three), in the opposite order when `reversed`.
//   U8, U16               -> U8, U16, F32
//   F32                   -> U8, U16, F32, Sc16
//   F16, Fx16, Fx32, Rgbe -> F32, Sc16
//   Sc16                  -> Sc16
bool cvtSamples(const cvtSource_t& source, const cvtTarget_t& target, pixSize_t size, uint32_t channels,
                bool reversed = false);

// Extracts the last sample of each pixel as alpha: U8, U16, F32, F16, Fx16, Fx32 -> U8, U16, F32, Bit.
bool cvtAlpha(const cvtSource_t& source, const cvtTarget_t& alpha, pixSize_t size);

// Splits pixels whose last sample is alpha into a colour and an alpha plane, by the two functions above. Beside 8- or
// 16-bit integer colour, float alpha truncates as the colour does.
bool cvtSplit(const cvtSource_t& source, const cvtTarget_t& colour, const cvtTarget_t& alpha, pixSize_t size,
              bool reversed = false);

// Expands indices of 1, 2, 4 or 8 bits into dense pixels of palette.pixelBytes() bytes.
bool cvtPalette(pixConstRows_t source, uint32_t indexBits, const pixPalette_t& palette, pixRows_t target,
                pixSize_t size);

// Splits pixels made of an index and an alpha value of `indexBits` (4 or 8) each. Alpha goes to U8, U16 or Bit.
bool cvtSplitIndexed(pixConstRows_t source, uint32_t indexBits, const pixPalette_t& palette, pixRows_t colour,
                     const cvtTarget_t& alpha, pixSize_t size);
