// Text. Wide text is UTF-16; narrow text is UTF-8. A string never holds its terminator.
// Case folding and conversion between the two widths are in platform/palText.h, formatting in cmnFormat.h.
#pragma once

#include <string>
#include <string_view>

#include "platform/palText.h"

using cmnString = std::u16string;
using cmnStringA = std::string;
using cmnStringView = std::u16string_view;

// Appends a number as markup carries it: at most six decimals, no trailing zeros, "%g" for tiny and huge values.
void cmnAppendFloat(cmnString& text, float value);
void cmnAppendUInt(cmnString& text, uint32_t value);

// Keeps the low eight bits of each unit.
cmnStringA cmnNarrow(cmnStringView text);

// White space as XML knows it.
constexpr bool cmnIsSpace(char32_t c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }
// Digits and letters are those of ASCII.
constexpr bool cmnIsDigit(char32_t c) { return c >= '0' && c <= '9'; }
constexpr bool cmnIsLetter(char32_t c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); }
constexpr bool cmnIsLetterOrDigit(char32_t c) { return cmnIsLetter(c) || cmnIsDigit(c); }

// 0 to 15, or -1 for anything but a hexadecimal digit.
constexpr int cmnHexDigit(char32_t c) {
    c = palToLower(c);
    return cmnIsDigit(c) ? int(c - '0') : c >= 'a' && c <= 'f' ? int(c - 'a' + 10) : -1;
}

constexpr cmnStringView cmnTrim(cmnStringView text) {
    while (!text.empty() && cmnIsSpace(text.front())) {
        text.remove_prefix(1);
    }
    while (!text.empty() && cmnIsSpace(text.back())) {
        text.remove_suffix(1);
    }
    return text;
}
