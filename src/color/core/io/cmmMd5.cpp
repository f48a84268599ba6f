/*
 * Computes MD5 as the bytes arrive. writeAt collects them in block_ and has _transform mix each
 * full 64 bytes into state_; length_ counts the whole message and, modulo 64, tells how full the
 * block is. digest pads and finishes a copy, so the running state stays open for more writes.
 */
#include "color/core/io/cmmMd5.h"

#include "common/cmnByteView.h"

namespace {

// floor(2^32 |sin(i + 1)|)
constexpr uint32_t kSines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};
constexpr int kRotations[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

}  // namespace

void cmmMd5Stream::_transform() {
    const cmnByteView words(block_);
    auto [a, b, c, d] = state_;
    for (unsigned i = 0; i < 64; ++i) {
        const unsigned round = i / 16;
        const uint32_t mixes[] = {(b & c) | (~b & d), (d & b) | (~d & c), b ^ c ^ d, c ^ (b | ~d)};
        // The message word to use, before the modulo. Step 17 is in round 1: 5 * 17 + 1 = 86 and
        // 86 % 16 = 6, so it takes the word at byte 24 and rotates by 9.
        const unsigned picks[] = {i, 5 * i + 1, 3 * i + 5, 7 * i};
        const uint32_t sum = a + mixes[round] + kSines[i] + words.u32le(picks[round] % 16 * 4);
        a = d;
        d = c;
        c = b;
        b += std::rotl(sum, kRotations[round][i % 4]);
    }
    state_ = {state_[0] + a, state_[1] + b, state_[2] + c, state_[3] + d};
}

// The position is ignored, so seeking does not change the digest.
void cmmMd5Stream::writeAt(uint64_t, std::span<const uint8_t> bytes) {
    for (const uint8_t byte : bytes) {
        block_[length_ % block_.size()] = byte;
        if (++length_ % block_.size() == 0) {
            _transform();
        }
    }
}

cmmDigest_t cmmMd5Stream::digest() const {
    constexpr size_t kLengthOffset = 56;
    cmmMd5Stream padded = *this;
    padded.write<uint8_t>(0x80);
    // The length must fill the last 8 bytes of a block. After 3 bytes and the 0x80, 52 zeros
    // follow; after 56 bytes the padding runs on into a second block.
    while (padded.length_ % block_.size() != kLengthOffset) {
        padded.write<uint8_t>(0);
    }
    for (unsigned byte = 0; byte < 8; ++byte) {
        // length_ is this object's, without the padding. The low byte goes first, and the eighth
        // completes the block and so triggers the last _transform.
        padded.write<uint8_t>((length_ * 8) >> (8 * byte));
    }
    cmmDigest_t digest;
    for (unsigned byte = 0; byte < digest.size(); ++byte) {
        digest[byte] = static_cast<uint8_t>(padded.state_[byte / 4] >> (8 * (byte % 4)));
    }
    return digest;
}
