// The one formatter. It reads printf's notation (flags, width, precision; d i u x X c s f e g) but takes each
// argument's real type: length prefixes are ignored, a number always prints as its own value, and either width of
// text fits %s and %ls alike. It never depends on the locale.
#pragma once

#include <concepts>
#include <initializer_list>
#include <type_traits>

#include "common/cmnString.h"

// One argument with its type. It borrows texts, so it lives only for the call.
struct cmnFormatArg {
    enum class Kind : uint8_t { Signed, Unsigned, Real, Narrow, Wide };

    template <std::integral T>
    cmnFormatArg(T value)
        : kind(std::is_signed_v<T> ? Kind::Signed : Kind::Unsigned), size(sizeof(T)), bits(uint64_t(value)) {}
    template <class T>
    requires std::is_enum_v<T> cmnFormatArg(T value) : cmnFormatArg(std::underlying_type_t<T>(value)) {}
    cmnFormatArg(double value) : kind(Kind::Real), real(value) {}
    cmnFormatArg(std::string_view text) : kind(Kind::Narrow), size(text.size()), narrow(text.data()) {}
    cmnFormatArg(cmnStringView text) : kind(Kind::Wide), size(text.size()), wide(text.data()) {}
    cmnFormatArg(const cmnStringA& text) : cmnFormatArg(std::string_view(text)) {}
    cmnFormatArg(const cmnString& text) : cmnFormatArg(cmnStringView(text)) {}
    cmnFormatArg(const char* text) : cmnFormatArg(std::string_view(text ? text : "(null)")) {}
    cmnFormatArg(const char16_t* text) : cmnFormatArg(cmnStringView(text ? text : u"(null)")) {}

    Kind kind;
    size_t size = 0;  // bytes of an integer, characters of a text
    union {
        uint64_t bits;
        double real;
        const char* narrow;
        const char16_t* wide;
    };
};

using cmnFormatArgs = std::initializer_list<cmnFormatArg>;

cmnStringA cmnFormatV(std::string_view format, cmnFormatArgs args);
cmnString cmnFormatV(cmnStringView format, cmnFormatArgs args);

template <class... Args>
cmnStringA cmnFormat(std::string_view format, const Args&... args) {
    return cmnFormatV(format, {args...});
}

template <class... Args>
cmnString cmnFormatW(cmnStringView format, const Args&... args) {
    return cmnFormatV(format, {args...});
}
