/*
 * Reads, measures, draws and writes a container of visuals, and dissolves it where it adds
 * nothing. bounds() must come before draw(), which skips whatever lies outside the box that it
 * stored. Children are drawn straight onto the target unless the canvas is blended; then they go
 * through a bitmap of their own that is composited once.
 */
#include "xaml/xamlCanvas.h"

#include "common/cmnOwnership.h"
#include "xaml/brush/xamlBrush.h"
#include "xaml/markup/xamlAttribute.h"
#include "xaml/markup/xamlStParse.h"
#include "xaml/markup/xamlStWrite.h"
#include "xaml/path/xamlGeometry.h"
#include "xaml/xamlMatrix.h"
#include "xaml/xamlResourceDictionary.h"
#include "xaml/xamlStDraw.h"

namespace {

struct CanvasAttrs : xamlVisualAttrs_t {
    bool aliased = false;
};
using A = xamlAttributes_t<CanvasAttrs>;
constexpr xamlAttribute_t kAttributes[] = {
    A::Optional<&CanvasAttrs::transform, xamlMatrix::ParseRscRefMatrix>(u"RenderTransform"),
    A::Optional<&CanvasAttrs::clip, xamlGeometry::ParseRscRefAbbrGeomF>(u"Clip"),
    A::Optional<&CanvasAttrs::opacity, xamlAttribute_t::ParseZeroOne>(u"Opacity"),
    A::Optional<&CanvasAttrs::opacityMask, xamlAttribute_t::ParseRscRef>(u"OpacityMask"),
    A::Optional<&CanvasAttrs::name, xamlAttribute_t::ParseString>(u"Name"),
    A::Optional<&CanvasAttrs::aliased, xamlCanvas::ParseEdgeMode>(u"RenderOptions.EdgeMode"),
    A::Lang(),
    A::Key(),
    A::Ignored(u"AutomationProperties.Name"),
    A::Ignored(u"AutomationProperties.HelpText"),
    A::Ignored(u"FixedPage.NavigateUri"),
};

}  // namespace

std::unique_ptr<xamlNode> xamlCanvas::Parse(xamlStParse& state, const xmlAttributes& attributes, bool inDictionary) {
    constexpr const char* kFunction = "xamlCanvas::Parse";
    CanvasAttrs attrs = A::read(kAttributes, state, attributes, kFunction);
    state.checkKey(kFunction, xamlNodeType::Canvas, inDictionary, attrs, " [M3.20]");
    return xamlMakeNode<xamlCanvas>(attrs.key, attrs, attrs.aliased);
}

void xamlCanvas::ParseEdgeMode(xamlStParse& state, cmnStringView value, bool& aliased) {
    // The comparison is exact. The attribute can only switch aliasing on; leaving it out is how it
    // stays off.
    if (value != u"Aliased") {
        state.fail("xamlCanvas::ParseEdgeMode", "Unrecognized edge mode value; val: %ls", value);
    }
    aliased = true;
}

// Moves the children of a plain canvas up to its parent and removes the canvas. The root is kept,
// as the children would have no place to go.
void xamlCanvas::OptiFlatten(xamlStOptimize&, xamlStOptimize::iterator& position) {
    if (position.node().type() != xamlNodeType::Canvas || position.atRoot()) {
        return;
    }
    auto& canvas = static_cast<xamlCanvas&>(position.node());
    // An empty canvas goes whatever its properties are. One with children stays if it has
    // blending, a transform, a clip or resources, since these would be lost with it.
    if (canvas.firstChild() && (canvas.isBlended() || canvas.transform() || canvas.hasClip() || canvas.resources())) {
        return;
    }
    while (xamlVisual* child = canvas.firstChild()) {
        cmnSpend(cmnPrice::Move);
        // Inserting each first child directly before the canvas keeps the painting order: a and b
        // end up as a, b, canvas.
        canvas.parent()->insertBefore(canvas, child->unlink());
    }
    position.remove();
}

std::unique_ptr<xamlCanvas> xamlCanvas::cloneEmpty() const {
    return std::unique_ptr<xamlCanvas>(new xamlCanvas(*this, WithoutChildren{}));
}

// Narrows the limit step by step, first by the clip and then by the mask within it, before the
// children are measured. The clip, the mask and the children share the inner matrix, which
// includes the canvas's own transform.
cmnRectF_t xamlCanvas::bounds(const cmnMatrix_t& matrix, const cmnRectF_t& outerClip) {
    const cmnMatrix_t inner = transformUnder(matrix);
    cmnRectF_t limit = hasClip() ? clip()->bounds(inner, outerClip) : outerClip;
    if (xamlBrush* mask = opacityMask()) {
        limit = mask->bounds(inner, limit);
    }
    return box_ = childBounds(inner, limit);
}

bool xamlCanvas::isInvisible(const cmnMatrix_t& matrix) { return !firstChild() || xamlVisual::isInvisible(matrix); }

void xamlCanvas::draw(const cmnRect_t& bandArea, xamlStDraw& state, gphBitmap* coverage, gphBitmap& target) {
    cmnRect_t area = bandArea.intersected(box_.toRectSat());
    if (!firstChild() || area.isEmpty()) {
        return;
    }
    // Takes area by reference and may shrink it to the clip, hence the second test for an empty
    // area. It has to live until the children are drawn.
    const xamlStDraw::Clip clipped(state, *this, target, area);
    if (area.isEmpty()) {
        return;
    }
    // Everything inside a member of an opacity group counts as that member's paint.
    const cmnScopeExit restore([&state, inGroup = state.inGroup] { state.inGroup = inGroup; });
    // The old value was copied just above. Canvases can nest, so leaving an inner one must bring
    // back what the outer one had set.
    state.inGroup = state.removesCoverage(*this);
    if (isBlended()) {
        drawBlended(area, state, coverage, target);
    } else {
        drawChildren(area, state, coverage, target);
    }
}

// Applies opacity and mask once to the finished group instead of to each child. Two opaque black
// children that overlap, at opacity 0.5 over white, give one even grey; blended one by one, the
// overlap would be darker, at 75 per cent.
void xamlCanvas::drawBlended(const cmnRect_t& area, xamlStDraw& state, gphBitmap* coverage, gphBitmap& target) {
    cmnSpend(cmnPrice::Clear, area);
    const xamlStDraw::Layer layer(state, area);
    gphBitmapFeral painted(state.formats().mask, target.alignedMaskRect(area));
    painted.clear(false);
    // An alpha-only target gets a group bitmap of its own format; for others the group needs an
    // alpha plane, so that places no child paints stay transparent.
    const gphFormat_t& format = target.format().isAlphaOnly() ? target.format() : state.formats().blendAlphaTag;
    gphBitmapManaged group(format, area, state, kGphPriorityScratch);
    group.pin();
    group.clear(false);

    // The children report to the local mask, not to the caller's coverage, which is updated after
    // compositing with what the group as a whole has painted.
    drawChildren(area, state, &painted, group);
    // Returning here also saves building the opacity mask for an area without paint.
    if (!painted.isMarked()) {
        return;
    }
    const xamlOpacityMask mask(*this, area, state, painted);
    xamlSpendThrough(xamlPriceIn(group, cmnPrice::Copy), painted, area);
    target.composite(painted, group, area, opacity(), mask.bitmap());
    state.recordCoverage(*this, coverage, painted, area);
}

void xamlCanvas::write(xamlStWrite& state) {
    state.addIfAttribute(u"RenderTransform", slot(xamlRole::Transform)->node());
    state.addIfAttribute(u"Clip", clip());
    // An opacity that differs from 1 by no more than rounding is treated as opaque and left out.
    if (std::fabs(opacity() - 1) >= FLT_EPSILON) {
        state.addFloat(u"Opacity", opacity());
    }
    state.addOpacityMask(*this);
    if (aliased_) {
        state.addString(u"RenderOptions.EdgeMode", u"Aliased");
    }
    state.addKey(*this);
    state.addLastRef();

    state.begin(xamlNodeType::Canvas);
    // Resources come before the other properties and the children, which may refer to them.
    if (resources()) {
        state.property(xamlNodeType::CanvasResources, *resources());
    }
    // The clip and the mask were offered as attributes before the element was opened; these two
    // calls offer them again in element form.
    state.propertyIfElement(xamlNodeType::CanvasClip, clip());
    state.opacityMaskProperty(xamlNodeType::CanvasOpacityMask, *this);
    writeChildren(state);
    state.end(xamlNodeType::Canvas);
}
