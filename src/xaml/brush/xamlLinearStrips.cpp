// Cutting a linear gradient into strips.
#include "geometry/xamlVectorMath.h"
#include "xaml/brush/xamlGradientBands.h"
#include "xaml/brush/xamlGradientBrush.h"

namespace {

// Strips that are narrower than this on average, in pixels along a row, count as fine.
constexpr double kFineStripWidth = 33;

// The gradient's parameter over the device: t0 at the area's top-left pixel, and its change from pixel to pixel.
struct Axis {
    double t0, dtdx, dtdy;
};

// Nothing when the gradient has no direction. `m` maps the brush to the device.
std::optional<Axis> axisSteps(cmnPoint_t start, cmnPoint_t end, const cmnMatrix_t& m, const cmnRect_t& area) {
    // A device point, taken back into the brush's space, is projected onto the line from start to end.
    const double ax = double(end.x) - start.x, ay = double(end.y) - start.y;
    const double divisor = (double(m.m11) * m.m22 - double(m.m12) * m.m21) * (ax * ax + ay * ay);
    if (divisor == 0) {
        return std::nullopt;
    }
    const double dtdx = (m.m22 * ax - m.m12 * ay) / divisor, dtdy = (m.m11 * ay - m.m21 * ax) / divisor;
    const double x = double(start.x) * m.m11 + double(start.y) * m.m21 + m.dx;
    const double y = double(start.x) * m.m12 + double(start.y) * m.m22 + m.dy;
    const double t0 = (area.left - x) * dtdx + (area.top - y) * dtdy;
    return std::isfinite(t0) ? std::optional(Axis{t0, dtdx, dtdy}) : std::nullopt;
}

// Walks from the corner of the area where the parameter has one extreme to the corner where it has the other: along a
// row, then along the right edge. Wherever the colour changes it cuts across the area, along the line of equal t.
//
// Positions are pixels from the starting corner, with y counted towards the opposite one.
class StripWalk {
public:
    StripWalk(xamlGradientBands& bands, const Axis& axis)
        : bands_(bands),
          width_(double(bands.pixels.right) - bands.pixels.left),
          height_(double(bands.pixels.bottom) - bands.pixels.top),
          // Where the parameter hardly changes over the whole area along one axis, the strips follow that axis.
          dtdx_(std::fabs(axis.dtdx) * width_ < 1e-3 * std::fabs(axis.dtdy) ? 0 : axis.dtdx),
          dtdy_(std::fabs(axis.dtdy) * height_ < 1e-3 * std::fabs(axis.dtdx) ? 0 : axis.dtdy),
          upwards_(dtdx_ * dtdy_ < 0),
          t0_(upwards_ ? axis.t0 + (height_ - 1) * dtdy_ : axis.t0),
          narrowest_(bands.granularity(cfgGranularity::LinearGradient) * std::max(std::fabs(dtdx_), std::fabs(dtdy_))),
          running_(bands.ramp.colorAt(t0_)) {
        if (upwards_) {
            dtdy_ = -dtdy_;
        }
    }

    void run() {
        size_t cutsAlongRow = 0;
        if (dtdx_ != 0) {
            cutsAlongRow = walk(width_, [](double x) { return Point{x, 0}; }) + (dtdy_ == 0);
        }
        if (dtdy_ != 0) {
            walk(height_, [this](double y) { return Point{width_, y}; });
        }
        emit(dtdy_ == 0 ? Point{width_, 0} : Point{width_, height_});
        bands_.fine = cutsAlongRow != 0 && width_ / double(cutsAlongRow) < kFineStripWidth;
    }

private:
    struct Point {
        double x, y;
    };

    double change(Point p) const { return p.x * dtdx_ + p.y * dtdy_; }

    // Along one edge; answers the number of cuts.
    template <class At>
    size_t walk(double length, At at) {
        const double stride = std::ceil(length / (xamlGradientBands::kMaxSamples / 2));
        size_t cuts = 0;
        for (double step = stride; step < length; step += stride * bands_.coarseness()) {
            const Point here = at(step);
            const xamlGradientRamp::Sample sample = bands_.sample(t0_ + change(here));
            const bool passesStop = std::exchange(running_.segment, sample.segment) != sample.segment;
            const bool wideEnough = std::fabs(change({here.x - near_.x, here.y - near_.y})) >= narrowest_;
            if ((wideEnough || passesStop) && !sample.color.equals(running_.color)) {
                emit(here);
                running_.color = sample.color;
                ++cuts;
            }
        }
        return cuts;
    }

    // Where the cut through a point of the walk leaves the area again.
    Point farEnd(Point near) const {
        if (dtdy_ == 0) {
            return {near.x, height_};
        }
        const double y = near.y + near.x * (dtdx_ / dtdy_);
        return y <= height_ ? Point{0, y} : Point{near.x - (height_ - near.y) * (dtdy_ / dtdx_), height_};
    }

    cmnPoint_t inNode(Point p) const {
        const cmnRect_t& area = bands_.pixels;
        return bands_.toNode.transformPoint(
            {float(area.left + p.x), float(upwards_ ? area.bottom - p.y : area.top + p.y)});
    }

    // The strip since the last cut, with the corners of the area that lie between the two.
    void emit(Point near) {
        const Point far = farEnd(near);
        std::array<cmnPoint_t, 6> corners;
        size_t count = 0;
        const auto add = [&](Point p) { corners[count++] = inNode(p); };
        add(near_);
        if (near_.x < width_ && near.y > 0) {
            add({width_, 0});
        }
        add(near);
        add(far);
        if (far_.y < height_ && far.x > 0) {
            add({0, height_});
        }
        add(far_);
        bands_.add({std::span(corners).first(count), xamlGeomFigure_t::kClosed | xamlGeomFigure_t::kFilled},
                   running_.color);
        near_ = near;
        far_ = far;
    }

    xamlGradientBands& bands_;
    const double width_, height_;
    double dtdx_, dtdy_;  // along the walk: they never differ in sign
    const bool upwards_;  // from the bottom-left corner instead of the top-left one
    const double t0_;
    const double narrowest_;  // in t
    xamlGradientRamp::Sample running_;
    Point near_{dtdx_ == 0 ? width_ : 0, 0}, far_{0, dtdy_ == 0 ? height_ : 0};  // the ends of the last cut
};

}  // namespace

void xamlLinearGradientBrush::cut(xamlGradientBands& bands) const {
    const std::optional<Axis> axis = axisSteps(start_, end_, transformUnder(bands.toDevice), bands.pixels);
    if (axis && (axis->dtdx != 0 || axis->dtdy != 0)) {
        StripWalk(bands, *axis).run();
    } else {
        bands.addFlat(bands.ramp.flatColor());
    }
}
