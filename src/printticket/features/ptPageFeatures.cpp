/*
 * Turns four page feature nodes (resolution, poster, output colour, scaling) into typed objects
 * and back. A constructor reads the node's first Option and throws when a needed part is missing;
 * toXml builds a fresh Feature with _featureNode and puts the kept numbers under its Option,
 * children[0]. Named options pass through ptOptions_t, which maps a name to its position and back,
 * so the name lists here must keep the order of the enums in the header. Scaling holds parameters
 * that refer to the ticket's tree, while the other three copy plain values out of the node.
 */
#include "printticket/features/ptPageFeatures.h"

namespace {

constexpr ptKey kResolutionX = ptPsk(u"ResolutionX");
constexpr ptKey kResolutionY = ptPsk(u"ResolutionY");
constexpr ptKey kSheetsPerPage = ptPsk(u"SheetsPerPage");

// The position is the ptOutputColorKind value: Grayscale is 1 both here and in the enum.
constexpr ptKey kColorNames[] = {ptPsk(u"Color"), ptPsk(u"Grayscale"), ptPsk(u"Monochrome")};
constexpr ptOptions_t kColors{kColorNames};
constexpr ptKey kDeviceBits = ptPsk(u"DeviceBitsPerPixel");
constexpr ptKey kDriverBits = ptPsk(u"DriverBitsPerPixel");

// The list has keys from both ptPsk and ptZel, so under the kUsual rule an unknown option from
// either namespace is invalid, and one from a namespace not listed is foreign.
constexpr ptKey kScalingNames[] = {
    ptPsk(u"None"),
    ptPsk(u"Custom"),
    ptPsk(u"CustomSquare"),
    ptPsk(u"FitApplicationBleedSizeToPageImageableSize"),
    ptPsk(u"FitApplicationContentSizeToPageImageableSize"),
    ptPsk(u"FitApplicationMediaSizeToPageImageableSize"),
    ptPsk(u"FitApplicationMediaSizeToPageMediaSize"),
    ptZel(u"FitApplicationImageableSizeToPageImageableSize"),
};
constexpr ptOptions_t kScalings{kScalingNames};
constexpr ptKey kAlignment = ptPsk(u"ScaleOffsetAlignment");
constexpr ptKey kAlignmentNames[] = {
    ptPsk(u"BottomCenter"), ptPsk(u"BottomLeft"), ptPsk(u"BottomRight"), ptPsk(u"Center"),   ptPsk(u"LeftCenter"),
    ptPsk(u"RightCenter"),  ptPsk(u"TopCenter"),  ptPsk(u"TopLeft"),     ptPsk(u"TopRight"),
};
constexpr ptOptions_t kAlignments{kAlignmentNames};
constexpr ptKey kOffsetWidth = ptPsk(u"OffsetWidth");
constexpr ptKey kOffsetHeight = ptPsk(u"OffsetHeight");
constexpr ptKey kScaleHeight = ptPsk(u"ScaleHeight");

ptKey scaleWidthName(ptScalingKind kind) { return ptPsk(kind == ptScalingKind::Custom ? u"ScaleWidth" : u"Scale"); }

// Answers 0 for an absent property, which toXml takes as not given and leaves out. A property that
// is present but holds no integer value still fails in ptScoredValue.
int32_t bitsPerPixel(const ptNode& option, ptKey property) {
    return option.scoredPropertyChild(property) ? ptScoredValue<int32_t>(option, property) : 0;
}

}  // namespace

ptPageResolution::ptPageResolution(const ptSource_t& source)
    : ptCopyable(source.id),
      resolution_{ptScoredValue<int32_t>(source.option(), kResolutionX),
                  ptScoredValue<int32_t>(source.option(), kResolutionY)} {}

std::optional<ptNode> ptPageResolution::toXml() const {
    ptNode feature = _featureNode();
    feature.children[0].appendScoredValue(kResolutionX, resolution_.x);
    feature.children[0].appendScoredValue(kResolutionY, resolution_.y);
    return feature;
}

ptPagePoster::ptPagePoster(const ptSource_t& source) : ptCopyable(source.id) {
    // Tested before ptScoredValue, which demands the property, so that its absence counts as
    // foreign.
    if (!source.option().scoredPropertyChild(kSheetsPerPage)) {
        throw ptException(ptException::kForeign);
    }
    sheetsPerPage_ = ptScoredValue<int32_t>(source.option(), kSheetsPerPage);
}

std::optional<ptNode> ptPagePoster::toXml() const {
    ptNode feature = _featureNode();
    feature.children[0].appendScoredValue(kSheetsPerPage, sheetsPerPage_);
    return feature;
}

ptPageOutputColor::ptPageOutputColor(const ptSource_t& source)
    : ptCopyable(source.id),
      kind_(kColors.read<ptOutputColorKind>(source.node)),
      deviceBits_(bitsPerPixel(source.option(), kDeviceBits)),
      driverBits_(bitsPerPixel(source.option(), kDriverBits)) {}

std::optional<ptNode> ptPageOutputColor::toXml() const {
    ptNode feature = _featureNode(kColors[kind_]);
    for (const auto& [property, bits] : {std::pair(kDeviceBits, deviceBits_), std::pair(kDriverBits, driverBits_)}) {
        if (bits != 0) {
            feature.children[0].appendScoredValue(property, bits);
        }
    }
    return feature;
}

ptPageScaling::ptPageScaling(const ptSource_t& source)
    : ptCopyable(source.id), kind_(kScalings.read<ptScalingKind>(source.node)) {
    const ptNode& option = source.option();
    // CustomSquare has one required factor, Scale, where Custom requires ScaleWidth and
    // ScaleHeight. The offsets may be missing in both. For other kinds all four parameters stay
    // absent.
    if (kind_ == ptScalingKind::Custom || kind_ == ptScalingKind::CustomSquare) {
        offsetWidth_ = source.parameter<int32_t>(option, kOffsetWidth);
        offsetHeight_ = source.parameter<int32_t>(option, kOffsetHeight);
        scaleWidth_ = source.requiredParameter<int32_t>(option, scaleWidthName(kind_));
    }
    if (kind_ == ptScalingKind::Custom) {
        scaleHeight_ = source.requiredParameter<int32_t>(option, kScaleHeight);
    }
    // toXml writes the alignment for every kind, so one that was absent on reading comes out as an
    // explicit TopLeft.
    alignment_ = kAlignments.read(source.node, kAlignment, ptScalingAlignment::TopLeft);
}

std::optional<ptNode> ptPageScaling::toXml() const {
    ptNode feature = _featureNode(kScalings[kind_]);
    ptNode& option = feature.children[0];
    offsetWidth_.appendTo(option, kOffsetWidth);
    offsetHeight_.appendTo(option, kOffsetHeight);
    scaleWidth_.appendTo(option, scaleWidthName(kind_));
    scaleHeight_.appendTo(option, kScaleHeight);
    feature.appendChoice(kAlignment, kAlignments[alignment_]);
    return feature;
}
