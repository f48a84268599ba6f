/*
 * Serves windows of an image from a decoder that runs only downwards, by keeping it open between
 * calls with a ring of the latest rows. decodeWindow() either has decodeRows() fill the window
 * from the decoder, or has readFiled() extend a temporary file and copy the window from there.
 * Before either decodes, resumeAt() must open the reader or put its stream back to position_;
 * recentRow() then moves nextRow_ on. scanRows() works apart from this state, with a reader of its
 * own.
 */
#include "image/codec/xpsImageRowCore.h"

#include <cstring>

namespace {

constexpr uint64_t kMaxFiledBytes = 1 << 30;
// What a new file leaves of the budget, so that it need not be given up at once.
constexpr uint64_t kSpareBytes = 64 << 20;
constexpr const char* kClaim = "xpsImageRowCore::claimRoom";

}  // namespace

// fileFailed_ is kept, so that a file that failed is not tried again. wasGivenUp_ is cleared here,
// and the claim's callback sets it after this call. The ring's row numbers stay behind; resumeAt()
// zeroes them before a new decoder is used.
void xpsImageRowCore::closeDecoder() noexcept {
    closeReader();
    file_.reset();
    rowsDecoded_ = 0;
    wasGivenUp_ = false;
    claim_.release();
}

void xpsImageRowCore::closeReader() noexcept {
    reader_.reset();
    recent_.reset();
}

void xpsImageRowCore::claimRoom(xpsImage& part) {
    const uint64_t decoder = reader_ ? reader_->memory() + uint64_t(recentCapacity()) * rowBytes() : 0;
    claim_.set(part, kClaim, decoder + (file_ ? uint64_t(info().size.height) * rowBytes() : 0),
               reader_ && reader_->hasProcess());
}

void xpsImageRowCore::spendOnRows(const xpsImageRowReader& reader, int32_t count, uint64_t rowBytes) {
    const auto rows = uint64_t(std::max(count, 0));
    cmnSpend(cmnPrice::ImageRow, rows);
    cmnSpend(cmnPrice::Byte, rows * reader.work(rowBytes));
}

// The rows are cleared first: of a damaged file a library may decode only some of a row, and call that success.
bool xpsImageRowCore::readRows(xpsImageRowReader& reader, int32_t first, int32_t count, uint8_t* rows,
                               size_t stride) const {
    constexpr int32_t kRowsAtOnce = 16;  // so that they stay in the processor's cache
    for (int32_t done = 0; done < count; done += kRowsAtOnce) {
        const int32_t batch = std::min(kRowsAtOnce, count - done);
        uint8_t* const top = rows + size_t(done) * stride;
        for (int32_t i = 0; i < batch; ++i) {
            std::memset(top + size_t(i) * stride, 0, rowBytes());
        }
        if (!reader.readRows(first + done, batch, top, stride)) {
            return false;
        }
    }
    return true;
}

// Rows of 3000 bytes give 1048576 / 3000 = 349. A row longer than kRecentBytes still gets one
// slot.
int32_t xpsImageRowCore::recentCapacity() const {
    return int32_t(std::clamp<size_t>(kRecentBytes / rowBytes(), 1, size_t(info().size.height)));
}

bool xpsImageRowCore::resumeAt(xpsImage& part, int32_t row) {
    // The decoder is kept only if the row is still in the ring or below it, and the stream goes
    // back to where the decoder left it.
    if (!reader_ || row < oldestRow_ || !reader_->stream().seekTo(position_)) {
        reader_.reset();
        claim_.release();  // or the new decoder could make this image yield
        cmnSpend(cmnPrice::ImageFile);
        reader_ = openRows(part, false);
        oldestRow_ = nextRow_ = 0;
    }
    // A decoder that can enter further down skips what lies between, and the ring then holds
    // nothing. With strips of 100 rows, nextRow_ at 120 and row 350 wanted, it goes on at 300; for
    // row 180 it goes on from 120.
    if (reader_ && reader_->entryRow(row) > nextRow_) {
        oldestRow_ = nextRow_ = reader_->entryRow(row);
    }
    claimRoom(part);
    return reader_ != nullptr;
}

// The row must not lie above oldestRow_, as its slot then holds another row; resumeAt() sees to
// that. The pointer holds until a later row takes the slot.
const uint8_t* xpsImageRowCore::recentRow(int32_t row) {
    const int32_t capacity = recentCapacity();
    if (!recent_) {
        recent_ = std::make_unique_for_overwrite<uint8_t[]>(size_t(capacity) * rowBytes());
    }
    const auto slot = [&](int32_t y) { return recent_.get() + size_t(y % capacity) * rowBytes(); };
    for (; nextRow_ <= row; ++nextRow_) {
        if (!readRows(*reader_, nextRow_, 1, slot(nextRow_), rowBytes())) {
            return nullptr;
        }
    }
    oldestRow_ = std::max(oldestRow_, nextRow_ - capacity);
    return slot(row);
}

bool xpsImageRowCore::decodeWindow(xpsImage& part, const cmnRect_t& window, const xpsImageBuffer_t& pixels) {
    if (file_ || isWorthFiling(part, window)) {
        if (readFiled(part, window, pixels)) {
            return true;
        }
        closeDecoder();
        fileFailed_ = true;
    }
    return decodeRows(part, window, pixels);
}

bool xpsImageRowCore::isWorthFiling(xpsImage& part, const cmnRect_t& window) const {
    // For 1000 rows a file pays once more than 1500 were decoded, or once the decoder was given
    // up. A window over the whole image needs none, as it is decoded in one go.
    const auto [width, height] = info().size;
    const bool startsOver = !reader_ || window.top < oldestRow_;
    // Images that take turns would all start over for each band.
    return startsOver && (wasGivenUp_ || rowsDecoded_ > int64_t(height) * 3 / 2) &&
           window != cmnRect_t{0, 0, width, height} && uint64_t(height) * rowBytes() <= kMaxFiledBytes &&
           !fileFailed_ && part.budget()->hasRoom(part, uint64_t(height) * rowBytes() + kSpareBytes);
}

// A failure is left for decoding the window by itself to report, if it is one of the image's.
bool xpsImageRowCore::readFiled(xpsImage& part, const cmnRect_t& window, const xpsImageBuffer_t& pixels) try {
    if (!file_) {
        file_ = std::make_unique<xpsImageRowFile>(rowBytes(), info().size.height);
    }
    if (!file_->holds(window.bottom)) {
        // The new decoder may have to be given up before the next window.
        const int32_t end = wasGivenUp_ ? info().size.height : window.bottom;
        // append() takes rows in order, so decoding goes on at the file's next row, wherever the
        // window starts.
        if (!resumeAt(part, file_->nextRow())) {
            return false;
        }
        // Runs on past `end` to the end of a group, as holds() counts only written ones. So no row
        // is pending when read() reuses the file's buffer.
        while (!file_->holds(end)) {
            spendOnRows(*reader_, 1, rowBytes());
            cmnSpend(cmnPrice::CopiedByte, rowBytes());
            const uint8_t* row = recentRow(file_->nextRow());
            if (!row) {
                return false;
            }
            file_->append(row);
        }
        position_ = reader_->stream().tell();
        if (file_->holds(info().size.height)) {
            closeReader();
            claimRoom(part);
        }
    }
    const auto [offset, count] = bytesOf(window);
    cmnSpend(cmnPrice::CopiedByte, file_->read(window.top, window.bottom, offset, count, pixels));
    return true;
} catch (const cmnException&) {
    return false;
}

bool xpsImageRowCore::decodeRows(xpsImage& part, const cmnRect_t& window, const xpsImageBuffer_t& pixels) {
    if (!resumeAt(part, window.top)) {
        return false;
    }
    rowsDecoded_ += std::max(window.bottom - nextRow_, 0);
    const auto [offset, count] = bytesOf(window);
    spendOnRows(*reader_, window.bottom - nextRow_, rowBytes());
    cmnSpend(cmnPrice::CopiedByte, uint64_t(window.height()) * count);
    const bool toTheEnd = window.bottom == info().size.height;
    // Whole rows go straight to the caller, except for those that the next window may want again.
    const int32_t directEnd = count != rowBytes() ? 0 : toTheEnd ? window.bottom : window.bottom - recentCapacity();
    for (int32_t y = window.top; y < window.bottom;) {
        // Rows still in the ring are copied first. A window of whole rows from 0 to 1000 of 2000,
        // with 349 slots and a new decoder, decodes rows 0 to 650 straight into the caller's
        // buffer and 651 to 999 through the ring.
        if (y == nextRow_ && y < directEnd) {
            if (!readRows(*reader_, y, directEnd - y, pixels.row(y - window.top), pixels.stride)) {
                return false;
            }
            // The ring was passed by, so it is marked as holding nothing.
            y = oldestRow_ = nextRow_ = directEnd;
        } else if (const uint8_t* row = recentRow(y)) {
            std::memcpy(pixels.row(y++ - window.top), row + offset, count);
        } else {
            return false;
        }
    }
    position_ = reader_->stream().tell();
    if (toTheEnd) {
        closeReader();
    }
    claimRoom(part);
    return true;
}

bool xpsImageRowCore::scanRows(xpsImage& part, uint8_t* row, const xpsImageRowCallback& callback) {
    // A reader of its own, so that a scan leaves the open decoder and its ring as they are. A
    // callback that answers false ends it early, and that is still a success.
    const std::unique_ptr<xpsImageRowReader> reader = openRows(part, true);
    if (!reader) {
        return false;
    }
    xpsImageClaim claim;
    claim.set(part, kClaim, reader->memory());
    for (int32_t y = 0; y < info().size.height; ++y) {
        spendOnRows(*reader, 1, rowBytes());
        if (!readRows(*reader, y, 1, row, rowBytes())) {
            return false;
        }
        if (!callback(y)) {
            break;
        }
    }
    return true;
}
