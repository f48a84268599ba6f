#include "filter/xpsFilterStreams.h"

#include "common/cmnErrorLog.h"
#include "common/cmnMath.h"

namespace {

template <class... Args>
bool report(const char* function, const char* format, const Args&... args) {
    if (cmnErrorLog::Active()) {
        cmnErrorLog::Record(cmnErrorCategory::Stream, cmnErrorCode::Io, function, format, args...);
    }
    return false;
}

}  // namespace

bool xpsFilterReadStream::isLive() { return !failed() && (!progress_.cancelled() || fail(cmnStreamError::Aborted)); }

bool xpsFilterReadStream::read(void* buffer, size_t length, size_t& got) {
    got = 0;
    if (!isLive()) {
        return false;
    }
    if (atEnd() && position_ == furthest_) {
        return true;
    }
    uint32_t count = 0;
    bool ended = false;
    if (const palResult result = reader_.ReadBytes(buffer, cmnSaturate<uint32_t>(length), &count, &ended);
        palFailed(result)) {
        // A pipeline that is shutting down lets a waiting read fail.
        if (isLive()) {
            fail(cmnStreamError::Io);
            report("xpsFilterReadStream::read", "Failed to read from spool stream; hrs: %d", result);
        }
        return false;
    }
    got = count;
    position_ += count;
    furthest_ = std::max(furthest_, position_);
    if (ended) {
        state_.set(cmnStreamState::End);
    }
    return true;
}

int64_t xpsFilterReadStream::seek(int64_t offset, cmnSeekOrigin origin) {
    constexpr const char* kFunction = "xpsFilterReadStream::seek";
    const uint64_t from = position_;
    if (!isLive() || (origin == cmnSeekOrigin::End && !atEnd() && !_skipTo(kToTheEnd))) {
        return -1;
    }
    const int64_t target = seekTarget(offset, origin, from, furthest_);
    if (target < 0) {
        return -1;
    }
    if (uint64_t(target) <= furthest_) {
        return seekBack(uint64_t(target), kFunction) ? target : -1;
    }
    if (_skipTo(uint64_t(target))) {
        return target;
    }
    if (!progress_.cancelled()) {
        report(kFunction, "Failed to skip-to seek section; dist: %lu, err: %u", target, error());
    }
    return -1;
}

bool xpsFilterReadStream::seekBack(uint64_t target, const char* function) {
    uint64_t position = 0;
    if (const palResult result = reader_.Seek(int64_t(target), palSeekOrigin::Start, &position); palFailed(result)) {
        return report(function, "Filter stream failed to seek; hrs: 0x%X", result);
    }
    position_ = target;
    return true;
}

bool xpsFilterReadStream::_skipTo(uint64_t target) {
    constexpr const char* kFunction = "xpsFilterReadStream::_skipTo";
    if (!seekBack(furthest_, kFunction)) {
        return false;
    }
    uint8_t discarded[16384];
    while (position_ < target) {
        size_t got = 0;
        if (!read(discarded, size_t(std::min<uint64_t>(sizeof discarded, target - position_)), got)) {
            return !progress_.cancelled() && report(kFunction, "Failed to read-skip seek section; err: %u", error());
        }
        if (got == 0) {
            state_.set(cmnStreamState::End);
            return target == kToTheEnd ||
                   report(kFunction, "Skip-seek encountered EOS while trying to position to offset; ofs: %lu", target);
        }
    }
    return true;
}

bool xpsFilterWriteStream::write(const void* buffer, size_t length, size_t& written) {
    written = 0;
    if (failed()) {
        return false;
    }
    uint32_t count = 0;
    if (const palResult result = writer_.WriteBytes(buffer, cmnSaturate<uint32_t>(length), &count); palFailed(result)) {
        fail(cmnStreamError::Io);
        return report("xpsFilterWriteStream::write", "Failed to write to spool stream; hrs: %d", result);
    }
    written = count;
    position_ += count;
    return true;
}
