#pragma once

#include "common/cmnErrorLog.h"

// An error log that is active on the calling thread for as long as it lives.
struct testErrorLog : cmnErrorLog {
    testErrorLog() { activate(); }

    // One line for each event: "function: message".
    std::string text() const {
        std::string lines;
        for (const cmnErrorEvent_t& event : events()) {
            lines += cmnFormat("%s: %s\n", event.function, event.message);
        }
        return lines;
    }
};
