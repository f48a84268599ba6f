#pragma once

#include <vector>

#include "common/cmnException.h"

class palLog;

// The area that reports.
enum class cmnErrorCategory : uint32_t {
    Package = 0,
    Markup = 2,
    Stream = 3,
    Buffer = 4,
    Content = 5,  // a document breaks a rule of XPS
    Filter = 6,
    Image = 7,
    Color = 8,
    Font = 9,
    FontEngine = 10,
    Xml = 11,
    Compatibility = 12,
    Zip = 13,
};

enum class cmnErrorCode : uint32_t {
    Invalid = 1,
    Missing = 2,
    Conflict = 3,
    Duplicate = 3,
    Unsupported = 4,
    NoMemory = 5,
    Failure = 6,
    CannotOpen = 7,
    Io = 9,
};

enum class cmnErrorAction : uint32_t { Record = 1, Throw = 2 };

struct cmnErrorEvent_t {
    const char* function;  // a static text
    cmnErrorCategory category;
    cmnErrorCode code;
    cmnStringA message;
};

// The first few failures of one job, oldest first. A log belongs to one thread; the static members record in the
// calling thread's active log, and throw "No active log to add event to" when it has none.
class cmnErrorLog {
public:
    static constexpr uint32_t kJobEvents = 16;

    explicit cmnErrorLog(palLog* platformLog = nullptr, uint32_t maxEvents = kJobEvents);
    ~cmnErrorLog();
    cmnErrorLog(const cmnErrorLog&) = delete;
    cmnErrorLog& operator=(const cmnErrorLog&) = delete;

    // Makes this the calling thread's log until it is destroyed; then the log that was active before is again.
    void activate();
    static cmnErrorLog* Active();

    const std::vector<cmnErrorEvent_t>& events() const { return events_; }
    palLog* platformLog() const { return platformLog_; }

    template <class... Args>
    void add(cmnErrorCategory category, cmnErrorCode code, cmnErrorAction action, const char* function,
             std::string_view format, const Args&... args) {
        addV(category, code, action, function, format, {args...});
    }

    template <class... Args>
    static void Add(cmnErrorCategory category, cmnErrorCode code, cmnErrorAction action, const char* function,
                    std::string_view format, const Args&... args) {
        Required().addV(category, code, action, function, format, {args...});
    }

    // Add() with each of its two actions.
    template <class... Args>
    static void Record(cmnErrorCategory category, cmnErrorCode code, const char* function, std::string_view format,
                       const Args&... args) {
        Required().addV(category, code, cmnErrorAction::Record, function, format, {args...});
    }

    template <class... Args>
    [[noreturn]] static void Throw(cmnErrorCategory category, cmnErrorCode code, const char* function,
                                   std::string_view format, const Args&... args) {
        ThrowRecorded(function, Required().record(category, code, function, format, {args...}));
    }

    // Whether the exception came from a log, which has its event already.
    static bool IsRecorded(const std::exception& exception) noexcept;
    // For an exception that is not passed on: records "Exception - %s" unless it came from a log in the first
    // place. Does nothing on a thread without a log.
    static void RecordCaught(cmnErrorCategory category, const char* function, const std::exception& exception,
                             cmnErrorCode code = cmnErrorCode::Failure) noexcept;

    void addV(cmnErrorCategory category, cmnErrorCode code, cmnErrorAction action, const char* function,
              std::string_view format, cmnFormatArgs args);

private:
    static cmnErrorLog& Required();
    [[noreturn]] static void ThrowRecorded(const char* function, const cmnStringA& message);
    cmnStringA record(cmnErrorCategory category, cmnErrorCode code, const char* function, std::string_view format,
                      cmnFormatArgs args);

    palLog* platformLog_;
    uint32_t maxEvents_;
    std::vector<cmnErrorEvent_t> events_;
    cmnErrorLog* previous_ = nullptr;
};
