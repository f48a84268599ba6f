#pragma once

#include <functional>
#include <utility>

#include "common/cmnLimits.h"

// Counts what a job has had of something, against one of cmnLimits.
class cmnAllowance {
public:
    // `size` is asked only once the base has been used up, and again whenever its last answer has: a job that is still
    // arriving grows.
    explicit cmnAllowance(const cmnLimit_t& limit, std::function<cmnJobSize_t()> size = {})
        : limit_(limit), size_(std::move(size)) {}

    // False once all that has been taken passes the limit, and from then on.
    bool take(uint64_t amount) {
        taken_ += amount;
        if (taken_ > granted_ && !refused_) {
            grow();
            refused_ = taken_ > granted_;
        }
        return !refused_;
    }
    uint64_t taken() const { return taken_; }
    uint64_t left() {
        grow();
        return granted_ - std::min(granted_, taken_);
    }
    // Does nothing once the limit has been passed.
    void giveBack(uint64_t amount) { taken_ -= refused_ ? 0 : amount; }
    // Forgets what has been taken, but not that it was too much.
    void restart() { taken_ = refused_ ? taken_ : 0; }

private:
    void grow() { granted_ = limit_.of(size_ ? size_() : cmnJobSize_t()); }

    cmnLimit_t limit_;
    std::function<cmnJobSize_t()> size_;
    uint64_t taken_ = 0, granted_ = limit_.base;
    bool refused_ = false;
};
