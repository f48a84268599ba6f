/*
 * Checks conversions between colour encodings, the CIECAM02 model and the spectral sums against
 * known values and against each other. convert() builds a chain for one pair of encodings and
 * evaluates a single colour, and lab() turns ordinary Lab numbers into levels. XYZ levels have
 * 127.5 for a luminance of 100 percent, so tabulated values on a scale of 100 are multiplied by
 * 1.275.
 */
#include "color/core/spaces/cmmSpace.h"

#include "color/core/spaces/cmmSpectral.h"
#include "support/color/testColor.h"

namespace {

testLevels convert(cmmSignature_t from, cmmSignature_t to, const testLevels& color) {
    cmmSequence chain;
    chain.setPorts(cmmSpaceChannels(from), cmmSpaceChannels(to));
    cmmSpaceConvertBuild(chain, from, to);
    return testEvaluate(chain, color);
}

// L* 100 becomes 255, and a* and b* are shifted so that neutral is 128.
testLevels lab(float l, float a, float b) { return {l * 2.55f, a + 128, b + 128}; }

TEST(cmmSpace, SrgbPrimariesHaveTheirPublishedD50Lab) {
    EXPECT_THAT(convert(kCmmSrgb, kCmmLab, {255, 0, 0}), testNear(lab(54.29f, 80.81f, 69.89f), 0.05f));
    EXPECT_THAT(convert(kCmmSrgb, kCmmLab, {0, 255, 0}), testNear(lab(87.82f, -79.28f, 80.99f), 0.05f));
    EXPECT_THAT(convert(kCmmSrgb, kCmmLab, {0, 0, 255}), testNear(lab(29.57f, 68.30f, -112.03f), 0.05f));
}

// Goes from XYZ to one encoding, on to a second and back to XYZ, which must return the start. This
// covers pairs with a shortcut as well as an encoding paired with itself.
TEST(cmmSpace, EveryPairOfEncodingsAgreesWithTheRoadThroughXyz) {
    constexpr cmmSignature_t kSpaces[] = {kCmmXyz, kCmmLab, kCmmLuv, kCmmLch,   kCmmLchuv, kCmmJab,
                                          kCmmJch, kCmmYxy, kCmmYcc, kCmmScrgb, kCmmSrgb,  kCmmSpectrum};
    for (const testLevels& srgb : {testLevels{200, 30, 90}, {20, 25, 9}, {90, 160, 240}}) {
        const testLevels xyz = convert(kCmmSrgb, kCmmXyz, srgb);
        for (const cmmSignature_t from : kSpaces) {
            for (const cmmSignature_t to : kSpaces) {
                // These pairs use another transfer curve than the road through XYZ, so they cannot
                // agree with it and are left out.
                const bool direct =
                    (to == kCmmScrgb && (from == kCmmSrgb || from == kCmmYcc)) || (from == kCmmScrgb && to == kCmmSrgb);
                if (!direct) {
                    EXPECT_THAT(convert(to, kCmmXyz, convert(from, to, convert(kCmmXyz, from, xyz))),
                                testNear(xyz, 0.02f))
                        << std::hex << from << " " << to;
                }
            }
        }
    }
}

TEST(cmmSpace, KnownValues) {
    // In the Lch case b* is -10: the hue of 270 degrees is 270 / 360 * 255 = 191.25, and the
    // chroma is 10 * 255 / (128 * sqrt 2) = 14.087. Black has no chromaticity of its own, so x and
    // y become 1/3, level 85. In scRGB, 0 and 1 lie at 1/16 and 3/16 of full scale.
    const struct {
        cmmSignature_t from, to;
        testLevels input, output;
    } kCases[] = {
        {kCmmYcc, kCmmSrgb, {77, 128, 128}, {77, 77, 77}},
        {kCmmSrgb, kCmmYcc, {255, 0, 0}, {76.245f, 84.98f, 255.5f}},
        {kCmmLab, kCmmLch, {50, 128, 118}, {50, 14.087f, 191.25f}},
        {kCmmXyz, kCmmYxy, {0, 0, 0}, {0, 85, 85}},
        {kCmmXyz, kCmmLuv, {0, 0, 0}, {0, 127.5f, 127.5f}},
        {kCmmSrgb, kCmmLuv, {255, 0, 0}, {138.44f, 276.29f, 149.56f}},
        // The direct step has the BT.709 curve: 128 is 0.261, not 0.216.
        {kCmmSrgb, kCmmScrgb, {0, 128, 255}, {15.938f, 24.273f, 47.813f}},
        {kCmmScrgb, kCmmSrgb, {0, 24.273f, 255}, {0, 128, 255}},
        {kCmmXyz, kCmmJab, {122.9355f, 127.5f, 105.17474f}, {255, 128, 128}},
    };
    for (const auto& c : kCases) {
        EXPECT_THAT(convert(c.from, c.to, c.input), testNear(c.output, 0.05f)) << &c - kCases;
    }
    // CMYK depends on a device, so there is no formula that leads from it to Lab.
    EXPECT_EQ(testStatusOf([] { convert(kCmmCmyk, kCmmLab, {}); }), cmmStatus_t::SpaceMismatch);
}

TEST(cmmCam02, GivesTheWorkedExamplesOfCie159) {
    const struct {
        float luminance, lightness, chroma, hue;
    } kExamples[] = {{200, 48.0314f, 38.7789f, 191.0452f}, {20, 47.6856f, 36.0527f, 185.3445f}};
    for (const auto& example : kExamples) {
        const cmmCam02Setup_t setup = cmmCam02Prepare({.white = {98.88f * 1.275f, 90 * 1.275f, 32.03f * 1.275f},
                                                       .adaptingLuminance = example.luminance,
                                                       .background = 18});
        const testLevels xyz = {19.31f * 1.275f, 23.93f * 1.275f, 10.14f * 1.275f};
        // The examples give chroma and hue, while the model returns Cartesian coordinates, so the
        // angle is turned into radians and split into cosine and sine parts.
        const float angle = example.hue * 3.14159265f / 180;
        testLevels color(3);
        cmmCam02Forward(xyz.data(), color.data(), setup);
        EXPECT_THAT(color,
                    testNear(lab(example.lightness, example.chroma * std::cos(angle), example.chroma * std::sin(angle)),
                             0.01f));
        // Reads and writes the same array, so the inverse must have taken in all three values
        // before it stores its results.
        cmmCam02Inverse(color.data(), color.data(), setup);
        EXPECT_THAT(color, testNear(xyz, 1e-3f));
    }
    // The model divides by the relative background luminance, so zero has to be refused during
    // preparation.
    EXPECT_EQ(testStatusOf([] { cmmCam02Prepare({.background = 0}); }), cmmStatus_t::BadArgument);
}

TEST(cmmSpectral, APerfectReflectorHasTheChromaticityOfItsDaylight) {
    // Level 127.5 is a reflectance of 1 in every sample, so the sums give the light source itself:
    // D50 first, then daylight of 6504 K seen by the 1964 observer.
    const testLevels reflector(kCmmSpectrumSamples, 127.5f);
    EXPECT_THAT(convert(kCmmSpectrum, kCmmXyz, reflector), testNear({122.94f, 127.5f, 105.17f}, 0.2f));
    testLevels xyz(3);
    cmmSpectrumToXyz(reflector.data(), xyz.data(), cmmSpectralSetup_t({6504, cmmObserver_t::Cie1964}));
    EXPECT_THAT(xyz, testNear({94.81f * 1.275f, 127.5f, 107.3f * 1.275f}, 0.3f));
}

// White and black both take the chromaticity of D50 and keep their own luminance: 110 stays 110
// and 2 stays 2.
TEST(cmmSpace, BlackScalingPutsWhiteAndBlackOnTheNeutralAxis) {
    cmmSequence chain;
    cmmSequenceAddBlackScale(chain, {{100, 110, 70}, {3, 2, 5}}, cmmIntent_t::Perceptual);
    EXPECT_THAT(testEvaluate(chain, {100, 110, 70}), testNear({0.9642f * 110, 110, 0.8249f * 110}, 1e-3f));
    EXPECT_THAT(testEvaluate(chain, {3, 2, 5}), testNear({0.9642f * 2, 2, 0.8249f * 2}, 1e-3f));
}

}  // namespace
