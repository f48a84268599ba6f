/*
 * Implements the plain operations of the gamut-mapping language and finds them by name in a
 * constant table. Most work directly on their operands. The colour conversions are built from
 * in-place steps that encode real values to the module's scale, run a colour-space kernel and
 * decode the result. ColorShift and PureColor also pass a reference colour on behind their result,
 * so that several of them can follow one another. No operation keeps state between calls.
 */
#include "color/wcs/gamutmap/cmmGmOperations.h"

#include <functional>
#include <numeric>

#include "color/core/spaces/cmmSpace.h"
#include "color/wcs/numerics/cmmPolar.h"

// Lightness 0..100 is stretched to 0..255 and the other two axes are shifted, so a grey of (50, 0,
// 0) becomes (127.5, 128, 128).
void cmmGmLabEncode(const float* in, float* out) {
    out[0] = in[0] * 2.55f;
    out[1] = in[1] + 128;
    out[2] = in[2] + 128;
}

void cmmGmLabDecode(const float* in, float* out) {
    out[0] = cmmClampLevel(in[0]) / 2.55f;
    out[1] = cmmClampLevel(in[1]) - 128;
    out[2] = cmmClampLevel(in[2]) - 128;
}

namespace {

void cmmGmLchEncode(const float* in, float* out) {
    cmmStore({in[0] * 2.55, in[1] * 255.0 / kCmmChromaRange, in[2] * 255.0 / 360}, out);
}

void cmmGmLchDecode(const float* in, float* out) {
    // A hue outside the scale wraps round instead of being clamped, as 255 stands for a full turn:
    // -51 becomes 204, which is 288 degrees.
    const double hue = in[2] < 0 || in[2] > 255 ? in[2] - 255 * std::floor(in[2] / 255.0) : in[2];
    cmmStore({cmmClampLevel(in[0]) / 2.55, cmmClampLevel(in[1]) * kCmmChromaRange / 255.0, hue * 360 / 255}, out);
}

void cmmGmXyzEncode(const float* in, float* out) {
    std::transform(in, in + 3, out, [](float value) { return value * kCmmXyzOne; });
}

void cmmGmXyzDecode(const float* in, float* out) {
    std::transform(in, in + 3, out, [](float level) { return cmmClampLevel(level) / kCmmXyzOne; });
}

// The steps run from left to right on the same three floats, so each must accept equal input and
// output pointers.
template <auto... Steps>
void convert(cmmInput_t in, cmmOutput_t out) {
    std::copy_n(in.begin(), 3, out.begin());
    (Steps(out.data(), out.data()), ...);
}

float truth(bool holds) { return holds ? 0 : 1; }

template <class Relation>
void compare(cmmInput_t in, cmmOutput_t out) {
    out[0] = truth(Relation()(in[0], in[1]));
}

void cmmGmSelect(cmmInput_t in, cmmOutput_t out) {
    // The sum is taken in 64 bits because the saturated index may be the largest int32_t. Operands
    // (1, 10, 20) give position 2 and so 20; an index without an operand gives 0.
    const int64_t index = 1 + int64_t{cmnSaturate<int32_t>(in[0])};
    out[0] = index >= 0 && index < std::ssize(in) ? in[static_cast<size_t>(index)] : 0;
}

void cmmGmMultiply(cmmInput_t in, cmmOutput_t out) {
    out[0] = std::accumulate(in.begin(), in.end(), 1.0f, std::multiplies());
}

void cmmGmAdd(cmmInput_t in, cmmOutput_t out) { out[0] = std::accumulate(in.begin(), in.end(), 0.0f); }

void cmmGmDivide(cmmInput_t in, cmmOutput_t out) {
    constexpr float kLeast = 1e-6f;
    // A divisor too close to zero is replaced by the least one of the same sign, with zero counted
    // as positive: 3 / 0 gives about 3000000.
    out[0] = in[0] / (std::abs(in[1]) < kLeast ? (in[1] < 0 ? -kLeast : kLeast) : in[1]);
}

void cmmGmDifference(cmmInput_t in, cmmOutput_t out) { out[0] = in[0] - in[1]; }
void cmmGmMax(cmmInput_t in, cmmOutput_t out) { out[0] = std::ranges::max(in); }
void cmmGmMin(cmmInput_t in, cmmOutput_t out) { out[0] = std::ranges::min(in); }
void cmmGmOr(cmmInput_t in, cmmOutput_t out) { out[0] = truth(std::ranges::count(in, 0.0f) > 0); }
// Without operands both counts are 0, so And is true, while Or is false.
void cmmGmAnd(cmmInput_t in, cmmOutput_t out) { out[0] = truth(std::ranges::count(in, 0.0f) == std::ssize(in)); }

void cmmGmGamma(cmmInput_t in, cmmOutput_t out) {
    // The power is taken of the magnitude and the sign put back, since a fractional power of a
    // negative number would be NaN. An operand of -4 with exponent 0.5 gives -2.
    const double power = std::pow(std::abs(double{in[0]}), double{in[1]});
    out[0] = static_cast<float>(in[0] < 0 ? -power : power);
}

void cmmGmClip(cmmInput_t in, cmmOutput_t out) {
    std::ranges::transform(in.first(out.size()), out.begin(), cmmClampLevel);
}

// A logistic curve through (0, 0) and (1, 1). Operands: x, the place where it is steepest, its width.
void cmmGmContrast(cmmInput_t in, cmmOutput_t out) {
    const double pivot = cmmClamp<double>(in[1], 0, 1);
    // A width of 0.2 gives a steepness of 5, and one of 0.05 is held at 10. The lower bound keeps
    // the curve from going flat, which would make the divisor below zero.
    const double steepness = cmmClamp<double>(1.0 / in[2], 1, 10);
    const auto logistic = [&](double x) { return 1 / (1 + std::exp(steepness * (pivot - x))); };
    out[0] = static_cast<float>((logistic(cmmClamp<double>(in[0], 0, 1)) - logistic(0)) / (logistic(1) - logistic(0)));
}

cmmVector3_t cartesian(const cmmVector3_t& lch) {
    cmmVector3_t color = lch;
    cmmSetChromaAndHue(color, lch[1], lch[2]);
    return color;
}

cmmVector3_t mix(const cmmVector3_t& a, double weightA, const cmmVector3_t& b, double weightB) {
    return {a[0] * weightA + b[0] * weightB, a[1] * weightA + b[1] * weightB, a[2] * weightA + b[2] * weightB};
}

// Moves a colour towards a target, the more the nearer a reference colour is to a centre. Operands: colour,
// reference, centre and target as LCh, then the six weights of the distance. The reference is passed on.
void cmmGmColorShift(cmmInput_t in, cmmOutput_t out) {
    const cmmVector3_t reference = cmmVector3(&in[3]);
    cmmVector3_t centre = cmmVector3(&in[6]);
    cmmVector3_t target = cmmVector3(&in[9]);
    // For a paler reference, centre and target move towards white and the reach shrinks.
    const double ratio = reference[1] / centre[1];
    double reach = 1;
    if (ratio < 1) {
        // With a reference chroma of 20 and a centre of lightness 60 and chroma 40, the ratio is
        // 0.5: the centre moves to lightness 80 and chroma 20, the target's chroma halves and the
        // reach drops to about 0.89.
        centre = {ratio * centre[0] + (1 - ratio) * 100, reference[1], centre[2]};
        target = {ratio * target[0] + (1 - ratio) * 100, ratio * target[1], target[2]};
        reach = std::pow(ratio, 1.0 / 6);
    }
    double weight = 0;
    // A neutral reference has a reach of 0 and must not get to the division; its weight stays 0
    // and the colour is not shifted.
    if (reach > 0.001) {
        const auto [l, a, b] = mix(cartesian(reference), 1 / reach, cartesian(centre), -1 / reach);
        // The six weights apply to these products in this order. A reference exactly on the centre
        // has distance 0 and weight 1, which yields the target itself.
        const std::array products = {l * l, a * a, b * b, l * a, l * b, a * b};
        weight = std::exp(-std::inner_product(products.begin(), products.end(), &in[12], 0.0));
    }
    // Blending is done on Cartesian axes, so equally strong hues of 350 and 10 degrees meet at 0
    // and not at 180.
    const cmmVector3_t shifted = mix(cartesian(cmmVector3(&in[0])), 1 - weight, cartesian(target), weight);
    const double chroma = cmmChromaOf(shifted);
    cmmStore({shifted[0], chroma, chroma == 0 ? 0 : cmmHueOf(shifted)}, out.data());
    cmmStore(reference, &out[3]);
}

// Pulls a colour towards the target of whichever primary dominates a reference colour. Operands: colour, reference,
// three primaries and their three targets as Jab; three factors that blend each target back to its primary; three
// exponents; the factor of dominance. The reference is passed on.
void cmmGmPureColor(cmmInput_t in, cmmOutput_t out) {
    // The first two count whole colours of three floats, the others single floats: the targets
    // start at 5 * 3 = 15 and end just before the blends at 24.
    constexpr unsigned kPrimaries = 2, kTargets = 5, kBlends = 24, kExponents = 27, kDominance = 30;
    const auto xyzOf = [&](unsigned color) {
        float xyz[3];
        convert<cmmGmLabEncode, cmmWithDefaults<cmmCam02Inverse>>(in.subspan(3 * color), xyz);
        return cmmVector3(xyz);
    };
    // This is also the result when the primaries are nearly linearly dependent and the shares
    // cannot be solved for: the colour stays as it was.
    std::copy_n(in.begin(), 6, out.begin());
    const cmmMatrix3_t primaries = {xyzOf(kPrimaries), xyzOf(kPrimaries + 1), xyzOf(kPrimaries + 2)};
    const double determinant = cmmDeterminant(primaries);
    if (std::abs(determinant) < 1e-6) {
        return;
    }
    // Solves for the amounts of the three primaries that add up to the reference in XYZ. The
    // primaries are rows, hence the transpose.
    cmmVector3_t shares = cmmMultiply(cmmInvert(cmmTranspose(primaries)), xyzOf(1));
    for (double& share : shares) {
        share = cmmClamp(share, 0.0, 1.0);
    }
    cmmVector3_t result = xyzOf(0);
    for (unsigned i = 0; i < 3; ++i) {
        const double second = shares[(i + 1) % 3];
        const double third = shares[(i + 2) % 3];
        // Shares of 0.9, 0.1 and 0.2 with a dominance factor of 1 give the first primary a lead of
        // 0.6. With an exponent of 1 its weight is (1 - 0.1) * 0.6 = 0.54.
        const double lead = shares[i] - (second + third) * in[kDominance];
        if (lead > 0) {
            const double weight = std::min(std::pow(1 - std::abs(second - third), in[kExponents + i]) * lead, 1.0);
            const double blend = in[kBlends + i];
            result = mix(result, 1 - weight, mix(xyzOf(kTargets + i), 1 - blend, primaries[i], blend), weight);
            // Only the first primary with a positive lead acts, so their order matters when the
            // factor lets several lead.
            break;
        }
    }
    // Only the first three floats are replaced; the reference copied behind them stays.
    cmmStore(result, out.data());
    cmmCam02Forward(out.data(), out.data());
    cmmGmLabDecode(out.data(), out.data());
}

// One pair of conversions serves Luv, Lab and Jab, since changing between Cartesian and polar axes
// is the same for all three.
constexpr auto toPolar = convert<cmmGmLabEncode, cmmLabToLch, cmmGmLchDecode>;
constexpr auto fromPolar = convert<cmmGmLchEncode, cmmLchToLab, cmmGmLabDecode>;
template <auto Kernel>
constexpr auto toXyz = convert<cmmGmLabEncode, cmmWithDefaults<Kernel>, cmmGmXyzDecode>;
template <auto Kernel>
constexpr auto fromXyz = convert<cmmGmXyzEncode, cmmWithDefaults<Kernel>, cmmGmLabDecode>;

// The numbers are inputs, outputs and least operands. A least count of 1 keeps Max and Min from an
// empty range, while Multiply and Add can do without operands and give 1 and 0.
constexpr cmmGmFunctorDef_t kFunctors[] = {
    {"Select", kCmmGmXDim, 1, 1, cmmGmSelect},
    {"Multiply", kCmmGmXDim, 1, 0, cmmGmMultiply},
    {"Add", kCmmGmXDim, 1, 0, cmmGmAdd},
    {"Divide", 2, 1, 2, cmmGmDivide},
    {"Difference", 2, 1, 2, cmmGmDifference},
    {"Max", kCmmGmXDim, 1, 1, cmmGmMax},
    {"Min", kCmmGmXDim, 1, 1, cmmGmMin},
    {"Less", 2, 1, 2, compare<std::less<>>},
    {"More", 2, 1, 2, compare<std::greater<>>},
    {"LessOrEqual", 2, 1, 2, compare<std::less_equal<>>},
    {"MoreOrEqual", 2, 1, 2, compare<std::greater_equal<>>},
    {"Or", kCmmGmXDim, 1, 0, cmmGmOr},
    {"And", kCmmGmXDim, 1, 0, cmmGmAnd},
    {"Gamma", 2, 1, 2, cmmGmGamma},
    {"Clip", kCmmGmXDim, kCmmGmXDim, kCmmGmXDim, cmmGmClip},
    {"Contrast", 3, 1, 3, cmmGmContrast},
    {"ColorShift", 18, 6, 18, cmmGmColorShift},
    {"PureColor", 31, 6, 31, cmmGmPureColor},
    {"Luv2Lch", 3, 3, 3, toPolar},
    {"Lab2Lch", 3, 3, 3, toPolar},
    {"Jab2Jch", 3, 3, 3, toPolar},
    {"Lch2Luv", 3, 3, 3, fromPolar},
    {"Lch2Lab", 3, 3, 3, fromPolar},
    {"Jch2Jab", 3, 3, 3, fromPolar},
    {"Luv2XYZ", 3, 3, 3, toXyz<cmmLuvToXyz>},
    {"XYZ2Luv", 3, 3, 3, fromXyz<cmmXyzToLuv>},
    {"Jab2XYZ", 3, 3, 3, toXyz<cmmCam02Inverse>},
    {"XYZ2Jab", 3, 3, 3, fromXyz<cmmCam02Forward>},
    {"Lab2XYZ", 3, 3, 3, toXyz<cmmLabToXyz>},
    {"XYZ2Lab", 3, 3, 3, fromXyz<cmmXyzToLab>},
    // sRGB stays on the scale 0..255.
    {"sRGB2XYZ", 3, 3, 3, convert<cmmWithDefaults<cmmSrgbToXyz>, cmmGmXyzDecode>},
    {"XYZ2sRGB", 3, 3, 3, convert<cmmGmXyzEncode, cmmWithDefaults<cmmXyzToSrgb>>},
};

}  // namespace

const cmmGmFunctorDef_t* cmmGmFunctorFind(std::string_view name) {
    // The result points into the constant table, so it stays valid and must not be freed.
    const auto found = std::ranges::find(kFunctors, name, &cmmGmFunctorDef_t::name);
    return found != std::end(kFunctors) ? found : nullptr;
}
