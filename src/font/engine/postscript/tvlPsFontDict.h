// What drawing needs of a font's dictionaries, whichever form they come in. Lengths are in charstring units.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "font/engine/core/tvlFontRecord.h"

struct tvlPsPrivate_t {
    static constexpr size_t kMaxZones = 12;
    static constexpr size_t kMaxSnaps = 12;

    struct Zone_t {
        int32_t overshoot, flat;
    };

    // BlueValues replace the zones, OtherBlues add to them.
    void setBlueValues(std::span<const double> values);
    void addOtherBlues(std::span<const double> values);

    std::vector<Zone_t> zones;
    int32_t stdHW = 0;
    int32_t stdVW = 0;
    std::vector<int32_t> stemSnapH, stemSnapV;

private:
    void addZone(Zone_t zone);
};

// The linear part of a FontMatrix: (x, y) goes to (x m[0] + y m[2], x m[1] + y m[3]) ems.
using tvlPsFontMatrix = std::array<double, 4>;
constexpr tvlPsFontMatrix kTvlPsDefaultMatrix = {0.001, 0, 0, 0.001};

struct tvlPsFontDict_t {
    std::optional<tvlPsFontMatrix> matrix;
    tvlBox_t box;
    cmnFlags<tvlFontStyle> style;
    tvlPsPrivate_t hints;
};

// The first four of a FontBBox's numbers.
tvlBox_t tvlPsBoxOf(std::span<const double> values);
// As many as a StemSnap list can hold.
std::vector<int32_t> tvlPsSnapsOf(std::span<const double> values);
