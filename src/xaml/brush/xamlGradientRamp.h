// The colours along a gradient.
#pragma once

#include <span>
#include <vector>

#include "xaml/brush/xamlColor.h"

class gphColorMgr;

enum class xamlSpreadMethod : uint8_t { Pad, Reflect, Repeat };
enum class xamlInterpolation : uint8_t { SRgbLinear, ScRgbLinear };

struct xamlGradientStop_t {
    xamlColor_t color;
    float offset = 0;
};

// A gradient's stops made ready for looking colours up: all in the space in which they are interpolated, and rising
// from exactly 0 to exactly 1 with at most two on one offset. It borrows that space's profile from the colour manager.
class xamlGradientRamp {
public:
    struct Stop {
        float offset;
        cmnColor_t color;
    };
    // A stretch of one colour. It begins where the one before it ends.
    struct Band {
        double end;
        cmnColor_t color;
    };

    // There is at least one stop. Throws when a colour cannot be converted.
    xamlGradientRamp(std::span<const xamlGradientStop_t> stops, xamlSpreadMethod spread, xamlInterpolation mode,
                     gphColorMgr& colorMgr);

    xpsProfile* profile() const { return profile_; }
    xamlSpreadMethod spread() const { return spread_; }
    const std::vector<Stop>& stops() const { return stops_; }

    // Cuts the ramp into as few bands as show every level of the page's blend space, none of them narrower than
    // `narrowest` unless two stops lie closer. Those of a padded ramp go on for ever at both ends.
    std::vector<Band> bands(double narrowest) const;
    // For a gradient without extent.
    cmnColor_t flatColor() const;

private:
    void sortStops(std::vector<Stop> stops);
    cmnColor_t asBlended(const cmnColor_t& color) const;

    gphColorMgr& colorMgr_;
    xpsProfile* profile_;
    xamlSpreadMethod spread_;
    std::vector<Stop> stops_;
};
