#pragma once

#include <array>
#include <span>
#include <vector>

#include "xaml/xamlVisual.h"

// The children of a large container, sorted so that a band looks only at those that begin above its bottom edge.
// Bands may come in any order; going down the page is the fast one.
class xamlBandIndex {
public:
    struct Entry_t {
        cmnRectF_t box;  // the node's own can only shrink
        xamlVisual* node;
        size_t order;
    };

    explicit xamlBandIndex(const xamlVisual& parent);

    // In painting order, every child that begins above `bottom`, and perhaps others. The caller erases the entries of
    // those that it deletes.
    std::vector<Entry_t>& reached(int32_t bottom);
    // What xamlVisual::gatherExtent, with or without an extent, adds to the flags for all the other children.
    xamlRenderFlags unreachedFlags(bool withExtent);

private:
    std::vector<Entry_t> reached_;
    std::vector<Entry_t> waiting_;                              // the topmost last
    std::array<std::vector<xamlRenderFlags>, 2> waitingFlags_;  // [i] covers waiting_[0] to waiting_[i]
};
