/*
 * Compares the plane kernels with slow per-pixel references on random input. Most tests draw a
 * Scene, let a kernel write to its plane and then call shows(), which makes the same change in a
 * copy and compares the two buffers byte for byte. Stray writes into row padding or neighbouring
 * pixels therefore fail just as wrong pixels do. The rotation tests use plain planes and work out
 * the expected pixels themselves. The random sequence starts from a fixed seed, so the round
 * number in a failure message leads back to the same input.
 */
#include "kernels/planes/planeOps.h"

#include <algorithm>
#include <functional>

#include "kernels/planes/rotatePlane.h"
#include "testPlane.h"

namespace {

// A random plane, rectangle and coverage.
struct Scene {
    // Initialisers run in the order the fields are declared, and later ones use earlier ones:
    // expected must copy the plane before a kernel touches it, and mask needs point, width and
    // height. About one plane in ten is drawn from widths up to 6000. The mask ends exactly at the
    // last pixel that the rectangle can ask for.
    Scene(testRandom& random, int depth)
        : plane(random, random.between(1, random.between(0, 9) == 0 ? 6000 : 700), random.between(1, 4), depth),
          expected(plane),
          rect(random.rectWithin(plane.width, plane.height)),
          width(rect.right - rect.left),
          height(rect.bottom - rect.top),
          point{random.between(0, 70), random.between(0, 2)},
          mask(testPlane::mask(random, point.x + width, point.y + height)),
          masked(random.between(0, 2) != 0) {}

    // Default coverage stands for no mask, so the whole rectangle is written. Otherwise the result
    // points into mask, and the scene must outlive it.
    pixCoverage_t coverage() { return masked ? pixCoverage_t{mask.rows(), point} : pixCoverage_t{}; }

    // `pixel` is asked in the rectangle's own coordinates.
    bool shows(const std::function<uint64_t(int, int)>& pixel) {
        // Call this once, after the kernel has run. Pixels with a clear mask bit keep their old
        // noise in expected, which is how a write through the mask is noticed.
        forEachPixel({0, 0, width, height}, [&](int x, int y) {
            if (!masked || mask.get(point.x + x, point.y + y)) {
                expected.set(rect.left + x, rect.top + y, pixel(x, y));
            }
        });
        return plane.bytes == expected.bytes;
    }

    testPlane plane;
    testPlane expected;
    cmnRect_t rect;
    int width;
    int height;
    pixPoint_t point;
    testPlane mask;
    bool masked;
};

TEST(PlaneOps, FillWritesExactlyTheCoveredPixels) {
    testRandom random;
    for (int round = 0; round < 2000; ++round) {
        Scene scene(random, random.pick({1, 2, 3, 4, 8, 16, 24, 32, 40, 48}));
        const bool packed = scene.plane.depth < 8;
        // planeFillBits can only write all zeros or all ones, so packed depths get no mixed value.
        // The six different bytes of the last value show a wrong byte order or a wrong pixel
        // phase: at depth 24 a pixel is 11 22 33 in memory.
        const uint64_t value = random.pick<uint64_t>({0, ~uint64_t{0}, packed ? 0 : 0x665544332211u});
        if (packed) {
            planeFillBits(scene.plane.surface(), scene.rect, value != 0, scene.coverage());
        } else {
            planeFill(scene.plane.surface(), scene.rect, &value, scene.coverage());
        }
        ASSERT_TRUE(scene.shows([=](int, int) { return value; })) << "round " << round;
    }
}

TEST(PlaneOps, CopyPlacesTheSourceIndependentlyOfTheMask) {
    testRandom random;
    for (int round = 0; round < 2000; ++round) {
        Scene scene(random, random.pick({1, 2, 3, 4, 8, 16, 24, 32, 48}));
        // The source offset is drawn apart from the mask's point, so a kernel that applies one of
        // them to the other is caught.
        const pixPoint_t at = random.coin() ? pixPoint_t{} : pixPoint_t{random.between(0, 20), 1};
        testPlane source(random, at.x + scene.width, at.y + scene.height, scene.plane.depth);
        planeCopy(scene.plane.surface(), scene.rect, source.rows(), scene.coverage(), at);
        ASSERT_TRUE(scene.shows([&](int x, int y) { return source.get(at.x + x, at.y + y); })) << "round " << round;
    }
}

TEST(PlaneOps, TileRepeatsFromItsPhase) {
    testRandom random;
    for (int round = 0; round < 2000; ++round) {
        Scene scene(random, random.between(1, 4));
        const int depth = scene.plane.depth;
        const pixSize_t size{random.between(1, 70), random.between(1, 3)};
        testPlane tile(random, size.width, size.height, depth);
        // Rows are rounded up to whole 32-bit words: 11 pixels of depth 3 are 33 bits, which gives
        // 8 bytes.
        const int stride = (size.width * depth + 31) / 32 * 4;
        // The filler stays in the padding after the copy, so a tile fill that reads past the
        // tile's width shows wrong pixels.
        std::vector<uint8_t> words(static_cast<size_t>(stride * size.height), 0xA5);
        const pixSurface_t wordOrder{words.data(), stride, 0, 0, size.width, size.height, depth};
        planeCopy(wordOrder, {0, 0, size.width, size.height}, tile.rows());
        // planeTileFill takes tiles with the bytes of each 32-bit word reversed, while planeCopy
        // has written them in plain byte order.
        planeSwapBytes32(wordOrder);

        const pixPoint_t phase{random.between(-100, 100), random.between(-5, 5)};
        planeTileFill(scene.plane.surface(), scene.rect, {wordOrder.rows(), size}, phase, scene.coverage());
        ASSERT_TRUE(scene.shows([&](int x, int y) {
            // The added terms keep the dividends from being negative without changing the
            // remainder. A phase of -100 is covered even at width 1, and 6 is a multiple of the
            // heights 1, 2 and 3: phase -5 at height 3 gives row 1 for y = 0.
            return tile.get((x + phase.x + 100 * size.width) % size.width, (y + phase.y + 6) % size.height);
        })) << "round "
            << round;
    }
}

TEST(PlaneOps, RunsOverwriteTheirWindow) {
    testRandom random;
    for (int round = 0; round < 500; ++round) {
        Scene scene(random, 1);
        // Here the mask is the source of the runs and not coverage, so the clear pixels of the
        // window have to be written too.
        scene.masked = false;
        std::vector<uint16_t> transitions;
        std::vector<uint32_t> rowEnds;
        for (int y = 0; y < scene.mask.height; ++y) {
            for (int x = 0; x < scene.mask.width; ++x) {
                // A transition is a column whose pixel differs from its left neighbour, with a
                // clear pixel assumed before column 0. The row 0110 gives 1 and 3, and a row that
                // starts set gives 0 first.
                if (scene.mask.get(x, y) != (x == 0 ? 0 : scene.mask.get(x - 1, y))) {
                    transitions.push_back(static_cast<uint16_t>(x));
                }
            }
            // The width closes a run that reaches the row's end, and is the only entry of a blank
            // row. rowEnds holds running totals, so a row's entries start where those of the
            // previous row end.
            transitions.push_back(static_cast<uint16_t>(scene.mask.width));
            rowEnds.push_back(static_cast<uint32_t>(transitions.size()));
        }
        // The mask is point.x + width wide, so a window starting at or before point.x stays inside
        // it.
        const pixPoint_t at{random.between(0, scene.point.x), scene.point.y};
        planeFillRuns1(scene.plane.surface(),
                       {transitions.data(), rowEnds.data(), at.x, at.y, scene.width, scene.height}, scene.rect);
        ASSERT_TRUE(scene.shows([&](int x, int y) { return scene.mask.get(at.x + x, at.y + y); })) << "round " << round;
    }
}

TEST(PlaneOps, EmptyRectanglesTouchNothing) {
    const uint32_t value = 0;
    // The second rectangle is inverted, and its width does not fit in an int. Kernels have to
    // compare the edges before they subtract them.
    for (const cmnRect_t& rect : {cmnRect_t{32, 0, 32, 1}, cmnRect_t{INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN}}) {
        std::vector<uint8_t> bytes(128, 0x5A);
        const pixSurface_t packed{bytes.data(), 128, 0, 0, 1024, 1, 1};
        planeFillBits(packed, rect, true);
        planeCopy(packed, rect, {});
        planeFill({bytes.data(), 128, 0, 0, 40, 1, 24}, rect, &value);
        EXPECT_EQ(std::count(bytes.begin(), bytes.end(), 0x5A), 128);
    }
}

// Wide enough for whole 32-bit words.
testPlane paddedPlane(testRandom& random, int width, int height, int depth) {
    return {random, depth < 8 ? (width + 31) / 32 * 32 : width, height, depth};
}

TEST(RotatePlane, MovesEveryPixelAndZeroesTheRestOfItsUnit) {
    testRandom random;
    for (int round = 0; round < 400; ++round) {
        const int depth = random.pick({1, 2, 4, 8, 16, 24, 32, 48});
        const int w = random.between(1, 80);
        const int h = random.between(1, 80);
        const int angle = random.between(0, 3) * 90;
        const bool mirror = random.coin();
        const bool flip = random.coin();
        const int outW = angle % 180 ? h : w;
        const int outH = angle % 180 ? w : h;
        testPlane source(random, w, h, depth);
        testPlane turned = paddedPlane(random, outW, outH, depth);
        // Copied before the rotation, so that pixels beyond the rotated image are expected to keep
        // their noise.
        testPlane expected = turned;
        rotatePlane(turned.surface(), source.surface(), angle + random.pick({0, 360}), mirror, flip);

        forEachPixel({0, 0, w, h}, [&](int x, int y) {
            // Targets of (x, y) for 0, 90, 180 and 270 degrees clockwise, before mirror and flip.
            // With h = 3, a quarter turn takes (0, 0) to (2, 0).
            const pixPoint_t to[] = {{x, y}, {h - 1 - y, x}, {w - 1 - x, h - 1 - y}, {y, w - 1 - x}};
            const auto [dx, dy] = to[angle / 90];
            expected.set(mirror ? outW - 1 - dx : dx, flip ? outH - 1 - dy : dy, source.get(x, y));
        });
        // Mirroring reverses the output columns just as a half turn does, so it counts as 180
        // degrees when the unit is chosen. Flip only changes the order of rows.
        const int effective = (angle + (mirror ? 180 : 0)) % 360;
        // The unit is the number of pixels that are written together at the end of a row. At depth
        // 2 and effective 180 it is 16, so an output 13 wide has columns 13 to 15 cleared.
        const int unit = depth >= 8 ? 1 : effective == 0 ? 8 / depth : effective == 180 && depth > 1 ? 32 / depth : 8;
        // With effective 0 the result's own pixels are taken over, so any value passes in the rest
        // of the last byte.
        forEachPixel({outW, 0, (outW + unit - 1) / unit * unit, outH},
                     [&](int x, int y) { expected.set(x, y, effective == 0 ? turned.get(x, y) : 0); });
        ASSERT_EQ(turned.bytes, expected.bytes) << "round " << round;
    }
}

TEST(RotatePlane, FourQuarterTurnsAreTheIdentityAndOddAnglesDoNothing) {
    testRandom random;
    for (const int depth : {1, 4, 24}) {
        testPlane original(random, 67, 13, depth);
        testPlane planes[] = {paddedPlane(random, 13, 67, depth), paddedPlane(random, 67, 13, depth)};
        pixSurface_t current = original.surface();
        for (int turn = 0; turn < 4; ++turn) {
            pixSurface_t next = planes[turn % 2].surface();
            // The padded width would turn padding into image on the next turn, where this surface
            // is the source.
            next.width = current.height;
            rotatePlane(next, current, 90);
            current = next;
        }
        // The turns alternate between the two planes, so the fourth ends in planes[1]. An odd
        // angle that wrote anything would spoil it before the comparison.
        rotatePlane(current, planes[0].surface(), 45);
        forEachPixel({0, 0, 67, 13}, [&](int x, int y) { ASSERT_EQ(planes[1].get(x, y), original.get(x, y)); });
    }
}

}  // namespace
