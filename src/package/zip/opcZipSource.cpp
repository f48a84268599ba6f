/*
 * Serves bytes by offset from a window that slides along a stream, or from a vector in memory.
 * view() keeps what it can of the window and has fetch() add the rest; read() copies from a view
 * or, for large reads with nothing at hand, bypasses the window. Reading and appending share the
 * stream's position, so it is moved before each transfer.
 */
#include "package/zip/opcZipSource.h"

#include <cstring>

#include "common/cmnOwnership.h"

cmnByteView opcZipSource::atHand(uint64_t offset) const {
    return offset < windowOffset_ ? cmnByteView()
                                  : cmnByteView(window_.data(), filled_).clipped(offset - windowOffset_, filled_);
}

cmnByteView opcZipSource::view(uint64_t offset, size_t needed, size_t wanted) {
    error_ = cmnStreamError::None;
    const cmnByteView kept = atHand(offset);
    if (kept.size() >= needed || !stream_) {
        return kept;
    }
    if (!kept.empty()) {
        // With 0 to 4096 at hand, a view of 16 bytes at 4090 keeps 6, moves them to the front and
        // fetches from 4096 on.
        std::memmove(window_.data(), kept.data(), kept.size());
    }
    windowOffset_ = offset;
    filled_ = kept.size();
    wanted = std::max(needed, wanted);
    window_.resize(std::max(window_.size(), wanted));
    filled_ += fetch(offset + filled_, window_.data() + filled_, needed - filled_, wanted - filled_);
    return {window_.data(), filled_};
}

size_t opcZipSource::read(uint64_t offset, uint8_t* buffer, size_t length, size_t readAhead) {
    if (stream_ && length >= readAhead && atHand(offset).empty()) {
        error_ = cmnStreamError::None;
        return fetch(offset, buffer, 1, length);
    }
    const cmnByteView bytes = view(offset, 1, readAhead).clipped(0, length);
    std::copy(bytes.begin(), bytes.end(), buffer);
    return bytes.size();
}

bool opcZipSource::append(cmnByteView bytes) {
    if (!moveTo(appended_) || !stream_->writeAll(bytes.data(), bytes.size())) {
        return false;
    }
    // Advances only after a full write, so the next append starts at the same offset after a
    // failure.
    appended_ += bytes.size();
    return true;
}

size_t opcZipSource::fetch(uint64_t offset, uint8_t* buffer, size_t needed, size_t wanted) {
    size_t total = 0;
    bool ok = stream_->hold();
    if (ok) {
        const cmnScopeExit release = [this] { stream_->unhold(); };
        ok = moveTo(offset);
        // Stops once `needed` is there, so as not to wait for the rest of `wanted`. Getting 0
        // bytes is the end, not a failure.
        for (size_t got = 1; ok && got > 0 && total < needed; total += got) {
            ok = stream_->read(buffer + total, wanted - total, got);
        }
    }
    if (total > 0) {
        reach_ = std::max(reach_, offset + total);
    }
    if (!ok) {
        // Without a reason, callers would take the failure for the end.
        error_ = stream_->error() == cmnStreamError::None ? cmnStreamError::Io : stream_->error();
    }
    return total;
}

bool opcZipSource::moveTo(uint64_t offset) {
    if (canSeek()) {
        return stream_->tell() == offset || stream_->seekTo(offset);
    }
    uint8_t passed[kSmallRead];
    while (stream_->tell() < offset) {
        if (!stream_->readExact(passed, size_t(std::min<uint64_t>(sizeof passed, offset - stream_->tell())))) {
            return false;
        }
    }
    return stream_->tell() == offset;
}
