// The two ends of the pipeline that the host stands in for.
#pragma once

#include <string>

#include "common/cmnProgress.h"
#include "common/stream/cmnFileStream.h"

// The job as a spooler hands it over: whatever has arrived can be read again. A job from a pipe is kept in a temporary
// file for that, and its size is not known beforehand.
class hostSpool final : public cmnStream {
public:
    // "-" is standard input. Throws hostUsageError when the job cannot be read. A wait for data ends with `progress`.
    hostSpool(const std::string& path, const cmnProgress& progress);
    ~hostSpool() override;

    bool read(void* buffer, size_t length, size_t& got) override;
    int64_t seek(int64_t offset, cmnSeekOrigin origin) override;
    bool sizeGet(uint64_t& size) override;

    // For a progress display on another thread. The size is 0 for a pipe.
    uint64_t handedOver() const { return furthest_; }
    uint64_t size() const { return size_; }

private:
    bool readPipe(void* buffer, size_t length, size_t& got);
    bool readOn(uint64_t target);

    const cmnProgress& progress_;
    int descriptor_;
    uint64_t size_ = 0;
    std::atomic<uint64_t> furthest_ = 0;
    std::unique_ptr<cmnFileTempStream> arrived_;  // null for a file
};

// Where the printer data goes. The file is made when the first byte comes.
class hostPort final : public cmnStream {
public:
    // "-" is standard output.
    explicit hostPort(std::string path) : cmnStream(cmnStreamAccess::Write), path_(std::move(path)) {}
    ~hostPort() override { close(); }

    // Makes the file now.
    bool open();
    bool write(const void* buffer, size_t length, size_t& written) override;
    bool close() override;

    const std::string& path() const { return path_; }
    // The path and the system's words, once the port has failed.
    const std::string& failure() const { return failure_; }

private:
    bool systemFailure();

    std::string path_, failure_;
    int descriptor_ = -1;
};
