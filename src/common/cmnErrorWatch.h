// What a thread's error logs have in common.
#pragma once

#include <cstdint>

class cmnProgress;

// While it lives, this thread records nothing once the job has been cancelled: what fails then fails because of that.
class cmnErrorMute {
public:
    explicit cmnErrorMute(const cmnProgress& job);
    ~cmnErrorMute();
    cmnErrorMute(const cmnErrorMute&) = delete;
    cmnErrorMute& operator=(const cmnErrorMute&) = delete;

private:
    const cmnProgress* previous_;
};

// How often a lack of memory has been reported on this thread, whether or not a log kept the event.
uint64_t cmnOutOfMemoryCount();
// Counts the exception that is being handled, if it is a lack of memory. A handler that records need not call this.
void cmnOutOfMemoryNote() noexcept;
