/*
 * Narrows a clip step by step, keeping for each level a rectangle and, where that is not enough, a
 * mask. Every push adds exactly one entry, even when nothing is left to draw. A shape is scanned
 * into runs, cut to its ink and filled into a mask, which is then combined with the mask below.
 */
#include "render/gphClip.h"

cmnRect_t gphClip::Stack::pushRect(const cmnRect_t& rect) {
    // The new entry shares the mask below, which still serves because the rectangle only gets
    // smaller.
    entries_.push_back({narrowed(rect), empty() ? nullptr : top().mask});
    return top().rect;
}

void gphClip::Stack::push(const Shape_t& shape, xamlScanner& scanner, const gphBitmap& target, cmnRect_t& rect) {
    rect = narrowed(rect.intersected(shape.box.toRectSat()));
    if (shape.isRectangle || rect.isEmpty()) {
        pushRect(rect);
        return;
    }
    const cmnRect_t window = target.alignedMaskRect(rect);
    const xamlRuns_t runs = scanner.scanSpans(shape.figures, shape.rule, window, rect.left - window.left, shape.index);
    if (runs.empty()) {
        rect = cmnRect_t::empty();
        entries_.push_back({rect, nullptr});
        return;
    }
    rect = rect.intersected(runs.ink);
    const cmnRect_t bounds = target.alignedMaskRect(rect);
    gphBitmapFeral& mask = nextMask(bounds);
    planeFillRuns1(mask.beginDrawing(),
                   {runs.transitions.data(), runs.rowEnds.data(), bounds.left - window.left, bounds.top - window.top,
                    bounds.width(), bounds.height()},
                   mask.plane(0).bounds());
    pushMasked(mask, rect);
}

void gphClip::Stack::pushMask(const gphBitmap& mask) {
    const cmnRect_t rect = narrowed(mask.bounds());
    if (rect.isEmpty()) {
        entries_.push_back({rect, nullptr});
    } else if (mask.isFull()) {
        pushRect(rect);
    } else {
        gphBitmapFeral& copy = nextMask(rect);
        copy.ropBlit(mask, rect, gphRop::Copy);
        pushMasked(copy, rect);
    }
}

gphBitmapFeral& gphClip::Stack::nextMask(const cmnRect_t& bounds) {
    // Masks are kept by depth and reused. They are held by pointer, so growing the vector does not
    // move bitmaps that entries refer to.
    if (masks_.size() <= entries_.size()) {
        masks_.resize(entries_.size() + 1);
    }
    std::unique_ptr<gphBitmapFeral>& mask = masks_[entries_.size()];
    if (mask) {
        mask->reshape(bounds);
    } else {
        mask = std::make_unique<gphBitmapFeral>(maskFormat_, bounds);
    }
    return *mask;
}

void gphClip::Stack::pushMasked(gphBitmapFeral& mask, const cmnRect_t& rect) {
    // This must come before the new entry is added, while top() is still the level below.
    // Afterwards the new mask alone describes the whole clip.
    if (!empty() && top().mask) {
        mask.ropBlit(*top().mask, rect, gphRop::And);
    }
    entries_.push_back({rect, &mask});
}
