#pragma once

#include <atomic>
#include <cstdint>
#include <string>

// The platform log's configuration: where a trace would go and how detailed it would be. Nothing writes the file.
// A thread takes one as its own through a palLog::Scope.
class palLog {
public:
    // Any argument may be null. The machine's "OutputDir" wins over `defaultFolder`.
    palLog(const char* defaultFolder, const char* fileName, const char* name = nullptr);
    palLog(const palLog&) = delete;
    palLog& operator=(const palLog&) = delete;

    const std::string& path() const { return path_; }
    const std::string& name() const { return name_; }

    // Makes a log the calling thread's for as long as it lives.
    class Scope {
    public:
        explicit Scope(palLog& log);
        ~Scope();
        Scope(const Scope&) = delete;
        Scope& operator=(const Scope&) = delete;

    private:
        palLog* previous_;
    };

private:
    friend uint32_t palLogTraceLevelSet(uint32_t);

    std::string path_;
    std::string name_;
    std::atomic<uint32_t> traceLevel_ = 0;
};

// Sets the level of the calling thread's log and answers the previous one; without a log, 0.
uint32_t palLogTraceLevelSet(uint32_t level);
