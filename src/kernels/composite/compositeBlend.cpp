// Source over, for every depth:
//
//   C' = d(Cs * f) + d(Cd * (max - a))        Ad' = a + d(Ad * (max - a))
//
// with a the pixel's alpha and f the factor on its colour. Each term is rounded on its own and sums wrap. Where Ad is 0
// the destination's colour is dropped, because a cleared layer keeps stale colour there.
//
// Runs are blended in blocks, and a constant is laid out as one block, so that the loops see only arrays and vectorise.
#include "kernels/composite/compositeBlend.h"

#include "kernels/pixDepth.h"
#include "kernels/pixRuns.h"
#include "kernels/pixWide.h"
#include "kernels/planes/cvtSamples.h"

namespace {

using enum compositeRounding;

constexpr ptrdiff_t kBlockPixels = 256;

// Gives up to kBlockPixels pixels from any position of a plane, a constant or an absent view.
template <ptrdiff_t PixelBytes>
class BlockView {
public:
    // An absent view becomes 0xFF bytes, which is full scale at 8 and at 16 bits. The width must
    // be at least 1, as the filler writes one pixel or more. Pixels of the block past the width
    // stay unset; no run reaches them.
    BlockView(pixConstRows_t view, ptrdiff_t width) : plane_(view), constant_(!view.bits || view.isConstant()) {
        const ptrdiff_t bytes = std::min(width, kBlockPixels) * PixelBytes;
        if (!view.bits) {
            std::memset(block_, 0xFF, static_cast<size_t>(bytes));
        } else if (constant_) {
            pixRunFiller(view.bits, PixelBytes).fill(block_, bytes);
        }
    }

    // A constant ignores the position, and its pointer leads into this object, so it lives no
    // longer than the view does.
    const uint8_t* at(ptrdiff_t x, ptrdiff_t y) const { return constant_ ? block_ : plane_.row(y) + x * PixelBytes; }
    bool isConstant() const { return constant_; }

private:
    pixConstRows_t plane_;
    bool constant_;
    uint8_t block_[kBlockPixels * PixelBytes];
};

// Cuts each run into blocks counted from the run's own start, with counts of 1 to kBlockPixels. A
// run of 600 pixels at x = 10 gives (10, 256), (266, 256) and (522, 88).
template <class Fn>
void forEachBlock(const compositePlan_t& plan, Fn fn) {
    pixForEachRun(plan.coverage, plan.size, [&](ptrdiff_t start, ptrdiff_t y, ptrdiff_t count) {
        pixVectorised([&] {
            for (ptrdiff_t x = start; x < start + count; x += kBlockPixels) {
                fn(x, y, std::min(start + count - x, kBlockPixels));
            }
        });
    });
}

// The two differ for premultiplied colour alone, whose samples already contain the alpha and still
// need M and P.
template <class Depth>
struct Weights {
    typename Depth::Sample factor;
    typename Depth::Sample alpha;
};

// The orders part on small values. At 8 bits with As = 1 and P = M = 128, OpacityFirst rounds 128
// / 255 up to 1 twice and gives 1; Triple gives 16384 / 65025, so 0; MaskFirst gives d(1 * 64),
// also 0.
template <class Depth, compositeRounding Rounding, class Sample = typename Depth::Sample>
Weights<Depth> weigh(Sample sourceAlpha, Sample mask, Sample opacity) {
    const auto scale = [](Sample value, Sample by) { return static_cast<Sample>(Depth::scale(value, by)); };
    if constexpr (Rounding == Triple) {
        // 255 * 255 * 255 fits 32 bits; the product of three 16-bit samples may not.
        const auto alpha = static_cast<Sample>(pixDiv65025(uint32_t{sourceAlpha} * mask * opacity));
        return {alpha, alpha};
    } else if constexpr (Rounding == OpacityFirst) {
        const Sample alpha = scale(scale(sourceAlpha, opacity), mask);
        return {alpha, alpha};
    } else {
        const Sample factor = scale(mask, opacity);
        const Sample alpha = scale(sourceAlpha, factor);
        return {Rounding == Premultiplied ? factor : alpha, alpha};
    }
}

// The scaled part is at most max - alpha, so the sum cannot overflow. Alpha 0 returns `below`
// unchanged; at 8 bits 128 over 128 gives 128 + d(128 * 127) = 192.
template <class Depth, class Sample = typename Depth::Sample>
Sample over(Sample alpha, Sample below) {
    return static_cast<Sample>(alpha + Depth::scale(below, static_cast<Sample>(Depth::kMax - alpha)));
}

template <class Depth, compositeRounding Rounding>
void blendCoverage(const compositePlan_t& plan) {
    using Sample = typename Depth::Sample;
    const BlockView<sizeof(Sample)> source(plan.alpha, plan.size.width);
    const BlockView<sizeof(Sample)> mask(plan.opacityMask, plan.size.width);
    forEachBlock(plan, [&](ptrdiff_t x, ptrdiff_t y, ptrdiff_t count) {
        const auto opacity = static_cast<Sample>(plan.opacity);
        const uint8_t* s = source.at(x, y);
        const uint8_t* m = mask.at(x, y);
        uint8_t* d = plan.destination.row(y) + x * ptrdiff_t{sizeof(Sample)};
        const auto alphaAt = [=](ptrdiff_t i) {
            return weigh<Depth, Rounding>(pixLoad<Sample>(s, i), pixLoad<Sample>(m, i), opacity).alpha;
        };
        const auto blend = [=](auto alpha) {
            for (ptrdiff_t i = 0; i < count; ++i) {
                pixStore<Sample>(d, i, over<Depth>(alpha(i), pixLoad<Sample>(d, i)));
            }
        };
        if (!source.isConstant() || !mask.isConstant()) {
            blend(alphaAt);
        } else if (const Sample alpha = alphaAt(0); alpha == Depth::kMax) {
            // Full alpha gives full scale whatever lies below, so the destination need not be
            // read.
            std::memset(d, 0xFF, static_cast<size_t>(count) * sizeof(Sample));
        } else {
            blend([alpha](ptrdiff_t) { return alpha; });
        }
    });
}

// Compares the samples with themselves shifted by one, so equality means that neighbours match
// throughout. One sample compares 0 bytes and is uniform; a count of 0 would wrap to a huge
// length.
bool isUniform(const uint8_t* samples, ptrdiff_t count) {
    return std::memcmp(samples, samples + 1, static_cast<size_t>(count - 1)) == 0;
}

// C' = d(Cs * source) + d(Cd * destination). 0 and 255 leave the pixel exactly as it is.
struct Mix24 {
    uint8_t source;
    uint8_t destination;

    // The weights of straight colour add up to at most 255, so the sum fits. A premultiplied
    // sample above its alpha can wrap: 200 and 100, both at weight 255, make 300, stored as 44.
    uint8_t operator()(uint8_t s, uint8_t d) const {
        return static_cast<uint8_t>(pixDepth8::scale(s, source) + pixDepth8::scale(d, destination));
    }
};

template <compositeRounding Rounding>
class Blend24 {
public:
    explicit Blend24(const compositePlan_t& plan)
        : plan_(plan),
          colour_(plan.colour, plan.size.width),
          alpha_(plan.alpha, plan.size.width),
          mask_(plan.opacityMask, plan.size.width) {}

    void run() const {
        forEachBlock(plan_, [this](ptrdiff_t x, ptrdiff_t y, ptrdiff_t count) { blendBlock(x, y, count); });
    }

private:
    // Also brings the destination alpha up to date.
    static Mix24 mixOf(uint8_t sourceAlpha, uint8_t mask, uint8_t opacity, uint8_t& below) {
        const auto [factor, alpha] = weigh<pixDepth8, Rounding>(sourceAlpha, mask, opacity);
        // Tested on the raw samples, before opacity and rounding, so a source that fades to 0
        // still replaces stale colour. It also masks the factor, which for premultiplied colour
        // can be above 0 where the source alpha is 0.
        const uint8_t visible = std::min(sourceAlpha, mask) != 0 ? 0xFF : 0;
        // Needs the old destination alpha, which the next line overwrites.
        const uint8_t dropped = below == 0 ? visible : 0;
        below = over<pixDepth8>(alpha, below);
        // ~alpha is 255 - alpha. With As = 128 and full mask and opacity, a destination alpha of 0
        // gives the mix {128, 0} and becomes 128; an opaque one gives {128, 127}.
        return {static_cast<uint8_t>(factor & visible), static_cast<uint8_t>(~alpha & ~dropped)};
    }

    // Pages are mostly flat, opaque or empty, so most blocks have one mix for all their pixels.
    void blendBlock(ptrdiff_t x, ptrdiff_t y, ptrdiff_t count) const {
        const auto opacity = static_cast<uint8_t>(plan_.opacity);
        const uint8_t* alpha = alpha_.at(x, y);
        const uint8_t* mask = mask_.at(x, y);
        uint8_t* to = plan_.destination.row(y) + x * 3;
        uint8_t* below = plan_.destinationAlpha.bits ? plan_.destinationAlpha.row(y) + x : nullptr;
        if ((alpha_.isConstant() || isUniform(alpha, count)) && (mask_.isConstant() || isUniform(mask, count)) &&
            (!below || isUniform(below, count))) {
            // 0xFF stands in for a missing destination alpha: nothing is dropped, and over()
            // leaves it at 0xFF.
            uint8_t result = below ? *below : 0xFF;
            mixUniform(to, colour_.at(x, y), count * 3, mixOf(*alpha, *mask, opacity, result));
            if (below && result != *below) {
                std::memset(below, result, static_cast<size_t>(count));
            }
            return;
        }
        // mixVarying reads and writes an alpha per pixel, so a destination without one gets a
        // scratch row that is thrown away.
        uint8_t opaque[kBlockPixels];
        if (!below) {
            below = static_cast<uint8_t*>(std::memset(opaque, 0xFF, sizeof opaque));
        }
        mixVarying(to, below, colour_.at(x, y), alpha, mask, opacity, count);
    }

    // `from` must not overlap `to`, as __restrict and memcpy both require. The weights {255, 0}
    // reduce to a copy and {0, 255} to no work.
    static void mixUniform(uint8_t* __restrict to, const uint8_t* from, ptrdiff_t bytes, Mix24 mix) {
        if (mix.source == 255 && mix.destination == 0) {
            std::memcpy(to, from, static_cast<size_t>(bytes));
        } else if (mix.source != 0 || mix.destination != 255) {
            for (ptrdiff_t i = 0; i < bytes; ++i) {
                to[i] = mix(from[i], to[i]);
            }
        }
    }

    static void mixVarying(uint8_t* __restrict to, uint8_t* __restrict below, const uint8_t* from, const uint8_t* alpha,
                           const uint8_t* mask, uint8_t opacity, ptrdiff_t count) {
        uint8_t source[kBlockPixels];
        uint8_t destination[kBlockPixels];
        for (ptrdiff_t i = 0; i < count; ++i) {
            const Mix24 mix = mixOf(alpha[i], mask[i], opacity, below[i]);
            source[i] = mix.source;
            destination[i] = mix.destination;
        }
        // One weight per channel. Each store spills a byte, which the next one overwrites.
        uint8_t sourceByChannel[kBlockPixels * 3 + 1];
        // Pixel 255 stores bytes 765 to 768, hence the extra byte.
        uint8_t destinationByChannel[kBlockPixels * 3 + 1];
        for (ptrdiff_t i = 0; i < count; ++i) {
            // A weight of 0x40 is stored as 40 40 40 00. The 00 lands on the next pixel's first
            // weight, so the loop has to run upwards.
            pixStore<uint32_t>(sourceByChannel + i * 3, 0, source[i] * 0x010101u);
            pixStore<uint32_t>(destinationByChannel + i * 3, 0, destination[i] * 0x010101u);
        }
        for (ptrdiff_t i = 0; i < count * 3; ++i) {
            to[i] = Mix24{sourceByChannel[i], destinationByChannel[i]}(from[i], to[i]);
        }
    }

    const compositePlan_t& plan_;
    BlockView<3> colour_;
    BlockView<1> alpha_;
    BlockView<1> mask_;
};

// No weights leave a negative scRGB sample exactly as it is, so this depth has to skip pixels, not blend them away.
template <compositeRounding Rounding>
void blend48(const compositePlan_t& plan) {
    using Depth = pixDepth16;
    const BlockView<6> colour(plan.colour, plan.size.width);
    const BlockView<2> alpha(plan.alpha, plan.size.width);
    const BlockView<2> mask(plan.opacityMask, plan.size.width);
    const auto opacity = static_cast<uint16_t>(plan.opacity);
    const bool unscaled = plan.unscaled;
    forEachBlock(plan, [&](ptrdiff_t x, ptrdiff_t y, ptrdiff_t count) {
        const uint8_t* from = colour.at(x, y);
        const uint8_t* alphas = alpha.at(x, y);
        const uint8_t* masks = mask.at(x, y);
        uint8_t* to = plan.destination.row(y) + x * 6;
        uint8_t* below = plan.destinationAlpha.bits ? plan.destinationAlpha.row(y) + x * 2 : nullptr;
        for (ptrdiff_t i = 0; i < count; ++i) {
            const auto sourceAlpha = pixLoad<uint16_t>(alphas, i);
            const auto weights = weigh<Depth, Rounding>(sourceAlpha, pixLoad<uint16_t>(masks, i), opacity);
            // For straight colour the factor is the alpha, so a pixel whose alpha rounds to 0
            // keeps its colour and destination alpha. Blending it at full weight could raise a
            // sample below the offset by one.
            if (sourceAlpha == 0 || weights.factor == 0) {
                continue;
            }
            uint32_t kept = Depth::kMax - weights.alpha;
            if (below) {
                const auto old = pixLoad<uint16_t>(below, i);
                kept = old == 0 ? 0 : kept;
                pixStore<uint16_t>(below, i, over<Depth>(weights.alpha, old));
            }
            for (ptrdiff_t c = i * 3; c < i * 3 + 3; ++c) {
                const uint32_t s = pixLoad<uint16_t>(from, c);
                const uint32_t d = pixLoad<uint16_t>(to, c);
                // The offset comes off both samples for scaling and is put back once, in this
                // term; an unscaled sample still carries it. Adding it to the other term too would
                // count it twice.
                const uint32_t term = unscaled ? s : Depth::scale(s - kScRgbZero, weights.factor) + kScRgbZero;
                pixStore<uint16_t>(to, c, static_cast<uint16_t>(term + Depth::scale(d - kScRgbZero, kept)));
            }
        }
    });
}

}  // namespace

// Turns the rounding into a template argument, so the pixel loops need no test for it. A rounding
// missing from the depth's list matches nothing and leaves the plane untouched, so a new choice in
// the plan needs an entry here.
void compositeBlend(const compositePlan_t& plan, int32_t bitsPerPixel) {
    switch (bitsPerPixel) {
        case 8:
            pixWithConstant<Triple, OpacityFirst>(plan.rounding, [&](auto r) { blendCoverage<pixDepth8, r>(plan); });
            break;
        case 16: blendCoverage<pixDepth16, OpacityFirst>(plan); break;
        case 24:
            pixWithConstant<Premultiplied, Triple, OpacityFirst>(plan.rounding,
                                                                 [&](auto r) { Blend24<r>(plan).run(); });
            break;
        case 48:
            pixWithConstant<Premultiplied, OpacityFirst, MaskFirst>(plan.rounding, [&](auto r) { blend48<r>(plan); });
            break;
        default: break;
    }
}
