#pragma once

#include "color/core/stages/cmmFunctor.h"
#include "color/transform/cmmLut.h"

// The part of each input's scale, 0..255, that is worth sampling.
struct cmmXformBounds_t {
    std::array<float, 3> low;
    std::array<float, 3> high;
};

// A compiled transform: a chain of stages sampled into an 8-bit and a 16-bit table on the same grid. It never
// changes, so any number of threads may apply it at once.
class cmmXform_t {
public:
    // The bounds count only for two or three inputs. Fails as cmmLut_t does.
    cmmXform_t(cmmFunctor& chain, unsigned quality, const cmmXformBounds_t* bounds = nullptr);

    unsigned inputs() const { return lut16_.inputs(); }
    unsigned outputs() const { return lut16_.outputs(); }

    // Throws BadArgument unless the buffers have pixels, and those have room for the transform's channels.
    void checkBuffers(const cmmPixelBuffer_t& source, const cmmPixelBuffer_t& destination) const;
    // For buffers that passed the check. The 16-bit table serves when either has 16-bit samples.
    void applyImage(const cmmPixelBuffer_t& source, cmmPixelBuffer_t& destination) const;

    // The 16-bit table as an ICC "mft2" tag.
    void write(cmmStream& stream) const { lut16_.write(stream); }
    size_t dataSize() const { return lut16_.dataSize(); }
    cmmDigest_t digest() const;

private:
    cmmXform_t(cmmFunctor& chain, unsigned quality, const std::vector<cmmInputRange_t>& ranges);

    void _sampleCurves(cmmFunctor& chain);
    void _sampleGrids(cmmFunctor& chain);

    cmmLut_t<uint8_t> lut8_;
    cmmLut_t<uint16_t> lut16_;
};
