#include "geometry/xamlStrokeOutline.h"

#include "geometry/xamlStrokeDash.h"
#include "geometry/xamlStrokeFill.h"

namespace {

// In device pixels. A finer pattern could only show as noise.
constexpr double kShortestPeriod = 0.25;
// What one point of a path may grow into before it draws on the page's common allowance.
constexpr size_t kPointsEarned = 32;
// A plain dashed line has two points, and can well have a few hundred dashes.
constexpr size_t kDashPointsEarned = 2048;

template <class Stroker>
void strokeAll(Stroker&& stroker, const xamlGeomView_t& geometry) {
    for (const xamlGeomFigure_t& figure : geometry.figures) {
        stroker.strokeFigure(geometry, figure);
    }
}

}  // namespace

xamlGeomView_t xamlStrokeOutline(const xamlGeomView_t& geometry, const xamlStrokeStyle_t& style,
                                 const xamlGeomDevice_t& device, xamlGeomScratch& scratch) {
    scratch.output.clear();
    if (!std::ranges::all_of(geometry.points, xamlIsFinite)) {
        return {};
    }
    scratch.earn(geometry.points.size() * kPointsEarned);

    const xamlDashPattern_t pattern(style);
    if (pattern.period() * device.scale >= kShortestPeriod) {
        scratch.earn(kDashPointsEarned);
        strokeAll(xamlStrokeDash(style, pattern, device, scratch), geometry);
    } else if (pattern.period() == 0 || pattern.hasInk()) {
        strokeAll(xamlStrokeFill(style, device, scratch), geometry);
    }
    return scratch.output.view();
}
