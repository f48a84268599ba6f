/*
 * Turns the markup of linear and radial gradient brushes into nodes and writes such nodes back as
 * markup. Parse reads the element's attributes through a table into a record and builds the brush
 * from it, BeginStop then appends one stop at a time, and End reports a brush that got none. Both
 * find the brush as the top node of the parse state, so it has to stay there until its element
 * ends. Later, applyTransform sets baked_, without which renderFlags does not report gray.
 */
#include "xaml/brush/xamlGradientBrush.h"

#include "xaml/markup/xamlAttribute.h"
#include "xaml/markup/xamlKeywords.h"
#include "xaml/markup/xamlStWrite.h"

namespace {

// The keyword tables serve both directions: the Parse functions look a value up by its text, and
// write() looks the text up by its value. A new mode needs just one row for both.
constexpr xamlKeyword_t<xamlSpreadMethod> kSpreadMethods[] = {
    {u"Pad", xamlSpreadMethod::Pad},
    {u"Reflect", xamlSpreadMethod::Reflect},
    {u"Repeat", xamlSpreadMethod::Repeat},
};
constexpr xamlKeyword_t<xamlInterpolation> kInterpolations[] = {
    {u"SRgbLinearInterpolation", xamlInterpolation::SRgbLinear},
    {u"ScRgbLinearInterpolation", xamlInterpolation::ScRgbLinear},
};
// The value true only gives write() something to find the text by; no brush stores a mapping mode.
constexpr xamlKeyword_t<bool> kMappingIsAbsolute[] = {{u"Absolute", true}};

using S = xamlAttributes_t<xamlGradientStop_t>;
constexpr xamlAttribute_t kStopTable[] = {
    S::Required<&xamlGradientStop_t::color, xamlColor_t::ParseColor>(u"Color"),
    S::Required<&xamlGradientStop_t::offset, xamlAttribute_t::ParseDouble>(u"Offset"),
};

// The attributes of every gradient, followed by those of one kind.
template <class Attrs, class... Rows>
constexpr std::array<xamlAttribute_t, 6 + sizeof...(Rows)> gradientTable(Rows... own) {
    using A = xamlAttributes_t<Attrs>;
    // These six shared rows are the 6 in the array's size: a linear table has 6 + 2 = 8 rows, a
    // radial one 6 + 4 = 10. A shared row added here needs that number raised too. MappingMode is
    // required but has no member to go to, hence the nullptr.
    return {A::template Optional<&Attrs::opacity, xamlAttribute_t::ParseZeroOne>(u"Opacity"),
            A::template Optional<&Attrs::transform, xamlMatrix::ParseRscRefMatrix>(u"Transform"),
            A::template Optional<&Attrs::interpolation, xamlGradientBrush::ParseClrIntMode>(u"ColorInterpolationMode"),
            A::template Optional<&Attrs::spread, xamlGradientBrush::ParseSpreadMethod>(u"SpreadMethod"),
            A::template Required<nullptr, xamlGradientBrush::ParseMappingMode>(u"MappingMode"),
            A::Key(),
            own...};
}

using Linear = xamlLinearGradientBrush::Attrs;
using L = xamlAttributes_t<Linear>;
constexpr auto kLinearTable =
    gradientTable<Linear>(L::Required<&Linear::start, xamlAttribute_t::ParsePoint>(u"StartPoint"),
                          L::Required<&Linear::end, xamlAttribute_t::ParsePoint>(u"EndPoint"));

using Radial = xamlRadialGradientBrush::Attrs;
using R = xamlAttributes_t<Radial>;
constexpr auto kRadialTable =
    gradientTable<Radial>(R::Required<&Radial::center, xamlAttribute_t::ParsePoint>(u"Center"),
                          R::Required<&Radial::origin, xamlAttribute_t::ParsePoint>(u"GradientOrigin"),
                          R::Required<&Radial::radiusX, xamlAttribute_t::ParseGEZero>(u"RadiusX"),
                          R::Required<&Radial::radiusY, xamlAttribute_t::ParseGEZero>(u"RadiusY"));

// The record lives only for this call. The brush's constructor takes the transform out of it, so
// attrs.transform must not be read once the node is made.
template <class Brush>
std::unique_ptr<xamlNode> parseGradient(std::span<const xamlAttribute_t> table, xamlNodeType element,
                                        const char* function, xamlStParse& state, const xmlAttributes& attributes,
                                        bool inDictionary) {
    auto attrs = xamlAttributes_t<typename Brush::Attrs>::read(table, state, attributes, function);
    state.checkKey(function, element, inDictionary, attrs.key);
    return xamlMakeNode<Brush>(attrs.key, attrs);
}

}  // namespace

// The brush starts with no stops and with baked_ false. BeginStop or setStops has to supply stops
// before the brush can be drawn.
xamlGradientBrush::xamlGradientBrush(xamlNodeType type, xamlGradientAttrs_t& attrs)
    : xamlBrush(type),
      spread_(attrs.spread),
      interpolation_(attrs.interpolation),
      opacity_(attrs.opacity),
      transform_(std::move(attrs.transform)) {}

std::unique_ptr<xamlNode> xamlLinearGradientBrush::Parse(xamlStParse& state, const xmlAttributes& attributes,
                                                         bool inDictionary) {
    return parseGradient<xamlLinearGradientBrush>(kLinearTable, xamlNodeType::LinearGradientBrush,
                                                  "xamlLinearGradientBrush::Parse", state, attributes, inDictionary);
}

std::unique_ptr<xamlNode> xamlRadialGradientBrush::Parse(xamlStParse& state, const xmlAttributes& attributes,
                                                         bool inDictionary) {
    return parseGradient<xamlRadialGradientBrush>(kRadialTable, xamlNodeType::RadialGradientBrush,
                                                  "xamlRadialGradientBrush::Parse", state, attributes, inDictionary);
}

void xamlGradientBrush::ParseSpreadMethod(xamlStParse& state, cmnStringView value, xamlSpreadMethod& out) {
    out = xamlParseKeyword(kSpreadMethods, state, value, "xamlGradientBrush::ParseSpreadMethod", "spread method type");
}

void xamlGradientBrush::ParseClrIntMode(xamlStParse& state, cmnStringView value, xamlInterpolation& out) {
    out = xamlParseKeyword(kInterpolations, state, value, "xamlGradientBrush::ParseClrIntMode", "interpolation mode");
}

// Called for the check alone: the parsed value is dropped.
void xamlGradientBrush::ParseMappingMode(xamlStParse& state, cmnStringView value) {
    xamlParseKeyword(kMappingIsAbsolute, state, value, "xamlGradientBrush::ParseMappingMode", "mapping mode");
}

// The cast is unchecked, so the top node must be a gradient brush. Stops are kept in the order of
// the markup, out of range or not; that order decides which colour comes first where several share
// an offset.
void xamlGradientBrush::BeginStop(xamlStParse& state, const xmlAttributes& attributes) {
    xamlGradientStop_t stop;
    if (!S::parse(kStopTable, state, attributes, stop)) {
        state.fail("xamlFactory::beginElement", "Failed to parse GradientStop");
    }
    static_cast<xamlGradientBrush&>(state.topNode()).stops_.push_back(std::move(stop));
}

// Must run while the brush is still the top node. The ramp's sorting reads the first stop without
// asking whether there is one, so an empty list has to be caught here.
void xamlGradientBrush::End(xamlStParse& state) {
    if (static_cast<xamlGradientBrush&>(state.topNode()).stops_.empty()) {
        state.fail("xamlFactory::endElement", "Gradient brush has no stops");
    }
}

// A profile that several stops share is visited once for each of them.
void xamlGradientBrush::forEachPart(const std::function<void(opcPart&)>& visit) const {
    for (const xamlGradientStop_t& stop : stops_) {
        if (stop.color.profile) {
            visit(*stop.color.profile);
        }
    }
}

// The argument is ignored, because the flags are worked out from the stops on each call.
xamlRenderFlags xamlGradientBrush::renderFlags(bool) {
    using enum xamlRender;
    xamlRenderFlags stops;
    for (const xamlGradientStop_t& stop : stops_) {
        stops |= stop.color.renderFlags();
    }
    // Gray takes all three conditions. Stops without the Color flag still give Color before
    // applyTransform, and ScRgbLinear gives Color even after it.
    const bool isGray = baked_ && interpolation_ == xamlInterpolation::SRgbLinear && !stops.has(Color);
    xamlRenderFlags flags = (isGray ? Gray : Color) | (isLinear() ? LinearGradient : RadialGradient);
    // One translucent stop is enough, and so is an opacity of 0.5 over opaque stops.
    flags.set(Transparency, opacity_ != 1 || stops.has(Transparency));
    return flags;
}

// The matrix has to end in device pixels: paint() later adds no matrix of its own, and baked_ is
// set whatever is passed. The new transform is computed in full before it replaces the old one.
void xamlGradientBrush::applyTransform(const cmnMatrix_t& matrix) {
    transform_ = std::make_unique<xamlMatrix>(transformUnder(matrix));
    baked_ = true;
}

xamlNodeType xamlGradientBrush::stopsElement() const {
    return isLinear() ? xamlNodeType::LinearGradientBrushGradientStops : xamlNodeType::RadialGradientBrushGradientStops;
}

void xamlGradientBrush::write(xamlStWrite& state) {
    // Pad, SRgbLinear and an opacity of 1 are left out because xamlGradientAttrs_t starts with the
    // same values, so reading the markup again restores them. A default changed there must change
    // here too.
    if (spread_ != xamlSpreadMethod::Pad) {
        state.addString(u"SpreadMethod", xamlKeywordText(kSpreadMethods, spread_));
    }
    // Written even though it never varies, since the attribute table requires it.
    state.addString(u"MappingMode", xamlKeywordText(kMappingIsAbsolute, true));
    if (interpolation_ != xamlInterpolation::SRgbLinear) {
        state.addString(u"ColorInterpolationMode", xamlKeywordText(kInterpolations, interpolation_));
    }
    state.addIfAttribute(u"Transform", transform_.get());
    if (opacity_ != 1) {
        state.addFloat(u"Opacity", opacity_);
    }
    state.addKey(*this);
    writeGeometry(state);

    // The attributes of the brush are handed over before its element begins, and those of a stop
    // before its emptyElement. Anything added for the brush belongs above this line.
    state.begin(type());
    state.begin(stopsElement());
    for (const xamlGradientStop_t& stop : stops_) {
        state.addFloat(u"Offset", stop.offset);
        stop.color.write(state, u"Color");
        state.addLastRef();
        state.emptyElement(xamlNodeType::GradientStop);
    }
    state.end(stopsElement());
    state.end(type());
}

void xamlLinearGradientBrush::writeGeometry(xamlStWrite& state) const {
    state.addPoint(u"StartPoint", start_);
    state.addPoint(u"EndPoint", end_);
}

// The radii are held as a point, x for RadiusX and y for RadiusY.
void xamlRadialGradientBrush::writeGeometry(xamlStWrite& state) const {
    state.addPoint(u"Center", center_);
    state.addPoint(u"GradientOrigin", origin_);
    state.addFloat(u"RadiusX", radii_.x);
    state.addFloat(u"RadiusY", radii_.y);
}
