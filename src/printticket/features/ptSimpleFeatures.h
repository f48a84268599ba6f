// The two classes that each serve a whole family of features.
#pragma once

#include "printticket/ptElement.h"

// One option out of a list, and nothing more. The lists are in the feature table.
class ptChoice final : public ptCopyable<ptChoice> {
public:
    explicit ptChoice(const ptSource_t& source);
    ptChoice(ptFeatureId id, uint32_t value) : ptCopyable(id), value_(value) {}

    uint32_t value() const { return value_; }
    std::optional<ptNode> toXml() const override;

private:
    uint32_t value_;
};

// A top-level integer ParameterInit: the copy counts and the PostScript numbers.
class ptIntegerFeature final : public ptCopyable<ptIntegerFeature> {
public:
    explicit ptIntegerFeature(const ptSource_t& source) : ptCopyable(source.id), value_(source.tree, source.place) {}
    // Appends its ParameterInit to the tree.
    ptIntegerFeature(ptFeatureId id, ptTree& tree, int32_t value);

    int32_t value() const { return *value_.get(); }
    void set(int32_t value) { value_.set(value); }
    std::optional<ptNode> toXml() const override { return std::nullopt; }

private:
    void _bind(ptTree& tree) override { value_.bind(tree); }

    ptIntegerParameter value_;
};
