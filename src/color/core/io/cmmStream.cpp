/*
 * Keeps one raw position per stream and funnels the public reads and writes into readAt and
 * writeAt, which the derived streams override. Reads are checked against size() here, before
 * readAt; the limit on writes is left to writeAt, since some streams grow. position_ moves only
 * after a transfer succeeds, so a failed one leaves it in place.
 */
#include "color/core/io/cmmStream.h"

#include <utility>

size_t cmmStream::readSome(std::span<uint8_t> buffer) {
    const size_t count = std::min<uint64_t>(buffer.size(), remaining());
    cmmRequire(count > 0 || buffer.empty(), cmmStatus_t::ReadPastEnd);
    readBytes(buffer.first(count));
    return count;
}

void cmmStream::readBytes(std::span<uint8_t> buffer) {
    cmmRequire(buffer.size() <= remaining(), cmmStatus_t::ReadPastEnd);
    if (!buffer.empty()) {
        readAt(position_, buffer);
        position_ += buffer.size();
    }
}

void cmmStream::writeBytes(std::span<const uint8_t> bytes) {
    // An empty write after a seek beyond the end must not make a buffer grow.
    if (!bytes.empty()) {
        writeAt(position_, bytes);
        position_ += bytes.size();
    }
}

void cmmStream::writeText(std::string_view text) {
    writeBytes({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
}

void cmmStream::writeZeros(size_t count) { writeBytes(std::vector<uint8_t>(count)); }

void cmmStream::seek(int64_t offset, cmmWhence_t whence) {
    // A negative offset wraps, and the unsigned addition wraps back: -4 from 10 gives 6. With
    // BackFromEnd a positive offset counts backwards and stops at raw position 0.
    const auto distance = static_cast<uint64_t>(offset);
    switch (whence) {
        case cmmWhence_t::Start: position_ = base_ + distance; break;
        case cmmWhence_t::Current: position_ += distance; break;
        case cmmWhence_t::BackFromEnd: position_ = size() - std::min(distance, size()); break;
    }
}

uint64_t cmmStream::setBase(uint64_t base) { return std::exchange(base_, base); }

void cmmStream::readAt(uint64_t, std::span<uint8_t>) { throw cmmError(cmmStatus_t::ReadPastEnd); }

void cmmStream::writeAt(uint64_t, std::span<const uint8_t>) { throw cmmError(cmmStatus_t::WritePastEnd); }

cmmMemStream cmmMemStream::writable(std::span<uint8_t> bytes) {
    cmmMemStream stream(bytes);
    stream.writable_ = bytes;
    return stream;
}

void cmmMemStream::readAt(uint64_t position, std::span<uint8_t> buffer) {
    std::ranges::copy(readable_.subspan(position, buffer.size()), buffer.begin());
}

void cmmMemStream::writeAt(uint64_t position, std::span<const uint8_t> bytes) {
    cmmRequire(!writable_.empty() && bytes.size() <= remaining(), cmmStatus_t::WritePastEnd);
    std::ranges::copy(bytes, writable_.data() + position);
}

void cmmBufferStream::writeAt(uint64_t position, std::span<const uint8_t> bytes) {
    // A gap left by seeking fills with zeros: 2 bytes at position 10 of a 4-byte buffer make 12,
    // with bytes 4 to 9 zero.
    bytes_.resize(std::max(bytes_.size(), position + bytes.size()));
    std::ranges::copy(bytes, bytes_.data() + position);
}

void cmmCountStream::writeAt(uint64_t position, std::span<const uint8_t> bytes) {
    highWater_ = std::max(highWater_, position + bytes.size());
}

cmmSubStream::cmmSubStream(cmmStream& parent, uint32_t offset, uint32_t length) : parent_(parent), offset_(offset) {
    parent.seek(offset);
    length_ = std::min<uint64_t>(length, parent.remaining());
}

void cmmSubStream::readAt(uint64_t position, std::span<uint8_t> buffer) {
    // Other users of the parent may move its position, so it is set anew before each transfer. The
    // offset counts from the parent's base, which must therefore stay the same.
    parent_.seek(static_cast<int64_t>(offset_ + position));
    parent_.readBytes(buffer);
}

void cmmSubStream::writeAt(uint64_t position, std::span<const uint8_t> bytes) {
    const size_t fitting = std::min<uint64_t>(bytes.size(), remaining());
    parent_.seek(static_cast<int64_t>(offset_ + position));
    // What fits goes to the parent before the throw, unlike in cmmMemStream.
    parent_.writeBytes(bytes.first(fitting));
    cmmRequire(fitting == bytes.size(), cmmStatus_t::WritePastEnd);
}
