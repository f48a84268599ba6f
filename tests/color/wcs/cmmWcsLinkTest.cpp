/*
 * Tests the link that turns WCS device, appearance and gamut map documents into a chain of color
 * stages. Devices are simulated by formulas, their measurements are written out as XML, and the
 * chain built from that is compared with an ICC profile of the same device or with the formula
 * itself. Most comparisons run in both directions, since the device model has to be inverted for a
 * destination. The closing tests feed in damaged and shortened documents, where a result and an
 * error are both accepted.
 */
#include <random>

#include "color/core/icc/cmmTag.h"
#include "color/core/spaces/cmmAdaptation.h"
#include "color/core/stages/cmmClut.h"
#include "color/wcs/profile/cmmWcsLink.h"
#include "support/world/testWorld.h"
#include "testWcs.h"

namespace {

using enum cmmStatus_t;

// sRGB's primaries under D65, the white's Y being 100.
constexpr cmmMatrix3_t kRgbToXyz = {{{41.24, 35.76, 18.05}, {21.26, 71.52, 7.22}, {1.93, 11.92, 95.05}}};
constexpr cmmMatrix3_t kRgbToD50 = cmmCompose(cmmWhiteAdaptMatrix({95.05, 100, 108.9}, {96.42, 100, 82.49}), kRgbToXyz);
const testLevels kColors[] = {{255, 255, 255}, {200, 30, 90}, {40, 220, 140}, {128, 128, 128}, {20, 60, 250}};

std::string xyzAttributes(const cmmVector3_t& xyz) { return cmnFormat("X='%f' Y='%f' Z='%f'", xyz[0], xyz[1], xyz[2]); }

template <class Device>
std::string sampleOf(cmmInput_t rgb, Device device) {
    return testElement("cdm:Sample", cmnFormat("<cdm:RGB R='%f' G='%f' B='%f'/><cdm:CIEXYZ %s/>", rgb[0], rgb[1],
                                               rgb[2], xyzAttributes(device(rgb))));
}

// Gives the five primaries as measurements without flare, black being exactly zero. The tone entry
// is passed in as text, so that tests can vary it or leave it out.
std::string virtualDevice(const std::string& tone) {
    const std::pair<std::string, cmmVector3_t> kPrimaries[] = {
        {"White", {1, 1, 1}}, {"Red", {1, 0, 0}}, {"Green", {0, 1, 0}}, {"Blue", {0, 0, 1}}, {"Black", {0, 0, 0}}};
    std::string data = tone;
    for (const auto& [name, rgb] : kPrimaries) {
        data += "<cdm:" + name + "Primary " + xyzAttributes(cmmMultiply(kRgbToXyz, rgb)) + "/>";
    }
    return testDeviceModel("cdm:RGBVirtualDevice", data);
}

// The curve of sRGB in this notation: the offset is 0.055 / 1.055, the gain 1 / 1.055 and the
// linear gain 1 / 12.92.
const std::string kVirtualSrgb = virtualDevice(
    "<cdm:GammaOffsetGainLinearGain Gamma='2.4' Offset='0.0521327' Gain='0.9478673' LinearGain='0.0773994' "
    "TransitionPoint='0.04045'/>");

struct Display {
    cmmVector3_t gammas;
    double flare;

    cmmVector3_t operator()(cmmInput_t rgb) const {
        cmmVector3_t linear;
        for (unsigned c = 0; c < 3; ++c) {
            // Flare raises black without moving white: level 0 gives the flare itself, and 255
            // gives 1 whatever the gamma.
            linear[c] = flare + (1 - flare) * std::pow(rgb[c] / 255, gammas[c]);
        }
        return cmmMultiply(kRgbToXyz, linear);
    }

    std::string document(float darkest = 0) const {
        std::string samples;
        // 255 is 15 steps of 17, so the ramp ends exactly at full level. Starting from 0 there are
        // 16 levels with four samples each, one gray and one for each channel.
        for (float level = darkest; level <= 255; level += 17) {
            for (const testLevels& rgb : {testLevels(3, level), {level, 0, 0}, {0, level, 0}, {0, 0, level}}) {
                samples += sampleOf(rgb, *this);
            }
        }
        return testDeviceModel("cdm:LCDDevice", testElement("cdm:ColorSamples", samples));
    }
};

template <class Curve>
std::vector<uint8_t> iccDisplay(Curve curveOf) {
    cmmProfile profile;
    profile.setHeader(
        {.version = kCmmVersion2, .profileClass = kCmmDisplayClass, .colorSpace = kCmmRgb, .pcs = kCmmXyz});
    for (unsigned c = 0; c < 3; ++c) {
        // The matrix holds the primaries in its columns, and the transpose makes each one a row
        // that can be stored as a tag.
        profile.putTag(kCmmColorantTags[c], cmmTagXyz(cmmTranspose(kRgbToD50)[c]));
        profile.putTag(kCmmRgbCurveTags[c], curveOf(c));
    }
    return testWritten(profile);
}

// Converts the colors to Lab through both profiles and compares them. The tolerance is in 8-bit
// levels, and 257 turns it into 16-bit steps, so 0.1 allows about 26.
void expectSameThroughExports(const std::string& document, const std::vector<uint8_t>& icc, float tolerance) {
    const std::vector<uint8_t> wcs = testBytes(document);
    const std::vector<uint8_t> lab = testWritten(cmmSpaceProfileCreate(kCmmLab));
    const testWorld fromWcs(testMemory(wcs), testMemory(lab));
    const testWorld fromIcc(testMemory(icc), testMemory(lab));
    for (const testLevels& rgb : kColors) {
        EXPECT_THAT(fromWcs.convert(rgb, 0, VNO_COLOR_16BIT),
                    testNear(fromIcc.convert(rgb, 0, VNO_COLOR_16BIT), 257 * tolerance));
    }
}

cmmSequence wcsChain(const std::vector<cmmProfile>& profiles, cmmIntent_t intent = cmmIntent_t::Perceptual) {
    return testChain(profiles, intent, cmmWorldFlag::UseWcs);
}

TEST(cmmWcsLink, ADisplayAgreesWithTheSameDisplayAsAnIccProfile) {
    for (const Display& display : {Display{{2.2, 1.8, 2.6}, 0}, Display{{0.6, 1, 3.6}, 0}}) {
        expectSameThroughExports(
            display.document(),
            iccDisplay([&](unsigned c) { return cmmTagParametric(0, std::array{display.gammas[c]}); }), 0.1f);
    }
}

TEST(cmmWcsLink, PrimariesAndAToneEntryMakeAnIccDisplay) {
    const auto always = [](const cmmTag_t& curve) { return iccDisplay([&](unsigned) { return curve; }); };
    expectSameThroughExports(virtualDevice("<cdm:Gamma Gamma='2.2'/>"), always(cmmTagParametric(0, std::array{2.2})),
                             0.1f);
    expectSameThroughExports(kVirtualSrgb, always(testBuiltIn("sRGB.icm").tagData(cmnTag("rTRC"))), 0.1f);
    // The tone curve is scaled so that white gives 1. Gain and offset add up to 2, and dividing by
    // that turns 2.5 and -0.5 into the 1.25 and -0.25 of the ICC curve.
    expectSameThroughExports(virtualDevice("<cdm:GammaOffsetGain Gamma='2' Offset='-0.5' Gain='2.5'/>"),
                             always(cmmTagParametric(1, std::array{2.0, 1.25, -0.25})), 0.1f);
}

TEST(cmmWcsLink, TheDisplayModelGivesItsMeasurementsAndInvertsThem) {
    const Display display{{2.2, 2.3, 2.4}, 0.005};
    // Without a measurement of black, the flare has to be found.
    const cmmProfile profile = testWcsProfile({display.document(17)});
    cmmSequence forward = wcsChain({profile, cmmSpaceProfileCreate(kCmmXyz)});
    cmmSequence roundTrip = wcsChain({profile, profile});
    for (const testLevels& rgb : kColors) {
        // The device measures under D65, so its XYZ is taken back to linear RGB and from there to
        // XYZ under D50. The factor 1.275 is the encoding of the chain, in which a Y of 100
        // becomes 127.5.
        const auto [x, y, z] = cmmMultiply(kRgbToD50, cmmMultiply(cmmInvert(kRgbToXyz), display(rgb)));
        EXPECT_THAT(testEvaluate(forward, rgb), testNear({float(x * 1.275), float(y * 1.275), float(z * 1.275)}, 0.4f));
        EXPECT_THAT(testEvaluate(roundTrip, rgb), testNear(rgb, 0.01f));
    }
}

std::string appearance(const std::string& conditions) {
    return testElement("cam:ColorAppearanceModel",
                       testElement("cam:ViewingConditions", testElement("cam:WhitePointName", "D65") + conditions));
}

// The sRGB curve on levels from 0 to 255. Level 128, for example, becomes about 55.
float linearOf(float level) {
    const float v = level / 255;
    return 255 * (v <= 0.04045f ? v / 12.92f : std::pow((v + 0.055f) / 1.055f, 2.4f));
}

TEST(cmmWcsLink, ADeviceWithTheSrgbPrimariesEqualsSrgbBothWays) {
    // Some profiles state the slope of the toe, others its reciprocal.
    const std::string reciprocal = virtualDevice(
        "<cdm:GammaOffsetGainLinearGain Gamma='2.4' Offset='0.0521327' Gain='0.9478673' LinearGain='12.92' "
        "TransitionPoint='0.04045'/>");
    const std::string linearDisplay = Display{{1, 1, 1}, 0}.document();
    const struct {
        std::vector<std::string> documents;
        bool isLinear = false;
    } kCases[] = {
        {.documents = {kVirtualSrgb}},
        {.documents = {reciprocal}},
        {.documents = {reciprocal, appearance("")}},
        {.documents = {linearDisplay}, .isLinear = true},
        {.documents = {linearDisplay, appearance("")}, .isLinear = true},
    };
    // The straight part of the curve ends at 0.04045 * 255, about 10.3. The grays 8 and 2 lie on
    // it and 14 lies just above, so a toe read with the wrong slope would show.
    const testLevels kLevels[] = {{255, 255, 255}, {128, 128, 128}, {14, 14, 14}, {8, 8, 8},   {2, 2, 2},
                                  {0, 0, 0},       {255, 0, 0},     {0, 255, 0},  {0, 0, 255}, {200, 30, 90}};
    const cmmProfile srgb = testBuiltIn("sRGB.icm");
    for (const auto& c : kCases) {
        const cmmProfile profile = testWcsProfile(c.documents);
        for (const uint32_t intent : {0, 1, 2, 3}) {
            SCOPED_TRACE(testing::Message() << &c - kCases << ", intent " << intent);
            cmmSequence forward = wcsChain({profile, srgb}, cmmIntent_t{intent});
            cmmSequence inverse = wcsChain({srgb, profile}, cmmIntent_t{intent});
            for (const testLevels& rgb : kLevels) {
                testLevels device = rgb;
                if (c.isLinear) {
                    // A display with gamma 1 needs linear levels to show the same color, so these
                    // are its input on the way forward and its expected output on the way back.
                    std::ranges::transform(rgb, device.begin(), linearOf);
                }
                EXPECT_THAT(testEvaluate(forward, device), testNear(rgb, 1));
                EXPECT_THAT(testEvaluate(inverse, rgb), testNear(device, 1));
            }
        }
    }
    // Primaries without any tone entry do not describe a device.
    EXPECT_EQ(testStatusOf([&] { wcsChain({testWcsProfile({virtualDevice("")}), srgb}); }), BadArgument);
}

TEST(cmmWcsLink, ACameraIsFittedAndHasNoInverse) {
    const auto camera = [&](unsigned gridSize) {
        std::string samples;
        cmmGridForEach(std::vector(3, gridSize), [&](cmmInput_t rgb) {
            // The inner function ignores its argument and uses the outer rgb, which holds the same
            // levels. Unlike the displays, the camera is measured under D50.
            samples += sampleOf(rgb, [&](cmmInput_t) {
                return cmmMultiply(kRgbToD50, {rgb[0] / 255, rgb[1] / 255, rgb[2] / 255});
            });
        });
        return testWcsProfile({testDeviceModel("cdm:CameraDevice", testElement("cdm:ColorSamples", samples))});
    };
    const cmmProfile xyz = cmmSpaceProfileCreate(kCmmXyz);
    cmmSequence forward = wcsChain({camera(7), xyz});
    // White is the D50 white times 1.275: 96.42 gives 122.94 and 82.49 gives 105.17.
    EXPECT_THAT(testEvaluate(forward, {255, 255, 255}), testNear({122.94f, 127.5f, 105.17f}, 0.5f));
    EXPECT_THAT(testEvaluate(forward, {0, 0, 0}), testNear({0, 0, 0}, 0.5f));
    // A linear camera is shaped with the exponent 2 and back with 1.2 / 2, which are not quite each other's inverse.
    const auto shape = [](double t, double q) { return (std::pow(t, 2 * q) + 1 - std::pow(1 - t, 2 / q)) / 2; };
    for (const testLevels& rgb : kColors) {
        const double y = cmmMultiply(kRgbToD50, {rgb[0] / 255, rgb[1] / 255, rgb[2] / 255})[1] / 100;
        // White may come out slightly above 1 through rounding. The second pass would then raise a
        // negative number to a fractional power, which is NAN, so it is limited first.
        EXPECT_NEAR(testEvaluate(forward, rgb)[1], 127.5 * shape(shape(std::min(y, 1.0), 2), 0.6), 1);
    }
    // A grid of 3 gives 27 samples, too few for the fit, and a grid of 1 gives a single one. The
    // two cases are told apart by their status.
    EXPECT_EQ(testStatusOf([&] { wcsChain({camera(3), xyz}); }), Underdetermined);
    EXPECT_EQ(testStatusOf([&] { wcsChain({camera(1), xyz}); }), UnusableData);
    EXPECT_EQ(testStatusOf([&] { wcsChain({xyz, camera(4)}); }), UnsupportedKind);
}

TEST(cmmWcsLink, TheProgramOfTheIntentRunsWithMeasuredStimuli) {
    const cmmProfile display = testWcsProfile(
        {kVirtualSrgb, testConstantMapping("SGCK", "DstMagenta"), testConstantMapping("HPMinCD_Relative", "SrcRed")});
    const cmmProfile press = testBuiltIn("swop.icm");
    const auto mapped = [&](cmmIntent_t intent) {
        cmmSequence chain = wcsChain({press, display}, intent);
        // The mappings are constant, so the levels of this color do not matter. Only the chosen
        // program and its stimuli decide the result.
        return testEvaluate(chain, {1, 2, 3, 4});
    };
    EXPECT_THAT(mapped(cmmIntent_t::Perceptual), testNear({255, 0, 255}, 0.5f));
    EXPECT_THAT(mapped(cmmIntent_t::Saturation), testNear({255, 0, 255}, 0.5f));
    cmmSequence plain = testChain({press, testBuiltIn("sRGB.icm")}, cmmIntent_t::Absolute);
    // The other document answers here, with the red of the source. On the press that is full
    // magenta and yellow, so the result must match converting that ink color absolutely.
    EXPECT_THAT(mapped(cmmIntent_t::Absolute), testNear(testEvaluate(plain, {0, 255, 255, 0}), 0.5f));

    cmmProfile hidden;
    // The WCS data sits under another tag here, so it is found only with privateTag. With
    // srgbStimuli the red comes from sRGB, and the result is plain full red although the source
    // space is Lab.
    hidden.putTag(kCmmMaker, display.tagData(kCmmWcsTag));
    cmmSequence chain;
    const auto link = [&](cmmWcsLinkOptions_t options) {
        cmmWcsLinkBuild(chain, kCmmLab, hidden, cmmDirection_t::Inverse, cmmIntent_t::Relative, options);
    };
    EXPECT_EQ(testStatusOf([&] { link({}); }), NoWcsData);
    link({.srgbStimuli = true, .privateTag = true});
    EXPECT_THAT(testEvaluate(chain, {1, 2, 3}), testNear({255, 0, 0}, 1));
}

TEST(cmmWcsLink, AnAppearanceModelIsUndoneOnTheWayBackAndMisplacedDocumentsAreRefused) {
    const std::string dim = appearance(testElement("cam:Surround", "Dim"));
    const cmmProfile jab = cmmSpaceProfileCreate(kCmmJab);
    const std::string display = Display{{2.2, 2.2, 2.2}, 0}.document();
    const cmmProfile dimDisplay = testWcsProfile({display, dim});
    cmmSequence forward = wcsChain({dimDisplay, jab});
    // White must stay neutral in Jab, with 128 as the zero of a and b, whatever the surround.
    EXPECT_THAT(testEvaluate(forward, {255, 255, 255}), testNear({255, 128, 128}, 0.01f));
    cmmSequence average = wcsChain({testWcsProfile({display}), jab});
    // The dim surround has to lift middle gray by more than 10 levels against the same display
    // without an appearance document. Otherwise the round trip below could pass with the surround
    // ignored.
    EXPECT_GT(testEvaluate(forward, {128, 128, 128})[0], testEvaluate(average, {128, 128, 128})[0] + 10);
    cmmSequence roundTrip = wcsChain({dimDisplay, dimDisplay});
    for (const testLevels& rgb : kColors) {
        EXPECT_THAT(testEvaluate(roundTrip, rgb), testNear(rgb, 0.1f));
    }

    const auto statusWith = [&](const std::string& device, const std::string& second, const std::string& gamutMap) {
        cmmProfile profile = testWcsProfile({display});
        // Replaces the documents of a working profile. Their places are fixed: device model,
        // second document, gamut map, and an empty one counts as absent.
        profile.putTag(kCmmWcsTag,
                       cmmTagWcs(cmmWcsDocuments_t{testBytes(device), testBytes(second), testBytes(gamutMap)}));
        return testStatusOf([&] { wcsChain({profile, jab}); });
    };
    // A device model is also accepted in second place, while text that is not a document is
    // refused there.
    EXPECT_EQ(statusWith(display, display, ""), std::nullopt);
    EXPECT_EQ(statusWith(dim, "", ""), NotADeviceModel);
    EXPECT_EQ(statusWith(display, "", dim), NotAGamutMapModel);
    EXPECT_EQ(statusWith(display, "text", ""), NotAProfile);
    EXPECT_EQ(statusWith("<cdm:ColorDeviceModel/>", "", ""), UnsupportedKind);
}

TEST(cmmWcsLink, DamagedDocumentsGiveAChainOrAnError) {
    // The program uses many kinds of element, so that damage can reach sizes, orders, indices and
    // element names alike.
    const std::string program = testGamutMapModel(
        "SGCK",
        testElement("zel:GamutMappingConfiguration",
                    testProcedure(testElement("Parallel", testSplit(1, 2) + testFunctor("Clip", "XDim='2'")) +
                                  testFunctor("Curve", "Type='Spline' Order='2' XDim='1' Size='1'",
                                              testValue({0, 1}) + testSplit(1, 1)) +
                                  testFunctor("Select", "", testValue({1, 2}) + testSplit(2, 3)) +
                                  testElement("Distribute", testFunctor("Watch", "YDim='2'") + testSplit(3, 1)) +
                                  testValue({0, 0, 0}, "SrcRed"))));
    const cmmProfile lab = cmmSpaceProfileCreate(kCmmLab);
    std::minstd_rand random;
    unsigned built = 0;
    for (int round = 0; round < 600; ++round) {
        // Both documents start fresh in every round, so at most three characters are damaged at a
        // time.
        std::vector<std::string> documents = {kVirtualSrgb, program};
        for (int damage = 0; damage < 3; ++damage) {
            std::string& text = documents[random() % 2];
            // Three rounds in four change digits, which keeps the XML readable and reaches the
            // checks on numbers. The fourth breaks the markup. If nothing matches after the random
            // place, the last character is changed instead.
            const size_t place = text.find_first_of(round % 4 ? "0123456789" : "<>/'", random() % text.size());
            text[std::min(place, text.size() - 1)] = "0123456789-e"[random() % 12];
        }
        built += !testStatusOf([&] {
            cmmSequence chain = wcsChain({lab, testWcsProfile(documents)});
            testEvaluate(chain, {100, 140, 90});
        });
    }
    // Guards the test itself: if nearly all rounds failed while loading, the evaluation of odd but
    // accepted programs would hardly be tried.
    EXPECT_GT(built, 100u);
}

TEST(cmmWcsLink, EveryTruncationOfADocumentLoadsOrIsRefused) {
    const std::vector<uint8_t> lab = testWritten(cmmSpaceProfileCreate(kCmmLab));
    // The last size is the whole document. An empty one is left out.
    for (size_t size = 1; size <= kVirtualSrgb.size(); ++size) {
        const std::vector<uint8_t> bytes = testBytes(kVirtualSrgb.substr(0, size));
        EXPECT_THAT(testWorld(testMemory(bytes), testMemory(lab), 0, 0x1080).result,
                    testing::AnyOf(0, VNX_ERR_CMMPROFILE, VNX_ERR_CMMWORLD));
    }
}

}  // namespace
