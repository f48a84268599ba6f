#pragma once

#include "render/gphFormat.h"
#include "xaml/xamlNode.h"

class gphBitmap;

// What a shape is filled, stroked or masked with. Unless a class says otherwise it covers the whole plane.
class xamlBrush : public xamlNode {
public:
    // Paints the pixels of `coverage` within `area` into `target`. A brush that does not paint all of them takes the
    // others out of `coverage`. `opacityMask` may be null.
    virtual void draw(const cmnRect_t& area, xamlStDraw& state, gphBitmap& coverage, const gphBitmap* opacityMask,
                      float opacity, gphBitmap& target, gphHints& hints) = 0;
    // Draws the brush as an opacity mask: its alpha goes into the alpha-only bitmap `target`.
    void drawAdapter(const cmnRect_t& area, xamlStDraw& state, gphBitmap& coverage, gphBitmap& target);

    cmnRectF_t bounds(const cmnMatrix_t&, const cmnRectF_t& clip) override { return clip; }
    cmnRectF_t box() const override { return kXamlWholePlane; }

    // What the walks need of a brush that paints a visual; it also answers slot(xamlRole::Visual).
    xamlRef<xamlVisual>* visualSlot() { return static_cast<xamlRef<xamlVisual>*>(slot(xamlRole::Visual)); }
    // From the Viewbox to the Viewport, without the brush's transform.
    virtual cmnMatrix_t viewTransform() const { return {}; }
    // Whether the brush repeats what it paints.
    virtual bool isTiled() const { return false; }
    // How many times the passes will repeat the visual to unroll a flipping tile mode.
    virtual uint32_t visualCopies() const { return 1; }

    // Whether the brush paints an image of a kind that the configuration converts.
    virtual bool mustConvert(const cfgBase&) const { return false; }

protected:
    using xamlNode::xamlNode;
};

template <class Visit>
void xamlNode::forEachBrush(Visit&& visit) {
    for (const xamlRole role : {xamlRole::OpacityMask, xamlRole::Fill, xamlRole::Stroke}) {
        if (xamlSlot* brush = slot(role); brush && *brush) {
            visit(static_cast<xamlRef<xamlBrush>&>(*brush));
        }
    }
}
