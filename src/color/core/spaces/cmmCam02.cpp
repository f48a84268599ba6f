/*
 * Converts XYZ to CIECAM02 lightness and chroma, the latter as Cartesian a and b, and back.
 * cmmCam02Prepare turns viewing conditions into the constants that both directions share, so a
 * round trip has to use one setup. The forward path adapts in CAT02 space, compresses in
 * Hunt-Pointer-Estevez space and derives the correlates; the inverse undoes these steps in reverse
 * order. Lightness 1 is stored as 255, and a and b are offset by 128.
 */
#include "color/core/spaces/cmmCam02.h"

#include <algorithm>

namespace {

// An XYZ value of 127.5 becomes the model's 100.
constexpr double kToModelScale = 200.0 / 255.0;
// Cosine and sine of 2 radians. cos(h + 2) = cos h * kCos2 - sin h * kSin2 then gives the hue
// eccentricity from a and b.
constexpr double kCos2 = -0.4161468365;
constexpr double kSin2 = 0.909297427;

constexpr cmmMatrix3_t kCat02 = {{{0.7328, 0.4296, -0.1624}, {-0.7036, 1.6975, 0.0061}, {0.0030, 0.0136, 0.9834}}};
constexpr cmmMatrix3_t kHpe = {{{0.38971, 0.68898, -0.07868}, {-0.22981, 1.18340, 0.04641}, {0, 0, 1}}};
constexpr cmmMatrix3_t kCat02Inverse = cmmInvert(kCat02);
constexpr cmmMatrix3_t kCat02ToHpe = cmmCompose(kHpe, kCat02Inverse);
constexpr cmmMatrix3_t kHpeToCat02 = cmmInvert(kCat02ToHpe);

struct Surround {
    double impact;     // c
    double induction;  // N_c, which equals F
};

Surround surroundOf(double ratio) {
    return ratio >= 0.2f ? Surround{0.69, 1.0} : ratio > 0 ? Surround{0.59, 0.9} : Surround{0.525, 0.8};
}

// std::pow gives NaN for a negative base with a fractional exponent, so the sign is put back
// afterwards.
double signedPower(double base, double exponent) { return std::copysign(std::pow(std::abs(base), exponent), base); }

double cmmCam02Compress(double luminanceAdaptation, double response) {
    const double t = std::pow(std::abs(response) * luminanceAdaptation / 100, 0.42);
    return std::copysign(400 * t / (t + 27.13), response) + 0.1;
}

double cmmCam02Expand(double luminanceAdaptation, double response) {
    // The cap keeps 400 - v well away from zero; stronger responses do not survive a round trip.
    const double v = std::min(std::abs(response - 0.1), 120.0);
    return std::copysign(100 / luminanceAdaptation * std::pow(27.13 * v / (400 - v), 1 / 0.42), response - 0.1);
}

cmmVector3_t cmmCat02Forward(const float* xyz) {
    return cmmMultiply(kCat02, {xyz[0] * kToModelScale, xyz[1] * kToModelScale, xyz[2] * kToModelScale});
}

// The adapted, compressed Hunt-Pointer-Estevez responses.
cmmVector3_t coneResponses(const float* xyz, const cmmCam02Setup_t& setup) {
    cmmVector3_t cones = cmmCat02Forward(xyz);
    for (unsigned c = 0; c < 3; ++c) {
        cones[c] *= setup.gains[c];
    }
    cones = cmmMultiply(kCat02ToHpe, cones);
    for (double& cone : cones) {
        cone = cmmCam02Compress(setup.luminanceAdaptation, cone);
    }
    return cones;
}

// Black leaves 0.1 in each cone after compression, and 2 * 0.1 + 0.1 + 0.1 / 20 = 0.305, so it
// comes out as zero.
double achromaticResponse(const cmmVector3_t& cones) { return 2 * cones[0] + cones[1] + cones[2] / 20 - 0.305; }

}  // namespace

cmmCam02Setup_t cmmCam02Prepare(const cmmCam02Conditions_t& conditions) {
    const Surround surround = surroundOf(conditions.surroundRatio);
    const double luminance = conditions.adaptingLuminance;
    const double whiteY = conditions.white[1] * kToModelScale;
    // A negative degree asks for the model's own formula, a negative background for n = 0.2.
    const double degree = conditions.degreeOfAdaptation < 0
                              ? (1 - std::exp((luminance + 42) / -92) / 3.6) * surround.induction
                              : conditions.degreeOfAdaptation;
    const double n = conditions.background < 0 ? 0.2 : conditions.background / whiteY;
    const double k4 = std::pow(1 / (5 * luminance + 1), 4);
    const double induction = surround.induction * 0.725 * std::pow(n, -0.2);  // N_c N_cb

    cmmCam02Setup_t setup{};
    const cmmVector3_t white = cmmCat02Forward(conditions.white.data());
    for (unsigned c = 0; c < 3; ++c) {
        // Degree 1 brings each cone of the white to whiteY; degree 0 leaves a gain of 1.
        setup.gains[c] = whiteY * degree / white[c] + 1 - degree;
    }
    setup.luminanceAdaptation = k4 * luminance + double{0.1f} * (1 - k4) * (1 - k4) * std::cbrt(5 * luminance);
    setup.lightnessExponent = surround.impact * (1.48 + std::sqrt(n));
    // coneResponses reads the gains and luminanceAdaptation from setup, so both must be set by
    // now. The scale gives the white lightness 1.
    setup.lightnessScale = 1 / achromaticResponse(coneResponses(conditions.white.data(), setup));
    setup.chromaPower = std::pow(1.64 - std::pow(0.29, n), 0.73);
    setup.chromaFactor = std::pow(induction * 12500 / 13, 0.9) * setup.chromaPower;
    setup.inverseFactor = induction * 5750000 / 13;
    // Checked last, because bad input shows up as infinity or NaN: a background of 0 makes n^-0.2
    // infinite, and chromaFactor with it.
    cmmRequire(luminance > 0 && whiteY > 0 && std::isfinite(setup.chromaFactor) && std::isfinite(setup.lightnessScale),
               cmmStatus_t::BadArgument);
    return setup;
}

const cmmCam02Setup_t& cmmCam02Default() {
    static const cmmCam02Setup_t kDefault = [] {
        cmmCam02Setup_t setup = cmmCam02Prepare({.degreeOfAdaptation = 0.9119113959045876f, .background = 20});
        // Not the gains of that degree of adaptation: these make D50 exactly neutral.
        setup.gains = {0.9976824232, 0.9763295006, 1.2080224886};
        return setup;
    }();
    return kDefault;
}

void cmmCam02Forward(const float* in, float* out, const cmmCam02Setup_t& setup) {
    const cmmVector3_t cones = coneResponses(in, setup);
    const auto [red, green, blue] = cones;
    double a = (11 * red - 12 * green + blue) / 11;
    double b = (red + green - 2 * blue) / 9;
    const double radius = static_cast<float>(std::sqrt(a * a + b * b));
    double chroma = 0;
    // A near-neutral colour has no usable hue. Skipping it avoids a division by zero and gives
    // exactly 128 for a and b.
    if (radius > 1e-6) {
        a /= radius;
        b /= radius;
        const double t = (kCos2 * a - kSin2 * b + 3.8) * radius / (red + green + 1.05 * blue);
        chroma = t > 1e-6 ? std::pow(t, 0.9) * setup.chromaFactor : 0;
    }
    const double lightness = signedPower(setup.lightnessScale * achromaticResponse(cones), setup.lightnessExponent);
    chroma *= std::sqrt(std::abs(lightness));
    cmmStore({255 * lightness, chroma * a + 128, chroma * b + 128}, out);
}

// CIE 159's inverse, solved for the Cartesian a and b so that it needs no angle.
void cmmCam02Inverse(const float* in, float* out, const cmmCam02Setup_t& setup) {
    const double lightness = in[0] / 255;
    const double a = in[1] - 128;
    const double b = in[2] - 128;
    const double squared = a * a + b * b;
    const double achromatic = signedPower(lightness, 1 / setup.lightnessExponent) / setup.lightnessScale;
    // The response that all three cones share for a grey, from 2x + x + x / 20 = 61x / 20. For
    // black, 0.305 * 20 / 61 = 0.1.
    const double level = (achromatic + 0.305) * 20 / 61;

    double gamma = 0;
    if (squared > 0) {
        const double eccentricity = 3.8 * std::sqrt(squared) + kCos2 * a - kSin2 * b;
        const double p = std::pow(squared, 5.0 / 9);
        const double u = std::pow(std::sqrt(std::abs(lightness)) * setup.chromaPower, 1 / 0.9);
        // u stays a factor of the divisor, so that lightness 0 needs no division by it. gamma
        // scales a and b to cone differences relative to level; at 0 the three cones are equal.
        const double divisor = (2160 * b + 220 * a) * p + setup.inverseFactor * eccentricity * u;
        gamma = divisor != 0 ? p / divisor : 0;
    }
    cmmVector3_t cones = {451 * a + 288 * b, -891 * a - 261 * b, -220 * a - 6300 * b};
    for (double& cone : cones) {
        cone = cmmCam02Expand(setup.luminanceAdaptation, (cone * gamma + 1) * level);
    }
    cones = cmmMultiply(kHpeToCat02, cones);
    for (unsigned c = 0; c < 3; ++c) {
        // The gains belong to CAT02 space, so they come off before kCat02Inverse.
        cones[c] /= setup.gains[c] * kToModelScale;
    }
    cmmStore(cmmMultiply(kCat02Inverse, cones), out);
}
