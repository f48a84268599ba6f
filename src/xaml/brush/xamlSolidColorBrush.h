#pragma once

#include "render/gphTexture.h"
#include "xaml/brush/xamlBrush.h"
#include "xaml/brush/xamlColor.h"
#include "xaml/passes/xamlStOptimize.h"

class xmlAttributes;
struct xamlRuns_t;

// Paints one colour. The brush's opacity is folded into the colour's alpha when it is made.
class xamlSolidColorBrush : public xamlBrush {
public:
    explicit xamlSolidColorBrush(xamlColor_t color, float opacity = 1);

    static std::unique_ptr<xamlNode> Parse(xamlStParse& state, const xmlAttributes& attributes, bool inDictionary);
    // The value of Fill or Stroke: a colour, or a reference to a brush of any kind.
    static void ParseRscRefColor(xamlStParse& state, cmnStringView value, xamlRef<xamlBrush>& out);

    // Turns an opacity mask of one colour into opacity.
    static void OptiFoldOpacityMask(xamlStOptimize& walker, xamlStOptimize::iterator& position);

    const xamlColor_t& color() const { return color_; }
    float opacity() const override { return color_.value.alpha; }

    // draw() for the runs of a scan, within `mask` if there is one. The target must not be of mixed sampling. With
    // `replaces` a translucent colour is not blended with what is there.
    void drawRuns(const xamlRuns_t& runs, const gphBitmap* mask, xamlStDraw& state, float opacity, gphBitmap& target,
                  gphHints& hints, bool replaces = false) const;
    void draw(const cmnRect_t& area, xamlStDraw& state, gphBitmap& coverage, const gphBitmap* opacityMask,
              float opacity, gphBitmap& target, gphHints& hints) override;
    std::unique_ptr<xamlNode> clone() const override { return std::make_unique<xamlSolidColorBrush>(*this); }
    void forEachPart(const std::function<void(opcPart&)>& visit) const override;
    xamlRenderFlags renderFlags(bool) override { return color_.renderFlags(); }
    void write(xamlStWrite& state) override;
    bool hasAttrSyntax() const override { return true; }
    void writeAttr(xamlStWrite& state, cmnStringView name) override;

private:
    // The colour ready for `target`, from the top-left of `area` on. An opaque one is stencilled, any other composited
    // at opacity 1.
    struct Paint_t {
        gphTextureRef texture;
        bool isOpaque;
    };
    Paint_t paint(const cmnRect_t& area, xamlStDraw& state, float opacity, const gphBitmap& target,
                  gphHints& hints) const;

    xamlColor_t color_;
};
