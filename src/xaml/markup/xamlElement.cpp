/*
 * Holds the constant table of the markup's elements, one row for each element type, and the
 * lookups into it. The small constexpr builders fill in rows that follow a pattern, and the other
 * rows are written out. The parser finds a row by name at a start tag, checks the element's place
 * against its kind, content, owner and role, and then calls the row's parse, begin and end
 * functions. The table is never changed, so pointers and references to its rows stay valid for the
 * whole run.
 */
#include "xaml/markup/xamlElement.h"

#include <algorithm>

#include "xaml/brush/xamlGradientBrush.h"
#include "xaml/brush/xamlImageBrush.h"
#include "xaml/brush/xamlSolidColorBrush.h"
#include "xaml/brush/xamlVisualBrush.h"
#include "xaml/path/xamlPath.h"
#include "xaml/text/xamlGlyphs.h"
#include "xaml/xamlCanvas.h"
#include "xaml/xamlMatrix.h"

namespace {

using enum xamlNodeType;
using Kind = xamlKind;
using Role = xamlRole;

// Gives the kind of child that a property element for this slot accepts, which mayStandHere later
// compares with the child's own kind.
constexpr Kind contentOf(Role role) {
    switch (role) {
        case Role::Transform: return Kind::Matrix;
        case Role::Clip:
        case Role::Data: return Kind::Geometry;
        case Role::Visual: return Kind::Visual;
        case Role::Resources: return Kind::Dictionary;
        // Fill, Stroke and OpacityMask end up here. A new role that holds something other than a
        // brush needs its own case, or its property would accept brushes.
        default: return Kind::Brush;
    }
}

// The row has no parse or begin, so a property element makes no node and the owner's node stays
// the top one. Path.Fill, for example, gets content Brush, owner Path and role Fill, and its child
// goes into the Fill slot of the Path.
constexpr xamlElement_t property(xamlNodeType type, cmnStringView name, xamlNodeType owner, Role role) {
    return {
        .type = type, .name = name, .kind = Kind::Property, .content = contentOf(role), .owner = owner, .role = role};
}

// The segment kind is a template argument because begin is a plain function pointer and cannot
// carry it; each kind gets its own instantiation.
template <xamlSegmentKind SegmentKind>
constexpr xamlElement_t segment(xamlNodeType type, cmnStringView name) {
    return {.type = type, .name = name, .kind = Kind::Segment, .begin = xamlGeometry::BeginSegment<SegmentKind>};
}

// Leaves the role empty: stops have no slot, more than one is allowed, and a second list is
// detected through Open::hasStops instead.
constexpr xamlElement_t stopList(xamlNodeType type, cmnStringView name, xamlNodeType owner) {
    return {.type = type, .name = name, .kind = Kind::Property, .content = Kind::Stop, .owner = owner};
}

// The parser makes the nodes of FixedPage and ResourceDictionary itself.
constexpr xamlElement_t kElements[] = {
    {.type = FixedPage, .name = u"FixedPage", .kind = Kind::Page, .content = Kind::Visual},
    property(FixedPageResources, u"FixedPage.Resources", FixedPage, Role::Resources),

    {.type = Canvas, .name = u"Canvas", .kind = Kind::Visual, .parse = xamlCanvas::Parse, .content = Kind::Visual},
    property(CanvasResources, u"Canvas.Resources", Canvas, Role::Resources),
    property(CanvasRenderTransform, u"Canvas.RenderTransform", Canvas, Role::Transform),
    property(CanvasClip, u"Canvas.Clip", Canvas, Role::Clip),
    property(CanvasOpacityMask, u"Canvas.OpacityMask", Canvas, Role::OpacityMask),

    {.type = Path, .name = u"Path", .kind = Kind::Visual, .parse = xamlPath::Parse},
    property(PathRenderTransform, u"Path.RenderTransform", Path, Role::Transform),
    property(PathClip, u"Path.Clip", Path, Role::Clip),
    property(PathOpacityMask, u"Path.OpacityMask", Path, Role::OpacityMask),
    property(PathFill, u"Path.Fill", Path, Role::Fill),
    property(PathStroke, u"Path.Stroke", Path, Role::Stroke),
    property(PathData, u"Path.Data", Path, Role::Data),

    {.type = PathGeometry,
     .name = u"PathGeometry",
     .kind = Kind::Geometry,
     .parse = xamlGeometry::Parse,
     .end = xamlGeometry::End,
     .content = Kind::Figure},
    property(PathGeometryTransform, u"PathGeometry.Transform", PathGeometry, Role::Transform),
    {.type = PathFigure,
     .name = u"PathFigure",
     .kind = Kind::Figure,
     .begin = xamlGeometry::BeginFigure,
     .end = xamlGeometry::EndFigure,
     .content = Kind::Segment},
    segment<xamlSegmentKind::Arc>(ArcSegment, u"ArcSegment"),
    segment<xamlSegmentKind::PolyBezier>(PolyBezierSegment, u"PolyBezierSegment"),
    segment<xamlSegmentKind::PolyLine>(PolyLineSegment, u"PolyLineSegment"),
    segment<xamlSegmentKind::PolyQuadraticBezier>(PolyQuadraticBezierSegment, u"PolyQuadraticBezierSegment"),

    {.type = Glyphs, .name = u"Glyphs", .kind = Kind::Visual, .parse = xamlGlyphs::Parse},
    property(GlyphsRenderTransform, u"Glyphs.RenderTransform", Glyphs, Role::Transform),
    property(GlyphsClip, u"Glyphs.Clip", Glyphs, Role::Clip),
    property(GlyphsOpacityMask, u"Glyphs.OpacityMask", Glyphs, Role::OpacityMask),
    property(GlyphsFill, u"Glyphs.Fill", Glyphs, Role::Fill),

    {.type = SolidColorBrush, .name = u"SolidColorBrush", .kind = Kind::Brush, .parse = xamlSolidColorBrush::Parse},

    {.type = ImageBrush, .name = u"ImageBrush", .kind = Kind::Brush, .parse = xamlImageBrush::Parse},
    property(ImageBrushTransform, u"ImageBrush.Transform", ImageBrush, Role::Transform),

    {.type = VisualBrush, .name = u"VisualBrush", .kind = Kind::Brush, .parse = xamlVisualBrush::Parse},
    property(VisualBrushTransform, u"VisualBrush.Transform", VisualBrush, Role::Transform),
    property(VisualBrushVisual, u"VisualBrush.Visual", VisualBrush, Role::Visual),

    {.type = LinearGradientBrush,
     .name = u"LinearGradientBrush",
     .kind = Kind::Brush,
     .parse = xamlLinearGradientBrush::Parse,
     .end = xamlGradientBrush::End},
    property(LinearGradientBrushTransform, u"LinearGradientBrush.Transform", LinearGradientBrush, Role::Transform),
    stopList(LinearGradientBrushGradientStops, u"LinearGradientBrush.GradientStops", LinearGradientBrush),

    {.type = RadialGradientBrush,
     .name = u"RadialGradientBrush",
     .kind = Kind::Brush,
     .parse = xamlRadialGradientBrush::Parse,
     .end = xamlGradientBrush::End},
    property(RadialGradientBrushTransform, u"RadialGradientBrush.Transform", RadialGradientBrush, Role::Transform),
    stopList(RadialGradientBrushGradientStops, u"RadialGradientBrush.GradientStops", RadialGradientBrush),

    {.type = GradientStop, .name = u"GradientStop", .kind = Kind::Stop, .begin = xamlGradientBrush::BeginStop},

    {.type = MatrixTransform, .name = u"MatrixTransform", .kind = Kind::Matrix, .parse = xamlMatrix::Parse},
    {.type = ResourceDictionary, .name = u"ResourceDictionary", .kind = Kind::Dictionary},
};

// Row i has to describe the enumerator with value i, because xamlElementOf indexes without
// searching. A new element needs its enumerator and its row at the same position, with
// ResourceDictionary kept last.
static_assert(std::size(kElements) == size_t(ResourceDictionary) + 1 &&
                  std::ranges::is_sorted(kElements, {}, &xamlElement_t::type),
              "the table is indexed by element");

// Node types with values after ResourceDictionary have no row, so callers that may hold one have
// to ask here before indexing.
bool isElement(xamlNodeType type) { return size_t(type) < std::size(kElements); }

}  // namespace

// Does no range check: the type must have a row. xamlElementName and xamlKindOf test this first.
const xamlElement_t& xamlElementOf(xamlNodeType type) { return kElements[size_t(type)]; }

// Compares the whole name exactly, so case matters, and walks the table from the start. Property
// elements are found under their dotted name, such as "Path.Fill".
const xamlElement_t* xamlFindElement(cmnStringView name) {
    const xamlElement_t* found = std::ranges::find(kElements, name, &xamlElement_t::name);
    return found == std::end(kElements) ? nullptr : found;
}

// Empty for a type without a row, so it can be called for any node.
cmnStringView xamlElementName(xamlNodeType element) {
    return isElement(element) ? xamlElementOf(element).name : cmnStringView();
}

// A type without a row counts as a Visual.
xamlKind xamlKindOf(xamlNodeType type) { return isElement(type) ? xamlElementOf(type).kind : Kind::Visual; }
