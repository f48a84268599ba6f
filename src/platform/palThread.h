#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

using palCritSec = std::recursive_mutex;
// Joined on destruction. Its function must let no exception out.
using palThread = std::jthread;

// A flag that threads wait for. An automatic event lets one waiter through and clears itself.
class palEvent {
public:
    enum class Reset { Manual, Automatic };

    palEvent(Reset reset, bool signalled) : reset_(reset), signalled_(signalled) {}

    void set();
    void reset();
    void wait();
    // False when the time ran out.
    bool waitFor(std::chrono::milliseconds limit);

private:
    const Reset reset_;
    bool signalled_;
    std::mutex mutex_;
    std::condition_variable changed_;
};
