/*
 * Holds writes back until they can be handed on in one copy. Writes and seeks go to the staging
 * file, which counts from 0, while position_ adds the place where the link stands; this class does
 * not move the link before close(). A step that fails marks the stream as failed, and close() then
 * drops the staged bytes.
 */
#include "common/stream/cmnStreamAtomicWrite.h"

cmnStreamAtomicWrite::cmnStreamAtomicWrite(cmnStreamRef target)
    : cmnStreamLinked(std::move(target), cmnStreamAccess::Write), staging_(std::make_unique<cmnFileTempStream>()) {
    position_ = link_ ? link_->tell() : 0;
}

cmnStreamAtomicWrite::~cmnStreamAtomicWrite() { close(); }

bool cmnStreamAtomicWrite::isOpen() { return !failed() && ((link_ && staging_) || refuse(cmnStreamError::Invalid)); }

bool cmnStreamAtomicWrite::write(const void* buffer, size_t length, size_t& written) {
    written = 0;
    if (!isOpen()) {
        return false;
    }
    if (!staging_->write(buffer, length, written)) {
        return failLike(*staging_);
    }
    position_ = link_->tell() + staging_->tell();
    return true;
}

int64_t cmnStreamAtomicWrite::seek(int64_t offset, cmnSeekOrigin origin) {
    uint64_t staged = 0;
    if (!isOpen()) {
        return -1;
    }
    const uint64_t base = link_->tell();
    // The target is absolute, so the link's position is taken off for the staging file: with the
    // link at 100, position 130 is staged byte 30.
    const int64_t target = staging_->sizeGet(staged) ? seekTarget(offset, origin, position_, base + staged) : -1;
    if (staging_->seek(target - int64_t(base), cmnSeekOrigin::Start) < 0) {
        failLike(*staging_);
        return -1;
    }
    position_ = uint64_t(target);
    return target;
}

bool cmnStreamAtomicWrite::close() {
    // Moving the file out lets a second close(), such as the destructor's, find nothing to append.
    const std::unique_ptr<cmnFileTempStream> staging = std::move(staging_);
    state_.clear(cmnStreamState::LastPiece);
    if (!staging || !link_ || failed()) {
        return true;
    }
    if (!staging->seekTo(0)) {
        return fail(staging->error());
    }
    return link_->copyFrom(*staging) || fail(link_->error());
}
