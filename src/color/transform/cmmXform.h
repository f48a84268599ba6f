#pragma once

#include "color/core/stages/cmmFunctor.h"
#include "color/transform/cmmLut.h"

// A compiled transform: a chain of stages sampled into an 8-bit and a 16-bit table on the same grid. It never
// changes, so any number of threads may apply it at once.
class cmmXform_t {
public:
    // Fails as cmmLut_t does.
    cmmXform_t(cmmFunctor& chain, unsigned quality, std::span<const cmmInputRange_t> ranges = {});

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
    void _sampleCurves(cmmFunctor& chain);
    void _sampleGrids(cmmFunctor& chain);

    cmmLut_t<uint8_t> lut8_;
    cmmLut_t<uint16_t> lut16_;
};
