/*
 * Checks the building blocks of a colour chain one at a time: number conversion, sequences,
 * matrices, grids, point maps, curves and numeric inverses. Most expected values follow from a few
 * lines of arithmetic on levels with 255 as full scale. The inverse tests compute a target with a
 * known device first and then ask for the point that produced it.
 */
#include "color/core/stages/cmmClut.h"
#include "color/core/stages/cmmCurve.h"
#include "color/core/stages/cmmLabDistance.h"
#include "color/core/stages/cmmMatrix.h"
#include "color/core/stages/cmmPointMap.h"
#include "support/color/testColor.h"

namespace {

using Kind = cmmCurveKind_t;
using testing::ElementsAre;

cmmCurve curveThrough(Kind kind, const std::vector<std::pair<float, float>>& points) {
    cmmCurve curve(1, points.size(), kind);
    for (size_t i = 0; i < points.size(); ++i) {
        curve.at(i, cmmCurve::kX, 0) = points[i].first;
        curve.at(i, cmmCurve::kY, 0) = points[i].second;
    }
    // Comes after the last point is stored, so that the preparation sees the complete curve.
    curve.prepare();
    return curve;
}

TEST(cmmArray, EightBitsTruncateBelowTheMiddleAndRoundAbove) {
    // In 8 bits 100.7 falls to 100 but 200.7 rises to 201. In 16 bits the level times 257 is cut
    // off: 100.7 gives 25879.9 and so 25879. Values out of range are clamped, and NaN becomes 0.
    const testLevels levels = {-3, 100.7f, 127.4f, 127.6f, 200.7f, 300, NAN};
    std::array<uint8_t, 7> narrow;
    std::array<uint16_t, 7> wide;
    cmmArrayConvert<const float, uint8_t>({1, 7, levels.data()}, {1, 7, narrow.data()});
    cmmArrayConvert<const float, uint16_t>({1, 7, levels.data()}, {1, 7, wide.data()});
    EXPECT_THAT(narrow, ElementsAre(0, 100, 127, 128, 201, 255, 0));
    EXPECT_THAT(wide, ElementsAre(0, 25879, 32741, 32793, 51579, 65535, 0));
}

TEST(cmmSequence, CarriesUnreadChannelsAndCopiesDeeply) {
    cmmSequence chain;
    // Widening repeats the input as 10, 20, 10, 20. The matrix reads the first two and gives 30,
    // 20 and 60; the two it does not read follow behind its results.
    chain.append(cmmPassFunctor(2, 4));
    chain.append(cmmMatrix(2, 3, testLevels{1, 1, 2, 0, 0, 3}));
    chain.append(cmmPassFunctor(5, 5));
    cmmSequence copy = chain;
    // Changes the original after the copy was made. A shared stage would give 20 instead of 30 in
    // the first channel.
    static_cast<cmmMatrix&>(chain.stage(1)).at(0, 0) = 0;
    EXPECT_THAT(testEvaluate(copy, {10, 20}), ElementsAre(30, 20, 60, 10, 20));
}

TEST(cmmSequence, SideBySideMayWidenInPlace) {
    cmmSequence pair(cmmSequence::Mode::SideBySide);
    pair.append(cmmPassFunctor(1, 2));
    pair.append(cmmPassFunctor(1, 1));
    testLevels values = {1, 2, 0};
    // The first stage writes two values over an array whose second value the next stage still has
    // to read, so that input must not be lost.
    pair.evaluate(std::span(values).first(2), values);
    EXPECT_THAT(values, ElementsAre(1, 1, 2));
}

TEST(cmmMatrix, InvertsWithOffsets) {
    // Offsets are in units of full scale: 0.2 is 51 levels, so the first result is 2 * 10 + 30 +
    // 51 = 101. The -11 shows that results are not clamped, which the way back depends on.
    cmmMatrix matrix({{{2, 0, 1}, {0, 4, 0}, {1, 0, 1}}}, {0.2, 0, -0.2});
    const testLevels image = testEvaluate(matrix, {10, 20, 30});
    EXPECT_THAT(image, testNear({101, 80, -11}, 1e-4f));
    matrix.invert3();
    EXPECT_THAT(testEvaluate(matrix, image), testNear({10, 20, 30}, 1e-4f));
    EXPECT_EQ(testStatusOf([] {
                  cmmMatrix({{{1, 2, 3}, {2, 4, 6}, {0, 0, 1}}}).invert3();
              }),
              cmmStatus_t::SingularMatrix);
}

TEST(cmmClut, InterpolatesInSimplicesAndClampsItsInput) {
    cmmClut ramp(std::array{3u, 5u, 1u}, 3);
    // A new grid with three outputs holds the identity. An axis with a single node cannot vary, so
    // the third channel is 0 whatever goes in.
    EXPECT_THAT(testEvaluate(ramp, {17, 200, 99}), testNear({17, 200, 0}, 1e-4f));
    EXPECT_THAT(testEvaluate(ramp, {300, NAN, -5}), ElementsAre(255, 0, 0));
    cmmClut corner(std::array{2u, 2u}, 1, {0, 0, 0, 255});
    // Only the far corner is 255. Interpolation in simplices gives the smaller input, 51, where a
    // bilinear one would give 51 * 204 / 255 = 40.8.
    EXPECT_THAT(testEvaluate(corner, {51, 204}), testNear({51}, 1e-4f));
}

TEST(cmmPointMap, AnswersWithTheFirstNearestSample) {
    cmmPointMap map(1, 1, 0);
    map.append(testLevels{10}, testLevels{1});
    map.append(testLevels{30}, testLevels{2});
    // 20 is equally far from 10 and 30, so the sample appended first wins.
    EXPECT_THAT(testEvaluate(map, {20}), ElementsAre(1));
    EXPECT_THAT(testEvaluate(map, {21}), ElementsAre(2));
}

TEST(cmmCurve, SampledAndParametricKinds) {
    // An inverse finds the position of a value in the table: 96 is halfway from entry 1 to entry 2
    // of four, so 1.5 / 3 * 255 = 127.5. On flat ends it returns the inner edge, 85 or 170. Gamma
    // parameters are scaled by 255, so 510 is 2.0.
    const struct {
        Kind kind;
        testLevels rows;
        float input, output;
    } kCases[] = {
        {Kind::Linear, {}, 77, 77},
        {Kind::Linear, {0, 10, 255}, 63.75f, 5},
        {Kind::Linear, {0, 10, 200}, 300, 200},
        {Kind::Linear, {7, 10, 200}, NAN, 7},
        {Kind::InversLinear, {0, 64, 128, 255}, 96, 127.5f},
        {Kind::InversLinear, {255, 128, 0}, 64, 191.25f},
        {Kind::InversLinear, {0, 0, 255, 255}, 0, 85},
        {Kind::InversLinear, {0, 0, 255, 255}, 255, 170},
        {Kind::InversLinear, {9, 9}, 100, 0},
        {Kind::Gamma, {510}, 127.5f, 63.75f},
        {Kind::InversGamma, {510}, 63.75f, 127.5f},
        {Kind::Gamma, {510, 510, -255}, 100, 100},
        {Kind::Gamma, {510, 510, -255}, 191.25f, 63.75f},
        {Kind::InversGamma, {510, 510, -255, 0}, -1, 127.5f},
        {Kind::InversGamma, {0}, 100, 0},
    };
    for (const auto& c : kCases) {
        EXPECT_NEAR(cmmCurve(c.kind, c.rows).value(0, c.input), c.output, 1e-3) << &c - kCases;
    }
}

TEST(cmmCurve, CurvesThroughPointsPassThemAndInvert) {
    const std::vector<std::pair<float, float>> rising = {{0, 0}, {60, 40}, {150, 130}, {255, 255}};
    const std::vector<std::pair<float, float>> falling = {{0, 255}, {60, 200}, {150, 90}, {255, 0}};
    for (const Kind kind : {Kind::Bezier, Kind::CubicSpline}) {
        for (const auto& points : {rising, falling}) {
            cmmCurve curve = curveThrough(kind, points);
            cmmCurve inverse = curve;
            inverse.invert();
            for (const auto& [x, y] : points) {
                EXPECT_NEAR(curve.value(0, x), y, 1e-3);
            }
            // The inverse of a spline is another spline through the same points, so it is only close.
            for (float x = 5; x < 255; x += 10) {
                EXPECT_NEAR(inverse.value(0, curve.value(0, x)), x, kind == Kind::Bezier ? 0.03 : 3);
            }
        }
    }
    // The natural spline through (0, 0), (1, 1), (2, 0) is 1.5x - 0.5x^3 on its first half.
    EXPECT_NEAR(curveThrough(Kind::CubicSpline, {{0, 0}, {100, 100}, {200, 0}}).value(0, 50), 68.75, 1e-3);
}

TEST(cmmCurve, SplineIsATaylorPolynomial) {
    cmmCurve curve(1, 2, Kind::Spline, 3);
    // A row holds the knot, the value there and its derivatives, each divided by its factorial on
    // use: 1 + 8 + 48 = 57.
    std::ranges::copy(testLevels{10, 1, 2, 6}, curve.table()[0].begin());
    EXPECT_FLOAT_EQ(curve.value(0, 14), 1 + 2 * 4 + 6 * 16 / 2);
}

// A mildly curved device whose results stay within 0 to 255. Its Jacobian determinant is 0.0015a +
// 0.054, which is positive over the whole range, so the search meets no singular point.
cmmFunctorPtr skewedDevice() {
    return cmmCallbackFunctorCreate(3, 3, [](const float* in, float* out) {
        const auto [a, b, c] = cmmVector3(in);
        cmmStore({a * a / 400 + 0.3 * b, 0.6 * b + 0.4 * c, 0.5 * c + 0.45 * a}, out);
    });
}

TEST(cmmInverse, FindsThePointOfAColour) {
    for (const bool plain : {true, false}) {
        cmmInverseFunctor inverse(cmmLabDistance(skewedDevice(), {.plainDistance = plain}), 1.0f / 255, 0);
        for (const testLevels& point : {testLevels{50, 100, 150}, {250, 3, 77}, {255, 255, 255}}) {
            const testLevels target = testEvaluate(*skewedDevice(), point);
            // Evaluates a clone, which has to carry the device and the distance settings along
            // with it.
            EXPECT_THAT(testEvaluate(*inverse.clone(), target), testNear(point, 0.1f));
        }
    }
}

TEST(cmmInverse, GridSearchPicksTheNearestNodeAndStaysInRange) {
    cmmGridSearch search(cmmLabDistance(cmmPassFunctor(3, 3), {.plainDistance = true}), 8);
    // Eight steps place nodes every 31.875 levels, so 30 goes to the first node, 400 to the last
    // and 1 to zero.
    EXPECT_THAT(testEvaluate(search, {30, 400, 1}), ElementsAre(31.875f, 255, 0));
    testLevels color(3);
    EXPECT_FALSE(search.forward().accept(testLevels{30, 255.5f, 1}, color));
}

TEST(cmmInverse, AFourthInputIsSetLastToMeetTheLightness) {
    const cmmFunctorPtr device = cmmCallbackFunctorCreate(4, 3, [](const float* in, float* out) {
        cmmStore({255 - 0.2 * in[0] - 0.5 * in[3], in[1], in[2]}, out);
    });
    cmmInverseFunctor inverse(cmmLabDistance(device, {.plainDistance = true}), 1.0f / 255, 4);
    // With the fourth input at 0, the first would have to be 505 to reach 154. It stops at 255,
    // which leaves 204, and the fourth input makes up the missing 50 with 100.
    EXPECT_THAT(testEvaluate(inverse, {154, 70, 90}), testNear({255, 70, 90, 100}, 0.05f));
}

}  // namespace
