/*
 * Scales colour samples by alpha, undoes that scaling, and averages samples under a mask. Both
 * alpha directions share one loop, which fixes the sample depth and the stored zero point by
 * encoding, settles alpha 0 itself, and hands other samples to the rule it was given. A constant
 * factor becomes a single alpha sample and takes the same path. Averaging is separate: it walks
 * the covered runs, adds in 64 bits and divides once at the end.
 */
#include "kernels/planes/alphaOps.h"

#include "kernels/pixDepth.h"
#include "kernels/pixRuns.h"

namespace {

// Replaces every sample by rule(depth, bias, sample, alpha).
template <class Depth, uint32_t Bias, class Rule>
void applyAlphaAt(alphaColourPlane_t colour, pixConstRows_t alpha, Rule rule) {
    using Sample = typename Depth::Sample;
    const ptrdiff_t channels = colour.channels;
    const ptrdiff_t alphaStep = alpha.isConstant() ? 0 : 1;
    for (ptrdiff_t y = 0; y < colour.size.height; ++y) {
        uint8_t* row = colour.rows.row(y);
        for (ptrdiff_t x = 0; x < colour.size.width; ++x) {
            const uint32_t a = pixLoad<Sample>(alpha.row(y), x * alphaStep);
            // Opaque is the identity, except where negative scRGB samples are multiplied.
            if (Bias == 0 && a == Depth::kMax) {
                continue;
            }
            for (ptrdiff_t i = x * channels; i < (x + 1) * channels; ++i) {
                // Alpha 0 must be settled here, because the undo rule divides by alpha. Bias is
                // the stored zero, so such pixels turn black.
                const uint32_t result = a == 0 ? Bias : rule(Depth{}, Bias, pixLoad<Sample>(row, i), a);
                pixStore<Sample>(row, i, static_cast<Sample>(result));
            }
        }
    }
}

template <class Rule>
void applyAlpha(const alphaColourPlane_t& colour, pixConstRows_t alpha, Rule rule) {
    switch (colour.encoding) {
        case pixSampleEncoding::U8: applyAlphaAt<pixDepth8, 0>(colour, alpha, rule); break;
        case pixSampleEncoding::U16: applyAlphaAt<pixDepth16, 0>(colour, alpha, rule); break;
        case pixSampleEncoding::Sc16: applyAlphaAt<pixDepth16, kScRgbZero>(colour, alpha, rule); break;
        default: break;
    }
}

template <class Sample>
uint64_t sumCovered(pixConstRows_t plane, pixCoverageMask_t mask, pixSize_t size, std::span<uint32_t> means) {
    const auto channels = static_cast<ptrdiff_t>(means.size());
    std::vector<uint64_t> totals(means.size());
    uint64_t covered = 0;
    pixForEachRun({mask, {}}, size, [&](ptrdiff_t x, ptrdiff_t y, ptrdiff_t count) {
        covered += static_cast<uint64_t>(count);
        for (ptrdiff_t c = 0; c < channels; ++c) {
            uint64_t sum = 0;
            for (ptrdiff_t i = x; i < x + count; ++i) {
                sum += pixLoad<Sample>(plane.row(y), i * channels + c);
            }
            totals[static_cast<size_t>(c)] += sum;
        }
    });
    for (size_t c = 0; c < means.size(); ++c) {
        means[c] = covered == 0 ? 0 : static_cast<uint32_t>(totals[c] / covered);
    }
    return covered;
}

}  // namespace

void alphaPreMult(const alphaColourPlane_t& colour, pixConstRows_t alpha) {
    applyAlpha(colour, alpha, [](auto depth, uint32_t bias, uint32_t sample, uint32_t a) {
        return depth.scale(sample - bias, a) + bias;
    });
}

void alphaPreMultConst(const alphaColourPlane_t& colour, float alpha) {
    // The negated comparison is also true for NaN, which therefore never reaches the integer cast.
    if (!(alpha < 1.0f)) {
        return;
    }
    const bool narrow = colour.encoding == pixSampleEncoding::U8;
    // A factor of 0.5 gives 127 for U8 and 32767 otherwise; a negative factor counts as 0.
    const auto sample = static_cast<uint16_t>(std::max(alpha, 0.0f) * (narrow ? 255.0f : 65535.0f));
    uint8_t bytes[sizeof sample];
    pixStore<uint16_t>(bytes, 0, sample);  // little-endian, so the first byte alone is the 8-bit sample
    alphaPreMult(colour, {bytes, 0});
}

void alphaUndoPreMult(const alphaColourPlane_t& colour, pixConstRows_t alpha) {
    applyAlpha(colour, alpha, [](auto depth, uint32_t bias, uint32_t sample, uint32_t a) {
        constexpr uint32_t kMax = decltype(depth)::kMax;
        // Below the bias the distance is taken the other way round, since the unsigned difference
        // would wrap, and the quotient is capped so that the result stops at 0.
        if (sample < bias) {
            return bias - std::min((bias - sample) * kMax / a, bias);
        }
        // In U8, sample 100 under alpha 128 becomes 100 * 255 / 128 = 199.
        return bias + std::min((sample - bias) * kMax / a, kMax - bias);
    });
}

float planeSumMasked(pixConstRows_t plane, uint32_t sampleBits, pixCoverageMask_t mask, pixSize_t size,
                     std::span<uint32_t> means) {
    const uint64_t covered = sampleBits == 16 ? sumCovered<uint16_t>(plane, mask, size, means)
                                              : sumCovered<uint8_t>(plane, mask, size, means);
    // Also taken for an empty plane, whose area would make the division 0 / 0.
    if (covered == 0) {
        return 0.0f;
    }
    return static_cast<float>(covered) / (static_cast<float>(size.width) * static_cast<float>(size.height));
}
