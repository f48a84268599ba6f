/*
 * Holds the children of a container as a doubly linked list that it owns, and carries the page
 * passes down to them. link() and cut() do the pointer work, and a child taken off the list is
 * deleted unless the caller keeps the owner that is given back. From sixteen children on, the band
 * passes go through an index that holds child pointers and boxes. That index must be dropped, or
 * edited in step, whenever a child comes, goes or moves.
 */
#include "xaml/xamlParent.h"

#include "common/cmnOwnership.h"
#include "xaml/brush/xamlBrush.h"
#include "xaml/path/xamlGeometry.h"
#include "xaml/xamlBandIndex.h"
#include "xaml/xamlResourceDictionary.h"
#include "xaml/xamlStDraw.h"

namespace {

constexpr size_t kIndexedChildren = 16;

// `visit` may remove the child that it is given.
template <class Visit>
void forChildren(const xamlVisual& parent, Visit&& visit) {
    // The next sibling is read before the call, so `visit` may delete its own child but must leave
    // that sibling in the list.
    for (xamlVisual* child = parent.firstChild(); child;) {
        visit(*std::exchange(child, child->nextSibling()));
    }
}

}  // namespace

xamlParent::xamlParent(xamlNodeType type) : xamlVisual(type) { isParent_ = true; }

xamlParent::xamlParent(xamlNodeType type, xamlVisualAttrs_t& attrs) : xamlVisual(type, attrs) { isParent_ = true; }

xamlParent::xamlParent(const xamlParent& other, WithoutChildren) : xamlVisual(other) {}

// Delegation makes the object count as constructed before this body runs, so if cloning a child
// throws, the destructor still deletes those already appended.
xamlParent::xamlParent(const xamlParent& other) : xamlParent(other, WithoutChildren{}) {
    // Copying the reference clones a local dictionary but shares a remote one.
    resources_ = other.resources_;
    forChildren(other, [&](xamlVisual& child) { append(xamlClone(child)); });
}

xamlParent::~xamlParent() {
    while (first_) {
        removeChild(*first_);
    }
}

// `prev` and `next` must be neighbours in this list. Null stands for its start or end, and then
// first_ or last_ takes the new node.
xamlVisual& xamlParent::link(xamlVisualPtr child, xamlVisual* prev, xamlVisual* next) {
    bandIndex_.reset();
    xamlVisual* node = child.release();
    node->parent_ = this;
    node->prev_ = prev;
    node->next_ = next;
    (prev ? prev->next_ : first_) = node;
    (next ? next->prev_ : last_) = node;
    ++childCount_;
    return *node;
}

// Leaves bandIndex_ alone, so the caller must have dropped it, as childBounds() does, or take the
// entry out itself, as drawChildren() does.
xamlVisualPtr xamlParent::cut(xamlVisual& child) {
    (child.prev_ ? child.prev_->next_ : first_) = child.next_;
    (child.next_ ? child.next_->prev_ : last_) = child.prev_;
    child.parent_ = nullptr;
    child.prev_ = child.next_ = nullptr;
    --childCount_;
    return xamlVisualPtr(&child);
}

xamlVisualPtr xamlParent::removeChild(xamlVisual& child) {
    bandIndex_.reset();
    return cut(child);
}

// The loop ends when unlink() has emptied the list, so `other` must be a different node.
void xamlParent::adoptChildren(xamlParent& other) {
    while (other.first_) {
        append(other.first_->unlink());
    }
}

xamlResourceDictionary* xamlParent::resources() const { return resources_.get(); }

xamlSlot* xamlParent::slot(xamlRole role) { return role == xamlRole::Resources ? &resources_ : xamlVisual::slot(role); }

void xamlParent::forEachChild(const std::function<void(xamlNode&)>& visit) { forChildren(*this, visit); }

xamlRenderFlags xamlParent::contentFlags(bool recompute) {
    xamlRenderFlags flags;
    forChildren(*this, [&](xamlVisual& child) { flags |= child.renderFlags(recompute); });
    return flags;
}

void xamlParent::applyTransform(const cmnMatrix_t& matrix) {
    bandIndex_.reset();
    const cmnMatrix_t inner = bakeEffects(matrix);
    forChildren(*this, [&](xamlVisual& child) { child.applyTransform(inner); });
}

void xamlParent::markOverlay() {
    forChildren(*this, [](xamlVisual& child) { child.markOverlay(); });
}

void xamlParent::writeChildren(xamlStWrite& state) {
    forChildren(*this, [&](xamlVisual& child) { child.write(state); });
}

cmnRectF_t xamlParent::childBounds(const cmnMatrix_t& matrix, const cmnRectF_t& clip) {
    // Dropped first, because the calls below change the boxes it holds and cut() may delete nodes
    // it points to.
    bandIndex_.reset();
    cmnRectF_t all = cmnRectF_t::empty();
    forChildren(*this, [&](xamlVisual& child) {
        const cmnRectF_t one = child.bounds(matrix, clip);
        if (one.isEmpty()) {
            cut(child);
        } else {
            all = all.united(one);
        }
    });
    return all;
}

// Reads the boxes of the clip and the opacity mask, so those must be worked out before. The new
// box is the union of what the children keep, not the limit itself: with a limit from 0 to 100 and
// one child left at 20 to 30, it is 20 to 30. Children that come out empty stay in the list.
cmnRectF_t xamlParent::clipBox(const cmnRectF_t& rect) {
    bandIndex_.reset();
    cmnRectF_t limit = clip_ ? rect.intersected(clip_->box()) : rect;
    if (opacityMask_) {
        limit = limit.intersected(opacityMask_->box());
    }
    cmnRectF_t all = cmnRectF_t::empty();
    forChildren(*this, [&](xamlVisual& child) {
        if (const cmnRectF_t one = child.clipBox(limit); !one.isEmpty()) {
            all = all.united(one);
        }
    });
    return box_ = all;
}

void xamlParent::cull(const cmnRectF_t& rect) {
    const cmnRectF_t limit = rect.intersected(box_);
    forChildren(*this, [&](xamlVisual& child) {
        if (child.box().intersects(limit)) {
            child.cull(limit);
        } else {
            removeChild(child);
        }
    });
}

xamlBandIndex* xamlParent::bandIndex() {
    // The count matters only for building: if drawing deletes 10 of 20 children, the index stays
    // in use for the other 10.
    if (!bandIndex_ && childCount_ >= kIndexedChildren) {
        bandIndex_ = std::make_unique<xamlBandIndex>(*this);
    }
    return bandIndex_.get();
}

// Every child that begins above the band's bottom edge, and perhaps others.
template <class Visit>
void xamlParent::forChildrenNear(const cmnRect_t& band, Visit&& visit) {
    // During an indexed walk `visit` must not add or remove children of this node, as that would
    // free the entries being walked.
    if (xamlBandIndex* index = bandIndex()) {
        for (const xamlBandIndex::Entry_t& entry : index->reached(band.bottom)) {
            visit(*entry.node);
        }
    } else {
        forChildren(*this, visit);
    }
}

void xamlParent::gatherExtent(const cmnRect_t& band, cmnRect_t* extent, xamlRenderFlags* flags) {
    if (!first_) {
        xamlVisual::gatherExtent(band, extent, flags);
        return;
    }
    forChildrenNear(band, [&](xamlVisual& child) { child.gatherExtent(band, extent, flags); });
    // Children that the index did not reach were not visited, so the index supplies their flags.
    // Without an index, all were visited.
    if (flags && bandIndex_) {
        *flags |= bandIndex_->unreachedFlags(extent != nullptr);
    }
}

cmnRect_t xamlParent::anchoredExtent(const cmnRect_t& band) {
    const cmnRectF_t limit = cmnRectF_t::from(band);
    cmnRectF_t all = cmnRectF_t::empty();
    forChildrenNear(band, [&](xamlVisual& child) {
        if (!child.box_.intersects(limit)) {
            return;
        }
        if (child.isAnchored()) {
            all = all.united(child.box_);
        } else if (child.isParent_) {
            all = all.united(cmnRectF_t::from(static_cast<xamlParent&>(child).anchoredExtent(band)));
        }
    });
    const cmnRect_t extent = all.toRectSat().intersected(band);
    return extent.isEmpty() ? cmnRect_t::empty() : extent;
}

void xamlParent::drawChildren(const cmnRect_t& area, xamlStDraw& state, gphBitmap* coverage, gphBitmap& target) {
    const cmnRectF_t limit = cmnRectF_t::from(area);
    const bool deleting = state.depth == 0;
    // Answers whether the child has been deleted.
    const auto drawChild = [&](xamlVisual& child) {
        // Far from the origin a float cannot hold every pixel, so the edges of `area` are applied once more.
        const cmnRect_t part = child.box().intersected(limit).toRectSat().intersected(area);
        if (!part.isEmpty()) {
            state.draw(child, part, coverage, target);
        }
        // A child that misses `remaining` can go even if it had nothing to paint in `area`.
        const bool done = deleting && !child.box().intersects(state.remaining);
        if (done) {
            // removeChild() would free the index whose entries the loop below is walking.
            cut(child);
        }
        return done;
    };

    xamlBandIndex* index = bandIndex();
    if (!index) {
        forChildren(*this, drawChild);
        return;
    }
    // If drawing throws, the entries are half compacted and may point to deleted children, so the
    // index goes too.
    cmnScopeExit abandonIndex([&] { bandIndex_.reset(); });
    std::vector<xamlBandIndex::Entry_t>& entries = index->reached(area.bottom);
    cmnSpend(cmnPrice::Child, entries.size());
    size_t kept = 0;
    for (const xamlBandIndex::Entry_t& entry : entries) {
        // While deleting, each reached child is looked at, since one outside `area` may be
        // finished. Otherwise the box in the entry is enough to skip it.
        const bool concerned = deleting || entry.box.intersects(limit);
        if (!concerned || !drawChild(*entry.node)) {
            // Survivors move down in their order: of A, B and C with B deleted, A and C remain and
            // `kept` ends at 2.
            entries[kept++] = entry;
        }
    }
    entries.resize(kept);
    abandonIndex.dismiss();
}
