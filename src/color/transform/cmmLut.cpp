/*
 * Sizes, lays out and serialises sampled colour tables. The constructor leaves the samples zero
 * and prepares strides and the places of 8-bit inputs; samples() must be filled before apply or
 * write gives a useful result. apply passes the table to the kernels. dataSize and digest run
 * write on a counting and a hashing stream, so they agree with the tag but cost a full pass.
 */
#include "color/transform/cmmLut.h"

#include "color/core/icc/cmmTag.h"
#include "color/core/spaces/cmmKernels.h"
#include "color/core/stages/cmmClut.h"
#include "color/transform/cmmLutKernels.h"

unsigned cmmLutGridSize(unsigned inputs, unsigned quality) {
    constexpr unsigned kSizes[] = {33, 5, 9, 17, 33, 65, 129};
    if (inputs == 1) {
        return 0;
    }
    unsigned size = kSizes[quality < std::size(kSizes) ? quality : 0];
    // Each input beyond three halves the cells, down to a size of 5: 33 becomes 17 for four inputs
    // and 9 for five. The form 2^k + 1 survives, which shift_ relies on.
    for (unsigned input = 3; input < inputs && size > 5; ++input) {
        size = (size - 1) / 2 + 1;
    }
    return size;
}

cmmInputRange_t::cmmInputRange_t(uint16_t black, uint16_t white) : black_(black) {
    // One entry for each code: its place on the sRGB curve, in 16 bits. A white below black makes
    // none, and map then returns its argument.
    for (double code = 0; code <= white - black; ++code) {
        places_.push_back(static_cast<uint16_t>(cmmSrgbEncode(code / (white - black)) * 257 + 0.5));
    }
}

float cmmInputRange_t::levelAt(float place) const {
    if (places_.empty()) {
        return place;
    }
    // Goes the opposite way to map: the place is decoded to a share of the codes, moved up by
    // black_ and brought to 0..255. With black_ at 2570, place 0 gives 10.
    return static_cast<float>((black_ + cmmSrgbDecode(place) * static_cast<double>(places_.size() - 1)) / 257);
}

template <class Sample>
cmmLut_t<Sample>::cmmLut_t(unsigned inputs, unsigned outputs, unsigned quality, std::span<const cmmInputRange_t> ranges)
    : inputs_(inputs), outputs_(outputs), gridSize_(cmmLutGridSize(inputs, quality)) {
    cmmRequire(inputs > 0 && outputs > 0 && outputs <= cmmPixelBuffer_t::kMaxChannels &&
                   (ranges.empty() || ranges.size() == inputs),
               cmmStatus_t::BadArgument);
    if (inputs == 1) {
        samples_.resize(kCurvePoints * outputs + kPadding);
        return;
    }
    cmmRequire(inputs <= kMaxInputs, cmmStatus_t::OutOfMemory);
    auto stride = static_cast<uint32_t>(cmmGridPointCount(std::vector(inputs, gridSize_), outputs) * outputs);
    samples_.resize(stride + kPadding);
    std::ranges::copy(ranges, ranges_.begin());
    shift_ = kBits - static_cast<unsigned>(std::countr_zero(gridSize_ - 1));
    bytePlaces_.reserve(256 * inputs);
    // stride starts as the whole grid and ends as one point: 33 points, three inputs and three
    // outputs give 107811, then 3267, 99 and 3.
    for (unsigned input = 0; input < inputs; ++input) {
        stride /= gridSize_;
        strides_[input] = stride;
        for (uint32_t value = 0; value < 256; ++value) {
            // Ranges work on 16 bits, so 128 is widened to 32896 and the result cut back to the
            // table's own width.
            bytePlaces_.push_back(placeOf(input, ranges_[input].map(value * 257) >> (16 - kBits)));
        }
    }
}

template <class Sample>
void cmmLut_t<Sample>::apply(const cmmPixelBuffer_t& source, cmmPixelBuffer_t& destination) const {
    cmmLutApply(*this, source, destination);
}

template <class Sample>
void cmmLut_t<Sample>::write(cmmStream& stream) const {
    constexpr unsigned kIdentityEntries = kBits == 8 ? 256 : 2;
    const bool hasGrid = inputs_ > 1;
    const unsigned inputEntries = kBits == 16 && hasGrid ? 4096 : kIdentityEntries;
    // With a grid the output tables are plain ramps; with one input there is no grid, and they
    // carry the curve itself.
    const unsigned outputEntries = hasGrid ? kIdentityEntries : kCurvePoints;
    const auto writeTables = [&](unsigned tables, unsigned entries, auto&& entryOf) {
        std::vector<Sample> table(entries);
        for (unsigned index = 0; index < tables; ++index) {
            for (unsigned i = 0; i < entries; ++i) {
                table[i] = static_cast<Sample>(entryOf(index, i, kFull * i / (entries - 1)));
            }
            stream.writeTyped<Sample>(table);
        }
    };

    const uint64_t start = stream.tell();
    cmmLutTagHeaderWrite(stream, kBits == 8 ? cmnTag("mft1") : cmnTag("mft2"), inputs_, outputs_, gridSize_);
    if (kBits == 16) {
        stream.write<uint16_t>(inputEntries, outputEntries);
    }
    writeTables(inputs_, inputEntries,
                [&](unsigned input, unsigned, uint32_t ramp) { return kBits == 8 ? ramp : ranges_[input].map(ramp); });
    if (hasGrid) {
        stream.writeTyped(samples());
    }
    writeTables(outputs_, outputEntries, [&](unsigned output, unsigned i, uint32_t ramp) -> uint32_t {
        return hasGrid ? ramp : samples_[i * outputs_ + output];
    });
    // The unsigned difference wraps, and modulo 4 it is the padding: 50 bytes written give 2.
    stream.writeZeros((start - stream.tell()) % 4);
}

template <class Sample>
size_t cmmLut_t<Sample>::dataSize() const {
    cmmCountStream stream;
    write(stream);
    return stream.size();
}

template <class Sample>
cmmDigest_t cmmLut_t<Sample>::digest() const {
    cmmMd5Stream stream;
    write(stream);
    return stream.digest();
}

template class cmmLut_t<uint8_t>;
template class cmmLut_t<uint16_t>;
