#include "xaml/brush/xamlGradientBands.h"

#include "common/cmnWorkMeter.h"
#include "config/cfgBase.h"
#include "xaml/xamlFactory.h"

namespace {

constexpr uint64_t kBytesAtFullDetail = 96 << 20;
constexpr uint64_t kBytesPerHalving = 8 << 20;
constexpr uint64_t kMaxHalvings = 32;

}  // namespace

xamlGradientBands::xamlGradientBands(xamlStOptimize& pageWalker, xamlGradientRamp colors, const cmnMatrix_t& current,
                                     const cmnRectF_t& box)
    : walker(pageWalker),
      ramp(std::move(colors)),
      toPage(current),
      toDevice(current * walker.deviceTransform),
      toNode(toDevice.invert()),
      pixels(box.isEmpty() ? cmnRect_t{} : walker.deviceTransform.transformRect(box).toRectSat()),
      nodeBox(pixels.isEmpty() || !toNode.isFinite() ? cmnRectF_t{} : toNode.transformRect(cmnRectF_t::from(pixels))),
      canvas(xamlFactory::newCanvas()),
      total_(walker.scratch<PageTotal>()) {
    canvas->setAliased(true);
}

uint32_t xamlGradientBands::granularity(cfgGranularity kind) const {
    return xamlStepsForGranularity(walker.device.config.flattenGranularity(kind),
                                   std::min(walker.resolutionX, walker.resolutionY));
}

double xamlGradientBands::coarseness() const {
    if (total_.bytes < kBytesAtFullDetail) {
        return 1;
    }
    return double(uint64_t(2) << std::min((total_.bytes - kBytesAtFullDetail) / kBytesPerHalving, kMaxHalvings));
}

xamlGradientRamp::Sample xamlGradientBands::sample(double t) const {
    cmnSpend(cmnPrice::Sample);
    return ramp.colorAt(t);
}

void xamlGradientBands::add(xamlGeomData_t shape, const cmnColor_t& color) {
    cmnSpend(cmnPrice::Band);
    cmnSpend(cmnPrice::Point, shape.view().points.size());
    total_.bytes +=
        sizeof(xamlPath) + sizeof(xamlGeometry) + sizeof(xamlSolidColorBrush) + shape.view().points.size_bytes();
    const xamlColor_t fill(ramp.profile(), color);
    canvas->append(xamlFactory::newPath(std::make_unique<xamlGeometry>(std::move(shape)), &fill));
}

void xamlGradientBands::addFlat(const cmnColor_t& color) { add(xamlGeomData_t(std::span(&nodeBox, 1)), color); }
