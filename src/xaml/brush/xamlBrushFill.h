// How the brushes that have pixels of their own get them into a band.
#pragma once

#include "xaml/xamlStDraw.h"

class xamlTiledBrush;

// One call of xamlBrush::draw.
struct xamlBrushFill_t {
    cmnRect_t area;
    xamlStDraw& state;
    gphBitmap& coverage;
    const gphBitmap* opacityMask;
    float opacity;
    gphBitmap& target;
    gphHints& hints;

    bool isBlended() const { return opacity != 1 || opacityMask; }
    void paintNothing() const { coverage.clear(false); }

    // The format in which pixels are prepared for the target: whole bytes, and not yet halftoned.
    const gphFormat_t& workingFormat(bool withTags) const;

    // Paints `pixels`, which lie within the area, where both `painted` and the coverage are set, and leaves only those
    // in the coverage. Opacity applies only to a target with alpha. Throws the given text when the output fails.
    void drawTexture(gphBitmap& pixels, const gphBitmap& painted, const char* function = "xamlImageBrush::draw",
                     const char* failure = "Texture creation failed") const;
    // The same where all of `pixels` is painted. The coverage stays as it is.
    void paintTexture(gphBitmap& pixels, const char* function, const char* failure) const;
};

// Blank pixels over a rectangle, in memory for a scope, with the mask of those that have been painted since.
struct xamlBrushSheet_t {
    xamlBrushSheet_t(xamlStDraw& state, const gphFormat_t& format, const cmnRect_t& rect);

    gphBitmapManaged pixels;
    gphBitmapFeral painted;
};

// Gathers the tiles of one fill, so that they are converted, halftoned and blended in one piece, however many there
// are.
class xamlMosaic {
public:
    // Where turned tiles overlap, the earlier one shows. The first is the Viewport's own, if that meets the area; no
    // other shows inside the Viewport, even where that one is blank.
    xamlMosaic(const xamlBrushFill_t& fill, const gphFormat_t& format, const xamlTiledBrush& brush);

    // Takes the pixels of `tile` that are set in `mask`, of the same rectangle; none of the area's lie outside `reach`.
    // Colour must be premultiplied.
    void add(const gphBitmap& tile, const gphBitmap& mask, const cmnRect_t& reach);
    void draw();

private:
    const xamlBrushFill_t& fill_;
    xamlBrushSheet_t sheet_;
    gphBitmapFeral fresh_;
    const bool tilesOverlap_;
    std::unique_ptr<gphBitmap> viewport_;
    bool isFirst_ = true;
};
