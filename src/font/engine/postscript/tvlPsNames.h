// The predefined strings, encodings and charsets of the Compact Font Format. A SID numbers a string; 0 is ".notdef"
// and stands for "none" here.
#pragma once

#include <cstdint>
#include <string_view>

constexpr uint32_t kTvlPsStandardStringCount = 391;

// `sid` is below kTvlPsStandardStringCount.
std::string_view tvlPsStandardString(uint32_t sid);
uint16_t tvlPsFindStdName(std::string_view name);
// The standard name of a Unicode character.
uint16_t tvlPsFindCodeIndex(uint32_t character);

uint16_t tvlPsStandardEncoding(uint32_t code);
uint16_t tvlPsExpertEncoding(uint32_t code);

constexpr uint32_t kTvlPsPredefinedCharsetCount = 3;
// The glyph that has a SID in the ISOAdobe (0), Expert (1) or ExpertSubset (2) charset; 0 when none has.
uint32_t tvlPsPredefinedGlyph(uint32_t charset, uint32_t sid);
