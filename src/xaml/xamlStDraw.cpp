/*
 * Carries the drawing of a page from node to node, splitting large areas into strips and charging
 * the work through cmnSpend(). Layer and Clip raise nesting_ as groups and masks pile up, and
 * largestStrip() answers with smaller strips, which bounds the memory of all levels together.
 * paintMask() is the common end of the path: it cuts a shape by the clip, paints it through the
 * brush and records it as coverage.
 */
#include "xaml/xamlStDraw.h"

#include <xpsfilter/vnoConstants.h>

#include "common/cmnOwnership.h"
#include "xaml/brush/xamlBrush.h"
#include "xaml/path/xamlGeometry.h"

// The sum over all levels but the first few is less than kPixels. Those matter where a band has few bits to the pixel
// and so is most of the page: a group takes three bytes and more for each.
uint64_t xamlStDraw::largestStrip() const {
    constexpr uint64_t kPixels = 16 << 20, kLargest = 1 << 21;
    // At least 1, so the division below is defined. Levels 1 and 2 get the full 2,097,152 pixels,
    // level 3 gets 1,864,135 and level 4 gets 1,048,576.
    const uint64_t level = std::max(nesting_ / kMasksPerLayer, 1u);
    return std::min(kLargest, kPixels / (level * level));
}

// Halves the area until it fits. At level 1, 4000 by 2000 pixels become four strips of 500 lines.
// A single line is drawn whatever its width, which ends the recursion.
void xamlStDraw::draw(xamlVisual& node, const cmnRect_t& area, gphBitmap* coverage, gphBitmap& target) {
    if (area.height() == 1 || area.pixelCount() <= largestStrip()) {
        cmnSpend(cmnPrice::Node);
        node.draw(area, *this, coverage, target);
        return;
    }
    cmnRect_t upper = area, lower = area;
    upper.bottom = lower.top = area.top + area.height() / 2;
    {
        // What the lower half shows must not be deleted yet.
        const cmnScopeExit restore([this, below = remaining] { remaining = below; });
        remaining = remaining.united(cmnRectF_t::from(lower));
        draw(node, upper, coverage, target);
    }
    // `remaining` has its former value again, so this half may delete what no later band needs.
    draw(node, lower, coverage, target);
}

pixPoint_t xamlStDraw::textureOrigin(const gphBitmap& target, int32_t x, int32_t y) const {
    // The sum is done in 64 bits and then saturated, so extreme origins cannot overflow. With a
    // band origin of 0, a target origin of 64 and an x of 10, the result is -54.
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
    // The clip is applied to `shape` in place and first, so that both the painting and the
    // recorded coverage are confined to it.
    if (!clips.empty() && clips.top().mask) {
        cmnSpend(cmnPrice::Mask, area);
        shape.ropBlit(*clips.top().mask, area, gphRop::And);
    }
    const xamlOpacityMask opacityMask(node, area, *this, shape);
    brush.draw(area, *this, shape, opacityMask.bitmap(), node.opacity(), target, hints);
    recordCoverage(node, coverage, shape, area);
}

// The bitmaps of many levels push each other out of the processor's caches.
xamlStDraw::Layer::Layer(xamlStDraw& state, const cmnRect_t& area) : state_(state) {
    constexpr uint32_t kMostLevels = 32;
    // Charged before nesting_ rises, so an outermost layer costs nothing here and one inside two
    // others costs twice its area.
    cmnSpend(cmnPrice::Fill, area.pixelCount() * std::min(state.nesting_ / kMasksPerLayer, kMostLevels));
    state.nesting_ += kMasksPerLayer;
}

// Narrows `area` in place. A node without a clip takes the rectangle on top of the stack, so the
// stack must not be empty then.
xamlStDraw::Clip::Clip(xamlStDraw& state, const xamlVisual& node, const gphBitmap& target, cmnRect_t& area)
    : state_(state), pushed_(node.hasClip()) {
    if (pushed_) {
        const gphClip::Shape_t shape = node.clip()->clipShape();
        if (!shape.isRectangle) {
            cmnSpend(cmnPrice::Mask, area.intersected(shape.box.toRectSat()));
        }
        state.clips.push(shape, state.scanner, target, area);
        masked_ = !shape.isRectangle;
        // Adds 1 only for a clip that is not a rectangle, so kMasksPerLayer such clips weigh as
        // much as one Layer.
        state.nesting_ += masked_;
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
    cmnSpend(cmnPrice::Clear, area);
    // Without a brush, bitmap_ is left unset. Otherwise it spans all of `coverage`, so both share
    // coordinates although only `area` is drawn.
    bitmap_ =
        std::make_unique<gphBitmapManaged>(state.formats().alphaOnly, coverage.bounds(), state, kGphPriorityScratch);
    bitmap_->pin();
    bitmap_->clear(false);
    brush->drawAdapter(area, state, coverage, *bitmap_);
}

cmnPrice xamlPriceIn(const gphBitmap& bitmap, cmnPrice price) {
    return bitmap.format().planes[0].bitsPerChannel() > 8 ? cmnPrice::Wide : price;
}

// For 1000 pixels of which 100 are inked, this charges 1000 at the Fill price and 100 at `price`.
void xamlSpendThrough(cmnPrice price, const gphBitmap& mask, const cmnRect_t& area) {
    cmnSpend(cmnPrice::Fill, area);
    cmnSpend(price, mask.inkedPixels(area));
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
