#pragma once

#include <cstdint>
#include <memory>

#include "common/cmnFlags.h"
#include "platform/palFile.h"

enum class cmnStreamError : uint32_t {
    None = 0,
    Invalid = 1,
    Unsupported = 4,
    NoMemory = 5,
    Access = 7,
    Aborted = 8,
    Io = 9,
    NoLink = 11,
};

enum class cmnStreamState : uint32_t {
    End = 0x1,
    WholeContent = 0x2,  // everything is there now, as opposed to still being spooled
    Failed = 0x4,        // for good: every further read, peek, write and seek is refused
    LastPiece = 0x8,     // the next piece that a piece stream creates is its part's last
    RandomAccess = 0x10,
};
CMN_FLAGS(cmnStreamState)

enum class cmnStreamAccess : uint32_t {
    Read = 0x1,
    Write = 0x2,
    Random = 0x4,
    NoWalk = 0x10,  // do not search the archive for pieces that have not arrived
};
CMN_FLAGS(cmnStreamAccess)
using cmnStreamAccessFlags = cmnFlags<cmnStreamAccess>;

using cmnSeekOrigin = palSeekOrigin;

// A source or sink of bytes, used by one thread at a time. Streams stack: each holds the one below through a
// cmnStreamRef (cmnBorrow() makes one for a stream that outlives the stack).
//
// An operation that fails answers false or -1 and leaves its reason in error(); one that a class does not override
// fails as unsupported. Reads and writes may be short; a read of 0 bytes means that there is no more for now.
class cmnStream {
public:
    static constexpr size_t kCopyChunk = 32768;

    virtual ~cmnStream() = default;
    cmnStream(const cmnStream&) = delete;
    cmnStream& operator=(const cmnStream&) = delete;

    virtual bool read(void* buffer, size_t length, size_t& got);
    // Like read(), but the position stays.
    virtual bool peek(void* buffer, size_t length, size_t& got);
    virtual bool write(const void* buffer, size_t length, size_t& written);
    // Answers the new position, or -1.
    virtual int64_t seek(int64_t offset, cmnSeekOrigin origin);
    virtual uint64_t tell() const { return position_; }
    virtual bool sizeGet(uint64_t& size);
    virtual bool flush() { return true; }
    virtual bool close();

    // A file stream lets go of its handle while nobody holds it.
    virtual bool hold() { return true; }
    virtual bool unhold() { return true; }
    // Moves an interleaved part on to its next piece, looking at no more than `stepLimit` archive members.
    virtual bool pieceNext(uint32_t stepLimit);

    // Reads until `length` bytes have come or there are no more.
    bool readFully(void* buffer, size_t length, size_t& got);
    // All of `length` bytes, or false.
    bool readExact(void* buffer, size_t length);
    bool writeAll(const void* buffer, size_t length);
    bool seekTo(uint64_t position);
    // Writes `count` bytes of the source to this stream; for 0, all that it has.
    bool copyFrom(cmnStream& source, uint64_t count = 0, size_t chunkSize = kCopyChunk);

    void abort() { fail(cmnStreamError::Aborted); }
    void markLastPiece() { state_.set(cmnStreamState::LastPiece); }

    cmnStreamError error() const { return error_; }
    cmnFlags<cmnStreamState> state() const { return state_; }
    cmnStreamAccessFlags access() const { return access_; }
    bool failed() const { return state_.has(cmnStreamState::Failed); }
    bool atEnd() const { return state_.has(cmnStreamState::End); }

protected:
    explicit cmnStream(cmnStreamAccessFlags access, cmnFlags<cmnStreamState> state = {})
        : state_(state), access_(access) {}

    // Each notes why an operation did not succeed, and answers false: for this operation only, for good, or as
    // the stream below did.
    bool refuse(cmnStreamError error);
    bool fail(cmnStreamError error);
    bool failLike(const cmnStream& other);
    // Whether the stream has not failed and has this access; notes the reason if not.
    bool allows(cmnStreamAccess access);
    // Where a seek from these two positions would land; -1 when that is negative or overflows.
    static int64_t seekTarget(int64_t offset, cmnSeekOrigin origin, uint64_t position, uint64_t size);
    // The seek of a stream that is nothing but a position in `size` bytes.
    int64_t seekWithin(int64_t offset, cmnSeekOrigin origin, uint64_t size);

    cmnStreamError error_ = cmnStreamError::None;
    cmnFlags<cmnStreamState> state_;
    cmnStreamAccessFlags access_;
    uint64_t position_ = 0;
};

using cmnStreamRef = std::shared_ptr<cmnStream>;

// A stream that stands on another.
class cmnStreamLinked : public cmnStream {
public:
    const cmnStreamRef& getLink() const { return link_; }
    bool pieceNext(uint32_t stepLimit) override;

protected:
    cmnStreamLinked(cmnStreamRef link, cmnStreamAccessFlags access);

    // Takes over the link's state, less its end, and starts at position 0. Throws when the two streams have no
    // access in common. The link may be null.
    void _setLink(cmnStreamRef link);
    // allows(), and there is a link.
    bool linkAllows(cmnStreamAccess access);

    cmnStreamRef link_;
};
