#include "image/codec/xpsImageRowCore.h"

#include <cstring>

namespace {

constexpr size_t kRecentBytes = 1 << 20;

}  // namespace

void xpsImageRowCore::closeDecoder() noexcept {
    reader_.reset();
    recent_.reset();
}

int32_t xpsImageRowCore::recentCapacity() const {
    return int32_t(std::clamp<size_t>(kRecentBytes / rowBytes(), 1, size_t(info().size.height)));
}

bool xpsImageRowCore::resumeAt(xpsImage& part, int32_t row) {
    if (!reader_ || row < oldestRow_ || !reader_->stream().seekTo(position_)) {
        reader_.reset();
        reader_ = openRows(part, false);
        oldestRow_ = nextRow_ = 0;
    }
    if (reader_ && reader_->entryRow(row) > nextRow_) {
        oldestRow_ = nextRow_ = reader_->entryRow(row);
    }
    return reader_ != nullptr;
}

const uint8_t* xpsImageRowCore::recentRow(int32_t row) {
    const int32_t capacity = recentCapacity();
    if (!recent_) {
        recent_ = std::make_unique_for_overwrite<uint8_t[]>(size_t(capacity) * rowBytes());
    }
    const auto slot = [&](int32_t y) { return recent_.get() + size_t(y % capacity) * rowBytes(); };
    for (; nextRow_ <= row; ++nextRow_) {
        if (!reader_->readRows(nextRow_, 1, slot(nextRow_), rowBytes())) {
            return nullptr;
        }
    }
    oldestRow_ = std::max(oldestRow_, nextRow_ - capacity);
    return slot(row);
}

bool xpsImageRowCore::decodeWindow(xpsImage& part, const cmnRect_t& window, const xpsImageBuffer_t& pixels) {
    if (!resumeAt(part, window.top)) {
        return false;
    }
    const auto [offset, count] = bytesOf(window);
    const bool toTheEnd = window.bottom == info().size.height;
    // Whole rows go straight to the caller, except for those that the next window may want again.
    const int32_t directEnd = count != rowBytes() ? 0 : toTheEnd ? window.bottom : window.bottom - recentCapacity();
    for (int32_t y = window.top; y < window.bottom;) {
        if (y == nextRow_ && y < directEnd) {
            if (!reader_->readRows(y, directEnd - y, pixels.row(y - window.top), pixels.stride)) {
                return false;
            }
            y = oldestRow_ = nextRow_ = directEnd;
        } else if (const uint8_t* row = recentRow(y)) {
            std::memcpy(pixels.row(y++ - window.top), row + offset, count);
        } else {
            return false;
        }
    }
    position_ = reader_->stream().tell();
    if (toTheEnd) {
        closeDecoder();
    }
    return true;
}

bool xpsImageRowCore::scanRows(xpsImage& part, uint8_t* row, const xpsImageRowCallback& callback) {
    const std::unique_ptr<xpsImageRowReader> reader = openRows(part, true);
    for (int32_t y = 0; reader && y < info().size.height; ++y) {
        if (!reader->readRows(y, 1, row, rowBytes())) {
            return false;
        }
        if (!callback(y)) {
            break;
        }
    }
    return reader != nullptr;
}
