// Reading and writing PathGeometry, PathFigure and the segment elements.
#include "xaml/markup/xamlAttribute.h"
#include "xaml/markup/xamlKeywords.h"
#include "xaml/markup/xamlStWrite.h"
#include "xaml/path/xamlAbbrSyntax.h"
#include "xaml/path/xamlGeometry.h"

namespace {

// Errors in figures and segments are reported under this name, whichever of the handlers below
// finds them.
constexpr const char* kBeginElement = "xamlFactory::beginElement";

// Serves both directions: ParseFillRule() looks up the text and write() the value, so the two
// cannot drift apart.
constexpr xamlKeyword_t<xamlFillRule> kFillRules[] = {{u"EvenOdd", xamlFillRule::EvenOdd},
                                                      {u"NonZero", xamlFillRule::NonZero}};
constexpr xamlKeyword_t<bool> kSweepIsClockwise[] = {{u"Clockwise", true}, {u"Counterclockwise", false}};

// The initial values are what an absent attribute means. write() leaves out a fill rule of EvenOdd
// on the strength of the default here, so the two have to change together.
struct GeometryAttrs {
    xamlGeomData_t figures;
    xamlFillRule fillRule = xamlFillRule::EvenOdd;
    xamlRef<xamlMatrix> transform;
    std::optional<cmnStringView> key;
};

using G = xamlAttributes_t<GeometryAttrs>;
// Each row ties an attribute to the member it fills and the function that parses it. Figures is
// parsed by way of the figures in the parse state, which is why Parse() clears them afterwards.
constexpr xamlAttribute_t kGeometryTable[] = {
    G::Optional<&GeometryAttrs::figures, xamlGeometry::ParseAbbrGeom>(u"Figures"),
    G::Optional<&GeometryAttrs::fillRule, xamlGeometry::ParseFillRule>(u"FillRule"),
    G::Optional<&GeometryAttrs::transform, xamlMatrix::ParseRscRefMatrix>(u"Transform"),
    G::Key(),
};

// writeFigure() omits IsClosed and IsFilled when they equal these defaults.
struct FigureAttrs {
    bool closed = false;
    cmnPoint_t start;
    bool filled = true;
};

using F = xamlAttributes_t<FigureAttrs>;
constexpr xamlAttribute_t kFigureTable[] = {
    F::Optional<&FigureAttrs::closed, xamlAttribute_t::ParseBoolean>(u"IsClosed"),
    F::Required<&FigureAttrs::start, xamlAttribute_t::ParsePoint>(u"StartPoint"),
    F::Optional<&FigureAttrs::filled, xamlAttribute_t::ParseBoolean>(u"IsFilled"),
};

// Shared by both segment tables. The poly segments use only `stroked`, as their points go straight
// into the parse state; the other members are for arcs.
struct SegmentAttrs {
    bool stroked = true;
    cmnPoint_t end, size;
    float rotation = 0;
    bool large = false;
    bool clockwise = false;
};

// Appends to the open segment.
void ParseSegPoints(xamlStParse& state, cmnStringView value) {
    // `rest` shrinks as pairs are taken off it, while `value` stays whole for the error message.
    // Space is skipped after each pair too, so "1,2 3,4 " gives two points and its trailing space
    // ends the loop instead of failing.
    cmnStringView rest = value;
    for (xamlSkipSpace(rest); !rest.empty(); xamlSkipSpace(rest)) {
        cmnPoint_t point;
        if (!xamlAttribute_t::_ParsePair(rest, point)) {
            state.fail("xamlSegment_t::ParseSegPoints", "Bad point format; val: %ls", value);
        }
        state.figures.newPoint(point);
    }
}

void ParseSegArcSweep(xamlStParse& state, cmnStringView value, bool& clockwise) {
    clockwise =
        xamlParseKeyword(kSweepIsClockwise, state, value, "xamlArcSegment_t::ParseSegArcSweep", "sweep direction");
}

using S = xamlAttributes_t<SegmentAttrs>;
constexpr xamlAttribute_t kIsStroked = S::Optional<&SegmentAttrs::stroked, xamlAttribute_t::ParseBoolean>(u"IsStroked");
// Points has no member to fill: its parser appends to the segment that ParseSegment() has opened
// before reading the table.
constexpr xamlAttribute_t kPolyTable[] = {S::Required<nullptr, ParseSegPoints>(u"Points"), kIsStroked};
constexpr xamlAttribute_t kArcTable[] = {
    S::Required<&SegmentAttrs::end, xamlAttribute_t::ParsePoint>(u"Point"),
    S::Required<&SegmentAttrs::size, xamlAttribute_t::ParsePointGEZero>(u"Size"),
    S::Required<&SegmentAttrs::rotation, xamlAttribute_t::ParseDouble>(u"RotationAngle"),
    S::Required<&SegmentAttrs::large, xamlAttribute_t::ParseBoolean>(u"IsLargeArc"),
    S::Required<&SegmentAttrs::clockwise, ParseSegArcSweep>(u"SweepDirection"),
    kIsStroked,
};

constexpr uint8_t flagIf(bool on, uint32_t flag) { return on ? uint8_t(flag) : 0; }

// Relies on the segment elements following PathFigure in xamlNodeType in the order of
// xamlSegmentKind, so that adding the two numbers gives the element.
constexpr xamlNodeType elementOf(xamlSegmentKind kind) {
    return xamlNodeType(uint8_t(xamlNodeType::PathFigure) + uint8_t(kind));
}
// Stops the build if a change to either enumeration shifts one of these two kinds away from its
// element.
static_assert(elementOf(xamlSegmentKind::Arc) == xamlNodeType::ArcSegment &&
              elementOf(xamlSegmentKind::PolyQuadraticBezier) == xamlNodeType::PolyQuadraticBezierSegment);

// The first of `points` is where the segment starts, which the markup leaves implicit. An arc
// keeps its size at index 1 and its end at index 2. The attributes are gathered first, and
// emptyElement() then writes the element that carries them.
void writeSegment(xamlStWrite& state, const xamlGeomSegment_t& segment, std::span<const xamlGeomPoint_t> points) {
    if (segment.isArc()) {
        state.addPoint(u"Point", points[2]);
        state.addPoint(u"Size", points[1]);
        state.addFloat(u"RotationAngle", segment.rotation());
        state.addBool(u"IsLargeArc", segment.has(xamlGeomSegment_t::kLargeArc));
        state.addString(u"SweepDirection",
                        xamlKeywordText(kSweepIsClockwise, segment.has(xamlGeomSegment_t::kClockwise)));
    }
    // True is the default when reading, so only false has to be written.
    if (!segment.isStroked()) {
        state.addBool(u"IsStroked", false);
    }
    if (!segment.isArc()) {
        cmnString text;
        // Skips the start point, which belongs to the figure or to the segment before; written
        // out, it would come back as an extra point.
        xamlWritePoints(text, points.subspan(1));
        state.addString(u"Points", std::move(text));
    }
    state.emptyElement(elementOf(segment.kind));
}

void writeFigure(xamlStWrite& state, const xamlGeomView_t& geometry, const xamlGeomFigure_t& figure) {
    // A figure that has only a start point leaves no element behind.
    if (figure.segmentCount == 0) {
        return;
    }
    if (figure.isClosed()) {
        state.addBool(u"IsClosed", true);
    }
    if (!figure.isFilled()) {
        state.addBool(u"IsFilled", false);
    }
    // The first point of a figure is its start, and the segments below leave it out of their own
    // points.
    state.addPoint(u"StartPoint", geometry.pointsOf(figure).front());
    state.begin(xamlNodeType::PathFigure);
    for (const xamlGeomSegment_t& segment : geometry.segmentsOf(figure)) {
        writeSegment(state, segment, geometry.pointsOf(segment));
    }
    state.end(xamlNodeType::PathFigure);
}

// `prefix` goes in front of the figures and may carry the fill rule. Without figures no attribute
// is added at all, not even the prefix.
void addAbbr(xamlStWrite& state, cmnStringView name, const xamlGeomView_t& geometry, cmnString prefix) {
    if (geometry.empty()) {
        return;
    }
    xamlWriteAbbr(prefix, geometry);
    state.addString(name, std::move(prefix));
}

}  // namespace

std::unique_ptr<xamlNode> xamlGeometry::Parse(xamlStParse& state, const xmlAttributes& attributes, bool inDictionary) {
    constexpr const char* kFunction = "xamlGeometry::Parse";
    GeometryAttrs attrs = G::read(kGeometryTable, state, attributes, kFunction);
    state.checkKey(kFunction, xamlNodeType::PathGeometry, inDictionary, attrs.key);
    // A Figures attribute has left its figures here, and `attrs` holds its own copy. Child
    // elements gather in the same place and must start from nothing.
    state.figures.clear();
    return xamlMakeNode<xamlGeometry>(attrs.key, std::move(attrs.figures), attrs.fillRule, std::move(attrs.transform));
}

void xamlGeometry::BeginFigure(xamlStParse& state, const xmlAttributes& attributes) {
    // The geometry stays empty until End(), so several PathFigure children pass this test. It
    // fails only when a Figures attribute has already supplied the data.
    if (!static_cast<xamlGeometry&>(state.topNode()).empty()) {
        state.fail(kBeginElement, "Geometry already has figure data");
    }
    const FigureAttrs attrs = F::read(kFigureTable, state, attributes, kBeginElement);
    state.figures.beginFigure(
        attrs.start, flagIf(attrs.closed, xamlGeomFigure_t::kClosed) | flagIf(attrs.filled, xamlGeomFigure_t::kFilled));
}

void xamlGeometry::EndFigure(xamlStParse& state) { state.figures.endFigure(); }

void xamlGeometry::ParseSegment(xamlStParse& state, const xmlAttributes& attributes, xamlSegmentKind kind) {
    if (kind == xamlSegmentKind::Arc) {
        const SegmentAttrs arc = S::read(kArcTable, state, attributes, kBeginElement);
        const uint8_t flags = flagIf(arc.stroked, xamlGeomSegment_t::kStroked) |
                              flagIf(arc.large, xamlGeomSegment_t::kLargeArc) |
                              flagIf(arc.clockwise, xamlGeomSegment_t::kClockwise);
        // The size is passed as a point of the segment, ahead of the end point, and comes back at
        // index 1 in writeSegment().
        state.figures.newArc(arc.size, arc.rotation, flags, arc.end);
        return;
    }
    // The segment must be open before the attributes are read, because ParseSegPoints() appends to
    // it. Its flags start at 0, as IsStroked is not known until then.
    xamlGeomSegment_t& segment = state.figures.newSegment(kind, 0);
    segment.flags = flagIf(S::read(kPolyTable, state, attributes, kBeginElement).stroked, xamlGeomSegment_t::kStroked);
    // Points that do not make a whole curve are left out, but the next segment still starts at the last of them.
    segment.count -= (segment.count - 1) % xamlPointsPerPiece(kind);
}

void xamlGeometry::End(xamlStParse& state) {
    auto& geometry = static_cast<xamlGeometry&>(state.topNode());
    // Keeps the data of a Figures attribute, which the empty figures of the parse state would
    // otherwise replace.
    if (geometry.empty()) {
        geometry.setData(state.figures.view());
    }
}

void xamlGeometry::ParseFillRule(xamlStParse& state, cmnStringView value, xamlFillRule& out) {
    out = xamlParseKeyword(kFillRules, state, value, "xamlGeometry::ParseFillRule", "fill rule");
}

void xamlGeometry::ParseAbbrGeom(xamlStParse& state, cmnStringView value, xamlGeomData_t& out) {
    // Tests whether a rule was given, not which one: naming the default rule is an error here as
    // well.
    if (xamlReadAbbr(state, value)) {
        state.fail("xamlGeometry::ParseAbbrGeom", "Abbreviated geometry cannot specify fill rule");
    }
    // Takes a copy, as the parse state uses its figures again for the next geometry.
    out = xamlGeomData_t(state.figures.view());
}

void xamlGeometry::ParseRscRefAbbrGeomF(xamlStParse& state, cmnStringView value, xamlRef<xamlGeometry>& out) {
    constexpr const char* kFunction = "xamlGeometry::ParseRscRefAbbrGeomF";
    value = xamlTrim(value);
    if (!value.starts_with(u'{')) {
        // Unlike Figures, this syntax may name a fill rule, and EvenOdd holds when it does not.
        const xamlFillRule rule = xamlReadAbbr(state, value).value_or(xamlFillRule::EvenOdd);
        out = std::make_unique<xamlGeometry>(state.figures.view(), rule);
        return;
    }
    const cmnStringView key = state.referenceKey(kFunction, value);
    out = state.lookupGeometry(key);
    if (!out) {
        state.fail(cmnErrorCategory::Content, cmnErrorCode::Missing, kFunction,
                   "Failed to resolve named geometry; nm: %ls", key);
    }
}

void xamlGeometry::write(xamlStWrite& state) {
    // Figures that the abbreviated syntax can express become one attribute, which has to be added
    // before begin(). The others are written as child elements between begin() and end().
    const bool abbreviated = isAbbrExpressible();
    if (abbreviated) {
        addAbbr(state, u"Figures", data(), {});
    }
    if (fillRule_ != xamlFillRule::EvenOdd) {
        state.addString(u"FillRule", xamlKeywordText(kFillRules, fillRule_));
    }
    state.addIfAttribute(u"Transform", transform_.get());
    state.addKey(*this);
    state.begin(xamlNodeType::PathGeometry);
    if (!abbreviated) {
        for (const xamlGeomFigure_t& figure : data().figures) {
            writeFigure(state, data(), figure);
        }
    }
    state.end(xamlNodeType::PathGeometry);
}

// A transform has no place in the abbreviated syntax and is not written here, so hasAttrSyntax()
// must hold before this is called.
void xamlGeometry::writeAttr(xamlStWrite& state, cmnStringView name) {
    if (isResource()) {
        state.addRscRef(name, *this);
    } else if (empty()) {
        state.addString(name, u"M 0,0");  // no figure; without the attribute, a clip would hide nothing
    } else {
        addAbbr(state, name, data(), fillRule_ == xamlFillRule::EvenOdd ? u"" : u"F1 ");
    }
}
