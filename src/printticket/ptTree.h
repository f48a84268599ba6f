#pragma once

#include <functional>
#include <map>
#include <memory>

#include "printticket/ptNode.h"

// One top-level node of one ticket. Copies of the ticket share the node itself, which is replaced and never changed.
struct ptTreeEntry {
    std::shared_ptr<const ptNode> node;
    std::vector<std::shared_ptr<ptTreeEntry>> parameters;  // what its ParameterRefs name
};

// The top-level nodes of a ticket that no typed feature stands for, and every ParameterInit, in order.
//
// A ParameterInit that has ever been held, by a ParameterRef or a typed feature, leaves the tree with its last holder.
// So removing a feature from a ticket removes its parameters too.
class ptTree {
public:
    using Handle = std::shared_ptr<ptTreeEntry>;

    // About what a tree takes for each node, apart from the node itself.
    static constexpr size_t kPlaceBytes = 224;

    ptTree() = default;
    ptTree(const ptTree& other);
    ptTree& operator=(const ptTree&) = delete;

    // Answers the node's place.
    size_t append(std::shared_ptr<const ptNode> node);
    // Appends the nodes of a parent ticket that this tree does not restate, except for those that are hidden.
    void inherit(const ptTree& parent, const std::function<bool(const ptNode&)>& isHidden);
    // Makes every ParameterRef hold the ParameterInit of its name; false when one has none.
    bool resolve();

    // Places are never reused; one whose node has gone is empty.
    size_t places() const { return places_.size(); }
    const ptNode* at(size_t place) const;
    // The place of the first node of this kind and name; places() when there is none.
    size_t find(ptNodeType kind, ptKey name) const;

    // The characters of the parameters that the node at a place refers to.
    size_t parameterText(size_t place) const;

    // Null for an empty place.
    Handle hold(size_t place);

private:
    struct Place {
        Handle unheld;
        std::weak_ptr<ptTreeEntry> entry;
    };

    bool _holdParameters(const ptNode& node, std::vector<Handle>& held);

    std::vector<Place> places_;
    std::multimap<size_t, size_t> placesByNameHash_;
};

// A typed feature's hold on a ParameterInit of its ticket, whose first Value has the type T. It may be absent.
template <class T>
class ptParameter {
public:
    ptParameter() = default;
    // Throws kInvalid when the place is empty or its value has another type.
    ptParameter(ptTree& tree, size_t place) : entry_(tree.hold(place)) {
        ptRequired(entry_ ? entry_->node->template value<T>() : nullptr);
    }
    ptParameter(ptTree& tree, ptKey name) : ptParameter(tree, tree.find(ptNodeType::ParameterInit, name)) {}

    explicit operator bool() const { return bool(entry_); }
    // Null when absent.
    const T* get() const { return entry_ ? entry_->node->template value<T>() : nullptr; }
    T valueOr(T fallback) const { return entry_ ? *get() : fallback; }

    // Every holder in this ticket sees the new value. Does nothing when absent.
    void set(T value) {
        if (entry_) {
            entry_->node = std::make_shared<ptNode>(ptNodeType::ParameterInit, _name(), std::move(value));
        }
    }

    // Moves the hold to the ParameterInit of the same name in another ticket. Throws like the constructor.
    void bind(ptTree& tree) {
        if (entry_) {
            *this = ptParameter(tree, _name());
        }
    }
    // The same, but a ticket that lacks it is given this one.
    void bindOrCarry(ptTree& tree) {
        if (entry_ && tree.find(ptNodeType::ParameterInit, _name()) == tree.places()) {
            tree.append(entry_->node);
        }
        bind(tree);
    }

    // Appends a ScoredProperty that refers to it, and answers that; null when absent.
    ptNode* appendTo(ptNode& option, ptKey scoredProperty) const {
        if (!entry_) {
            return nullptr;
        }
        ptNode& property = option.append(ptNodeType::ScoredProperty, scoredProperty);
        property.append(ptNodeType::ParameterRef, _name());
        return &property;
    }

private:
    ptKey _name() const { return entry_->node->name.key(); }

    ptTree::Handle entry_;
};

using ptIntegerParameter = ptParameter<int32_t>;
using ptStringParameter = ptParameter<cmnString>;

template <class... Parameters>
void ptBindAll(ptTree& tree, Parameters&... parameters) {
    (parameters.bind(tree), ...);
}
