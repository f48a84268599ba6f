/*
 * Reads a page watermark, either text or image, from its Feature node and writes it back. create
 * picks the class from the Option's name; the base constructor then reads the layering, placement,
 * offsets and usage, and the derived one reads its own parameters and last of all asks the loader,
 * if there is one, to prepare the content. On cloning, _bind runs through the base first and then
 * the form's own parameters, while the prepared content is shared between copies. toXml starts
 * from _writeCommon and adds the form's parameters to the Option, children[0].
 */
#include "printticket/features/ptPageWatermark.h"

#include "printticket/ptNumber.h"

namespace {

constexpr ptKey kOriginWidth = ptPsk(u"OriginWidth");
constexpr ptKey kOriginHeight = ptPsk(u"OriginHeight");
constexpr ptKey kLayering = ptPsk(u"Layering");
// Two names, read as a bool: Overlay is 0 or false, Underlay is 1 or true. The order is what gives
// underlay_ its meaning.
constexpr ptKey kLayerNames[] = {ptPsk(u"Overlay"), ptPsk(u"Underlay")};
constexpr ptOptions_t kLayers{kLayerNames};
constexpr ptKey kPlacement = ptZel(u"Placement");
constexpr ptKey kPlacementNames[] = {
    ptZel(u"Center"), ptZel(u"Tiled"),       ptZel(u"Top"),         ptZel(u"TopRight"),
    ptZel(u"Right"),  ptZel(u"BottomRight"), ptZel(u"Bottom"),      ptZel(u"BottomLeft"),
    ptZel(u"Left"),   ptZel(u"TopLeft"),     ptZel(u"ScaleToPage"),
};
// Strict, so an unknown placement is invalid even when its namespace is not listed here.
constexpr ptOptions_t kPlacements{kPlacementNames, ptOptions_t::kStrict};
constexpr ptKey kOffsetWidth = ptZel(u"OffsetWidth");
constexpr ptKey kOffsetHeight = ptZel(u"OffsetHeight");
constexpr ptKey kUsage = ptZel(u"Usage");
constexpr ptKey kUsageNames[] = {ptZel(u"AllPages"), ptZel(u"FirstPageOnly"), ptZel(u"AllExceptFirstPage")};
constexpr ptOptions_t kUsages{kUsageNames, ptOptions_t::kStrict};

constexpr ptKey kImageForm = ptZel(u"Image");
constexpr ptKey kScaleWidth = ptZel(u"ScaleWidth");
constexpr ptKey kScaleHeight = ptZel(u"ScaleHeight");
constexpr ptKey kImageTransparency = ptZel(u"Transparency");
constexpr ptKey kFile = ptZel(u"File");

constexpr ptKey kTextForm = ptPsk(u"Text");
constexpr ptKey kFontSize = ptPsk(u"FontSize");
constexpr ptKey kAngle = ptPsk(u"Angle");
constexpr ptKey kFontColor = ptPsk(u"FontColor");
constexpr ptKey kTextTransparency = ptPsk(u"Transparency");
constexpr ptKey kText = ptPsk(u"Text");
constexpr ptKey kFont = ptZel(u"Font");
constexpr ptKey kOutline = ptZel(u"Outline");
constexpr ptKey kBold = ptZel(u"Bold");
constexpr ptKey kItalic = ptZel(u"Italic");

// Truncates, so a negative offset comes out a unit short.
float wholeUnits(int32_t microns) { return std::trunc(ptMicronsToUnits(float(microns)) + 0.5f); }

// "#RRGGBB" or "#AARRGGBB".
cmnColor_t parseColor(cmnStringView text) {
    // The alpha byte comes first when present and moves the colours along by two. "#80FF0000" has
    // 9 characters, so red is read at 3 as 255 and alpha at 1 as 128/255, about 0.5; "#FF0000" has
    // 7, so red is read at 1 and alpha is 1.
    const bool hasAlpha = text.size() == 9;
    // Length and digits are all checked before byteAt indexes the text. The tests stop at the
    // first failure, so empty text never reaches substr.
    if (!text.starts_with(u'#') || !(hasAlpha || text.size() == 7) ||
        std::ranges::any_of(text.substr(1), [](char16_t c) { return cmnHexDigit(c) < 0; })) {
        throw ptException(ptException::kInvalid);
    }
    const auto byteAt = [&](size_t i) { return uint8_t(cmnHexDigit(text[i]) << 4 | cmnHexDigit(text[i + 1])); };
    const size_t red = hasAlpha ? 3 : 1;
    return cmnColor_t::rgb8(byteAt(red), byteAt(red + 2), byteAt(red + 4), hasAlpha ? byteAt(1) * (1.0f / 255) : 1.0f);
}

}  // namespace

// Compares the whole key, namespace included. An Option that is neither form is foreign, not
// invalid.
std::unique_ptr<ptPageWatermark> ptPageWatermark::create(const ptSource_t& source) {
    const ptKey form = source.option().name.key();
    if (form == kTextForm) {
        return std::make_unique<ptPageWatermarkText>(source);
    }
    if (form == kImageForm) {
        return std::make_unique<ptPageWatermarkImage>(source);
    }
    throw ptException(ptException::kForeign);
}

// The id is fixed instead of taken from source.id, so keyword() and the written node say
// PageWatermark whatever the source was read for.
ptPageWatermark::ptPageWatermark(const ptSource_t& source) : ptElement(ptFeatureId::PageWatermark) {
    originWidth_ = source.parameter<int32_t>(source.option(), kOriginWidth);
    originHeight_ = source.parameter<int32_t>(source.option(), kOriginHeight);
    underlay_ = kLayers.read(source.node, kLayering, false);
    placement_ = kPlacements.read(source.node, kPlacement, ptWatermarkPlacement::TopLeft);
    // The read of kPlacement above has already required an Option in this sub-feature, so the
    // child can be dereferenced here. Keep that order.
    if (const ptNode* placement = source.node.featureChild(kPlacement)) {
        const ptNode& option = *placement->child(ptNodeType::Option);
        offsetWidth_ = source.parameter<int32_t>(option, kOffsetWidth);
        offsetHeight_ = source.parameter<int32_t>(option, kOffsetHeight);
    }
    usage_ = kUsages.read(source.node, kUsage, ptWatermarkUsage::AllPages);
}

// Each axis falls back on its own: the placement's offset, else the origin, else 0. With no
// OffsetWidth and an OriginWidth of 25400 microns, x is 96.
cmnPoint_t ptPageWatermark::offset() const {
    return {wholeUnits(offsetWidth_.valueOr(originWidth_.valueOr(0))),
            wholeUnits(offsetHeight_.valueOr(originHeight_.valueOr(0)))};
}

// A transparency of 25 gives 0.75. Values outside 0 to 100 are clamped, so 130 gives 0, and an
// absent one gives full opacity.
float ptPageWatermark::opacity() const { return float((100 - std::clamp(transparency_.valueOr(0), 0, 100)) * 0.01); }

void ptPageWatermark::_bind(ptTree& tree) {
    ptBindAll(tree, originWidth_, originHeight_, offsetWidth_, offsetHeight_, transparency_);
}

// Choices that were absent on reading are written with their defaults, so the node may say more
// than the one it came from.
ptNode ptPageWatermark::_writeCommon(ptKey form) const {
    ptNode feature = _featureNode(form);
    originWidth_.appendTo(feature.children[0], kOriginWidth);
    originHeight_.appendTo(feature.children[0], kOriginHeight);
    feature.appendChoice(kLayering, kLayers[underlay_]);
    // The offsets belong under the Placement option, where the constructor looks for them, while
    // the origin goes under the form's own Option.
    ptNode& placement = feature.appendChoice(kPlacement, kPlacements[placement_]);
    offsetWidth_.appendTo(placement, kOffsetWidth);
    offsetHeight_.appendTo(placement, kOffsetHeight);
    feature.appendChoice(kUsage, kUsages[usage_]);
    return feature;
}

ptPageWatermarkImage::ptPageWatermarkImage(const ptSource_t& source) : ptCopyable(source) {
    const ptNode& option = source.option();
    scaleWidth_ = source.parameter<int32_t>(option, kScaleWidth);
    scaleHeight_ = source.parameter<int32_t>(option, kScaleHeight);
    transparency_ = source.parameter<int32_t>(option, kImageTransparency);
    file_ = source.requiredParameter<cmnString>(option, kFile);
    embedded_ = ptEmbedded(option.scoredPropertyChild(kFile));
    // Must stay last, because prepare is handed this object and may use what was read above.
    // Without a loader content_ stays null, and apply then succeeds without drawing.
    if (source.loader && !(content_ = source.loader->prepare(*this, source.package))) {
        throw ptException(ptException::kForeign);
    }
}

// The base call is needed for the shared parameters, transparency_ among them.
void ptPageWatermarkImage::_bind(ptTree& tree) {
    ptPageWatermark::_bind(tree);
    ptBindAll(tree, scaleWidth_, scaleHeight_, file_);
}

std::optional<ptNode> ptPageWatermarkImage::toXml() const {
    ptNode feature = _writeCommon(kImageForm);
    ptNode& option = feature.children[0];
    scaleWidth_.appendTo(option, kScaleWidth);
    scaleHeight_.appendTo(option, kScaleHeight);
    transparency_.appendTo(option, kImageTransparency);
    // The embedded data hangs on the File property, the same node that the constructor reads it
    // from.
    embedded_.appendTo(file_.appendTo(option, kFile));
    return feature;
}

ptPageWatermarkText::ptPageWatermarkText(const ptSource_t& source) : ptCopyable(source) {
    const ptNode& option = source.option();
    fontSize_ = source.parameter<int32_t>(option, kFontSize);
    angle_ = source.parameter<int32_t>(option, kAngle);
    fontColor_ = source.parameter<cmnString>(option, kFontColor);
    transparency_ = source.parameter<int32_t>(option, kTextTransparency);
    text_ = source.parameter<cmnString>(option, kText);
    font_ = source.parameter<cmnString>(option, kFont);
    outline_ = source.parameter<int32_t>(option, kOutline);
    bold_ = source.parameter<int32_t>(option, kBold);
    italic_ = source.parameter<int32_t>(option, kItalic);
    color_ = parseColor(fontColor_.valueOr(u"#000000"));
    embedded_ = ptEmbedded(option.scoredPropertyChild(kFont));
    // The same step as for an image, but a failure here is invalid, not foreign.
    if (source.loader && !(content_ = source.loader->prepare(*this, source.package))) {
        throw ptException(ptException::kInvalid);
    }
}

void ptPageWatermarkText::_bind(ptTree& tree) {
    ptPageWatermark::_bind(tree);
    ptBindAll(tree, fontSize_, angle_, fontColor_, text_, font_, outline_, bold_, italic_);
    // color_ is derived from fontColor_, which now belongs to the target ticket and may hold
    // another string there, so it is parsed again. A malformed colour in the target makes the
    // clone throw.
    color_ = parseColor(fontColor_.valueOr(u"#000000"));
}

std::optional<ptNode> ptPageWatermarkText::toXml() const {
    ptNode feature = _writeCommon(kTextForm);
    ptNode& option = feature.children[0];
    fontSize_.appendTo(option, kFontSize);
    angle_.appendTo(option, kAngle);
    fontColor_.appendTo(option, kFontColor);
    transparency_.appendTo(option, kTextTransparency);
    text_.appendTo(option, kText);
    embedded_.appendTo(font_.appendTo(option, kFont));
    outline_.appendTo(option, kOutline);
    bold_.appendTo(option, kBold);
    italic_.appendTo(option, kItalic);
    return feature;
}
