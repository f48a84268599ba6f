#pragma once

#include "color/core/cmmMatrix3.h"
#include "color/core/spaces/cmmKernels.h"

// CIECAM02 (CIE 159) between the XYZ encoding and "Jab ": J x 2.55, C cos h + 128, C sin h + 128.

struct cmmCam02Conditions_t {
    cmmXyz_t white = kCmmD50;
    float adaptingLuminance = 63.66f;  // cd/m2
    float surroundRatio = 1;           // 0.2 and above average, above 0 dim, else dark
    float degreeOfAdaptation = -1;     // negative: computed
    float background = -1;             // on the scale where the white is 100; negative: a fifth of the white
};

// Everything that depends only on the viewing conditions. Prepare it once and convert any number of colours.
struct cmmCam02Setup_t {
    cmmVector3_t gains;
    double luminanceAdaptation;  // F_L
    double lightnessExponent;    // c z
    double lightnessScale;       // N_bb / A_w
    double chromaPower;          // (1.64 - 0.29^n)^0.73
    double chromaFactor;
    double inverseFactor;
};

// Throws BadArgument for conditions under which the model is undefined, such as a luminance or background of 0.
cmmCam02Setup_t cmmCam02Prepare(const cmmCam02Conditions_t& conditions);
// An average surround under D50, to which the observer is fully adapted.
const cmmCam02Setup_t& cmmCam02Default();

// Both may convert in place. A colour whose achromatic response is negative gets a negative J.
void cmmCam02Forward(const float* in, float* out, const cmmCam02Setup_t& setup = cmmCam02Default());
void cmmCam02Inverse(const float* in, float* out, const cmmCam02Setup_t& setup = cmmCam02Default());
