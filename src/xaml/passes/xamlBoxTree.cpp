/*
 * Keeps a binary tree over a fixed list of boxes, in one vector and in depth-first order. The
 * constructor settles its shape from all the boxes; later calls change only which items are in and
 * the boxes that follow from that. An inner node's box encloses the items present below it, so a
 * search can drop a whole subtree with one test, and each change must be carried up to the root.
 */
#include "xaml/passes/xamlBoxTree.h"

namespace {

cmnPoint_t centreOf(const cmnRectF_t& box) {
    // Clamping and halving first keep the result finite: a box from minus to plus infinity gets 0,
    // where a plain average gives NaN and would upset the ordering in build().
    const auto middle = [](float low, float high) { return std::max(low, -FLT_MAX) / 2 + std::min(high, FLT_MAX) / 2; };
    return box.isEmpty() ? cmnPoint_t{} : cmnPoint_t{middle(box.left, box.right), middle(box.top, box.bottom)};
}

}  // namespace

xamlBoxTree::xamlBoxTree(std::span<const cmnRectF_t> boxes)
    : boxes_(boxes.begin(), boxes.end()), leafOf_(boxes.size()) {
    std::vector<Centre> items(boxes.size());
    for (uint32_t item = 0; item < items.size(); ++item) {
        items[item] = {centreOf(boxes[item]), item};
    }
    // n items make n leaves and n - 1 inner nodes, so five items need 9.
    nodes_.reserve(2 * items.size());
    if (!items.empty()) {
        build(items, 0);
    }
}

// Halves the items across the longer side of the area that their centres lie in.
void xamlBoxTree::build(std::span<Centre> items, uint32_t parent) {
    const auto index = uint32_t(nodes_.size());
    nodes_.push_back({cmnRectF_t::empty(), parent, 0, items.front().item, false});
    if (items.size() == 1) {
        leafOf_[items.front().item] = index;
        return;
    }
    cmnRectF_t centres = cmnRectF_t::empty();
    for (const Centre& centre : items) {
        centres.include(centre.at);
    }
    const auto axis = centres.width() > centres.height() ? &cmnPoint_t::x : &cmnPoint_t::y;
    const size_t half = items.size() / 2;
    // Splitting by count, not position, keeps the tree shallow even when all centres coincide.
    std::ranges::nth_element(items, items.begin() + half, {}, [&](const Centre& centre) { return centre.at.*axis; });
    build(items.first(half), index);
    // Known only once the first subtree is complete. With five items the first two fill nodes 1 to
    // 3, so the second child is 4. Zero can mark a leaf because the root is nobody's child.
    nodes_[index].second = uint32_t(nodes_.size());
    build(items.subspan(half), index);
}

void xamlBoxTree::set(uint32_t item, bool present) {
    uint32_t index = leafOf_[item];
    nodes_[index].present = present;
    nodes_[index].box = present ? boxes_[item] : cmnRectF_t::empty();
    // Stops at node 0, the root; a lone item is itself the root and needs no refresh.
    while (index != 0) {
        index = nodes_[index].parent;
        refresh(index);
    }
}

void xamlBoxTree::refresh(uint32_t index) {
    Node& node = nodes_[index];
    node.box = nodes_[index + 1].box.united(nodes_[node.second].box);
}

void xamlBoxTree::takeOverlapping(const cmnRectF_t& rect, std::vector<uint32_t>& taken) {
    if (!nodes_.empty()) {
        takeOverlapping(0, rect, taken);
    }
}

void xamlBoxTree::takeOverlapping(uint32_t index, const cmnRectF_t& rect, std::vector<uint32_t>& taken) {
    Node& node = nodes_[index];
    if (!node.box.intersects(rect)) {
        return;
    }
    if (node.second == 0) {
        taken.push_back(node.item);
        node.present = false;
        node.box = cmnRectF_t::empty();
        return;
    }
    takeOverlapping(index + 1, rect, taken);
    takeOverlapping(node.second, rect, taken);
    // Runs after both children, so each visited inner node is refreshed once, however many items
    // were taken below it.
    refresh(index);
}

bool xamlBoxTree::anyContains(uint32_t index, const cmnRectF_t& rect) const {
    const Node& node = nodes_[index];
    // The union is only a first test: boxes spanning 0 to 10 and 10 to 20 together hold 5 to 15,
    // yet neither does alone, so a leaf must decide.
    return node.box.contains(rect) &&
           (node.second == 0 || anyContains(index + 1, rect) || anyContains(node.second, rect));
}
