/*
 * Walks a node's slots and children to copy it, count and mark the parts it uses, and prepare its
 * images. The walks go one level at a time and recurse through their visitors. A xamlSlot holds
 * its node alone or shares it, counted in holders_; copying a slot adds a holder to a shared node
 * and clones any other, and ownNode() ends the sharing before a change.
 */
#include "xaml/xamlNode.h"

#include "package/opc/opcPart.h"
#include "xaml/brush/xamlBrush.h"
#include "xaml/markup/xamlStWrite.h"
#include "xaml/xamlMatrix.h"

namespace {

// Every role but Resources: a dictionary says what may be used, not what is.
constexpr xamlRole kUses[] = {xamlRole::OpacityMask, xamlRole::Fill, xamlRole::Stroke, xamlRole::Transform,
                              xamlRole::Clip,        xamlRole::Data, xamlRole::Visual};

xamlNode* dictionaryOf(xamlNode& node) {
    const xamlSlot* slot = node.slot(xamlRole::Resources);
    return slot ? slot->node() : nullptr;
}

}  // namespace

void xamlNode::forEachUse(const std::function<void(xamlSlot&)>& visit) {
    for (const xamlRole role : kUses) {
        if (xamlSlot* use = slot(role); use && *use) {
            visit(*use);
        }
    }
}

void xamlNode::forEachNodeBelow(const std::function<void(xamlNode&)>& visit) {
    if (xamlNode* dictionary = dictionaryOf(*this)) {
        visit(*dictionary);
    }
    forEachUse([&](xamlSlot& use) { visit(*use.node()); });
    forEachChild(visit);
}

std::unique_ptr<xamlNode> xamlNode::copy() const {
    std::unique_ptr<xamlNode> result = clone();
    // clone() still shares the resources that the source uses; makePrivate() then gives the result
    // its own copies, so that the dictionaries can go.
    result->makePrivate(true);
    return result;
}

void xamlNode::makePrivate(bool dropDictionaries) {
    // Uses hold their nodes through holders_, not through the dictionary, so these survive its
    // removal.
    if (xamlSlot* dictionary = dropDictionaries ? slot(xamlRole::Resources) : nullptr) {
        dictionary->reset();
    }
    forEachUse([=](xamlSlot& use) {
        if (use.isShared()) {
            // ownNode() goes through copy(), which makes the new node private all the way down, so
            // there is no need to recurse here.
            use.ownNode();
        } else {
            use.node()->makePrivate(dropDictionaries);
        }
    });
    forEachChild([=](xamlNode& child) {
        if (!child.isResource()) {
            child.makePrivate(dropDictionaries);
        }
    });
}

cmnMatrix_t xamlNode::transformUnder(const cmnMatrix_t& outer) const {
    const xamlMatrix* own = transform();
    return own ? own->matrix() * outer : outer;
}

void xamlNode::writeAttr(xamlStWrite& state, cmnStringView name) {
    state.addRscRef(name, *this);
    if (state.isPage()) {
        mark(state);
    }
}

// A node reached by several routes counts once for each: a brush shared by two children is counted
// twice. release() repeats the same walk to balance this.
void xamlNode::addRef() {
    forEachPart([](opcPart& part) { part.addRef(); });
    forEachNodeBelow([](xamlNode& node) { node.addRef(); });
}

void xamlNode::release() {
    forEachPart([](opcPart& part) { part.releaseQuietly(); });
    forEachNodeBelow([](xamlNode& node) { node.release(); });
}

void xamlNode::mark(xamlStWrite& state) {
    forEachPart([&](opcPart& part) { state.markPart(part); });
    forEachNodeBelow([&](xamlNode& node) { node.mark(state); });
}

void xamlNode::collectParts(xamlStWrite& state) {
    forEachPart([&](opcPart& part) { state.collectPart(part); });
    forEachNodeBelow([&](xamlNode& node) { node.collectParts(state); });
}

void xamlNode::track(Track& used) {
    forEachUse([&](xamlSlot& use) {
        // A shared node is entered only at its first insertion; with three users, the second and
        // third stop here.
        if (!use.isShared() || used.insert(use.node()).second) {
            use.node()->track(used);
        }
    });
    forEachChild([&](xamlNode& child) { child.track(used); });
    if (xamlNode* dictionary = dictionaryOf(*this)) {
        dictionary->track(used);
    }
}

void xamlNode::prepareImages(const cfgBase& config) {
    forEachBrush([&](xamlRef<xamlBrush>& brush) {
        if (brush->mustConvert(config)) {
            brush.own();
        } else if (xamlSlot* visual = brush->slot(xamlRole::Visual); visual && *visual) {
            // Brush and visual are both made private before the images inside are touched, since
            // other holders may go on using the originals.
            brush.own()->slot(xamlRole::Visual)->ownNode()->prepareImages(config);
        }
    });
    forEachChild([&](xamlNode& child) {
        if (!child.isResource()) {
            child.prepareImages(config);
        }
    });
}

xamlSlot::xamlSlot(const xamlSlot& other)
    : xamlSlot(!other             ? xamlSlot()
               : other.isShared() ? Share(*other.node_)
                                  : xamlSlot(other.node_->clone())) {}

// A node holds its parts once for itself, and once more for each holder after the first.
xamlSlot xamlSlot::Share(xamlNode& resource) {
    resource.addRef();
    ++resource.holders_;
    xamlSlot result;
    result.node_ = &resource;
    return result;
}

void xamlSlot::letGo() noexcept {
    // With three holders, the first two to leave take back the extra addRef() of Share(), and the
    // third deletes the node.
    if (--node_->holders_ == 0) {
        delete node_;
    } else {
        node_->release();
    }
}

xamlNode* xamlSlot::ownNode() {
    // The copy is complete before the assignment lets go of the old node. Pointers taken from
    // node() earlier still mean the old one.
    if (isShared()) {
        *this = xamlSlot(node_->copy());
    }
    return node_;
}

std::unique_ptr<xamlNode> xamlSlot::takeNode() {
    // A unique_ptr would delete a node that others still hold, so it must be private first. The
    // exchange then empties the slot without running letGo().
    ownNode();
    return std::unique_ptr<xamlNode>(std::exchange(node_, nullptr));
}
