// Chroma and hue of a colour that is given as lightness, a and b, without the encoding's offset.
#pragma once

#include <numbers>

#include "color/core/cmmMatrix3.h"

inline constexpr double kCmmDegree = std::numbers::pi / 180;

inline double cmmChromaOf(const cmmVector3_t& color) { return std::sqrt(color[1] * color[1] + color[2] * color[2]); }

// In degrees, 0 to 360.
inline double cmmHueOf(const cmmVector3_t& color) {
    const double hue = std::atan2(color[2], color[1]) / kCmmDegree;
    return hue < 0 ? hue + 360 : hue;
}

inline void cmmScaleChroma(cmmVector3_t& color, double factor) {
    color[1] *= factor;
    color[2] *= factor;
}

inline void cmmSetChromaAndHue(cmmVector3_t& color, double chroma, double hue) {
    color[1] = std::cos(hue * kCmmDegree) * chroma;
    color[2] = std::sin(hue * kCmmDegree) * chroma;
}
