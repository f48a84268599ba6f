/*
 * Tests drawing into bitmaps in two ways. Random blits, stencils, clears and composites are
 * compared with slow arithmetic done pixel by pixel, where Model keeps the expected values and
 * applies the clipping. Fixed cases then pin down what random ones would hardly show: stretching,
 * tiles, mixed sampling, tags, ink bounds, resizing and sizes that overflow. Each random helper
 * draws into the target first and then makes the same change in the model, so the two have to stay
 * in step.
 */
#include <gmock/gmock.h>
#include <xpsfilter/vnoConstants.h>

#include "render/gphTexture.h"
#include "support/basic/testErrorLog.h"
#include "testPixels.h"

using enum gphPlaneFormatFlag;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

const gphFormat_t kMask = gphFormat_t::init(kGphFormatMask);

// What the pixels of plane 0 should be, kept beside a bitmap that is drawn into.
struct Model {
    explicit Model(const gphBitmap& bitmap) : bounds(bitmap.bounds()), pixels(testPixels(bitmap)) {}

    // Visits just the pixels inside both rect and the bitmap, which is the clipping expected of
    // the drawing code. The callback gets a reference to the old value and may leave it alone.
    // Pixels lie row by row, so with a left edge of 5 in the first row, x = 7 is entry 2.
    template <class Change>
    void change(const cmnRect_t& rect, Change change) {
        const cmnRect_t area = rect.intersected(bounds);
        for (int32_t y = area.top; y < area.bottom; ++y) {
            for (int32_t x = area.left; x < area.right; ++x) {
                change(x, y, pixels[size_t((y - bounds.top) * bounds.width() + x - bounds.left)]);
            }
        }
    }

    cmnRect_t bounds;
    std::vector<uint64_t> pixels;
};

// A uniform plane is the same everywhere; any other ends at its bounds.
bool holds(const gphBitmap& bitmap, int32_t x, int32_t y) {
    return bitmap.plane(0).isErased() || bitmap.plane(0).isInked() || testInside(bitmap.bounds(), x, y);
}

bool covers(const gphBitmap& mask, int32_t x, int32_t y) { return holds(mask, x, y) && testPixel(mask, 0, x, y); }

// NotCopy also sets the bits above the pixel's width, so the caller has to cut the result: for 4
// bits, ~3 becomes 0xC only after masking.
uint64_t combine(gphRop rop, uint64_t target, uint64_t source) {
    switch (rop) {
        case gphRop::NotCopy: return ~source;
        case gphRop::And: return target & source;
        case gphRop::AndNot: return target & ~source;
        case gphRop::Or: return target | source;
        default: return source;
    }
}

void randomBlit(testRandom& random, gphBitmap& target, Model& model) {
    constexpr gphRop kRops[] = {gphRop::Copy, gphRop::NotCopy, gphRop::And, gphRop::AndNot, gphRop::Or};
    const gphPlaneFormat_t& format = target.format().planes[0];
    const gphRop rop = format.has(ScRgb) ? gphRop::Copy : kRops[random.between(0, 4)];
    // One time in three the rectangle is the target's own, so that whole-bitmap blits come up as
    // well as clipped ones.
    const cmnRect_t bounds = random.between(0, 2) ? random.rect() : target.bounds();
    const auto source = target.format() == kMask ? random.mask(bounds) : random.bitmap(target.format(), bounds);
    const cmnRect_t to = random.between(0, 2) ? random.rect() : target.bounds();
    const int32_t dx = random.between(0, 1) * random.between(-9, 9), dy = random.between(0, 1);
    target.ropBlit(*source, to.translated(dx, dy), to, rop);
    model.change(to, [&](int32_t x, int32_t y, uint64_t& pixel) {
        // A constant source reaches beyond its bounds whatever its value, not only when it is
        // blank or ink. Where the source has no pixel, the target keeps its own.
        if (source->plane(0).isConstant() || holds(*source, x + dx, y + dy)) {
            pixel = combine(rop, pixel, testPixel(*source, 0, x + dx, y + dy)) & testAllOnes(format.bits());
        }
    });
}

void randomStencil(testRandom& random, gphBitmap& target, Model& model) {
    const cmnRect_t rect = random.rect();
    const auto mask = random.mask(random.between(0, 1) ? target.alignedMaskRect(rect) : random.rect());
    const auto source = random.bitmap(target.format(), random.rect());
    target.stencil(*mask, *source, rect);
    // The model reads the source with its top left corner at that of rect, so the origin is moved
    // there to let both use the same coordinates.
    source->setOrigin({rect.left, rect.top});
    model.change(rect, [&](int32_t x, int32_t y, uint64_t& pixel) {
        if (covers(*mask, x, y) && (source->plane(0).isUniform() || testInside(source->bounds(), x, y))) {
            pixel = testPixel(*source, 0, x, y);
        }
    });
}

void randomClear(testRandom& random, gphBitmap& target, Model& model) {
    // The value of blank paper depends on the format, so it is read from an erased plane instead
    // of being written down here.
    gphPlane_t erased;
    erased.setErased();
    const uint64_t paper = testPixel(erased, target.format().planes[0], 0, 0);
    const cmnRect_t kept = random.between(0, 1) ? random.rect() : cmnRect_t{};
    kept.isEmpty() ? target.clear(false) : target.clearOutside(kept, false);
    model.change(model.bounds,
                 [&](int32_t x, int32_t y, uint64_t& pixel) { pixel = testInside(kept, x, y) ? pixel : paper; });

    // The promise that lets clearing be skipped, and that output modules are given.
    const gphPlane_t& plane = target.plane(0);
    // Memory with nothing drawn must already hold paper. The last pixel of the first row is taken
    // as the sample; a plane without memory has nothing to check.
    if (plane.data && plane.drawn == 0) {
        EXPECT_EQ(testLoad(plane.data, target.format().planes[0].bits(), plane.width - 1), paper);
    }
}

}  // namespace

TEST(gphDraw, RandomBlitsStencilsAndClearsAgreeWithAModel) {
    std::vector<gphFormat_t> formats{kMask, gphFormat_t::init(kGphFormatScRgb)};
    for (const uint32_t bits : {1, 2, 3, 4, 8, 16, 24, 32, 48}) {
        formats.push_back(testFormat(EraseOnes, bits));
        formats.push_back(testFormat(InkOnes, bits));
    }
    testRandom random;
    for (const gphFormat_t& format : formats) {
        for (int round = 0; round < (format == kMask ? 300 : 40); ++round) {
            const auto target = random.bitmap(format, random.rect());
            Model model(*target);
            // The steps share one target, so the state left by one operation, such as a plane that
            // has become uniform, is what the next one starts from. Comparing after every step
            // names the first that went wrong.
            for (int step = 0; step < 8; ++step) {
                const int32_t kind = random.between(0, 6);
                (kind < 3 ? randomBlit : kind < 6 ? randomStencil : randomClear)(random, *target, model);
                ASSERT_EQ(testPixels(*target), model.pixels)
                    << format.planes[0].bits() << " bits, round " << round << ", step " << step << ", kind " << kind;
            }
        }
    }
}

TEST(gphDraw, RandomCompositesAgreeWithSourceOver) {
    testRandom random;
    for (const gphFormatId id : {kGphFormatBgrAlpha, kGphFormatScRgbAlpha, kGphFormatAlpha8, kGphFormatAlpha16}) {
        const gphFormat_t format = gphFormat_t::init(id);
        const uint32_t alphaPlane = format.alphaPlane(), bits = format.planes[alphaPlane].bits();
        const auto top = double(testAllOnes(bits));
        const double black = format.planes[0].has(ScRgb) ? 4096 : 0;
        // One channel of colour is followed, in a range where nothing wraps.
        const auto tame = [&](gphBitmap& bitmap) {
            // Brings 16-bit colour into 4096 to 12288, the scRGB values 0 to 1, since s % 8193 is
            // at most 8192. Formats that hold only alpha have it in plane 0 and are left as they
            // are.
            if (alphaPlane != 0 && bits == 16) {
                bitmap.beginDrawing(0);
                auto* samples = reinterpret_cast<uint16_t*>(bitmap.plane(0).data);
                std::for_each_n(samples, bitmap.plane(0).stride * bitmap.height() / 2,
                                [](uint16_t& s) { s = 4096 + s % 8193; });
            }
        };
        for (int round = 0; round < 400; ++round) {
            const cmnRect_t rect = random.rect();
            const auto target = random.bitmap(format, random.rect());
            const auto source = random.bitmap(format, rect);
            tame(*target);
            tame(*source);
            if (alphaPlane != 0 && (random.between(0, 1) || source->plane(0).isUniform())) {
                // A solid colour is premultiplied when its alpha is constant, and only then.
                if (!source->plane(0).isUniform() || source->plane(1).isUniform()) {
                    // Ink is black, and black times any alpha is still black, so the flag is true
                    // without touching a sample and the expected colour needs no separate formula.
                    source->plane(0).setInked();
                    source->plane(0).flags.set(gphPlaneFlag::Premultiplied);
                }
            }
            const auto mask = random.mask(random.between(0, 1) ? target->alignedMaskRect(rect) : random.rect());
            // Larger than the rectangle, and off its grid.
            const cmnRect_t around{rect.left - random.between(0, 37), rect.top - random.between(0, 2), rect.right + 1,
                                   rect.bottom};
            const auto opacities =
                random.between(0, 1) ? random.bitmap(gphFormat_t::init(bits == 8 ? 14 : 15), around) : nullptr;
            const float opacity = float(random.between(0, 4)) / 4;

            Model colors(*target), alphas(*target);
            alphas.pixels = testPixels(*target, alphaPlane);
            // The share of the source in the result, from 0 to 1: coverage, source alpha, overall
            // opacity and local opacity multiplied together.
            const auto weight = [&](int32_t x, int32_t y) {
                return covers(*mask, x, y) * double(testPixel(*source, alphaPlane, x, y)) / top * opacity *
                       (opacities ? double(testPixel(*opacities, 0, x, y)) / top : 1);
            };
            target->composite(*mask, *source, rect, opacity, opacities.get());

            // Used only to walk the pixels; nothing is written to old. Its offset in alphas finds
            // the old colour in colors, which works because both models have the same bounds. A
            // weight of 0 allows no deviation at all, so pixels that are not painted must stay
            // exactly as they were.
            alphas.change(alphas.bounds, [&](int32_t x, int32_t y, uint64_t& old) {
                const double a = testInside(rect, x, y) ? weight(x, y) : 0;
                const uint64_t oldColor = colors.pixels[size_t(&old - alphas.pixels.data())] & testAllOnes(bits);
                ASSERT_NEAR(double(testPixel(*target, alphaPlane, x, y)), a * top + (1 - a) * double(old), a ? 3 : 0)
                    << "format " << id << ", round " << round;
                // Over a target without alpha there is no colour to mix with and the source's is
                // taken whole, as 9 stays 9 in the tag test below. The mix is therefore compared
                // only where the old alpha was not 0.
                if (alphaPlane != 0 && old != 0) {
                    const double paint = a ? double(testPixel(*source, 0, x, y) & testAllOnes(bits)) - black : 0;
                    ASSERT_NEAR(double(testPixel(*target, 0, x, y) & testAllOnes(bits)) - black,
                                a * paint + (1 - a) * (double(oldColor) - black), a ? 3 : 0)
                        << "format " << id << ", round " << round;
                }
            });
            // An ASSERT inside a lambda leaves only the lambda, so the test itself has to be
            // stopped here.
            ASSERT_FALSE(HasFailure());
        }
    }
}

TEST(gphDraw, AStretchedBlitScalesAndAReversedOneMirrors) {
    gphBitmapFeral source(gphFormat_t::init(kGphFormatGray), 2, 1), target(source.format(), 4, 1);
    source.plane(0).data[0] = 10;
    source.plane(0).data[1] = 20;
    target.ropBlit(source, source.bounds(), target.bounds(), gphRop::Copy);
    EXPECT_THAT(testPixels(target), ElementsAre(10, 10, 20, 20));
    // A rectangle whose left edge is greater than its right one asks for mirroring.
    target.ropBlit(source, source.bounds(), {4, 0, 0, 1}, gphRop::Copy);
    EXPECT_THAT(testPixels(target), ElementsAre(20, 20, 10, 10));
}

TEST(gphDraw, UniformMasksCombineWithoutMemory) {
    gphBitmapFeral full(kMask, 64, 4, false), target(kMask, 64, 4, false);
    full.setFull();
    target.ropBlit(full, target.bounds(), gphRop::Or);
    EXPECT_TRUE(target.isFull());
    target.ropBlit(full, target.bounds(), gphRop::AndNot);
    EXPECT_TRUE(target.isErased());
    // Both results can be told by flags alone, so no pixel memory may have been allocated on the
    // way.
    EXPECT_EQ(target.plane(0).data, nullptr);
}

TEST(gphDraw, OnlyInkMarksABand) {
    gphBitmapFeral band(testFormat(EraseOnes, 1), 40, 2), paper(band.format(), 1, 1, false), mask(kMask, 40, 2, false);
    paper.plane(0).setErased();
    mask.setFull();
    band.clear(false);
    // Drawing paper changes no mark even though the mask covers the rectangle; the later
    // fillRect() draws ink and does.
    band.stencil(mask, paper, {3, 0, 9, 1});
    EXPECT_FALSE(band.isMarked());
    band.fillRect({3, 0, 9, 1});
    EXPECT_TRUE(band.isMarked());
}

TEST(gphDraw, ATileKeepsItsPhaseWhereverTheRectangleIsCut) {
    // Three pixels, 1 0 0, in word order.
    uint32_t word = 0x8000'0000;
    // The plane points at the local word, which therefore has to outlive the texture.
    const gphPlane_t tile{gphPlaneFlag::Uniform, 1, reinterpret_cast<uint8_t*>(&word), 4, 3, 1};
    gphBitmapStatic texture(kMask, 3, 1, {&tile, 1});
    gphBitmapFeral band(kMask, {5, 0, 12, 1}), mask(kMask, 1, 1, false);
    mask.setFull();
    band.clear(false);
    const cmnRect_t rect{-2, 0, 11, 1};
    texture.setOrigin({rect.left, rect.top});
    band.stencil(mask, texture, rect);
    EXPECT_THAT(testPixels(band), ElementsAre(0, 1, 0, 0, 1, 0, 0));
}

TEST(gphDraw, PlanesOfAnotherSamplingGetAScaledMask) {
    gphFormat_t format = gphFormat_t::init(kGphFormatPlanes1, {300, 300});
    format.addPlane(InkOnes, 1);
    format.addPlane(InkOnes, 1).sampling = {600, 300};
    format.flags.set(gphFormatFlag::MixedSampling);
    gphBitmapFeral band(format, {1, 7, 5, 8}), ink(format, 1, 1, false), mask(kMask, {2, 7, 5, 8});
    band.clear(false);
    ink.setFull();
    // Sets x = 2 and x = 4, as the mask starts at 2. The band starts at 1, so plane 0 reads 0 1 0
    // 1. Plane 1 has twice the horizontal resolution and needs each mask pixel doubled.
    mask.plane(0).data[0] = 0b1010'0000;
    band.stencil(mask, ink, band.bounds());
    EXPECT_THAT(testPixels(band, 0), ElementsAre(0, 1, 0, 1));
    EXPECT_THAT(testPixels(band, 1), ElementsAre(0, 0, 1, 1, 0, 0, 1, 1));
}

TEST(gphDraw, TagsAreStencilledOrBlendedBesideTheColour) {
    for (const uint32_t bits : {2, 4, 24}) {
        gphFormat_t format = gphFormat_t::init(kGphFormatBgrAlpha);
        format.addPlane(Tag | InkOnes, bits);
        gphBitmapFeral group(format, 2, 1), mask(kMask, 2, 1, false);
        group.clear(false);
        mask.setFull();
        const gphTextureStaticSolid text(format, cmnColor_t::rgb8(9, 9, 9, 0.5f), VNO_HINT_TYPE_TEXT);
        group.composite(mask, text, {1, 0, 2, 1}, 1);
        EXPECT_THAT(testPixels(group, 0), ElementsAre(0, 0x090909));
        EXPECT_THAT(testPixels(group, 1), ElementsAre(0, 128));
        // Tags of 2 or 4 bits are codes that cannot be mixed, so the text value 1 is stencilled
        // whole. At 24 bits they are blended like a colour, and half opacity gives 128. The first
        // pixel lies outside the rectangle and stays 0.
        EXPECT_THAT(testPixels(group, 2), ElementsAre(0, bits == 24 ? 128 : 1));
    }
}

TEST(gphDraw, InkBoundsNarrowToTheRunsOrWords) {
    const uint32_t rowEnds[] = {1, 4, 6, 7};
    // Each row starts blank and switches at every offset from the left edge; rowEnds tells where
    // its entries stop. The second row owns 3, 8, 20 and so has ink from 103 to 108, the third
    // owns 15, 20 and has ink from 115 to 120. The other two hold only the width, 20, and are
    // blank.
    const uint16_t transitions[] = {20, 3, 8, 20, 15, 20, 20};
    const gphBitmapFeral mask(kMask, {100, 10, 120, 14}, gphRuns_t{rowEnds, transitions, 7});
    EXPECT_EQ(mask.inkBounds({0, 0, 500, 500}), (cmnRect_t{103, 11, 120, 13}));
    EXPECT_EQ(mask.inkBounds({0, 0, 500, 12}), (cmnRect_t{103, 11, 108, 12}));
    EXPECT_EQ(mask.inkBounds({0, 13, 500, 500}), cmnRect_t::empty());

    gphBitmapFeral pixels(kMask, {100, 10, 180, 14});
    pixSurface_t surface = pixels.beginDrawing();
    for (int32_t y = 0; y < 4; ++y) {
        // Only the bits behind the last pixel are set, and one in the second row.
        std::fill_n(surface.row(y), 10, 0);
        std::fill_n(surface.row(y) + 10, 2, 0xFF);
    }
    // This is pixel 47 of the row. Pixel bounds are widened to whole 32-bit words, so the result
    // runs from 32 to 64, that is from x = 132 to 164.
    surface.row(1)[5] = 1;
    EXPECT_EQ(pixels.inkBounds({0, 0, 500, 500}), (cmnRect_t{132, 11, 164, 12}));
}

TEST(gphDraw, FirstInkEndsAtAWideGap) {
    gphBitmapFeral mask(kMask, {100, 10, 1100, 11});
    mask.clear(false);
    EXPECT_EQ(mask.firstInk({0, 10, 2000, 11}), cmnRect_t::empty());
    for (const int32_t x : {140, 300, 900, 1099}) {
        mask.fillRect({x, 10, x + 1, 11});
    }
    // Ink is found by words of 32 pixels: 140 lies in 132 to 164 and 300 in 292 to 324. The 128
    // pixels between them are bridged, the 576 up to 900 are not. Starting the next call at 324,
    // the right edge of this answer, finds the rest, cut at the bitmap's edge of 1100.
    EXPECT_EQ(mask.firstInk({0, 10, 2000, 11}), (cmnRect_t{132, 10, 324, 11}));
    EXPECT_EQ(mask.firstInk({324, 10, 2000, 11}), (cmnRect_t{900, 10, 1100, 11}));
    EXPECT_EQ(mask.firstInk({324, 10, 500, 11}), cmnRect_t::empty());
    mask.setFull();
    EXPECT_EQ(mask.firstInk({324, 10, 500, 11}), (cmnRect_t{324, 10, 500, 11}));
}

TEST(gphDraw, ResizingKeepsTheOriginAndTheMemoryOfAView) {
    gphBitmapFeral bitmap(kMask, {7, 9, 10, 11});
    bitmap.resize(40, 3);
    EXPECT_EQ(bitmap.bounds(), (cmnRect_t{7, 9, 47, 12}));
    EXPECT_EQ(bitmap.plane(0).width, 40u);
    // Forty mask pixels need 5 bytes, and rows are rounded up to 4-byte words.
    EXPECT_EQ(bitmap.plane(0).stride, 8u);

    gphBitmapStatic view(bitmap, bitmap.bounds());
    view.resize(2, 1);
    EXPECT_EQ(view.bounds(), (cmnRect_t{7, 9, 9, 10}));
    EXPECT_EQ(view.plane(0).data, bitmap.plane(0).data);
    // The stride has to stay that of the larger bitmap, or later rows of the view would be read
    // from the wrong place.
    EXPECT_EQ(view.plane(0).stride, 8u);
}

TEST(gphDraw, ASizeThatOverflowsIsRefused) {
    testErrorLog log;
    EXPECT_THROW(gphBitmapFeral(gphFormat_t::init(kGphFormatScRgbAlpha), INT32_MAX, INT32_MAX), cmnException);
    // Three bytes times 0x5555'5556 is 0x1'0000'0002, which in 32 bits would wrap to a row of 2
    // bytes and make the allocation look small.
    EXPECT_THROW(gphBitmapFeral(gphFormat_t::init(kGphFormatBgr), 0x5555'5556, 1 << 20), cmnException);
    EXPECT_THAT(log.text(), HasSubstr("could not allocate"));
}
