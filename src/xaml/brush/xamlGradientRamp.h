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
    struct Sample {
        cmnColor_t color;
        size_t segment;  // the stop at or before the parameter; it changes wherever a stop is passed
    };

    // There is at least one stop. Throws when a colour cannot be converted.
    xamlGradientRamp(std::span<const xamlGradientStop_t> stops, xamlSpreadMethod spread, xamlInterpolation mode,
                     gphColorMgr& colorMgr);

    xpsProfile* profile() const { return profile_; }
    xamlSpreadMethod spread() const { return spread_; }
    const std::vector<Stop>& stops() const { return stops_; }

    Sample colorAt(double t) const;
    bool isOneColor() const;
    // For what a radial gradient's ellipses never reach.
    const cmnColor_t& outerColor() const;
    // For a gradient without extent.
    cmnColor_t flatColor() const { return spread_ == xamlSpreadMethod::Pad ? stops_.back().color : colorAt(0.5).color; }

private:
    void sortStops(std::vector<Stop> stops);

    xpsProfile* profile_;
    xamlSpreadMethod spread_;
    std::vector<Stop> stops_;
};
