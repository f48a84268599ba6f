#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "font/engine/postscript/tvlPsFontDict.h"

// What a multiple-master Type 1 font says about its masters, each list flattened.
struct tvlPsMasters_t {
    std::vector<double> designMap;  // Axis by axis, pairs of a design value and its normalised value from 0 to 1.
    std::vector<double> positions;  // Master by master, 0 or 1 on each axis.
    // Value by value, one number for each master.
    std::vector<double> blueValues, otherBlues, stdHW, stdVW;
};

// Weights are 16.16 numbers.
double tvlPsWeightOf(double exact);

// Replaces the default weights by those of a requested design that lies within the font's range, and blends the
// hinting values by them.
void tvlPsBlendPrivate(const tvlPsMasters_t& masters, std::span<const uint16_t> design, std::vector<double>& weights,
                       tvlPsPrivate_t& hints);
