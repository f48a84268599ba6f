// UTF-16 and UTF-8 text: case folding, conversion and Base64. Nothing here depends on the locale.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Only the letters A to Z have a case.
template <class Char>
constexpr Char palToLower(Char c) {
    return c >= 'A' && c <= 'Z' ? Char(c + ('a' - 'A')) : c;
}

template <class Char>
constexpr Char palToUpper(Char c) {
    return c >= 'a' && c <= 'z' ? Char(c - ('a' - 'A')) : c;
}

struct palSameLetter {
    template <class Char>
    constexpr bool operator()(Char a, Char b) const {
        return palToLower(a) == palToLower(b);
    }
};

constexpr bool palEqualsNoCase(std::u16string_view a, std::u16string_view b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), palSameLetter{});
}

constexpr bool palEqualsNoCase(std::string_view a, std::string_view b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), palSameLetter{});
}

constexpr bool palStartsWithNoCase(std::u16string_view text, std::u16string_view prefix) {
    return palEqualsNoCase(text.substr(0, prefix.size()), prefix);
}

// How far a conversion came: it stops before an incomplete sequence and before one that does not fit.
struct palConverted_t {
    size_t consumed = 0;
    size_t produced = 0;
};

// Malformed UTF-8 is tolerated: a stray byte is skipped and continuation bytes are not checked.
palConverted_t palUtf8ToUtf16(std::span<const uint8_t> input, std::span<char16_t> output);
// An unpaired surrogate becomes U+FFFD; a high surrogate that ends the input is left for the next call.
palConverted_t palUtf16ToUtf8(std::span<const char16_t> input, std::span<uint8_t> output);
// Answers the number of units stored: 0 above U+10FFFF.
unsigned palCodePointToUtf16(uint32_t codePoint, char16_t units[2]);

std::string palToUtf8(std::u16string_view text);
std::u16string palToUtf16(std::string_view text);

inline constexpr std::string_view kPalBase64Alphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

std::u16string palBase64Encode(std::span<const uint8_t> bytes, std::string_view alphabet = kPalBase64Alphabet);
// Decodes the whole groups of four characters, passing over white space. Foreign characters count as zero bits.
std::vector<uint8_t> palBase64Decode(std::u16string_view text);
