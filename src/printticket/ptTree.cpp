/*
 * Keeps a ticket's top-level nodes at numbered places, finds them by a hash of kind and name, and
 * ties each ParameterRef to its ParameterInit. A place owns its entry at first; hold() passes that
 * ownership to the caller, and from then on the entry lives only as long as its holders. So a
 * lookup locks a weak pointer and may find the place empty. Nodes are appended first and resolved
 * afterwards, as a ParameterRef may come before its ParameterInit.
 */
#include "printticket/ptTree.h"

#include "common/cmnContainers.h"

namespace {

// Equal hashes cost only time, as find() compares the real kind and name.
size_t nameHash(ptNodeType kind, ptKey name) { return cmnHashOf(name.local) + (size_t(name.ns) << 3 | size_t(kind)); }

}  // namespace

// The nodes are shared but the entries are new, and empty places close up: with place 1 empty, the
// node at 2 moves to 1. A typed feature of the copy has to bind its parameters again by name.
ptTree::ptTree(const ptTree& other) {
    for (const Place& place : other.places_) {
        if (const Handle entry = place.entry.lock()) {
            append(entry->node);
        }
    }
    resolve();
}

size_t ptTree::append(std::shared_ptr<const ptNode> node) {
    const size_t hash = nameHash(node->kind, node->name.key());
    const auto entry = std::make_shared<ptTreeEntry>(ptTreeEntry{std::move(node), {}});
    places_.push_back({entry, entry});
    placesByNameHash_.emplace(hash, places() - 1);
    return places() - 1;
}

void ptTree::inherit(const ptTree& parent, const std::function<bool(const ptNode&)>& isHidden) {
    for (const Place& place : parent.places_) {
        const Handle entry = place.entry.lock();
        // When the parent has two nodes of the same kind and name, the second is skipped once the
        // first has been appended.
        if (entry && find(entry->node->kind, entry->node->name.key()) == places() && !isHidden(*entry->node)) {
            append(entry->node);
        }
    }
    resolve();
}

bool ptTree::resolve() {
    bool resolved = true;
    for (const Place& place : places_) {
        const Handle entry = place.entry.lock();
        if (entry && entry->parameters.empty()) {
            resolved &= _holdParameters(*entry->node, entry->parameters);
        }
    }
    return resolved;
}

bool ptTree::_holdParameters(const ptNode& node, std::vector<Handle>& held) {
    if (node.kind == ptNodeType::ParameterRef) {
        return bool(held.emplace_back(hold(find(ptNodeType::ParameterInit, node.name.key()))));
    }
    return std::ranges::all_of(node.children, [&](const ptNode& child) { return _holdParameters(child, held); });
}

const ptNode* ptTree::at(size_t place) const {
    const Handle entry = place < places() ? places_[place].entry.lock() : nullptr;
    return entry ? entry->node.get() : nullptr;
}

size_t ptTree::find(ptNodeType kind, ptKey name) const {
    const auto [first, last] = placesByNameHash_.equal_range(nameHash(kind, name));
    for (auto candidate = first; candidate != last; ++candidate) {
        const ptNode* node = at(candidate->second);
        if (node && node->kind == kind && node->name.key() == name) {
            return candidate->second;
        }
    }
    return places();
}

size_t ptTree::parameterText(size_t place) const {
    size_t count = 0;
    for (const Handle& parameter : places_[place].entry.lock()->parameters) {
        count += parameter->node->textSize();
    }
    return count;
}

ptTree::Handle ptTree::hold(size_t place) {
    if (place >= places()) {
        return nullptr;
    }
    // Locked before the place lets go, or an entry without other holders would die here.
    Handle entry = places_[place].entry.lock();
    places_[place].unheld.reset();
    return entry;
}
