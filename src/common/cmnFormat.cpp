#include "common/cmnFormat.h"

#include <charconv>

namespace {

using Kind = cmnFormatArg::Kind;

struct Conversion {
    bool alignLeft = false, padWithZeros = false, showPlus = false;
    size_t width = 0;
    int precision = -1;
    char32_t letter = 'd';
};

// Reads what follows a '%' off the format. A length prefix with no letter after it counts as 'd'.
template <class Char>
Conversion takeConversion(std::basic_string_view<Char>& format) {
    const auto takeOneOf = [&](std::string_view choices) -> char {
        const size_t index =
            format.empty() || char32_t(format[0]) > 0x7F ? choices.npos : choices.find(char(format[0]));
        if (index == choices.npos) {
            return 0;
        }
        format.remove_prefix(1);
        return choices[index];
    };
    const auto takeNumber = [&] {
        constexpr int kLargest = 99;
        int number = 0;
        while (const char digit = takeOneOf("0123456789")) {
            number = std::min(number * 10 + (digit - '0'), kLargest);
        }
        return number;
    };

    Conversion conversion;
    while (const char flag = takeOneOf("-0+")) {
        (flag == '-' ? conversion.alignLeft : flag == '0' ? conversion.padWithZeros : conversion.showPlus) = true;
    }
    conversion.width = size_t(takeNumber());
    if (takeOneOf(".")) {
        conversion.precision = takeNumber();
    }
    while (takeOneOf("hlzt")) {
    }
    if (const char letter = takeOneOf("diuxXcsfeg%")) {
        conversion.letter = char32_t(letter);
    }
    return conversion;
}

// The argument's own bits, without the extension of its sign.
uint64_t patternOf(const cmnFormatArg& arg) {
    return arg.size < sizeof arg.bits ? arg.bits & ((uint64_t(1) << 8 * arg.size) - 1) : arg.bits;
}

std::string numberText(const Conversion& conversion, const cmnFormatArg& arg) {
    char buffer[512];  // the longest double in fixed notation with the largest precision
    char* end = std::end(buffer);
    if (arg.kind == Kind::Real) {
        const auto notation = conversion.letter == 'f'   ? std::chars_format::fixed
                              : conversion.letter == 'e' ? std::chars_format::scientific
                                                         : std::chars_format::general;
        end = std::to_chars(buffer, end, arg.real, notation, conversion.precision < 0 ? 6 : conversion.precision).ptr;
    } else if (palToLower(conversion.letter) == 'x') {
        end = std::to_chars(buffer, end, patternOf(arg), 16).ptr;
    } else if (arg.kind == Kind::Signed) {
        end = std::to_chars(buffer, end, int64_t(arg.bits)).ptr;
    } else {
        end = std::to_chars(buffer, end, arg.bits).ptr;
    }
    std::string text(buffer, end);
    if (conversion.letter == 'X') {
        std::ranges::transform(text, text.begin(), palToUpper<char>);
    }
    if (conversion.showPlus && text[0] != '-') {
        text.insert(0, 1, '+');
    }
    if (conversion.padWithZeros && !conversion.alignLeft && text.size() < conversion.width) {
        text.insert(text[0] == '-' || text[0] == '+', conversion.width - text.size(), '0');
    }
    return text;
}

void append(cmnStringA& out, std::string_view text) { out += text; }
void append(cmnStringA& out, cmnStringView text) { out += palToUtf8(text); }
void append(cmnString& out, std::string_view text) { out += palToUtf16(text); }
void append(cmnString& out, cmnStringView text) { out += text; }

template <class String>
void appendArgument(String& out, const Conversion& conversion, const cmnFormatArg& arg) {
    const size_t start = out.size();
    const size_t length = conversion.precision < 0 ? arg.size : std::min(arg.size, size_t(conversion.precision));
    if (arg.kind == Kind::Narrow) {
        append(out, std::string_view(arg.narrow, length));
    } else if (arg.kind == Kind::Wide) {
        append(out, cmnStringView(arg.wide, length));
    } else if (conversion.letter == 'c' && arg.kind != Kind::Real) {
        char16_t units[2];
        append(out, cmnStringView(units, palCodePointToUtf16(uint32_t(patternOf(arg)), units)));
    } else {
        append(out, numberText(conversion, arg));
    }
    if (const size_t written = out.size() - start; written < conversion.width) {
        out.insert(conversion.alignLeft ? out.size() : start, conversion.width - written, ' ');
    }
}

template <class Char>
std::basic_string<Char> formatText(std::basic_string_view<Char> format, cmnFormatArgs args) {
    std::basic_string<Char> out;
    const cmnFormatArg* next = args.begin();
    for (size_t mark; (mark = format.find('%')) != format.npos;) {
        out += format.substr(0, mark);
        format.remove_prefix(mark + 1);
        const Conversion conversion = takeConversion(format);
        if (conversion.letter == '%') {
            out += '%';
        } else if (next != args.end()) {
            appendArgument(out, conversion, *next++);
        }
    }
    out += format;
    return out;
}

}  // namespace

cmnStringA cmnFormatV(std::string_view format, cmnFormatArgs args) { return formatText(format, args); }
cmnString cmnFormatV(cmnStringView format, cmnFormatArgs args) { return formatText(format, args); }
