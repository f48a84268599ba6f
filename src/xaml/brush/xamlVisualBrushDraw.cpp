// Painting a VisualBrush into one band.
#include "common/cmnException.h"
#include "common/cmnOwnership.h"
#include "xaml/brush/xamlBrushFill.h"
#include "xaml/brush/xamlVisualBrush.h"

namespace {

constexpr const char* kFunction = "xamlVisualBrush::draw";

constexpr uint32_t kTilePriority = kGphPriorityClass0 + 32;
// A tile is kept whole while it takes no more than this share of the raster memory.
constexpr uint64_t kTilesPerBudget = 4;
// A visual that is drawn anew for each tile is drawn up to four times where tiles meet, and so again at each level of
// such brushes inside it.
constexpr uint32_t kDeepestRedrawnTile = 8;
// Leaves room in the integers for a band around any pixel that is moved this far.
constexpr int64_t kFarthestShift = 1 << 30;

// Draws a visual within `rect`, free of the clips of the shape that it fills; `mask` may stand in for those.
// `pageOrigin` is where the origin of `target` lies on the page.
void drawApart(xamlVisual& visual, xamlStDraw& state, const cmnRect_t& rect, pixPoint_t pageOrigin, gphBitmap& painted,
               gphBitmap& target, const gphBitmap* mask = nullptr) {
    gphClip::Stack outerClips = std::exchange(state.clips, gphClip::Stack(state.formats().mask));
    const cmnScopeExit restore([&, origin = std::exchange(state.bandOrigin, pageOrigin)] {
        state.clips = std::move(outerClips);
        state.bandOrigin = origin;
    });
    state.clips.pushRect(rect);
    if (mask) {
        cmnSpend(cmnPrice::Mask, rect);
        state.clips.pushMask(*mask);
    }
    state.draw(visual, rect, &painted, target);
}

void moveBy(std::initializer_list<gphBitmap*> bitmaps, int32_t dx, int32_t dy) {
    for (gphBitmap* bitmap : bitmaps) {
        bitmap->setOrigin({bitmap->origin().x + dx, bitmap->origin().y + dy});
    }
}

}  // namespace

// The visual, drawn once for all bands and positions. Its memory can be purged while no band is using it.
class xamlVisualBrush::Tile final : private gphMemUser {
public:
    Tile(xamlStDraw& state, const gphFormat_t& format, const cmnRect_t& rect)
        : gphMemUser(state.memMgr()),
          rect_(rect),
          pixels(format, rect, *this, kTilePriority),
          painted(state.formats().mask, rect, *this, kTilePriority) {}

    bool isRendered() const { return rendered_; }

    // Both bitmaps must be pinned.
    void render(xamlVisual& visual, xamlStDraw& state) {
        moveTo({rect_.left, rect_.top});
        if (!rendered_) {
            cmnSpend(cmnPrice::Clear, rect_);
            pixels.clear(false);
            painted.clear(false);
            drawApart(visual, state, rect_, pixels.origin(), painted, pixels);
            rendered_ = true;
        }
    }

    void moveTo(pixPoint_t origin) {
        pixels.setOrigin(origin);
        painted.setOrigin(origin);
    }

private:
    void blockReleased(gphMemBlk&) override { rendered_ = false; }

    cmnRect_t rect_;
    bool rendered_ = false;

public:
    gphBitmapManaged pixels, painted;
};

class xamlVisualBrush::Painter {
public:
    Painter(xamlVisualBrush& brush, const xamlBrushFill_t& fill)
        : brush_(brush),
          visual_(*brush.visual_),
          fill_(fill),
          state_(fill.state),
          home_(brush.deviceBox().toRectRound()) {}

    void run() {
        if (home_.isEmpty()) {
            fill_.paintNothing();
        } else if (brush_.isTiled()) {
            drawTiles();
        } else if (fill_.isBlended()) {
            drawAsImage();
        } else {
            drawStraight();
        }
    }

private:
    void drawStraight() {
        state_.clips.pushMask(fill_.coverage);
        const cmnScopeExit pop([this] { state_.clips.pop(); });
        fill_.coverage.clear(false);
        if (const cmnRect_t rect = home_.intersected(fill_.area); !rect.isEmpty()) {
            state_.draw(visual_, rect, &fill_.coverage, fill_.target);
        }
    }

    void drawAsImage() {
        const cmnRect_t rect = home_.intersected(fill_.area);
        if (rect.isEmpty()) {
            fill_.paintNothing();
            return;
        }
        xamlBrushSheet_t sheet(state_, fill_.workingFormat(true), rect);
        drawApart(visual_, state_, rect, state_.textureOrigin(fill_.target, rect.left, rect.top), sheet.painted,
                  sheet.pixels);
        fill_.drawTexture(sheet.pixels, sheet.painted, kFunction, "Texture creation failed UTOOM");
    }

    void drawTiles() {
        const int32_t before = brush_.hasUprightTiles() ? 0 : 1;
        margins_ = {before, before, 1, 1};
        tileRect_ = home_.translated(-before, -before).united(home_.translated(1, 1));

        const gphFormat_t& format = fill_.workingFormat(true);
        if (brush_.tile_ && brush_.tile_->pixels.format() != format) {
            brush_.tile_.reset();
        }
        const bool mayRedraw = state_.depth <= kDeepestRedrawnTile;
        const bool isLarge =
            tileRect_.width() >= fill_.area.width() / 2 && tileRect_.height() >= fill_.area.height() / 2;
        // A band with coarser planes cannot be moved by a part of their samples.
        const bool canDrawStraight = !fill_.isBlended() && !visual_.renderFlags(false).has(xamlRender::Transparency) &&
                                     !fill_.target.format().flags.has(gphFormatFlag::MixedSampling);
        if ((brush_.tile_ && brush_.tile_->isRendered()) ||
            (!(isLarge && canDrawStraight && mayRedraw) && hasRoomForTile(format))) {
            stampKeptTile(format);
        } else if (!mayRedraw) {
            throw cmnException(kFunction, "Large tiles are nested too deeply; max: %u", kDeepestRedrawnTile);
        } else if (canDrawStraight) {
            drawTilesStraight();
        } else {
            drawTilesInPieces(format);
        }
    }

    // The budget is exceeded only while all that is in it is pinned, as the tiles of the brushes around this one are.
    bool hasRoomForTile(const gphFormat_t& format) const {
        const gphMemMgr& memory = state_.memMgr();
        const uint64_t size = format.storageSize(tileRect_);
        const uint64_t areaSize = format.storageSize(fill_.area);
        return size <= areaSize || (size <= memory.budget() / kTilesPerBudget && memory.used() <= memory.budget());
    }

    // Calls visit(dx, dy, reach) for each tile: how far it lies from the visual, and the pixels that it can paint.
    template <class Visit>
    void forEachTile(Visit&& visit) const {
        xamlTiler tiler(brush_.deviceTransform(), brush_.viewport_, fill_.area, xamlTileMode::Tile);
        tiler.startPhase({}, margins_);
        while (const std::optional<xamlTiler::Tile_t> tile = tiler.next()) {
            const int64_t dx = int64_t(cmnRoundEdge(tile->x)) - home_.left;
            const int64_t dy = int64_t(cmnRoundEdge(tile->y)) - home_.top;
            if (std::max(std::abs(dx), std::abs(dy)) > kFarthestShift) {
                continue;
            }
            const cmnRect_t reach = tile->reach.intersected(tileRect_.translated(dx, dy));
            if (!reach.isEmpty()) {
                visit(int32_t(dx), int32_t(dy), reach);
            }
        }
    }

    void stampKeptTile(const gphFormat_t& format) {
        if (!brush_.tile_) {
            brush_.tile_ = std::make_shared<Tile>(state_, format, tileRect_);
        }
        Tile& tile = *brush_.tile_;
        const gphPinScope pinPixels(tile.pixels), pinMask(tile.painted);
        tile.render(visual_, state_);
        if (!tile.painted.isMarked()) {
            fill_.paintNothing();
            return;
        }
        xamlMosaic mosaic(fill_, format, brush_);
        forEachTile([&](int32_t dx, int32_t dy, const cmnRect_t& reach) {
            const cmnRect_t placed = tileRect_.translated(dx, dy);
            tile.moveTo({placed.left, placed.top});
            mosaic.add(tile.pixels, tile.painted, reach);
        });
        mosaic.draw();
    }

    // Turned tiles overlap in the same way as in a xamlMosaic.
    void drawTilesStraight() {
        gphBitmapFeral painted(state_.formats().mask, fill_.coverage.bounds());
        painted.clear(false);
        const bool tilesOverlap = !brush_.hasUprightTiles();
        std::unique_ptr<gphBitmap> viewport = tilesOverlap ? brush_.viewportMask(fill_.area, state_) : nullptr;
        forEachTile([&](int32_t dx, int32_t dy, const cmnRect_t& reach) {
            drawMoved(dx, dy, reach, painted);
            if (tilesOverlap) {
                cmnSpend(cmnPrice::Mask, reach);
                fill_.coverage.ropBlit(painted, reach, gphRop::AndNot);
            }
            if (viewport) {
                fill_.coverage.ropBlit(*viewport, viewport->bounds(), gphRop::AndNot);
                viewport.reset();
            }
        });
        fill_.coverage.ropBlit(painted, painted.bounds(), gphRop::Copy);
    }

    // The visual stays where it is, and the band is moved under it.
    void drawMoved(int32_t dx, int32_t dy, const cmnRect_t& reach, gphBitmap& painted) {
        moveBy({&fill_.target, &fill_.coverage, &painted}, -dx, -dy);
        const cmnScopeExit moveBack([&] { moveBy({&fill_.target, &fill_.coverage, &painted}, dx, dy); });
        drawApart(visual_, state_, reach.translated(-dx, -dy), state_.bandOrigin, painted, fill_.target,
                  &fill_.coverage);
    }

    // For a tile too large to keep: only what the band shows of it is drawn.
    void drawTilesInPieces(const gphFormat_t& format) {
        xamlMosaic mosaic(fill_, format, brush_);
        forEachTile([&](int32_t dx, int32_t dy, const cmnRect_t& reach) {
            xamlBrushSheet_t piece(state_, format, reach.translated(-dx, -dy));
            drawApart(visual_, state_, piece.pixels.bounds(), piece.pixels.origin(), piece.painted, piece.pixels);
            moveBy({&piece.pixels, &piece.painted}, dx, dy);
            mosaic.add(piece.pixels, piece.painted, reach);
        });
        mosaic.draw();
    }

    xamlVisualBrush& brush_;
    xamlVisual& visual_;
    const xamlBrushFill_t& fill_;
    xamlStDraw& state_;
    const cmnRect_t home_;  // the pixels of the Viewport
    xamlTileMargins_t margins_;
    cmnRect_t tileRect_;  // those, and the margins
};

void xamlVisualBrush::draw(const cmnRect_t& area, xamlStDraw& state, gphBitmap& coverage, const gphBitmap* opacityMask,
                           float opacity, gphBitmap& target, gphHints& hints) {
    const xamlBrushFill_t fill{area, state, coverage, opacityMask, opacity, target, hints};
    if (!visual_ || area.isEmpty() || !coverage.isMarked()) {
        fill.paintNothing();
        return;
    }
    cmnSpend(cmnPrice::Brush);
    const xamlStDraw::Layer layer(state, area);
    const xamlStDraw::Nested nested(state);
    Painter(*this, fill).run();
}
