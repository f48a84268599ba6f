#pragma once

#include "color/core/io/cmmStream.h"

using cmmDigest_t = std::array<uint8_t, 16>;

// The MD5 digest (RFC 1321) of everything that is written, in the order of writing. It identifies contents; it is
// no protection against forgery.
class cmmMd5Stream final : public cmmStream {
public:
    // Later writes extend the same message.
    cmmDigest_t digest() const;

private:
    uint64_t size() const override { return length_; }
    void writeAt(uint64_t position, std::span<const uint8_t> bytes) override;
    void _transform();

    std::array<uint32_t, 4> state_ = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
    std::array<uint8_t, 64> block_{};
    uint64_t length_ = 0;
};
