#pragma once

#include "xaml/brush/xamlTiledBrush.h"
#include "xaml/passes/xamlStOptimize.h"

// Paints a Canvas, Path or Glyphs.
//
// The passes clip the visual to the Viewbox, unroll the flipping modes into plain tiles and bake the device transform
// into the visual, so drawing only has to choose where the visual is drawn.
class xamlVisualBrush : public xamlTiledBrush {
public:
    explicit xamlVisualBrush(xamlTiledAttrs_t&& attrs, xamlRef<xamlVisual> visual = nullptr);
    xamlVisualBrush(const xamlVisualBrush& other);

    static std::unique_ptr<xamlNode> Parse(xamlStParse& state, const xmlAttributes& attributes, bool inDictionary);

    // Clips the visual of every VisualBrush of a node to its Viewbox, and turns flipping into mirrored copies.
    static void OptiTiles(xamlStOptimize& walker, xamlStOptimize::iterator& position);
    // Marks those whose tiles are too small to print (xamlRender::TinyTiles), and enlarges their content.
    static void OptiPrepare(xamlStOptimize& walker, xamlStOptimize::iterator& position);
    // In device pixels: replaces the marked ones by the average colour of that content.
    static void OptiPrerender(xamlStOptimize& walker, xamlStOptimize::iterator& position);

    xamlVisual* visual() const { return visual_.get(); }
    void setVisual(xamlRef<xamlVisual> visual) { visual_ = std::move(visual); }

    std::unique_ptr<xamlNode> clone() const override { return std::make_unique<xamlVisualBrush>(*this); }
    xamlSlot* slot(xamlRole role) override;
    cmnMatrix_t viewTransform() const override { return MapRect(viewbox_, contentRect()); }
    uint32_t visualCopies() const override { return (xamlFlipsX(tileMode_) ? 2 : 1) * (xamlFlipsY(tileMode_) ? 2 : 1); }
    xamlRenderFlags renderFlags(bool recompute) override;
    cmnRectF_t bounds(const cmnMatrix_t& matrix, const cmnRectF_t& clip) override;
    // Also moves the brush's opacity into the visual.
    void applyTransform(const cmnMatrix_t& matrix) override;
    void markOverlay() override;
    void write(xamlStWrite& state) override;
    void draw(const cmnRect_t& area, xamlStDraw& state, gphBitmap& coverage, const gphBitmap* opacityMask,
              float opacity, gphBitmap& target, gphHints& hints) override;

private:
    class Painter;
    class Tile;

    // Where the content of a brush with tiny tiles is drawn to be averaged, in device pixels.
    static constexpr cmnRect_t kAveragingRect{0, 0, 200, 200};
    static cmnRectF_t averagingRectUnder(const cmnMatrix_t& toDevice);

    const cmnRectF_t& contentRect() const { return preparedRect_ ? *preparedRect_ : viewport_; }
    cmnMatrix_t tileTransform() const;
    void prepareTiles();
    void unrollFlips();
    void prepareContent(const xamlStOptimize& walker, const cmnMatrix_t& matrix);
    xamlRef<xamlBrush> prerender(xamlStOptimize& walker);

    xamlRef<xamlVisual> visual_;
    std::optional<cmnRectF_t> preparedRect_;  // with tiny tiles: takes the place of the Viewport
    bool clipped_ = false;                    // by prepareTiles()
    bool baked_ = false;                      // the visual is in device pixels
    std::shared_ptr<Tile> tile_;  // made by the first band that wants it; a copy of the brush starts without
};
