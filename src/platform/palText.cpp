/*
 * Converts text between UTF-8 and UTF-16 and bytes to and from Base64. The two span converters
 * fill a buffer of the caller's and report how far they came in both input and output, so a long
 * text can be passed in pieces, each call starting at the first unit not consumed. The string
 * versions reserve room for the worst case and call them once.
 */
#include "platform/palText.h"

#include <array>
#include <bit>
#include <cstring>

namespace {

constexpr uint32_t kReplacement = 0xFFFD;

constexpr bool isHighSurrogate(uint32_t unit) { return (unit & 0xFC00) == 0xD800; }
constexpr bool isLowSurrogate(uint32_t unit) { return (unit & 0xFC00) == 0xDC00; }

// Widens the leading ASCII bytes, which is nearly all of any markup, a block at a time.
size_t widenAscii(const uint8_t* input, char16_t* output, size_t count) {
    constexpr size_t kBlock = 16;
    size_t done = 0;
    for (; done + kBlock <= count; done += kBlock) {
        uint8_t block[kBlock];
        uint64_t words[2];
        std::memcpy(block, input + done, kBlock);
        std::memcpy(words, block, kBlock);
        // A byte outside ASCII has its top bit set, so one test covers all 16. On a hit the loop
        // below still widens the ASCII bytes that stand before it in this block.
        if ((words[0] | words[1]) & 0x8080808080808080u) {
            break;
        }
        for (size_t i = 0; i < kBlock; ++i) {
            output[done + i] = block[i];
        }
    }
    for (; done < count && input[done] < 0x80; ++done) {
        output[done] = input[done];
    }
    return done;
}

void storeSurrogates(uint32_t codePoint, char16_t* units) {
    // U+1F600 less 0x10000 is 0xF600: the upper ten bits, 0x3D, give 0xD83D and the lower ten,
    // 0x200, give 0xDE00.
    units[0] = char16_t(0xD800 + ((codePoint - 0x10000) >> 10));
    units[1] = char16_t(0xDC00 + ((codePoint - 0x10000) & 0x3FF));
}

constexpr auto kBase64Values = [] {
    std::array<uint8_t, 128> values{};
    for (size_t i = 0; i < kPalBase64Alphabet.size(); ++i) {
        // Entries that are not set here stay zero, '=' among them, so padding decodes as zero
        // bits.
        values[size_t(kPalBase64Alphabet[i])] = uint8_t(i);
    }
    return values;
}();

}  // namespace

palConverted_t palUtf8ToUtf16(std::span<const uint8_t> input, std::span<char16_t> output) {
    size_t in = 0, out = 0;
    for (;;) {
        // An ASCII byte makes exactly one unit, so the smaller of the two remainders bounds both
        // reading and writing.
        const size_t ascii =
            widenAscii(input.data() + in, output.data() + out, std::min(input.size() - in, output.size() - out));
        in += ascii;
        out += ascii;
        if (in == input.size() || out == output.size()) {
            break;
        }
        // The leading one bits of the first byte give the length: 0xE2 is 11100010, so 3. A count
        // of 1 is a continuation byte without a start, and above 4 there is no such sequence;
        // either way one byte is passed over and nothing is written.
        const size_t length = size_t(std::countl_one(input[in]));
        if (length < 2 || length > 4) {
            ++in;
            continue;
        }
        const size_t units = length == 4 ? 2 : 1;
        // Tested before anything is stored, so a surrogate pair is never split between two outputs
        // and a cut-off sequence stays unconsumed for the next call.
        if (length > input.size() - in || units > output.size() - out) {
            break;
        }
        // Masks off the length bits, leaving 0x0F for three bytes. E2 82 AC gives 2, then 0x82,
        // then 0x20AC.
        uint32_t codePoint = input[in] & (0x7Fu >> length);
        for (size_t i = 1; i < length; ++i) {
            codePoint = codePoint << 6 | (input[in + i] & 0x3F);
        }
        if (units == 2) {
            storeSurrogates(codePoint, &output[out]);
        } else {
            output[out] = char16_t(codePoint);
        }
        in += length;
        out += units;
    }
    return {in, out};
}

palConverted_t palUtf16ToUtf8(std::span<const char16_t> input, std::span<uint8_t> output) {
    size_t in = 0, out = 0;
    while (in < input.size()) {
        uint32_t codePoint = input[in];
        size_t units = 1;
        if (isHighSurrogate(codePoint) && in + 1 == input.size()) {
            break;
        }
        // Reading the next unit is within bounds because a high surrogate at the very end has left
        // the loop above.
        if (isHighSurrogate(codePoint) && isLowSurrogate(input[in + 1])) {
            codePoint = 0x10000 + ((codePoint & 0x3FF) << 10 | (input[in + 1] & 0x3FF));
            units = 2;
        } else if (isHighSurrogate(codePoint) || isLowSurrogate(codePoint)) {
            codePoint = kReplacement;
        }
        const size_t length = codePoint < 0x80 ? 1 : codePoint < 0x800 ? 2 : codePoint < 0x10000 ? 3 : 4;
        if (length > output.size() - out) {
            break;
        }
        // Works from the last byte back, six bits at a time; what then remains in codePoint
        // belongs in the first byte.
        for (size_t i = length - 1; i > 0; --i, codePoint >>= 6) {
            output[out + i] = uint8_t(0x80 | (codePoint & 0x3F));
        }
        // The shift puts the length bits into the low byte, and the cast drops the rest: for three
        // bytes 0xFF00 >> 3 is 0x1FE0, so 0xE0.
        output[out] = uint8_t(length == 1 ? codePoint : 0xFF00u >> length | codePoint);
        in += units;
        out += length;
    }
    return {in, out};
}

unsigned palCodePointToUtf16(uint32_t codePoint, char16_t units[2]) {
    if (codePoint > 0x10FFFF) {
        return 0;
    }
    if (codePoint < 0x10000) {
        units[0] = char16_t(codePoint);
        return 1;
    }
    storeSurrogates(codePoint, units);
    return 2;
}

std::string palToUtf8(std::u16string_view text) {
    // Three bytes per unit suffice, as a pair needs only four for its two units. Room therefore
    // never runs out, and the one thing that can stay unconsumed is a high surrogate at the end,
    // replaced below.
    std::string result(text.size() * 3, '\0');
    const palConverted_t done = palUtf16ToUtf8(text, {reinterpret_cast<uint8_t*>(result.data()), result.size()});
    result.resize(done.produced);
    if (done.consumed < text.size()) {
        result += "\uFFFD";
    }
    return result;
}

std::u16string palToUtf16(std::string_view text) {
    // No sequence yields more units than it has bytes. An incomplete one at the end of the text is
    // dropped.
    std::u16string result(text.size(), u'\0');
    result.resize(palUtf8ToUtf16({reinterpret_cast<const uint8_t*>(text.data()), text.size()}, result).produced);
    return result;
}

std::u16string palBase64Encode(std::span<const uint8_t> bytes, std::string_view alphabet) {
    std::u16string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    for (size_t at = 0; at < bytes.size(); at += 3) {
        const size_t count = std::min<size_t>(3, bytes.size() - at);
        uint32_t group = 0;
        for (size_t i = 0; i < count; ++i) {
            group |= uint32_t(bytes[at + i]) << (16 - 8 * i);
        }
        for (size_t i = 0; i < 4; ++i) {
            // A group of n bytes gives n + 1 digits and is filled up with '='. The single byte
            // 0x4D becomes "TQ==". The alphabet needs 64 characters, since the index runs to 63.
            text += i <= count ? char16_t(alphabet[group >> (18 - 6 * i) & 0x3F]) : u'=';
        }
    }
    return text;
}

std::vector<uint8_t> palBase64Decode(std::u16string_view text) {
    std::vector<uint8_t> bytes;
    bytes.reserve(text.size() / 4 * 3);
    uint32_t group = 0;
    size_t digits = 0, padding = 0, lastPadding = 0;
    for (const char16_t c : text) {
        if (c == ' ' || c == '\t' || c == '\r' || c == '\n') {
            continue;
        }
        // Never cleared between groups: older bits move up beyond the 24 that are stored.
        group = group << 6 | kBase64Values[c & 0x7F];
        padding = c == '=' ? padding + 1 : 0;
        if (++digits % 4 == 0) {
            bytes.insert(bytes.end(), {uint8_t(group >> 16), uint8_t(group >> 8), uint8_t(group)});
            // Only the last whole group's padding counts. "TQ==" first stores 4D 00 00, then the
            // resize takes two bytes off. Each group adds three bytes, so the resize cannot go
            // below zero.
            lastPadding = std::min<size_t>(padding, 2);
        }
    }
    bytes.resize(bytes.size() - lastPadding);
    return bytes;
}
