#include "xaml/brush/xamlVisualBrush.h"

#include "xaml/markup/xamlStParse.h"
#include "xaml/markup/xamlStWrite.h"

namespace {

struct VisualAttrs : xamlTiledAttrs_t {
    xamlRef<xamlVisual> visual;
};
using A = xamlAttributes_t<VisualAttrs>;
constexpr auto kAttributes = xamlTiledBrush::Attributes<VisualAttrs>(
    A::Optional<&VisualAttrs::visual, xamlAttribute_t::ParseRscRefVisual>(u"Visual"));

}  // namespace

xamlVisualBrush::xamlVisualBrush(xamlTiledAttrs_t&& attrs, xamlRef<xamlVisual> visual)
    : xamlTiledBrush(xamlNodeType::VisualBrush, std::move(attrs)), visual_(std::move(visual)) {}

xamlVisualBrush::xamlVisualBrush(const xamlVisualBrush& other)
    : xamlTiledBrush(other),
      visual_(other.visual_),
      preparedRect_(other.preparedRect_),
      clipped_(other.clipped_),
      baked_(other.baked_) {}

std::unique_ptr<xamlNode> xamlVisualBrush::Parse(xamlStParse& state, const xmlAttributes& attributes,
                                                 bool inDictionary) {
    constexpr const char* kFunction = "xamlVisualBrush::Parse";
    VisualAttrs attrs = A::read(kAttributes, state, attributes, kFunction);
    state.checkKey(kFunction, xamlNodeType::VisualBrush, inDictionary, attrs.key);
    xamlRef<xamlVisual> visual = std::move(attrs.visual);
    return xamlMakeNode<xamlVisualBrush>(attrs.key, std::move(attrs), std::move(visual));
}

xamlSlot* xamlVisualBrush::slot(xamlRole role) {
    return role == xamlRole::Visual ? &visual_ : xamlTiledBrush::slot(role);
}

xamlRenderFlags xamlVisualBrush::renderFlags(bool recompute) {
    if (!visual_) {
        return {};
    }
    xamlRenderFlags flags = visual_->renderFlags(recompute);
    if (opacity() != 1) {
        flags |= xamlRender::Transparency;
    }
    if (preparedRect_) {
        flags |= xamlRender::TinyTiles;
    }
    return flags;
}

cmnRectF_t xamlVisualBrush::bounds(const cmnMatrix_t& matrix, const cmnRectF_t& clip) {
    if (!visual_ || isDegenerate()) {
        return box_ = cmnRectF_t::empty();
    }
    const cmnMatrix_t own = transformUnder(matrix);
    const cmnMatrix_t content = baked_ ? matrix : viewTransform() * own;
    if (isTiled()) {
        visual_.own()->bounds(content, kXamlWholePlane);
        return box_ = clip;
    }
    return box_ = own.transformRect(viewport_).intersected(visual_.own()->bounds(content, clip));
}

cmnRectF_t xamlVisualBrush::averagingRectUnder(const cmnMatrix_t& toDevice) {
    return toDevice.invert().transformRect(cmnRectF_t::from(kAveragingRect));
}

// From the Viewbox to a Viewport that has grown to whole device pixels, so that neighbouring tiles leave no gap.
cmnMatrix_t xamlVisualBrush::tileTransform() const {
    const cmnMatrix_t device = deviceTransform();
    const cmnRectF_t box = deviceBox();
    const bool aligned = hasUprightTiles();
    // An upright tile of whole pixels, but for rounding errors, needs no growth, and leaves its edges where they are.
    constexpr float kRounding = 1e-3f;
    const auto grown = [&](float size) { return aligned ? std::ceil(size - kRounding) : std::floor(size + 2); };
    cmnPoint_t growth{grown(box.width()) / box.width(), grown(box.height()) / box.height()};

    // A slanted tile grows about its centre, an upright one away from the corner that is top-left on the device.
    cmnPoint_t anchor{0.5f, 0.5f};
    if (aligned) {
        anchor = {float(device.m11 + device.m12 < 0), float(device.m21 + device.m22 < 0)};
        if (std::fabs(device.m12) > std::fabs(device.m11)) {
            std::swap(growth.x, growth.y);
        }
    } else {
        // Rounding their positions can part two neighbours by a pixel each way, and a fill can lie half a pixel to the
        // left of the clip around it. A tile that is thin for its box has to grow by more than the box does to span
        // that.
        const cmnMatrix_t back = device.invert();
        const auto spanning = [](float perX, float perY, float length) {
            return 1 + (1.5f * std::fabs(perX) + std::fabs(perY)) / length;
        };
        growth = {std::max(growth.x, spanning(back.m11, back.m21, viewport_.width())),
                  std::max(growth.y, spanning(back.m12, back.m22, viewport_.height()))};
    }
    cmnMatrix_t matrix;
    matrix.translate(-std::lerp(viewbox_.left, viewbox_.right, anchor.x),
                     -std::lerp(viewbox_.top, viewbox_.bottom, anchor.y));
    matrix.scale(viewport_.width() / viewbox_.width(), viewport_.height() / viewbox_.height());
    matrix.scale(growth.x, growth.y);
    matrix.translate(std::lerp(viewport_.left, viewport_.right, anchor.x),
                     std::lerp(viewport_.top, viewport_.bottom, anchor.y));
    return matrix;
}

void xamlVisualBrush::applyTransform(const cmnMatrix_t& matrix) {
    xamlTiledBrush::applyTransform(matrix);
    tile_.reset();
    if (!visual_) {
        return;
    }
    xamlVisual& visual = *visual_.own();
    if (std::exchange(baked_, true)) {
        visual.applyTransform(matrix);
        return;
    }
    const cmnMatrix_t device = deviceTransform();
    if (preparedRect_) {
        preparedRect_ = averagingRectUnder(device);
    }
    const cmnMatrix_t content = (isTiled() && !preparedRect_ ? tileTransform() : viewTransform()) * device;
    if (isDegenerate() || !content.isFinite()) {
        visual_.reset();
        return;
    }
    visual.setOpacity(visual.opacity() * opacity());
    visual.applyTransform(content);
}

void xamlVisualBrush::markOverlay() {
    if (visual_) {
        visual_.own()->markOverlay();
    }
}

void xamlVisualBrush::write(xamlStWrite& state) {
    writeAttrs(state);
    state.addIfAttribute(u"Visual", visual());
    state.addLastRef();
    state.begin(xamlNodeType::VisualBrush);
    state.propertyIfElement(xamlNodeType::VisualBrushVisual, visual());
    state.end(xamlNodeType::VisualBrush);
}
