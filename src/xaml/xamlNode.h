#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <type_traits>
#include <unordered_set>
#include <utility>

#include "common/cmnGeometry.h"
#include "xaml/xamlNodeType.h"

class cfgBase;
class opcPart;
class xamlBrush;
class xamlCanvas;
class xamlGeometry;
class xamlMatrix;
class xamlResourceDictionary;
class xamlSlot;
class xamlStDraw;
class xamlStParse;
class xamlStWrite;
class xamlVisual;

inline constexpr cmnRectF_t kXamlWholePlane{-FLT_MAX, -FLT_MAX, FLT_MAX, FLT_MAX};

// What a node amounts to once every reference in it has been replaced by a copy. The parser bounds both figures, so
// the recursive operations on a tree need no limits of their own.
struct xamlCost_t {
    uint64_t bytes = 0;  // a rough figure
    uint32_t depth = 0;  // in elements
};

// What sets the dictionary form of a node apart from the plain one.
struct xamlResource {
    cmnString key;
    mutable xamlCost_t cost;  // set by the parser when the entry is complete
};

// One object of a page: a visual, a brush, a geometry, a matrix or a dictionary. A tree is used by one thread.
//
// A node is private, with one owner, or a resource, shared by its dictionary and all that refer to it. A resource
// never changes: whoever wants to change it takes a copy first (xamlRef::own). The page passes begin by doing that
// for the whole tree, so from there to the last band every node is private.
//
// A class names the nodes that it refers to in slot() and the package parts that it holds in forEachPart(); the
// bookkeeping operations below are built on those two.
class xamlNode {
public:
    class iterator;  // xamlIterator.h
    using Track = std::unordered_set<const xamlNode*>;

    xamlNode& operator=(const xamlNode&) = delete;
    virtual ~xamlNode() = default;

    xamlNodeType type() const { return type_; }

    virtual bool isResource() const { return false; }
    // The key and cost of a dictionary entry; null for any other node.
    virtual const xamlResource* resource() const { return nullptr; }
    cmnStringView key() const { return resource() ? cmnStringView(resource()->key) : cmnStringView(); }

    // A deep copy that goes on sharing the resources which this node refers to. The copy itself is never a resource.
    // With xamlRef members, `return std::make_unique<T>(*this);` is all it takes. See also xamlClone and xamlCopy.
    virtual std::unique_ptr<xamlNode> clone() const = 0;
    // A deep copy that shares nothing and has no dictionaries.
    std::unique_ptr<xamlNode> copy() const;
    // Replaces every resource that this node and those below it refer to by a private copy.
    void detachResources() { makePrivate(false); }

    // The reference held in that role, empty or not; null when the class has no such role.
    virtual xamlSlot* slot(xamlRole) { return nullptr; }
    // The parts on which this node itself holds a reference: profiles, images, fonts.
    virtual void forEachPart(const std::function<void(opcPart&)>&) const {}
    // Calls visit(xamlRef<xamlBrush>&) for the opacity mask, the fill and the stroke, as far as they are set.
    // Defined in xamlBrush.h.
    template <class Visit>
    void forEachBrush(Visit&& visit);

    virtual float opacity() const { return 1.0f; }
    virtual const xamlMatrix* transform() const { return nullptr; }
    // The node's own transform, if any, followed by `outer`.
    cmnMatrix_t transformUnder(const cmnMatrix_t& outer) const;

    virtual xamlRenderFlags renderFlags(bool /*recompute*/) { return {}; }
    // Works out what the node can paint under `matrix` within `clip`, and keeps that as its box. Containers delete the
    // children that paint nothing there.
    virtual cmnRectF_t bounds(const cmnMatrix_t& /*matrix*/, const cmnRectF_t& /*clip*/) { return cmnRectF_t::empty(); }
    // As last computed by bounds().
    virtual cmnRectF_t box() const { return cmnRectF_t::empty(); }
    // Bakes the node's own transform, followed by `matrix`, into its coordinates.
    virtual void applyTransform(const cmnMatrix_t& /*matrix*/) {}
    // Marks content as overlay or watermark.
    virtual void markOverlay() {}

    // Writes the node as an element. Throws on failure.
    virtual void write(xamlStWrite& state) = 0;
    virtual bool hasAttrSyntax() const { return isResource(); }
    // Adds the node as the value of an attribute; needs hasAttrSyntax(). By default that is a reference by key.
    virtual void writeAttr(xamlStWrite& state, cmnStringView name);

    // Count one more, or one fewer, user on every part used by this node and those below it. xamlRef calls these.
    virtual void addRef();
    virtual void release();
    // Counts one use of each of those parts, and lists in `state` the ones for which it is the last.
    virtual void mark(xamlStWrite& state);
    // Counts one use of each of those parts, and lists in `state` the ones for which it is the first.
    virtual void collectParts(xamlStWrite& state);
    // Gathers the resources that are in use, and drops the others from the local dictionaries.
    virtual void track(Track& used);
    // Takes private copies of the shared brushes whose images the configuration converts.
    void prepareImages(const cfgBase& config);

protected:
    explicit xamlNode(xamlNodeType type) : type_(type) {}
    xamlNode(const xamlNode& other) : type_(other.type_) {}

    // The nodes held other than through slots: children, or the entries of a dictionary.
    virtual void forEachChild(const std::function<void(xamlNode&)>&) {}

private:
    friend class xamlSlot;

    void forEachUse(const std::function<void(xamlSlot&)>& visit);
    void forEachNodeBelow(const std::function<void(xamlNode&)>& visit);
    void makePrivate(bool dropDictionaries);

    xamlNodeType type_;
    uint32_t holders_ = 0;
};

// The dictionary form of a node class.
template <class T>
class Rsc final : public T {
public:
    template <class... Args>
    explicit Rsc(cmnStringView key, Args&&... args) : T(std::forward<Args>(args)...), resource_{cmnString(key), {}} {}

    bool isResource() const override { return true; }
    const xamlResource* resource() const override { return &resource_; }

private:
    xamlResource resource_;
};

// A reference to a node of any class; see xamlRef.
class xamlSlot {
public:
    xamlSlot() = default;
    xamlSlot(const xamlSlot& other);
    xamlSlot(xamlSlot&& other) noexcept : node_(std::exchange(other.node_, nullptr)) {}
    explicit xamlSlot(std::unique_ptr<xamlNode> node) : node_(node.release()) {
        if (node_) {
            node_->holders_ = 1;
        }
    }
    xamlSlot& operator=(xamlSlot other) noexcept {
        std::swap(node_, other.node_);
        return *this;
    }
    ~xamlSlot() {
        if (node_) {
            letGo();
        }
    }

    // One more reference to a resource that a dictionary or a part holds already.
    static xamlSlot Share(xamlNode& resource);

    explicit operator bool() const { return node_ != nullptr; }
    xamlNode* node() const { return node_; }
    bool isShared() const { return node_ && node_->isResource(); }
    void reset() { *this = xamlSlot(); }

    // Replaces a resource by a private copy, and gives the node, which may now be changed.
    xamlNode* ownNode();
    // Hands over the node, or a private copy of a resource, and leaves the reference empty.
    std::unique_ptr<xamlNode> takeNode();

private:
    void letGo() noexcept;

    xamlNode* node_ = nullptr;
};

template <class T>
std::unique_ptr<T> xamlCast(std::unique_ptr<xamlNode> node) {
    return std::unique_ptr<T>(static_cast<T*>(node.release()));
}

// The one way in which a node refers to another: it owns a private node, or shares a resource and keeps it alive.
// Copying the reference clones a private node and shares a resource once more.
template <class T>
class xamlRef : public xamlSlot {
public:
    xamlRef() = default;
    xamlRef(std::nullptr_t) {}
    template <class U, class = std::enable_if_t<std::is_convertible_v<U*, T*>>>
    xamlRef(std::unique_ptr<U> node) : xamlSlot(std::move(node)) {}
    // The node must be a T.
    explicit xamlRef(xamlSlot slot) : xamlSlot(std::move(slot)) {}

    static xamlRef Share(T& resource) { return xamlRef(xamlSlot::Share(resource)); }

    T* get() const { return static_cast<T*>(node()); }
    T* operator->() const { return get(); }
    T& operator*() const { return *get(); }
    T* own() { return static_cast<T*>(ownNode()); }
    std::unique_ptr<T> take() { return xamlCast<T>(takeNode()); }
};

// clone() and copy() that keep the static type.
template <class T>
std::unique_ptr<T> xamlClone(const T& node) {
    return xamlCast<T>(node.clone());
}

template <class T>
std::unique_ptr<T> xamlCopy(const T& node) {
    return xamlCast<T>(node.copy());
}
