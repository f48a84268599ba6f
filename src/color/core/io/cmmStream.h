#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "color/core/cmmStatus.h"

enum class cmmWhence_t { Start, Current, BackFromEnd };

// Bytes to read or write, with typed access on top. Numbers are big-endian on every stream, as in ICC profiles.
// Positions count from the base offset and may lie beyond the end; the next transfer checks them.
class cmmStream {
public:
    virtual ~cmmStream() = default;

    // Delivers fewer bytes than asked when the end comes first. Throws ReadPastEnd when there are none at all.
    size_t readSome(std::span<uint8_t> buffer);
    // All or ReadPastEnd; all or WritePastEnd.
    void readBytes(std::span<uint8_t> buffer);
    void writeBytes(std::span<const uint8_t> bytes);
    void writeText(std::string_view text);  // without a terminator
    void writeZeros(size_t count);

    uint64_t tell() const { return position_ - base_; }
    void seek(int64_t offset, cmmWhence_t whence = cmmWhence_t::Start);
    void skip(int64_t count) { seek(count, cmmWhence_t::Current); }
    uint64_t remaining() const { return size() - std::min(position_, size()); }
    bool atEnd() const { return remaining() == 0; }
    // Returns the previous one.
    uint64_t setBase(uint64_t base);

    template <class T>
    void readTyped(std::span<T> values) {
        readBytes({reinterpret_cast<uint8_t*>(values.data()), values.size_bytes()});
        for (T& value : values) {
            value = bigEndian(value);
        }
    }
    template <class T>
    T read() {
        T value;
        readTyped<T>({&value, 1});
        return value;
    }
    // Checks that the stream holds so many values before it allocates.
    template <class T>
    std::vector<T> readVector(uint64_t count) {
        cmmRequire(count <= remaining() / sizeof(T), cmmStatus_t::ReadPastEnd);
        std::vector<T> values(count);
        readTyped<T>(values);
        return values;
    }

    template <class T>
    void writeTyped(std::span<const T> values) {
        std::array<T, 512> chunk;
        while (!values.empty()) {
            const size_t count = std::min(values.size(), chunk.size());
            std::ranges::transform(values.first(count), chunk.begin(), bigEndian<T>);
            writeBytes({reinterpret_cast<const uint8_t*>(chunk.data()), count * sizeof(T)});
            values = values.subspan(count);
        }
    }
    // write<uint32_t>(a, b, c) writes three words.
    template <class T, class... Values>
    void write(Values... values) {
        writeTyped<T>(std::array<T, sizeof...(Values)>{static_cast<T>(values)...});
    }

protected:
    // The raw length; for a stream that grows, the high-water mark.
    virtual uint64_t size() const = 0;
    // Transfers at a raw position. A read lies wholly within size(). Each fails unless overridden.
    virtual void readAt(uint64_t position, std::span<uint8_t> buffer);
    virtual void writeAt(uint64_t position, std::span<const uint8_t> bytes);

private:
    template <class T>
    static T bigEndian(T value) {
        auto bytes = std::bit_cast<std::array<uint8_t, sizeof(T)>>(value);
        if constexpr (std::endian::native == std::endian::little) {
            std::ranges::reverse(bytes);
        }
        return std::bit_cast<T>(bytes);
    }

    uint64_t base_ = 0;
    uint64_t position_ = 0;
};

// The caller's memory, which must outlive the stream. A write that does not fit writes nothing.
class cmmMemStream final : public cmmStream {
public:
    explicit cmmMemStream(std::span<const uint8_t> bytes) : readable_(bytes) {}
    static cmmMemStream writable(std::span<uint8_t> bytes);

private:
    uint64_t size() const override { return readable_.size(); }
    void readAt(uint64_t position, std::span<uint8_t> buffer) override;
    void writeAt(uint64_t position, std::span<const uint8_t> bytes) override;

    std::span<const uint8_t> readable_;
    std::span<uint8_t> writable_;
};

// Collects what is written in memory of its own.
class cmmBufferStream final : public cmmStream {
public:
    std::vector<uint8_t> take() { return std::move(bytes_); }

private:
    uint64_t size() const override { return bytes_.size(); }
    void writeAt(uint64_t position, std::span<const uint8_t> bytes) override;

    std::vector<uint8_t> bytes_;
};

// Measures what is written and keeps none of it.
class cmmCountStream final : public cmmStream {
public:
    uint64_t size() const override { return std::max(highWater_, tell()); }

private:
    void writeAt(uint64_t position, std::span<const uint8_t> bytes) override;

    uint64_t highWater_ = 0;
};

// A window of another stream, which must outlive it. It ends where the parent ends, if that is sooner.
class cmmSubStream final : public cmmStream {
public:
    cmmSubStream(cmmStream& parent, uint32_t offset, uint32_t length);

private:
    uint64_t size() const override { return length_; }
    void readAt(uint64_t position, std::span<uint8_t> buffer) override;
    void writeAt(uint64_t position, std::span<const uint8_t> bytes) override;

    cmmStream& parent_;
    uint64_t offset_;
    uint64_t length_;
};
