/*
 * Serves streams from memory: a fixed block, a platform resource, or a vector that grows. The
 * first two share block_, which points at the caller's bytes, at owned_ or at the loaded resource.
 * In each kind peek() does the copying, and read() calls it and then moves position_.
 * cmnStreamDrain() reads the rest of another stream into a vector, which a cmnStreamMem can then
 * own.
 */
#include "common/stream/cmnStreamMem.h"

#include <algorithm>

#include "common/cmnException.h"

namespace {

constexpr auto kInMemory = cmnStreamState::WholeContent | cmnStreamState::RandomAccess;

// The position must not exceed the block's size, or the subtraction wraps and no longer bounds the
// count.
size_t copyOut(std::span<const uint8_t> block, uint64_t position, void* buffer, size_t length) {
    const size_t count = std::min<size_t>(length, block.size() - position);
    std::copy_n(block.data() + position, count, static_cast<uint8_t*>(buffer));
    return count;
}

}  // namespace

std::vector<uint8_t> cmnStreamDrain(cmnStream& source) {
    // A size may be a hostile archive's claim, so memory is taken only as fast as bytes arrive.
    constexpr uint64_t kLargestFirstBlock = 16 << 20;

    uint64_t size = 0;
    const bool sized = source.sizeGet(size) && size > 0;
    // A position at or past the size leaves nothing to read and gives an empty result instead of
    // wrapping. A size of 0 counts as unknown, and the loop then runs until a read comes up short.
    const uint64_t expected = sized ? size - std::min(size, source.tell()) : UINT64_MAX;
    std::vector<uint8_t> bytes;
    // After the first block, each step asks for as much as has already arrived, which doubles the
    // total. A source of 40 MiB is read as 16, 16 and 8 MiB.
    for (uint64_t step = sized ? kLargestFirstBlock : cmnStream::kCopyChunk; bytes.size() < expected;
         step = bytes.size()) {
        const size_t have = bytes.size();
        const auto wanted = size_t(std::min(step, expected - have));
        // Reserving first asks for just what is wanted; resize() alone may take more capacity than
        // that.
        bytes.reserve(have + wanted);
        bytes.resize(have + wanted);
        size_t got = 0;
        // A short read breaks the promise of a known size, but is the normal end of a source
        // without one.
        if (!source.readFully(bytes.data() + have, wanted, got) || (sized && got < wanted)) {
            throw cmnException("cmnStreamMem::cmnStreamMem", "ctor failed");
        }
        if (got < wanted) {
            bytes.resize(have + got);
            bytes.shrink_to_fit();
            break;
        }
    }
    return bytes;
}

// Read access is what keeps write() off the constant bytes behind the cast.
cmnStreamMem::cmnStreamMem(const void* data, size_t size)
    : cmnStreamMem(const_cast<void*>(data), size, cmnStreamAccess::Read) {}

cmnStreamMem::cmnStreamMem(void* data, size_t size, cmnStreamAccessFlags access)
    : cmnStream(access, kInMemory), block_(static_cast<uint8_t*>(data), size) {}

// owned_ is declared before block_, so it is filled by the time block_ is pointed at it. Swapping
// the two members would break this.
cmnStreamMem::cmnStreamMem(std::vector<uint8_t> bytes, cmnStreamAccessFlags access)
    : cmnStream(access, kInMemory), owned_(std::move(bytes)), block_(owned_) {}

cmnStreamMem::cmnStreamMem(cmnStream& source)
    : cmnStream(cmnStreamAccess::Read), owned_(cmnStreamDrain(source)), block_(owned_) {}

// The cast drops const, so a subclass that sets constant bytes must keep write() away from them,
// as cmnStreamResource does.
void cmnStreamMem::setBlock(std::span<const uint8_t> block) {
    block_ = {const_cast<uint8_t*>(block.data()), block.size()};
}

bool cmnStreamMem::peek(void* buffer, size_t length, size_t& got) {
    const bool ok = allows(cmnStreamAccess::Read);
    got = ok ? copyOut(block_, position_, buffer, length) : 0;
    return ok;
}

bool cmnStreamMem::read(void* buffer, size_t length, size_t& got) {
    // This call is virtual, which is how a resource gets loaded by read() without overriding it.
    const bool ok = peek(buffer, length, got);
    position_ += got;
    return ok;
}

bool cmnStreamMem::write(const void* buffer, size_t length, size_t& written) {
    written = 0;
    if (!allows(cmnStreamAccess::Write)) {
        return false;
    }
    // A write that does not fit is cut short and still succeeds: with 3 bytes left, a write of 8
    // gives written = 3.
    written = std::min<size_t>(length, block_.size() - position_);
    std::copy_n(static_cast<const uint8_t*>(buffer), written, block_.data() + position_);
    position_ += written;
    return true;
}

int64_t cmnStreamMem::seek(int64_t offset, cmnSeekOrigin origin) { return seekWithin(offset, origin, block_.size()); }

bool cmnStreamMem::sizeGet(uint64_t& size) {
    size = block_.size();
    return true;
}

cmnStreamResource::cmnStreamResource(palModule module, cmnStringView name, cmnStringView type)
    : cmnStreamMem(nullptr, 0), module_(module), name_(name), type_(type) {}

bool cmnStreamResource::load() {
    // loaded_ is set only on success, so after a failed lookup the next call tries again.
    if (!loaded_) {
        std::span<const uint8_t> resource;
        if (palResourceLoad(module_, type_.c_str(), name_.c_str(), resource) != kPalOk) {
            return fail(cmnStreamError::Io);
        }
        setBlock(resource);
        loaded_ = true;
    }
    return true;
}

bool cmnStreamResource::peek(void* buffer, size_t length, size_t& got) {
    got = 0;
    return load() && cmnStreamMem::peek(buffer, length, got);
}

bool cmnStreamResource::write(const void* buffer, size_t length, size_t& written) {
    // Goes round cmnStreamMem::write(), which would copy into the block.
    return cmnStream::write(buffer, length, written);
}

int64_t cmnStreamResource::seek(int64_t offset, cmnSeekOrigin origin) {
    // The block's size bounds the seek and is 0 before loading, so load() has to come first.
    return load() ? cmnStreamMem::seek(offset, origin) : -1;
}

cmnStreamVector::cmnStreamVector() : cmnStream(cmnStreamAccess::Read | cmnStreamAccess::Write, kInMemory) {}

bool cmnStreamVector::peek(void* buffer, size_t length, size_t& got) {
    got = failed() ? 0 : copyOut(bytes_, position_, buffer, length);
    return !failed();
}

bool cmnStreamVector::read(void* buffer, size_t length, size_t& got) {
    const bool ok = peek(buffer, length, got);
    position_ += got;
    // End is set by a read that delivers nothing, not by one that is merely short. With 5 bytes
    // left, a read of 8 gives 5, and the next read sets End.
    if (got == 0 && length > 0) {
        state_.set(cmnStreamState::End);
    }
    return ok;
}

bool cmnStreamVector::write(const void* buffer, size_t length, size_t& written) {
    written = 0;
    if (failed()) {
        return false;
    }
    // Overwriting in the middle keeps the tail: of 10 bytes, a write of 4 at position 2 leaves 10,
    // and one at position 8 makes 12. Growth may move the bytes, so pointers into bytes() do not
    // outlast a write.
    bytes_.resize(std::max<size_t>(bytes_.size(), position_ + length));
    std::copy_n(static_cast<const uint8_t*>(buffer), length, bytes_.data() + position_);
    position_ += length;
    written = length;
    return true;
}

int64_t cmnStreamVector::seek(int64_t offset, cmnSeekOrigin origin) {
    state_.clear(cmnStreamState::End);
    return seekWithin(offset, origin, bytes_.size());
}

bool cmnStreamVector::sizeGet(uint64_t& size) {
    size = bytes_.size();
    return true;
}
