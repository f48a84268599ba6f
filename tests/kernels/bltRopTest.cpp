/*
 * Checks bltRop against a slow model that computes one destination pixel at a time. Each round
 * draws random depths, geometry, clips and an operation, lets the model work on a copy of the
 * destination, then compares the whole buffers, so a write outside the clip shows up too. Smaller
 * cases pin reversed clips, refused inputs and rectangles far larger than the surface.
 */
#include "kernels/blit/bltRop.h"

#include <algorithm>
#include <cstring>

#include "testPlane.h"

namespace {

struct Pair {
    int source;
    int destination;
    bool indexed = false;
};

// Codes without a case, such as 0x00 and 0x1EE, act as a plain copy; the code is not cut down to
// its low byte. ~s also sets bits above the pixel's depth.
uint64_t applyRop(uint32_t code, uint64_t d, uint64_t s) {
    switch (code) {
        case 0x33: return ~s;
        case 0x22: return d & ~s;
        case 0xEE: return d | s;
        case 0x66: return d ^ s;
        case 0x88: return d & s;
        default: return s;
    }
}

uint64_t converted(uint64_t pixel, Pair pair, const pixPalette_t& palette) {
    uint64_t result = 0;
    if (pair.indexed) {
        std::memcpy(&result, palette.entry(pixel), palette.pixelBytes());
    } else if (pair.source == 16 && pair.destination == 24) {
        // Each 5-bit channel is stretched to 8 bits and truncated, so 16 becomes 131 and 31
        // becomes 255. The top bit of the pixel is ignored.
        for (int i = 0; i < 3; ++i) {
            result |= (pixel >> 5 * i & 31) * 255 / 31 << 8 * i;
        }
    } else {
        result = pixel;
    }
    return result;
}

Pair randomPair(testRandom& random) {
    const int depth = random.pick({1, 1, 1, 2, 4, 8, 16, 24, 32, 48});
    // Equal depths take three of five picks. An indexed pair needs a destination of at least 8
    // bits, since a palette entry is made of whole bytes.
    return random.pick<Pair>({{depth, depth},
                              {depth, depth},
                              {depth, depth},
                              {random.pick({16, 32}), 24},
                              {random.pick({1, 2, 4, 8}), std::max(depth, 8), true}});
}

TEST(BltRop, AgreesWithThePerPixelMapping) {
    testRandom random;
    for (int round = 0; round < 4000; ++round) {
        const Pair pair = randomPair(random);
        pixPalette_t palette(static_cast<size_t>(pair.destination / 8));
        for (size_t i = 0; i < 200; ++i) {
            const uint64_t entry = (i + 1) * 0x9E3779B97F4A7C15;
            palette.set(i, &entry);
        }
        testPlane plane(random, random.between(1, 400), random.between(1, 6), pair.destination);
        testPlane expected = plane;
        pixSurface_t destination = plane.surface();
        const int ox = destination.originX = random.between(-50, 50);
        const int oy = destination.originY = random.between(-5, 5);

        // Left is at most 20 and right at least 21 from the origin, and top and bottom never meet
        // either, so spanX and spanY are at least 1 and can be divided by.
        const cmnRect_t r{ox + random.between(-20, 20), oy + random.between(-2, 1), ox + random.between(21, 420),
                          oy + random.between(2, 8)};
        const int spanX = r.right - r.left;
        const int spanY = r.bottom - r.top;
        const int w = random.pick({spanX, spanX, random.between(0, 600)});
        const int h = random.pick({spanY, random.between(0, 12)});
        const pixPoint_t at{random.between(0, 19), random.between(0, 2)};
        // A source extent of 0 maps to the first column or row in the model, so at least one must
        // exist.
        testPlane image(random, at.x + std::max(w, 1), at.y + std::max(h, 1), pair.source);
        const pixSurface_t source{image.rows().bits,
                                  image.rows().stride,
                                  at.x,
                                  at.y,
                                  w,
                                  random.pick({h, -h}),
                                  pair.source,
                                  pair.indexed ? &palette : nullptr};

        const bool mirror = random.between(0, 3) == 0;
        const bool flip = random.between(0, 3) == 0;
        const uint32_t code = random.pick({0xCC, 0x33, 0x22, 0xEE, 0x66, 0x88, 0x00, 0x1EE});
        std::vector<cmnRect_t> clips;
        for (int i = random.between(1, 2); i > 0; --i) {
            const cmnRect_t c = random.rectWithin(plane.width, plane.height);
            clips.push_back({c.left + ox, c.top + oy, c.right + ox, c.bottom + oy});
        }
        const cmnRect_t given{mirror ? r.right : r.left, flip ? r.bottom : r.top, mirror ? r.left : r.right,
                              flip ? r.top : r.bottom};
        bltRop(destination, source, given, clips.data(), static_cast<int32_t>(clips.size()), code);

        // Clips may overlap and are applied in turn, so a pixel under both gets the operation
        // twice, the second time on the first result.
        for (const cmnRect_t& clip : clips) {
            const cmnRect_t c{std::max(clip.left, r.left), std::max(clip.top, r.top), std::min(clip.right, r.right),
                              std::min(clip.bottom, r.bottom)};
            forEachPixel(c, [&](int x, int y) {
                // Mirroring reflects x inside the clipped part, but flipping reflects y inside the
                // whole rectangle. With r from 0 to 10, unscaled, and a clip from 0 to 4, mirrored
                // x 0 reads column 3, while flipped y 0 reads row 9.
                const int u = ((mirror ? c.left + c.right - 1 - x : x) - r.left) * w / spanX;
                const int v = (flip ? r.bottom - 1 - y : y - r.top) * h / spanY;
                const uint64_t s = converted(image.get(at.x + u, at.y + v), pair, palette);
                expected.set(x - ox, y - oy, applyRop(code, expected.get(x - ox, y - oy), s));
            });
        }
        ASSERT_EQ(plane.bytes, expected.bytes) << "round " << round;
    }
}

TEST(BltRop, OnlyTheRectangleItselfServesAsAReversedClip) {
    uint8_t from[] = {1, 2, 3};
    std::vector<uint8_t> to(3);
    const pixSurface_t source{from, 3, 0, 0, 3, 1, 8};
    const pixSurface_t destination{to.data(), 3, 0, 0, 3, 1, 8};
    // The left edge is greater than the right, so this is a mirrored target but an empty clip. An
    // equal copy draws nothing; the exception holds for the very same object.
    const cmnRect_t rect{3, 0, 0, 1};
    const cmnRect_t copy = rect;
    bltRop(destination, source, rect, &copy, 1, BLT_ROP_COPY);
    EXPECT_EQ(to, (std::vector<uint8_t>{0, 0, 0}));
    bltRop(destination, source, rect, &rect, 1, BLT_ROP_COPY);
    EXPECT_EQ(to, (std::vector<uint8_t>{3, 2, 1}));
}

TEST(BltRop, UnsupportedPairsAndNegativeWidthsDrawNothing) {
    testRandom random;
    const cmnRect_t rect{0, 0, 8, 2};
    for (const Pair pair : {Pair{8, 24}, {16, 8}, {32, 16}, {12, 48}, {3, 3}, {8, 1, true}, {3, 8, true}, {8, 8}}) {
        testPlane plane(random, 8, 2, pair.destination);
        testPlane image(random, 8, 2, pair.source);
        const testPlane before = plane;
        const pixPalette_t palette(1);
        pixSurface_t source = image.surface();
        source.palette = pair.indexed ? &palette : nullptr;
        // The last pair is a supported one and must be refused for its negative width alone.
        source.width = pair.source == 8 && pair.destination == 8 ? -8 : 8;
        bltRop(plane.surface(), source, rect, &rect, 1, BLT_ROP_COPY);
        EXPECT_EQ(plane.bytes, before.bytes) << pair.source << " into " << pair.destination;
    }
}

// The source holds only the two pixels that the clip selects, so its origin is far to the left of its memory.
TEST(BltRop, HugeRectangleCostsOnlyItsClip) {
    std::vector<uint8_t> from{7, 9};
    std::vector<uint8_t> to(4, 0x10);
    const pixSurface_t source{from.data(), 2, -9999, -10000, 20000, 20000, 8};
    const pixSurface_t destination{to.data(), 4, -2, 0, 4, 1, 8};
    const cmnRect_t clip{-2, 0, 2, 1};
    // The width of 4,000,000,000 and the scaled offsets do not fit in 32 bits. x = -2 and -1 scale
    // to column 9999, which the source origin turns into byte 0, and x = 0 and 1 to column 10000,
    // byte 1. OR with 0x10 then gives 0x17 and 0x19.
    bltRop(destination, source, {-2000000000, -500000000, 2000000000, 500000000}, &clip, 1, BLT_ROP_OR);
    EXPECT_EQ(to, (std::vector<uint8_t>{0x17, 0x17, 0x19, 0x19}));
}

}  // namespace
