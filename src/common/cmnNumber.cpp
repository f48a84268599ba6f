/*
 * Turns text into numbers in two stages: a Scanner passes the blanks and the sign, then
 * parseInteger or parseReal reads the magnitude. The 32-bit parsers narrow the 64-bit result of
 * parseInteger, and both widths of cmnParseDouble share one template. isHuge in turn reads its
 * exponent with cmnParseI32.
 */
#include "common/cmnNumber.h"

#include <charconv>
#include <limits>

namespace {

// A text that reads as NUL beyond its end.
template <class Char>
struct Scanner {
    std::basic_string_view<Char> text;
    size_t at = 0;

    char32_t peek(size_t ahead = 0) const { return at + ahead < text.size() ? char32_t(text[at + ahead]) : 0; }

    // Passes white space and a sign; answers whether that was a minus.
    bool skipToMagnitude() {
        while (cmnIsSpace(peek()) || peek() == '\v' || peek() == '\f') {
            ++at;
        }
        const bool negative = peek() == '-';
        at += negative || peek() == '+';
        return negative;
    }
};

// The value with its sign; the magnitude stops growing at 2^32.
cmnParsed_t<int64_t> parseInteger(cmnStringView text, int base) {
    Scanner<char16_t> in{text};
    const bool negative = in.skipToMagnitude();
    // The prefix counts only with a hexadecimal digit behind it: "0x1F" gives 31 with length 4,
    // whereas "0xg" in base 0 turns octal and gives 0 with length 1.
    if ((base == 0 || base == 16) && in.peek() == '0' && palToLower(in.peek(1)) == 'x' &&
        cmnHexDigit(in.peek(2)) >= 0) {
        in.at += 2;
        base = 16;
    } else if (base == 0) {
        base = in.peek() == '0' ? 8 : 10;
    }
    const size_t first = in.at;
    int64_t magnitude = 0;
    for (int digit; (digit = cmnHexDigit(in.peek())) >= 0 && digit < base; ++in.at) {
        // 2^32 lies beyond both 32-bit ranges, so the callers still notice the overflow, and the
        // next product fits in 64 bits however long the text is.
        magnitude = std::min(magnitude * base + digit, int64_t(1) << 32);
    }
    return {negative ? -magnitude : magnitude, in.at > first ? in.at : 0};
}

// Whether a decimal number that no double can hold is too large, as opposed to too small.
bool isHuge(std::string_view number) {
    const size_t mark = std::min(number.find_first_of("eE"), number.size());
    const std::string_view mantissa = number.substr(0, mark);
    const auto point = int64_t(std::min(mantissa.find('.'), mantissa.size()));
    const auto firstDigit = int64_t(mantissa.find_first_of("123456789"));
    const int32_t exponent = mark < number.size() ? cmnParseI32(palToUtf16(number.substr(mark + 1))).value : 0;
    // "1e400" gives 1 - 0 + 400, which is huge; "0.01e-400" gives 1 - 3 - 400, which is tiny.
    return point - firstDigit + exponent > 0;
}

template <class Char>
cmnParsed_t<double> parseReal(std::basic_string_view<Char> text) {
    Scanner<Char> in{text};
    const bool negative = in.skipToMagnitude();
    std::string number;
    // Gathering only these characters keeps "inf" and "nan" away from from_chars. It may gather
    // too much: of "1e+" just the "1" is used, and the length says so.
    for (char32_t c; cmnIsDigit(c = in.peek(number.size())) || c == '.' || palToLower(c) == 'e' ||
                     ((c == '+' || c == '-') && !number.empty() && palToLower(number.back()) == 'e');) {
        number += char(c);
    }
    double value = 0;
    const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), value);
    if (error == std::errc::invalid_argument) {
        return {};
    }
    const auto used = size_t(end - number.data());
    const bool outOfRange = error == std::errc::result_out_of_range;
    // On a range error from_chars leaves value at 0, which already suits an underflow.
    if (outOfRange && isHuge({number.data(), used})) {
        value = std::numeric_limits<double>::infinity();
    }
    return {negative ? -value : value, in.at + used, outOfRange};
}

}  // namespace

cmnParsed_t<uint32_t> cmnParseU32(cmnStringView text, int base) {
    const cmnParsed_t<int64_t> parsed = parseInteger(text, base);
    const bool outOfRange = std::abs(parsed.value) > UINT32_MAX;
    // The cast wraps, so "-1" gives 0xFFFFFFFF and still counts as in range.
    return {outOfRange ? UINT32_MAX : uint32_t(parsed.value), parsed.length, outOfRange};
}

cmnParsed_t<int32_t> cmnParseI32(cmnStringView text, int base) {
    const cmnParsed_t<int64_t> parsed = parseInteger(text, base);
    const auto value = int32_t(std::clamp<int64_t>(parsed.value, INT32_MIN, INT32_MAX));
    return {value, parsed.length, value != parsed.value};
}

cmnParsed_t<double> cmnParseDouble(cmnStringView text) { return parseReal(text); }
cmnParsed_t<double> cmnParseDouble(std::string_view text) { return parseReal(text); }
