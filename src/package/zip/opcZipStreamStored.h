#pragma once

#include "package/zip/opcZipMember.h"

// Reads an extent of known length as it stands, with free seeking: a stored member, a parked one, or the deflated
// bytes of a member that is being copied.
class opcZipStreamStored final : public cmnStream {
public:
    // With `signalsEnd` a read that reaches the end sets the End flag, as reading a deflated member does.
    explicit opcZipStreamStored(opcZipExtent_t extent, bool signalsEnd = false);

    bool read(void* buffer, size_t length, size_t& got) override;
    bool peek(void* buffer, size_t length, size_t& got) override;
    // The target is clamped to the data.
    int64_t seek(int64_t offset, cmnSeekOrigin origin) override;
    bool sizeGet(uint64_t& size) override;

private:
    opcZipExtent_t extent_;
    uint64_t limit_;
    bool signalsEnd_;
};
