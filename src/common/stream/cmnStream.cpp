/*
 * Supplies the defaults of a stream and the helpers that are built on its virtual read, write and
 * seek. Operations that a class leaves alone are refused as unsupported, without harm to the
 * stream. Errors pass through refuse() and fail(), which differ in whether the Failed state is
 * set. A linked stream adds a stream below, from which it takes its state.
 */
#include "common/stream/cmnStream.h"

#include "common/cmnException.h"

bool cmnStream::read(void*, size_t, size_t& got) {
    got = 0;
    return refuse(cmnStreamError::Unsupported);
}

bool cmnStream::peek(void*, size_t, size_t& got) {
    got = 0;
    return refuse(cmnStreamError::Unsupported);
}

bool cmnStream::write(const void*, size_t, size_t& written) {
    written = 0;
    return refuse(cmnStreamError::Unsupported);
}

int64_t cmnStream::seek(int64_t, cmnSeekOrigin) {
    refuse(cmnStreamError::Unsupported);
    return -1;
}

bool cmnStream::sizeGet(uint64_t&) { return refuse(cmnStreamError::Unsupported); }

bool cmnStream::close() {
    state_.clear(cmnStreamState::LastPiece);
    state_.set(cmnStreamState::End);
    return true;
}

bool cmnStream::pieceNext(uint32_t) { return false; }

bool cmnStream::readFully(void* buffer, size_t length, size_t& got) {
    for (got = 0; got < length;) {
        size_t count = 0;
        const bool ok = read(static_cast<uint8_t*>(buffer) + got, length - got, count);
        // Counted before the result is checked, so that got includes bytes that came along with a
        // failure. Running dry answers true with got below length, which is what readExact()
        // checks for.
        got += count;
        if (!ok || count == 0) {
            return ok;
        }
    }
    return true;
}

bool cmnStream::readExact(void* buffer, size_t length) {
    size_t got = 0;
    return readFully(buffer, length, got) && got == length;
}

bool cmnStream::writeAll(const void* buffer, size_t length) {
    for (size_t done = 0, count = 0; done < length; done += count) {
        if (!write(static_cast<const uint8_t*>(buffer) + done, length - done, count)) {
            return false;
        }
        if (count == 0) {
            // A sink that accepts nothing would keep this loop going forever, so it is made to
            // fail for good.
            return fail(cmnStreamError::Io);
        }
    }
    return true;
}

bool cmnStream::seekTo(uint64_t position) {
    // A position above INT64_MAX would turn negative in the cast.
    return position <= INT64_MAX && seek(int64_t(position), cmnSeekOrigin::Start) == int64_t(position);
}

bool cmnStream::copyFrom(cmnStream& source, uint64_t count, size_t chunkSize) {
    if (failed()) {
        return false;
    }
    if (source.failed()) {
        return refuse(source.error());
    }
    if (chunkSize == 0) {
        return refuse(cmnStreamError::Invalid);
    }
    try {
        const auto chunk = std::make_unique_for_overwrite<uint8_t[]>(chunkSize);
        for (uint64_t left = count ? count : UINT64_MAX; left > 0;) {
            size_t got = 0;
            // For 100 bytes in chunks of 64 this asks for 64 and then 36, so the source is not
            // read beyond count.
            if (!source.read(chunk.get(), size_t(std::min<uint64_t>(left, chunkSize)), got)) {
                return refuse(source.error());
            }
            if (got == 0) {
                // A source that runs dry is a success only when everything was asked for; with a
                // count, bytes are missing, though those that came have been written.
                return count == 0;
            }
            if (!writeAll(chunk.get(), got)) {
                return false;
            }
            left -= got;
        }
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

bool cmnStream::refuse(cmnStreamError error) {
    error_ = error;
    return false;
}

bool cmnStream::fail(cmnStreamError error) {
    state_.set(cmnStreamState::Failed);
    return refuse(error);
}

bool cmnStream::failLike(const cmnStream& other) {
    return other.failed() ? fail(other.error()) : refuse(other.error());
}

bool cmnStream::allows(cmnStreamAccess access) {
    // The failure is tested first, so a failed stream keeps its original error instead of having
    // it replaced by Access.
    return !failed() && (access_.has(access) || refuse(cmnStreamError::Access));
}

int64_t cmnStream::seekTarget(int64_t offset, cmnSeekOrigin origin, uint64_t position, uint64_t size) {
    const uint64_t base = origin == cmnSeekOrigin::Start ? 0 : origin == cmnSeekOrigin::Current ? position : size;
    int64_t target = 0;
    // The builtin adds as if without limits and then checks that the sum fits: from position 10,
    // an offset of -4 gives 6, and -11 gives -1.
    return __builtin_add_overflow(base, offset, &target) || target < 0 ? -1 : target;
}

int64_t cmnStream::seekWithin(int64_t offset, cmnSeekOrigin origin, uint64_t size) {
    if (failed()) {
        return -1;
    }
    const int64_t target = seekTarget(offset, origin, position_, size);
    // Landing exactly on size is allowed; that is the end. A refused seek leaves position_ alone.
    if (target < 0 || uint64_t(target) > size) {
        refuse(cmnStreamError::Invalid);
        return -1;
    }
    position_ = uint64_t(target);
    return target;
}

cmnStreamLinked::cmnStreamLinked(cmnStreamRef link, cmnStreamAccessFlags access) : cmnStream(access) {
    // The base class must have set access_ by now, as it is compared with the link's.
    _setLink(std::move(link));
}

bool cmnStreamLinked::pieceNext(uint32_t stepLimit) { return link_ && link_->pieceNext(stepLimit); }

void cmnStreamLinked::_setLink(cmnStreamRef link) {
    // Dropped before the check, so a throw leaves the stream without a link rather than with the
    // old one.
    link_.reset();
    if (!link) {
        return;
    }
    if (!link->access().has(access_)) {
        throw cmnException("cmnStreamLinked::_setLink", "Incompatible access modes; lam: %u, acm: %u",
                           link->access().bits(), access_.bits());
    }
    link_ = std::move(link);
    // Read through link_, as link is empty after the move. A failed link makes this stream failed
    // too.
    state_ = link_->state().without(cmnStreamState::End);
    position_ = 0;
}

bool cmnStreamLinked::linkAllows(cmnStreamAccess access) {
    return !failed() && (link_ || refuse(cmnStreamError::NoLink)) && allows(access);
}
