#pragma once

#include <functional>
#include <string_view>

#include "hostStreams.h"
#include "platform/palThread.h"

// Standard error: one line for each event and, on a terminal, how far the job has come. Any thread may use it.
class hostConsole {
public:
    hostConsole();

    // A palListener whose context is the console.
    static void OnEvent(void* console, const char* function, uint32_t category, uint32_t code, const char* message);

    void error(std::string_view text);
    unsigned errors() const { return errors_; }
    // Each only on a terminal. A status stays until the next line replaces it.
    void status(std::string_view text);
    void remark(std::string_view text);

private:
    void put(std::string_view text, const char* ending);

    const bool terminal_;
    std::mutex lock_;
    std::atomic<unsigned> errors_ = 0;
};

// While it lives, shows the spool's progress and answers Ctrl-C by calling `cancel`; a second Ctrl-C ends the
// program. Construct it before any other thread is started.
class hostWatcher {
public:
    hostWatcher(hostConsole& console, const hostSpool& spool, std::function<void()> cancel);
    ~hostWatcher();

private:
    void watch(const std::stop_token& stop);

    hostConsole& console_;
    const hostSpool& spool_;
    std::function<void()> cancel_;
    palThread thread_;
};
