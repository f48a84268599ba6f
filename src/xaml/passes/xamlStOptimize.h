#pragma once

#include <array>
#include <vector>

#include "geometry/xamlGeomScratch.h"
#include "xaml/xamlDevice.h"
#include "xaml/xamlSt.h"
#include "xaml/xamlVisual.h"

// Walks a page in post-order, the visuals of its brushes included, and calls the registered handlers on every visual.
// It lives for one page. The tree must be private (xamlNode::detachResources).
class xamlStOptimize : public xamlSt {
public:
    class iterator;
    using Handler = void (*)(xamlStOptimize& walker, iterator& position);
    static constexpr size_t kPassCount = 5;

    explicit xamlStOptimize(const xamlDevice_t& device) : device(device), geometry(device.size) {}

    // On each node the handlers of pass 0 run first, in the order in which they were added; then those of pass 1.
    void addHandler(Handler handler, size_t pass = 0) { handlers_.at(pass).push_back(handler); }
    void clearHandlers() { handlers_ = {}; }
    // `base` maps the coordinates that `root` stands in to the page's.
    void walk(xamlVisual& root, const cmnMatrix_t& base = {});
    // The same for the visual of a brush, which the handlers may replace.
    void walk(xamlRef<xamlVisual>& root, const cmnMatrix_t& base);

    bool insideOpacityMask() const { return insideOpacityMask_; }
    // Inside the visual of a tiled brush. The tile may lie anywhere, so `contentRect` says nothing about what is
    // visible there.
    bool insideTile() const { return insideTile_; }

    // Deletes visuals that draw nothing, and drops brushes whose visual draws nothing.
    static void OptiRemoveInvisible(xamlStOptimize& walker, iterator& position);

    const xamlDevice_t device;
    cmnMatrix_t deviceTransform;  // from page units to device pixels
    cmnRect_t contentRect{};      // the device pixels that the page's content can reach
    uint32_t resolutionX = 96;
    uint32_t resolutionY = 96;
    bool noThinStrokes = false;  // turn even the thinnest strokes into outlines
    xamlGeomScratch geometry;

private:
    void run(iterator position);
    bool runHandlers(iterator& position);
    void walkBrush(xamlBrush& brush, bool isOpacityMask, const cmnMatrix_t& matrix);

    std::array<std::vector<Handler>, kPassCount> handlers_;
    bool insideOpacityMask_ = false;
    bool insideTile_ = false;
};

using xamlOptiHandler = xamlStOptimize::Handler;

// Where a walk stands. A handler may change the node, add siblings (those behind it are visited in their turn), wrap
// it in a new Canvas, replace it or remove it.
class xamlStOptimize::iterator {
public:
    xamlVisual& node() const { return *path_.back().node; }
    // From the node's own coordinates to the page's: its transform, as it was on arrival, and all those around it.
    const cmnMatrix_t& matrix() const { return path_.back().matrix; }
    // The page, or the visual of a brush. It has no parent.
    bool atRoot() const { return path_.size() == 1; }

    // Puts `node` in the place of the current one, which is handed back. The remaining handlers get the new node.
    xamlVisualPtr replace(xamlVisualPtr node);
    // Puts the current node into a new Canvas that takes its place, also at the root of a brush's visual, so that it
    // can have siblings. The walk stays on the node and comes to the Canvas later.
    xamlCanvas& wrapInCanvas();
    // Deletes the current node, which must not be the root. The handler must return: the walk goes on with the first
    // handler on the next node.
    void remove();

private:
    friend class xamlStOptimize;

    struct Step {
        xamlVisual* node;
        cmnMatrix_t matrix;
    };

    iterator(xamlVisual& root, xamlRef<xamlVisual>* rootSlot, const cmnMatrix_t& base);
    void enter(xamlVisual& node);
    void descend(xamlVisual& node);
    void retrace();
    void next();
    xamlVisualPtr exchange(xamlVisualPtr successor);

    xamlRef<xamlVisual>* rootSlot_;
    cmnMatrix_t base_;
    std::vector<Step> path_;  // from the root to the current node; empty when the walk is over
    bool removed_ = false;
    bool wrapped_ = false;
};

// The width in device pixels of one step of a gradient or a flattened curve, for a granularity setting of 0 to 100.
uint32_t xamlStepsForGranularity(uint32_t granularity, uint32_t resolution);
