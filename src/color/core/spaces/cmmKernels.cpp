/*
 * Converts colours between the encodings listed in the header with closed formulas, and moves XYZ
 * values between whites and black points. XYZ is the hub: Lab, Luv, sRGB, scRGB and Yxy are
 * computed from it and back, while Lch is a polar form and YCC a linear mix of sRGB. The kernels
 * keep no state, so the result depends on the arguments alone. Input elements are read before the
 * output that may share their place is written; keep that order, or conversion in place breaks.
 */
#include "color/core/spaces/cmmKernels.h"

#include <cmath>
#include <numbers>

#include "color/core/cmmArray.h"
#include "color/core/cmmMatrix3.h"

namespace {

constexpr float kLabOffset = 0.13793103f;  // 16 / 116
constexpr float kLabKnee = 0.20689656f;    // 6 / 29
// The inverse slope of the toe, 108 / 841.
constexpr float kLabToeSlope = 0.12841855f;
constexpr double kTurn = 2 * std::numbers::pi;
// End of the straight part of the sRGB curve, in linear light. On the encoded side it is 255 x
// 12.92 x 0.00304123, about 10.02.
constexpr double kSrgbKnee = 0.00304123;

// Between linear RGB and XYZ divided by the white.
constexpr cmmMatrix3_t kXyzToSrgb = {
    {{3.022159, -1.617342, -0.404817}, {-0.943824, 1.91622, 0.027604}, {0.069412, -0.228979, 1.159567}}};
constexpr cmmMatrix3_t kRgbToXyz = {
    {{0.452219, 0.399414, 0.148366}, {0.222495, 0.716895, 0.0606096}, {0.0168661, 0.117656, 0.865478}}};
// Differs from kXyzToSrgb in the last digits only. The way back uses kRgbToXyz for both encodings.
constexpr cmmMatrix3_t kXyzToScrgb = {
    {{3.02216, -1.61734, -0.404815}, {-0.943824, 1.91622, 0.0276031}, {0.0694118, -0.228979, 1.15957}}};

// A cube root with a straight toe near black. Zero and negative ratios give 16 / 116, which the
// callers turn into a lightness of 0.
float labCompress(float t) {
    if (t > 0.008856452f) {
        return std::cbrt(t);
    }
    return t > 0 ? t * 841.0f / 108.0f + kLabOffset : kLabOffset;
}

// Undoes labCompress, but an f below 16 / 116 gives a negative result. cmmLuvToXyz uses this form,
// while labExpand cuts such values to 0 for Lab.
float labExpandSigned(float f) { return f > kLabKnee ? f * f * f : (f - kLabOffset) * kLabToeSlope; }

float labExpand(float f) { return f < kLabOffset ? 0.0f : labExpandSigned(f); }

// X + 15 Y + 3 Z, the denominator d in u' = 4 X / d and v' = 9 Y / d.
float chromaticityDivisor(const float* xyz) { return xyz[0] + 15 * xyz[1] + 3 * xyz[2]; }

cmmVector3_t dividedByWhite(const float* xyz, const cmmXyz_t& white) {
    return {double{xyz[0]} / white[0], double{xyz[1]} / white[1], double{xyz[2]} / white[2]};
}

void linearRgbToXyz(const cmmVector3_t& rgb, float* out, const cmmXyz_t& white) {
    const cmmVector3_t xyz = cmmMultiply(kRgbToXyz, rgb);
    cmmStore({xyz[0] * white[0], xyz[1] * white[1], xyz[2] * white[2]}, out);
}

// 65535 / 255 is 257, so linear 0 becomes 4096 / 257, about 15.94, and linear 1 becomes 12288 /
// 257, about 47.81.
float scrgbEncode(double linear) { return static_cast<float>((8192 * linear + 4096) * 255 / 65535); }

double scrgbDecode(double channel) { return (channel * 65535 / 255 - 4096) / 8192; }

}  // namespace

// 269.025 and 14.025 are 1.055 and 0.055 times 255, so linear 1 gives 255. Negative light takes
// the straight branch, because a fractional power of it would be NaN. The result is not clamped
// here.
double cmmSrgbEncode(double linear) {
    return linear < kSrgbKnee ? 255 * 12.92 * linear : 269.025 * std::pow(linear, 1 / 2.4) - 14.025;
}

double cmmSrgbDecode(double value) {
    return value < 255 * 12.92 * kSrgbKnee ? value / (255 * 12.92) : std::pow((value + 14.025) / 269.025, 2.4);
}

void cmmXyzToLab(const float* in, float* out, const cmmXyz_t& white) {
    const float fx = labCompress(in[0] / white[0]);
    const float fy = labCompress(in[1] / white[1]);
    const float fz = labCompress(in[2] / white[2]);
    // For the white all three ratios are 1, which gives 255, 128, 128.
    out[0] = (1.16f * fy - 0.16f) * 255;
    out[1] = 500 * (fx - fy) + 128;
    out[2] = 200 * (fy - fz) + 128;
}

void cmmLabToXyz(const float* in, float* out, const cmmXyz_t& white) {
    const float fy = (in[0] * 100 / 255 + 16) / 116;
    const float fx = fy + (in[1] - 128) / 500;
    const float fz = fy - (in[2] - 128) / 200;
    out[0] = white[0] * labExpand(fx);
    out[1] = white[1] * labExpand(fy);
    out[2] = white[2] * labExpand(fz);
}

void cmmXyzToLuv(const float* in, float* out, const cmmXyz_t& white) {
    const float lightness = 1.16f * labCompress(in[1] / white[1]) - 0.16f;
    const float whiteDivisor = chromaticityDivisor(white.data());
    const float divisor = chromaticityDivisor(in);
    // Lightness is 1 for the white, so 1300 x lightness is 13 L*. A divisor near 0 leaves the
    // chromaticity undefined; k = 0 then makes u* and v* 0, encoded as 127.5.
    const float k = std::abs(divisor) > 1e-5f ? lightness * 1300 / (divisor * whiteDivisor) : 0.0f;
    const float u = 4 * k * (whiteDivisor * in[0] - divisor * white[0]);
    const float v = 9 * k * (whiteDivisor * in[1] - divisor * white[1]);
    out[0] = 255 * lightness;
    out[1] = (u + 150) * 255 / 300;
    out[2] = (v + 150) * 255 / 300;
}

void cmmLuvToXyz(const float* in, float* out, const cmmXyz_t& white) {
    const float lightness = in[0] * 100 / 255;
    const float whiteDivisor = chromaticityDivisor(white.data());
    // Adds back the white's share, with 52 = 13 x 4 and 117 = 13 x 9, which leaves u = 13 L* u'
    // and v = 13 L* v'.
    const float u = in[1] / 255 * 300 - 150 + 52 * lightness * white[0] / whiteDivisor;
    const float v = in[2] / 255 * 300 - 150 + 117 * lightness * white[1] / whiteDivisor;
    const float fy = (lightness + 16) / 116;
    const float y = fy < 0 ? 0.0f : white[1] * labExpandSigned(fy);
    // v is a divisor below, and it is 0 for black. Otherwise u / v = 4 X / 9 Y gives X = 2.25 u Y
    // / v, and Z is a third of d - X - 15 Y with d = 117 L* Y / v. Z reads the new out[0], so X
    // must be stored first.
    const bool hasChromaticity = std::abs(v) > 1e-5f;
    out[0] = hasChromaticity ? 2.25f * u * y / v : 0.0f;
    out[1] = y;
    out[2] = hasChromaticity ? 39 * lightness * y / v - out[0] / 3 - 5 * y : 0.0f;
}

void cmmLabToLch(const float* in, float* out) {
    const double a = in[1] - 128;
    const double b = in[2] - 128;
    // Offsets of 128 on both axes have the length 128 sqrt 2, which becomes 255.
    const auto chroma = static_cast<float>(std::sqrt(a * a + b * b) * 255 / kCmmChromaRange);
    const double angle = chroma == 0 ? 0 : std::atan2(b, a) * 255 / kTurn;
    const auto hue = static_cast<float>(angle < 0 ? angle + 255 : angle);
    out[0] = in[0];
    out[1] = chroma;
    // A tiny negative angle plus 255 can round to 255 as a float. That is the same hue as 0, so it
    // is wrapped to stay below 255.
    out[2] = hue == 255 ? 0 : hue;
}

void cmmLchToLab(const float* in, float* out) {
    const double angle = static_cast<float>(in[2] * kTurn / 255);
    const double chroma = in[1] * kCmmChromaRange / 255;
    out[0] = in[0];
    out[1] = static_cast<float>(chroma * std::cos(angle)) + 128;
    out[2] = static_cast<float>(chroma * std::sin(angle)) + 128;
}

void cmmXyzToYxy(const float* in, float* out) {
    const float x = in[0];
    const float y = in[1];
    const float sum = x + y + in[2];
    out[0] = 2 * y;
    // Black has no chromaticity; 85 is 255 / 3, the point x = y = 1 / 3.
    out[1] = sum > 0.0001f ? 255 * x / sum : 85;
    out[2] = sum > 0.0001f ? 255 * y / sum : 85;
}

void cmmYxyToXyz(const float* in, float* out) {
    const float luminance = in[0] / 2;
    const float x = in[1] / 255;
    const float y = in[2] / 255;
    out[0] = y > 0 ? luminance * x / y : 0;
    out[1] = luminance;
    out[2] = y > 0 ? luminance * (1 - x - y) / y : 0;
}

void cmmXyzToSrgb(const float* in, float* out, const cmmXyz_t& white) {
    const cmmVector3_t linear = cmmMultiply(kXyzToSrgb, dividedByWhite(in, white));
    for (unsigned c = 0; c < 3; ++c) {
        out[c] = cmmClampLevel(static_cast<float>(cmmSrgbEncode(linear[c])));
    }
}

void cmmSrgbToXyz(const float* in, float* out, const cmmXyz_t& white) {
    linearRgbToXyz({cmmSrgbDecode(in[0]), cmmSrgbDecode(in[1]), cmmSrgbDecode(in[2])}, out, white);
}

void cmmXyzToScrgb(const float* in, float* out, const cmmXyz_t& white) {
    const cmmVector3_t linear = cmmMultiply(kXyzToScrgb, dividedByWhite(in, white));
    for (unsigned c = 0; c < 3; ++c) {
        // The bounds are the ends of the 16-bit code: 8192 x -0.5 + 4096 = 0 and 8192 x
        // 7.4998779296875 + 4096 = 65535.
        out[c] = scrgbEncode(cmmClamp(linear[c], -0.5, 7.4998779296875));
    }
}

void cmmScrgbToXyz(const float* in, float* out, const cmmXyz_t& white) {
    linearRgbToXyz({scrgbDecode(in[0]), scrgbDecode(in[1]), scrgbDecode(in[2])}, out, white);
}

void cmmSrgbToScrgb(const float* in, float* out) {
    for (unsigned c = 0; c < 3; ++c) {
        const double value = in[c];
        // 25.245 and 280.245 are 0.099 and 1.099 times 255, and the factor of the toe is 1 / (4.5
        // x 255).
        out[c] = scrgbEncode(value >= 20.93743494 ? std::pow((value + 25.245) / 280.245, 1 / 0.45)
                                                  : value * 0.0008714599609375);
    }
}

void cmmScrgbToSrgb(const float* in, float* out) {
    for (unsigned c = 0; c < 3; ++c) {
        const double linear = scrgbDecode(in[c]);
        const double value = linear >= 0.018045106 ? (1.099 * std::pow(linear, 0.45) - 0.099) * 255 : 1147.5 * linear;
        out[c] = cmmClampLevel(static_cast<float>(value));
    }
}

void cmmSrgbToYcc(const float* in, float* out) {
    const auto [r, g, b] = cmmVector3(in);
    // The luma weights sum to 1 and those of each chroma row to 0, so a grey of level v gives v,
    // 128, 128.
    cmmStore({0.299 * r + 0.587 * g + 0.114 * b, 0.5 * b - 0.1687 * r - 0.3313 * g + 128,
              0.5 * r - 0.4187 * g - 0.0813 * b + 128},
             out);
}

void cmmYccToSrgb(const float* in, float* out) {
    const double y = in[0];
    const double cb = in[1] - 128.0;
    const double cr = in[2] - 128.0;
    cmmStore({y + 1.402 * cr, y - 0.3441 * cb - 0.7141 * cr, y + 1.772 * cb}, out);
}

void cmmWhiteScaleEval(const float* in, float* out, const cmmScaleParams_t& scale) {
    cmmAbsoluteToRelative(in, out, scale.white);
}

void cmmBlackScaleEval(const float* in, float* out, const cmmScaleParams_t& scale) {
    const auto& [white, black] = scale;
    // A straight line that takes black[c] to black[1] x d50 and white[c] to white[1] x d50. A
    // white with X = 110 and Y = 120 gets X = 120 x 0.9642, about 115.7. Where white and black
    // coincide no such line exists, and the channel passes unchanged.
    const auto neutralised = [&](unsigned c, float d50) {
        const float range = white[c] - black[c];
        return range == 0 ? in[c] : ((in[c] - black[c]) * white[1] + (white[c] - in[c]) * black[1]) * d50 / range;
    };
    out[0] = neutralised(0, 0.9642f);
    out[1] = in[1];
    out[2] = neutralised(2, 0.8249f);
}

void cmmRelativeToAbsolute(const float* in, float* out, const cmmXyz_t& mediaWhite) {
    for (unsigned c = 0; c < 3; ++c) {
        out[c] = in[c] * mediaWhite[c] / kCmmD50[c];
    }
}

// Each component of mediaWhite is a divisor, so none may be 0.
void cmmAbsoluteToRelative(const float* in, float* out, const cmmXyz_t& mediaWhite) {
    for (unsigned c = 0; c < 3; ++c) {
        out[c] = in[c] * kCmmD50[c] / mediaWhite[c];
    }
}

void cmmBlackPointAdd(const float* in, float* out, const cmmXyz_t& black) {
    for (unsigned c = 0; c < 3; ++c) {
        // With a black of 2.5 in Y, 63.75 becomes 62.5 + 2.5 = 65.
        out[c] = in[c] * (1 - black[c] / kCmmD50[c]) + black[c];
    }
}

void cmmBlackPointRemove(const float* in, float* out, const cmmXyz_t& black) {
    for (unsigned c = 0; c < 3; ++c) {
        out[c] = (in[c] - black[c]) * kCmmD50[c] / (kCmmD50[c] - black[c]);
    }
}
