#pragma once

#include <optional>

#include "printticket/ptFeatureId.h"
#include "printticket/ptTree.h"

class opcPackage;
class ptContentLoader;

// What a typed feature is read from. Its constructor throws ptException when the node does not suit it.
struct ptSource_t {
    ptFeatureId id;
    uint32_t number;  // of an exception
    const ptNode& node;
    size_t place;  // of the node in the tree
    ptTree& tree;
    opcPackage& package;
    ptContentLoader* loader;  // may be null

    // The node's first Option, which must exist.
    const ptNode& option() const { return ptRequired(node.child(ptNodeType::Option)); }

    // The parameter that a ScoredProperty of `parent` refers to; absent when there is no such property.
    template <class T>
    ptParameter<T> parameter(const ptNode& parent, ptKey scoredProperty) const {
        const ptNode* property = parent.scoredPropertyChild(scoredProperty);
        return property ? ptParameter<T>(tree, ptRequired(property->child(ptNodeType::ParameterRef)).name.key())
                        : ptParameter<T>();
    }
    template <class T>
    ptParameter<T> requiredParameter(const ptNode& parent, ptKey scoredProperty) const {
        ptRequired(parent.scoredPropertyChild(scoredProperty));
        return parameter<T>(parent, scoredProperty);
    }
};

// The Value that a ScoredProperty of `parent` holds itself. Both must exist.
template <class T>
const T& ptScoredValue(const ptNode& parent, ptKey scoredProperty) {
    return ptRequired(ptRequired(parent.scoredPropertyChild(scoredProperty)).value<T>());
}

// The options of a feature. An option's value is its position.
struct ptOptions_t {
    enum Rule {
        kUsual,         // an option from a namespace not listed is foreign, an unknown one from a listed one invalid
        kStrict,        // both are invalid
        kLenient,       // both are foreign
        kAnyNamespace,  // only the local name counts
    };

    std::span<const ptKey> names;
    Rule rule = kUsual;

    uint32_t valueOf(ptKey name) const;

    // The choice that a Feature's first Option makes.
    template <class Enum>
    Enum read(const ptNode& feature) const {
        return Enum(valueOf(ptRequired(feature.child(ptNodeType::Option)).name.key()));
    }
    // The same for a sub-feature that may be absent.
    template <class Enum>
    Enum read(const ptNode& parent, ptKey subFeature, Enum absent) const {
        const ptNode* feature = parent.featureChild(subFeature);
        return feature ? read<Enum>(*feature) : absent;
    }
    template <class Enum>
    ptKey operator[](Enum value) const {
        return names[size_t(value)];
    }
};

// A typed feature: what the filter understands of one top-level node. Its ticket owns it.
class ptElement {
public:
    virtual ~ptElement() = default;

    ptFeatureId id() const { return id_; }
    ptKey keyword() const;

    // About the memory of one copy; its ticket sets it.
    size_t bytes() const { return bytes_; }
    void bytesSet(size_t bytes) { bytes_ = bytes; }

    // A copy for another ticket, holding that ticket's parameters. Throws kInvalid when one is missing there or has
    // another type.
    std::unique_ptr<ptElement> clone(ptTree& target) const;
    // The feature as a node. None when a ParameterInit in the tree says it all.
    virtual std::optional<ptNode> toXml() const = 0;
    // The names of the profile parts that it needs. Entries may be null.
    virtual std::vector<const cmnString*> profileUris() const { return {}; }

protected:
    explicit ptElement(ptFeatureId id) : id_(id) {}
    ptElement(const ptElement&) = default;

    virtual std::unique_ptr<ptElement> _copy() const = 0;
    virtual void _bind(ptTree&) {}
    // A Feature node under this keyword with one Option, its first child.
    ptNode _featureNode(ptKey option = {}) const;

private:
    ptFeatureId id_;
    size_t bytes_ = 0;
};

// Gives a concrete feature class its copying.
template <class Self, class Base = ptElement>
class ptCopyable : public Base {
protected:
    using Base::Base;

private:
    std::unique_ptr<ptElement> _copy() const final { return std::make_unique<Self>(static_cast<const Self&>(*this)); }
};
