// Painting a gradient. A pixel takes the colour that the ramp has at its centre, so it looks the same however the page
// is cut up, and the work is in step with the pixels that are painted.
#include <xpsfilter/vnoConstants.h>

#include <numeric>

#include "config/cfgBase.h"
#include "geometry/xamlScanner.h"
#include "render/gphOut.h"
#include "xaml/brush/xamlBrushFill.h"
#include "xaml/brush/xamlGradientBands.h"
#include "xaml/brush/xamlGradientBrush.h"
#include "xaml/brush/xamlSolidColorBrush.h"

namespace {

constexpr double kNever = xamlGradientBands::kNever;

struct Vector {
    double x, y;

    double dot(Vector other) const { return x * other.x + y * other.y; }
    double length() const { return std::hypot(x, y); }
};

// Takes a point of the device back into the space of a brush, as its distance from `origin`.
struct FromDevice {
    double x0, y0;      // of the origin, on the device
    Vector perX, perY;  // in the brush's space, for one pixel

    FromDevice(const cmnMatrix_t& m, cmnPoint_t origin)
        : x0(double(origin.x) * m.m11 + double(origin.y) * m.m21 + m.dx),
          y0(double(origin.x) * m.m12 + double(origin.y) * m.m22 + m.dy) {
        const double determinant = double(m.m11) * m.m22 - double(m.m12) * m.m21;
        perX = {m.m22 / determinant, -m.m12 / determinant};
        perY = {-m.m21 / determinant, m.m11 / determinant};
    }
};

// The parameter over the device, which changes by the same amount from each pixel to the next.
class LinearField {
public:
    static constexpr uint64_t kSamples = 1;  // that a look takes as long as

    LinearField(const FromDevice& space, Vector axis)
        : x0_(space.x0),
          y0_(space.y0),
          dtdx_(space.perX.dot(axis) / axis.dot(axis)),
          dtdy_(space.perY.dot(axis) / axis.dot(axis)) {}

    double at(double x, double y) const { return (x - x0_) * dtdx_ + (y - y0_) * dtdy_; }
    // For how many pixels to the right of that point, where the parameter is `t`, it is sure to stay in its band.
    double reach(double, double, double, const xamlGradientBands::Place& place) const {
        return dtdx_ < 0 ? place.below / -dtdx_ : place.above / dtdx_;
    }
    // The least change from one pixel to another along the whole gradient.
    double step() const { return std::max(std::fabs(dtdx_), std::fabs(dtdy_)); }
    bool hasEqualRows() const { return dtdy_ == 0; }
    // The average width of a band along a row, in pixels.
    double bandWidth(size_t bands) const { return 1 / (double(bands) * std::fabs(dtdx_)); }

private:
    double x0_, y0_, dtdx_, dtdy_;
};

// The same for a radial gradient. The ellipse of parameter t is the brush's own ellipse scaled by t about the origin,
// and a point takes the least t whose ellipse reaches it. With the origin outside the ellipse, all of them lie between
// two tangents from the origin.
class RadialField {
public:
    static constexpr uint64_t kSamples = 3;

    RadialField(const FromDevice& space, Vector toCenter, cmnPoint_t radii)
        : space_(space), drift_{toCenter.x / radii.x, toCenter.y / radii.y}, opening_(1 - drift_.dot(drift_)) {
        if (std::fabs(opening_) < 4 * FLT_EPSILON) {
            opening_ = 0;
        }
        // From here on the ellipse of parameter t has radius t.
        for (Vector* pixel : {&space_.perX, &space_.perY}) {
            *pixel = {pixel->x / radii.x, pixel->y / radii.y};
        }
    }

    double at(double x, double y) const {
        const Vector p = toUnit(x, y);
        const double square = p.dot(p), along = p.dot(drift_);
        if (square == 0) {
            return 0;
        }
        const double discriminant = along * along + opening_ * square;
        const double divisor = discriminant < 0 ? 0 : along + std::sqrt(discriminant);
        return divisor > 0 ? square / divisor : kNever;
    }
    double reach(double x, double y, double t, const xamlGradientBands::Place& place) const {
        if (opening_ <= 0) {
            return 0;
        }
        // The row may enter the ellipse where the band begins, and must leave the one where it ends. Next to an edge,
        // rounding can put the crossing behind the point, which is a reach of nothing.
        const Vector p = toUnit(x, y);
        const auto crossing = [&](double edge, bool leaves) {
            const Vector fromCenter{p.x - edge * drift_.x, p.y - edge * drift_.y};
            const double a = space_.perX.dot(space_.perX), b = space_.perX.dot(fromCenter);
            const double discriminant = b * b - a * (fromCenter.dot(fromCenter) - edge * edge);
            if (!(discriminant >= 0)) {
                return leaves ? 0 : kNever;
            }
            const double half = std::sqrt(discriminant), exit = (half - b) / a;
            return leaves ? exit : exit > 0 ? -(half + b) / a : kNever;
        };
        const double inner = t - place.below, outer = t + place.above;
        return std::min(inner > 0 ? crossing(inner, false) : kNever, outer < kNever ? crossing(outer, true) : kNever);
    }
    double step() const { return std::min(space_.perX.length(), space_.perY.length()) / (1 + drift_.length()); }
    bool hasEqualRows() const { return false; }
    double bandWidth(size_t) const { return 0; }  // narrow enough somewhere

private:
    Vector toUnit(double x, double y) const {
        x -= space_.x0;
        y -= space_.y0;
        return {x * space_.perX.x + y * space_.perY.x, x * space_.perX.y + y * space_.perY.y};
    }

    FromDevice space_;
    Vector drift_;  // of the centre, at t = 1
    double opening_;
};

// Pixels of one band, counted from the left and the top of an area.
struct Stretch {
    uint32_t band;
    int32_t row;
    uint16_t from, to;
};

class StretchRuns {
public:
    explicit StretchRuns(const cmnRect_t& area) : area_(area), width_(uint16_t(area.width())) {}

    // The runs of the stretches of one band, which come row by row and from left to right. Valid until the next call.
    xamlRuns_t operator()(std::span<const Stretch> stretches) {
        rowEnds_.clear();
        transitions_.clear();
        const int32_t firstRow = stretches.front().row, endRow = stretches.back().row + 1;
        int32_t left = width_, right = 0;
        uint64_t covered = 0;
        for (const Stretch& stretch : stretches) {
            while (firstRow + std::ssize(rowEnds_) <= stretch.row) {
                transitions_.push_back(width_);
                rowEnds_.push_back(uint32_t(transitions_.size()));
            }
            transitions_.back() = stretch.from;
            transitions_.push_back(stretch.to);
            if (stretch.to != width_) {
                transitions_.push_back(width_);
            }
            rowEnds_.back() = uint32_t(transitions_.size());
            left = std::min<int32_t>(left, stretch.from);
            right = std::max<int32_t>(right, stretch.to);
            covered += uint64_t(stretch.to - stretch.from);
        }
        const int32_t top = area_.top + firstRow, bottom = area_.top + endRow;
        return {{area_.left, top, area_.right, bottom},
                {area_.left + left, top, area_.left + right, bottom},
                rowEnds_,
                transitions_,
                covered};
    }

private:
    cmnRect_t area_;
    uint16_t width_;
    std::vector<uint32_t> rowEnds_;
    std::vector<uint16_t> transitions_;
};

}  // namespace

class xamlGradientBrush::Painter {
public:
    Painter(const xamlGradientBrush& brush, const xamlBrushFill_t& fill)
        : brush_(brush), fill_(fill), state_(fill.state) {}

    template <class Field>
    void run(const Field& field, cfgGranularity kind) {
        const gphSampling_t resolution = state_.out().media().resolution;
        const uint32_t pixels = xamlStepsForGranularity(state_.device.config.flattenGranularity(kind),
                                                        uint32_t(std::min(resolution.x, resolution.y)));
        const xamlGradientBands& bands = state_.scratch<xamlRecentGradients>().find(
            brush_.stops_, brush_.spread_, brush_.interpolation_, pixels * field.step(), state_.colorMgr());
        if (bands.size() == 1) {
            paintFlat(bands.color(0));
        } else if (isBetterGathered(bands, field.bandWidth(bands.size()))) {
            paintGatheredParts(field, bands, fill_.area);
        } else {
            trace(field, bands, fill_.area, &fill_.coverage, fill_.opacity, fill_.target);
        }
    }

private:
    void paintFlat(const xamlColor_t& color) const {
        xamlSolidColorBrush brush(color, brush_.opacity_);
        gphHints hints = hintsFor(brush);
        brush.draw(fill_.area, state_, fill_.coverage, fill_.opacityMask, fill_.opacity, fill_.target, hints);
    }

    gphHints hintsFor(const xamlSolidColorBrush& brush) const {
        return VNO_HINT_TYPE_GRAPHICS | (fill_.hints & VNO_HINT_INFO_APPDATA) |
               xamlInfoHints(brush.color().renderFlags());
    }

    // Whether to halftone or blend the bands as one image, which is quicker than one by one when a row has many.
    bool isBetterGathered(const xamlGradientBands& bands, double bandWidth) const {
        constexpr double kNarrowForHalftone = 33;
        const gphFormat_t& target = fill_.target.format();
        const bool isTranslucent = brush_.opacity_ * fill_.opacity < 1 || bands.isTranslucent();
        return fill_.opacityMask || target.flags.has(gphFormatFlag::MixedSampling) ||
               (isTranslucent && bandWidth < kNever) || (target.hasLowDepthPlane() && bandWidth < kNarrowForHalftone);
    }

    // Leaves out the hollow of an outline, which can be most of the area. The ink reaches to all sides of that.
    template <class Field>
    void paintGatheredParts(const Field& field, const xamlGradientBands& bands, const cmnRect_t& area) const {
        // Less is not worth dividing; nor is more when one row serves all.
        const uint64_t small = field.hasEqualRows() ? 1 << 17 : 1 << 13;
        cmnSpend(cmnPrice::Mask, area.pixelCount());
        if (area.pixelCount() <= small || fill_.coverage.inkedPixels(area) >= area.pixelCount() / 4) {
            paintGathered(field, bands, area);
            return;
        }
        cmnRect_t first = area, second = area;
        if (area.width() > area.height()) {
            first.right = second.left = area.left + area.width() / 64 * 32;  // between two words of the mask
        } else {
            first.bottom = second.top = area.top + area.height() / 2;
        }
        for (const cmnRect_t& half : {first, second}) {
            if (const cmnRect_t ink = fill_.coverage.inkBounds(half); !ink.isEmpty()) {
                paintGatheredParts(field, bands, ink);
            }
        }
    }

    template <class Field>
    void paintGathered(const Field& field, const xamlGradientBands& bands, const cmnRect_t& area) const {
        // Every pixel is written, so nothing has to be cleared first.
        gphBitmapManaged pixels(fill_.workingFormat(true), area, state_, kGphPriorityScratch);
        pixels.pin();
        cmnRect_t done = area;
        if (field.hasEqualRows()) {
            done.bottom = done.top + 1;
        }
        trace(field, bands, done, nullptr, 1, pixels);
        while (done.bottom < area.bottom) {
            const cmnRect_t copy = done.translated(0, done.height());
            pixels.ropBlit(pixels, done, copy, gphRop::Copy);
            done.bottom = copy.bottom;
        }
        pixels.plane(0).flags.set(gphPlaneFlag::Premultiplied,
                                  pixels.format().hasAlpha() && !pixels.format().isAlphaOnly());
        fill_.paintTexture(pixels, "xamlGradientBrush::draw", "Texture creation failed");
    }

    // Covers `area` within `mask`. Without one the target is blank.
    template <class Field>
    void trace(const Field& field, const xamlGradientBands& bands, const cmnRect_t& area, const gphBitmap* mask,
               float opacity, gphBitmap& target) const {
        // Each time that a band is painted takes as long as a good many stretches of it.
        const size_t enough = std::max<size_t>(1 << 13, 16 * bands.size());
        std::vector<Stretch> stretches;
        stretches.reserve(size_t(std::min<uint64_t>(area.pixelCount(), enough + xamlScanner::kMaxSpanWidth)));
        cmnRect_t part = area;
        for (; part.left < area.right; part.left = part.right) {
            part.right = int32_t(std::min<int64_t>(area.right, int64_t(part.left) + xamlScanner::kMaxSpanWidth));
            for (int32_t y = part.top; y < part.bottom; ++y) {
                lookAlongRow(field, bands, part, y, mask, stretches);
                if (!stretches.empty() && (stretches.size() >= enough || y + 1 == part.bottom)) {
                    paintStretches(bands, part, stretches, mask, opacity, target);
                    stretches.clear();
                }
            }
        }
    }

    template <class Field>
    static void lookAlongRow(const Field& field, const xamlGradientBands& bands, const cmnRect_t& area, int32_t y,
                             const gphBitmap* mask, std::vector<Stretch>& stretches) {
        uint64_t samples = 0;
        uint32_t band = 0;
        int32_t known = area.left;  // up to where the last look holds
        cmnRect_t rest{area.left, y, area.right, y + 1};
        while (!rest.isEmpty()) {
            const cmnRect_t ink = mask ? mask->firstInk(rest) : rest;
            for (int32_t x = ink.left, next; x < ink.right; x = next) {
                if (x >= known) {
                    const double centerX = x + 0.5, centerY = y + 0.5, t = field.at(centerX, centerY);
                    const xamlGradientBands::Place place = bands.find(t, band);
                    const double reach = field.reach(centerX, centerY, t, place);
                    const bool isNear = place.band + 1 >= band && place.band <= band + 1;
                    samples += Field::kSamples + (isNear ? 0 : bands.samplesForJump());
                    band = place.band;
                    known = !(reach > 1) ? x + 1 : reach < area.right - x ? x + int32_t(reach) : area.right;
                }
                next = std::min(known, ink.right);
                if (x > ink.left && stretches.back().band == band) {
                    stretches.back().to = uint16_t(next - area.left);
                } else {
                    stretches.push_back({band, y - area.top, uint16_t(x - area.left), uint16_t(next - area.left)});
                }
            }
            rest.left = ink.isEmpty() ? rest.right : ink.right;
        }
        cmnSpend(cmnPrice::Sample, samples);
    }

    void paintStretches(const xamlGradientBands& bands, const cmnRect_t& area, std::span<const Stretch> stretches,
                        const gphBitmap* mask, float opacity, gphBitmap& target) const {
        const auto [least, most] = std::ranges::minmax(stretches, {}, &Stretch::band);
        const uint32_t firstBand = least.band;
        std::vector<size_t> ends(most.band - firstBand + 2);
        cmnSpend(cmnPrice::Comparison, ends.size());
        for (const Stretch& stretch : stretches) {
            ++ends[stretch.band - firstBand + 1];
        }
        std::partial_sum(ends.begin(), ends.end(), ends.begin());
        std::vector<Stretch> byBand(stretches.size());
        for (const Stretch& stretch : stretches) {
            byBand[ends[stretch.band - firstBand]++] = stretch;
        }

        StretchRuns runsOf(area);
        for (size_t start = 0, end; start < byBand.size(); start = end) {
            const uint32_t band = byBand[start].band;
            end = ends[band - firstBand];
            cmnSpend(cmnPrice::Node);
            const xamlSolidColorBrush brush(bands.color(band), brush_.opacity_);
            gphHints hints = hintsFor(brush);
            brush.drawRuns(runsOf(std::span(byBand).subspan(start, end - start)), mask, state_, opacity, target, hints,
                           !mask);
        }
    }

    const xamlGradientBrush& brush_;
    const xamlBrushFill_t& fill_;
    xamlStDraw& state_;
};

void xamlGradientBrush::draw(const cmnRect_t& area, xamlStDraw& state, gphBitmap& coverage,
                             const gphBitmap* opacityMask, float opacity, gphBitmap& target, gphHints& hints) {
    const xamlBrushFill_t fill{coverage.inkBounds(area), state, coverage, opacityMask, opacity, target, hints};
    if (fill.area.isEmpty()) {
        return;
    }
    cmnSpend(cmnPrice::Brush);
    Painter painter(*this, fill);
    paint(painter);
}

void xamlLinearGradientBrush::paint(Painter& painter) const {
    const Vector axis{double(end_.x) - start_.x, double(end_.y) - start_.y};
    painter.run(LinearField(FromDevice(transformUnder({}), start_), axis), cfgGranularity::LinearGradient);
}

void xamlRadialGradientBrush::paint(Painter& painter) const {
    const Vector toCenter{double(center_.x) - origin_.x, double(center_.y) - origin_.y};
    painter.run(RadialField(FromDevice(transformUnder({}), origin_), toCenter, radii_), cfgGranularity::RadialGradient);
}
