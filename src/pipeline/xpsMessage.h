// Reporting in the job pipeline.
#pragma once

#include "common/cmnErrorLog.h"
#include "xml/xmlReader.h"

// One of the pipeline's failures, as a row of a table. Recording it answers false, for the caller to return.
struct xpsMessage_t {
    const char* function;
    cmnErrorCategory category;
    cmnErrorCode code;
    const char* format;

    template <class... Args>
    bool record(const Args&... args) const {
        cmnErrorLog::Record(category, code, function, format, args...);
        return false;
    }

    // For a format that starts with "%ls[%u]".
    template <class... Args>
    bool recordAt(const xmlReader& reader, const Args&... args) const {
        return record(reader.sourceName(), reader.line(), args...);
    }

    // Another text from the same place.
    constexpr xpsMessage_t reworded(const char* text) const { return {function, category, code, text}; }
};

// Records a general failure of the package's structure, and answers false.
template <class... Args>
bool xpsFail(const char* function, const char* format, const Args&... args) {
    return xpsMessage_t{function, cmnErrorCategory::Package, cmnErrorCode::Failure, format}.record(args...);
}

// Runs an operation that may throw. An exception is recorded, and gives an empty answer: false or null.
template <class Operation>
auto xpsGuarded(const char* function, Operation&& operation, cmnErrorCategory category = cmnErrorCategory::Package)
    -> decltype(operation()) {
    try {
        return operation();
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(category, function, exception);
        return {};
    }
}
