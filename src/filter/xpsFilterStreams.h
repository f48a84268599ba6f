// The pipeline's streams as cmnStreams. Failures are recorded in the calling thread's error log.
#pragma once

#include "common/cmnProgress.h"
#include "common/stream/cmnStream.h"
#include "platform/palPipeline.h"

// The spool data, which is still arriving: it seeks forwards by reading. Once the job is cancelled it fails.
class xpsFilterReadStream final : public cmnStream {
public:
    xpsFilterReadStream(IPrintReadStream& reader, const cmnProgress& progress)
        : cmnStream(cmnStreamAccess::Read, cmnStreamState::RandomAccess), reader_(reader), progress_(progress) {}

    bool read(void* buffer, size_t length, size_t& got) override;
    int64_t seek(int64_t offset, cmnSeekOrigin origin) override;

private:
    static constexpr uint64_t kToTheEnd = INT64_MAX;

    bool isLive();
    bool seekBack(uint64_t target, const char* function);
    bool _skipTo(uint64_t target);

    IPrintReadStream& reader_;
    const cmnProgress& progress_;
    uint64_t furthest_ = 0;
};

// The printer data.
class xpsFilterWriteStream final : public cmnStream {
public:
    explicit xpsFilterWriteStream(IPrintWriteStream& writer) : cmnStream(cmnStreamAccess::Write), writer_(writer) {}

    // An output module may call this on the band worker, which has no error log to record in.
    bool write(const void* buffer, size_t length, size_t& written) override;

private:
    IPrintWriteStream& writer_;
};
