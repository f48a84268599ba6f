/*
 * Describes pixels in memory by strides and channel positions, over bytes that are either borrowed
 * or owned, and stores them in a stream. The constructor settles the whole layout from a geometry
 * whose zero fields mean "work it out", and the other ways to make a buffer build on it or copy
 * its results. Positions are kept in samples, while the strides are kept in bytes. The geometry
 * record written by _writeGeometry serves both the digest and the stored form, and read must take
 * its fields in the same order.
 */
#include "color/core/cmmPixelBuffer.h"

#include "color/core/cmmSignature.h"

namespace {

constexpr uint32_t kTypeCode = 0x00104000;
// The stored channel order has this fixed length whatever the channel count, so a buffer with more
// channels cannot be written.
constexpr unsigned kStoredOrderSize = 32;
constexpr unsigned kStoredReservedSize = 64;

}  // namespace

cmmPixelBuffer_t::cmmPixelBuffer_t(const cmmPixelGeometry_t& geometry, void* pixels)
    : channels_(geometry.channels),
      width_(geometry.width),
      rows_(geometry.rows),
      borrowed_(static_cast<uint8_t*>(pixels)) {
    cmmRequire(channels_ > 0 && channels_ <= kMaxChannels && geometry.sampleSize <= 2 &&
                   (geometry.order.empty() || geometry.order.size() >= channels_),
               cmmStatus_t::BadArgument);
    pixelBytes_ = geometry.pixelStride ? geometry.pixelStride : channels_ * geometry.sampleSize;
    cmmRequire(pixelBytes_ > 0, cmmStatus_t::BadArgument);
    // A stride smaller than the channel count means that the channels lie apart, each `stride` bytes wide.
    const bool apart = pixelBytes_ < channels_;
    // Without a given size it follows from the stride: 6 bytes for 3 channels make 2-byte samples.
    // When the channels lie apart, the stride is itself the sample size. The result is capped at
    // 2.
    sampleSize_ = geometry.sampleSize ? geometry.sampleSize
                                      : std::min<unsigned>(apart ? pixelBytes_ : pixelBytes_ / channels_, 2);
    // Widened to 64 bits before multiplying, so that the limit below sees the true size. With
    // channels apart, a row holds one run per channel: 100 pixels of 3 one-byte channels take 300
    // bytes, as they would interleaved.
    const uint64_t rowSize = uint64_t{width_} * pixelBytes_ * (apart ? channels_ : 1);
    cmmRequire(rowSize <= UINT32_MAX, cmmStatus_t::BadArgument);
    // A row stride that is missing or too small is raised to the row's size, so rows cannot
    // overlap.
    rowBytes_ = std::max<uint64_t>(geometry.rowStride, rowSize);

    for (unsigned c = 0; c < channels_; ++c) {
        // The geometry gives byte offsets: {4, 2, 0} with 2-byte samples becomes the positions {2,
        // 1, 0}.
        positions_[c] = static_cast<uint8_t>(geometry.order.empty() ? c : geometry.order[c] / sampleSize_);
        if (positions_[c] != c && order_ != cmmChannelOrder_t::Permuted) {
            order_ = positions_[c] == channels_ - 1 - c ? cmmChannelOrder_t::Reversed : cmmChannelOrder_t::Permuted;
        }
    }
}

cmmPixelBuffer_t cmmPixelBuffer_t::owning(const cmmPixelGeometry_t& geometry, const void* pixels) {
    cmmPixelBuffer_t buffer(geometry);
    buffer.owns_ = true;
    buffer.owned_.resize(buffer.byteCount());
    if (pixels) {
        std::copy_n(static_cast<const uint8_t*>(pixels), buffer.byteCount(), buffer.owned_.begin());
    }
    return buffer;
}

void cmmPixelBuffer_t::setRows(uint32_t rows, void* pixels) {
    // An owning buffer never grows past the bytes it was created with, though it may shrink and
    // grow back. The test precedes any change, so a refused call leaves the buffer as it was.
    cmmRequire(!owns_ || rowBytes_ * rows <= owned_.size(), cmmStatus_t::BadArgument);
    rows_ = rows;
    // A borrowing buffer takes the new pointer as it is, null included, while an owning one given
    // null keeps its bytes and changes only its row count.
    if (!owns_) {
        borrowed_ = static_cast<uint8_t*>(pixels);
    } else if (pixels) {
        std::copy_n(static_cast<const uint8_t*>(pixels), byteCount(), owned_.begin());
    }
}

cmmPixelBuffer_t cmmPixelBuffer_t::slice(uint32_t firstRow, uint32_t rows) const {
    cmmPixelBuffer_t view;
    view.channels_ = channels_;
    view.sampleSize_ = sampleSize_;
    view.width_ = width_;
    view.rows_ = rows;
    view.pixelBytes_ = pixelBytes_;
    view.rowBytes_ = rowBytes_;
    view.order_ = order_;
    view.positions_ = positions_;
    // The view borrows even from an owning buffer, so it must not outlive it, and writing through
    // it changes the original's pixels. The caller keeps the rows within the buffer.
    view.borrowed_ = const_cast<uint8_t*>(pixels()) + rowBytes_ * firstRow;
    return view;
}

void cmmPixelBuffer_t::_writeGeometry(cmmStream& stream) const {
    // Strides go out in samples, not bytes, which is why write insists on a row stride that
    // divides evenly.
    stream.write<uint32_t>(channels_, width_, rows_, sampleSize_, pixelBytes_ / sampleSize_, rowBytes_ / sampleSize_);
    stream.writeBytes(std::span(positions_).first(channels_));
}

cmmDigest_t cmmPixelBuffer_t::digest() const {
    cmmMd5Stream stream;
    _writeGeometry(stream);
    return stream.digest();
}

void cmmPixelBuffer_t::write(cmmStream& stream) const {
    cmmRequire(channels_ <= kStoredOrderSize && rowBytes_ % sampleSize_ == 0 && (pixels() || byteCount() == 0),
               cmmStatus_t::BadArgument);
    stream.write<uint32_t>(kCmmMaker, kTypeCode);
    _writeGeometry(stream);
    // Pads the channel positions to their fixed length and adds the reserved block, whose first
    // word read expects to be zero.
    stream.writeZeros(kStoredOrderSize - channels_ + kStoredReservedSize);
    if (sampleSize_ == 2) {
        stream.writeTyped<uint16_t>({reinterpret_cast<const uint16_t*>(pixels()), byteCount() / 2});
    } else {
        stream.writeBytes({pixels(), byteCount()});
    }
}

cmmPixelBuffer_t cmmPixelBuffer_t::read(cmmStream& stream) {
    cmmRequire(stream.read<uint32_t>() == kCmmMaker && stream.read<uint32_t>() == kTypeCode, cmmStatus_t::BadMagic);
    const auto [channels, width, rows, sampleSize, pixelStride, rowStride] = [&stream] {
        std::array<uint32_t, 6> words;
        stream.readTyped<uint32_t>(words);
        return words;
    }();
    std::array<uint8_t, kStoredOrderSize> order;
    stream.readBytes(order);
    for (uint8_t& offset : order) {
        // Positions were stored in samples, but the constructor expects byte offsets and divides
        // again: position 2 of 2-byte samples becomes 4, then 2. Entries beyond the channel count
        // are never looked at.
        offset = static_cast<uint8_t>(offset * sampleSize);
    }
    cmmRequire(stream.read<uint32_t>() == 0, cmmStatus_t::BadMagic);
    stream.skip(kStoredReservedSize - 4);

    const cmmPixelGeometry_t geometry{
        channels, width, rows, sampleSize, pixelStride * sampleSize, rowStride * sampleSize, order};
    // A temporary buffer without pixels checks the geometry and works out the byte count. A header
    // that promises more than the stream holds is thus refused before any memory is allocated for
    // it.
    cmmRequire(cmmPixelBuffer_t(geometry).byteCount() <= stream.remaining(), cmmStatus_t::ReadPastEnd);
    cmmPixelBuffer_t buffer = owning(geometry);
    if (buffer.sampleSize_ == 2) {
        stream.readTyped<uint16_t>({reinterpret_cast<uint16_t*>(buffer.pixels()), buffer.byteCount() / 2});
    } else {
        stream.readBytes(buffer.owned_);
    }
    return buffer;
}
