#pragma once

#include <stdexcept>

#include "common/cmnFormat.h"

// The exception of the filter's own code. Its text is the context ("class::method"), ": " and the message.
class cmnException : public std::runtime_error {
public:
    template <class... Args>
    cmnException(const char* context, std::string_view format, const Args&... args)
        : cmnException(context, cmnFormatV(format, {args...}), Formatted{}) {}

    // Whether an error log has been told of it already.
    bool recorded() const { return recorded_; }

private:
    friend class cmnErrorLog;
    struct Formatted {};
    cmnException(const char* context, const cmnStringA& message, Formatted);

    bool recorded_ = false;
};
