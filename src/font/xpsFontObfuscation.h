// The font obfuscation of XPS: the first 32 bytes of the file are XORed with the GUID that names its part.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "common/cmnString.h"
#include "common/stream/cmnStream.h"

class xpsFontKey {
public:
    static constexpr size_t kCoveredBytes = 32;

    // Nothing unless the name, less its folder and extension, is 32 hexadecimal digits with optional hyphens.
    static std::optional<xpsFontKey> FromName(cmnStringView partName);

    // Obfuscates, or restores, bytes that lie at `offset` in the file.
    void apply(std::span<uint8_t> bytes, uint64_t offset = 0) const;

private:
    std::array<uint8_t, 16> guid_{};  // in the order of the name
};

// The plain file, over a stream of the obfuscated one.
class xpsFontObfStream final : public cmnStreamLinked {
public:
    xpsFontObfStream(cmnStreamRef obfuscated, cmnStreamAccessFlags access, const xpsFontKey& key)
        : cmnStreamLinked(std::move(obfuscated), access), key_(key) {}

    bool read(void* buffer, size_t length, size_t& got) override {
        return fetch(&cmnStream::read, buffer, length, got);
    }
    bool peek(void* buffer, size_t length, size_t& got) override {
        return fetch(&cmnStream::peek, buffer, length, got);
    }
    bool write(const void* buffer, size_t length, size_t& written) override;
    int64_t seek(int64_t offset, cmnSeekOrigin origin) override;
    uint64_t tell() const override { return link_ ? link_->tell() : 0; }
    bool sizeGet(uint64_t& size) override { return link_ && link_->sizeGet(size); }

private:
    bool fetch(bool (cmnStream::*operation)(void*, size_t, size_t&), void* buffer, size_t length, size_t& got);

    xpsFontKey key_;
};
