/*
 * Turns the stops of a gradient into a row of bands of solid colour. The constructor chooses one
 * colour space, converts the stops to it and passes them to sortStops, which leaves a list that
 * starts at offset 0 and ends at offset 1. bands() and flatColor() depend on both ends being
 * there. bands() cuts each stretch between two stops into equal parts and merges neighbours that
 * asBlended makes equal.
 */
#include "xaml/brush/xamlGradientRamp.h"

#include <xpsfilter/vnoConstants.h>

#include "common/cmnException.h"
#include "common/cmnWorkMeter.h"
#include "render/color/gphColorMgr.h"

namespace {

using Stop = xamlGradientRamp::Stop;

// A gradient whose stops are all on the page has no more bands than stops and pixels.
constexpr size_t kMostBands = 1 << 18;

// A colour without a profile counts as standard RGB.
bool isStandardRgb(const xpsProfile* profile) {
    return !profile || profile->id() == kGphProfileSrgb || profile->id() == kGphProfileScRgb;
}

// The offsets must differ, as their difference is the divisor. With stops at -1 and 2, t = 0 gives
// a share of 1/3.
cmnColor_t between(const Stop& lower, const Stop& upper, double t) {
    return cmnColor_t::lerp(float((t - lower.offset) / (double(upper.offset) - lower.offset)), lower.color,
                            upper.color);
}

// How many colours a gradient between two stops can have.
double levelsBetween(const cmnColor_t& a, const cmnColor_t& b) {
    // The layout of `a` is used to read both colours, so they must have the same one. The channel
    // that differs most decides: 10 against 20 in 8 bits is 10 steps, hence 11 colours.
    const bool wide = !a.flags.has(cmnColorFlag::U8);
    double most = std::fabs(double(a.alpha) - b.alpha) * (wide ? cmnColor_t::kScRgbUnit : 255);
    for (unsigned i = 0; i < a.count; ++i) {
        most = std::max(most, std::fabs(wide ? double(a.u16[i]) - b.u16[i] : double(a.u8[i]) - b.u8[i]));
    }
    return std::ceil(most) + 1;
}

}  // namespace

xamlGradientRamp::xamlGradientRamp(std::span<const xamlGradientStop_t> stops, xamlSpreadMethod spread,
                                   xamlInterpolation mode, gphColorMgr& colorMgr)
    : colorMgr_(colorMgr), spread_(spread) {
    // Stops that are all in other spaces stay out of RGB when the page is blended elsewhere too.
    const bool inBlendSpace =
        !isStandardRgb(colorMgr.profileBlend()) && std::ranges::none_of(stops, [](const xamlGradientStop_t& stop) {
            return isStandardRgb(stop.color.profile.get());
        });
    // The blend space takes precedence over the interpolation mode, and a single stop in standard
    // RGB rules it out for all. The profile and the format below must follow the same choice, as
    // the colours are converted to the pair.
    const bool wide = mode == xamlInterpolation::ScRgbLinear;
    profile_ = inBlendSpace ? colorMgr.profileBlend() : wide ? colorMgr.profileScRgb() : colorMgr.profileSrgb();
    const gphFormat_t format = inBlendSpace ? colorMgr.formats().blendAlpha
                                            : gphFormat_t::init(wide ? kGphFormatScRgbAlpha : kGphFormatBgrAlpha);

    cmnSpend(cmnPrice::Node, stops.size());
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

// Needs at least one stop. The sort is stable because stops on one offset form a hard edge, whose
// two sides would otherwise be free to swap.
void xamlGradientRamp::sortStops(std::vector<Stop> stops) {
    std::ranges::stable_sort(stops, {}, &Stop::offset);
    // The stops from `first` up to `last` lie within 0 to 1, both included. Those outside still
    // count, as colorBefore interpolates towards them.
    const auto first = std::ranges::lower_bound(stops, 0.0f, {}, &Stop::offset);
    const auto last = std::ranges::upper_bound(stops, 1.0f, {}, &Stop::offset);
    // The colour at an end of the range, which falls just before the stop `next`.
    const auto colorBefore = [&](auto next, double t) {
        return next == stops.begin() ? next->color : next == stops.end() ? next[-1].color : between(next[-1], *next, t);
    };

    // With stops only at -1 and 2 the range is empty, and the two ends made here and below get
    // shares of 1/3 and 2/3. If all stops lie on one side, the nearest one gives its colour to
    // both ends.
    if (first == last || first->offset != 0) {
        stops_.push_back({0, colorBefore(first, 0)});
    }
    for (auto stop = first; stop != last; ++stop) {
        // Of several stops on one offset, only the outer two can be seen.
        const bool hidden = stop != first && stop + 1 != last && stop[-1].offset == stop[1].offset;
        // Of the offsets 0.2, 0.5, 0.5, 0.5, 0.8 the middle one goes. The two left on 0.5 make a
        // stretch of no length, which bands() skips.
        if (!hidden) {
            stops_.push_back(*stop);
        }
    }
    if (stops_.back().offset != 1) {
        stops_.push_back({1, colorBefore(last, 1)});
    }
}

// A band holds only its end and begins where the one before it ends. With two stops and a
// narrowest of 0.25, the ends are 0.25, 0.5, 0.75 and 1, and the shares 0, 1/3, 2/3 and 1.
std::vector<xamlGradientRamp::Band> xamlGradientRamp::bands(double narrowest) const {
    std::vector<Band> bands;
    cmnColor_t shown;  // the last band's
    const auto add = [&](double end, const cmnColor_t& color) {
        const cmnColor_t next = asBlended(color);
        if (!bands.empty() && next.equals(shown)) {
            bands.back().end = end;
        } else {
            // The band keeps the colour as it was before asBlended, which serves only for the
            // comparison.
            bands.push_back({end, color});
            shown = next;
        }
    };

    constexpr double kForEver = std::numeric_limits<double>::infinity();
    if (spread_ == xamlSpreadMethod::Pad) {
        // Stands for everything before offset 0. The first band of the ramp usually has the same
        // colour and is merged into it.
        add(0, stops_.front().color);
    }
    for (auto upper = stops_.begin() + 1; upper != stops_.end(); ++upper) {
        const Stop& lower = upper[-1];
        const double length = double(upper->offset) - lower.offset;
        if (length == 0) {
            continue;
        }
        // Bands of equal width. The outer two have the colours of the stops.
        constexpr double kSlack = 1e-6;
        // More bands than there are distinct colours would gain nothing, and a short stretch still
        // gets one. The slack keeps a quotient that rounding left just under a whole number from
        // losing a band.
        const auto count =
            size_t(std::clamp(length / narrowest + kSlack, 1.0, levelsBetween(lower.color, upper->color)));
        cmnSpend(cmnPrice::Sample, count);
        // Checked before the loop, so that the list cannot grow far beyond the limit first.
        if (bands.size() + count > kMostBands) {
            throw cmnException("xamlGradientRamp::bands", "The gradient has too many colors");
        }
        for (size_t i = 0; i < count; ++i) {
            const bool first = i == 0, last = i + 1 == count;
            // A lone band takes the middle colour, which also avoids dividing by count - 1 = 0.
            const double share = first ? 0.5 : double(i) / double(count - 1) + kSlack;
            add(lower.offset + length * double(i + 1) / double(count),
                first == last ? cmnColor_t::lerp(float(share), lower.color, upper->color)
                : first       ? lower.color
                              : upper->color);
        }
        // Sets the exact offset, which the sum above may miss by rounding, so that the next
        // stretch starts right at its stop.
        bands.back().end = upper->offset;
    }
    // Only Pad reaches beyond 0 to 1; for the other modes the bands cover a single period.
    if (spread_ == xamlSpreadMethod::Pad) {
        add(kForEver, stops_.back().color);
    }
    return bands;
}

// Two colours that come out equal on the page need no band each.
cmnColor_t xamlGradientRamp::asBlended(const cmnColor_t& color) const {
    cmnColor_t blended = colorMgr_.formats().blendAlpha.planes[0].colorLayout();
    // Only a wide colour on an 8-bit page can lose differences, so the others are compared as they
    // are.
    if (color.flags.has(cmnColorFlag::U8) || !blended.flags.has(cmnColorFlag::U8)) {
        return color;
    }
    cmnSpend(cmnPrice::Node);
    gphHints hints = VNO_HINT_TYPE_GRAPHICS;
    if (!colorMgr_.resolveAndConvert(profile_, color, colorMgr_.profileBlend(), blended, hints)) {
        throw cmnException("xamlGradientBrush::draw", "Failed to convert color");
    }
    // Alpha is brought to 8-bit steps as well: 0.5 and 0.501 both become 128/255.
    blended.alpha = std::round(blended.alpha * 255) / 255;
    return blended;
}

// One colour for the whole gradient: under Pad the last one, otherwise the one halfway.
cmnColor_t xamlGradientRamp::flatColor() const {
    if (spread_ == xamlSpreadMethod::Pad) {
        return stops_.back().color;
    }
    // The search cannot give the first stop, at 0, or run past the last, at 1, so upper[-1] and
    // *upper both exist and their offsets differ.
    const auto upper = std::ranges::lower_bound(stops_, 0.5f, {}, &Stop::offset);
    return between(upper[-1], *upper, 0.5);
}
