// The character-level rules that the reader and the writer share.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

#include "common/cmnString.h"

struct xmlEntity_t {
    char16_t character;
    cmnStringView reference;
};

inline constexpr xmlEntity_t kXmlEntities[] = {
    {u'&', u"&amp;"}, {u'<', u"&lt;"}, {u'>', u"&gt;"}, {u'"', u"&quot;"}, {u'\'', u"&apos;"}};

constexpr bool xmlIsLineBreak(char16_t c) { return c == u'\n' || c == 0x85 || c == 0x2028; }
constexpr bool xmlIsSpace(char16_t c) { return cmnIsSpace(c) || xmlIsLineBreak(c); }

// The first of the wanted characters in [from, end), or `end`. Compares eight characters at a time: attribute
// values are most of a page, and some run to megabytes.
template <class Char, class... Wanted>
inline Char* xmlFind(Char* from, Char* end, Wanted... wanted) {
    static_assert(std::endian::native == std::endian::little);
    using Units = uint16_t __attribute__((vector_size(16)));
    using Halves = uint64_t __attribute__((vector_size(16)));
    for (; end - from >= 8; from += 8) {
        Units units;
        std::memcpy(&units, from, sizeof units);
        const Halves hits = Halves(((units == uint16_t(wanted)) | ...));
        if (hits[0] | hits[1]) {
            return from + (hits[0] ? std::countr_zero(hits[0]) / 16 : 4 + std::countr_zero(hits[1]) / 16);
        }
    }
    while (from != end && ((*from != wanted) && ...)) {
        ++from;
    }
    return from;
}
