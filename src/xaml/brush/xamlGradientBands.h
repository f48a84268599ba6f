#pragma once

#include "config/cfgSettings.h"
#include "xaml/brush/xamlGradientRamp.h"
#include "xaml/xamlCanvas.h"

// One gradient being cut into bands, each a polygon of one colour, which gather in a Canvas.
class xamlGradientBands {
public:
    // A gradient is sampled at most about this many times, however large its area.
    static constexpr double kMaxSamples = 65536;

    // `current` maps the painted node to the page, on which its box is `box`.
    xamlGradientBands(xamlStOptimize& walker, xamlGradientRamp ramp, const cmnMatrix_t& current, const cmnRectF_t& box);

    // The narrowest band that the configuration allows, in device pixels.
    uint32_t granularity(cfgGranularity kind) const;
    // How many samples to take as one. It is 1 until the bands of the page have taken a great deal of memory, and
    // then grows so fast that they cannot take much more.
    double coarseness() const;

    // The ramp's colour, paid for as work.
    xamlGradientRamp::Sample sample(double t) const;

    // Figures for the EvenOdd rule, in the coordinates of the Canvas.
    void add(xamlGeomData_t shape, const cmnColor_t& color);
    // The whole area.
    void addFlat(const cmnColor_t& color);

    xamlStOptimize& walker;
    const xamlGradientRamp ramp;
    const cmnMatrix_t toPage, toDevice, toNode;  // the first two from the node, the third from the device
    const cmnRect_t pixels;                      // the area to be covered
    const cmnRectF_t nodeBox;                    // around that area, in the node's coordinates
    std::unique_ptr<xamlCanvas> canvas;
    // Whether the bands are so narrow that halftoning them one by one would be slow.
    bool fine = false;

private:
    struct PageTotal {
        uint64_t bytes = 0;
    };

    PageTotal& total_;
};
