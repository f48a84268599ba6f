/*
 * Drives handlers over a tree of visuals, children before parents, while those handlers change the
 * tree. The iterator keeps the path from the root to the current node, with the accumulated matrix
 * of each step, and repairs it when a node is wrapped, replaced or removed. After the handlers
 * have run on a node, the visuals of its brushes are walked by recursion with the same handlers.
 * The list of handlers must therefore stay as it is until the outermost walk ends.
 */
#include "xaml/passes/xamlStOptimize.h"

#include "common/cmnException.h"
#include "common/cmnOwnership.h"
#include "xaml/brush/xamlBrush.h"
#include "xaml/xamlCanvas.h"

namespace {

// Whether the brush has a visual that draws nothing; `matrix` is that of the node which uses the brush.
bool paintsNothing(xamlBrush& brush, const cmnMatrix_t& matrix) {
    xamlRef<xamlVisual>* slot = brush.visualSlot();
    if (!slot || !*slot) {
        return false;
    }
    // The visual is measured where the brush would paint it: the node's matrix, then the brush's
    // transform and view transform, then the visual's own transform. walkBrush builds the same
    // base for its walk.
    xamlVisual& visual = *slot->own();
    return visual.isInvisible(visual.transformUnder(brush.viewTransform() * brush.transformUnder(matrix)));
}

}  // namespace

void xamlStOptimize::walk(xamlVisual& root, const cmnMatrix_t& base) { run(iterator(root, nullptr, base)); }

void xamlStOptimize::walk(xamlRef<xamlVisual>& root, const cmnMatrix_t& base) {
    run(iterator(*root.own(), &root, base));
}

void xamlStOptimize::run(iterator position) {
    while (!position.path_.empty()) {
        // After a removal the position already stands on a node whose handlers have not run, so
        // neither its brushes nor next() may be touched yet.
        if (!runHandlers(position)) {
            continue;
        }
        xamlVisual& node = position.node();
        node.forEachBrush([&](xamlRef<xamlBrush>& brush) {
            walkBrush(*brush, brush.get() == node.opacityMask(), position.matrix());
        });
        position.next();
    }
}

// False when a handler has removed the node, and the position is on the next one already.
bool xamlStOptimize::runHandlers(iterator& position) {
    // The passes are not separate walks: all of them run on this node before the walk moves on.
    for (const std::vector<Handler>& pass : handlers_) {
        for (const Handler handler : pass) {
            handler(*this, position);
            if (std::exchange(position.removed_, false)) {
                return false;
            }
        }
    }
    return true;
}

void xamlStOptimize::walkBrush(xamlBrush& brush, bool isOpacityMask, const cmnMatrix_t& matrix) {
    xamlRef<xamlVisual>* visual = brush.visualSlot();
    if (!visual || !*visual) {
        return;
    }
    const cmnScopeExit restore([this, inside = insideOpacityMask_, tiled = insideTile_] {
        insideOpacityMask_ = inside;
        insideTile_ = tiled;
    });
    // The flags are only ever added to on the way in, so a plain brush nested in a tiled opacity
    // mask still counts as inside both. The guard above puts back the values of the outer level.
    insideOpacityMask_ |= isOpacityMask;
    insideTile_ |= brush.isTiled();
    walk(*visual, brush.viewTransform() * brush.transformUnder(matrix));
}

void xamlStOptimize::OptiRemoveInvisible(xamlStOptimize&, iterator& position) {
    xamlVisual& node = position.node();
    xamlBrush* mask = node.opacityMask();
    // A mask that draws nothing hides the whole node, so the node goes. Any other brush that draws
    // nothing is merely dropped below.
    if (node.isInvisible(position.matrix()) || (mask && paintsNothing(*mask, position.matrix()))) {
        // A root is not this walk's to delete. It draws nothing as it is.
        if (!position.atRoot()) {
            position.remove();
        }
        return;
    }
    node.forEachBrush([&](xamlRef<xamlBrush>& brush) {
        if (brush.get() != mask && paintsNothing(*brush, position.matrix())) {
            brush.reset();
        }
    });
}

xamlStOptimize::iterator::iterator(xamlVisual& root, xamlRef<xamlVisual>* rootSlot, const cmnMatrix_t& base)
    : rootSlot_(rootSlot), base_(base) {
    descend(root);
}

void xamlStOptimize::iterator::enter(xamlVisual& node) {
    path_.push_back({&node, node.transformUnder(path_.empty() ? base_ : path_.back().matrix)});
}

void xamlStOptimize::iterator::descend(xamlVisual& node) {
    for (xamlVisual* step = &node; step; step = step->firstChild()) {
        enter(*step);
    }
}

// A handler has put a Canvas around the current node, and may have moved the node's transform there.
void xamlStOptimize::iterator::retrace() {
    std::vector<xamlVisual*> upwards{&node()};
    while (upwards.back() != path_.front().node) {
        upwards.push_back(upwards.back()->parent());
    }
    path_.clear();
    std::for_each(upwards.rbegin(), upwards.rend(), [this](xamlVisual* step) { enter(*step); });
}

void xamlStOptimize::iterator::next() {
    if (atRoot()) {
        path_.clear();
        return;
    }
    // The parent differs when a handler has moved the node by other means than wrapInCanvas. In
    // both cases the matrices on the path may be out of date.
    if (std::exchange(wrapped_, false) || node().parent() != path_[path_.size() - 2].node) {
        retrace();
    }
    xamlVisual* sibling = node().nextSibling();
    // Without a sibling the parent becomes the current node, its children being done. A Canvas
    // holding A and B is thus visited as A, B, Canvas.
    path_.pop_back();
    if (sibling) {
        descend(*sibling);
    }
}

// Exchanges the current node in the tree, and leaves the path alone.
xamlVisualPtr xamlStOptimize::iterator::exchange(xamlVisualPtr successor) {
    xamlVisual& old = node();
    if (!atRoot()) {
        // The old node marks the place, so it can be unlinked only after the successor stands
        // before it.
        old.parent()->insertBefore(old, std::move(successor));
        return old.unlink();
    }
    if (!rootSlot_) {
        throw cmnException("xamlStOptimize::iterator::replace", "The root of this walk cannot be replaced");
    }
    xamlVisualPtr taken = rootSlot_->take();
    *rootSlot_ = std::move(successor);
    return taken;
}

xamlVisualPtr xamlStOptimize::iterator::replace(xamlVisualPtr node) {
    xamlVisual& successor = *node;
    xamlVisualPtr old = exchange(std::move(node));
    path_.pop_back();
    // The successor is entered but not descended into, so this walk does not visit its children.
    enter(successor);
    return old;
}

xamlCanvas& xamlStOptimize::iterator::wrapInCanvas() {
    auto owner = std::make_unique<xamlCanvas>();
    xamlCanvas& canvas = *owner;
    canvas.setBox(node().box());
    canvas.append(exchange(std::move(owner)));
    // The new Canvas has no transform yet, so it gets the matrix of its surroundings. A path of
    // page and node becomes page, Canvas, node.
    path_.insert(path_.end() - 1, Step{&canvas, atRoot() ? base_ : path_[path_.size() - 2].matrix});
    // The node's parent now matches the path, so next() could not tell from it that the handler
    // has moved the transform to the Canvas; this flag forces the retrace.
    wrapped_ = true;
    return canvas;
}

void xamlStOptimize::iterator::remove() {
    xamlVisual& old = node();
    // Moving on needs the node's sibling and parent, which unlinking would take away.
    next();
    old.unlink();
    removed_ = true;
}

uint32_t xamlStepsForGranularity(uint32_t granularity, uint32_t resolution) {
    const uint64_t g = std::min(granularity, 100u);
    const uint64_t dpi = std::max(resolution, 96u);
    // The three slopes meet at 50 and 95. At 600 dpi, 50 gives 30 pixels, 51 gives 36, 95 gives
    // 300, 96 gives 360 and 100 gives 600. Small settings can divide down to 0, which the last
    // line raises to 1.
    const uint64_t steps = g <= 50 ? g * dpi / 1000 : g <= 95 ? (g - 45) * dpi / 100 : (g - 90) * dpi / 10;
    return uint32_t(std::max<uint64_t>(steps, 1));
}
