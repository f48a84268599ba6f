#pragma once

#include <array>
#include <limits>
#include <vector>

#include "color/core/cmmPixelBuffer.h"

// The part of an input's 16-bit scale that a grid spans: all of it evenly, or a range of linear light, whose points
// lie evenly on the sRGB curve so that dark colours have their share of them.
class cmmInputRange_t {
public:
    cmmInputRange_t() = default;
    cmmInputRange_t(uint16_t black, uint16_t white);

    // From the input's scale to the grid's, 0 to 65535.
    uint32_t map(uint32_t x) const {
        return places_.empty() ? x : places_[std::clamp<uint32_t>(x, black_, black_ + places_.size() - 1) - black_];
    }
    // From the grid's scale to the input's, both 0..255.
    float levelAt(float place) const;

private:
    uint32_t black_ = 0;
    std::vector<uint16_t> places_;  // of the codes from black to white
};

// Where a sample lies along one input of a grid.
struct cmmGridPlace_t {
    uint32_t offset;    // of its cell's lower corner, in grid samples
    uint32_t fraction;  // its way into the cell, 0 to the table's full scale
};

// Grid points per input for a quality of 0 to 7; 0 for one input, which has curves instead.
unsigned cmmLutGridSize(unsigned inputs, unsigned quality);

// A sampled look-up table of 8-bit or 16-bit samples. Once filled it is only read, by any number of threads.
//
// With several inputs it is a grid of 2^k + 1 points per input, the last input varying fastest, so that a value's
// cell is its top k bits and its place in the cell a rotation of its bits. With one input it holds kCurvePoints
// points.
template <class Sample>
class cmmLut_t {
public:
    static constexpr unsigned kBits = 8 * sizeof(Sample);
    static constexpr uint32_t kFull = std::numeric_limits<Sample>::max();
    static constexpr unsigned kCurvePoints = kBits == 8 ? 256 : 4097;
    // No grid of more inputs stays within kCmmMaxGridPoints.
    static constexpr unsigned kMaxInputs = 10;

    // All zero. `ranges` has one entry per input, or none. Throws BadArgument for a count of 0 or more outputs than
    // a pixel can have, and OutOfMemory for too large a grid.
    cmmLut_t(unsigned inputs, unsigned outputs, unsigned quality, std::span<const cmmInputRange_t> ranges = {});

    unsigned inputs() const { return inputs_; }
    unsigned outputs() const { return outputs_; }
    unsigned gridSize() const { return gridSize_; }
    const cmmInputRange_t& range(unsigned input) const { return ranges_[input]; }
    // In samples, between neighbouring points along an input.
    uint32_t stride(unsigned input) const { return strides_[input]; }

    // outputs() samples for each point. Up to three more may be read behind the last.
    std::span<Sample> samples() { return {samples_.data(), samples_.size() - kPadding}; }
    std::span<const Sample> samples() const { return {samples_.data(), samples_.size() - kPadding}; }

    // The place of a value on the table's own scale, after the input range.
    cmmGridPlace_t placeOf(unsigned input, uint32_t value) const {
        return {(value >> shift_) * strides_[input], std::rotr(static_cast<Sample>(value), static_cast<int>(shift_))};
    }
    // The places of all 8-bit samples, 256 for each input, with the input range applied.
    const cmmGridPlace_t* bytePlaces() const { return bytePlaces_.data(); }

    // Converts the rectangle that the buffers have in common, which may be in place. They must have at least the
    // table's channels, and an 8-bit table takes only 8-bit samples.
    void apply(const cmmPixelBuffer_t& source, cmmPixelBuffer_t& destination) const;

    // As an ICC "mft1" or "mft2" tag, padded to a multiple of four bytes.
    void write(cmmStream& stream) const;
    size_t dataSize() const;
    cmmDigest_t digest() const;

private:
    static constexpr size_t kPadding = 3;

    unsigned inputs_;
    unsigned outputs_;
    unsigned gridSize_;
    unsigned shift_ = 0;
    std::array<cmmInputRange_t, kMaxInputs> ranges_{};
    std::array<uint32_t, kMaxInputs> strides_{};
    std::vector<cmmGridPlace_t> bytePlaces_;
    std::vector<Sample> samples_;
};
