#pragma once

#include "xaml/xamlParent.h"

class xmlAttributes;

// The root of a page tree. Sizes are in 1/96 inch.
class xamlFixedPage final : public xamlParent {
public:
    // A blank page.
    xamlFixedPage(float width, float height);
    // Throws when the attributes are bad.
    xamlFixedPage(xamlStParse& state, const xmlAttributes& attributes);

    float width() const { return width_; }
    float height() const { return height_; }
    const cmnRectF_t& contentBox() const { return contentBox_; }
    const cmnRectF_t& bleedBox() const { return bleedBox_; }
    const cmnString& language() const { return language_; }
    // Changes the size, and resets the content and bleed boxes to the whole page.
    void setSize(float width, float height);

    std::unique_ptr<xamlNode> clone() const override { return std::make_unique<xamlFixedPage>(*this); }
    cmnRectF_t bounds(const cmnMatrix_t& matrix, const cmnRectF_t& clip) override;
    void applyTransform(const cmnMatrix_t& matrix) override;
    void markOverlay() override {}
    void draw(const cmnRect_t& area, xamlStDraw& state, gphBitmap* coverage, gphBitmap& target) override;
    void write(xamlStWrite& state) override;

private:
    float width_ = 0;
    float height_ = 0;
    cmnRectF_t contentBox_{};
    cmnRectF_t bleedBox_{};
    cmnString language_;
};

// Stands in for the content of a FixedPage part that has not been parsed yet, or for a layer that has not been made.
class xamlFixedPageDeferred final : public xamlVisual {
public:
    // An overlay or a watermark, which takes about `bytes`. It is made for the page that it ends up on, and may turn
    // out to be null.
    struct Layer_t {
        std::function<xamlVisualPtr(opcPart& page)> make;
        uint64_t bytes = 0;
    };

    explicit xamlFixedPageDeferred(Layer_t layer)
        : xamlVisual(xamlNodeType::FixedPageDeferred), layer_(std::move(layer)) {}
    explicit xamlFixedPageDeferred(cmnStringView partName)
        : xamlVisual(xamlNodeType::FixedPageDeferred), partName_(partName) {}

    const cmnString& partName() const { return partName_; }
    // Null when it stands for a part.
    const Layer_t* layer() const { return layer_.make ? &layer_ : nullptr; }

    std::unique_ptr<xamlNode> clone() const override { return std::make_unique<xamlFixedPageDeferred>(*this); }
    void draw(const cmnRect_t&, xamlStDraw&, gphBitmap*, gphBitmap&) override {}
    // Always fails: there is nothing to write yet.
    void write(xamlStWrite& state) override;

private:
    xamlRenderFlags contentFlags(bool) override { return {}; }

    cmnString partName_;
    Layer_t layer_;
};
