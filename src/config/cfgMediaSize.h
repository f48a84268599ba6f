#pragma once

#include <cstdint>
#include <optional>

#include "common/cmnString.h"

// A standard paper size. All lengths here are in 0.1 mm.
struct cfgMediaSize_t {
    cmnStringView keyword;  // its Print Schema name; empty for the few that have none
    uint16_t width;
    uint16_t height;
};

// Two lengths that differ by less than this belong to the same paper.
inline constexpr float kCfgPaperTolerance = 5;

// Null for a keyword that names no standard size.
const cfgMediaSize_t* cfgMediaSizeNamed(cmnStringView keyword);

// The lowest Windows paper-size code that has this size.
std::optional<uint32_t> cfgPaperCode(float width, float height);
