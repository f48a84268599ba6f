// Reading and writing the Glyphs element.
#include "common/cmnNumber.h"
#include "package/opc/opcPackage.h"
#include "xaml/brush/xamlSolidColorBrush.h"
#include "xaml/markup/xamlAttribute.h"
#include "xaml/markup/xamlKeywords.h"
#include "xaml/markup/xamlStWrite.h"
#include "xaml/path/xamlGeometry.h"
#include "xaml/text/xamlGlyphs.h"

namespace {

// The name that Parse() and its helpers checkText() and checkKey() give in their failures.
constexpr const char* kParse = "xamlGlyphs::Parse";

// Read in both directions: ParseStyleSimulations() looks up the keyword and write() looks up the
// style. A new style needs a row here to survive a round trip.
constexpr xamlKeyword_t<gphFontStrikeStyle> kStyles[] = {
    {u"None", gphFontStrikeStyle::None},
    {u"BoldSimulation", gphFontStrikeStyle::Bold},
    {u"BoldItalicSimulation", gphFontStrikeStyle::BoldItalic},
    {u"ItalicSimulation", gphFontStrikeStyle::Italic},
};

using Attrs = xamlGlyphsAttrs_t;
using A = xamlAttributes_t<Attrs>;
// Each row ties an attribute name to a parser and to the field that it fills. FontUri has no
// field, because its parser sets two of them, font and faceIndex, and so receives the whole
// structure. DeviceFontName is accepted but not stored; write() takes it from the font instead.
constexpr xamlAttribute_t kTable[] = {
    A::Optional<&Attrs::bidiLevel, xamlAttribute_t::ParseInteger>(u"BidiLevel"),
    A::Ignored(u"CaretStops"),
    A::Optional<&Attrs::fill, xamlSolidColorBrush::ParseRscRefColor>(u"Fill"),
    A::Required<&Attrs::emSize, xamlAttribute_t::ParseGEZero>(u"FontRenderingEmSize"),
    A::Required<nullptr, xamlGlyphs::ParseFontUri>(u"FontUri"),
    A::Required<&Attrs::originX, xamlAttribute_t::ParseDouble>(u"OriginX"),
    A::Required<&Attrs::originY, xamlAttribute_t::ParseDouble>(u"OriginY"),
    A::Optional<&Attrs::sideways, xamlAttribute_t::ParseBoolean>(u"IsSideways"),
    A::Optional<&Attrs::indices, xamlGlyphs::ParseIndices>(u"Indices"),
    A::Optional<&Attrs::text, xamlAttribute_t::ParseString>(u"UnicodeString"),
    A::Optional<&Attrs::style, xamlGlyphs::ParseStyleSimulations>(u"StyleSimulations"),
    A::Optional<&Attrs::transform, xamlMatrix::ParseRscRefMatrix>(u"RenderTransform"),
    A::Optional<&Attrs::clip, xamlGeometry::ParseRscRefAbbrGeomF>(u"Clip"),
    A::Optional<&Attrs::opacity, xamlAttribute_t::ParseZeroOne>(u"Opacity"),
    A::Optional<&Attrs::opacityMask, xamlAttribute_t::ParseRscRef>(u"OpacityMask"),
    A::Optional<&Attrs::name, xamlAttribute_t::ParseString>(u"Name"),
    A::Ignored(u"FixedPage.NavigateUri"),
    A::Lang(),
    A::Key(),
    A::Ignored(u"DeviceFontName"),
};

// Checks that the text and the indices together describe at least one glyph and do not contradict
// each other. Lengths are counted without the leading escape, so a UnicodeString of just "{}" has
// length 0 and needs indices like a missing one.
void checkText(const xamlStParse& state, const Attrs& attrs) {
    const size_t length = attrs.text ? xamlUnescaped(*attrs.text).size() : 0;
    if (length == 0) {
        if (!attrs.indices || attrs.indices->empty()) {
            state.fail(kParse, attrs.text ? "Glyphs: [M5.2]: UnicodeString is empty, but Indices are not present"
                                          : "Glyphs: [M5.2]: Neither UnicodeString nor Indices are present");
        }
        // Beyond this point the text is known to be present, which the dereferences of attrs.text
        // below rely on.
        return;
    }
    uint64_t mapped = 0;
    if (attrs.indices) {
        for (const xamlGlyphIndex_t& entry : *attrs.indices) {
            mapped += entry.codeUnits;
        }
    }
    // Mapping fewer units than the text has is allowed. For "abcd", entries of 1 and 2 units map 3
    // and pass, while entries of 3 and 2 units map 5 and fail.
    if (mapped > length) {
        state.fail(kParse, "Glyphs: [M5.4]: Indices map %u code units but UnicodeString only has %u code units", mapped,
                   length);
    }
    // Equal sizes mean that no escape was stripped. "{abc" has 4 characters either way and fails;
    // "{}{abc" has 6, of which 4 remain, and passes.
    if (attrs.text->starts_with(u'{') && length == attrs.text->size()) {
        state.fail(kParse, "Glyphs UnicodeString has un-escaped { character");
    }
}

// A key must be present exactly when the run stands in a dictionary. The inequality catches both
// mistakes, and inDictionary then tells which of them it was.
void checkKey(const xamlStParse& state, const Attrs& attrs, bool inDictionary) {
    if (inDictionary != attrs.key.has_value()) {
        state.fail(kParse, inDictionary ? "Glyphs: [M5.3]: missing resource Key attribute"
                                        : "Glyphs: cannot have a Key outside a resource dictionary [M5.3]");
    }
    state.checkKey(kParse, xamlNodeType::Glyphs, inDictionary, attrs, "");
}

}  // namespace

// The checks run on the plain attributes, before a node exists. relateFont() comes last because it
// works on the finished node: it reads font_ and usesDeviceFont_ and may change heldPart_.
std::unique_ptr<xamlNode> xamlGlyphs::Parse(xamlStParse& state, const xmlAttributes& attributes, bool inDictionary) {
    Attrs attrs = A::read(kTable, state, attributes, kParse);
    checkText(state, attrs);
    // An odd level means right-to-left. Comparing with 0 rather than 1 also catches negative odd
    // levels, as -1 % 2 is -1.
    if (attrs.bidiLevel % 2 != 0 && attrs.sideways) {
        state.fail(kParse, "Glyphs: [M5.15]: cannot be both right-to-left and sideways");
    }
    checkKey(state, attrs, inDictionary);
    std::unique_ptr<xamlGlyphs> glyphs = xamlMakeNode<xamlGlyphs>(attrs.key, attrs);
    glyphs->relateFont(state);
    return glyphs;
}

void xamlGlyphs::relateFont(xamlStParse& state) {
    constexpr const char* kFunction = "xamlGlyphs::xamlGlyphs";
    // Applies to pages alone; a run in a dictionary part is not held to it.
    if (state.isPage() && font_->useCount() == 0) {
        state.fail(cmnErrorCategory::Package, cmnErrorCode::Missing, kFunction,
                   "Referenced font does not have relation to page; uri: %ls", font_->name());
    }
    bool related = false;
    if (opcPart* standIn = usesDeviceFont_ ? font_->package().cache().find(u"/devFont.otf") : nullptr) {
        heldPart_ = opcPartRef<>(standIn);
        standIn->seqNext();
        related = state.part().relatedAdd(*standIn);
    } else {
        related = state.usePart(*font_);
    }
    if (!related) {
        state.fail(cmnErrorCategory::Package, cmnErrorCode::NoMemory, kFunction,
                   "Failed to add font relationship to dictionary; uri: %ls", heldPart_->name());
    }
}

// Splits off a face number and finds the font part. "/a.ttf#2" gives face 2 of "/a.ttf"; without a
// "#" the face stays at its default of 0.
void xamlGlyphs::ParseFontUri(xamlStParse& state, cmnStringView value, xamlGlyphsAttrs_t& out) {
    constexpr const char* kFunction = "xamlGlyphs::ParseFontUri";
    // Runs that follow each other mostly name the same font.
    struct LastFont {
        // The text as the markup has it, and the part name that it resolves to.
        cmnString uri, name;
        xpsFont* font = nullptr;
    };

    cmnStringView uri = xamlTrim(value);
    if (const size_t hash = uri.find(u'#'); hash != uri.npos) {
        const cmnStringView number = uri.substr(hash + 1);
        const cmnParsed_t<uint32_t> face = cmnParseU32(number, 0);
        // The number must take up all that follows the "#", so "2x" fails: 1 character parsed out
        // of 2. UINT32_MAX is refused as a face number.
        if (face.value == UINT32_MAX || face.length != number.size()) {
            state.fail(kFunction, "Invalid face number; val: %ls", value);
        }
        out.faceIndex = face.value;
        uri = uri.substr(0, hash);
    }

    LastFont& last = state.scratch<LastFont>();
    // The comparison is made on the text before it is resolved, so a repeated URI skips both the
    // resolving and the search of the cache.
    if (!last.font || last.uri != uri) {
        if (!state.part().resolvePartUri(uri, last.name)) {
            state.fail(cmnErrorCategory::Package, cmnErrorCode::Missing, kFunction,
                       "Failed to resolve font part name; uri: %ls", uri);
        }
        opcPartManaged* const part = state.part().package().cache().find(last.name);
        if (!part) {
            state.fail(cmnErrorCategory::Package, cmnErrorCode::Missing, kFunction,
                       "Failed to find referenced font part; uri: %ls", last.name);
        }
        last.font = opcPartAs<xpsFont>(part);
        if (!last.font) {
            state.fail(cmnErrorCategory::Content, cmnErrorCode::Invalid, kFunction,
                       "Referenced part is not a font; uri: %ls, type: %u", last.name, part->type());
        }
        // Stored last, once the font is known. A part of the wrong type has left last.font null,
        // so the remembered entry cannot match after that failure either.
        last.uri = uri;
    }
    out.font = last.font;
}

void xamlGlyphs::ParseIndices(xamlStParse& state, cmnStringView value, std::optional<xamlGlyphIndices>& out) {
    out = xamlParseIndices(state, value);
}

void xamlGlyphs::ParseStyleSimulations(xamlStParse& state, cmnStringView value, gphFontStrikeStyle& out) {
    out = xamlParseKeyword(kStyles, state, value, "xamlGlyphs::ParseStyleSimulations", "simulation style");
}

// Attributes are gathered first and the element is opened after them. Bidi level 0, upright glyphs
// and style None are left out, since these are the values that reading starts from.
void xamlGlyphs::write(xamlStWrite& state) {
    if (bidiLevel_ != 0) {
        state.addInteger(u"BidiLevel", bidiLevel_);
    }
    state.addIfAttribute(u"Fill", fillBrush());
    if (opacity() != 1) {
        state.addFloat(u"Opacity", opacity());
    }
    state.addOpacityMask(*this);
    state.addFloat(u"FontRenderingEmSize", setting_.emSize);
    state.addFloat(u"OriginX", origin_.x);
    state.addFloat(u"OriginY", origin_.y);
    if (setting_.sideways) {
        state.addBool(u"IsSideways", true);
    }
    if (indices_) {
        state.addString(u"Indices", xamlIndicesText(*indices_));
    }
    if (!text_.empty()) {
        // The text still has its escape, so checkText() accepts it when it is read again.
        state.addString(u"UnicodeString", text_);
    }
    if (setting_.style != gphFontStrikeStyle::None) {
        state.addString(u"StyleSimulations", xamlKeywordText(kStyles, setting_.style));
    }
    state.addIfAttribute(u"RenderTransform", slot(xamlRole::Transform)->node());
    state.addIfAttribute(u"Clip", clip());
    state.addKey(*this);
    if (usesDeviceFont_ && font_->deviceFont()) {
        state.addString(u"DeviceFontName", *font_->deviceFont());
    }
    state.addString(u"FontUri", faceIndex_ ? cmnFormatW(u"%ls#%u", heldPart_->name(), faceIndex_) : heldPart_->name());
    if (state.isPage()) {
        state.markPart(*heldPart_);
    }
    state.addLastRef();

    state.begin(xamlNodeType::Glyphs);
    // The clip, the mask and the fill were already offered as attributes above; here they are
    // offered again as property elements.
    state.propertyIfElement(xamlNodeType::GlyphsClip, clip());
    state.opacityMaskProperty(xamlNodeType::GlyphsOpacityMask, *this);
    state.propertyIfElement(xamlNodeType::GlyphsFill, fillBrush());
    state.end(xamlNodeType::Glyphs);
}
