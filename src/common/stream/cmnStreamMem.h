#pragma once

#include <span>
#include <vector>

#include "common/cmnString.h"
#include "common/stream/cmnStream.h"
#include "platform/palResource.h"

// A stream over one block of memory. The block never grows, and reaching its end does not set the End flag.
class cmnStreamMem : public cmnStream {
public:
    // Over the caller's bytes, which outlive the stream.
    cmnStreamMem(const void* data, size_t size);
    cmnStreamMem(void* data, size_t size, cmnStreamAccessFlags access);
    // Over bytes of its own.
    explicit cmnStreamMem(std::vector<uint8_t> bytes, cmnStreamAccessFlags access = cmnStreamAccess::Read);
    // Over a copy of the rest of another stream. Throws when that cannot be read.
    explicit cmnStreamMem(cmnStream& source);

    std::span<const uint8_t> bytes() const { return block_; }

    bool read(void* buffer, size_t length, size_t& got) override;
    bool peek(void* buffer, size_t length, size_t& got) override;
    bool write(const void* buffer, size_t length, size_t& written) override;
    int64_t seek(int64_t offset, cmnSeekOrigin origin) override;
    bool sizeGet(uint64_t& size) override;

protected:
    void setBlock(std::span<const uint8_t> block);

private:
    std::vector<uint8_t> owned_;
    std::span<uint8_t> block_;
};

// Reads a resource, which is looked up on first use; until then its size is 0.
class cmnStreamResource final : public cmnStreamMem {
public:
    cmnStreamResource(palModule module, cmnStringView name, cmnStringView type);

    bool peek(void* buffer, size_t length, size_t& got) override;
    bool write(const void* buffer, size_t length, size_t& written) override;
    int64_t seek(int64_t offset, cmnSeekOrigin origin) override;

private:
    bool load();

    palModule module_;
    cmnString name_, type_;
    bool loaded_ = false;
};

// A readable, writable stream in memory that grows as it is written.
class cmnStreamVector final : public cmnStream {
public:
    cmnStreamVector();

    const std::vector<uint8_t>& bytes() const { return bytes_; }

    bool read(void* buffer, size_t length, size_t& got) override;
    bool peek(void* buffer, size_t length, size_t& got) override;
    bool write(const void* buffer, size_t length, size_t& written) override;
    int64_t seek(int64_t offset, cmnSeekOrigin origin) override;
    bool sizeGet(uint64_t& size) override;

private:
    std::vector<uint8_t> bytes_;
};

// The rest of a stream. Throws when it cannot be read, or ends short of the size that it gave.
std::vector<uint8_t> cmnStreamDrain(cmnStream& source);
