#pragma once

#include <span>

#include "xaml/brush/xamlImageBrush.h"
#include "xaml/brush/xamlSolidColorBrush.h"
#include "xaml/brush/xamlVisualBrush.h"
#include "xaml/path/xamlPath.h"
#include "xaml/text/xamlGlyphs.h"
#include "xaml/xamlAnchor.h"
#include "xaml/xamlCanvas.h"
#include "xaml/xamlFixedPage.h"
#include "xaml/xamlMatrix.h"
#include "xaml/xamlResourceDictionary.h"

class xmlReader;

// Makes nodes, from markup or from values. It has no state.
class xamlFactory {
public:
    // Each answers null, with the reason in the job's log, for bad markup. With `headerOnly` reading stops after the
    // FixedPage start tag.
    static std::unique_ptr<xamlFixedPage> parseFixedPage(xmlReader& reader, opcPart& part, bool headerOnly = false,
                                                         uint64_t* bytes = nullptr);
    static std::unique_ptr<xamlResourceDictionary> parseResourceDictionary(xmlReader& reader, opcPart& part,
                                                                           uint64_t* bytes);

    // A matrix argument that is null or the identity gives no transform.
    static xamlRef<xamlMatrix> newTransform(const cmnMatrix_t* matrix);

    static std::unique_ptr<xamlAnchor> newAnchor(std::span<xamlVisual* const> members);
    static std::unique_ptr<xamlCanvas> newCanvas(const cmnMatrix_t* matrix = nullptr, const cmnRectF_t* clip = nullptr,
                                                 float opacity = 1);
    static std::unique_ptr<xamlFixedPage> newFixedPage(float width, float height);
    static std::unique_ptr<xamlMatrix> newMatrix(const cmnMatrix_t& matrix);
    // Local when `part` is null.
    static std::unique_ptr<xamlResourceDictionary> newResourceDictionary(opcPart* part = nullptr);
    static std::unique_ptr<xamlSolidColorBrush> newSolidColorBrush(const xamlColor_t& color, float opacity = 1);
    static std::unique_ptr<xamlImageBrush> newImageBrush(const cmnRectF_t& viewbox, const cmnRectF_t& viewport,
                                                         xpsImage& image, xpsProfile* profile = nullptr,
                                                         xamlTileMode tileMode = xamlTileMode::None,
                                                         const cmnMatrix_t* matrix = nullptr, float opacity = 1);
    // Without a visual: see setVisual(). With a key it is a resource.
    static std::unique_ptr<xamlVisualBrush> newVisualBrush(const cmnRectF_t& viewbox, const cmnRectF_t& viewport,
                                                           xamlTileMode tileMode = xamlTileMode::None,
                                                           const cmnMatrix_t* matrix = nullptr, float opacity = 1,
                                                           std::optional<cmnStringView> key = std::nullopt);

    static std::unique_ptr<xamlGeometry> newGeometry(const xamlGeomView_t& figures, xamlFillRule fillRule);
    static std::unique_ptr<xamlGeometry> newGeometryEmpty();
    static std::unique_ptr<xamlGeometry> newGeometryRect(const cmnRectF_t& rect);
    static std::unique_ptr<xamlGeometry> newGeometryRects(std::span<const cmnRectF_t> rects, xamlFillRule fillRule);

    // `text` is a UnicodeString: a leading "{}" is an escape. The origin is the start of the baseline.
    static std::unique_ptr<xamlGlyphs> newGlyphsFrom(cmnStringView text, xpsFont& font, float emSize,
                                                     xamlRef<xamlBrush> fill, cmnPoint_t origin, float opacity = 1,
                                                     gphFontStrikeStyle style = {},
                                                     const cmnMatrix_t* matrix = nullptr);
    static std::unique_ptr<xamlGlyphs> newGlyphs(cmnStringView text, xpsFont& font, float emSize,
                                                 const xamlColor_t& fill, cmnPoint_t origin, float opacity = 1,
                                                 gphFontStrikeStyle style = {}, const cmnMatrix_t* matrix = nullptr);
    // Outlined with a line one unit wide, and never emboldened.
    static std::unique_ptr<xamlGlyphs> newGlyphsStroked(cmnStringView text, xpsFont& font, float emSize,
                                                        const xamlColor_t& stroke, cmnPoint_t origin, float opacity = 1,
                                                        gphFontStrikeStyle style = {},
                                                        const cmnMatrix_t* matrix = nullptr);

    // A colour that is null gives no brush.
    static std::unique_ptr<xamlPath> newPath(xamlRef<xamlGeometry> geometry, const xamlColor_t* fill,
                                             const xamlColor_t* stroke = nullptr, float thickness = 1,
                                             float opacity = 1, const cmnMatrix_t* matrix = nullptr,
                                             float dashOffset = 0, std::span<const float> dashes = {});
    static std::unique_ptr<xamlPath> newPathRectFull(const cmnRectF_t& rect, const xamlColor_t* fill,
                                                     const xamlColor_t* stroke = nullptr, float thickness = 1,
                                                     float opacity = 1, const cmnMatrix_t* matrix = nullptr,
                                                     float dashOffset = 0, std::span<const float> dashes = {});
    static std::unique_ptr<xamlPath> newPathFilled(xamlRef<xamlGeometry> geometry, xamlRef<xamlBrush> fill,
                                                   xamlRef<xamlGeometry> clip = nullptr,
                                                   xamlRef<xamlBrush> opacityMask = nullptr, float opacity = 1,
                                                   xamlRef<xamlMatrix> transform = nullptr);
    static std::unique_ptr<xamlPath> newPathStroked(xamlRef<xamlGeometry> geometry, xamlRef<xamlBrush> fill,
                                                    xamlRef<xamlBrush> stroke, float thickness, float opacity = 1,
                                                    const cmnMatrix_t* matrix = nullptr);
    static std::unique_ptr<xamlPath> newPathRect(const cmnRectF_t& rect, xamlRef<xamlBrush> fill,
                                                 xamlRef<xamlBrush> stroke = nullptr, float thickness = 1,
                                                 float opacity = 1, const cmnMatrix_t* matrix = nullptr);
    // No brushes; the source's opacity and SnapsToDevicePixels, and a copy of its geometry or an empty one.
    static std::unique_ptr<xamlPath> newPathCopy(const xamlPath& source, bool copyGeometry);
    // Copies of the given nodes, each of which may be null, with the source's opacity and stroke style.
    static std::unique_ptr<xamlPath> newPathFrom(const xamlPath& source, const xamlGeometry* geometry,
                                                 const xamlBrush* fill, const xamlBrush* stroke);
};
