/*
 * Composes a log's path and tracks each thread's current log in a thread-local pointer. Scopes
 * save and restore that pointer, so they must end in reverse order, on their own thread, and
 * before their log does.
 */
#include "platform/palLog.h"

#include <utility>

#include "platform/palHost.h"

namespace {

thread_local palLog* tLog = nullptr;

}  // namespace

palLog::palLog(const char* defaultFolder, const char* fileName, const char* name)
    : path_(palHostGet().outputDir), name_(name ? name : "") {
    if (path_.empty()) {
        path_ = defaultFolder ? defaultFolder : "C:\\Temp";
    }
    if (!path_.ends_with('\\') && !path_.ends_with('/')) {
        path_ += "//";
    }
    path_ += fileName ? fileName : "palLog.txt";
}

palLog::Scope::Scope(palLog& log) : previous_(std::exchange(tLog, &log)) {}
palLog::Scope::~Scope() { tLog = previous_; }

uint32_t palLogTraceLevelSet(uint32_t level) { return tLog ? tLog->traceLevel_.exchange(level) : 0; }
