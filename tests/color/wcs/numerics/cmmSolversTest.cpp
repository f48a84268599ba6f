/*
 * Checks the linear solvers, the bounded search and the candidate scorer by properties of their
 * answers instead of stored results. The matrix tests multiply back and look at the error, over
 * hand-picked awkward matrices and random ones from fixed seeds, so each run sees the same data.
 * The search tests use functions whose nearest point in the box is known, and the scorer test
 * walks through a table of single decisions.
 */
#include <random>

#include "color/core/spaces/cmmSpace.h"
#include "color/wcs/numerics/cmmBoundedInverse.h"
#include "color/wcs/numerics/cmmCandidateScorer.h"
#include "support/color/testColor.h"

namespace {

using enum cmmStatus_t;
using Matrix = std::vector<std::vector<double>>;

// Of small integers, so that ties, zeros and lost ranks are common.
Matrix randomMatrix(std::mt19937& random, size_t rows, size_t columns, unsigned values) {
    Matrix matrix(rows, std::vector<double>(columns));
    for (auto& row : matrix) {
        // The remainder becomes a double before the subtraction, since an unsigned difference
        // would wrap. An odd count is centred: 19 gives -9..9 and 3 gives -1..1, while 2 gives -1
        // and 0.
        std::ranges::generate(row, [&] { return double(random() % values) - values / 2; });
    }
    return matrix;
}

// Takes the solver by value, fills it and hands it back. The matrix must be complete before
// factor(), which works in place and throws on matrices that it refuses.
template <class Solver>
Solver factored(Solver solver, const Matrix& matrix) {
    for (size_t row = 0; row < matrix.size(); ++row) {
        std::ranges::copy(matrix[row], solver.matrix()[row].begin());
    }
    solver.factor();
    return solver;
}

cmmSvdSolver_t svdOf(const Matrix& matrix) {
    return factored(cmmSvdSolver_t(matrix.size(), unsigned(matrix[0].size())), matrix);
}

testLevels leastSquares(const Matrix& matrix, const testLevels& b) {
    testLevels x(matrix[0].size());
    svdOf(matrix).solve({1, b.size(), b.data()}, {1, x.size(), x.data()});
    return x;
}

TEST(cmmLuSolver, MeetsItsResidual) {
    std::mt19937 random(1);
    // The second matrix can't be solved without swapping rows. In the third, 1e-20 as pivot would
    // drown the 1 below it: 1 - 1e20 rounds to -1e20, and the first unknown comes out as 0 instead
    // of b[1] - b[0].
    std::vector<Matrix> matrices = {{{4}}, {{0, 1}, {1, 0}}, {{1e-20, 1}, {1, 1}}, {{1, 1e20}, {1, 1}}};
    for (size_t order = 2; order <= 17; ++order) {
        matrices.push_back(randomMatrix(random, order, order, 1001));
    }
    for (const Matrix& a : matrices) {
        const cmmLuSolver_t solver = factored(cmmLuSolver_t(unsigned(a.size())), a);
        // Two right sides for one factorisation show that solving leaves the factors intact.
        for (int side = 0; side < 2; ++side) {
            const std::vector<double> b = randomMatrix(random, 1, a.size(), 19)[0];
            std::vector<double> x = b;
            solver.solve(x);
            for (size_t row = 0; row < a.size(); ++row) {
                EXPECT_NEAR(std::inner_product(x.begin(), x.end(), a[row].begin(), 0.0), b[row], 1e-10);
            }
        }
    }
}

TEST(cmmLuSolver, RefusesAZeroRowAndSurvivesAZeroColumn) {
    EXPECT_EQ(testStatusOf([] { factored(cmmLuSolver_t(2), {{1, 2}, {0, 0}}); }), SingularMatrix);
    std::vector<double> x = {3, 6};
    factored(cmmLuSolver_t(2), {{0, 1}, {0, 2}}).solve(x);
    // The first unknown has no influence and is set to 0; the second satisfies both rows, as 3 and
    // 6 agree.
    EXPECT_EQ(x, (std::vector<double>{0, 3}));
}

TEST(cmmSvdSolver, ItsFactorsAreOrthonormalAndGiveTheMatrixBack) {
    std::mt19937 random(2);
    std::vector<Matrix> matrices = {{{0, 1, 0}, {0, 1, 1}, {0, 0, 1}}, {{0, 0}, {0, 0}}, {{-3}}};
    matrices.push_back(randomMatrix(random, 100, 64, 1001));
    for (unsigned i = 0; i < 1000; ++i) {
        // One to six columns, with as many rows or one more, never fewer, because svdOf refuses
        // those. For i = 7 this is 3 by 2 with the values -1 and 0.
        matrices.push_back(randomMatrix(random, 1 + i % 6 + i / 6 % 2, 1 + i % 6, 2 + i / 12 % 2));
    }
    for (const Matrix& a : matrices) {
        cmmSvdSolver_t svd = svdOf(a);
        // After factor() the matrix holds the left vectors, so the product is compared with the
        // untouched input. The columns must be orthonormal even for singular values of 0, as in
        // the zero matrix.
        const auto u = svd.matrix();
        const auto v = svd.rightVectors();
        const auto w = svd.singularValues();
        ASSERT_GE(std::ranges::min(w), 0);
        double worst = 0;
        for (size_t j = 0; j < w.size(); ++j) {
            for (size_t i = 0; i < a.size(); ++i) {
                double product = 0;
                for (size_t k = 0; k < w.size(); ++k) {
                    product += u[i][k] * w[k] * v[j][k];
                }
                worst = std::max(std::abs(product - a[i][j]), worst);
            }
            for (size_t k = 0; k < w.size(); ++k) {
                double left = 0;
                for (size_t i = 0; i < a.size(); ++i) {
                    left += u[i][j] * u[i][k];
                }
                const double right = std::inner_product(v[j].begin(), v[j].end(), v[k].begin(), 0.0);
                worst += std::abs(left - (j == k)) + std::abs(right - (j == k));
            }
        }
        ASSERT_LT(worst, 1e-9) << testing::PrintToString(a);
    }
}

TEST(cmmSvdSolver, GivesTheShortestLeastSquaresSolution) {
    // A line through (0, 6), (1, 0) and (2, 0): the best fit has intercept 5 and slope -3.
    EXPECT_THAT(leastSquares({{1, 0}, {1, 1}, {1, 2}}, {6, 0, 0}), testNear({5, -3}, 1e-5f));
    // Each x + y = 2 solves this, and (1, 1) is the shortest such solution.
    EXPECT_THAT(leastSquares({{1, 1}, {2, 2}}, {2, 4}), testNear({1, 1}, 1e-5f));
    // The singular value 1e-9 still counts, but 1e-11 is treated as zero. Dividing by it would
    // give 1e11 where 0 is expected.
    EXPECT_THAT(leastSquares({{1, 0, 0}, {0, 1e-9, 0}, {0, 0, 1e-11}}, {1, 1e-9f, 1}), testNear({1, 1, 0}, 1e-5f));
    EXPECT_EQ(testStatusOf([] { svdOf({{1, 2}}); }), Underdetermined);
    EXPECT_EQ(testStatusOf([] { svdOf({{1, 2}, {NAN, 1}}); }), NoConvergence);
}

testLevels search(cmmFunctorPtr forward, const testLevels& target, testLevels point) {
    // The point is both the start of the search and its result, and its length sets the size of
    // the box.
    cmmBoundedInverse_t(std::move(forward), testLevels(point.size(), 0), testLevels(point.size(), 255))
        .evaluate(target, point);
    return point;
}

TEST(cmmBoundedInverse, FindsTheNearestPointOfItsBox) {
    EXPECT_THAT(search(cmmPassFunctor(3, 3), {10, 200, 77}, {-50, 900, 3}), testNear({10, 200, 77}, 1e-3f));
    EXPECT_THAT(search(cmmPassFunctor(3, 3), {-40, 300, 77}, {9, 9, 9}), testNear({0, 255, 77}, 0.05f));

    cmmFunctorPtr toLab = cmmKernelStage(cmmWithDefaults<cmmXyzToLab>);
    EXPECT_THAT(search(toLab, testEvaluate(*toLab, {40, 30, 90}), {200, 200, 2}), testNear({40, 30, 90}, 0.01f));
}

// One output for several inputs leaves the normal equations singular but for the damping.
TEST(cmmBoundedInverse, MinimisesACost) {
    const auto bowl = [](const float* in, float* out) {
        *out = 1 + cmmSquaredDistance(testLevels{30, -20, 100}, {in, 3}) / 100;
    };
    // The cost never falls below 1, so the target 0 can't be met and the search has to settle at a
    // minimum. The bowl's centre has -20 in the second input, which the box holds at 0.
    EXPECT_THAT(search(cmmCallbackFunctorCreate(3, 1, bowl), {0}, {200, 200, 200}), testNear({30, 0, 100}, 0.5f));
}

TEST(cmmBoundedInverse, NeverStepsWhereTheCostIsNotFinite) {
    for (const float bad : {NAN, INFINITY}) {
        const auto cliff =
            cmmCallbackFunctorCreate(1, 1, [=](const float* in, float* out) { *out = *in > 100 ? bad : *in; });
        // The target 200 lies beyond the cliff, so the search must creep up to 100 without
        // crossing it. In the next check it starts where the cost is already not finite and must
        // leave the point as it is.
        EXPECT_THAT(search(cliff, {200}, {10}), testNear({99.9f}, 0.1001f));
        EXPECT_EQ(search(cliff, {20}, {150}), testLevels{150});
    }
}

TEST(cmmBoundedInverse, RefusesCrossedBoundsAndWrongCounts) {
    EXPECT_EQ(testStatusOf([] { cmmBoundedInverse_t(cmmPassFunctor(1, 1), testLevels{2}, testLevels{1}); }),
              BadArgument);
    EXPECT_EQ(testStatusOf([] { search(cmmPassFunctor(3, 3), {1, 2}, {0, 0, 0}); }), BadArgument);
}

// The colour is the first of two channels, so the second is pure ink. The search starts at (90, 100), 10 away.
TEST(cmmCandidateScorer, WeighsAccuracyAgainstInk) {
    using enum cmmScorerMode_t;
    // Balanced trades distance for ink: half a level closer pays for 1 more ink but not for 3,
    // while 1.5 closer does. Distance wants a strictly closer colour whatever the ink, yet refuses
    // 255.5, which is out of range. InkSeeking accepts a gain of 2 when ink rises from 100 to 150,
    // but with ink down to 50 it takes a gain of 3.
    const std::tuple<cmmScorerMode_t, testLevels, bool> kCases[] = {
        {Balanced, {90, 99}, true},      {Balanced, {89, 90}, false},      {Balanced, {90.5f, 101}, true},
        {Balanced, {90.5f, 103}, false}, {Balanced, {91.5f, 103}, true},   {Distance, {110, 0}, false},
        {Distance, {91, 255}, true},     {Distance, {100, 255.5f}, false}, {InkSeeking, {92, 50}, false},
        {InkSeeking, {92, 150}, true},   {InkSeeking, {93, 50}, true},     {InkSeeking, {89, 150}, false},
    };
    for (const auto& [mode, candidate, accepted] : kCases) {
        cmmCandidateScorer_t scorer(cmmPassFunctor(2, 1), mode);
        testLevels color(1);
        scorer.start(testLevels{100}, testLevels{90, 100}, color);
        EXPECT_EQ(scorer.accept(candidate, color), accepted) << testing::PrintToString(candidate);
        // An accepted candidate becomes the new best and can't improve on itself; a refused one
        // must leave the state unchanged and be refused again.
        EXPECT_FALSE(scorer.accept(candidate, color));
    }
}

}  // namespace
