#include "xaml/brush/xamlGradientBrush.h"

#include "geometry/xamlVectorMath.h"
#include "xaml/brush/xamlGradientBands.h"
#include "xaml/markup/xamlAttribute.h"
#include "xaml/markup/xamlKeywords.h"
#include "xaml/markup/xamlStWrite.h"
#include "xaml/xamlFactory.h"

namespace {

constexpr xamlKeyword_t<xamlSpreadMethod> kSpreadMethods[] = {
    {u"Pad", xamlSpreadMethod::Pad},
    {u"Reflect", xamlSpreadMethod::Reflect},
    {u"Repeat", xamlSpreadMethod::Repeat},
};
constexpr xamlKeyword_t<xamlInterpolation> kInterpolations[] = {
    {u"SRgbLinearInterpolation", xamlInterpolation::SRgbLinear},
    {u"ScRgbLinearInterpolation", xamlInterpolation::ScRgbLinear},
};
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

template <class Brush>
std::unique_ptr<xamlNode> parseGradient(std::span<const xamlAttribute_t> table, xamlNodeType element,
                                        const char* function, xamlStParse& state, const xmlAttributes& attributes,
                                        bool inDictionary) {
    auto attrs = xamlAttributes_t<typename Brush::Attrs>::read(table, state, attributes, function);
    state.checkKey(function, element, inDictionary, attrs.key);
    return xamlMakeNode<Brush>(attrs.key, attrs);
}

// What can be seen of a node's box. Inside a tile, boxes know no other limit than the tile.
cmnRectF_t visiblePart(const xamlStOptimize& walker, const cmnRectF_t& box) {
    if (walker.tileBox()) {
        return box.intersected(*walker.tileBox());
    }
    return box.intersected(walker.deviceTransform.invert().transformRect(cmnRectF_t::from(walker.contentRect)));
}

// A thin line is drawn in whole pixels, and so reaches beyond the box that its thickness gave the Path.
cmnRectF_t withThinLine(const xamlStOptimize& walker, const cmnRectF_t& box, uint32_t deviceWidth) {
    if (deviceWidth == 0 || box.isEmpty()) {
        return box;
    }
    const cmnRectF_t pixels = xamlGrown(walker.deviceTransform.transformRect(box), float(deviceWidth));
    return walker.deviceTransform.invert().transformRect(pixels);
}

}  // namespace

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

void xamlGradientBrush::ParseMappingMode(xamlStParse& state, cmnStringView value) {
    xamlParseKeyword(kMappingIsAbsolute, state, value, "xamlGradientBrush::ParseMappingMode", "mapping mode");
}

void xamlGradientBrush::BeginStop(xamlStParse& state, const xmlAttributes& attributes) {
    xamlGradientStop_t stop;
    if (!S::parse(kStopTable, state, attributes, stop)) {
        state.fail("xamlFactory::beginElement", "Failed to parse GradientStop");
    }
    static_cast<xamlGradientBrush&>(state.topNode()).stops_.push_back(std::move(stop));
}

void xamlGradientBrush::End(xamlStParse& state) {
    if (static_cast<xamlGradientBrush&>(state.topNode()).stops_.empty()) {
        state.fail("xamlFactory::endElement", "Gradient brush has no stops");
    }
}

void xamlGradientBrush::OptiFlatten(xamlStOptimize& walker, xamlStOptimize::iterator& position, xamlNodeType type) {
    xamlVisual& node = position.node();
    node.forEachBrush([&](xamlRef<xamlBrush>& brush) {
        if (brush->type() != type) {
            return;
        }
        cmnRectF_t box = visiblePart(walker, node.box());
        if (&brush == node.slot(xamlRole::Stroke)) {
            box = withThinLine(walker, box, static_cast<xamlPath&>(node).deviceWidth(walker, position.matrix()));
        }
        brush = static_cast<xamlGradientBrush&>(*brush).flatten(walker, position.matrix(), box);
    });
}

xamlRef<xamlBrush> xamlGradientBrush::flatten(xamlStOptimize& walker, const cmnMatrix_t& current,
                                              const cmnRectF_t& box) const {
    xamlGradientBands bands(walker, xamlGradientRamp(stops_, spread_, interpolation_, walker.device.colorMgr), current,
                            box);
    if (!bands.nodeBox.isEmpty()) {
        cut(bands);
    }
    auto brush = xamlFactory::newVisualBrush(bands.nodeBox, bands.nodeBox, xamlTileMode::None, nullptr, opacity_);
    brush->setVisual(std::move(bands.canvas));
    brush->setFineStrips(bands.fine);
    return brush;
}

void xamlGradientBrush::draw(const cmnRect_t&, xamlStDraw&, gphBitmap& coverage, const gphBitmap*, float, gphBitmap&,
                             gphHints&) {
    coverage.clear(false);
}

void xamlGradientBrush::forEachPart(const std::function<void(opcPart&)>& visit) const {
    for (const xamlGradientStop_t& stop : stops_) {
        if (stop.color.profile) {
            visit(*stop.color.profile);
        }
    }
}

xamlRenderFlags xamlGradientBrush::renderFlags(bool) {
    const auto isTransparent = [](const xamlGradientStop_t& stop) {
        return stop.color.renderFlags().has(xamlRender::Transparency);
    };
    xamlRenderFlags flags = xamlRender::Color | (isLinear() ? xamlRender::LinearGradient : xamlRender::RadialGradient);
    flags.set(xamlRender::Transparency, opacity_ != 1 || std::ranges::any_of(stops_, isTransparent));
    return flags;
}

void xamlGradientBrush::applyTransform(const cmnMatrix_t& matrix) {
    mapGeometry(transformUnder(matrix));
    transform_.reset();
}

xamlNodeType xamlGradientBrush::stopsElement() const {
    return isLinear() ? xamlNodeType::LinearGradientBrushGradientStops : xamlNodeType::RadialGradientBrushGradientStops;
}

void xamlGradientBrush::write(xamlStWrite& state) {
    if (spread_ != xamlSpreadMethod::Pad) {
        state.addString(u"SpreadMethod", xamlKeywordText(kSpreadMethods, spread_));
    }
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

void xamlLinearGradientBrush::mapGeometry(const cmnMatrix_t& matrix) {
    start_ = matrix.transformPoint(start_);
    end_ = matrix.transformPoint(end_);
}

void xamlLinearGradientBrush::writeGeometry(xamlStWrite& state) const {
    state.addPoint(u"StartPoint", start_);
    state.addPoint(u"EndPoint", end_);
}

void xamlRadialGradientBrush::mapGeometry(const cmnMatrix_t& matrix) {
    center_ = matrix.transformPoint(center_);
    origin_ = matrix.transformPoint(origin_);
    const cmnPoint_t radii = matrix.transformVector(radii_);
    radii_ = {std::fabs(radii.x), std::fabs(radii.y)};
}

void xamlRadialGradientBrush::writeGeometry(xamlStWrite& state) const {
    state.addPoint(u"Center", center_);
    state.addPoint(u"GradientOrigin", origin_);
    state.addFloat(u"RadiusX", radii_.x);
    state.addFloat(u"RadiusY", radii_.y);
}
