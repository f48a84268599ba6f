// Reading and writing the Path element.
#include "xaml/brush/xamlSolidColorBrush.h"
#include "xaml/markup/xamlAttribute.h"
#include "xaml/markup/xamlKeywords.h"
#include "xaml/markup/xamlStWrite.h"
#include "xaml/path/xamlPath.h"

namespace {

// Serves both directions: ParseLineCap looks up the name, addCap the value. A new cap needs its
// row here to be read and written alike.
constexpr xamlKeyword_t<xamlLineCap> kCaps[] = {
    {u"Flat", xamlLineCap::Flat},
    {u"Round", xamlLineCap::Round},
    {u"Square", xamlLineCap::Square},
    {u"Triangle", xamlLineCap::Triangle},
};
constexpr xamlKeyword_t<xamlLineJoin> kJoins[] = {
    {u"Miter", xamlLineJoin::Miter},
    {u"Bevel", xamlLineJoin::Bevel},
    {u"Round", xamlLineJoin::Round},
};

using Attrs = xamlPathAttrs_t;
using A = xamlAttributes_t<Attrs>;
// Binds each attribute name to the field of Attrs that takes it and to the parser that checks it.
// Ignored rows have no field, so their values go nowhere and write cannot give them back. A
// further attribute needs a row here and, to survive writing, a line in write or writeStrokeStyle.
constexpr xamlAttribute_t kTable[] = {
    A::Optional<&Attrs::geometry, xamlGeometry::ParseRscRefAbbrGeomF>(u"Data"),
    A::Optional<&Attrs::fill, xamlSolidColorBrush::ParseRscRefColor>(u"Fill"),
    A::Optional<&Attrs::transform, xamlMatrix::ParseRscRefMatrix>(u"RenderTransform"),
    A::Optional<&Attrs::clip, xamlGeometry::ParseRscRefAbbrGeomF>(u"Clip"),
    A::Optional<&Attrs::opacity, xamlAttribute_t::ParseZeroOne>(u"Opacity"),
    A::Optional<&Attrs::opacityMask, xamlAttribute_t::ParseRscRef>(u"OpacityMask"),
    A::Optional<&Attrs::stroke, xamlSolidColorBrush::ParseRscRefColor>(u"Stroke"),
    A::Optional<&Attrs::dashes, xamlPath::ParseDashes>(u"StrokeDashArray"),
    A::Optional<&Attrs::dashCap, xamlPath::ParseLineCap>(u"StrokeDashCap"),
    A::Optional<&Attrs::dashOffset, xamlAttribute_t::ParseDouble>(u"StrokeDashOffset"),
    A::Optional<&Attrs::endCap, xamlPath::ParseLineCap>(u"StrokeEndLineCap"),
    A::Optional<&Attrs::startCap, xamlPath::ParseLineCap>(u"StrokeStartLineCap"),
    A::Optional<&Attrs::lineJoin, xamlPath::ParseLineJoin>(u"StrokeLineJoin"),
    A::Optional<&Attrs::miterLimit, xamlAttribute_t::ParseGEOne>(u"StrokeMiterLimit"),
    A::Optional<&Attrs::thickness, xamlAttribute_t::ParseGEZero>(u"StrokeThickness"),
    A::Optional<&Attrs::name, xamlAttribute_t::ParseString>(u"Name"),
    A::Ignored(u"FixedPage.NavigateUri"),
    A::Lang(),
    A::Key(),
    A::Ignored(u"AutomationProperties.Name"),
    A::Ignored(u"AutomationProperties.HelpText"),
    A::Optional<&Attrs::snapsToDevicePixels, xamlAttribute_t::ParseBoolean>(u"SnapsToDevicePixels"),
};

// Flat goes unwritten, which works as long as Flat is also what a missing cap attribute means to
// the reader.
void addCap(xamlStWrite& state, cmnStringView name, xamlLineCap cap) {
    if (cap != xamlLineCap::Flat) {
        state.addString(name, xamlKeywordText(kCaps, cap));
    }
}

}  // namespace

// The key is itself one of the attributes, so it can be checked only after the whole table has
// been read, and that happens before the node is made.
std::unique_ptr<xamlNode> xamlPath::Parse(xamlStParse& state, const xmlAttributes& attributes, bool inDictionary) {
    constexpr const char* kFunction = "xamlPath::Parse";
    Attrs attrs = A::read(kTable, state, attributes, kFunction);
    state.checkKey(kFunction, xamlNodeType::Path, inDictionary, attrs, " [M4.1]");
    return xamlMakeNode<xamlPath>(attrs.key, attrs);
}

// Appends to out, so the count checked at the end is right only if out comes in empty. A text "4 2
// 1 2" gives four lengths, while "4 2 1" fails for its odd count. A blank text gives none and
// passes, which means a solid line.
void xamlPath::ParseDashes(xamlStParse& state, cmnStringView value, std::vector<float>& out) {
    constexpr const char* kFunction = "xamlPath::ParseDashes";
    cmnStringView rest = value;
    // Space is skipped before each test for the end, so trailing blanks are not taken for one
    // more, malformed number.
    for (xamlSkipSpace(rest); !rest.empty(); xamlSkipSpace(rest)) {
        // Parsing takes the number off the front of rest, which is what moves the loop on. The new
        // element exists before it is parsed, but a failure does not return, so no half-read entry
        // gets used.
        if (!xamlAttribute_t::_ParseFloat(rest, out.emplace_back())) {
            state.fail(kFunction, "Bad dash array format; val: %ls", value);
        }
    }
    // Lengths come in pairs, a dash and then the gap after it.
    if (out.size() % 2 != 0) {
        state.fail(kFunction, "Dash array must have even number of entries; cnt: %u", out.size());
    }
}

void xamlPath::ParseLineCap(xamlStParse& state, cmnStringView value, xamlLineCap& out) {
    out = xamlParseKeyword(kCaps, state, value, "xamlPath::ParseLineCap", "cap type");
}

void xamlPath::ParseLineJoin(xamlStParse& state, cmnStringView value, xamlLineJoin& out) {
    out = xamlParseKeyword(kJoins, state, value, "xamlPath::ParseLineJoin", "line join type");
}

// Works in two passes. Before begin come the attributes, after it the property elements, and clip,
// fill, stroke and geometry are offered to both, since each may be either short enough for an
// attribute or need an element. The transform is offered as an attribute only.
void xamlPath::write(xamlStWrite& state) {
    // Without geometry there is nothing to paint, so the element is left out. A resource is
    // written all the same, because others may refer to it by its key.
    if (!isResource() && (!geometry_ || geometry_->empty())) {
        return;
    }

    state.addIfAttribute(u"Data", geometry());
    state.addIfAttribute(u"Fill", fillBrush());
    state.addIfAttribute(u"RenderTransform", slot(xamlRole::Transform)->node());
    state.addIfAttribute(u"Clip", clip());
    if (opacity() != 1) {
        state.addFloat(u"Opacity", opacity());
    }
    state.addOpacityMask(*this);
    state.addIfAttribute(u"Stroke", strokeBrush());
    // Width, caps, joins and dashes have no effect without a brush, so they are dropped along with
    // it.
    if (strokeBrush_) {
        writeStrokeStyle(state);
    }
    state.addKey(*this);
    if (snapsToDevicePixels_) {
        state.addBool(u"SnapsToDevicePixels", true);
    }
    state.addLastRef();

    state.begin(xamlNodeType::Path);
    state.propertyIfElement(xamlNodeType::PathClip, clip());
    state.opacityMaskProperty(xamlNodeType::PathOpacityMask, *this);
    state.propertyIfElement(xamlNodeType::PathFill, fillBrush());
    state.propertyIfElement(xamlNodeType::PathStroke, strokeBrush());
    state.propertyIfElement(xamlNodeType::PathData, geometry());
    state.end(xamlNodeType::Path);
}

void xamlPath::writeStrokeStyle(xamlStWrite& state) const {
    // A default style serves as the yardstick: what equals it is left out.
    const xamlStrokeStyle_t usual;
    if (stroke_.thickness != usual.thickness) {
        state.addFloat(u"StrokeThickness", stroke_.thickness);
    }
    addCap(state, u"StrokeStartLineCap", stroke_.startCap);
    addCap(state, u"StrokeEndLineCap", stroke_.endCap);
    // The miter limit matters to mitered joins alone, so a limit that differs is not written for
    // Bevel or Round.
    if (stroke_.lineJoin != xamlLineJoin::Miter) {
        state.addString(u"StrokeLineJoin", xamlKeywordText(kJoins, stroke_.lineJoin));
    } else if (stroke_.miterLimit != usual.miterLimit) {
        state.addFloat(u"StrokeMiterLimit", stroke_.miterLimit);
    }
    // Offset and dash cap act on dashes only, so a solid line stops here, even if those fields
    // hold unusual values.
    if (stroke_.dashes.empty()) {
        return;
    }

    if (stroke_.dashOffset != usual.dashOffset) {
        state.addFloat(u"StrokeDashOffset", stroke_.dashOffset);
    }
    addCap(state, u"StrokeDashCap", stroke_.dashCap);
    cmnString dashes;
    for (const float length : stroke_.dashes) {
        // The blank goes before each length but the first, so the list has none at its ends.
        if (!dashes.empty()) {
            dashes += u' ';
        }
        cmnAppendFloat(dashes, length);
    }
    state.addString(u"StrokeDashArray", std::move(dashes));
}
