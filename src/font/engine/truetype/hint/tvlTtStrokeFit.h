#pragma once

#include <array>
#include <cstdint>

#include "font/engine/truetype/hint/tvlTtHintState.h"

// Fits the centre lines of a stroke glyph to the pixel grid: level runs and extremes are snapped, and everything
// between follows in proportion. The centre of an odd pen belongs on a half pixel.
class tvlTtStrokeFit {
public:
    struct Zone_t {
        int32_t flat, overshoot;
    };
    // The baseline, the cap height and the x-height, in the order in which they are tried.
    using Zones = std::array<Zone_t, 3>;

    tvlTtStrokeFit(tvlTtZone_t zone, bool oddPenX, bool oddPenY)
        : zone_(zone), x_{&tvlPoint_t::x, oddPenX}, y_{&tvlPoint_t::y, oddPenY} {}

    void fitPlain();
    // Also aligns heights with the font's zones.
    void fitZones(const Zones& zones);
    // Also makes the width, the side bearings and the advance whole pixels. The two biases are control values with
    // which the font steers the rounding of its bearings.
    void fitAdvance(const Zones& zones, int32_t leftBias, int32_t bias, const tvlTtPen_t& pen);

private:
    struct Axis_t {
        int32_t tvlPoint_t::*coordinate;
        bool halfPixels;

        int32_t snap(int32_t value) const { return halfPixels ? (value & ~63) + 32 : tvlTtRoundToPixel(value); }
        int32_t& of(tvlTtPoint_t& point) const { return point.current.*coordinate; }
    };

    std::pair<int32_t, int32_t> extremes(const Axis_t& axis) const;
    void snapAxis(const Axis_t& axis);
    void snapZonesY(const Zones& zones);
    void snapEnds(const Axis_t& axis, std::span<tvlTtPoint_t> contour);
    void tidyContours();

    tvlTtZone_t zone_;
    Axis_t x_, y_;
};
