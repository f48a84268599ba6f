/*
 * Builds meshes from device-to-colour callbacks and checks that looking up a colour finds the
 * device values that produce it. The callbacks are simple enough to solve by hand, so the usual
 * check is a round trip: look a colour up, send the device values forward again and compare.
 * Colours outside the gamut, on its extremes or not finite get their own cases, as do gamuts that
 * are flat in part or altogether.
 */
#include "color/core/stages/cmmClut.h"
#include "color/wcs/numerics/cmmGamutMesh.h"
#include "support/color/testColor.h"

namespace {

// An RGB cube standing on its black corner, from lightness 20 to 224.
void standingCube(const float* in, float* out) {
    const float r = in[0], g = in[1], b = in[2];
    out[0] = 20 + 0.24f * r + 0.4f * g + 0.16f * b;
    out[1] = 128 + 0.32f * (r - g);
    out[2] = 128 + 0.16f * (r + g) - 0.32f * b;
}

// Six outputs instead of three also give the colour that was reached: device values in 0 to 2,
// then lightness, a and b in 3 to 5.
testLevels lookUp(cmmGamutMesh_t& mesh, const testLevels& color) {
    testLevels found(6);
    mesh.evaluate(color, found);
    return found;
}

TEST(cmmGamutMesh, InvertsColorsInside) {
    cmmCallback cube(3, 3, standingCube);
    for (const unsigned cells : {1u, 2u, 7u}) {
        // A copy outlives the mesh that it shares.
        const auto mesh = cmmGamutMesh_t(cube, cells).clone();
        cmmGridForEach(std::vector{9u, 9u, 9u}, [&](cmmInput_t point) {
            // The ranges 20..224, 25..229 and 30..234 stay clear of the cube's faces, so clipping
            // can't take part.
            const testLevels device = {20 + point[0] * 0.8f, 25 + point[1] * 0.8f, 30 + point[2] * 0.8f};
            ASSERT_THAT(testEvaluate(*mesh, testEvaluate(cube, device)), testNear(device, 0.3f)) << cells;
        });
    }
}

TEST(cmmGamutMesh, ClipsColorsOutsideAtTheirLightnessAndHue) {
    cmmCallback cube(3, 3, standingCube);
    cmmGamutMesh_t mesh(cube, 4);
    for (float lightness = 35; lightness < 220; lightness += 13) {
        for (float hue = 0; hue < 6.3f; hue += 0.1f) {
            // A radius of 125 is outside at every hue, since a and b stray at most 81.6 from 128
            // in this cube.
            const testLevels found = lookUp(mesh, {lightness, 128 + 125 * std::cos(hue), 128 + 125 * std::sin(hue)});
            const testLevels device(found.begin(), found.begin() + 3);
            EXPECT_THAT(testEvaluate(cube, device), testNear({lightness, found[4], found[5]}, 0.15f));
            // The cross product of the found direction and the requested one vanishes when both
            // lie on one line through the neutral axis.
            EXPECT_NEAR((found[4] - 128) * std::sin(hue), (found[5] - 128) * std::cos(hue), 1e-3f);
            // The chroma table is coarse, so the colour may end a little inside.
            EXPECT_LT(std::min(std::ranges::min(device), 255 - std::ranges::max(device)), 8);
        }
    }
}

TEST(cmmGamutMesh, SnapsToTheExtremesAndTakesAnyInput) {
    cmmCallback cube(3, 3, standingCube);
    cmmGamutMesh_t mesh(cube, 4);
    EXPECT_THAT(lookUp(mesh, {255, 128, 128}), testNear({255, 255, 255, 255, 128, 128}, 0.9f));
    // White lies at lightness 224. A colour this close to it must give exactly 255 in each
    // channel, hence EXPECT_EQ without a tolerance.
    EXPECT_EQ(testEvaluate(mesh, {223.95f, 128.2f, 128}), testLevels(3, 255));
    EXPECT_EQ(testEvaluate(mesh, {-30, 128, 128}), testLevels(3, 0));
    const float kOdd[] = {NAN, INFINITY, -1e30f, 0, 127.99999f, 128, 224, 3e38f};
    for (const float lightness : kOdd) {
        for (const float a : kOdd) {
            for (const float b : kOdd) {
                EXPECT_TRUE(cmmAreLevels(testEvaluate(mesh, {lightness, a, b})));
            }
        }
    }
}

TEST(cmmGamutMesh, ReachesAGamutBesideTheNeutralAxis) {
    // A box over lightness 50..152, a 20..71 and b -25.5..25.5.
    cmmCallback box(3, 3, [](const float* in, float* out) {
        std::ranges::copy(std::array{50 + 0.4f * in[0], 148 + 0.2f * in[1], 102.5f + 0.2f * in[2]}, out);
    });
    cmmGamutMesh_t mesh(box, 3);
    for (const float a : {133.0f, 90.0f}) {
        // Both colours end on the face at a = 148, even the one whose hue points away from the
        // box. Lightness 100 needs (100 - 50) / 0.4 = 125, and b needs (128 - 102.5) / 0.2 =
        // 127.5.
        EXPECT_THAT(lookUp(mesh, {100, a, 128}), testNear({125, 0, 127.5f, 100, 148, 128}, 0.1f)) << a;
    }
}

TEST(cmmGamutMesh, IgnoresTetrahedraWithoutVolume) {
    // The lower half of the first channel has no effect, and lightness starts below 0.
    cmmCallback dead(3, 3, [](const float* in, float* out) {
        standingCube(testLevels{std::max(2 * in[0] - 255, 0.0f), in[1], in[2]}.data(), out);
        out[0] -= 60;
    });
    // Six cells put a cell boundary at 127.5, where the first channel starts to act, so each cell
    // is either wholly flat or wholly linear. The devices below use 200 and 140 there, because a
    // colour from the flat half has no single inverse.
    cmmGamutMesh_t mesh(dead, 6);
    for (const testLevels& device : {testLevels{200, 100, 60}, {140, 30, 30}}) {
        EXPECT_THAT(testEvaluate(mesh, testEvaluate(dead, device)), testNear(device, 0.3f));
    }
    const testLevels clipped = lookUp(mesh, {60, 20, 100});
    EXPECT_THAT(testEvaluate(dead, clipped), testNear({60, clipped[4], clipped[5]}, 0.15f));
}

TEST(cmmGamutMesh, RefusesFlatAndUndefinedGamuts) {
    for (const float lightness : {100.0f, NAN}) {
        cmmCallback flat(3, 3, [=](const float* in, float* out) {
            standingCube(in, out);
            out[0] = lightness;
        });
        EXPECT_EQ(testStatusOf([&] { cmmGamutMesh_t(flat, 3); }), cmmStatus_t::UnusableData);
    }
}

}  // namespace
