// The colours of a gradient as it is painted at one size, and those of the gradients that were painted last.
#pragma once

#include <cmath>
#include <limits>
#include <list>

#include "xaml/brush/xamlGradientRamp.h"

// The bands of a ramp, with an index that keeps looking one up quick however many there are.
class xamlGradientBands {
public:
    static constexpr double kNever = std::numeric_limits<double>::infinity();

    // A parameter's band, and how much the parameter can fall or rise without leaving it.
    struct Place {
        uint32_t band;
        double below, above;
    };

    // See xamlGradientRamp::bands(). Without a finite width, for a gradient that has no extent, there is one band.
    xamlGradientBands(const xamlGradientRamp& ramp, double narrowest);

    size_t size() const { return colors_.size(); }
    xamlColor_t color(size_t band) const { return {profile_, colors_[band]}; }
    bool isTranslucent() const { return translucent_; }

    // Quickest next to the band `near`.
    Place find(double t, size_t near) const {
        bool mirrored = false;
        if (spread_ == xamlSpreadMethod::Repeat) {
            t = std::isfinite(t) ? t - std::floor(t) : 1;
        } else if (spread_ == xamlSpreadMethod::Reflect) {
            t = std::isfinite(t) ? t - 2 * std::floor(t / 2 + 0.5) : 0;
            mirrored = t < 0;
            t = std::fabs(t);
        }
        size_t band = near;
        if (t >= edges_[band + 1]) {
            band += band + 1 < size();
        } else if (t < edges_[band]) {
            --band;
        }
        if (!(t >= edges_[band] && t < edges_[band + 1])) {
            band = search(t);
        }
        const double below = t - edges_[band], above = edges_[band + 1] - t;
        return {uint32_t(band), mirrored ? above : below, mirrored ? below : above};
    }
    // How many samples finding a band elsewhere takes on top: little of a very long table is in the processor's caches.
    uint64_t samplesForJump() const { return size() >> 15; }

private:
    size_t search(double t) const;
    size_t cell(double t) const;

    xpsProfile* profile_;
    xamlSpreadMethod spread_;
    bool translucent_ = false;
    std::vector<cmnColor_t> colors_;
    std::vector<double> edges_;     // where the first band begins, and where each ends
    std::vector<uint32_t> starts_;  // for each cell, the first band that ends in it or later
};

// Making the bands takes far longer than painting a small shape. Shapes often share a gradient, or take turns with a
// few, and a shape that reaches over several bands of the page comes back to its own. Keep one for as long as the
// page's colour spaces stay the same.
class xamlRecentGradients {
public:
    // Valid until the next call.
    const xamlGradientBands& find(const std::vector<xamlGradientStop_t>& stops, xamlSpreadMethod spread,
                                  xamlInterpolation mode, double narrowest, gphColorMgr& colorMgr);

private:
    struct Entry {
        std::vector<xamlGradientStop_t> stops;
        xamlSpreadMethod spread;
        xamlInterpolation mode;
        double narrowest;
        xamlGradientBands bands;
    };

    size_t colorCount() const;

    std::list<Entry> entries_;  // newest first
};
