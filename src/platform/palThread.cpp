#include "platform/palThread.h"

void palEvent::set() {
    // Notified under the lock, since a waiter may destroy the event as soon as it wakes.
    const std::lock_guard lock(mutex_);
    signalled_ = true;
    changed_.notify_all();
}

void palEvent::reset() {
    const std::lock_guard lock(mutex_);
    signalled_ = false;
}

void palEvent::wait() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return signalled_; });
    signalled_ = reset_ == Reset::Manual;
}

bool palEvent::waitFor(std::chrono::milliseconds limit) {
    std::unique_lock lock(mutex_);
    if (!changed_.wait_for(lock, limit, [&] { return signalled_; })) {
        return false;
    }
    signalled_ = reset_ == Reset::Manual;
    return true;
}
