#pragma once

#include <cstddef>
#include <optional>
#include <span>

#include "font/engine/postscript/tvlPsHints.h"

// What both charstring interpreters draw with: takes absolute points in charstring units, hints them and builds the
// device outline.
class tvlPsOutline {
public:
    tvlPsOutline(tvlPsHints& hints, cmnFlags<tvlFormatFlag> flags, tvlOutline_t& result);

    tvlPsHints& hints() { return hints_; }
    // Of the points drawn, in charstring units.
    tvlBox_t box() const { return box_.value_or(tvlBox_t()); }

    // Forgets the outline and the stems.
    void restart();
    // Closes the open contour first. A move that nothing follows leaves no trace.
    void moveTo(tvlPoint_t to);
    void lineTo(tvlPoint_t to);
    void curveTo(std::span<const tvlPoint_t, 3> points);
    // Two curves, or one line when they are shallower than `height` hundredths of a pixel.
    void flex(tvlPoint_t start, std::span<const tvlPoint_t, 6> curves, int32_t height);
    void closePath();

private:
    void beginSegment();
    tvlPoint_t place(tvlPoint_t point);
    void include(tvlPoint_t point);

    struct Start_t {
        tvlPoint_t units, device;
    };

    tvlPsHints& hints_;
    int32_t flexPercent_;
    tvlOutline_t& result_;
    std::optional<tvlBox_t> box_;
    std::optional<Start_t> start_;
    bool hasSegments_ = false;
};
