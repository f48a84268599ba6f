#pragma once

#include "xaml/passes/xamlStOptimize.h"
#include "xaml/xamlParent.h"

class xmlAttributes;

// Groups visuals under one transform, clip, opacity and opacity mask.
class xamlCanvas : public xamlParent {
public:
    xamlCanvas() : xamlParent(xamlNodeType::Canvas) {}
    xamlCanvas(xamlVisualAttrs_t& attrs, bool aliased) : xamlParent(xamlNodeType::Canvas, attrs), aliased_(aliased) {}

    static std::unique_ptr<xamlNode> Parse(xamlStParse& state, const xmlAttributes& attributes, bool inDictionary);
    static void ParseEdgeMode(xamlStParse& state, cmnStringView value, bool& aliased);

    // Replaces a Canvas that is empty, or does nothing to its children, by those children.
    static void OptiFlatten(xamlStOptimize& walker, xamlStOptimize::iterator& position);

    // The same Canvas without its children and its dictionary.
    std::unique_ptr<xamlCanvas> cloneEmpty() const;

    std::unique_ptr<xamlNode> clone() const override { return std::make_unique<xamlCanvas>(*this); }
    cmnRectF_t bounds(const cmnMatrix_t& matrix, const cmnRectF_t& clip) override;
    bool isInvisible(const cmnMatrix_t& matrix) override;
    void draw(const cmnRect_t& area, xamlStDraw& state, gphBitmap* coverage, gphBitmap& target) override;
    void write(xamlStWrite& state) override;

private:
    xamlCanvas(const xamlCanvas& other, WithoutChildren tag) : xamlParent(other, tag), aliased_(other.aliased_) {}

    void drawBlended(const cmnRect_t& area, xamlStDraw& state, gphBitmap* coverage, gphBitmap& target);

    bool aliased_ = false;  // RenderOptions.EdgeMode: written back, but nothing is ever anti-aliased
};
