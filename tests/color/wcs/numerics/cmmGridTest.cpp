/*
 * Samples known formulas into grids and point maps, then checks interpolation, polynomial fitting,
 * the printer grid fit and smoothing against those formulas. Each formula suits its test: the
 * trilinear one is exact under multilinear interpolation, the cubic one can be held by a
 * polynomial of four coefficients per axis, and the wavy one by neither.
 */
#include "color/wcs/numerics/cmmGridFit.h"
#include "support/color/testColor.h"

namespace {

using enum cmmStatus_t;
using Formula = float (*)(float x, float y, float z);

// Two outputs: the formula over 0..1, and its negative.
cmmFunctorPtr functorOf(Formula formula) {
    return cmmCallbackFunctorCreate(3, 2, [=](const float* in, float* out) {
        out[0] = formula(in[0] / 255, in[1] / 255, in[2] / 255);
        out[1] = -out[0];
    });
}

// Inputs are stored as levels 0..255, while the formula sees 0..1. A size of 1 leaves that input
// at 0 throughout, which gives samples in a plane or on a line.
cmmPointMap samplesOf(Formula formula, const std::vector<unsigned>& sizes) {
    cmmPointMap samples(3, 2, 0);
    cmmGridForEach(sizes, [&](cmmInput_t in) {
        samples.append(in, testEvaluate(*functorOf(formula), {in.begin(), in.end()}));
    });
    return samples;
}

testLevels valuesOf(cmmArrayDesc_t<const float> array) { return {array.samples().begin(), array.samples().end()}; }

float trilinear(float x, float y, float z) { return 3 + 50 * x - 20 * y * z + 70 * x * y * z; }
float cubic(float x, float y, float z) { return 5 + 40 * x * x * y - 30 * z * z + 20 * x * y * z + 9 * y * y * z; }
float wavy(float x, float y, float z) { return 50 * std::sin(5 * x + 3 * y * y - 4 * z); }

TEST(cmmGrid, InterpolatesMultilinearly) {
    cmmGrid grid(std::vector{2u, 5u, 3u}, 2, CMM_GRID_LINEAR);
    grid.sample(*functorOf(trilinear));
    for (const testLevels& point : {testLevels{10, 200, 99}, {255, 255, 255}, {0, 63.75f, 254}}) {
        EXPECT_THAT(testEvaluate(grid, point), testNear(testEvaluate(*functorOf(trilinear), point), 1e-4f));
    }
    // Inputs are clamped: 300 counts as 255, and both -5 and NAN count as 0.
    EXPECT_EQ(testEvaluate(grid, {300, -5, NAN}), testEvaluate(grid, {255}));
    EXPECT_EQ(testStatusOf([] { cmmGridCreate(3, 3, 2, cmmGridMode_t(2)); }), BadArgument);
}

TEST(cmmGrid, PolynomialRowsCountTheFirstInputFastest) {
    // With sizes 4, 3 and 2, row i + 4j + 12k holds the coefficient of x^i y^j z^k. Row 17 is 1 +
    // 4 + 12, so at (2, -3, 500) it gives 2 * -3 * 500 = -3000. Inputs aren't clamped in this
    // mode.
    for (const auto& [row, term] : {std::pair{0, 1.0f}, {1, 2}, {3, 8}, {4, -3}, {12, 500}, {17, -3000}, {23, 36000}}) {
        cmmGrid grid(std::vector{4u, 3u, 2u}, 2, CMM_GRID_POLYNOMIAL, testLevels(48));
        grid.table()[row][1] = 1;
        EXPECT_EQ(testEvaluate(grid, {2, -3, 500}), (testLevels{0, term})) << row;
    }
}

TEST(cmmTableFit, RecoversAPolynomialFromEnoughSamples) {
    const auto fit = [](const std::vector<unsigned>& sizes, const testLevels& probe) {
        cmmPointMap samples = samplesOf(cubic, sizes);
        std::ranges::for_each(samples.inputArray().samples(), [](float& value) { value /= 255; });
        // Four coefficients per axis make 64 unknowns. The 125 samples settle them, and 63 from
        // sizes 7, 3 and 3 are one too few. The 81 samples in a plane are enough in number but
        // leave z undetermined, so that result is only checked at z = 0.
        cmmGrid grid = cmmGridCreate(3, 2, 4, CMM_GRID_POLYNOMIAL);
        cmmTableFit(grid, samples.inputArray(), samples.outputArray());
        return testEvaluate(grid, probe);
    };
    EXPECT_THAT(fit({5, 5, 5}, {0.1f, 0.9f, 0.4f}),
                testNear({cubic(0.1f, 0.9f, 0.4f), -cubic(0.1f, 0.9f, 0.4f)}, 1e-3f));
    // All samples in one plane.
    EXPECT_NEAR(fit({9, 9, 1}, {0.3f, 0.6f, 0})[0], cubic(0.3f, 0.6f, 0), 1e-3f);
    EXPECT_EQ(testStatusOf([&] { fit({7, 3, 3}, {0, 0, 0}); }), Underdetermined);
}

TEST(cmmPrinterGridFit, ReproducesMeasuredNodes) {
    for (const unsigned size : {2u, 3u, 9u}) {
        const cmmPointMap samples = samplesOf(wavy, {size, size, size});
        // The table is compared with the samples one to one, which relies on both running through
        // the nodes in the same order.
        EXPECT_THAT(valuesOf(cmmPrinterGridFit(samples, size).table()),
                    testNear(valuesOf(samples.outputArray()), 1e-4f));
    }
}

TEST(cmmPrinterGridFit, AveragesRepeatsAndInterpolatesWhereNoSampleIsNear) {
    cmmPointMap samples = samplesOf(trilinear, {2, 2, 2});
    samples.append(testLevels{255, 127.5f, 0}, testLevels{10, 0});
    samples.append(testLevels{255, 127.5f, 0}, testLevels{20, 0});
    samples.append(testLevels{30, 30, 30}, testLevels{999, 999});
    // Nodes lie 63.75 apart. The two repeats average to 15 on a node, and the node halfway to the
    // corner, whose value is 53, gets 34. The sample of 999 at 30 lies on no node and must not
    // disturb the result at 51.
    cmmGrid grid = cmmPrinterGridFit(samples, 5);
    EXPECT_NEAR(testEvaluate(grid, {255, 127.5f, 0})[0], 15, 1e-4f);
    EXPECT_NEAR(testEvaluate(grid, {255, 63.75f, 0})[0], (15 + 53) / 2, 1e-4f);
    EXPECT_NEAR(testEvaluate(grid, {51, 51, 51})[0], trilinear(0.2f, 0.2f, 0.2f), 1e-4f);
}

TEST(cmmPrinterGridFit, ExtrapolatesToCornersFromEnoughSamples) {
    cmmPointMap inner = samplesOf(trilinear, {2, 2, 2});
    std::ranges::for_each(inner.inputArray().samples(), [](float& value) { value = value ? 200 : 40; });
    // The inputs have just moved from 0 and 255 to 40 and 200, so the outputs must be computed
    // again to match.
    cmmPointMapApply(inner, *functorOf(trilinear), cmmPointMapMode_t::InputToOutput);
    cmmGrid grid = cmmPrinterGridFit(inner, 3);
    EXPECT_NEAR(testEvaluate(grid, {255, 255, 255})[0], trilinear(1, 1, 1), 1e-3f);

    EXPECT_EQ(testStatusOf([] { cmmPrinterGridFit(samplesOf(wavy, {7, 1, 1}), 3); }), UnusableData);
    // Size 4 is refused, while the sizes 2, 3, 5 and 9 used here, each a power of two plus one,
    // are accepted.
    EXPECT_EQ(testStatusOf([&] { cmmPrinterGridFit(inner, 4); }), BadArgument);
}

TEST(cmmGridSmooth, KeepsCubicsAndFlattensSpikes) {
    cmmGrid grid(std::vector{5u, 9u, 6u}, 2, CMM_GRID_LINEAR);
    grid.sample(*functorOf(cubic));
    // A copy, taken before the spike goes in, because smoothing changes the table in place.
    const testLevels exact = valuesOf(grid.table());
    // The centre of the last window, which is no window's corner.
    grid.table()[(2 * 9 + 6) * 6 + 3][0] += 5;
    cmmGridSmooth(grid);
    EXPECT_THAT(valuesOf(grid.table()), testNear(exact, 0.05f));

    cmmGrid small = cmmGridCreate(3, 3, 3, CMM_GRID_LINEAR);
    EXPECT_EQ(testStatusOf([&] { cmmGridSmooth(small); }), BadArgument);
}

}  // namespace
