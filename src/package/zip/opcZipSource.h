#pragma once

#include <vector>

#include "common/cmnByteView.h"
#include "common/stream/cmnStream.h"

// Bytes addressed by offset: an archive, a backing store or one member in memory. Readers share it and keep their
// own positions. It holds a window on the stream, and reads ahead only as far as it is told to, because reading a
// spool waits for bytes that have not been written yet. Over a stream that cannot seek, the offsets asked for must
// not decrease.
class opcZipSource {
public:
    static constexpr size_t kSmallRead = 4096;
    static constexpr size_t kLargeRead = 65536;

    explicit opcZipSource(cmnStreamRef stream) : stream_(std::move(stream)) {}
    explicit opcZipSource(std::vector<uint8_t> bytes) : window_(std::move(bytes)), filled_(window_.size()) {}

    bool canSeek() const { return !stream_ || stream_->state().has(cmnStreamState::RandomAccess); }

    // The bytes from `offset` on that are at hand, valid until the next call: at least `needed` of them unless the
    // source ends or fails first. If it has to read, it asks the stream for `wanted`.
    cmnByteView view(uint64_t offset, size_t needed, size_t wanted = kSmallRead);
    // Copies up to `length` bytes and answers how many; none means the end or a failure. `readAhead` is as `wanted`.
    size_t read(uint64_t offset, uint8_t* buffer, size_t length, size_t readAhead);
    // Why the last view() or read() fell short; None if the source simply ended.
    cmnStreamError error() const { return error_; }
    // The end of the farthest byte that has been read from the stream.
    uint64_t reach() const { return reach_; }

    // For backing stores, which start empty.
    bool append(cmnByteView bytes);
    uint64_t appended() const { return appended_; }

private:
    cmnByteView atHand(uint64_t offset) const;
    size_t fetch(uint64_t offset, uint8_t* buffer, size_t needed, size_t wanted);
    bool moveTo(uint64_t offset);

    cmnStreamRef stream_;
    std::vector<uint8_t> window_;
    size_t filled_ = 0;
    uint64_t windowOffset_ = 0;
    uint64_t appended_ = 0;
    uint64_t reach_ = 0;
    cmnStreamError error_ = cmnStreamError::None;
};
