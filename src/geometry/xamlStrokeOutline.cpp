#include "geometry/xamlStrokeOutline.h"

#include "geometry/xamlStrokeDash.h"
#include "geometry/xamlStrokeFill.h"

namespace {

// In device pixels. A finer pattern could only show as noise.
constexpr double kShortestPeriod = 0.25;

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

    const xamlDashPattern_t pattern(style);
    if (pattern.period() * device.scale >= kShortestPeriod) {
        strokeAll(xamlStrokeDash(style, pattern, device, scratch), geometry);
    } else if (pattern.period() == 0 || pattern.hasInk()) {
        strokeAll(xamlStrokeFill(style, device, scratch), geometry);
    }
    return scratch.output.view();
}
