/*
 * Keeps a gradient's bands as sorted edges with a colour for each band, and reuses those of recent
 * gradients. The constructor counts how many bands end in each cell, which lets search() look
 * through one cell instead of the whole table. xamlRecentGradients::find() makes new bands only
 * when no entry has equal stops and settings.
 */
#include "xaml/brush/xamlGradientBands.h"

#include <algorithm>
#include <numeric>

#include "common/cmnWorkMeter.h"

xamlGradientBands::xamlGradientBands(const xamlGradientRamp& ramp, double narrowest)
    : profile_(ramp.profile()), spread_(ramp.spread()), edges_{spread_ == xamlSpreadMethod::Pad ? -kNever : 0} {
    const std::vector<xamlGradientRamp::Band> bands =
        narrowest < kNever ? ramp.bands(narrowest) : std::vector{xamlGradientRamp::Band{kNever, ramp.flatColor()}};
    for (const xamlGradientRamp::Band& band : bands) {
        edges_.push_back(band.end);
        colors_.push_back(band.color);
        translucent_ |= !band.color.isOpaque();
    }
    // There are size() + 1 cells, and a leading zero. Two bands that end at 0.25 and 1 fall into
    // cells 0 and 2, and the sums become 0, 1, 1, 2. For 0.6, in cell 1, the range from 1 to 1 is
    // empty and gives band 1 at once.
    starts_.resize(size() + 2);
    for (const xamlGradientRamp::Band& band : bands) {
        ++starts_[cell(band.end) + 1];
    }
    std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
}

size_t xamlGradientBands::search(double t) const {
    const uint32_t* const start = &starts_[cell(t)];
    const auto ends = edges_.begin() + 1;
    // A parameter equal to a band's end belongs to the next band, as in find(). The minimum keeps
    // anything past the last end in the last band.
    return std::min(size_t(std::upper_bound(ends + start[0], ends + start[1], t) - ends), size() - 1);
}

// There are as many cells between 0 and 1 as bands, and one from there on.
size_t xamlGradientBands::cell(double t) const { return t < 1 ? size_t(std::max(t, 0.0) * double(size())) : size(); }

const xamlGradientBands& xamlRecentGradients::find(const std::vector<xamlGradientStop_t>& stops,
                                                   xamlSpreadMethod spread, xamlInterpolation mode, double narrowest,
                                                   gphColorMgr& colorMgr) {
    constexpr size_t kMostEntries = 8, kMostColors = 1 << 16;
    const auto areEqual = [](const xamlGradientStop_t& a, const xamlGradientStop_t& b) {
        // Profiles are compared by address, not by content.
        return a.offset == b.offset && a.color.profile.get() == b.color.profile.get() &&
               a.color.value.equals(b.color.value);
    };
    cmnSpend(cmnPrice::Sample, stops.size());
    const auto known = std::ranges::find_if(entries_, [&](const Entry& entry) {
        return entry.spread == spread && entry.mode == mode && entry.narrowest == narrowest &&
               std::ranges::equal(entry.stops, stops, areEqual);
    });
    if (known != entries_.end()) {
        // Splicing moves the entry to the front without copying it, so `known` stays valid.
        entries_.splice(entries_.begin(), entries_, known);
        return known->bands;
    }
    const xamlGradientRamp ramp(stops, spread, mode, colorMgr);
    entries_.push_front({stops, spread, mode, narrowest, xamlGradientBands(ramp, narrowest)});
    // The oldest entries go first. The newest stays even if it exceeds the colour limit alone,
    // because a reference to its bands is returned.
    while (entries_.size() > kMostEntries || (entries_.size() > 1 && colorCount() > kMostColors)) {
        entries_.pop_back();
    }
    return entries_.front().bands;
}

size_t xamlRecentGradients::colorCount() const {
    return std::accumulate(entries_.begin(), entries_.end(), size_t(0), [](size_t count, const Entry& entry) {
        return count + entry.stops.size() + entry.bands.size();
    });
}
