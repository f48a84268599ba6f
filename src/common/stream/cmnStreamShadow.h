#pragma once

#include "common/stream/cmnStream.h"

// A view of a shared stream with a position of its own, which starts as the target's.
class cmnStreamShadow final : public cmnStreamLinked {
public:
    explicit cmnStreamShadow(const cmnStreamRef& target);

    bool read(void* buffer, size_t length, size_t& got) override;
    bool peek(void* buffer, size_t length, size_t& got) override;
    bool write(const void* buffer, size_t length, size_t& written) override;
    int64_t seek(int64_t offset, cmnSeekOrigin origin) override;
    bool sizeGet(uint64_t& size) override;

private:
    template <class Operation>
    bool atOwnPosition(Operation operation);
};
