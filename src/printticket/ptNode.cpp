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

void ptNode::appendScoredValue(ptKey key, ptValue value) {
    children.emplace_back(ptNodeType::ScoredProperty, key, std::move(value));
}

ptNode& ptNode::appendChoice(ptKey feature, ptKey option) {
    return append(ptNodeType::Feature, feature).append(ptNodeType::Option, option);
}
