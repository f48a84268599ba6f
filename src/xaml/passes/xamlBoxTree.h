#pragma once

#include <span>
#include <vector>

#include "common/cmnGeometry.h"

// A fixed list of boxes, of which any can be put in and taken out, searchable by position. An item is the index of
// its box. None is in at first.
class xamlBoxTree {
public:
    explicit xamlBoxTree(std::span<const cmnRectF_t> boxes);

    bool has(uint32_t item) const { return nodes_[leafOf_[item]].present; }
    void put(uint32_t item) { set(item, true); }
    void take(uint32_t item) { set(item, false); }
    // Takes out every item that overlaps `rect`, and appends it to `taken`.
    void takeOverlapping(const cmnRectF_t& rect, std::vector<uint32_t>& taken);
    // Whether the box of an item that is in holds all of `rect`.
    bool anyContains(const cmnRectF_t& rect) const { return !nodes_.empty() && anyContains(0, rect); }

private:
    // The first child of an inner node follows it.
    struct Node {
        cmnRectF_t box;  // around the items below that are in
        uint32_t parent;
        uint32_t second;  // child; 0 in a leaf
        uint32_t item;    // of a leaf
        bool present;     // of a leaf
    };

    struct Centre {
        cmnPoint_t at;
        uint32_t item;
    };

    void build(std::span<Centre> items, uint32_t parent);
    void set(uint32_t item, bool present);
    void refresh(uint32_t index);
    void takeOverlapping(uint32_t index, const cmnRectF_t& rect, std::vector<uint32_t>& taken);
    bool anyContains(uint32_t index, const cmnRectF_t& rect) const;

    std::vector<cmnRectF_t> boxes_;
    std::vector<Node> nodes_;
    std::vector<uint32_t> leafOf_;
};
