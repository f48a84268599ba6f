/*
 * Serves a byte vector as a stream of which only the first arrived_ bytes can be read so far.
 * position_ must not pass arrived_, or the subtraction in peek() would wrap.
 */
#include "support/package/testTrickleStream.h"

#include <algorithm>

testTrickleStream::testTrickleStream(std::vector<uint8_t> bytes, const Options& options)
    : cmnStream(cmnStreamAccess::Read),
      bytes_(std::move(bytes)),
      chunk_(options.chunk),
      arrived_(std::min(options.arrived, bytes_.size())) {
    state_.set(cmnStreamState::RandomAccess, options.seekable);
}

bool testTrickleStream::arrive(size_t count) {
    count = std::min(count, bytes_.size() - arrived_);
    arrived_ += count;
    return count > 0;
}

bool testTrickleStream::peek(void* buffer, size_t length, size_t& got) {
    // With 6 bytes arrived, a chunk of 4 and position 3, a request for 8 gets 3. Having nothing to
    // deliver yet is a success with got at 0.
    got = failed() ? 0 : std::min({length, chunk_, size_t(arrived_ - position_)});
    std::copy_n(bytes_.data() + position_, got, static_cast<uint8_t*>(buffer));
    return !failed();
}

bool testTrickleStream::read(void* buffer, size_t length, size_t& got) {
    const bool ok = peek(buffer, length, got);
    position_ += got;
    furthest_ = std::max(furthest_, position_);
    // End stands for the end of the data, not of what has arrived, so running dry does not set it.
    state_.set(cmnStreamState::End, position_ == bytes_.size());
    return ok;
}

int64_t testTrickleStream::seek(int64_t offset, cmnSeekOrigin origin) {
    return state_.has(cmnStreamState::RandomAccess) ? seekWithin(offset, origin, arrived_)
                                                    : cmnStream::seek(offset, origin);
}
