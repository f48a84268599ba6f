// Painting an ImageBrush into one band.
#include <xpsfilter/vnoConstants.h>

#include "common/cmnException.h"
#include "config/cfgBase.h"
#include "image/gphImageTransformed.h"
#include "xaml/brush/xamlBrushFill.h"
#include "xaml/brush/xamlImageBrush.h"

namespace {

// A tile of up to this many pixels is resampled whole, however little of it shows.
constexpr uint64_t kSmallTilePixels = 10000;

// The margin on the side that `outwards` points to on the device.
int32_t& marginTowards(xamlTileMargins_t& margins, cmnPoint_t outwards) {
    // Under a rotation a side of the image can face another side of the device: an outward vector
    // of (0, -2) picks the top, whichever side it began as. A tie goes to top or bottom.
    if (std::fabs(outwards.x) > std::fabs(outwards.y)) {
        return outwards.x < 0 ? margins.left : margins.right;
    }
    return outwards.y < 0 ? margins.top : margins.bottom;
}

}  // namespace

// Serves one draw call and keeps references to its brush and fill, which must outlive it. Both
// ways of drawing fill in request_ step by step, so the clip has to be set before the price is
// worked out or the image resampled.
class xamlImageBrush::Painter {
public:
    Painter(const xamlImageBrush& brush, const xamlBrushFill_t& fill)
        : brush_(brush),
          fill_(fill),
          image_(brush.pixels()),
          context_{fill.state.out(), fill.state.device.config, fill.state.scanner, fill.hints},
          request_{brush.viewbox_, brush.viewport_, brush.deviceTransform(), fill.workingFormat(false), {},
                   brush.profile()} {}

    void drawOnce() {
        request_.clip = fill_.area.intersected(brush_.deviceBox().toRectRound())
                            .intersected(brush_.mapCovered(request_.matrix).toRectRound());
        // Leaving here spares an image that misses the area both the price and the resampling.
        if (request_.clip.isEmpty()) {
            fill_.paintNothing();
            return;
        }
        payForResampling();
        const gphImageTransformedRef image = gphImageTransformed::create(image_, request_, context_);
        if (!image) {
            throw cmnException("xamlImageBrush::draw", "Could not reference image");
        }
        // The clip was in device pixels, so the area of the result is already its place on the
        // device.
        image->setOrigin({image->area().left, image->area().top});
        fill_.drawTexture(image->bitmap(), image->coverage());
    }

    void drawTiles() {
        xamlTiler tiler(brush_.deviceTransform(), brush_.viewport_, fill_.area, brush_.tileMode_);
        xamlMosaic mosaic(fill_, request_.format, brush_);
        for (const xamlTiler::Phase_t phase : xamlTiler::kPhases) {
            drawPhase(phase, tiler, mosaic);
        }
        // The phases only gather tiles; they are painted together once all are in.
        mosaic.draw();
    }

private:
    void payForResampling() const {
        cmnSpend(cmnPrice::Brush);
        const cfgBase& config = context_.settings;
        // The scale is not looked at, so one smoothing method out of the two is enough for the
        // higher-quality price, even if the other one ends up being used.
        if (config.upscaleMethod() != cfgResample::NearestNeighbor ||
            config.downscaleMethod() != cfgResample::NearestNeighbor) {
            cmnSpend(cmnPrice::Smooth, request_.clip);
        } else {
            const bool isPlain = brush_.hasUprightTiles() && !request_.format.hasAlpha();
            cmnSpend(isPlain ? cmnPrice::Clear : cmnPrice::Image, request_.clip);
        }
    }

    void drawPhase(xamlTiler::Phase_t phase, xamlTiler& tiler, xamlMosaic& mosaic) {
        const cmnRectF_t& port = brush_.viewport_;
        // Mirrors about the middle of the Viewport, which therefore maps onto itself: with left 10
        // and right 30, x becomes 40 - x, so 10 and 30 change places.
        const cmnMatrix_t flip(phase.flipX ? -1 : 1, 0, 0, phase.flipY ? -1 : 1,
                               phase.flipX ? port.left + port.right : 0, phase.flipY ? port.top + port.bottom : 0);
        // The flip comes first, in the brush's space. tileMargins and mapCovered below rely on
        // this matrix, so it must be set before them.
        request_.matrix = flip * brush_.deviceTransform();
        margins_ = tileMargins(tiler);
        const cmnRectF_t box = request_.matrix.transformRect(port), covered = brush_.mapCovered(request_.matrix);
        if (covered.isEmpty() || !tiler.startPhase(phase, margins_)) {
            return;
        }

        // It is the corner of what the image covers that is rounded to a pixel, not that of the tile.
        const double insetX = covered.left - box.left, insetY = covered.top - box.top;
        const cmnRect_t whole{0, 0, cmnCeil(box.width() + 1), cmnCeil(box.height() + 1)};
        // A tile counts as small when it has at most 10000 pixels or fewer than the area to fill.
        // It is then resampled once and reused through the phase; of a larger one only the part
        // that shows is made, anew for each tile.
        const bool isSmall = whole.pixelCount() < std::max(fill_.area.pixelCount(), kSmallTilePixels + 1);
        gphImageTransformedRef image;
        while (const std::optional<xamlTiler::Tile_t> tile = tiler.next()) {
            // With a tile at 10.3 and an inset of 2.4, the image's edge belongs at 12.7 and rounds
            // to 13. Its edge within the tile rounds to 2, so x is 11, where rounding the tile
            // alone would give 10.
            const int64_t x = int64_t(cmnRoundEdge(tile->x + insetX)) - cmnRoundEdge(insetX);
            const int64_t y = int64_t(cmnRoundEdge(tile->y + insetY)) - cmnRoundEdge(insetY);
            if (!image || !isSmall) {
                image.reset();
                // The reach is moved into the tile's own coordinates: with x at 300, a reach from
                // 320 to 400 asks for 20 to 100. Adding x and y below moves the result back.
                image = resampleTile(isSmall ? whole : tile->reach.translated(-x, -y));
            }
            const cmnRect_t placed = image->area().translated(x, y);
            // One small image serves many tiles, so its origin is set anew before each is added.
            image->setOrigin({placed.left, placed.top});
            mosaic.add(image->bitmap(), image->coverage(), tile->reach);
        }
    }

    // `clip` is relative to the tile's box.
    gphImageTransformedRef resampleTile(const cmnRect_t& clip) {
        request_.clip = clip;
        payForResampling();
        gphImageTransformedRef image = gphImageTransformedCached::get(
            image_, request_, {margins_.left, margins_.top, margins_.right, margins_.bottom}, context_);
        // An image that comes back already premultiplied must not be multiplied again, or its
        // half-transparent pixels would darken with each use.
        if (request_.format.hasAlpha() && !image->bitmap().plane(0).isPremultiplied()) {
            image->bitmap().preMultAlpha();
        }
        return image;
    }

    // Rounding can leave a tile's image a pixel short of the tile on any side. An upright tile gets no margin where the
    // image ends before the Viewbox does.
    xamlTileMargins_t tileMargins(const xamlTiler& tiler) const {
        xamlTileMargins_t margins{1, 1, 1, 1};
        if (!tiler.isUpright()) {
            return margins;
        }
        cmnRectF_t whole, covered;
        image_.loadDim(brush_.viewbox_, whole, covered);
        // Files round their resolution, so that a Viewbox of the whole image can pass it by a fraction of a pixel.
        constexpr float kRounding = 0.5f;
        const std::pair<float, cmnPoint_t> sides[] = {{covered.left - whole.left, {-1, 0}},
                                                      {covered.top - whole.top, {0, -1}},
                                                      {whole.right - covered.right, {1, 0}},
                                                      {whole.bottom - covered.bottom, {0, 1}}};
        for (const auto& [beyondImage, outwards] : sides) {
            // A Viewbox that ends 0.3 pixels past the image keeps its margin, while one that ends
            // 20 pixels past it loses it, as the image's edge there lies inside the tile.
            if (beyondImage >= kRounding) {
                // The matrix includes the phase's flip, so in a mirrored phase the image's left
                // side clears the right margin.
                marginTowards(margins, request_.matrix.transformVector(outwards)) = 0;
            }
        }
        return margins;
    }

    const xamlImageBrush& brush_;
    const xamlBrushFill_t& fill_;
    gphImage& image_;
    const gphImageContext_t context_;
    gphImageRequest_t request_;
    // Set for each phase before resampleTile reads it; drawOnce does without.
    xamlTileMargins_t margins_;
};

void xamlImageBrush::draw(const cmnRect_t& area, xamlStDraw& state, gphBitmap& coverage, const gphBitmap* opacityMask,
                          float opacity, gphBitmap& target, gphHints& hints) {
    hints = (hints & ~gphHints(VNO_HINT_TYPE_TEXT | VNO_HINT_TYPE_GRAPHICS)) | VNO_HINT_TYPE_IMAGE;
    // The two opacities multiply: 0.5 on the brush under 0.5 from the caller paints at 0.25.
    const xamlBrushFill_t fill{area, state, coverage, opacityMask, this->opacity() * opacity, target, hints};
    if (isDegenerate() || area.isEmpty() || !coverage.isMarked()) {
        fill.paintNothing();
    } else if (isTiled()) {
        Painter(*this, fill).drawTiles();
    } else {
        Painter(*this, fill).drawOnce();
    }
}
