#pragma once

#include <exception>

#include "font/engine/tvlErr.h"

// How a failed check deep inside the engine reaches the interface, which returns its status.
class tvlFailure : public std::exception {
public:
    explicit tvlFailure(tvlErr status) : status_(status) {}

    tvlErr status() const { return status_; }
    const char* what() const noexcept override { return "font engine failure"; }

private:
    tvlErr status_;
};

inline void tvlRequire(bool condition, tvlErr otherwise) {
    if (!condition) [[unlikely]] {
        throw tvlFailure(otherwise);
    }
}
