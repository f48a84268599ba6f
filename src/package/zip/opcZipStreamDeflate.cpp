/*
 * Inflates a member's extent, mostly through one buffer that ends where the codec stands: the
 * unread bytes are the last ones before produced_. Reading, peeking, draining and seeking all come
 * down to inflateInto(), which counts input and output, applies the allowance, adds checkpoints
 * and completes an unsized member at its end. The End flag is set when the codec finishes, while
 * the buffer may still hold unread bytes, so loops test both.
 */
#include "package/zip/opcZipStreamDeflate.h"

#include <cstring>

#include "common/cmnErrorLog.h"
#include "common/cmnWorkMeter.h"

opcZipStreamDeflate::opcZipStreamDeflate(std::shared_ptr<opcZipMember> member, opcZipSink inputCopy)
    : cmnStream(cmnStreamAccess::Read),
      member_(std::move(member)),
      extent_(member_->data),
      inputCopy_(std::move(inputCopy)),
      buffer_(std::make_unique_for_overwrite<uint8_t[]>(kBufferSize)) {
    // Negative window bits mean raw deflate data, without the zlib header and checksum, which is
    // what ZIP holds.
    if (const int result = inflateInit2(&codec_, -MAX_WBITS); result == Z_MEM_ERROR) {
        throw std::bad_alloc();
    } else if (result < 0) {
        throw cmnException("opcZipStreamDeflate::opcZipStreamDeflate",
                           "Failed to initialize codec; nm: %s, err: %d, acm: %u", member_->name, result,
                           access_.bits());
    }
}

opcZipStreamDeflate::~opcZipStreamDeflate() { inflateEnd(&codec_); }

cmnStreamRef opcZipStreamDeflate::Metered(std::shared_ptr<opcZipMember> member,
                                          std::shared_ptr<opcZipAllowance> allowance) {
    auto stream = std::make_shared<opcZipStreamDeflate>(std::move(member));
    stream->allowance_ = std::move(allowance);
    return stream;
}

cmnStreamRef opcZipStreamDeflate::Seekable(std::shared_ptr<opcZipMember> member) {
    auto stream = std::make_shared<opcZipStreamDeflate>(std::move(member));
    stream->state_.set(cmnStreamState::WholeContent | cmnStreamState::RandomAccess);
    // This checkpoint at 0 gives bufferMoveTo() one at or before every target, and inflateInto() a
    // last one to measure from.
    stream->checkpointAdd();
    return stream;
}

bool opcZipStreamDeflate::MayRead(opcZipAllowance& allowance, opcZipMember& member, uint64_t deflated,
                                  uint64_t inflated) {
    if (allowance.grants(deflated, inflated, member.drawnToRead)) {
        return true;
    }
    cmnErrorLog::Record(cmnErrorCategory::Zip, cmnErrorCode::Invalid, "opcZipStreamDeflate::fillBuffer",
                        "%s: Archive data inflates beyond reason; in: %u, out: %u", member.name, deflated, inflated);
    return false;
}

bool opcZipStreamDeflate::read(void* buffer, size_t length, size_t& got) {
    auto* const out = static_cast<uint8_t*>(buffer);
    bool ok = !failed();
    for (got = 0; ok && got < length && (begin_ < end_ || !atEnd());) {
        size_t count = 0;
        if (begin_ < end_) {
            count = std::min(length - got, end_ - begin_);
            std::memcpy(out + got, buffer_.get() + begin_, count);
            begin_ += count;
        } else if (length - got >= kBufferSize) {
            // Output that goes straight to the caller leaves the buffer behind, so it is emptied;
            // otherwise a short seek back would land on older bytes.
            begin_ = end_ = 0;
            ok = inflateInto(out + got, length - got, count);
        } else {
            ok = fillBuffer();
        }
        got += count;
    }
    position_ += got;
    return ok;
}

bool opcZipStreamDeflate::peek(void* buffer, size_t length, size_t& got) {
    got = 0;
    // Refilling drops the bytes already read, which narrows how far an unseekable stream can go
    // back.
    if (failed() || (end_ - begin_ < length && !fillBuffer())) {
        return false;
    }
    got = std::min(length, end_ - begin_);
    std::copy_n(buffer_.get() + begin_, got, static_cast<uint8_t*>(buffer));
    return true;
}

bool opcZipStreamDeflate::drain(const opcZipSink& sink) {
    while (begin_ < end_ || !atEnd()) {
        if (!fillBuffer() || !sink({buffer_.get() + begin_, end_ - begin_})) {
            return false;
        }
        position_ += end_ - begin_;
        begin_ = end_;
    }
    return true;
}

int64_t opcZipStreamDeflate::seek(int64_t offset, cmnSeekOrigin origin) {
    if (failed()) {
        return -1;
    }
    if (isSeekable()) {
        const int64_t target = seekTarget(offset, origin, position_, std::min<uint64_t>(member_->size, INT64_MAX));
        return bufferMoveTo(uint64_t(std::max<int64_t>(target, 0))) ? int64_t(position_) : -1;
    }
    if (origin == cmnSeekOrigin::End) {
        return offset == 0 && seekToEnd() ? int64_t(position_) : -1;
    }
    int64_t target = seekTarget(offset, origin, position_, 0);
    if (origin == cmnSeekOrigin::Current && offset < 0) {
        target = std::max<int64_t>(target, 0);
    }
    // With position_ 1000, begin_ 200 and end_ 500 the buffer covers 800 to 1300, and any target
    // in that range, both ends included, only moves begin_. Testing for a target before the start
    // first keeps the subtraction from wrapping.
    const uint64_t bufferStart = position_ - begin_;
    if (target < 0 || uint64_t(target) < bufferStart || uint64_t(target) - bufferStart > end_) {
        refuse(cmnStreamError::Unsupported);
        return -1;
    }
    position_ = uint64_t(target);
    begin_ = size_t(position_ - bufferStart);
    return target;
}

bool opcZipStreamDeflate::sizeGet(uint64_t& size) {
    size = member_->size;
    return isSeekable() || cmnStream::sizeGet(size);
}

void opcZipStreamDeflate::checkpointAdd() {
    Checkpoint& added = checkpoints_.emplace_back();
    added.consumed = consumed_;
    added.produced = produced_;
    if (inflateCopy(&added.codec, &codec_) != Z_OK) {
        added.codec = {};
        checkpoints_.pop_back();
        throw std::bad_alloc();
    }
}

// Makes the target, or else the end of the data, the position. The buffer always ends at produced_.
bool opcZipStreamDeflate::bufferMoveTo(uint64_t target) {
    // Checkpoints ascend by `produced`, so the one before the first that lies beyond the target is
    // the nearest.
    Checkpoint& nearest = *std::prev(std::ranges::upper_bound(checkpoints_, target, {}, &Checkpoint::produced));
    // Inflating resumes from a checkpoint if the target lies before the buffer, or if the
    // checkpoint is ahead of the codec. With produced_ 100000 and end_ 32768 the buffer starts at
    // 67232: a target of 70000 needs no inflating, 60000 needs a checkpoint.
    if (target < produced_ - end_ || nearest.produced > produced_) {
        inflateEnd(&codec_);
        if (inflateCopy(&codec_, &nearest.codec) != Z_OK) {
            // The old state is already freed, so the destructor must find none.
            codec_ = {};
            return fail(cmnStreamError::NoMemory);
        }
        consumed_ = nearest.consumed;
        produced_ = nearest.produced;
        end_ = 0;
        state_.clear(cmnStreamState::End);
    }
    while (produced_ < target && !atEnd()) {
        cmnSpend(cmnPrice::Byte, kBufferSize);
        // Marks the whole buffer as read, so that each round makes room for 32768 new bytes.
        begin_ = end_;
        if (!fillBuffer()) {
            return false;
        }
    }
    position_ = std::min(target, produced_);
    begin_ = end_ - size_t(produced_ - position_);
    return true;
}

bool opcZipStreamDeflate::seekToEnd() {
    // The end of an unsized member is found only by inflating up to it, which also completes it. A
    // sized one is skipped to without inflating; the buffer is then empty, so no seek back
    // succeeds.
    if (atEnd() || !member_->sized) {
        return drain([](cmnByteView) { return true; });
    }
    begin_ = end_ = 0;
    position_ = member_->size;
    state_.set(cmnStreamState::End);
    return true;
}

bool opcZipStreamDeflate::close() {
    // Completion may have failed at the end of the data without failing the read; it is reported
    // here.
    const bool lacksDescriptor = atEnd() && !member_->sized;
    begin_ = end_;
    return cmnStream::close() && !lacksDescriptor;
}

bool opcZipStreamDeflate::fillBuffer() {
    if (atEnd()) {
        return true;
    }
    std::memmove(buffer_.get(), buffer_.get() + begin_, end_ - begin_);
    end_ -= begin_;
    begin_ = 0;
    size_t count = 0;
    const bool ok = inflateInto(buffer_.get() + end_, kBufferSize - end_, count);
    end_ += count;
    return ok;
}

cmnByteView opcZipStreamDeflate::nextInput() {
    const uint64_t offset = extent_.offset + consumed_;
    if (!extent_.length) {
        // With no length known, the view may run past the data. That does no harm, as inflate()
        // stops at the end of the deflate stream and only the bytes it used are counted.
        return extent_.source->view(offset, 1);
    }
    const size_t wanted = size_t(std::min<uint64_t>(*extent_.length - consumed_, opcZipSource::kLargeRead));
    return wanted ? extent_.source->view(offset, 1, wanted).clipped(0, wanted) : cmnByteView();
}

// The input is looked up afresh for every step, because other streams move the source's window in between.
bool opcZipStreamDeflate::inflateInto(uint8_t* out, size_t room, size_t& produced) {
    codec_.next_out = out;
    codec_.avail_out = uInt(std::min<size_t>(room, UINT32_MAX));
    int result = Z_OK;
    while (result == Z_OK && codec_.avail_out > 0) {
        const cmnByteView input = nextInput();
        // Empty input alone is no failure yet, since the codec may still have output to deliver.
        // If it has none, inflate() answers Z_BUF_ERROR, which ends as a decompression failure
        // below.
        if (input.empty() && extent_.source->error() != cmnStreamError::None) {
            return fail(extent_.source->error());
        }
        codec_.next_in = const_cast<uint8_t*>(input.data());
        codec_.avail_in = uInt(input.size());
        result = inflate(&codec_, Z_NO_FLUSH);
        const size_t used = input.size() - codec_.avail_in;
        consumed_ += used;
        if (inputCopy_ && !inputCopy_(input.sub(0, used))) {
            return fail(cmnStreamError::Io);
        }
    }
    produced = size_t(codec_.next_out - out);
    produced_ += produced;
    if (member_->inflatedTotal) {
        *member_->inflatedTotal += produced;
    }
    if (allowance_ && !MayRead(*allowance_, *member_, consumed_, produced_)) {
        return fail(cmnStreamError::Io);
    }
    constexpr uint64_t kCheckpointDistance = 2 << 20;
    // The distance is 2097152 bytes, or 64 full buffers; one large direct read can leave a wider
    // gap. While a stretch is inflated again, produced_ is below the last checkpoint, so none is
    // added twice and the order holds.
    if (isSeekable() && result == Z_OK && produced_ >= checkpoints_.back().produced + kCheckpointDistance) {
        checkpointAdd();
    }

    if (result == Z_STREAM_END) {
        state_.set(cmnStreamState::End);
        if (!member_->sized) {
            member_->finish(*extent_.source, consumed_, produced_);
        }
    } else if (result == Z_MEM_ERROR) {
        // Marks the stream as failed before throwing, so that it is not read on from a broken
        // codec.
        fail(cmnStreamError::NoMemory);
        throw std::bad_alloc();
    } else if (result != Z_OK) {
        cmnErrorLog::Record(cmnErrorCategory::Zip, cmnErrorCode::Invalid, "opcZipStreamDeflate::fillBuffer",
                            "%s: Failed to decompress archive data; err: %d", member_->name, result);
        return fail(cmnStreamError::Io);
    }
    return true;
}
