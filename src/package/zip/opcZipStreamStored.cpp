/*
 * Reads an extent straight from its source, without a buffer of its own. read() is a peek() that
 * advances, and both it and seek() keep position_ within limit_, so the bytes left never wrap
 * below zero.
 */
#include "package/zip/opcZipStreamStored.h"

opcZipStreamStored::opcZipStreamStored(opcZipExtent_t extent, bool signalsEnd)
    : cmnStream(cmnStreamAccess::Read, cmnStreamState::WholeContent | cmnStreamState::RandomAccess),
      extent_(std::move(extent)),
      limit_(std::min<uint64_t>(extent_.length.value(), INT64_MAX)),
      signalsEnd_(signalsEnd) {}

bool opcZipStreamStored::peek(void* buffer, size_t length, size_t& got) {
    got = 0;
    if (failed()) {
        return false;
    }
    // Being short at the end is no failure: at 90 of 100, a request for 50 gets 10. A source that
    // ends before limit_ is one, reported as Io.
    length = size_t(std::min<uint64_t>(length, limit_ - position_));
    while (got < length) {
        const uint64_t at = position_ + got;
        const size_t readAhead = size_t(std::min<uint64_t>(limit_ - at, kCopyChunk));
        const size_t count =
            extent_.source->read(extent_.offset + at, static_cast<uint8_t*>(buffer) + got, length - got, readAhead);
        if (count == 0) {
            const cmnStreamError reason = extent_.source->error();
            return fail(reason == cmnStreamError::None ? cmnStreamError::Io : reason);
        }
        got += count;
    }
    return true;
}

bool opcZipStreamStored::read(void* buffer, size_t length, size_t& got) {
    const bool ok = peek(buffer, length, got);
    position_ += got;
    state_.set(cmnStreamState::End, signalsEnd_ && position_ == limit_);
    return ok;
}

int64_t opcZipStreamStored::seek(int64_t offset, cmnSeekOrigin origin) {
    if (failed()) {
        return -1;
    }
    const int64_t target = seekTarget(offset, origin, position_, limit_);
    // A negative target goes to the start if the offset was negative, otherwise to the end. With
    // 100 bytes, 20 on from 90 gives 100.
    position_ = target >= 0 ? std::min(uint64_t(target), limit_) : offset < 0 ? 0 : limit_;
    return int64_t(position_);
}

bool opcZipStreamStored::sizeGet(uint64_t& size) {
    size = limit_;
    return true;
}
