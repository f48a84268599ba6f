#pragma once

#include <atomic>
#include <cstdint>

// A job's progress and its cancel request. Any thread may cancel; the request is never taken back.
class cmnProgress {
public:
    enum class Stage : uint32_t { Job = 0, Document = 1, Page = 2 };

    virtual ~cmnProgress() = default;
    virtual void report(Stage) {}

    void cancel() { flags_ |= kCancel; }
    bool cancelled() const { return (flags_ & kCancel) != 0; }

private:
    static constexpr uint32_t kCancel = 0x1;
    std::atomic<uint32_t> flags_ = 0;
};
