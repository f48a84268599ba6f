#pragma once

#include <algorithm>
#include <cstdint>

#include "common/cmnException.h"

// Bounds work of which a few bytes of a job can ask for any amount. It counts the work and never the clock, so that a
// job ends in the same way on every machine. The owner chooses the unit; whoever does the work pays for it first.
class cmnAllowance {
public:
    // Without a limit.
    cmnAllowance() = default;
    // The two texts make the exception, and must outlive the allowance.
    cmnAllowance(uint64_t amount, const char* function, const char* message)
        : left_(amount), function_(function), message_(message) {}
    cmnAllowance(const cmnAllowance&) = delete;
    cmnAllowance& operator=(const cmnAllowance&) = delete;

    uint64_t left() const { return left_; }
    void earn(uint64_t amount) { left_ += std::min(amount, UINT64_MAX - left_); }
    // Throws cmnException when less is left, and then leaves nothing.
    void spend(uint64_t amount) {
        if (amount > left_) [[unlikely]] {
            overdrawn();
        }
        left_ -= amount;
    }

private:
    [[noreturn, gnu::noinline]] void overdrawn() {
        left_ = 0;
        throw cmnException(function_, "%s", message_);
    }

    uint64_t left_ = UINT64_MAX;
    const char* function_ = "";
    const char* message_ = "";
};
