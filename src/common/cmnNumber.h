// Numbers from text, whatever the locale. Each parser skips leading white space, takes a sign and reads as far as
// it can, as the C library's do where `long` has 32 bits.
#pragma once

#include <cstdint>

#include "common/cmnString.h"

template <class T>
struct cmnParsed_t {
    T value = 0;
    size_t length = 0;  // characters used; 0 when the text holds no number
    bool outOfRange = false;
};

// Base 0 means by prefix: "0x" hexadecimal, "0" octal. Overflow gives 0xFFFFFFFF; a minus sign negates modulo 2^32.
cmnParsed_t<uint32_t> cmnParseU32(cmnStringView text, int base = 10);
// Overflow gives the nearest limit.
cmnParsed_t<int32_t> cmnParseI32(cmnStringView text, int base = 10);
// Decimal only: no "inf", "nan" or hexadecimal. Overflow gives an infinity, underflow 0; both are out of range.
cmnParsed_t<double> cmnParseDouble(cmnStringView text);
cmnParsed_t<double> cmnParseDouble(std::string_view text);
