#include "geometry/xamlStrokeOutline.h"

#include "geometry/xamlStrokeDash.h"
#include "geometry/xamlStrokeFill.h"

namespace {

// In device pixels. A finer pattern could only show as noise.
constexpr double kShortestPeriod = 0.25;

// In dots. Where dashes follow each other once a dot, all could fall between the dots, or run together. Hardly any
// pattern has just this period, so rounding errors do not decide which of its edges are drawn coarser.
constexpr double kFinestDots = 1.49;

// In dots. Where the edges of a line one dot wide lie in the middle of a row, rounding errors would decide whether it
// covers none, one or two rows. So it is drawn a little wider, and a little aside.
constexpr float kSlack = 1.0f / 64;

template <class Stroker>
void strokeAll(Stroker&& stroker, const xamlGeomView_t& geometry) {
    for (const xamlGeomFigure_t& figure : geometry.figures) {
        stroker.strokeFigure(geometry, figure);
    }
}

// Scales by `along` in the given direction and by `across` at right angles to it.
cmnMatrix_t stretch(cmnPoint_t direction, float along, float across) {
    const cmnPoint_t more = direction * (along - across);
    return {
        across + more.x * direction.x, more.x * direction.y, more.y * direction.x, across + more.y * direction.y, 0, 0};
}

}  // namespace

std::optional<xamlPenFrame_t> xamlPenFrame_t::For(float thickness, const xamlGeomDevice_t& device) {
    if (!device.keepsThinStrokes()) {
        return std::nullopt;
    }
    const cmnPoint_t x = device.inDots({1, 0}), y = device.inDots({0, 1});
    const float turn = std::atan2(2 * xamlDot(x, y), xamlDot(x, x) - xamlDot(y, y)) / 2;
    const cmnPoint_t longest{std::cos(turn), std::sin(turn)};
    const float length = (x * longest.x + y * longest.y).length(), width = std::fabs(xamlCross(x, y)) / length;
    const auto growth = [thickness](float scale) { return std::max(1.0f, (1 + kSlack) / (thickness * scale)); };
    const float along = growth(length), across = growth(width);
    if (across == 1) {
        return std::nullopt;
    }
    xamlPenFrame_t frame{stretch(longest, 1 / along, 1 / across), stretch(longest, along, across)};
    const cmnPoint_t aside = device.toDevice.invert().transformVector({kSlack, kSlack});
    frame.leave.translate(aside.x, aside.y);
    return frame.leave.isFinite() ? std::optional(frame) : std::nullopt;
}

xamlGeomView_t xamlStrokeOutline(const xamlGeomView_t& geometry, const xamlStrokeStyle_t& style,
                                 const xamlGeomDevice_t& device, xamlGeomScratch& scratch) {
    scratch.output.clear();
    if (!std::ranges::all_of(geometry.points, xamlIsFinite)) {
        return {};
    }

    const std::optional<xamlPenFrame_t> frame = xamlPenFrame_t::For(style.thickness, device);
    const xamlDashPattern_t pattern(style);
    const bool isDashed = pattern.period() * device.scale >= kShortestPeriod;
    // The caps of a pen that is wide enough close the gaps of so fine a pattern.
    const double finest = frame || style.dashCap == xamlLineCap::Flat ? kFinestDots : 0;
    const auto stroke = [&](const xamlGeomView_t& source, const xamlGeomDevice_t& seen, const cmnMatrix_t& toDashes) {
        if (isDashed) {
            strokeAll(xamlStrokeDash(style, pattern, finest, seen, toDashes, scratch), source);
        } else if (pattern.period() == 0 || pattern.hasInk()) {
            strokeAll(xamlStrokeFill(style, seen, scratch), source);
        }
    };
    if (!frame) {
        stroke(geometry, device, {});
        return scratch.output.view();
    }
    xamlGeomData_t framed(geometry);
    framed.transform(frame->enter);
    xamlGeomDevice_t seen = device;
    seen.toDevice = frame->leave * device.toDevice;
    seen.scale = std::max(FLT_EPSILON, seen.toDevice.maxScale());
    stroke(framed.view(), seen, frame->leave);
    for (cmnPoint_t& point : scratch.output.points) {
        point = frame->leave.transformPoint(point);
    }
    return scratch.output.view();
}
