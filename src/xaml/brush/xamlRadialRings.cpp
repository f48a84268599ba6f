// Cutting a radial gradient into rings.
//
// The ellipse of parameter t is the brush's own ellipse scaled by t about the origin, and a point takes the least t
// whose ellipse reaches it. With the origin outside the ellipse, all of them lie between two tangents from the origin;
// only their far arcs count then, and the rings are sectors.
#include "geometry/xamlFlattener.h"
#include "geometry/xamlPathGen.h"
#include "geometry/xamlVectorMath.h"
#include "xaml/brush/xamlGradientBands.h"
#include "xaml/brush/xamlGradientBrush.h"
#include "xaml/xamlFactory.h"

namespace {

constexpr double kNever = std::numeric_limits<double>::infinity();
constexpr double kElongated = 1000;      // a ratio of extents beyond which the shorter one sets the step
constexpr double kLeastRingWidth = 0.5;  // device pixels

// The brush's space moved and scaled so that the origin is (0, 0) and the ellipse of parameter t has radius t.
struct Unit {
    double x, y;

    double dot(Unit other) const { return x * other.x + y * other.y; }
    double length() const { return std::hypot(x, y); }
};

struct Ellipses {
    cmnPoint_t origin, radii;
    Unit drift;      // the centre at t = 1
    double opening;  // 1 - |drift|^2: above zero when the origin lies inside

    Ellipses(cmnPoint_t center, cmnPoint_t gradientOrigin, cmnPoint_t size)
        : origin(gradientOrigin), radii(size), drift(toUnit(center)), opening(1 - drift.dot(drift)) {
        if (std::fabs(opening) < 4 * FLT_EPSILON) {
            opening = 0;
        }
    }

    Unit toUnit(cmnPoint_t p) const { return {(double(p.x) - origin.x) / radii.x, (double(p.y) - origin.y) / radii.y}; }
    cmnPoint_t fromUnit(Unit p, double t) const {
        return {float(origin.x + p.x * t * radii.x), float(origin.y + p.y * t * radii.y)};
    }

    // The least t whose ellipse comes within `margin` of the point.
    double reach(Unit p, double margin = 0) const {
        const double beyond = p.dot(p) - margin * margin, half = margin + p.dot(drift);
        if (beyond <= 0) {
            return 0;
        }
        const double discriminant = half * half + opening * beyond;
        const double divisor = discriminant < 0 ? 0 : half + std::sqrt(discriminant);
        return divisor > 0 ? beyond / divisor : kNever;
    }
};

// The least t at which the box around the ellipse meets `box` from one of its sides.
double firstContact(cmnPoint_t center, cmnPoint_t origin, cmnPoint_t radii, const cmnRectF_t& box) {
    if (box.contains({origin.x, origin.y, origin.x, origin.y})) {
        return 0;
    }
    const auto side = [](double gap, double speed) { return gap > 0 && speed > 0 ? gap / speed : kNever; };
    const double x = origin.x, y = origin.y, driftX = center.x - x, driftY = center.y - y;
    return std::min({side(box.left - x, radii.x + driftX), side(box.top - y, radii.y + driftY),
                     side(x - box.right, radii.x - driftX), side(y - box.bottom, radii.y - driftY)});
}

// Turns a rising series of parameters into the shapes between their ellipses. Neighbours share the very same points,
// so they neither overlap nor leave cracks.
class RingWriter {
public:
    RingWriter(xamlGradientBands& bands, const Ellipses& ellipses, const xamlGeomDevice_t& device,
               const cmnRectF_t& box)
        : bands_(bands), ellipses_(ellipses), box_(box), flattener_(device, 0, quarter_) {
        const Unit drift = ellipses.drift;
        const double sweep = isCone() ? std::acos(-1 / drift.length()) : std::numbers::pi;
        const double middle = isCone() || ellipses.opening == 0 ? std::atan2(drift.y, drift.x) : 0;
        for (size_t i = 0; i < marks_.size(); ++i) {
            const double angle = middle + sweep * (double(i) / 2 - 1);
            marks_[i] = {drift.x + std::cos(angle), drift.y + std::sin(angle)};
        }
        if (isCone()) {
            inner_ = firstSide_ = lastSide_ = {ellipses.origin};
        } else {
            marks_.back() = marks_.front();
        }
    }

    size_t count() const { return count_; }

    // From the last ellipse, or from the origin, out to that of `t`.
    void ring(double t, const cmnColor_t& color) {
        trace(t);
        shape_.clear();
        if (isCone()) {
            shape_.points = outer_;
            shape_.points.insert(shape_.points.end(), inner_.rbegin(), inner_.rend());
            shape_.adoptPolyline(0, xamlGeomSegment_t::kStroked, kFigure);
            firstSide_.push_back(outer_.front());
            lastSide_.push_back(outer_.back());
        } else {
            addFigure(inner_);
            addFigure(outer_);
        }
        bands_.add(xamlGeomData_t(shape_.view()), color);
        inner_.swap(outer_);
        ++count_;
    }

    // All that the rings have left of the box.
    void rest(const cmnColor_t& color) {
        inner_.insert(inner_.begin(), firstSide_.begin(), firstSide_.end());
        inner_.insert(inner_.end(), lastSide_.rbegin(), lastSide_.rend());
        cmnRectF_t all = box_;
        for (const cmnPoint_t& point : inner_) {
            all.include(point);
        }
        shape_.clear();
        addFigure(inner_);
        addFigure({{all.left, all.top}, {all.right, all.top}, {all.right, all.bottom}, {all.left, all.bottom}});
        bands_.add(xamlGeomData_t(shape_.view()), color);
    }

private:
    static constexpr uint32_t kFigure = xamlGeomFigure_t::kClosed | xamlGeomFigure_t::kFilled;

    bool isCone() const { return ellipses_.opening < 0; }

    // In four arcs: the centre of a half ellipse could not be found again from its rounded ends.
    void trace(double t) {
        constexpr xamlGeomSegment_t kArc{xamlSegmentKind::Arc, xamlGeomSegment_t::kClockwise, 0, 0};
        const cmnPoint_t size{float(ellipses_.radii.x * t), float(ellipses_.radii.y * t)};
        outer_ = {ellipses_.fromUnit(marks_[0], t)};
        for (size_t i = 1; i < marks_.size(); ++i) {
            const cmnPoint_t arc[] = {outer_.back(), size, ellipses_.fromUnit(marks_[i], t)};
            flattener_.flattenArc(kArc, arc);
            outer_.insert(outer_.end(), quarter_.begin() + 1, quarter_.end());
        }
    }

    void addFigure(const std::vector<cmnPoint_t>& points) {
        if (points.empty()) {
            return;
        }
        const size_t first = shape_.points.size();
        shape_.points.insert(shape_.points.end(), points.begin(), points.end());
        shape_.adoptPolyline(first, xamlGeomSegment_t::kStroked, kFigure);
    }

    xamlGradientBands& bands_;
    const Ellipses& ellipses_;
    cmnRectF_t box_;
    std::vector<cmnPoint_t> quarter_, inner_, outer_;
    std::vector<cmnPoint_t> firstSide_, lastSide_;  // the ends of the sectors along the two tangents
    xamlFlattener flattener_;
    std::array<Unit, 5> marks_;  // where the four arcs meet at t = 1
    xamlPathGen shape_;
    size_t count_ = 0;
};

// Which parameters are looked at for one box, from `start` on.
class RingSteps {
public:
    RingSteps(const xamlGradientBands& bands, const Ellipses& ellipses, const cmnRectF_t& box, cmnPoint_t scale,
              double start)
        : bands_(bands), opening_(ellipses.opening), t0_(start) {
        const double unitX = double(ellipses.radii.x) * scale.x, unitY = double(ellipses.radii.y) * scale.y;
        const double extentX = (1 + std::fabs(ellipses.drift.x)) * unitX,
                     extentY = (1 + std::fabs(ellipses.drift.y)) * unitY;
        const auto [shorter, longer] = std::minmax(extentX, extentY);
        elongated = longer > kElongated * shorter || std::max(ellipses.radii.x, ellipses.radii.y) >
                                                         kElongated * std::min(ellipses.radii.x, ellipses.radii.y);
        wide = extentX > extentY;
        dt_ = 1 / (elongated ? shorter : longer);
        pixelsPerUnit_ = elongated ? std::min(unitX, unitY) : std::max(unitX, unitY);

        const Unit low = ellipses.toUnit({box.left, box.top}), high = ellipses.toUnit({box.right, box.bottom});
        for (const Unit corner : {low, high, Unit{low.x, high.y}, Unit{high.x, low.y}}) {
            farthest_ = std::max(farthest_, corner.length());
            end = std::max(end, ellipses.reach(corner));
        }
        coversBox = end != kNever;
        // Otherwise the far arcs leave the box along the tangents, or come too close to the one tangent to matter.
        if (opening_ < 0) {
            end = std::min(end, farthest_ / std::sqrt(-opening_));
        }
        if (!coversBox) {
            end = std::min(end, 2 * farthest_ * farthest_ * std::max(unitX, unitY));
        }

        // Whatever the shape of the ellipse, the number of rings stays in step with the pixels that can show them.
        const double diagonal = Unit{high.x - low.x, high.y - low.y}.length();
        const bool pads = bands.ramp.spread() == xamlSpreadMethod::Pad;
        limit_ = std::min(2 * (double(bands.pixels.width()) + bands.pixels.height()), xamlGradientBands::kMaxSamples);
        widening_ = std::max(1.0, std::floor((pads ? std::min(diagonal, 2.0) : diagonal) * pixelsPerUnit_ / limit_));

        const double arrival = ellipses.reach({(low.x + high.x) / 2, (low.y + high.y) / 2}, diagonal / 2);
        reachesBox = t0_ != kNever && arrival != kNever && std::isfinite(dt_);
        if (reachesBox && arrival > t0_) {
            index_ = std::floor((arrival - t0_) / dt_);
        }
    }

    double t() const { return t0_ + index_ * dt_; }

    void advance() {
        // No part of an ellipse moves faster than this within the box, in units per unit of t.
        const double speed = t() > 0 ? (opening_ + farthest_ * farthest_ / (t() * t())) / 2 : kNever;
        const double idle = speed > 0 ? std::floor(kLeastRingWidth / (speed * pixelsPerUnit_ * dt_)) : 1;
        if (++taken_ > 2 * limit_ && std::fmod(taken_, 16) == 0) {
            widening_ *= 2;
        }
        index_ += std::max(idle, 1.0) * widening_ * bands_.coarseness();
    }

    bool reachesBox, coversBox;
    bool elongated, wide;
    double end = 0;  // nothing changes within the box beyond this parameter

private:
    const xamlGradientBands& bands_;
    double opening_;
    double t0_, dt_, index_ = 0;
    double pixelsPerUnit_;
    double farthest_ = 0;  // of the box's corners from the origin
    double limit_, taken_ = 0, widening_;
};

// Neighbouring rings of one colour become one.
void cutRings(xamlGradientBands& bands, RingSteps& steps, RingWriter& writer) {
    const xamlGradientRamp& ramp = bands.ramp;
    const double end = ramp.spread() == xamlSpreadMethod::Pad ? std::min(steps.end, 1.0) : steps.end;
    const uint32_t granularity = bands.granularity(cfgGranularity::RadialGradient);
    xamlGradientRamp::Sample running = ramp.colorAt(steps.t());
    for (uint32_t taken = 1; steps.t() < end; ++taken) {
        steps.advance();
        const xamlGradientRamp::Sample sample = bands.sample(steps.t());
        if (taken < granularity && sample.segment == running.segment) {
            continue;
        }
        if (!sample.color.equals(running.color) && steps.t() < steps.end) {
            writer.ring(steps.t(), running.color);
            running.color = sample.color;
        }
        running.segment = sample.segment;
        taken = 0;
    }
    if (steps.coversBox && steps.t() >= steps.end) {
        writer.rest(running.color);
        return;
    }
    if (!running.color.equals(ramp.outerColor())) {
        writer.ring(std::min(steps.t(), steps.end), running.color);
    }
    writer.rest(ramp.outerColor());
}

}  // namespace

void xamlRadialGradientBrush::cut(xamlGradientBands& bands) const {
    const xamlGradientRamp& ramp = bands.ramp;
    const cmnMatrix_t own = transformUnder({}), inverse = own.invert();
    const cmnRectF_t box = inverse.isFinite() ? inverse.transformRect(bands.nodeBox) : bands.nodeBox;
    const double start = firstContact(center_, origin_, radii_, box);
    if (radii_.x == 0 || radii_.y == 0 || !inverse.isFinite() || ramp.isOneColor()) {
        bands.addFlat(start == kNever ? ramp.outerColor() : ramp.flatColor());
        return;
    }
    xamlGeomDevice_t device = xamlDeviceFor(bands.walker, own * bands.toPage);
    device.area = cmnRectF_t::from(bands.pixels);
    const Ellipses ellipses(center_, origin_, radii_);
    RingSteps steps(bands, ellipses, box, device.toDevice.scaleFactors(), start);
    if (!steps.reachesBox) {
        bands.addFlat(ramp.outerColor());
        return;
    }

    RingWriter writer(bands, ellipses, device, box);
    cutRings(bands, steps, writer);
    bands.canvas->setTransform(xamlFactory::newTransform(&own));
    // The rings of a needle that lies along the rows are wide there.
    const cmnPoint_t needle = device.toDevice.transformVector(steps.wide ? cmnPoint_t{1, 0} : cmnPoint_t{0, 1});
    bands.fine = writer.count() > 0 && !(steps.elongated && std::fabs(needle.x) > std::fabs(needle.y));
}
