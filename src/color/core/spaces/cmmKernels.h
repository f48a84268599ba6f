#pragma once

#include <array>

// The single steps between colour encodings. Each converts three floats, may do so in place and never fails.
//
//   XYZ    the CIE value times 127.5             Lab    L* x 2.55, a* + 128, b* + 128
//   Yxy    255 Y, 255 x, 255 y                   Luv    L* x 2.55, (u* + 150) x 255 / 300, v* likewise
//   sRGB   the non-linear values, 0..255         Lch    L, C x 255 / (128 sqrt 2), one turn of hue = 255
//   YCC    JFIF, full range                      scRGB  the 16-bit code 8192 v + 4096, divided by 257

using cmmXyz_t = std::array<float, 3>;

// A CIE value of 1 in the XYZ encoding, and the chroma that is 255 in the polar ones.
inline constexpr float kCmmXyzOne = 127.5f;
inline constexpr double kCmmChromaRange = 181.0193328857422;

inline constexpr cmmXyz_t kCmmD50 = {122.9355f, kCmmXyzOne, 105.17474f};

void cmmXyzToLab(const float* in, float* out, const cmmXyz_t& white = kCmmD50);
void cmmLabToXyz(const float* in, float* out, const cmmXyz_t& white = kCmmD50);
void cmmXyzToLuv(const float* in, float* out, const cmmXyz_t& white = kCmmD50);
void cmmLuvToXyz(const float* in, float* out, const cmmXyz_t& white = kCmmD50);
void cmmXyzToSrgb(const float* in, float* out, const cmmXyz_t& white = kCmmD50);
void cmmSrgbToXyz(const float* in, float* out, const cmmXyz_t& white = kCmmD50);
void cmmXyzToScrgb(const float* in, float* out, const cmmXyz_t& white = kCmmD50);
void cmmScrgbToXyz(const float* in, float* out, const cmmXyz_t& white = kCmmD50);

// The polar form about (128, 128); it serves Lab, Jab and Luv alike.
void cmmLabToLch(const float* in, float* out);
void cmmLchToLab(const float* in, float* out);
void cmmXyzToYxy(const float* in, float* out);
void cmmYxyToXyz(const float* in, float* out);
void cmmSrgbToYcc(const float* in, float* out);
void cmmYccToSrgb(const float* in, float* out);
// These two use the BT.709 transfer curve, so they differ from the road through XYZ.
void cmmSrgbToScrgb(const float* in, float* out);
void cmmScrgbToSrgb(const float* in, float* out);

// The sRGB curve, from linear light of 0..1 to 0..255 and back.
double cmmSrgbEncode(double linear);
double cmmSrgbDecode(double value);

struct cmmScaleParams_t {
    cmmXyz_t white;
    cmmXyz_t black;
};

// Takes the given white to D50.
void cmmWhiteScaleEval(const float* in, float* out, const cmmScaleParams_t& scale);
// Puts the given white and black on the D50 neutral axis, each at its own luminance.
void cmmBlackScaleEval(const float* in, float* out, const cmmScaleParams_t& scale);

void cmmRelativeToAbsolute(const float* in, float* out, const cmmXyz_t& mediaWhite);
void cmmAbsoluteToRelative(const float* in, float* out, const cmmXyz_t& mediaWhite);
// Both keep D50: one moves zero onto the black point, the other moves the black point to zero.
void cmmBlackPointAdd(const float* in, float* out, const cmmXyz_t& black);
void cmmBlackPointRemove(const float* in, float* out, const cmmXyz_t& black);
