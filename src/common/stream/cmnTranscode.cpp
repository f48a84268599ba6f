/*
 * Converts between the link's encoded bytes and the user's UTF-16 units on top of the buffered
 * stream. For UTF-8, reads convert from unread() and writes convert into room(), so the buffer
 * holds encoded bytes in both directions. Characters split across a boundary are carried over: an
 * incomplete sequence stays unread until the next fill, and a high surrogate waits in
 * heldSurrogate_ for the next write or for close().
 */
#include "common/stream/cmnTranscode.h"

#include <utility>

cmnTranscode::cmnTranscode(cmnStreamRef link, cmnStreamAccessFlags access, size_t bufferSize)
    : cmnStreamBuffered(std::move(link), access, bufferSize) {}

bool cmnTranscode::bomSkip() {
    const std::string_view mark = byteOrderMark();
    // A stream shorter than the mark is no error: the comparison just fails and its bytes stay
    // unread.
    const bool ok = unread().size() >= mark.size() || _bufferFill();
    if (std::string_view(reinterpret_cast<const char*>(unread().data()), unread().size()).starts_with(mark)) {
        consume(mark.size());
    }
    return ok;
}

std::optional<cmnEncoding> cmnTranscode::encodingSniff(cmnStream& stream) {
    uint8_t b[3] = {};
    size_t got = 0;
    if (!stream.peek(b, sizeof b, got) || got == 0) {
        return std::nullopt;
    }
    if (b[0] == 0xEF && b[1] == 0xBB && b[2] == 0xBF) {
        return cmnEncoding::Utf8;
    }
    const bool marked = b[0] == 0xFF && b[1] == 0xFE;
    // An ASCII character in little-endian UTF-16 has a zero high byte: 3C 00 3F counts as UTF-16,
    // while 3C 3F 78 stays Unknown. Bytes that did not arrive are still 0, so 3C 00 alone is
    // Unknown too.
    const bool startsWithWideAscii = b[0] != 0 && b[1] == 0 && b[2] != 0;
    return marked || startsWithWideAscii ? cmnEncoding::Utf16 : cmnEncoding::Unknown;
}

bool cmnTranscodeUTF8::peek(void* buffer, size_t length, size_t& got) {
    const std::span units(static_cast<char16_t*>(buffer), length / sizeof(char16_t));
    // A unit never needs more than 4 bytes of UTF-8, so that many unread bytes for each unit make
    // a fill unnecessary. For 5 units, 20 bytes are enough, but 19 cause a fill.
    constexpr size_t kLongestSequence = 4;
    got = 0;
    if (!linkAllows(cmnStreamAccess::Read) || (unread().size() / kLongestSequence < units.size() && !_bufferFill())) {
        return false;
    }
    got = palUtf8ToUtf16(unread(), units).produced * sizeof(char16_t);
    return true;
}

bool cmnTranscodeUTF8::read(void* buffer, size_t length, size_t& got) {
    std::span units(static_cast<char16_t*>(buffer), length / sizeof(char16_t));
    got = 0;
    if (!linkAllows(cmnStreamAccess::Read)) {
        return false;
    }
    // Stops when the units are full, when a fill has failed, or when a fill brought nothing that
    // can be converted. The last happens at the end of the link, or when one unit of room is left
    // and the next character needs two. Bytes that came with a failed fill are still converted
    // first.
    for (bool ok = true, filled = false;; filled = true) {
        const palConverted_t done = palUtf8ToUtf16(unread(), units);
        consume(done.consumed);
        units = units.subspan(done.produced);
        got += done.produced * sizeof(char16_t);
        if (units.empty() || !ok || (filled && done.consumed == 0)) {
            return ok;
        }
        ok = _bufferFill();
    }
}

// Converts all of the units, except that a high surrogate at their end is held back.
bool cmnTranscodeUTF8::encode(std::span<const char16_t> units) {
    // Units can be left over because the room is short or because a high surrogate ends them.
    // After a flush the room is the whole buffer, at least 16 bytes, so consuming nothing then can
    // only mean the surrogate.
    for (bool flushed = false;; flushed = true) {
        const palConverted_t done = palUtf16ToUtf8(units, room());
        commit(done.produced);
        units = units.subspan(done.consumed);
        if (units.empty()) {
            return true;
        }
        if (flushed && done.consumed == 0) {
            heldSurrogate_ = units[0];
            return true;
        }
        if (!_bufferFlush()) {
            return false;
        }
    }
}

bool cmnTranscodeUTF8::write(const void* buffer, size_t length, size_t& written) {
    const std::span all(static_cast<const char16_t*>(buffer), length / sizeof(char16_t));
    written = 0;
    if (!linkAllows(cmnStreamAccess::Write)) {
        return false;
    }
    std::span units = all;
    // The held surrogate is cleared before encode(), which may set it again if the next unit is a
    // high surrogate as well; hence a loop. D83D held from one write and DE00 starting the next
    // become F0 9F 98 80.
    for (; heldSurrogate_ && !units.empty(); units = units.subspan(1)) {
        const char16_t pair[] = {std::exchange(heldSurrogate_, 0), units[0]};
        if (!encode(pair)) {
            return false;
        }
    }
    if (!encode(units)) {
        return false;
    }
    written = all.size_bytes();
    return true;
}

bool cmnTranscodeUTF8::close() {
    constexpr char16_t kReplacement[] = {0xFFFD};
    // A surrogate that never got its partner is written as U+FFFD. This must precede the base
    // close(), which flushes the buffer and lets go of the link, and that close() runs even if the
    // encoding failed.
    const bool ok = std::exchange(heldSurrogate_, 0) == 0 || encode(kReplacement);
    return cmnTranscode::close() && ok;
}
