#pragma once

#include "render/color/xpsProfile.h"
#include "xaml/brush/xamlTiledBrush.h"
#include "xaml/passes/xamlStOptimize.h"

class gphImage;
class xpsImage;

// What ImageSource names. A brush holds one reference on each part.
struct xamlImageSource_t {
    xpsImage* image = nullptr;
    xpsProfile* profile = nullptr;  // takes the place of the image's own
};

// Paints an image part. To be optimised and drawn, the part must be a gphImage.
class xamlImageBrush : public xamlTiledBrush {
public:
    xamlImageBrush(xamlTiledAttrs_t&& attrs, const xamlImageSource_t& source);
    xamlImageBrush(const xamlImageBrush& other);
    ~xamlImageBrush() override;

    static std::unique_ptr<xamlNode> Parse(xamlStParse& state, const xmlAttributes& attributes, bool inDictionary);
    // A part name, or "{ColorConvertedBitmap image profile}".
    static void ParseImageUri(xamlStParse& state, cmnStringView value, xamlImageSource_t& out);

    // Replaces each ImageBrush of a node whose tiles are too small to print by the average colour of its image.
    static void OptiPrepareImages(xamlStOptimize& walker, xamlStOptimize::iterator& position);

    xpsImage& image() const { return *image_; }
    xpsProfile* profile() const { return profile_.get(); }

    std::unique_ptr<xamlNode> clone() const override { return std::make_unique<xamlImageBrush>(*this); }
    void forEachPart(const std::function<void(opcPart&)>& visit) const override;
    xamlRenderFlags renderFlags(bool recompute) override;
    cmnRectF_t bounds(const cmnMatrix_t& matrix, const cmnRectF_t& clip) override;
    bool mustConvert(const cfgBase& config) const override;
    void write(xamlStWrite& state) override;
    void draw(const cmnRect_t& area, xamlStDraw& state, gphBitmap& coverage, const gphBitmap* opacityMask,
              float opacity, gphBitmap& target, gphHints& hints) override;

private:
    class Painter;

    gphImage& pixels() const;
    // The box, under `matrix`, of the part of the Viewport for which the image has pixels.
    cmnRectF_t mapCovered(const cmnMatrix_t& matrix) const;
    xamlRef<xamlBrush> tinyTileReplacement(const xamlStOptimize& walker, const cmnMatrix_t& matrix) const;

    opcPartRef<xpsImage> image_;
    opcPartRef<xpsProfile> profile_;
};
