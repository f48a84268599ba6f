#pragma once

#include <vector>

#include "geometry/xamlScanner.h"
#include "render/gphBitmap.h"

// The clip in force at one level of nesting: all the enclosing clips already intersected.
struct gphClip {
    class Stack;

    // A flattened geometry in page pixels.
    struct Shape_t {
        xamlGeomView_t figures;
        xamlFillRule rule{};
        cmnRectF_t box;
        bool isRectangle = false;  // axis-aligned: its box says it all
        const xamlRowIndex* index = nullptr;
    };

    cmnRect_t rect;
    // Null when the rectangle says it all. Otherwise a 1-bit mask that spans the rectangle, and means nothing
    // outside it; valid until the entry is popped.
    const gphBitmap* mask = nullptr;
};

// The clips of a draw state. Every push is undone by one pop; a push that throws has pushed nothing. An empty clip is
// an entry with an empty rectangle. Mask memory is kept for the next push at the same depth.
class gphClip::Stack {
public:
    explicit Stack(const gphFormat_t& maskFormat) : maskFormat_(maskFormat) {}

    bool empty() const { return entries_.empty(); }
    // Valid until the next push.
    const gphClip& top() const { return entries_.back(); }

    // Answers the new top's rectangle.
    cmnRect_t pushRect(const cmnRect_t& rect);
    // Clips by a shape within `rect`, which is narrowed to the new top. A new mask is aligned for `target`.
    void push(const Shape_t& shape, xamlScanner& scanner, const gphBitmap& target, cmnRect_t& rect);
    // Clips by a copy of a 1-bit mask.
    void pushMask(const gphBitmap& mask);

    void pop() { entries_.pop_back(); }
    void clear() { entries_.clear(); }

private:
    cmnRect_t narrowed(const cmnRect_t& rect) const { return empty() ? rect : rect.intersected(top().rect); }
    gphBitmapFeral& nextMask(const cmnRect_t& bounds);
    void pushMasked(gphBitmapFeral& mask, const cmnRect_t& rect);

    gphFormat_t maskFormat_;
    std::vector<gphClip> entries_;
    std::vector<std::unique_ptr<gphBitmapFeral>> masks_;  // by depth
};
