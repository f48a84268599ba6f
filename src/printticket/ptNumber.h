// Numbers in tickets.
#pragma once

#include "common/cmnNumber.h"

// White space as the C library knows it, which is a little more than XML's.
inline constexpr cmnStringView kPtSpace = u"\t\n\v\f\r ";

constexpr cmnStringView ptSkipSpace(cmnStringView text) {
    return text.substr(std::min(text.find_first_not_of(kPtSpace), text.size()));
}

constexpr cmnStringView ptTrim(cmnStringView text) {
    return ptSkipSpace(text.substr(0, text.find_last_not_of(kPtSpace) + 1));
}

// The base to give cmnParseI32 or cmnParseU32 for the integer that starts `text`: "0x" is hexadecimal, but a leading
// zero is not octal.
constexpr int ptIntegerBase(cmnStringView text) {
    const size_t sign = text.starts_with(u'-') || text.starts_with(u'+');
    return palStartsWithNoCase(text.substr(sign), u"0x") ? 0 : 10;
}

// Ticket lengths are in microns, page geometry is in 1/96 inch.
constexpr float ptMicronsToUnits(float microns) { return float(double(microns * 0.001f) * 3.779527559055118); }

struct ptExtent_t {
    uint32_t width = 0, height = 0;

    bool operator==(const ptExtent_t&) const = default;
};
