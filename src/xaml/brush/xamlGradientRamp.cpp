#include "xaml/brush/xamlGradientRamp.h"

#include <xpsfilter/vnoConstants.h>

#include "common/cmnException.h"
#include "render/color/gphColorMgr.h"

namespace {

using Stop = xamlGradientRamp::Stop;

bool isStandardRgb(const xpsProfile* profile) {
    return !profile || profile->id() == kGphProfileSrgb || profile->id() == kGphProfileScRgb;
}

cmnColor_t between(const Stop& lower, const Stop& upper, double t) {
    return cmnColor_t::lerp(float((t - lower.offset) / (double(upper.offset) - lower.offset)), lower.color,
                            upper.color);
}

}  // namespace

xamlGradientRamp::xamlGradientRamp(std::span<const xamlGradientStop_t> stops, xamlSpreadMethod spread,
                                   xamlInterpolation mode, gphColorMgr& colorMgr)
    : spread_(spread) {
    // Stops that are all in other spaces stay out of RGB when the page is blended elsewhere too.
    const bool inBlendSpace =
        !isStandardRgb(colorMgr.profileBlend()) && std::ranges::none_of(stops, [](const xamlGradientStop_t& stop) {
            return isStandardRgb(stop.color.profile.get());
        });
    const bool wide = mode == xamlInterpolation::ScRgbLinear;
    profile_ = inBlendSpace ? colorMgr.profileBlend() : wide ? colorMgr.profileScRgb() : colorMgr.profileSrgb();
    const gphFormat_t format = inBlendSpace ? colorMgr.formats().blendAlpha
                                            : gphFormat_t::init(wide ? kGphFormatScRgbAlpha : kGphFormatBgrAlpha);

    std::vector<Stop> converted;
    converted.reserve(stops.size());
    for (const xamlGradientStop_t& stop : stops) {
        cmnColor_t color = format.planes[0].colorLayout();
        gphHints hints = VNO_HINT_TYPE_GRAPHICS;
        if (!colorMgr.resolveAndConvert(stop.color.profile.get(), stop.color.value, profile_, color, hints)) {
            throw cmnException("xamlGradientBrush::sortStops", "Failed to convert color");
        }
        converted.push_back({stop.offset, color});
    }
    sortStops(std::move(converted));
}

void xamlGradientRamp::sortStops(std::vector<Stop> stops) {
    std::ranges::stable_sort(stops, {}, &Stop::offset);
    const auto first = std::ranges::lower_bound(stops, 0.0f, {}, &Stop::offset);
    const auto last = std::ranges::upper_bound(stops, 1.0f, {}, &Stop::offset);
    // The colour at an end of the range, which falls just before the stop `next`.
    const auto colorBefore = [&](auto next, double t) {
        return next == stops.begin() ? next->color : next == stops.end() ? next[-1].color : between(next[-1], *next, t);
    };

    if (first == last || first->offset != 0) {
        stops_.push_back({0, colorBefore(first, 0)});
    }
    for (auto stop = first; stop != last; ++stop) {
        // Of several stops on one offset, only the outer two can be seen.
        const bool hidden = stop != first && stop + 1 != last && stop[-1].offset == stop[1].offset;
        if (!hidden) {
            stops_.push_back(*stop);
        }
    }
    if (stops_.back().offset != 1) {
        stops_.push_back({1, colorBefore(last, 1)});
    }
}

xamlGradientRamp::Sample xamlGradientRamp::colorAt(double t) const {
    if (spread_ == xamlSpreadMethod::Repeat) {
        t -= std::floor(t);
    } else if (spread_ == xamlSpreadMethod::Reflect) {
        t = std::fabs(t - 2 * std::floor(t / 2 + 0.5));
    } else if (t >= 1) {
        return {stops_.back().color, stops_.size() - 1};
    }
    if (!(t >= 0)) {
        return {stops_.front().color, 0};
    }

    const auto start = stops_.begin() + (stops_[1].offset == 0 ? 2 : 1);
    const auto upper = std::partition_point(start, stops_.end() - 1, [t](const Stop& stop) { return stop.offset < t; });
    return {between(upper[-1], *upper, t), size_t(upper - stops_.begin() - 1)};
}

bool xamlGradientRamp::isOneColor() const {
    // The first of two stops at 0 shows only where a gradient is padded.
    const bool skipsFirst = stops_[1].offset == 0 && spread_ != xamlSpreadMethod::Pad;
    return std::all_of(stops_.begin() + skipsFirst, stops_.end(),
                       [this](const Stop& stop) { return stop.color.equals(stops_.back().color); });
}

const cmnColor_t& xamlGradientRamp::outerColor() const {
    if (spread_ == xamlSpreadMethod::Reflect) {
        return stops_[stops_[1].offset == 0 ? 1 : 0].color;
    }
    const Stop& lastButOne = stops_.end()[-2];
    return spread_ == xamlSpreadMethod::Repeat && lastButOne.offset == 1 ? lastButOne.color : stops_.back().color;
}
