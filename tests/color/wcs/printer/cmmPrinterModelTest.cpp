/*
 * Builds forward and inverse printer transforms from simulated measurements, then checks them
 * against the simulation and against one another. modelOf turns a device model into a sequence;
 * Printer pairs a forward sequence extended to Jab with an inverse that starts from Jab, so that
 * the output of one can be fed to the other. Most round trips take their ink amounts from
 * mixturesOf and judge the colours printed rather than the amounts. Other tests spoil the
 * measurements and expect a refusal, or write them out with documentOf and load them through whole
 * worlds and profiles.
 */
#include <numeric>
#include <random>

#include "../testWcs.h"
#include "color/core/spaces/cmmSpace.h"
#include "color/wcs/printer/cmmPrinterModel.h"
#include "support/world/testWorld.h"
#include "testInks.h"

namespace {

using enum cmmDeviceModelKind_t;
using enum cmmDirection_t;
using enum cmmIntent_t;

// The chain starts empty, so its inputs are the device's inks for Forward and its outputs are the
// inks for Inverse. A refusal by the builder passes straight through to the caller, where the
// refusal tests pick it up with testStatusOf.
cmmSequence modelOf(const cmmDeviceModel_t& device, cmmDirection_t direction, cmmIntent_t intent = Perceptual) {
    cmmSequence chain;
    cmmPrinterModelBuild(chain, device, direction, intent);
    return chain;
}

// The root puts tolerances in plain levels instead of squared ones.
float distance(const testLevels& a, const testLevels& b) { return std::sqrt(cmmSquaredDistance(a, b)); }

// Colours strictly inside the gamut of three of a printer's inks.
std::vector<testLevels> mixturesOf(unsigned inks, std::array<unsigned, 3> used = {0, 1, 2}, float most = 230) {
    std::vector<testLevels> mixtures;
    // Five steps for three inks give 125 mixtures, whatever the number of inks the printer has.
    cmmGridForEach(std::vector{5u, 5u, 5u}, [&](cmmInput_t point) {
        // The new entry starts with zero for all inks, and the loop below fills in three of them;
        // the others stay unprinted.
        testLevels& amounts = mixtures.emplace_back(inks);
        for (unsigned i = 0; i < 3; ++i) {
            // With the default bounds the grid steps become 15, 68.75, 122.5, 176.25 and 230, so a
            // used ink is neither absent nor solid.
            amounts[used[i]] = std::lerp(15.0f, most, point[i] / 255);
        }
    });
    return mixtures;
}

// A device's two directions joined at Jab: forward maps inks to Jab and inverse maps Jab to inks.
// The expectations report failures through the test framework, so a caller needs no return value
// from them.
struct Printer {
    // The intent goes to the inverse model alone. The forward one keeps the default, Perceptual,
    // so colours from printers built with different intents are measured on the same scale.
    explicit Printer(const cmmDeviceModel_t& device, cmmIntent_t intent = Perceptual)
        : forward(modelOf(device, Forward)), inverse(modelOf(device, Inverse, intent)) {
        // The forward model ends in XYZ, as its samples do, while the inverse expects Jab; without
        // this stage the two could not be chained.
        cmmSpaceConvertBuild(forward, kCmmXyz, kCmmJab);
    }

    // Asks for the colours that the mixtures print, and compares what is printed then.
    void expectRoundTrip(const std::vector<testLevels>& mixtures, float mean, float worst) {
        float sum = 0;
        for (const testLevels& amounts : mixtures) {
            const testLevels color = testEvaluate(forward, amounts);
            // Colours are compared, not amounts, because with four or more inks different mixtures
            // can print the same colour and the inverse is free to choose another one.
            const float error = distance(color, testEvaluate(forward, testEvaluate(inverse, color)));
            EXPECT_LT(error, worst) << testing::PrintToString(amounts);
            sum += error;
        }
        // An empty list of mixtures would make this 0 / 0, a NaN, which fails the comparison
        // instead of passing unnoticed.
        EXPECT_LT(sum / float(mixtures.size()), mean);
    }

    void expectBlankPaper() {
        // Exact equality is meant here: even a trace of ink on blank paper would show as scattered
        // dots.
        const testLevels blank(inverse.outputs());
        EXPECT_EQ(testEvaluate(inverse, testEvaluate(forward, blank)), blank);
        // Also asks for the lightest neutral that the encoding can hold, 128 being the neutral
        // value of the last two channels. A white above the paper's must still give no ink.
        EXPECT_EQ(testEvaluate(inverse, {255, 128, 128}), blank);
    }

    // Over all of Jab, most of it out of gamut.
    float mostInk() {
        // Returns the largest sum of ink amounts met, where a solid ink counts 255, so four solids
        // would be 1020. The 588 grid points are closer together in lightness than in the two
        // colour channels. The range check inside matters by itself: one test calls this and
        // ignores the result.
        float most = 0;
        cmmGridForEach(std::vector{12u, 7u, 7u}, [&](cmmInput_t jab) {
            const testLevels amounts = testEvaluate(inverse, {jab.begin(), jab.end()});
            EXPECT_TRUE(cmmAreLevels(amounts));
            most = std::max(most, std::accumulate(amounts.begin(), amounts.end(), 0.0f));
        });
        return most;
    }

    cmmSequence forward;
    cmmSequence inverse;
};

// Changes its own copy of the device. The maximum black keeps its default, and the methods that
// move ink into black need the replacement curve set here.
cmmDeviceModel_t withBlack(cmmDeviceModel_t device, cmmBlackMethod_t method) {
    device.blackMethod = method;
    device.startBlack = 50;
    device.blackReplacement = cmmCurve(2, 2, cmmCurveKind_t::Bezier);
    return device;
}

TEST(cmmPrinterModel, ForwardFollowsThePrinter) {
    // Preparing the samples leaves their luminance alone; only the CMYK model keeps their tint too.
    for (const cmmDeviceModel_t& device :
         {testCmyPrinter(), testCmykPrinter(), testSpotPrinter(2), testSpotPrinter(5)}) {
        // Absolute keeps the paper's own colour, so the result can be compared directly with the
        // XYZ that the ink simulation gives.
        cmmSequence forward = modelOf(device, Forward, Absolute);
        // The generator is created anew with a fixed seed for each device, so a failure repeats on
        // the next run.
        std::mt19937 random(3);
        for (int i = 0; i < 200; ++i) {
            testLevels amounts(forward.inputs());
            std::ranges::generate(amounts, [&] { return float(random() % 256); });
            const testLevels printed = testPrintInks(amounts);
            const testLevels modelled = testEvaluate(forward, amounts);
            // The tolerance is 7 % of the printed luminance, so dark mixtures are held to a
            // smaller absolute error than light ones.
            ASSERT_NEAR(modelled[1], printed[1], 0.07f * printed[1]) << testing::PrintToString(amounts);
            if (device.kind == Printer4) {
                // Here the three channels share a tolerance taken from the largest one; 7 % of a
                // nearly empty channel would be too strict.
                ASSERT_THAT(modelled, testNear(printed, 0.07f * std::ranges::max(printed)));
            }
        }
    }
}

TEST(cmmPrinterModel, PaperIsNeutralOrD50ByIntent) {
    for (const cmmDeviceModel_t& device : {testCmyPrinter(), testCmykPrinter()}) {
        const testLevels blank(device.samples.inputs());
        const float paper = testPrintInks(blank)[1];
        cmmSequence relative = modelOf(device, Forward, Relative);
        cmmSequence perceptual = modelOf(device, Forward, Perceptual);
        // Relative maps the bare paper to the D50 white itself, so both its tint and its darkness
        // vanish.
        EXPECT_THAT(testEvaluate(relative, blank), testNear({kCmmD50.begin(), kCmmD50.end()}, 0.01f));
        // Perceptual removes the tint but keeps the luminance. The simulated paper has Y = 114.80
        // and Z = 91.94; the expected result keeps Y and takes Z = 0.8249 * 114.80 = 94.70, the
        // proportion of D50.
        EXPECT_THAT(testEvaluate(perceptual, blank), testNear({0.9642f * paper, paper, 0.8249f * paper}, 0.01f));
    }
}

TEST(cmmPrinterModel, CmyRoundTrips) {
    // Nine levels per ink, the finest of the three grids of measurements here, get the tightest
    // bounds.
    Printer fine(testCmyPrinter());
    fine.expectRoundTrip(mixturesOf(3), 0.1f, 0.5f);
    fine.expectBlankPaper();
    // Six levels leave grid nodes unmeasured.
    Printer(testInkPrinter(Printer3, {6, 6, 6})).expectRoundTrip(mixturesOf(3), 1.5f, 4);
    // The same measurements under the kind for any number of inks take another model, which is
    // held to wider bounds.
    Printer(testInkPrinter(PrinterN, {9, 9, 9})).expectRoundTrip(mixturesOf(3), 0.5f, 1.5f);
}

TEST(cmmPrinterModel, RgbRoundTripsThroughItsLinearization) {
    // Turns the CMY printer into an RGB one: amounts are flipped, so 255 now means no ink, and the
    // flag must change with them or light and dark would be exchanged.
    cmmDeviceModel_t device = testCmyPrinter();
    device.subtractive = false;
    std::ranges::for_each(device.samples.inputArray().samples(), [](float& value) { value = 255 - value; });
    cmmSequence plain = modelOf(device, Forward);
    device.linearization = cmmCurve(3, 3, cmmCurveKind_t::Linear);
    // Moves the middle node of the third channel from 127.5 to 90 on the input side. A level of 90
    // in that channel is then read as 127.5, as the expectation below shows, while the other two
    // channels pass unchanged.
    device.linearization->at(1, 0, 2) = 90;
    cmmSequence linearized = modelOf(device, Forward);
    EXPECT_THAT(testEvaluate(linearized, {90, 90, 90}), testNear(testEvaluate(plain, {90, 90, 127.5f}), 1e-3f));

    Printer printer(device);
    printer.expectRoundTrip(mixturesOf(3), 0.1f, 0.5f);
    // White must give 255 in all channels. expectBlankPaper would not do here, as its zeros stand
    // for full ink on an additive device.
    EXPECT_EQ(testEvaluate(printer.inverse, {255, 128, 128}), testLevels(3, 255));
}

TEST(cmmPrinterModel, CmykRoundTrips) {
    // Unrefined, nearly equal CMY move to the neutral axis, which the grid of the measurements cannot resolve.
    Printer perceptual(testCmykPrinter());
    perceptual.expectRoundTrip(mixturesOf(4), 4.5f, 28);
    perceptual.expectBlankPaper();

    // Every other mixture gets some black, 63 of the 125, so the relative model is tried both on
    // pure CMY colours and on colours that already contain black.
    std::vector<testLevels> mixtures = mixturesOf(4);
    for (size_t i = 0; i < mixtures.size(); i += 2) {
        mixtures[i][3] = 60;
    }
    Printer relative(testCmykPrinter(), Relative);
    relative.expectRoundTrip(mixtures, 0.2f, 4);
    relative.expectBlankPaper();
    // With black in place of colorants, the dark colours are in reach only because retargeting darkens the samples.
    Printer(withBlack(testCmykPrinter(), cmmBlackMethod_t::GrayComponentReplacement), Relative)
        .expectRoundTrip(mixturesOf(4), 0.2f, 4);
}

// Compares the same dark grey, a lightness of 60, with and without replacement: cyan must fall to
// less than half while black rises by more than 50 levels.
TEST(cmmPrinterModel, BlackReplacesTheColorantsOfDarkGreys) {
    Printer plain(testCmykPrinter());
    Printer replacing(withBlack(testCmykPrinter(), cmmBlackMethod_t::GrayComponentReplacement));
    const testLevels before = testEvaluate(plain.inverse, {60, 128, 128});
    const testLevels after = testEvaluate(replacing.inverse, {60, 128, 128});
    EXPECT_LT(after[0], before[0] / 2);
    EXPECT_GT(after[3], before[3] + 50);
    // A light grey lies before the point where black starts, so it must get exactly none.
    EXPECT_EQ(testEvaluate(replacing.inverse, {215, 128, 128})[3], 0);
    replacing.expectBlankPaper();

    // Greys stay neutral, though their lightness is scaled to what the black settings can reach.
    for (float lightness = 25; lightness < 240; lightness += 5) {
        const testLevels printed =
            testEvaluate(replacing.forward, testEvaluate(replacing.inverse, {lightness, 128, 128}));
        // The expected lightness is the printed one itself, so that channel cannot fail; what is
        // tested is that the other two stay within 6 of neutral.
        EXPECT_THAT(printed, testNear({printed[0], 128, 128}, 6));
    }
}

// Limits are sums of levels, with 255 for a solid ink. They lie below the 765 of three solids or
// the 1020 of four, so the limit must take effect.
TEST(cmmPrinterModel, InkStaysWithinItsLimit) {
    const struct {
        cmmDeviceModel_t device;
        cmmIntent_t intent;
        float limit;
    } kCases[] = {
        {testCmyPrinter(), Perceptual, 500},
        {testCmykPrinter(), Perceptual, 700},
        {testCmykPrinter(), Perceptual, 200},
        {withBlack(testCmykPrinter(), cmmBlackMethod_t::Skeleton), Saturation, 600},
        {withBlack(testCmykPrinter(), cmmBlackMethod_t::UnderColorRemoval), Relative, 650},
    };
    // Each case is copied out of the constant table, because the limit is then written into the
    // device.
    for (auto [device, intent, limit] : kCases) {
        SCOPED_TRACE(limit);
        device.inkLimit = limit;
        Printer printer(device, intent);
        // Accepts a sum from limit - 4.001 to limit + 0.001. For a limit of 500 that is 495.999 to
        // 500.001: the printer must come close to its limit without passing it by more than
        // rounding.
        EXPECT_NEAR(printer.mostInk(), limit - 2, 2.001f);
        printer.expectBlankPaper();
        if (device.kind == Printer3 || intent == Relative) {
            // Three inks of at most 130 add up to 390, under the limits of 500 and 650 that reach
            // this line, so these colours are printable within the limit. The perceptual CMYK
            // cases are left out; one of them allows only 200.
            printer.expectRoundTrip(mixturesOf(device.samples.inputs(), {0, 1, 2}, 130), 0.1f, 0.5f);
        }
    }
}

TEST(cmmPrinterModel, NoisyPaperTakesNoInk) {
    std::mt19937 random(4);
    for (cmmDeviceModel_t device : {testCmyPrinter(), testCmykPrinter(), testInkPrinter(Printer3, {5, 5, 5})}) {
        for (float& value : device.samples.outputArray().samples()) {
            // Scales each channel by its own factor between 0.98 and 1.0199, so the blank sample
            // may come out darker or more tinted than its lightly printed neighbours. The device
            // is a copy, which leaves the fixture as it was.
            value *= 0.98f + float(random() % 400) / 10000;
        }
        Printer(device).expectBlankPaper();
    }
}

TEST(cmmPrinterModel, SpotPrinterUsesThreeOfAllButItsLastInk) {
    Printer five(testSpotPrinter(5));
    // These are the four ways to choose three of the first four inks; the fifth is left out
    // because the inverse does not print with it.
    for (const std::array<unsigned, 3> used : {std::array{0u, 1u, 2u}, {0, 1, 3}, {0, 2, 3}, {1, 2, 3}}) {
        five.expectRoundTrip(mixturesOf(5, used), 0.8f, 2.5f);
    }
    five.expectBlankPaper();
    // Asks for the colour of the last ink printed alone. The inverse has to imitate it with other
    // inks, and at least two zeros among five amounts mean that no more than three inks are used.
    const testLevels orange = testEvaluate(five.inverse, testEvaluate(five.forward, {0, 0, 0, 0, 200}));
    EXPECT_EQ(orange[4], 0);
    EXPECT_GE(std::ranges::count(orange, 0), 2);

    // The used inks again exclude the last: inks 0 to 2 of four, then 4 to 6 of eight.
    Printer(testSpotPrinter(4)).expectRoundTrip(mixturesOf(4), 0.8f, 2.5f);
    Printer(testSpotPrinter(8)).expectRoundTrip(mixturesOf(8, {4, 5, 6}), 0.8f, 2.5f);
}

TEST(cmmPrinterModel, UnevenRampsReproduceTheirMeasurements) {
    // This device has 62 samples: 32 solid overprints and six steps on each of five ramps at 10,
    // 25, 51, 102, 153 and 204, which an evenly spaced grid would miss.
    const cmmDeviceModel_t device = testSpotPrinter(5);
    cmmSequence forward = modelOf(device, Forward, Relative);
    for (size_t sample = 0; sample < device.samples.count(); ++sample) {
        const cmmInput_t amounts = device.samples.inputArray()[sample];
        // The measured luminance is taken as it stands, with no scaling by the paper, although the
        // intent is Relative.
        EXPECT_NEAR(testEvaluate(forward, {amounts.begin(), amounts.end()})[1], device.samples.outputArray()[sample][1],
                    0.5f);
    }
}

TEST(cmmPrinterModel, RefusesWhatCannotBeModelled) {
    using Spoil = void (*)(cmmDeviceModel_t&);
    // Each entry spoils one aspect of a good device: no samples, one colour for all amounts, an
    // amount just above or just below 0..255, and a colour that is finite but whose square
    // overflows a float. Sample 7 and ink 2 exist in all three devices used below, the smallest of
    // which has 62 samples.
    const Spoil kForAll[] = {
        [](cmmDeviceModel_t& device) { device.samples = cmmPointMap(device.samples.inputs(), 3, 0); },
        [](cmmDeviceModel_t& device) { std::ranges::fill(device.samples.outputArray().samples(), 100); },
        [](cmmDeviceModel_t& device) { device.samples.inputArray()[7][2] = 256; },
        [](cmmDeviceModel_t& device) { device.samples.inputArray()[7][0] = -1; },
        [](cmmDeviceModel_t& device) { device.samples.outputArray()[7][0] = 3e38f; },
    };
    // The first three devices have an ink measured at a single level or at 65 levels.
    std::vector<cmmDeviceModel_t> unusable = {testInkPrinter(Printer3, {7, 1, 1}),
                                              testInkPrinter(Printer4, {3, 3, 3, 1}),
                                              testInkPrinter(Printer4, {2, 2, 2, 65}), testSpotPrinter(5)};
    // A ramp that ends where it began.
    unusable.back().samples.append(testLevels{0, 0, 0, 0, 255}, testPrintInks({}));
    for (const Spoil spoil : kForAll) {
        for (const cmmDeviceModel_t& device : {testCmyPrinter(), testCmykPrinter(), testSpotPrinter(5)}) {
            // The reference is to the copy just stored, so the spoiling happens inside the list.
            spoil(unusable.emplace_back(device));
        }
    }
    for (size_t i = 0; i < unusable.size(); ++i) {
        for (const cmmDirection_t direction : {Forward, Inverse}) {
            // Both directions must refuse with the same status, so that a device is not found
            // unusable only when the second model is built. The index tells which entry failed.
            EXPECT_EQ(testStatusOf([&] { modelOf(unusable[i], direction); }), cmmStatus_t::UnusableData) << i;
        }
    }
    // The kind is refused by its number of inks: nine are too many even for Forward, while two
    // work forwards, as another test shows, but cannot be inverted.
    EXPECT_EQ(testStatusOf([] { modelOf(testSpotPrinter(9), Forward); }), cmmStatus_t::UnsupportedKind);
    EXPECT_EQ(testStatusOf([] { modelOf(testSpotPrinter(2), Inverse); }), cmmStatus_t::UnsupportedKind);
}

// Random damage may be refused or accepted. If it is refused, the status must be UnusableData; if
// accepted, the model must still give valid device values.
TEST(cmmPrinterModel, NonsenseIsRefusedOrGivesDeviceValues) {
    std::mt19937 random(5);
    int built = 0;
    for (unsigned round = 0; round < 9; ++round) {
        // Rounds cycle through three, four and five inks at three levels each; the rounds with
        // four use the CMYK kind.
        const std::vector<unsigned> sizes(3 + round % 3, 3);
        cmmDeviceModel_t device = testInkPrinter(round % 3 == 1 ? Printer4 : PrinterN, sizes);
        for (float& value : device.samples.outputArray().samples()) {
            // Leaves about three values in four alone and replaces the others with -30 to 169, so
            // negative colours occur too.
            value = random() % 4 ? value : float(random() % 200) - 30;
        }
        // The limit runs from -50 to 1049, which includes negative limits and ones above what the
        // inks can reach.
        device.inkLimit = float(random() % 1100) - 50;
        // Construction may fail, so the printer is made inside the checked call and kept here for
        // use afterwards.
        std::optional<Printer> printer;
        if (const auto status = testStatusOf([&] { printer.emplace(device); })) {
            EXPECT_EQ(status, cmmStatus_t::UnusableData);
        } else {
            // Called for its check that the amounts are valid levels; the sum itself does not
            // matter.
            printer->mostInk();
            ++built;
        }
    }
    // At least four of the nine rounds must build, or the branch that tests the values would
    // hardly run.
    EXPECT_GT(built, 3);
}

// Writes a device's samples as a WCS document, so that the same measurements also pass through the
// reader. The kind gives both the element names and, except for NCLR, the attribute names.
std::string documentOf(const cmmDeviceModel_t& device, const std::string& kind, const std::string& plugIn = "") {
    const unsigned inks = device.samples.inputs();
    std::string samples;
    for (size_t sample = 0; sample < device.samples.count(); ++sample) {
        std::string amounts;
        for (unsigned ink = 0; ink < inks; ++ink) {
            // For NCLR the inks are called C1, C2 and so on; otherwise each takes its letter from
            // the kind, so ink 3 of CMYK becomes K.
            const std::string name = kind == "NCLR" ? cmnFormat("C%u", ink + 1) : kind.substr(ink, 1);
            // Levels become percentages: 255 / 2.55 = 100.
            amounts += cmnFormat(" %s='%f'", name, device.samples.inputArray()[sample][ink] / 2.55);
        }
        const cmmInput_t xyz = device.samples.outputArray()[sample];
        // XYZ is encoded with 127.5 for a value of 1, and the document wants 100 there, hence the
        // division by 1.275.
        samples += testElement("cdm:Sample", cmnFormat("<cdm:%s%s/><cdm:CIEXYZ X='%f' Y='%f' Z='%f'/>", kind, amounts,
                                                       xyz[0] / 1.275, xyz[1] / 1.275, xyz[2] / 1.275));
    }
    const std::string content = cmnFormat("<cdm:Colorants Count='%u'/>", inks) +
                                testElement("cdm:MeasurementData", testElement("cdm:ColorCube", samples));
    return "<?xml version='1.0'?>" +
           testElement("cdm:ColorDeviceModel",
                       testElement("cdm:" + kind + "PrinterDevice", content) + testPlugIn("cdm:PlugInDevice", plugIn));
}

// The limits follow from the ink totals in percent: 240 * 2.55 = 612 and 280 * 2.55 = 714. The
// spot printer states no total; its 765 is three solid inks, the most that its inverse combines.
TEST(cmmPrinterModel, ServesWorldsThroughTheExports) {
    const struct {
        std::string document;
        float limit;
        float tolerance;
    } kCases[] = {
        {documentOf(testCmyPrinter(), "CMY", "<zel:TotalInk>240</zel:TotalInk>"), 612, 4},
        {documentOf(testCmykPrinter(), "CMYK", "<zel:TotalInk>280</zel:TotalInk>"), 714, 8},
        {documentOf(testSpotPrinter(5), "NCLR"), 765, 10},
    };
    const VnxDataSource_t srgb = testResource("srgb.icm");
    for (const auto& [document, limit, tolerance] : kCases) {
        SCOPED_TRACE(limit);
        const std::vector<uint8_t> bytes = testBytes(document);
        const testWorld toPrinter(srgb, testMemory(bytes), VNX_CMMINTENT_PERCEPTUAL, VNX_CMMFLAG_USEWCS);
        const testWorld fromPrinter(testMemory(bytes), srgb, VNX_CMMINTENT_PERCEPTUAL, VNX_CMMFLAG_USEWCS);
        // A world that could not be made must end the test here, before it is asked to convert.
        ASSERT_EQ(toPrinter.result, 0);
        ASSERT_EQ(fromPrinter.result, 0);
        EXPECT_THAT(toPrinter.convert({255, 255, 255}), testing::Each(0));
        const testLevels black = toPrinter.convert({0, 0, 0});
        // Accepts between half the limit and the whole of it: for 612 the black must use 306 to
        // 612, which catches a weak black as well as too much ink.
        EXPECT_NEAR(std::accumulate(black.begin(), black.end(), 0.0f), 0.75f * limit, 0.25f * limit);
        for (const testLevels& color : {testLevels{200, 140, 120}, {120, 170, 140}, {140, 150, 180}, {180, 180, 180}}) {
            // Goes from sRGB to inks and back through two separately built worlds. The colours are
            // muted, so that the printer can be expected to reach them.
            EXPECT_THAT(fromPrinter.convert(toPrinter.convert(color)), testNear(color, tolerance));
        }
    }
}

TEST(cmmPrinterModel, ThePaperStandsForWhiteUnderTheRelativeIntents) {
    const cmmProfile srgb = testBuiltIn("sRGB.icm");
    const float paper = testPrintInks({})[1];
    for (const std::string& document : {documentOf(testCmyPrinter(), "CMY"), documentOf(testCmykPrinter(), "CMYK")}) {
        const cmmProfile printer = testWcsProfile({document});
        for (const cmmIntent_t intent : {Relative, Saturation}) {
            cmmSequence toPrinter = testChain({srgb, printer}, intent, cmmWorldFlag::UseWcs);
            cmmSequence fromPrinter = testChain({printer, srgb}, intent, cmmWorldFlag::UseWcs);
            EXPECT_THAT(testEvaluate(toPrinter, {255, 255, 255}), testing::Each(0));
            for (const float level : {250.0f, 240.0f, 200.0f, 90.0f}) {
                const testLevels inks = testEvaluate(toPrinter, testLevels(3, level));
                // The sRGB curve without its linear part, which ends far below the lowest level
                // used, 90. A level of 200 gives (0.7843 + 0.055) / 1.055 = 0.7956, and to the
                // power of 2.4 that is 0.578, so the grey must reflect about 58 % of what the
                // paper does.
                const double light = std::pow((level / 255 + 0.055) / 1.055, 2.4);
                EXPECT_NEAR(testPrintInks(inks)[1] / paper, light, 0.03) << level;
                EXPECT_THAT(testEvaluate(fromPrinter, inks), testNear(testLevels(3, level), 5)) << level;
            }
        }
        // A gamut-mapping program knows the paper.
        const cmmProfile mapped = testWcsProfile({document, testConstantMapping("SGCK", "DstWhite")});
        cmmSequence toPaper = testChain({srgb, mapped}, Relative, cmmWorldFlag::UseWcs);
        // The input is nearly black, yet no ink may come out: the mapping answers with the
        // destination's white, and that has to be the paper.
        EXPECT_THAT(testEvaluate(toPaper, {9, 9, 9}), testNear(testLevels(toPaper.outputs()), 0.5f));
    }
}

}  // namespace
