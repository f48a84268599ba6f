#pragma once

#include <optional>

#include "xaml/xamlNode.h"

class gphBitmap;
class xamlAnchor;
class xamlParent;

// The attributes that Canvas, Path and Glyphs share; the base of their parse records.
struct xamlVisualAttrs_t {
    float opacity = 1.0f;
    xamlRef<xamlBrush> opacityMask;
    xamlRef<xamlMatrix> transform;
    xamlRef<xamlGeometry> clip;
    std::optional<cmnStringView> key;
    std::optional<cmnStringView> name;
};

// A node that stands in the painting order: the page, a Canvas, a Path, a Glyphs or an opacity group. It is owned by
// its parent, by a VisualBrush or by a dictionary. A copy has no parent, no cached render flags and no opacity group.
class xamlVisual : public xamlNode {
public:
    ~xamlVisual() override;

    xamlParent* parent() const { return parent_; }
    xamlVisual* nextSibling() const { return next_; }
    xamlVisual* prevSibling() const { return prev_; }
    xamlVisual* firstChild() const;
    xamlVisual* lastChild() const;
    // Takes the node out of its parent, which it must have. Dropping the result deletes it.
    std::unique_ptr<xamlVisual> unlink();

    float opacity() const final { return opacity_; }
    const xamlMatrix* transform() const final;
    xamlBrush* opacityMask() const;
    xamlGeometry* clip() const;
    void setOpacity(float opacity) { opacity_ = opacity; }
    void setOpacityMask(xamlRef<xamlBrush> mask) { opacityMask_ = std::move(mask); }
    void setTransform(xamlRef<xamlMatrix> transform) { transform_ = std::move(transform); }
    void setClip(xamlRef<xamlGeometry> clip) { clip_ = std::move(clip); }
    bool hasClip() const { return bool(clip_); }
    // Whether the node is blended as a whole: it has an opacity other than 1 or an opacity mask.
    bool isBlended() const { return opacity_ != 1.0f || opacityMask_; }
    // Takes over the opacity, opacity mask, clip and transform of `other`, which is left without them.
    void takeEffects(xamlVisual& other);
    xamlSlot* slot(xamlRole role) override;

    // Cached: contentFlags(), and what the opacity, the opacity mask and the clip add to them.
    xamlRenderFlags renderFlags(bool recompute) final {
        return recompute || renderFlags_.none() ? computeRenderFlags(recompute) : renderFlags_;
    }
    void setRenderFlags(xamlRenderFlags flags) { renderFlags_ = flags; }

    cmnRectF_t box() const final { return box_; }
    void setBox(const cmnRectF_t& box) { box_ = box; }
    void growBox(const cmnRectF_t& rect);
    // Narrows the box to `rect` without working out the bounds again.
    virtual cmnRectF_t clipBox(const cmnRectF_t& rect);
    // Deletes what lies wholly outside `rect`.
    virtual void cull(const cmnRectF_t& /*rect*/) {}

    // Whether nothing can come of drawing the node; `matrix` includes its own transform. An override may drop brushes.
    virtual bool isInvisible(const cmnMatrix_t& matrix);

    // Paints the part within `area` into `target`, in device pixels; transforms have been baked in by now. What was
    // painted is recorded in `coverage`, if given, by xamlStDraw::recordCoverage.
    virtual void draw(const cmnRect_t& area, xamlStDraw& state, gphBitmap* coverage, gphBitmap& target) = 0;
    // Widens `extent` by what lies in `band`, and `flags` by its render flags. Either may be null; without an extent
    // the flags are those of everything that has not been drawn to its end yet.
    virtual void gatherExtent(const cmnRect_t& band, cmnRect_t* extent, xamlRenderFlags* flags);

    // Whether the node is a member of an opacity group. None is until the last of the page passes.
    bool isAnchored() const { return anchor_ != nullptr; }
    void unanchor();

    bool isOverlay() const { return overlay_; }
    void markOverlay() override { overlay_ = true; }

    // A mark for the caller's own use.
    bool isFlagged() const { return flagged_; }
    void setFlagged() { flagged_ = true; }
    void clearFlagged() { flagged_ = false; }
    void clearFlaggedTree();

protected:
    explicit xamlVisual(xamlNodeType type) : xamlNode(type) {}
    // Moves the references out of `attrs`.
    xamlVisual(xamlNodeType type, xamlVisualAttrs_t& attrs);
    xamlVisual(const xamlVisual& other);

    // The render flags of what the node itself paints.
    virtual xamlRenderFlags contentFlags(bool recompute) = 0;
    // The shared half of applyTransform(): bakes the node's transform, followed by `matrix`, into the clip and the
    // opacity mask, drops the transform, and gives the product for the content.
    cmnMatrix_t bakeEffects(const cmnMatrix_t& matrix);

    cmnRectF_t box_{};

private:
    friend class xamlAnchor;
    friend class xamlParent;

    xamlRenderFlags computeRenderFlags(bool recompute);

    xamlParent* parent_ = nullptr;
    xamlVisual* prev_ = nullptr;
    xamlVisual* next_ = nullptr;
    xamlRef<xamlBrush> opacityMask_;
    xamlRef<xamlMatrix> transform_;
    xamlRef<xamlGeometry> clip_;
    xamlAnchor* anchor_ = nullptr;
    uint32_t memberIndex_ = 0;
    float opacity_ = 1.0f;
    xamlRenderFlags renderFlags_;
    bool isParent_ = false;
    bool overlay_ = false;
    bool flagged_ = false;
};

using xamlVisualPtr = std::unique_ptr<xamlVisual>;
