/*
 * Reads the binding, duplex, N-up and page range features of a ticket and answers layout questions
 * from them. The first three map option names to enumerators through a table and use the same
 * table in toXml() to get the names back. Lengths are ticket parameters in microns, which stay
 * unset where the chosen option has no use for them. applyGutter() takes the binding's gutter off
 * the area inside the paper margins, and a page range text is parsed into a sorted ptPageSet that
 * is then searched by page number.
 */
#include "printticket/features/ptLayoutFeatures.h"

namespace {

// The order must match ptBindingKind, since an enumerator serves as the index of its name. The
// same holds for the other name tables here and their enumerations.
constexpr ptKey kBindingNames[] = {
    ptPsk(u"None"),
    ptPsk(u"Bale"),
    ptPsk(u"BindBottom"),
    ptPsk(u"BindLeft"),
    ptPsk(u"BindRight"),
    ptPsk(u"BindTop"),
    ptPsk(u"Booklet"),
    ptPsk(u"EdgeStitchBottom"),
    ptPsk(u"EdgeStitchLeft"),
    ptPsk(u"EdgeStitchRight"),
    ptPsk(u"EdgeStitchTop"),
    ptPsk(u"Fold"),
    ptPsk(u"JogOffset"),
    ptPsk(u"Trim"),
    ptZel(u"JapaneseBooklet"),
};
constexpr ptOptions_t kBindings{kBindingNames};
constexpr ptKey kGutter = ptPsk(u"BindingGutter");
constexpr ptKey kSignaturePages = ptZel(u"SignaturePages");

constexpr ptKey kDuplexNames[] = {ptPsk(u"OneSided"), ptPsk(u"TwoSidedShortEdge"), ptPsk(u"TwoSidedLongEdge")};
constexpr ptOptions_t kDuplexKinds{kDuplexNames};
constexpr ptKey kDuplexMode = ptPsk(u"DuplexMode");
constexpr ptKey kDuplexModeNames[] = {ptPsk(u"Automatic"), ptPsk(u"Manual")};
constexpr ptOptions_t kDuplexModes{kDuplexModeNames};

constexpr ptKey kPagesPerSheet = ptPsk(u"PagesPerSheet");
constexpr ptKey kDirection = ptPsk(u"PresentationDirection");
constexpr ptKey kDirectionNames[] = {
    ptPsk(u"RightBottom"), ptPsk(u"BottomRight"), ptPsk(u"LeftBottom"), ptPsk(u"BottomLeft"),
    ptPsk(u"RightTop"),    ptPsk(u"TopRight"),    ptPsk(u"LeftTop"),    ptPsk(u"TopLeft"),
};
constexpr ptOptions_t kDirections{kDirectionNames};
constexpr ptKey kBorders = ptZel(u"NUpBorders");
constexpr ptKey kBorderNames[] = {ptZel(u"On"), ptZel(u"Off"), ptZel(u"Grid"), ptZel(u"Corner")};
constexpr ptOptions_t kBorderKinds{kBorderNames, ptOptions_t::kStrict};
constexpr ptKey kBorderWidth = ptZel(u"BorderWidth");
constexpr ptKey kBorderLength = ptZel(u"BorderLength");
constexpr ptKey kBorderDashLength = ptZel(u"BorderDashLength");

// The edges of a sheet, clockwise.
enum Edge { kLeft, kTop, kRight, kBottom, kEdgeCount };

// Expects one of the four Bind kinds: whatever is not left, top or right comes out as the bottom
// edge. applyGutter() checks isBound() first.
Edge boundEdge(ptBindingKind kind) {
    using enum ptBindingKind;
    return kind == BindLeft ? kLeft : kind == BindTop ? kTop : kind == BindRight ? kRight : kBottom;
}

int32_t defaultForZero(const ptIntegerParameter& parameter, int32_t microns) {
    // valueOr(1) is 0 only if the parameter is present and 0, which tells that case from a missing
    // one. With a default of 160, a missing parameter gives 0, a 0 gives 160, and 250 stays 250.
    return parameter.valueOr(1) == 0 ? microns : parameter.valueOr(0);
}

constexpr const char* kParseRanges = "ptDocumentPageRanges::parseRanges";

// Takes a page number and the white space around it off the text.
uint32_t takePage(cmnStringView& text, std::string_view complaint) {
    text = ptSkipSpace(text);
    const auto page = cmnParseU32(text, ptIntegerBase(text));
    // No digits at all is an error, and so is the largest 32-bit number, which therefore can't be
    // used as a page.
    if (page.length == 0 || page.value == UINT32_MAX) {
        throw cmnException(kParseRanges, complaint, text);
    }
    text = ptSkipSpace(text.substr(page.length));
    return page.value;
}

bool take(cmnStringView& text, char16_t character) {
    const bool found = text.starts_with(character);
    // The flag converts to a count of 0 or 1, so the text is left alone unless the character was
    // there.
    text.remove_prefix(found);
    return found;
}

}  // namespace

ptBinding::ptBinding(const ptSource_t& source)
    : ptCopyable(source.id), kind_(kBindings.read<ptBindingKind>(source.node)) {
    // None leaves both parameters unset. Any other kind must come with a gutter, while the
    // signature pages are optional.
    if (kind_ != ptBindingKind::None) {
        gutter_ = source.requiredParameter<int32_t>(source.option(), kGutter);
        signaturePages_ = source.parameter<int32_t>(source.option(), kSignaturePages);
    }
}

std::optional<ptNode> ptBinding::toXml() const {
    ptNode feature = _featureNode(kBindings[kind_]);
    gutter_.appendTo(feature.children[0], kGutter);
    signaturePages_.appendTo(feature.children[0], kSignaturePages);
    return feature;
}

cmnRectF_t ptBinding::applyGutter(const cfgBase& settings, cmnPoint_t size, cfgOrientation orientation, bool backSide,
                                  bool turn, bool borderless) const {
    cmnRectF_t area = settings.paperMargins(size, orientation, false, borderless);
    const bool landscape = cfgIsLandscape(orientation);
    if (isBound()) {
        // A back is bound on the opposite edge; a landscape page lies a quarter turn anticlockwise on its sheet.
        const int edge = (boundEdge(kind_) + (backSide ? 2 : 0) + (landscape ? 3 : 0)) % kEdgeCount;
        const float width = ptMicronsToUnits(float(gutter()));
        float* const edges[] = {&area.left, &area.top, &area.right, &area.bottom};
        *edges[edge] += edge == kLeft || edge == kTop ? width : -width;
    }
    return turn && landscape ? cfgTurnArea(area, size.y) : area;
}

ptDuplex::ptDuplex(const ptSource_t& source)
    : ptCopyable(source.id), kind_(kDuplexKinds.read<ptDuplexKind>(source.node)) {
    const ptNode* mode = source.option().scoredPropertyChild(kDuplexMode);
    // One-sided printing ignores the mode, and a mode given as a string leaves manual_ false.
    // Otherwise the value must be a name, and its index becomes the flag: Automatic is 0, Manual
    // is 1.
    if (kind_ != ptDuplexKind::OneSided && mode && !mode->value<cmnString>()) {
        manual_ = kDuplexModes.valueOf(ptRequired(mode->value<ptName>()).key());
    }
}

std::optional<ptNode> ptDuplex::toXml() const {
    ptNode feature = _featureNode(kDuplexKinds[kind_]);
    if (kind_ != ptDuplexKind::OneSided) {
        feature.children[0].appendScoredValue(kDuplexMode, ptName(kDuplexModes[manual_]));
    }
    return feature;
}

ptNUp::ptNUp(const ptSource_t& source)
    : ptCopyable(source.id),
      pagesPerSheet_(ptScoredValue<int32_t>(source.option(), kPagesPerSheet)),
      direction_(kDirections.read(source.node, kDirection, ptNUpDirection::RightBottom)),
      borders_(kBorderKinds.read(source.node, kBorders, ptNUpBorders::Off)) {
    // Without borders the three lengths stay unset and their getters return 0.
    if (borders_ == ptNUpBorders::Off) {
        return;
    }
    const ptNode& option = *source.node.featureChild(kBorders)->child(ptNodeType::Option);
    borderWidth_ = source.requiredParameter<int32_t>(option, kBorderWidth);
    if (borders_ == ptNUpBorders::Corner) {
        borderLength_ = source.requiredParameter<int32_t>(option, kBorderLength);
    }
    borderDashLength_ = source.parameter<int32_t>(option, kBorderDashLength);
}

int32_t ptNUp::borderWidth() const { return defaultForZero(borderWidth_, 160); }
int32_t ptNUp::borderLength() const { return defaultForZero(borderLength_, 20000); }
// A negative dash length is raised to 0, the same result as for a missing parameter.
int32_t ptNUp::borderDashLength() const { return std::max(defaultForZero(borderDashLength_, 1000), 0); }

std::optional<ptNode> ptNUp::toXml() const {
    ptNode feature = _featureNode();
    feature.children[0].appendScoredValue(kPagesPerSheet, pagesPerSheet_);
    feature.appendChoice(kDirection, kDirections[direction_]);
    // Off is also the fallback when reading, so leaving the sub-feature out preserves the setting.
    if (borders_ != ptNUpBorders::Off) {
        ptNode& option = feature.appendChoice(kBorders, kBorderKinds[borders_]);
        borderWidth_.appendTo(option, kBorderWidth);
        borderLength_.appendTo(option, kBorderLength);
        borderDashLength_.appendTo(option, kBorderDashLength);
    }
    return feature;
}

// After sorting, each end is raised to the largest end so far, so that contains() needs to look at
// one range only. 1-10, 3-4 and 6-7 become 1-10, 3-10 and 6-10; otherwise a search for page 9
// would stop at 6-7 and miss it. No page is added by this, because an earlier range already covers
// the extension.
ptPageSet::ptPageSet(std::vector<Range_t> ranges) {
    std::ranges::sort(ranges, {}, &Range_t::first);
    for (size_t i = 1; i < ranges.size(); ++i) {
        ranges[i].last = std::max(ranges[i].last, ranges[i - 1].last);
    }
    ranges_ = std::make_shared<const std::vector<Range_t>>(std::move(ranges));
}

bool ptPageSet::contains(uint32_t page) const {
    // Finds the first range that starts beyond the page, so the one before it is the last that
    // starts at or before the page. If there is none, as in an empty set, the page is not
    // contained. A lone backward range 5-3 fails the end test for page 5.
    const auto after = std::ranges::upper_bound(*ranges_, page, {}, &Range_t::first);
    return after != ranges_->begin() && page <= std::prev(after)->last;
}

ptDocumentPageRanges::ptDocumentPageRanges(const ptSource_t& source)
    : ptCopyable(source.id), text_(source.tree, source.place) {
    try {
        // Parsing happens once, while the ticket is read, and a malformed list is reported as an
        // invalid ticket element.
        pages_ = parseRanges(*text_.get());
    } catch (const cmnException&) {
        throw ptException(ptException::kInvalid);
    }
}

ptPageSet ptDocumentPageRanges::parseRanges(cmnStringView text) {
    std::vector<ptPageSet::Range_t> ranges;
    // At least one page number is needed, so an empty text or a trailing comma throws. "1-3, 7"
    // gives the ranges 1-3 and 7-7.
    do {
        const uint32_t first = takePage(text, "Invalid page number; src: %ls");
        ranges.push_back({first, take(text, u'-') ? takePage(text, "Invalid ending page number; src: %ls") : first});
    } while (take(text, u','));
    // The loop ends at the first character that is not a comma after a complete range, so anything
    // left over is an error.
    if (!text.empty()) {
        throw cmnException(kParseRanges, "Invalid character encountered; src: %ls", text);
    }
    return ptPageSet(std::move(ranges));
}
