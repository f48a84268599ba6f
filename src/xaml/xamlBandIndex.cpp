/*
 * Divides a container's children into those that a band may touch and those that begin further
 * down. They are sorted by top edge once; reached() then moves entries from one list to the other,
 * and unreachedFlags() answers for the rest.
 */
#include "xaml/xamlBandIndex.h"

#include <algorithm>

xamlBandIndex::xamlBandIndex(const xamlVisual& parent) {
    for (xamlVisual* child = parent.firstChild(); child; child = child->nextSibling()) {
        const cmnRectF_t box = child->box();
        waiting_.push_back({box.isEmpty() ? cmnRectF_t::empty() : box, child, waiting_.size()});
    }
    std::sort(waiting_.begin(), waiting_.end(),
              [](const Entry_t& a, const Entry_t& b) { return a.box.top > b.box.top; });
}

std::vector<xamlBandIndex::Entry_t>& xamlBandIndex::reached(int32_t bottom) {
    const auto known = std::ssize(reached_);
    // A top of 99.5 is reached by a bottom of 100, a top of 100 is not.
    while (!waiting_.empty() && cmnFloor(waiting_.back().box.top) < bottom) {
        reached_.push_back(waiting_.back());
        waiting_.pop_back();
    }
    const auto paintedBefore = [](const Entry_t& a, const Entry_t& b) { return a.order < b.order; };
    // Older entries are already in painting order, so just the new ones are sorted and then merged
    // in.
    std::sort(reached_.begin() + known, reached_.end(), paintedBefore);
    std::inplace_merge(reached_.begin(), reached_.begin() + known, reached_.end(), paintedBefore);
    return reached_;
}

xamlRenderFlags xamlBandIndex::unreachedFlags(bool withExtent) {
    if (waiting_.empty()) {
        return {};
    }
    std::vector<xamlRenderFlags>& sums = waitingFlags_[withExtent];
    if (sums.empty()) {
        xamlRenderFlags sum;
        cmnRect_t extent = cmnRect_t::empty();
        for (const Entry_t& entry : waiting_) {
            entry.node->gatherExtent(cmnRect_t::empty(), withExtent ? &extent : nullptr, &sum);
            sums.push_back(sum);
        }
    }
    // Entries leave waiting_ from the back alone, so the earlier sums stay valid.
    return sums[waiting_.size() - 1];
}
