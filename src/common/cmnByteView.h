#pragma once

#include <cstdint>
#include <span>

#include "common/cmnException.h"

// Thrown by a cmnByteView for a read beyond its end.
class cmnRangeError : public cmnException {
public:
    using cmnException::cmnException;
};

// Untrusted binary data with its real length. Every access is checked, so code that reads through a view can
// follow the file format and nothing else. It does not own the bytes. Numbers are big-endian unless named `le`.
class cmnByteView {
public:
    constexpr cmnByteView() = default;
    constexpr cmnByteView(std::span<const uint8_t> bytes) : bytes_(bytes) {}
    cmnByteView(const std::vector<uint8_t>& bytes) : bytes_(bytes) {}
    cmnByteView(const void* data, size_t size) : bytes_(static_cast<const uint8_t*>(data), size) {}

    constexpr const uint8_t* data() const { return bytes_.data(); }
    constexpr size_t size() const { return bytes_.size(); }
    constexpr bool empty() const { return bytes_.empty(); }
    constexpr const uint8_t* begin() const { return data(); }
    constexpr const uint8_t* end() const { return data() + size(); }
    constexpr std::span<const uint8_t> bytes() const { return bytes_; }
    std::string_view text() const { return {reinterpret_cast<const char*>(data()), size()}; }

    constexpr bool has(uint64_t offset, uint64_t length) const { return offset <= size() && length <= size() - offset; }

    cmnByteView sub(uint64_t offset, uint64_t length) const { return {checked(offset, length), size_t(length)}; }
    cmnByteView from(uint64_t offset) const { return {checked(offset, 0), size_t(size() - offset)}; }
    // As much of the range as the view holds, which may be nothing.
    cmnByteView clipped(uint64_t offset, uint64_t length) const {
        return offset > size() ? cmnByteView() : sub(offset, std::min<uint64_t>(length, size() - offset));
    }

    uint8_t u8(uint64_t offset) const { return *checked(offset, 1); }
    int8_t i8(uint64_t offset) const { return int8_t(u8(offset)); }
    uint16_t u16(uint64_t offset) const { return big<uint16_t, 2>(offset); }
    int16_t i16(uint64_t offset) const { return int16_t(u16(offset)); }
    uint32_t u24(uint64_t offset) const { return big<uint32_t, 3>(offset); }
    uint32_t u32(uint64_t offset) const { return big<uint32_t, 4>(offset); }
    int32_t i32(uint64_t offset) const { return int32_t(u32(offset)); }
    uint64_t u64(uint64_t offset) const { return big<uint64_t, 8>(offset); }
    uint16_t u16le(uint64_t offset) const { return __builtin_bswap16(u16(offset)); }
    uint32_t u32le(uint64_t offset) const { return __builtin_bswap32(u32(offset)); }
    uint64_t u64le(uint64_t offset) const { return __builtin_bswap64(u64(offset)); }

private:
    const uint8_t* checked(uint64_t offset, uint64_t length) const {
        if (!has(offset, length)) [[unlikely]] {
            throwOutOfRange(offset, length);
        }
        return data() + offset;
    }

    template <class T, int Bytes>
    T big(uint64_t offset) const {
        const uint8_t* bytes = checked(offset, Bytes);
        T value = 0;
        for (int i = 0; i < Bytes; ++i) {
            value = T(value << 8 | bytes[i]);
        }
        return value;
    }

    [[noreturn]] void throwOutOfRange(uint64_t offset, uint64_t length) const;

    std::span<const uint8_t> bytes_;
};

// A four-character code as a big-endian number: cmnTag("head").
constexpr uint32_t cmnTag(const char (&text)[5]) {
    return uint32_t(uint8_t(text[0])) << 24 | uint32_t(uint8_t(text[1])) << 16 | uint32_t(uint8_t(text[2])) << 8 |
           uint8_t(text[3]);
}
