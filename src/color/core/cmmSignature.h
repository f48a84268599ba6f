#pragma once

#include <cstdint>

#include "common/cmnByteView.h"

// A four-character code of the ICC format, first character in the high byte.
using cmmSignature_t = uint32_t;

inline constexpr cmmSignature_t kCmmXyz = cmnTag("XYZ ");
inline constexpr cmmSignature_t kCmmLab = cmnTag("Lab ");
inline constexpr cmmSignature_t kCmmLuv = cmnTag("Luv ");
inline constexpr cmmSignature_t kCmmLch = cmnTag("Lch ");
inline constexpr cmmSignature_t kCmmLchuv = cmnTag("Lchu");
inline constexpr cmmSignature_t kCmmJab = cmnTag("Jab ");
inline constexpr cmmSignature_t kCmmJch = cmnTag("Jch ");
inline constexpr cmmSignature_t kCmmYxy = cmnTag("Yxy ");
inline constexpr cmmSignature_t kCmmYcc = cmnTag("YCbr");
inline constexpr cmmSignature_t kCmmScrgb = cmnTag("RGBd");
inline constexpr cmmSignature_t kCmmSrgb = cmnTag("sRGB");
inline constexpr cmmSignature_t kCmmSpectrum = cmnTag("SPTR");
inline constexpr cmmSignature_t kCmmRgb = cmnTag("RGB ");
inline constexpr cmmSignature_t kCmmGray = cmnTag("GRAY");
inline constexpr cmmSignature_t kCmmCmy = cmnTag("CMY ");
inline constexpr cmmSignature_t kCmmCmyk = cmnTag("CMYK");

// The module's own mark: CMM type and creator of its profiles, magic of its serialised objects.
inline constexpr cmmSignature_t kCmmMaker = cmnTag("ZEL ");

// The space of 1 to 15 colorants. Ten and more continue in ASCII after '9' (":CLR" to "?CLR"), not with ICC's
// letters.
constexpr cmmSignature_t cmmColorantSpace(unsigned count) { return cmnTag("0CLR") + (count << 24); }

enum class cmmIntent_t : uint32_t {
    Perceptual = 0,
    Relative = 1,
    Saturation = 2,
    Absolute = 3,
    Default = 0xffffffff,  // the source profile's own
};
