#pragma once

#include <optional>

#include "common/cmnString.h"
#include "common/stream/cmnStreamBuffered.h"

enum class cmnEncoding : uint32_t { Unknown = 0, Utf8 = 1, Utf16 = 2 };

// Stands between encoded bytes (the link) and UTF-16 units in the machine's order (the user). The user's lengths
// are in bytes, and the user's buffers are char16_t arrays; the position counts encoded bytes.
class cmnTranscode : public cmnStreamBuffered {
public:
    cmnTranscode(cmnStreamRef link, cmnStreamAccessFlags access, size_t bufferSize);

    virtual cmnStringView encodingName() const = 0;
    // Drops a byte-order mark at the present position.
    bool bomSkip();

    // Judges by the first three bytes, which stay unread. No answer when there are none.
    static std::optional<cmnEncoding> encodingSniff(cmnStream& stream);

private:
    virtual std::string_view byteOrderMark() const = 0;
};

// Little-endian UTF-16, passed through.
class cmnTranscodeUTF16 final : public cmnTranscode {
public:
    using cmnTranscode::cmnTranscode;
    cmnStringView encodingName() const override { return u"utf-16"; }

private:
    std::string_view byteOrderMark() const override { return "\xFF\xFE"; }
};

// A read delivers whole characters only, so it needs room for two units to be sure of making progress.
class cmnTranscodeUTF8 final : public cmnTranscode {
public:
    using cmnTranscode::cmnTranscode;
    cmnStringView encodingName() const override { return u"utf-8"; }

    bool read(void* buffer, size_t length, size_t& got) override;
    bool peek(void* buffer, size_t length, size_t& got) override;
    bool write(const void* buffer, size_t length, size_t& written) override;
    bool close() override;

private:
    std::string_view byteOrderMark() const override { return "\xEF\xBB\xBF"; }
    bool encode(std::span<const char16_t> units);

    char16_t heldSurrogate_ = 0;  // ended the last write; its partner may start the next
};
