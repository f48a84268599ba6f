/*
 * Presents the numbered pieces of one part as a single stream, for reading or for writing. piece_
 * is the open piece, current_ its number, and starts_ holds the offset at which each piece known
 * so far begins. Reading opens pieces on demand and moves on when one gives no more bytes; seeking
 * first measures pieces until the target is covered. Writing creates a piece at the first byte
 * after a flush, and close() sees to it that the part has a last piece. The archive is held by
 * reference and must outlive the stream.
 */
#include "package/zip/opcPieceStream.h"

#include <algorithm>
#include <utility>

#include "common/cmnErrorWatch.h"

opcPieceStream::opcPieceStream(opcArchive& archive, cmnStringView name, cmnStreamAccessFlags access,
                               cmnStreamRef firstPiece)
    : cmnStream(access), archive_(archive), name_(name), piece_(std::move(firstPiece)) {
    state_.set(cmnStreamState::RandomAccess, access.has(cmnStreamAccess::Random));
}

// True without a piece if the part has ended, or the piece has not come within a limited number of steps.
bool opcPieceStream::pieceOpen(uint32_t steps) {
    // Once the last piece has ended, current_ is one past last_, and there is nothing more to
    // open.
    if (piece_ || (last_ && current_ > *last_)) {
        return true;
    }
    bool last = false;
    try {
        piece_ = archive_._pieceOpen(name_, current_, access_, last, steps);
    } catch (const std::exception&) {
        cmnOutOfMemoryNote();
        return fail(cmnStreamError::Io);
    }
    if (piece_ && last) {
        last_ = current_;
        state_.set(cmnStreamState::End);
    }
    // With limited steps a missing piece may still arrive, so it is no error. After an unlimited
    // search the part is broken.
    return piece_ || steps != kOpcUnlimitedSteps || fail(cmnStreamError::Io);
}

void opcPieceStream::pieceEnded() {
    piece_.reset();
    // The offset is added only if measureBeyond() has not already recorded it, which keeps one
    // entry for each piece.
    if (++current_ == starts_.size()) {
        starts_.push_back(position_);
    }
}

bool opcPieceStream::read(void* buffer, size_t length, size_t& got) {
    got = 0;
    if (!allows(cmnStreamAccess::Read)) {
        return false;
    }
    // With pieces of 3 and 5 bytes, a read of 4 takes 3 bytes, gets 0, moves to the next piece and
    // takes 1. A short count with true means the end of the part or, with NoWalk, a piece still to
    // come.
    while (got < length) {
        if (!pieceOpen(access_.has(cmnStreamAccess::NoWalk) ? 0 : kOpcUnlimitedSteps) || !piece_) {
            return !failed();
        }
        size_t count = 0;
        if (!piece_->read(static_cast<uint8_t*>(buffer) + got, length - got, count)) {
            return failLike(*piece_);
        }
        got += count;
        position_ += count;
        if (count == 0) {
            pieceEnded();
        }
    }
    return true;
}

bool opcPieceStream::peek(void* buffer, size_t length, size_t& got) {
    got = 0;
    if (!allows(cmnStreamAccess::Read)) {
        return false;
    }
    // Bytes are not joined across pieces, so fewer than `length` may come back although more
    // follow. Only empty or finished pieces are passed over.
    while (length > 0 && pieceOpen(kOpcUnlimitedSteps) && piece_) {
        if (!piece_->peek(buffer, length, got)) {
            return failLike(*piece_);
        }
        if (got > 0) {
            return true;
        }
        pieceEnded();
    }
    return !failed();
}

// When reading, first read until the count falls short: a piece ends only when a read gets nothing
// more from it. True does not promise that a new piece has arrived.
bool opcPieceStream::pieceNext(uint32_t stepLimit) {
    if (isWriting()) {
        return flush();
    }
    // An open piece has not been read to its end; what is left of it must not be lost.
    if (piece_ && current_ != last_) {
        return fail(cmnStreamError::Io);
    }
    return !failed() && pieceOpen(stepLimit);
}

// Sizes pieces until one ends after the position, or the part ends.
bool opcPieceStream::measureBeyond(uint64_t position) try {
    // A fully measured part has one entry more than pieces, the last being its end: sizes 3 and 5
    // give 0, 3, 8.
    while (starts_.back() <= position && !(last_ && starts_.size() > *last_ + size_t(1))) {
        const uint32_t piece = uint32_t(starts_.size() - 1);
        bool last = false;
        const std::optional<opcArchive::Location> location = archive_._pieceLocate(name_, piece, last);
        // Keeps every offset within int64_t, the type in which seek() answers.
        if (!location || location->size > INT64_MAX - starts_.back()) {
            return refuse(cmnStreamError::Invalid);
        }
        starts_.push_back(starts_.back() + location->size);
        if (last) {
            last_ = piece;
        }
    }
    return true;
} catch (const std::exception&) {
    cmnOutOfMemoryNote();
    return fail(cmnStreamError::Io);
}

bool opcPieceStream::sizeGet(uint64_t& size) {
    // No offset exceeds this position, so measuring runs on to the last piece.
    if (!allows(cmnStreamAccess::Read) || !measureBeyond(UINT64_MAX)) {
        return false;
    }
    size = starts_.back();
    return true;
}

int64_t opcPieceStream::seek(int64_t offset, cmnSeekOrigin origin) {
    if (isWriting()) {
        return cmnStream::seek(offset, origin);
    }
    uint64_t size = 0;
    if (failed() || (origin == cmnSeekOrigin::End && !sizeGet(size))) {
        return -1;
    }
    const int64_t target = seekTarget(offset, origin, position_, size);
    if (target < 0 || !measureBeyond(uint64_t(target)) || uint64_t(target) > starts_.back()) {
        refuse(cmnStreamError::Invalid);
        return -1;
    }

    // The end of the part counts as the start of a piece after the last.
    const auto piece = uint32_t(std::ranges::upper_bound(starts_, uint64_t(target)) - starts_.begin() - 1);
    if (piece != current_) {
        piece_.reset();
        current_ = piece;
        position_ = starts_[piece];
    }
    if (!pieceOpen(kOpcUnlimitedSteps)) {
        return -1;
    }
    if (piece_ && !piece_->seekTo(uint64_t(target) - starts_[piece])) {
        failLike(*piece_);
        return -1;
    }
    position_ = uint64_t(target);
    return target;
}

bool opcPieceStream::pieceCreate() {
    const bool last = state_.has(cmnStreamState::LastPiece);
    // A part whose first piece is also its last is stored as an ordinary member under its plain
    // name.
    piece_ = archive_.memberCreate(last && current_ == 0 ? name_ : opcArchive::pieceName(name_, current_, last), true);
    state_.set(cmnStreamState::End, last);
    return piece_ || fail(cmnStreamError::Io);
}

bool opcPieceStream::write(const void* buffer, size_t length, size_t& written) {
    written = 0;
    // A piece is created only when there is something to write, so repeated flushes add no empty
    // pieces. After the last piece, writing is refused.
    if (!allows(cmnStreamAccess::Write) || (!piece_ && !(atEnd() ? refuse(cmnStreamError::Invalid) : pieceCreate()))) {
        return false;
    }
    if (!piece_->write(buffer, length, written)) {
        return fail(piece_->error());
    }
    position_ += written;
    return true;
}

bool opcPieceStream::flush() {
    if (isWriting() && piece_) {
        // pieceEnded() resets piece_, so this reference keeps the piece alive for close().
        const cmnStreamRef piece = piece_;
        pieceEnded();
        if (!piece->close()) {
            return fail(piece->error());
        }
    }
    return !failed();
}

bool opcPieceStream::close() {
    if (!isWriting()) {
        piece_.reset();
        return true;
    }
    // If no last piece was written, an empty one is added: after data in piece 0 comes
    // "/[1].last.piece". After a failure none is added, so the part stays without an end.
    if (flush() && !atEnd()) {
        markLastPiece();
        if (pieceCreate()) {
            flush();
        }
    }
    state_.clear(cmnStreamState::LastPiece);
    return !failed();
}
