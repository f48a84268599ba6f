#pragma once

#include "xaml/xamlNode.h"

class xmlAttributes;

// A MatrixTransform.
class xamlMatrix : public xamlNode {
public:
    explicit xamlMatrix(const cmnMatrix_t& matrix) : xamlNode(xamlNodeType::MatrixTransform), matrix_(matrix) {}

    static std::unique_ptr<xamlNode> Parse(xamlStParse& state, const xmlAttributes& attributes, bool inDictionary);
    // Six numbers.
    static void ParseMatrix(xamlStParse& state, cmnStringView value, cmnMatrix_t& out);
    // Six numbers, or a reference to a MatrixTransform.
    static void ParseRscRefMatrix(xamlStParse& state, cmnStringView value, xamlRef<xamlMatrix>& out);

    const cmnMatrix_t& matrix() const { return matrix_; }

    std::unique_ptr<xamlNode> clone() const override { return std::make_unique<xamlMatrix>(*this); }
    void write(xamlStWrite& state) override;
    // Always by value, also for a resource.
    bool hasAttrSyntax() const override { return true; }
    void writeAttr(xamlStWrite& state, cmnStringView name) override;

private:
    cmnMatrix_t matrix_;
};
