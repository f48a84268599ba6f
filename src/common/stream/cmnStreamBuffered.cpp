/*
 * Gathers small transfers into one block so that the link gets fewer calls. For a reader, begin_
 * and end_ bound the unread bytes; a writer leaves begin_ at 0 and fills up to end_. position_ is
 * where the user stands, which differs from the link's own position by what is unread or pending.
 * Reads fill the block and consume it, writes commit to it and flush it, and seek() flushes before
 * it looks at the block.
 */
#include "common/stream/cmnStreamBuffered.h"

#include <algorithm>
#include <cstring>

namespace {

// Whatever the settings say, a signature or a few characters must fit.
constexpr size_t kSmallestBuffer = 16;

}  // namespace

cmnStreamBuffered::cmnStreamBuffered(cmnStreamRef link, cmnStreamAccessFlags access, size_t bufferSize)
    : cmnStreamLinked(std::move(link), access),
      capacity_(std::max(bufferSize, kSmallestBuffer)),
      buffer_(std::make_unique_for_overwrite<uint8_t[]>(capacity_)) {}

void cmnStreamBuffered::consume(size_t count) {
    begin_ += count;
    position_ += count;
}

// pendingWrite_ is what makes _bufferFlush() send the block, so a subclass that puts bytes into
// room() must commit them here.
void cmnStreamBuffered::commit(size_t count) {
    end_ += count;
    position_ += count;
    pendingWrite_ = true;
}

// A short read alone does not set End; the link must also say that it is at its end. position_ is
// left to the caller, since bytes that only reach the buffer have not been read by the user yet.
bool cmnStreamBuffered::readLink(uint8_t* buffer, size_t length, size_t& got) {
    if (!link_->readFully(buffer, length, got)) {
        return failLike(*link_);
    }
    if (got < length && link_->atEnd()) {
        state_.set(cmnStreamState::End);
    }
    return true;
}

bool cmnStreamBuffered::_bufferFill() {
    if (!linkAllows(cmnStreamAccess::Read)) {
        return false;
    }
    // The unread bytes move to the front, which makes the room as large as it can be and lets a
    // split character join up with the bytes that follow.
    std::memmove(buffer_.get(), buffer_.get() + begin_, end_ - begin_);
    end_ -= begin_;
    begin_ = 0;
    size_t got = 0;
    const bool ok = readLink(room().data(), room().size(), got);
    end_ += got;
    return ok;
}

bool cmnStreamBuffered::_bufferFlush() {
    if (!link_) {
        return refuse(cmnStreamError::NoLink);
    }
    if (!pendingWrite_) {
        return true;
    }
    if (failed()) {
        return false;
    }
    // Nobody knows how much of a failed write arrived, so it cannot be tried again.
    if (!link_->writeAll(buffer_.get(), end_)) {
        return fail(link_->error());
    }
    end_ = 0;
    pendingWrite_ = false;
    return true;
}

bool cmnStreamBuffered::peek(void* buffer, size_t length, size_t& got) {
    got = 0;
    if (!linkAllows(cmnStreamAccess::Read) || (unread().size() <= length && !_bufferFill())) {
        return false;
    }
    got = std::min(length, unread().size());
    std::copy_n(unread().data(), got, static_cast<uint8_t*>(buffer));
    return true;
}

bool cmnStreamBuffered::read(void* buffer, size_t length, size_t& got) {
    got = 0;
    if (!linkAllows(cmnStreamAccess::Read)) {
        return false;
    }
    auto* const out = static_cast<uint8_t*>(buffer);
    const auto deliverBuffered = [&] {
        const size_t count = std::min(length - got, unread().size());
        std::copy_n(unread().data(), count, out + got);
        consume(count);
        got += count;
    };
    deliverBuffered();
    if (got == length) {
        return true;
    }
    // One fill is enough here, as the buffer is empty and holds more than is still wanted. With a
    // capacity of 16 and 5 bytes unread, a read of 12 fills the buffer for its last 7, and a read
    // of 30 fetches its last 25 straight from the link.
    if (length - got < capacity_) {
        const bool ok = _bufferFill();
        deliverBuffered();
        return ok;
    }
    begin_ = end_ = 0;
    size_t direct = 0;
    const bool ok = readLink(out + got, length - got, direct);
    got += direct;
    position_ += direct;
    return ok;
}

bool cmnStreamBuffered::write(const void* buffer, size_t length, size_t& written) {
    written = 0;
    // Pending bytes go out first, or a direct write would overtake them. With a capacity of 16 and
    // 10 bytes pending, a write of 8 flushes the 10 and is then buffered itself.
    if (!linkAllows(cmnStreamAccess::Write) || (length > room().size() && !_bufferFlush())) {
        return false;
    }
    if (length <= room().size()) {
        std::copy_n(static_cast<const uint8_t*>(buffer), length, room().data());
        commit(length);
    } else if (link_->writeAll(buffer, length)) {
        position_ += length;
    } else {
        return fail(link_->error());
    }
    written = length;
    return true;
}

int64_t cmnStreamBuffered::seek(int64_t offset, cmnSeekOrigin origin) {
    if (failed() || !_bufferFlush()) {
        return -1;
    }
    // The link may be ahead of the user by the unread bytes, so a relative offset is resolved here
    // and not by the link.
    if (origin == cmnSeekOrigin::Current) {
        offset = std::max<int64_t>(0, seekTarget(offset, origin, position_, 0));
        origin = cmnSeekOrigin::Start;
    }
    // A flushed write buffer is empty, so end_ > 0 means bytes that were read. With 16 bytes
    // buffered from position 0 and 10 consumed, bufferStart is 0 and a seek to 4 just sets begin_
    // to 4. A seek to 16 is still inside and leaves nothing unread.
    const uint64_t bufferStart = position_ - begin_;
    if (origin == cmnSeekOrigin::Start && end_ > 0 && offset >= 0 && uint64_t(offset) >= bufferStart &&
        uint64_t(offset) - bufferStart <= end_) {
        begin_ = size_t(uint64_t(offset) - bufferStart);
        position_ = uint64_t(offset);
        return offset;
    }
    const uint64_t linkPosition = link_->tell();
    const int64_t answer = link_->seek(offset, origin);
    if (answer < 0) {
        failLike(*link_);
        // A link that seeks by reading has moved even so, and the buffered bytes go on from where it was.
        if (link_->tell() != linkPosition && !link_->seekTo(linkPosition)) {
            fail(error_);
        }
        return answer;
    }
    begin_ = end_ = 0;
    position_ = uint64_t(answer);
    state_.clear(cmnStreamState::End);
    return answer;
}

bool cmnStreamBuffered::flush() { return _bufferFlush() && (link_->flush() || failLike(*link_)); }

bool cmnStreamBuffered::close() {
    if (!link_) {
        return true;
    }
    // An earlier failure makes close() fail for a writer, whose bytes may be missing, but not for
    // a reader.
    bool ok = _bufferFlush() && !(failed() && access_.has(cmnStreamAccess::Write));
    if (link_.use_count() == 1 && !link_->close() && ok) {
        ok = failLike(*link_);
    }
    link_.reset();
    return ok;
}
