/*
 * Keeps the active logs of each thread as a chain through previous_, with the newest in tActive.
 * Events pass through record(), which formats the message, stores it while there is room and hands
 * stored events to the platform. An exception thrown after recording is marked, so that
 * RecordCaught() does not log the same failure again further up. Failures for lack of memory are
 * counted per thread, apart from the events.
 */
#include "common/cmnErrorLog.h"

#include <utility>

#include "common/cmnErrorWatch.h"
#include "common/cmnProgress.h"
#include "platform/palHost.h"

namespace {

constexpr size_t kLongestMessage = 2047;

thread_local cmnErrorLog* tActive = nullptr;
thread_local const cmnProgress* tJob = nullptr;
thread_local uint64_t tOutOfMemory = 0;

}  // namespace

// While this lives, a cancelled job's events are dropped. Each mute puts back the job it found, so
// nested ones have to end in reverse order.
cmnErrorMute::cmnErrorMute(const cmnProgress& job) : previous_(std::exchange(tJob, &job)) {}
cmnErrorMute::~cmnErrorMute() { tJob = previous_; }

uint64_t cmnOutOfMemoryCount() { return tOutOfMemory; }

void cmnOutOfMemoryNote() noexcept {
    try {
        // Rethrowing is how the type of the exception now being handled is found out. Outside a
        // handler the pointer is null and nothing is counted.
        if (const std::exception_ptr handled = std::current_exception()) {
            std::rethrow_exception(handled);
        }
    } catch (const std::bad_alloc&) {
        ++tOutOfMemory;
    } catch (...) {
        // Any other exception is still with its own handler.
    }
}

cmnErrorLog::cmnErrorLog(palLog* platformLog, uint32_t maxEvents) : platformLog_(platformLog), maxEvents_(maxEvents) {}

cmnErrorLog::~cmnErrorLog() {
    // Walks the links themselves, so a log can be taken out of the middle of the chain. One that
    // was never activated is not found, and nothing changes.
    for (cmnErrorLog** link = &tActive; *link; link = &(*link)->previous_) {
        if (*link == this) {
            *link = previous_;
            break;
        }
    }
}

void cmnErrorLog::activate() {
    // Activating the top log again would link it to itself, and the destructor's walk might never
    // end.
    if (tActive != this) {
        previous_ = tActive;
        tActive = this;
    }
}

cmnErrorLog* cmnErrorLog::Active() { return tActive; }

cmnErrorLog& cmnErrorLog::Required() {
    if (!tActive) {
        throw cmnException("cmnErrorLog::Add", "No active log to add event to");
    }
    return *tActive;
}

void cmnErrorLog::addV(cmnErrorCategory category, cmnErrorCode code, cmnErrorAction action, const char* function,
                       std::string_view format, cmnFormatArgs args) {
    const cmnStringA message = record(category, code, function, format, args);
    if (action == cmnErrorAction::Throw) {
        ThrowRecorded(function, message);
    }
}

cmnStringA cmnErrorLog::record(cmnErrorCategory category, cmnErrorCode code, const char* function,
                               std::string_view format, cmnFormatArgs args) {
    // Counting comes first, so that it happens even when the event is dropped below.
    cmnOutOfMemoryNote();
    tOutOfMemory += code == cmnErrorCode::NoMemory;
    cmnStringA message = cmnFormatV(format, args);
    message.resize(std::min(message.size(), kLongestMessage));
    // The oldest events win. The message is returned even if it is not stored, because the
    // exception to be thrown needs it.
    if (events_.size() < maxEvents_ && !(tJob && tJob->cancelled())) {
        events_.push_back({function, category, code, message});
        palEventReport(function, uint32_t(category), uint32_t(code), message.c_str());
    }
    return message;
}

void cmnErrorLog::ThrowRecorded(const char* function, const cmnStringA& message) {
    cmnException exception(function, message, cmnException::Formatted{});
    exception.recorded_ = true;
    throw exception;
}

bool cmnErrorLog::IsRecorded(const std::exception& exception) noexcept {
    const auto* own = dynamic_cast<const cmnException*>(&exception);
    return own && own->recorded();
}

void cmnErrorLog::RecordCaught(cmnErrorCategory category, const char* function, const std::exception& exception,
                               cmnErrorCode code) noexcept {
    // Done before the return below, so that a thread without a log counts too.
    cmnOutOfMemoryNote();
    if (!tActive || IsRecorded(exception)) {
        return;
    }
    try {
        tActive->record(category, code, function, "Exception - %s", {exception.what()});
    } catch (const std::bad_alloc&) {
        // With no memory for it the event is dropped; the operation still fails.
    }
}
