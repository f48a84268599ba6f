#pragma once

#include "common/stream/cmnFileStream.h"

// Stages what is written in a temporary file, and appends it to the target on close() unless the stream has
// failed. Positions are those that the bytes will have in the target. Destruction closes too, but only close()
// can say whether the target took the bytes.
class cmnStreamAtomicWrite final : public cmnStreamLinked {
public:
    explicit cmnStreamAtomicWrite(cmnStreamRef target);
    ~cmnStreamAtomicWrite() override;

    bool write(const void* buffer, size_t length, size_t& written) override;
    int64_t seek(int64_t offset, cmnSeekOrigin origin) override;
    bool close() override;

private:
    bool isOpen();

    std::unique_ptr<cmnFileTempStream> staging_;
};
