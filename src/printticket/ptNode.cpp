/*
 * Lookups, size counting and building for ticket trees; a lookup answers a pointer into
 * `children`, so it is good only until that node's children are appended to or erased.
 */
#include "printticket/ptNode.h"

ptNode::ptNode(ptNodeType type, ptKey key, ptValue value) : ptNode(type, key) {
    append(ptNodeType::Value).content = std::move(value);
}

const ptNode* ptNode::child(ptNodeType type) const {
    const auto found = std::ranges::find(children, type, &ptNode::kind);
    return found == children.end() ? nullptr : &*found;
}

const ptNode* ptNode::child(ptNodeType type, ptKey key) const {
    const auto found =
        std::ranges::find_if(children, [&](const ptNode& node) { return node.kind == type && node.name.key() == key; });
    return found == children.end() ? nullptr : &*found;
}

// Each node counts 1 for itself plus its characters: a Feature "Ab" that holds the string "xyz"
// gives (1 + 2) + (1 + 3) = 7.
size_t ptNode::textSize() const {
    const auto* text = std::get_if<cmnString>(&content);
    const auto* named = std::get_if<ptName>(&content);
    size_t count = 1 + name.local.size() + (text ? text->size() : 0) + (named ? named->local.size() : 0);
    for (const ptNode& node : children) {
        // An embedded file counts 0, with everything below it.
        count += node.kind == ptNodeType::Property && node.name.key() == kPtEmbedded ? 0 : node.textSize();
    }
    return count;
}

void ptNode::appendScoredValue(ptKey key, ptValue value) {
    children.emplace_back(ptNodeType::ScoredProperty, key, std::move(value));
}

ptNode& ptNode::appendChoice(ptKey feature, ptKey option) {
    return append(ptNodeType::Feature, feature).append(ptNodeType::Option, option);
}
