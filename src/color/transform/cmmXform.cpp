/*
 * Samples a chain of stages on construction and afterwards works from the resulting tables alone.
 * A single input is sampled as a curve, once for each table; more inputs are sampled on a grid,
 * where one evaluation per point feeds both tables. Callers pass their buffers through
 * checkBuffers before applyImage, which picks a table by sample size.
 */
#include "color/transform/cmmXform.h"

#include "color/core/stages/cmmClut.h"

namespace {

// Fills a one-input table, whose points lie evenly over 0..255.
template <class Sample, class Quantise>
void sampleCurve(cmmFunctor& chain, cmmLut_t<Sample>& lut, Quantise quantise) {
    std::vector<float> color(lut.outputs());
    auto sample = lut.samples().begin();
    cmmGridForEach(std::array{lut.kCurvePoints}, [&](cmmInput_t point) {
        chain.evaluate(point, color);
        for (const float level : color) {
            *sample++ = static_cast<Sample>(quantise(cmmClampLevel(level)));
        }
    });
}

// Whether the first `channels` channels lie inside the pixel.
bool holds(const cmmPixelBuffer_t& buffer, unsigned channels) {
    // Null pixels pass only for a buffer of no bytes, so an empty image is accepted.
    if (buffer.channels() < channels || (!buffer.pixels() && buffer.byteCount() > 0)) {
        return false;
    }
    // Channels may lie in any order in the pixel, so the furthest position decides. Three channels
    // at positions 1 to 3 with one-byte samples need (3 + 1) * 1 = 4 bytes.
    unsigned last = channels - 1;
    for (unsigned c = 0; c < channels; ++c) {
        last = std::max(last, buffer.position(c));
    }
    return (last + 1) * buffer.sampleSize() <= buffer.pixelBytes();
}

}  // namespace

cmmXform_t::cmmXform_t(cmmFunctor& chain, unsigned quality, std::span<const cmmInputRange_t> ranges)
    : lut8_(chain.inputs(), chain.outputs(), quality, ranges),
      lut16_(chain.inputs(), chain.outputs(), quality, ranges) {
    inputs() == 1 ? _sampleCurves(chain) : _sampleGrids(chain);
}

void cmmXform_t::_sampleCurves(cmmFunctor& chain) {
    // Without the tolerance a white of 254.9999 would truncate to 254 and put dots on blank paper.
    sampleCurve(chain, lut8_, [](float level) { return level + 1e-3f; });
    // The half makes the cast round to nearest: level 100.3 becomes 25777.6 and is stored as
    // 25777.
    sampleCurve(chain, lut16_, [](float level) { return level * 257.0 + 0.5; });
}

void cmmXform_t::_sampleGrids(cmmFunctor& chain) {
    std::vector<float> input(inputs());
    std::vector<float> color(outputs());
    auto narrow = lut8_.samples().begin();
    auto wide = lut16_.samples().begin();
    cmmGridForEach(std::vector(inputs(), lut16_.gridSize()), [&](cmmInput_t point) {
        for (unsigned k = 0; k < inputs(); ++k) {
            // Grid points are table coordinates, which each input's own range turns into the level
            // that the chain expects.
            input[k] = lut16_.range(k).levelAt(point[k]);
        }
        chain.evaluate(input, color);
        for (const float level : color) {
            *narrow++ = cmmSampleFromFloat<uint8_t>(level);
            *wide++ = cmmSampleFromFloat<uint16_t>(level);
        }
    });
}

void cmmXform_t::checkBuffers(const cmmPixelBuffer_t& source, const cmmPixelBuffer_t& destination) const {
    cmmRequire(holds(source, inputs()) && holds(destination, outputs()), cmmStatus_t::BadArgument);
}

void cmmXform_t::applyImage(const cmmPixelBuffer_t& source, cmmPixelBuffer_t& destination) const {
    if (source.sampleSize() == 2 || destination.sampleSize() == 2) {
        lut16_.apply(source, destination);
    } else {
        lut8_.apply(source, destination);
    }
}

cmmDigest_t cmmXform_t::digest() const {
    cmmMd5Stream stream;
    // The order of the two parts is fixed, because it affects the combined digest.
    for (const cmmDigest_t& part : {lut8_.digest(), lut16_.digest()}) {
        stream.writeTyped<uint32_t>(std::bit_cast<std::array<uint32_t, 4>>(part));
    }
    return stream.digest();
}
