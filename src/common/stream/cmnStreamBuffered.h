#pragma once

#include <span>

#include "common/stream/cmnStream.h"

// A buffer over a link, for reading or for writing. Reads are short only when the link has no more, and writes
// never; a transfer larger than the buffer goes past it. A seek within the buffered bytes does not reach the link.
// close() writes what is pending, and closes the link if nobody else holds it; destruction does neither.
class cmnStreamBuffered : public cmnStreamLinked {
public:
    cmnStreamBuffered(cmnStreamRef link, cmnStreamAccessFlags access, size_t bufferSize);

    bool read(void* buffer, size_t length, size_t& got) override;
    // Delivers at most the buffer's size.
    bool peek(void* buffer, size_t length, size_t& got) override;
    bool write(const void* buffer, size_t length, size_t& written) override;
    int64_t seek(int64_t offset, cmnSeekOrigin origin) override;
    bool sizeGet(uint64_t& size) override { return link_->sizeGet(size) || failLike(*link_); }
    bool flush() override;
    bool close() override;

protected:
    // The unread bytes of a read buffer; the room left in a write buffer.
    std::span<const uint8_t> unread() const { return {buffer_.get() + begin_, end_ - begin_}; }
    std::span<uint8_t> room() { return {buffer_.get() + end_, capacity_ - end_}; }
    // Each moves the position on: over unread bytes, and over bytes that were put into the room.
    void consume(size_t count);
    void commit(size_t count);

    bool _bufferFill();
    bool _bufferFlush();

private:
    bool readLink(uint8_t* buffer, size_t length, size_t& got);

    size_t capacity_;
    std::unique_ptr<uint8_t[]> buffer_;
    size_t begin_ = 0, end_ = 0;
    bool pendingWrite_ = false;
};
