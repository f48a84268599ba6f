#pragma once

#include <cstdint>

#include "common/cmnFlags.h"
#include "common/cmnString.h"

// The elements of the page markup. A node carries the id of the element that it stands for.
enum class xamlNodeType : uint8_t {
    FixedPage,
    FixedPageResources,
    Canvas,
    CanvasResources,
    CanvasRenderTransform,
    CanvasClip,
    CanvasOpacityMask,
    Path,
    PathRenderTransform,
    PathClip,
    PathOpacityMask,
    PathFill,
    PathStroke,
    PathData,
    PathGeometry,
    PathGeometryTransform,
    PathFigure,
    ArcSegment,
    PolyBezierSegment,
    PolyLineSegment,
    PolyQuadraticBezierSegment,
    Glyphs,
    GlyphsRenderTransform,
    GlyphsClip,
    GlyphsOpacityMask,
    GlyphsFill,
    SolidColorBrush,
    ImageBrush,
    ImageBrushTransform,
    VisualBrush,
    VisualBrushTransform,
    VisualBrushVisual,
    LinearGradientBrush,
    LinearGradientBrushTransform,
    LinearGradientBrushGradientStops,
    RadialGradientBrush,
    RadialGradientBrushTransform,
    RadialGradientBrushGradientStops,
    GradientStop,
    MatrixTransform,
    ResourceDictionary,

    // Nodes that no element produces.
    Anchor = 42,
    FixedPageDeferred,
};

// The name in the markup, such as "Path.Fill".
cmnStringView xamlElementName(xamlNodeType element);

// What a node, or an element of the markup, can be used as.
enum class xamlKind : uint8_t { Page, Visual, Brush, Geometry, Matrix, Dictionary, Figure, Segment, Stop, Property };

xamlKind xamlKindOf(xamlNodeType type);

// The places at which one node refers to another.
enum class xamlRole : uint8_t { OpacityMask, Fill, Stroke, Transform, Clip, Data, Visual, Resources };

// What it takes to draw a node and all below it. The optimise passes and the band formats are chosen by these.
enum class xamlRender : uint16_t {
    Color = 0x1,
    Gray = 0x2,
    BlackWhite = 0x4,
    LinearGradient = 0x8,
    RadialGradient = 0x10,
    Stroke = 0x20,
    Transparency = 0x40,  // an opacity below 1, an opacity mask or alpha
    Beziers = 0x80,
    Arcs = 0x100,
    AppData = 0x200,    // content that is neither overlay nor watermark
    TinyTiles = 0x400,  // a VisualBrush that is to be replaced by its average colour
    Glyphs = 0x800,
    Image = 0x1000,
    SolidFill = 0x2000,
};
CMN_FLAGS(xamlRender)
using xamlRenderFlags = cmnFlags<xamlRender>;
