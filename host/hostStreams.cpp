/*
 * Offers the job and the printer data as streams over system descriptors. A regular file is read
 * in place with pread(); other input is read once, front to back, and each piece is kept in
 * arrived_ to serve earlier positions. position_ is the caller's place and furthest_ the end of
 * what has been read. The port opens its target on demand and keeps the system's words when
 * something fails.
 */
#include "hostStreams.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <utility>

#include "hostOptions.h"

hostSpool::hostSpool(const std::string& path, const cmnProgress& progress)
    : cmnStream(cmnStreamAccess::Read, cmnStreamState::RandomAccess),
      progress_(progress),
      descriptor_(path == "-" ? ::dup(STDIN_FILENO) : ::open(path.c_str(), O_RDONLY | O_CLOEXEC)) {
    // Zeroed so that the directory test below is false when open() has failed, and the message
    // then comes from errno.
    struct stat status {};
    if (descriptor_ < 0 || ::fstat(descriptor_, &status) < 0 || S_ISDIR(status.st_mode)) {
        throw hostUsageError(path + ": " + std::strerror(S_ISDIR(status.st_mode) ? EISDIR : errno));
    }
    if (S_ISREG(status.st_mode)) {
        size_ = uint64_t(status.st_size);
    } else {
        arrived_ = std::make_unique<cmnFileTempStream>();
    }
}

hostSpool::~hostSpool() { ::close(descriptor_); }

bool hostSpool::read(void* buffer, size_t length, size_t& got) {
    got = 0;
    if (progress_.cancelled()) {
        return fail(cmnStreamError::Aborted);
    }
    bool ok = true;
    if (!arrived_) {
        const ssize_t count = ::pread(descriptor_, buffer, length, off_t(position_));
        ok = count >= 0;
        got = ok ? size_t(count) : 0;
    } else if (position_ < furthest_) {
        ok = arrived_->seekTo(position_) && arrived_->read(buffer, length, got);
    } else {
        // New data goes into the temporary stream before the caller gets it, so that a later seek
        // back finds it.
        ok = readPipe(buffer, length, got) && arrived_->seekTo(position_) && arrived_->writeAll(buffer, got);
    }
    position_ += got;
    furthest_ = std::max<uint64_t>(furthest_, position_);
    // A request for 0 bytes also gets nothing, but that does not mark the end.
    state_.set(cmnStreamState::End, got == 0 && length > 0);
    return ok || fail(cmnStreamError::Io);
}

bool hostSpool::readPipe(void* buffer, size_t length, size_t& got) {
    constexpr int kCancelCheckMilliseconds = 100;
    // Wakes every 100 ms to look for a cancel. A closed pipe ends the wait too, and read() then
    // reports 0 bytes.
    for (pollfd pipe{descriptor_, POLLIN, 0}; ::poll(&pipe, 1, kCancelCheckMilliseconds) <= 0;) {
        if (progress_.cancelled()) {
            return false;
        }
    }
    const ssize_t count = ::read(descriptor_, buffer, length);
    got = count < 0 ? 0 : size_t(count);
    return count >= 0;
}

// Takes in a pipe's data up to `target`, or to its end.
bool hostSpool::readOn(uint64_t target) {
    // read() works at position_, so that is moved to furthest_ for the loop and put back
    // afterwards. With position 10, furthest 100 and target 5000, reading goes on from 100 until
    // 5000 is reached or passed, and the caller is at 10 again. A target already reached reads
    // nothing.
    const uint64_t from = std::exchange(position_, furthest_);
    uint8_t scratch[kCopyChunk];
    for (size_t got = 1; got > 0 && position_ < target && read(scratch, sizeof scratch, got);) {
    }
    position_ = from;
    return !failed();
}

int64_t hostSpool::seek(int64_t offset, cmnSeekOrigin origin) {
    if (!arrived_) {
        return seekWithin(offset, origin, size_);
    }
    // The end of a pipe is known only once everything has arrived, so a seek from the end reads on
    // without a limit.
    const int64_t needed = origin == cmnSeekOrigin::End ? INT64_MAX : seekTarget(offset, origin, position_, 0);
    return needed >= 0 && readOn(uint64_t(needed)) ? seekWithin(offset, origin, furthest_) : -1;
}

bool hostSpool::sizeGet(uint64_t& size) {
    size = size_;
    return !arrived_ || refuse(cmnStreamError::Unsupported);
}

bool hostPort::systemFailure() {
    failure_ = path_ + ": " + std::strerror(errno);
    return fail(cmnStreamError::Io);
}

bool hostPort::open() {
    // A port that has failed is not opened again.
    if (descriptor_ < 0 && !failed()) {
        descriptor_ =
            path_ == "-" ? ::dup(STDOUT_FILENO) : ::open(path_.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
    }
    return !failed() && (descriptor_ >= 0 || systemFailure());
}

bool hostPort::write(const void* buffer, size_t length, size_t& written) {
    written = 0;
    if (!open()) {
        return false;
    }
    // The system may take fewer bytes than asked. That is a success, and `written` tells the
    // caller where to go on.
    const ssize_t count = ::write(descriptor_, buffer, length);
    if (count < 0) {
        return systemFailure();
    }
    written = size_t(count);
    position_ += written;
    return true;
}

// The descriptor is forgotten before the result is known, so the destructor cannot close the same
// number twice. A port that was never opened closes successfully.
bool hostPort::close() { return descriptor_ < 0 || ::close(std::exchange(descriptor_, -1)) == 0 || systemFailure(); }
