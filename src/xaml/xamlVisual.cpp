/*
 * Handles the effects, the box and the cached render flags that visuals have in common, while
 * subclasses supply the content. Before drawing, bakeEffects() works the transform into the clip
 * and the opacity mask and returns the product for the content. From then on box and areas are
 * both in device pixels, so gatherExtent() can compare them directly.
 */
#include "xaml/xamlVisual.h"

#include "xaml/brush/xamlBrush.h"
#include "xaml/path/xamlGeometry.h"
#include "xaml/xamlAnchor.h"
#include "xaml/xamlIterator.h"
#include "xaml/xamlMatrix.h"

xamlVisual::xamlVisual(xamlNodeType type, xamlVisualAttrs_t& attrs)
    : xamlNode(type),
      opacityMask_(std::move(attrs.opacityMask)),
      transform_(std::move(attrs.transform)),
      clip_(std::move(attrs.clip)),
      opacity_(attrs.opacity) {}

// Fields not listed fall back to their initialisers in the class. A new field that copies should
// carry has to be added here by hand.
xamlVisual::xamlVisual(const xamlVisual& other)
    : xamlNode(other),
      box_(other.box_),
      opacityMask_(other.opacityMask_),
      transform_(other.transform_),
      clip_(other.clip_),
      opacity_(other.opacity_),
      isParent_(other.isParent_),
      overlay_(other.overlay_),
      flagged_(other.flagged_) {}

xamlVisual::~xamlVisual() { unanchor(); }

// The downcast is valid only for a xamlParent, which is what isParent_ vouches for.
xamlVisual* xamlVisual::firstChild() const {
    return isParent_ ? static_cast<const xamlParent*>(this)->first_ : nullptr;
}

xamlVisual* xamlVisual::lastChild() const { return isParent_ ? static_cast<const xamlParent*>(this)->last_ : nullptr; }

xamlVisualPtr xamlVisual::unlink() { return parent_->removeChild(*this); }

const xamlMatrix* xamlVisual::transform() const { return transform_.get(); }
xamlBrush* xamlVisual::opacityMask() const { return opacityMask_.get(); }
xamlGeometry* xamlVisual::clip() const { return clip_.get(); }

void xamlVisual::takeEffects(xamlVisual& other) {
    opacity_ = std::exchange(other.opacity_, 1.0f);
    opacityMask_ = std::move(other.opacityMask_);
    transform_ = std::move(other.transform_);
    clip_ = std::move(other.clip_);
    // Both caches depended on the effects that have just moved. Empty flags make renderFlags()
    // work them out afresh.
    renderFlags_ = other.renderFlags_ = {};
}

xamlSlot* xamlVisual::slot(xamlRole role) {
    switch (role) {
        case xamlRole::OpacityMask: return &opacityMask_;
        case xamlRole::Transform: return &transform_;
        case xamlRole::Clip: return &clip_;
        default: return nullptr;
    }
}

xamlRenderFlags xamlVisual::computeRenderFlags(bool recompute) {
    xamlRenderFlags flags = contentFlags(recompute);
    if (isBlended()) {
        flags |= xamlRender::Transparency;
    }
    if (opacityMask_) {
        flags |= opacityMask_->renderFlags(recompute);
    }
    if (clip_) {
        flags |= clip_->renderFlags(recompute);
    }
    // Tested last, since the content, the mask or the clip may have brought in Transparency too.
    if (flags.has(xamlRender::Transparency)) {
        flags |= xamlRender::Gray;  // what shows through black
    }
    return renderFlags_ = flags;
}

void xamlVisual::growBox(const cmnRectF_t& rect) { box_ = box_.united(rect); }

cmnRectF_t xamlVisual::clipBox(const cmnRectF_t& rect) { return box_ = box_.intersected(rect); }

bool xamlVisual::isInvisible(const cmnMatrix_t& matrix) {
    // A zero determinant flattens the node to a line or a point: scaling x by 0 and y by 3 gives 0
    // * 3 - 0 * 0 = 0.
    return matrix.determinant() == 0 || opacity_ == 0 || (opacityMask_ && opacityMask_->opacity() == 0);
}

void xamlVisual::gatherExtent(const cmnRect_t& band, cmnRect_t* extent, xamlRenderFlags* flags) {
    if (extent) {
        const cmnRectF_t inBand = box_.intersected(cmnRectF_t::from(band));
        if (inBand.isEmpty()) {
            // Leaves before the flags are touched, so a node outside the band adds neither extent
            // nor flags.
            return;
        }
        // Cutting to the band again keeps the extent inside it however toRect() rounds.
        if (!cmnRectF_t::from(*extent).contains(inBand)) {
            *extent = extent->united(inBand.toRect().intersected(band));
        }
    }
    if (flags) {
        *flags |= renderFlags(false);
    }
}

void xamlVisual::unanchor() {
    if (anchor_) {
        anchor_->removeMember(*this);
    }
}

void xamlVisual::clearFlaggedTree() {
    for (iterator position(*this); position.current(); position.next()) {
        position.current()->clearFlagged();
    }
}

cmnMatrix_t xamlVisual::bakeEffects(const cmnMatrix_t& matrix) {
    const cmnMatrix_t inner = transformUnder(matrix);
    if (clip_) {
        clip_.own()->applyTransform(inner);
    }
    if (opacityMask_) {
        opacityMask_.own()->applyTransform(inner);
    }
    // Must follow transformUnder(), which needs the transform. If it stayed, a second bake would
    // apply it twice.
    transform_.reset();
    return inner;
}
