#include <numeric>

#include "color/core/spaces/cmmCam02.h"
#include "color/wcs/printer/cmmBlackGenerator.h"
#include "color/wcs/printer/cmmPrinterSamples.h"
#include "testInks.h"

namespace {

// The lightnesses of samples, given as Jab, after preparing. The first has no ink and the last has all.
testLevels preparedLightness(const std::vector<cmmJab_t>& colors) {
    cmmPointMap samples(1, 3, colors.size());
    for (size_t i = 0; i < colors.size(); ++i) {
        samples.inputArray()[i][0] = 255.0f * float(i) / float(colors.size() - 1);
        cmmCam02Inverse(colors[i].data(), samples.outputArray()[i].data());
    }
    const cmmPreparedSamples_t prepared = cmmPrinterSamplesPrepare(samples);
    testLevels lightness;
    for (size_t i = 0; i < colors.size(); ++i) {
        lightness.push_back(cmmJabOf(prepared.samples.outputArray()[i])[0]);
    }
    return lightness;
}

TEST(cmmPrinterSamples, PutsTheDevicesWhiteAndBlackAtTheEnds) {
    // A brighter neutral than the paper, and a darker one than all inks: the ends tie with them, or pass them.
    EXPECT_THAT(preparedLightness({{235, 128, 128}, {240, 128, 128}, {30, 128, 128}, {36, 128, 128}}),
                testNear({241, 240, 30, 29}, 0.1f));
    // Too far off to be a fault of measuring.
    EXPECT_THAT(preparedLightness({{240, 128, 128}, {30, 128, 128}, {45, 128, 128}}), testNear({240, 30, 45}, 0.1f));
    // A colour darker than the black is folded back above it.
    EXPECT_THAT(preparedLightness({{240, 128, 128}, {25, 148, 128}, {30, 128, 128}}), testNear({240, 35, 30}, 0.1f));
    // The paper is the only neutral: the tinted black must not be lifted to it.
    EXPECT_THAT(preparedLightness({{240, 128, 128}, {120, 170, 90}, {40, 140, 133}}), testNear({240, 120, 40}, 4));
}

TEST(cmmPrinterSamples, LevelCurveSpacesTheCommonLevelsEvenly) {
    const auto nodesOf = [](unsigned levels, bool subtractive = true) {
        cmmPointMap samples = testInkPrinter({}, {levels, levels, levels}).samples;
        samples.append(testLevels{77, 255, 255}, testLevels(3));
        for (const testLevels& ramp : {testLevels{33, 0, 0}, {0, 33, 0}, {0, 0, 33}}) {
            samples.append(ramp, testLevels(3));
        }
        const cmmCurve curve = cmmPrinterLevelCurve(samples, subtractive);
        testLevels nodes;
        for (size_t row = 0; row < curve.rows(); ++row) {
            nodes.push_back(curve.at(row, 0, 2));
        }
        return nodes;
    };
    EXPECT_EQ(nodesOf(2), (testLevels{0, 127.5f, 255}));
    EXPECT_EQ(nodesOf(2, false), (testLevels{0, 33, 255}));
    EXPECT_EQ(nodesOf(5), (testLevels{0, 63.75f, 127.5f, 191.25f, 255}));
    EXPECT_EQ(nodesOf(6), (testLevels{0, 25.5f, 51, 76.5f, 102, 127.5f, 153, 204, 255}));
    EXPECT_EQ(testStatusOf([] {
                  cmmPrinterLevelCurve(testInkPrinter({}, {65, 2, 2}).samples, true);
              }),
              cmmStatus_t::UnusableData);
}

TEST(cmmInkLimit, CompressesWithinTheLimitAndExpandsBack) {
    EXPECT_THAT(cmmInkLimitCompress(300, testLevels{200, 150, 100}), testNear({121.51f, 91.13f, 60.75f}, 0.01f));
    EXPECT_THAT(cmmInkLimitCompress(300, testLevels{200, 30, 0}), testNear({200, 30, 0}, 0));
    EXPECT_THAT(cmmInkLimitExpand(300, testLevels{150, 150, 150}), testNear({255, 255, 255}, 0.01f));
    EXPECT_THAT(cmmInkLimitExpand(0, testLevels{9, 9, 9}), testNear({0, 0, 0}, 0));
    for (const double limit : {-10.0, 0.0, 40.0, 255.0, 381.9, 382.5, 600.0, 764.9}) {
        // The curve steps round a share of one half, and is then not quite undone.
        const bool nearGap = limit >= 255 && limit <= 382.5;
        cmmGridForEach(std::vector{6u, 6u, 6u}, [&](cmmInput_t cmy) {
            const cmmCmy_t less = cmmInkLimitCompress(limit, cmy);
            EXPECT_LE(std::accumulate(less.begin(), less.end(), 0.0), std::max(limit, 0.0) + 1e-3);
            if (limit > 0) {
                EXPECT_THAT(cmmInkLimitExpand(limit, less), testNear({cmy.begin(), cmy.end()}, nearGap ? 2 : 0.01f));
            }
        });
    }
}

TEST(cmmBlackGenerator, FollowsItsMethodAndSettings) {
    using enum cmmBlackMethod_t;
    const struct {
        cmmBlackMethod_t method;
        cmmCmy_t cmy;
        cmmTone_t tone;
        testLevels expected;
    } kCases[] = {
        {None, {200, 150, 100}, {200, 0}, {200, 150, 100, 17.65f}},
        {None, {150, 100, 50}, {200, 0}, {150, 100, 50, 0}},
        {GrayComponentReplacement, {250, 220, 200}, {153, 0}, {101.8f, 71.8f, 51.8f, 96.05f}},
        {GrayComponentReplacement, {200, 150, 100}, {153, 0}, {140, 90, 40, 26.52f}},
        {GrayComponentReplacement, {200, 150, 100}, {51, 0}, {200, 150, 100, 0}},
        {GrayComponentReplacement, {200, 150, 100}, {153, 40}, {154.7f, 104.7f, 54.7f, 18.69f}},
        {UnderColorRemoval, {200, 150, 100}, {153, 40}, {200, 150, 100, 14.12f}},
        {Skeleton, {200, 150, 100}, {153, 0}, {200, 150, 100, 153}},
        // Equal colorants become the neutral, and a spread of 5 % goes half the way.
        {None, {100, 100, 100}, {0, 0}, {100, 80, 80, 0}},
        {None, {100, 112.75f, 100}, {0, 0}, {100, 96.38f, 90, 0}},
    };
    cmmCurve greyAxis(3, 256, cmmCurveKind_t::Bezier);
    for (size_t row = 0; row < 256; ++row) {
        greyAxis.at(row, cmmCurve::kY, 1) = greyAxis.at(row, cmmCurve::kY, 2) = 0.8f * float(row);
    }
    greyAxis.prepare();
    for (const auto& [method, cmy, tone, expected] : kCases) {
        cmmDeviceModel_t device{.blackMethod = method, .startBlack = 51, .maximumBlack = 204};
        if (method != None) {
            device.blackReplacement = cmmCurve(2, 2, cmmCurveKind_t::Linear);
        }
        EXPECT_THAT(cmmBlackGenerator(device, greyAxis).generate(cmy, tone).cmyk, testNear(expected, 0.05f));
    }
}

}  // namespace
