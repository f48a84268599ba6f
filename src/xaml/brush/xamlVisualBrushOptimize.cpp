// The optimise handlers that make a VisualBrush drawable.
#include "config/cfgBase.h"
#include "xaml/brush/xamlBrushFill.h"
#include "xaml/brush/xamlVisualBrush.h"
#include "xaml/xamlFactory.h"

namespace {

// Calls visit(brush, place) for each VisualBrush of the node that has a visual.
template <class Visit>
void forEachVisualBrush(xamlVisual& node, Visit&& visit) {
    // The slot is handed on along with the brush, so that OptiPrerender() can put another brush in
    // its place. The type is tested first because the cast to xamlVisualBrush is unchecked.
    node.forEachBrush([&](xamlRef<xamlBrush>& place) {
        if (place->type() == xamlNodeType::VisualBrush && *place->visualSlot()) {
            visit(static_cast<xamlVisualBrush&>(*place.own()), place);
        }
    });
}

std::unique_ptr<xamlCanvas> clippedTo(const cmnRectF_t& rect, xamlVisualPtr visual, const cmnMatrix_t& transform = {}) {
    std::unique_ptr<xamlCanvas> canvas = xamlFactory::newCanvas(&transform, &rect);
    // The box has to be read while `visual` still holds the node, so before it is moved into the
    // canvas.
    canvas->setBox(visual->box());
    canvas->append(std::move(visual));
    return canvas;
}

}  // namespace

void xamlVisualBrush::OptiTiles(xamlStOptimize&, xamlStOptimize::iterator& position) {
    forEachVisualBrush(position.node(), [&](xamlVisualBrush& brush, auto&) { brush.prepareTiles(); });
}

void xamlVisualBrush::OptiPrepare(xamlStOptimize& walker, xamlStOptimize::iterator& position) {
    forEachVisualBrush(position.node(),
                       [&](xamlVisualBrush& brush, auto&) { brush.prepareContent(walker, position.matrix()); });
}

void xamlVisualBrush::OptiPrerender(xamlStOptimize& walker, xamlStOptimize::iterator& position) {
    forEachVisualBrush(position.node(), [&](xamlVisualBrush& brush, xamlRef<xamlBrush>& place) {
        if (brush.preparedRect_) {
            // The assignment may free `brush`, so nothing may touch it after this line.
            place = brush.prerender(walker);
        }
    });
}

void xamlVisualBrush::prepareTiles() {
    // Later calls do nothing. A copy of the brush takes over the flag together with the visual
    // that is already clipped.
    if (std::exchange(clipped_, true)) {
        return;
    }
    if (visualCopies() > 1) {
        unrollFlips();
    } else if (visual_->hasClip() || visual_->transform()) {
        // A clip set on the visual itself would replace the one it has, or be moved by its
        // transform, so a canvas around it carries the Viewbox.
        visual_ = clippedTo(viewbox_, visual_.take());
    } else {
        visual_.own()->setClip(xamlFactory::newGeometryRect(viewbox_));
    }
}

// The mirror images go to the right of the Viewbox and below it, and the tile grows to hold them.
void xamlVisualBrush::unrollFlips() {
    const bool flipsX = xamlFlipsX(tileMode_), flipsY = xamlFlipsY(tileMode_);
    std::unique_ptr<xamlCanvas> all = xamlFactory::newCanvas();
    const xamlVisual& original = *all->append(clippedTo(viewbox_, visual_.take())).firstChild();
    for (const auto [x, y] : xamlTiler::kPhases) {
        // The upright phase is the original, appended above. FlipX adds only {true, false}; FlipXY
        // adds all three others.
        if ((x || y) && (flipsX || !x) && (flipsY || !y)) {
            // Reflects about the right or bottom edge: with a Viewbox from 0 to 10, x = 3 goes to
            // 2 * 10 - 3 = 17, and the copy fills 10 to 20.
            const cmnMatrix_t mirror(x ? -1 : 1, 0, 0, y ? -1 : 1, x ? 2 * viewbox_.right : 0,
                                     y ? 2 * viewbox_.bottom : 0);
            all->append(clippedTo(viewbox_, xamlCopy(original), mirror));
        }
    }
    visual_ = std::move(all);
    // This must follow the loop, which clips and mirrors by the old Viewbox. Both rectangles
    // double alike, so the scale stays: 0 to 10 shown on 0 to 50 becomes 0 to 20 on 0 to 100.
    for (cmnRectF_t* rect : {&viewbox_, &viewport_}) {
        rect->right += flipsX ? rect->width() : 0;
        rect->bottom += flipsY ? rect->height() : 0;
    }
    tileMode_ = xamlTileMode::Tile;
}

void xamlVisualBrush::prepareContent(const xamlStOptimize& walker, const cmnMatrix_t& matrix) {
    if (!preparedRect_ && hasTinyTiles(walker, matrix, walker.device.config.tinyTilesVisBrushThreshold(), false)) {
        // Goes back from device pixels to the brush's own space: under a plain scale of 2, the 200
        // pixels become 100 units. Setting it also marks the brush, as renderFlags() then reports
        // TinyTiles.
        preparedRect_ = averagingRectUnder(transformUnder(matrix * walker.deviceTransform));
    }
}

xamlRef<xamlBrush> xamlVisualBrush::prerender(xamlStOptimize& walker) {
    if (visual_->renderFlags(false).has(xamlRender::TinyTiles)) {
        // Marked brushes inside the visual are replaced first, so that the drawing below finds
        // their colours.
        walker.walk(visual_, {});
    }
    xamlStDraw state(walker.device, 1);
    // Recomputed, because the walk may have changed the brushes that the flags depend on.
    const bool transparent = visual_->renderFlags(true).has(xamlRender::Transparency);
    xamlBrushSheet_t sheet(state, transparent ? state.formats().blendAlpha : state.formats().blend, kAveragingRect);
    state.clips.pushRect(kAveragingRect);
    state.draw(*visual_, kAveragingRect, &sheet.painted, sheet.pixels);
    cmnSpend(cmnPrice::Average, kAveragingRect);
    // The brush's own opacity is in the visual already.
    return xamlFactory::newSolidColorBrush(
        {state.colorMgr().profileBlend(), sheet.pixels.averageColor(&sheet.painted.plane(0))});
}
