/*
 * Reads and writes exceptions: settings that hold for some pages of a document or for blank sheets
 * placed around them. The base constructor takes the usage and any page list, from which
 * containsPage answers; derived constructors then read their media or content. On the way out each
 * toXml here starts from _writeCommon and adds its own part.
 */
#include "printticket/features/ptDocumentException.h"

namespace {

constexpr ptKey kUsage = ptZel(u"ExceptionUsage");
// In the order of ptExceptionUsage, whose values index this table when writing.
constexpr ptKey kUsageNames[] = {ptZel(u"SpecifiedPages"), ptZel(u"NotSpecifiedPages"), ptZel(u"OddPages"),
                                 ptZel(u"EvenPages")};
constexpr ptOptions_t kUsages{kUsageNames};
constexpr ptKey kPages = ptZel(u"Pages");
constexpr ptKey kPositionNames[] = {ptZel(u"BeforeExceptionPages"), ptZel(u"AfterExceptionPages")};
constexpr ptOptions_t kPositions{kPositionNames};

// Numbers, apart by white space or one comma.
ptPageSet parsePages(cmnStringView text) {
    std::vector<ptPageSet::Range_t> pages;
    while (!(text = ptSkipSpace(text)).empty()) {
        const auto page = cmnParseU32(text);
        if (page.length == 0 || page.value == UINT32_MAX) {
            throw ptException(ptException::kInvalid);
        }
        pages.push_back({page.value, page.value});
        text = ptSkipSpace(text.substr(page.length));
        // Removes one character if the comma is there, else none. "1, 2 3" gives three pages and a
        // comma at the end is accepted, but a second comma in a row stands where a number must
        // begin. Empty text gives an empty set.
        text.remove_prefix(text.starts_with(u','));
    }
    return ptPageSet(std::move(pages));
}

void requireSome(const ptSheetMedia_t& media) {
    // An exception must state at least one of the three, or it would change nothing about the
    // sheet.
    if (!media.size && !media.type && !media.bin) {
        throw ptException(ptException::kInvalid);
    }
}

}  // namespace

ptDocumentException::ptDocumentException(const ptSource_t& source) : ptElement(source.id), number_(source.number) {
    const ptNode& usage = ptRequired(source.node.featureChild(kUsage));
    usage_ = kUsages.read<ptExceptionUsage>(usage);
    if (usage_ == ptExceptionUsage::SpecifiedPages || usage_ == ptExceptionUsage::NotSpecifiedPages) {
        // Only these two usages have a list. For odd and even pages pagesText_ stays unset, and
        // containsPage tells the two cases apart by that.
        pagesText_ = source.requiredParameter<cmnString>(*usage.child(ptNodeType::Option), kPages);
        pages_ = parsePages(*pagesText_.get());
    }
}

bool ptDocumentException::containsPage(uint32_t page) const {
    if (pagesText_) {
        // The comparison inverts the answer for NotSpecifiedPages: with page 3 listed, page 3
        // gives true == false, so no, and page 4 gives false == false, so yes.
        return pages_.contains(page) == (usage_ == ptExceptionUsage::SpecifiedPages);
    }
    return (page % 2 == 1) == (usage_ == ptExceptionUsage::OddPages);
}

ptNode ptDocumentException::_writeCommon(ptNode content) const {
    ptNode feature(ptNodeType::Feature, ptZel(cmnFormatW(u"%ls%u", keyword().local, number_)));
    pagesText_.appendTo(feature.appendChoice(kUsage, kUsages[usage_]), kPages);
    // Only the children of content are taken over, after the usage; its own kind and name are
    // dropped.
    std::ranges::move(content.children, std::back_inserter(feature.children));
    return feature;
}

ptMediaException::ptMediaException(const ptSource_t& source) : ptCopyable(source) {
    media_.readTypeAndBin(source);
    requireSome(media_);
}

std::optional<ptNode> ptMediaException::toXml() const {
    ptNode feature = _writeCommon();
    media_.appendTo(feature, ptSheetMedia_t::kSizeLast);
    return feature;
}

ptBlankException::ptBlankException(const ptSource_t& source)
    : ptCopyable(source), position_(kPositions.read<ptBlankPosition>(source.node)) {
    media_.readAll(source);
    requireSome(media_);
}

void ptBlankException::_bind(ptTree& tree) {
    // This override replaces the base version, which therefore has to be called for the base's own
    // members.
    ptDocumentException::_bind(tree);
    media_.bind(tree);
}

std::optional<ptNode> ptBlankException::toXml() const {
    ptNode feature = _writeCommon();
    // Goes in front of the usage, which _writeCommon has already put first.
    feature.children.emplace(feature.children.begin(), ptNodeType::Option, kPositions[position_]);
    media_.appendTo(feature, ptSheetMedia_t::kSizeLast);
    return feature;
}

template <class Content>
ptContentException<Content>::ptContentException(const ptSource_t& source)
    : ptCopyable<ptContentException, ptDocumentException>(source) {
    if constexpr (std::is_same_v<Content, ptPageWatermark>) {
        content_ = ptPageWatermark::create(source);
    } else {
        content_ = std::make_shared<Content>(source);
    }
}

template <class Content>
void ptContentException<Content>::_bind(ptTree& tree) {
    ptDocumentException::_bind(tree);
    // Copies of this exception share the content through its pointer, so it is cloned for the new
    // tree instead of being bound in place, which would alter the others.
    content_ = content_->clone(tree);
}

// The member templates are defined in this source file, so each content type in use must be
// instantiated here or linking fails.
template class ptContentException<ptPageWatermark>;
template class ptContentException<ptDocumentOverlay>;
