#pragma once

#include "xaml/xamlParent.h"

// Walks a tree of visuals in post-order: children before their parent, the root last. Nodes may be changed on the
// way; to remove the current one, step past it first.
class xamlNode::iterator {
public:
    explicit iterator(xamlVisual& root) : root_(&root), current_(&DeepestFirst(root)) {}

    // Null when the walk is over.
    xamlVisual* current() const { return current_; }

    xamlVisual* next() {
        if (current_ == root_ || !current_) {
            return current_ = nullptr;
        }
        xamlVisual* sibling = current_->nextSibling();
        return current_ = sibling ? &DeepestFirst(*sibling) : current_->parent();
    }

private:
    static xamlVisual& DeepestFirst(xamlVisual& top) {
        xamlVisual* node = &top;
        while (xamlVisual* child = node->firstChild()) {
            node = child;
        }
        return *node;
    }

    xamlVisual* root_;
    xamlVisual* current_;
};
