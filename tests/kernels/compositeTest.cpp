/*
 * Pins the compositing kernels bit for bit to a scalar model, then checks that they stay close to
 * true source-over arithmetic. A Variant chooses the entry point and which inputs take part, and
 * composite turns it into arguments. reference predicts one channel at a time, including the
 * rounding order and shortcuts that differ between entry points, so it has to change together with
 * the kernels. Random planes compare whole buffers, worked single pixels fix the rounding, and the
 * last test allows a tolerance of 2.5 steps.
 */
#include "kernels/composite/composite.h"

#include <cmath>

#include "common/cmnMath.h"
#include "testPlane.h"

namespace {

// The values index the columns of kEntries and the letters in straightAlpha, so their order
// matters.
enum Form { Rect, Masked, At };

struct Variant {
    int depth = 24;
    Form form = Rect;
    bool solid = false;
    bool premultiplied = false;
    bool constantAlpha = false;
    bool hasMask = false;
    bool hasBelow = false;
    uint32_t opacity = 255;

    bool wide() const { return depth == 16 || depth == 48; }
    uint32_t max() const { return wide() ? 65535 : 255; }
    uint32_t d(uint32_t product) const { return wide() ? pixDiv65535(product) : pixDiv255(product); }
};

// One channel of a source and a destination pixel.
struct Samples {
    uint32_t colour;
    uint32_t alpha;
    uint32_t mask;
    uint32_t destination;
    uint32_t below;
};

void composite(const Variant& s, compositeArgs_t args) {
    args.bitsPerPixel = s.depth;
    args.opacity = static_cast<uint16_t>(s.opacity);
    args.premultiplied = s.premultiplied;
    // A stride of 0 marks the alpha as one sample for the whole rectangle, and empty rows switch
    // the mask or the destination alpha off.
    args.sourceAlpha.stride = s.constantAlpha ? 0 : args.sourceAlpha.stride;
    args.opacityMask = s.hasMask ? args.opacityMask : pixConstRows_t{};
    args.destinationAlpha = s.hasBelow ? args.destinationAlpha : pixRows_t{};
    constexpr void (*kEntries[2][3])(const compositeArgs_t&) = {
        {compositeImageRect, compositeImageMasked, compositeImageMaskedAt},
        {compositeSolidRect, compositeSolidMasked, compositeSolidMaskedAt}};
    kEntries[s.solid][s.form](args);
}

// Multiplies alpha, mask and opacity in the order that the entry point uses, because rounding in
// between changes the result. At 24 bits, alpha 127, mask 2 and opacity 128 divided once give
// 32512 / 65025, which is 0, but opacity first gives 64, then 128 / 255, which is 1.
uint32_t straightAlpha(const Variant& s, uint32_t alpha, uint32_t mask) {
    // By form; T one divide, t the same below full opacity, O opacity first, K mask first.
    const char* orders = s.depth == 8    ? "tTT"
                         : s.depth == 16 ? "OOO"
                         : s.depth == 48 ? (s.solid           ? "OOO"
                                            : s.constantAlpha ? "OKO"
                                                              : "OKK")
                                         : (s.solid           ? "ttt"
                                            : s.constantAlpha ? "OTO"
                                                              : "ttT");
    const char order = s.hasMask ? orders[s.form] : 'O';
    if (order == 'T' || (order == 't' && s.opacity != 255)) {
        return pixDiv65025(alpha * mask * s.opacity);
    }
    // At 48 bits with alpha 1 and both mask and opacity 32768, O keeps 1 through both divides,
    // while K makes 16384 first and ends at 0.
    return order == 'K' ? s.d(alpha * s.d(mask * s.opacity)) : s.d(s.d(alpha * s.opacity) * mask);
}

// The new colour channel and destination alpha.
std::pair<uint32_t, uint32_t> reference(const Variant& s, Samples p) {
    const uint32_t max = s.max();
    const uint32_t mask = s.hasMask ? p.mask : max;
    // In a coverage plane the source sample is itself the coverage. A solid one ignores opacity,
    // so coverage 128 over 100 under a full mask gives 128 + 50 = 178 even at opacity 0.
    if (s.depth <= 16) {
        const uint32_t a = s.solid ? s.d(p.colour * mask) : straightAlpha(s, p.colour, mask);
        return {a + s.d(p.destination * (max - a)), p.below};
    }
    // A solid source counts as premultiplied when its alpha is constant; its premultiplied flag is
    // not read. f scales the colour and a is the resulting source alpha; they differ only for
    // premultiplied sources.
    const bool straight = s.solid ? !s.constantAlpha : !s.premultiplied;
    const uint32_t f = straight ? straightAlpha(s, p.alpha, mask) : s.d(mask * s.opacity);
    const uint32_t a = straight ? f : s.d(p.alpha * f);
    // This form drops a pixel whose constant alpha times opacity rounds to 0. Alpha 1 at opacity 1
    // leaves a destination of 9 alone here, but the Masked form writes 0 over it when the
    // destination alpha is 0.
    const bool faded = !s.solid && s.form == At && s.constantAlpha && s.d(p.alpha * s.opacity) == 0 &&
                       (straight || (s.hasBelow && !s.hasMask));
    if (s.opacity == 0 || p.alpha == 0 || mask == 0 || (s.wide() && f == 0) || faded) {
        return {p.destination, p.below};
    }
    const uint32_t bias = s.wide() ? 4096 : 0;
    // The colour is used as it is, without the trip through the bias. At 48 bits 4095 then stays
    // 4095, where scaling by full opacity would return 4096.
    const bool unscaled = !s.solid && !straight && s.opacity == max && !s.hasMask &&
                          (s.form == Masked || (s.form == Rect && (s.hasBelow || !s.constantAlpha)));
    // Wide colours store zero as 4096, so a colour below that wraps in unsigned arithmetic, and
    // the mask with max on return cuts the carry off. Colour 0 at opacity 32768 over a transparent
    // destination comes out as 2049.
    const uint32_t term = unscaled ? p.colour : s.d((p.colour - bias) * f) + bias;
    // Nothing shows through from a destination with alpha 0, so its stored colour is left out.
    if (s.hasBelow && p.below == 0) {
        return {term & max, a};
    }
    return {(term + s.d((p.destination - bias) * (max - a))) & max,
            s.hasBelow ? a + s.d((max - a) * p.below) : p.below};
}

std::pair<uint32_t, uint32_t> compositeOnePixel(const Variant& s, Samples p) {
    // The sample is copied to three channels and the lowest is read back. In the coverage byte,
    // 0x80 is the bit of the leftmost pixel.
    const uint64_t channels = s.wide() ? 0x100010001 : 0x010101;
    uint64_t source = p.colour * channels;
    uint64_t destination = p.destination * channels;
    const auto rows = [](auto& value) { return pixRows_t{reinterpret_cast<uint8_t*>(&value), 8}; };
    uint8_t covered = 0x80;
    composite(s, {.rect = {0, 0, 1, 1},
                  .mask = rows(covered),
                  .source = rows(source),
                  .sourceAlpha = rows(p.alpha),
                  .opacityMask = rows(p.mask),
                  .destination = rows(destination),
                  .destinationAlpha = rows(p.below)});
    return {destination & s.max(), p.below};
}

uint32_t randomSample(testRandom& random, const Variant& s) {
    const int max = static_cast<int>(s.max());
    // The extremes come up often, since the shortcuts in reference depend on 0 and the maximum.
    return static_cast<uint32_t>(random.pick({0, 1, max, max, random.between(0, max), random.between(0, max)}));
}

Variant randomVariant(testRandom& random) {
    Variant s{random.pick({8, 16, 24, 24, 48, 48}),
              random.pick({Rect, Masked, At}),
              random.between(0, 2) == 0,
              random.coin(),
              random.coin(),
              random.coin(),
              random.coin()};
    s.opacity = randomSample(random, s);
    return s;
}

TEST(Composite, AgreesWithThePerPixelFormula) {
    testRandom random;
    for (int round = 0; round < 4000; ++round) {
        const auto s = randomVariant(random);
        const int bits = s.wide() ? 16 : 8;
        const auto samples = [&](int width, int height) {
            return testPlane(random, width, height, bits).fillRuns(random, random.pick({1, 20, 2000}), [&] {
                return randomSample(random, s);
            });
        };
        testPlane plane(random, random.pick({40, 40, 700}), 2, s.depth);
        testPlane below = samples(plane.width, 2);
        const cmnRect_t r = random.rectWithin(plane.width, 2);
        const int w = r.right - r.left;
        const int h = r.bottom - r.top;
        // The At form reads coverage from a free offset; the others start at the destination's
        // place within a group of 32 pixels.
        const pixPoint_t point = s.form == At ? pixPoint_t{random.between(0, 70), 1} : pixPoint_t{r.left % 32, 0};
        testPlane coverage = testPlane::mask(random, point.x + w, point.y + h);
        testPlane source(random, s.solid ? 1 : w, s.solid ? 1 : h, s.depth);
        testPlane alpha = s.constantAlpha ? samples(1, 1) : samples(w, h);
        testPlane mask = samples(w, h);

        testPlane expected = plane;
        testPlane expectedBelow = below;
        forEachPixel({0, 0, w, h}, [&](int x, int y) {
            if (s.form != Rect && !coverage.get(point.x + x, point.y + y)) {
                return;
            }
            // Taking the position modulo the plane's size lets a 1 by 1 plane stand for a solid
            // source or a constant alpha.
            const auto at = [&](const testPlane& p, int dx = 0, int dy = 0, int shift = 0) {
                return static_cast<uint32_t>(p.get((x + dx) % p.width, (y + dy) % p.height) >> shift & s.max());
            };
            uint64_t pixel = 0;
            // The new alpha does not depend on colour, so each channel stores the same value
            // again. The model reads plane and below, so it must run before composite overwrites
            // them.
            for (int shift = 0; shift < s.depth; shift += bits) {
                const auto [colour, newBelow] =
                    reference(s, {at(source, 0, 0, shift), at(alpha), at(mask), at(plane, r.left, r.top, shift),
                                  at(below, r.left, r.top)});
                pixel |= uint64_t{colour} << shift;
                expectedBelow.set(r.left + x, r.top + y, newBelow);
            }
            expected.set(r.left + x, r.top + y, pixel);
        });
        composite(s, {0, r, coverage.rows(), point, source.rows(), alpha.rows(), mask.rows(), plane.rows(r.left, r.top),
                      below.rows(r.left, r.top)});
        ASSERT_EQ(plane.bytes, expected.bytes) << "round " << round;
        ASSERT_EQ(below.bytes, expectedBelow.bytes) << "round " << round;
    }
}

TEST(Composite, WorkedValuesPinTheRounding) {
    constexpr bool Y = true;
    constexpr bool N = false;
    // Neighbouring cases often differ in one setting to show a rounding rule. In the first two, 49
    // * 242 / 255 is 46.502: the single divide by 65025 gives 46, and without a mask pixDiv255
    // gives 47.
    const struct {
        Variant variant;  // depth, form, solid, premultiplied, constant alpha, opacity mask, destination alpha, opacity
        Samples in;       // colour, alpha, mask, destination, destination alpha
        std::pair<uint32_t, uint32_t> out;
    } cases[] = {
        {{8, Masked, N, N, N, Y, N, 242}, {49, 0, 255, 0, 0}, {46, 0}},
        {{8, Masked, N, N, N, N, N, 242}, {49, 0, 0, 0, 0}, {47, 0}},
        {{8, Rect, N, N, N, Y, N, 255}, {49, 0, 242, 0, 0}, {47, 0}},
        {{8, Rect, Y, N, N, Y, N, 0}, {128, 0, 255, 100, 0}, {178, 0}},
        {{24, Masked, N, Y, N, Y, Y, 254}, {0, 127, 255, 9, 0}, {0, 127}},
        {{24, Masked, N, N, N, Y, Y, 254}, {0, 127, 255, 9, 0}, {0, 126}},
        {{24, Masked, N, N, Y, Y, Y, 255}, {0, 242, 49, 9, 0}, {0, 46}},
        {{24, Masked, N, N, N, N, Y, 1}, {200, 1, 0, 9, 0}, {0, 0}},
        {{24, At, N, N, N, Y, Y, 255}, {0, 49, 242, 9, 0}, {0, 46}},
        {{24, At, N, N, Y, N, Y, 1}, {200, 1, 0, 9, 0}, {9, 0}},
        {{24, At, N, Y, N, N, N, 255}, {200, 100, 0, 255, 0}, {99, 0}},
        {{24, Rect, N, N, N, Y, N, 128}, {255, 127, 2, 0, 0}, {0, 0}},
        {{24, Rect, N, N, Y, Y, N, 128}, {255, 127, 2, 0, 0}, {1, 0}},
        {{24, Rect, N, Y, N, N, Y, 255}, {200, 0, 0, 100, 255}, {100, 255}},  // stale colour under alpha 0
        {{24, Masked, Y, N, Y, N, Y, 255}, {100, 128, 0, 200, 255}, {200, 255}},
        {{24, At, Y, N, N, N, Y, 255}, {255, 128, 0, 0, 255}, {128, 255}},
        {{24, Rect, Y, N, Y, Y, Y, 255}, {128, 128, 128, 9, 0}, {64, 64}},
        {{48, At, N, N, Y, Y, N, 32768}, {65535, 1, 32768, 4096, 0}, {4097, 0}},
        {{48, At, N, N, N, Y, N, 32768}, {65535, 1, 32768, 4096, 0}, {4096, 0}},
        {{48, Rect, N, N, N, N, Y, 32767}, {12288, 1, 0, 9, 0}, {9, 0}},
        {{48, Rect, N, N, N, N, Y, 32768}, {12288, 1, 0, 9, 0}, {4096, 1}},
        {{48, Masked, N, Y, Y, N, N, 65535}, {4095, 65535, 0, 9, 0}, {4095, 0}},
        {{48, Rect, N, Y, Y, N, N, 65535}, {4095, 65535, 0, 9, 0}, {4096, 0}},
        {{48, Rect, Y, N, Y, N, Y, 32768}, {0, 65535, 0, 9, 0}, {2049, 32768}},
        {{48, Rect, Y, N, Y, N, N, 32768}, {12288, 65535, 0, 4096, 0}, {8192, 0}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(compositeOnePixel(c.variant, c.in), c.out) << "case " << &c - cases;
    }
}

TEST(Composite, MissingCoverageSourceStandsForTheOpacity) {
    for (const uint8_t opacity : {128, 255}) {
        uint8_t sample = 0;
        // With no source rows the coverage counts as full, so a destination of 0 takes the opacity
        // itself.
        compositeImageRect({.bitsPerPixel = 8, .rect = {0, 0, 1, 1}, .destination = {&sample, 1}, .opacity = opacity});
        EXPECT_EQ(sample, opacity);
    }
}

TEST(Composite, StaysNearExactSourceOver) {
    testRandom random;
    for (int round = 0; round < 20000; ++round) {
        auto s = randomVariant(random);
        s.depth = s.wide() ? 48 : 24;
        const double max = s.max();
        const double bias = s.wide() ? 4096 : 0;
        const double one = s.wide() ? 8192 : 255;
        const bool straight = s.solid ? !s.constantAlpha : !s.premultiplied;
        const uint32_t alpha = randomSample(random, s);
        const uint32_t mask = s.hasMask ? randomSample(random, s) : s.max();
        // A premultiplied colour cannot exceed its alpha, so it is scaled down by it. Staying
        // within 0 to one also keeps wide samples between 4096 and 12288, where nothing wraps.
        const double colour = std::floor(random.between(0, 100) / 100.0 * one * (straight ? 1 : alpha / max));
        const double under = std::floor(random.between(0, 100) / 100.0 * one);
        const double weight = s.opacity / max * (mask / max);
        const double a = alpha / max * weight;
        // The destination alpha is full, so the plain formula holds whether or not hasBelow is
        // set.
        const Samples samples{static_cast<uint32_t>(colour + bias), alpha, mask, static_cast<uint32_t>(under + bias),
                              s.max()};
        ASSERT_NEAR(compositeOnePixel(s, samples).first, bias + colour * (straight ? a : weight) + under * (1 - a), 2.5)
            << "round " << round;
    }
}

}  // namespace
