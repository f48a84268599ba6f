// A task that may crash, hang or ask for any amount of memory, run in a copy of this process.
//
// The copy has the memory of the moment when it was made, one thread, and no descriptor but its end of a pipe. The task
// may allocate, and gets large blocks cleared, so that a library's mistake cannot send what the program had in them. It
// must not use what another thread could have locked at that moment, such as a log. Nothing but the bytes that it sends
// comes out: no messages, exit handlers or core file.
//
// It ends with this object, with the thread that made it, and when it passes a limit. A program that waits for any
// child, or ignores SIGCHLD, does not disturb it.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <functional>

class palChild {
public:
    struct Limits_t {
        uint64_t memory;   // beyond what this process has
        uint64_t seconds;  // of processor time
    };

    palChild(const Limits_t& limits, const std::function<void()>& task);
    ~palChild();
    palChild(const palChild&) = delete;
    palChild& operator=(const palChild&) = delete;

    // For the task. Waits until there is room, and does not return once nobody reads.
    static void Send(const void* bytes, size_t count);

    // False where the system has no process or descriptor to spare.
    bool isStarted() const { return id_ > 0; }

    // Waits for that many bytes. False when the child ends before it has sent them, or could not be made.
    bool read(void* buffer, size_t count);

private:
    int pipe_ = -1;
    pid_t id_ = -1;
};
