#include "xaml/xamlStDraw.h"

#include <xpsfilter/vnoConstants.h>

#include "common/cmnException.h"
#include "xaml/brush/xamlBrush.h"
#include "xaml/path/xamlGeometry.h"

pixPoint_t xamlStDraw::textureOrigin(const gphBitmap& target, int32_t x, int32_t y) const {
    return {cmnSaturate<int32_t>(int64_t(bandOrigin.x) - target.origin().x + x),
            cmnSaturate<int32_t>(int64_t(bandOrigin.y) - target.origin().y + y)};
}

void xamlStDraw::recordCoverage(const xamlVisual& node, gphBitmap* coverage, const gphBitmap& painted,
                                const cmnRect_t& rect) {
    if (coverage) {
        coverage->ropBlit(painted, rect, removesCoverage(node) ? gphRop::AndNot : gphRop::Or);
    }
}

void xamlStDraw::paintMask(const xamlVisual& node, xamlBrush& brush, const cmnRect_t& area, gphBitmap& shape,
                           gphBitmap* coverage, gphBitmap& target, gphHints& hints) {
    if (!clips.empty() && clips.top().mask) {
        shape.ropBlit(*clips.top().mask, area, gphRop::And);
    }
    const xamlOpacityMask opacityMask(node, area, *this, shape);
    brush.draw(area, *this, shape, opacityMask.bitmap(), node.opacity(), target, hints);
    recordCoverage(node, coverage, shape, area);
}

xamlStDraw::Layer::Layer(xamlStDraw& state, const cmnRect_t& area) : state_(state) {
    constexpr uint32_t kFreeLayers = 12;
    constexpr int64_t kDeepPixels = 48 << 20, kLayerOverhead = 256;
    if (state.layers_ >= kFreeLayers &&
        (state.deepPixels_ += int64_t(area.width()) * area.height() + kLayerOverhead) > kDeepPixels) {
        throw cmnException("xamlNode::draw", "Large opacity groups and brushes are nested too deeply");
    }
    ++state.layers_;
}

xamlStDraw::Clip::Clip(xamlStDraw& state, const xamlVisual& node, const gphBitmap& target, cmnRect_t& area)
    : state_(state), pushed_(node.hasClip()) {
    if (pushed_) {
        state.clips.push(node.clip()->clipShape(), state.scanner, target, area);
    } else {
        area = area.intersected(state.clips.top().rect);
    }
}

xamlOpacityMask::xamlOpacityMask(const xamlVisual& node, const cmnRect_t& area, xamlStDraw& state,
                                 gphBitmap& coverage) {
    xamlBrush* brush = node.opacityMask();
    if (!brush) {
        return;
    }
    bitmap_ =
        std::make_unique<gphBitmapManaged>(state.formats().alphaOnly, coverage.bounds(), state, kGphPriorityScratch);
    bitmap_->pin();
    bitmap_->clear(false);
    brush->drawAdapter(area, state, coverage, *bitmap_);
}

gphHints xamlInfoHints(xamlRenderFlags flags) {
    using enum xamlRender;
    return (flags.has(BlackWhite) ? VNO_HINT_INFO_BW : 0) | (flags.has(Gray) ? VNO_HINT_INFO_GRAY : 0) |
           (flags.has(Color) ? VNO_HINT_INFO_COLOR : 0) | (flags.has(AppData) ? VNO_HINT_INFO_APPDATA : 0);
}

gphHints xamlContentHints(xamlRenderFlags flags) {
    using enum xamlRender;
    return xamlInfoHints(flags) | (flags.has(Glyphs) ? VNO_HINT_TYPE_TEXT : 0) |
           (flags.has(SolidFill | Stroke | LinearGradient | RadialGradient) ? VNO_HINT_TYPE_GRAPHICS : 0) |
           (flags.has(Image) ? VNO_HINT_TYPE_IMAGE : 0);
}
