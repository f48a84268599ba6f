#pragma once

#include <array>
#include <vector>

#include "color/core/io/cmmMd5.h"

// How a caller describes pixels; all sizes in bytes.
struct cmmPixelGeometry_t {
    unsigned channels = 0;
    uint32_t width = 1;
    uint32_t rows = 1;
    unsigned sampleSize = 0;         // 1 or 2; 0: follows from the pixel stride
    uint32_t pixelStride = 0;        // 0: follows from the sample size
    uint32_t rowStride = 0;          // raised to the size of a row
    std::span<const uint8_t> order;  // where each channel lies in a pixel; empty: one after the other
};

enum class cmmChannelOrder_t { Identity, Reversed, Permuted };

// An image or a row of colours. One that borrows its pixels is a plain view and allocates nothing.
class cmmPixelBuffer_t {
public:
    static constexpr unsigned kMaxChannels = 64;

    // Borrows `pixels`, which may be null for now. Throws BadArgument for an impossible geometry.
    explicit cmmPixelBuffer_t(const cmmPixelGeometry_t& geometry, void* pixels = nullptr);
    // Owns a copy of `pixels`, or zeros when there are none.
    static cmmPixelBuffer_t owning(const cmmPixelGeometry_t& geometry, const void* pixels = nullptr);

    unsigned channels() const { return channels_; }
    uint32_t width() const { return width_; }
    uint32_t rows() const { return rows_; }
    unsigned sampleSize() const { return sampleSize_; }
    size_t pixelBytes() const { return pixelBytes_; }
    size_t rowBytes() const { return rowBytes_; }
    size_t byteCount() const { return rowBytes_ * rows_; }
    cmmChannelOrder_t order() const { return order_; }
    // The sample of a pixel that holds a channel.
    unsigned position(unsigned channel) const { return positions_[channel]; }
    bool ownsPixels() const { return owns_; }
    const uint8_t* pixels() const { return owns_ ? owned_.data() : borrowed_; }
    uint8_t* pixels() { return owns_ ? owned_.data() : borrowed_; }

    // Points at other pixels or, when the buffer owns its own, copies them. Throws BadArgument for more rows than
    // an owning buffer was made with.
    void setRows(uint32_t rows, void* pixels);
    // A view of some rows, through which they may be written if this buffer's may.
    cmmPixelBuffer_t slice(uint32_t firstRow, uint32_t rows) const;

    // Of geometry and channel order, not of the pixels.
    cmmDigest_t digest() const;

    // The module's own format. Reading throws BadMagic for anything else.
    void write(cmmStream& stream) const;
    static cmmPixelBuffer_t read(cmmStream& stream);

private:
    cmmPixelBuffer_t() = default;
    void _writeGeometry(cmmStream& stream) const;

    unsigned channels_ = 0;
    unsigned sampleSize_ = 0;
    uint32_t width_ = 0;
    uint32_t rows_ = 0;
    size_t pixelBytes_ = 0;
    size_t rowBytes_ = 0;
    cmmChannelOrder_t order_ = cmmChannelOrder_t::Identity;
    std::array<uint8_t, kMaxChannels> positions_{};
    bool owns_ = false;
    uint8_t* borrowed_ = nullptr;
    std::vector<uint8_t> owned_;
};
