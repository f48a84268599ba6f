// What the rest of the filter asks of a ticket, and changes in one.
#include "printticket/features/ptColorFeatures.h"
#include "printticket/features/ptDeviceData.h"
#include "printticket/features/ptDocumentException.h"
#include "printticket/features/ptPageFeatures.h"
#include "printticket/features/ptSimpleFeatures.h"
#include "printticket/ptFeatureTable.h"
#include "printticket/ptTicket.h"

namespace {

using enum ptFeatureId;

// The result points into the feature and goes when the feature is replaced.
template <class Media>
const Media* mediaOf(const ptMediaFeature<Media>* feature) {
    return feature ? &feature->media() : nullptr;
}

// Goes through 1/96 inch, then inches, to microns: 8500 becomes 816 units, about 8.5 inches and so
// about 215900 microns. Results beyond the range of int32_t are held at its limits.
uint32_t thousandthsToMicrons(int32_t length) {
    return uint32_t(cmnSaturate<int32_t>(float(length * 0.096) * 0.010416667f * 25400.0f));
}

}  // namespace

// The order of the ids is the order of precedence. The cast is unchecked, so `Element` must fit
// what the slot of every id listed holds.
template <class Element, class... Ids>
const Element* ptTicket::_first(Ids... ids) const {
    for (const ptFeatureId id : {ids...}) {
        if (feature(id)) {
            return static_cast<const Element*>(feature(id));
        }
    }
    return nullptr;
}

// Absent and 0 look the same here, which suits switches, where both mean off. Where the difference
// matters, ask feature() first.
uint32_t ptTicket::_choice(ptFeatureId id) const {
    const auto* choice = _first<ptChoice>(id);
    return choice ? choice->value() : 0;
}

// An absent count, 0 and -3 all give 1.
uint32_t ptTicket::_copyCount(ptFeatureId id) const {
    const auto* count = _first<ptIntegerFeature>(id);
    return count && count->value() > 0 ? uint32_t(count->value()) : 1;
}

// These texts have no typed feature and are read straight from the tree. Null also when the first
// Value is not a string, an integer for instance.
const cmnString* ptTicket::_text(ptNodeType kind, ptKey name) const {
    const ptNode* node = tree_.at(tree_.find(kind, name));
    return node ? node->value<cmnString>() : nullptr;
}

// Asks for the document's binding only, whereas getBinding() falls back on the job's.
bool ptTicket::isDocumentBooklet() const {
    const auto* binding = _first<ptBinding>(DocumentBinding);
    return binding && binding->isBooklet();
}

ptDuplexKind ptTicket::getDuplex() const {
    const auto* duplex = _first<ptDuplex>(JobDuplexAllDocumentsContiguously, DocumentDuplex);
    return duplex ? duplex->kind() : ptDuplexKind::OneSided;
}

std::optional<ptExtent_t> ptTicket::getPageMediaSize() const {
    const ptMediaSize* media = mediaOf(_first<ptMediaFeature<ptMediaSize>>(PageMediaSize));
    return media ? std::optional(media->size()) : std::nullopt;
}

std::optional<cfgOrientation> ptTicket::getPageOrientation() const {
    // Presence is tested first, since _choice() would answer 0 for an absent feature and that
    // would pass for an orientation.
    return feature(PageOrientation) ? std::optional(cfgOrientation(_choice(PageOrientation))) : std::nullopt;
}

std::optional<ptResolution_t> ptTicket::getPageResolution() const {
    const auto* chosen = _first<ptPageResolution>(PageResolution);
    return chosen ? std::optional(chosen->resolution()) : std::nullopt;
}

const ptBinding* ptTicket::getBinding() const { return _first<ptBinding>(DocumentBinding, JobBindAllDocuments); }

const ptNUp* ptTicket::getNUp() const { return _first<ptNUp>(JobNUpAllDocumentsContiguously, DocumentNUp); }

const ptInputBin* ptTicket::getInputBin() const {
    return mediaOf(_first<ptMediaFeature<ptInputBin>>(PageInputBin, DocumentInputBin, JobInputBin));
}

const ptMediaType* ptTicket::getPageMediaType() const {
    return mediaOf(_first<ptMediaFeature<ptMediaType>>(PageMediaType));
}

const ptCommandData* ptTicket::getOcmData(ptOcmMoment moment) const {
    // Must stay in the order of ptOcmMoment, whose value is the index. A value past the end
    // answers null.
    constexpr ptFeatureId kIds[] = {DocumentStartOCMData, DocumentSheetOCMData, DocumentEndOCMData};
    return size_t(moment) < std::size(kIds) ? _first<ptCommandData>(kIds[size_t(moment)]) : nullptr;
}

const ptZelCover* ptTicket::getCoverFront() const { return _first<ptZelCover>(DocumentCoverFront); }

const ptZelCover* ptTicket::getCoverBack() const { return _first<ptZelCover>(DocumentCoverBack); }

const ptDocumentInterleaves* ptTicket::getDocumentInterleaves() const {
    return _first<ptDocumentInterleaves>(DocumentInterleaves);
}

const ptDocumentOverlay* ptTicket::getDocumentOverlay() const { return _first<ptDocumentOverlay>(DocumentOverlay); }

const ptDocumentPageRanges* ptTicket::getDocumentPageRanges() const {
    return _first<ptDocumentPageRanges>(DocumentPageRanges);
}

const ptPageOutputColor* ptTicket::getPageOutputColor() const { return _first<ptPageOutputColor>(PageOutputColor); }

const ptPagePoster* ptTicket::getPagePoster() const { return _first<ptPagePoster>(PagePoster); }

const ptPageScaling* ptTicket::getPageScaling() const { return _first<ptPageScaling>(PageScaling); }

const ptPageWatermark* ptTicket::getPageWatermark() const { return _first<ptPageWatermark>(PageWatermark); }

const ptPageSourceColorProfile* ptTicket::getPageSourceColorProfile() const {
    return _first<ptPageSourceColorProfile>(PageSourceColorProfile);
}

const ptPageDeviceColorSpaceUsage* ptTicket::getPageDeviceColorSpaceUsage() const {
    return _first<ptPageDeviceColorSpaceUsage>(PageDeviceColorSpaceUsage);
}

const ptPageBlendColorSpace* ptTicket::getPageBlendColorSpace() const {
    return _first<ptPageBlendColorSpace>(PageBlendColorSpace);
}

const cmnString* ptTicket::getEpdPrinterAddress() const {
    const auto* printer = _first<ptJobEpdPrinterAddress>(JobEpdPrinterAddress);
    return printer ? &printer->address() : nullptr;
}

const cmnString* ptTicket::getJobName() const { return _text(ptNodeType::Property, ptPsk(u"JobName")); }

// Looked up as a ParameterInit, unlike the other texts, which are Properties. The kind has to
// match as well as the name.
const cmnString* ptTicket::getJobComment() const { return _text(ptNodeType::ParameterInit, ptPsk(u"JobComment")); }

const cmnString* ptTicket::getDocumentName() const { return _text(ptNodeType::Property, ptPsk(u"DocumentName")); }

const cmnString* ptTicket::getDocumentComment() const { return _text(ptNodeType::Property, ptZel(u"DocumentComment")); }

// Changes an existing feature in place, so pointers to it stay good, unlike with the other
// setters. A count of 3000000000 is stored as 2147483646; 0 is stored as 0 and reads back as 1.
void ptTicket::_copyCountSet(ptFeatureId id, uint32_t count) {
    // INT32_MAX itself would be read back as an overflow.
    const auto value = int32_t(std::min<uint32_t>(count, INT32_MAX - 1));
    if (_slot(id)) {
        static_cast<ptIntegerFeature&>(*_slot(id)).set(value);
    } else {
        _slot(id) = std::make_unique<ptIntegerFeature>(id, tree_, value);
    }
}

// A feature may sit in the slot as a typed element, or in the tree as a node that its reader
// declined as foreign. Both places are emptied, or write() would still put out the one that was
// left. The handle from hold() is a temporary and is dropped at the end of the statement.
void ptTicket::_clear(ptFeatureId id) {
    const ptFeatureRow_t& row = ptFeatureRow(id);
    tree_.hold(tree_.find(row.kind, row.keyword));  // and let go of it
    _slot(id).reset();
}

// The old element is destroyed even if the value is the same, so pointers to it must not be used
// afterwards.
void ptTicket::_choiceSet(ptFeatureId id, uint32_t value) {
    _clear(id);
    _slot(id) = std::make_unique<ptChoice>(id, value);
}

template <class Media>
void ptTicket::_mediaSet(ptFeatureId id, const Media* media) {
    if (!media) {
        _clear(id);
        return;
    }
    // The old feature goes first, and takes its parameters along. It may be `media` itself.
    const ptMediaFeature<Media> replacement(id, *media);
    _clear(id);
    // Cloning ties the new feature to this ticket's tree. It can only follow _clear(), so if it
    // throws, the old feature is already gone and the slot stays empty.
    _slot(id) = replacement.clone(tree_);
}

void ptTicket::setPageMediaSize(const ptMediaSize* size) { _mediaSet(PageMediaSize, size); }

void ptTicket::setPageMediaType(const ptMediaType* type) { _mediaSet(PageMediaType, type); }

void ptTicket::setPageInputBin(const ptInputBin* bin) { _mediaSet(PageInputBin, bin); }

// Letter paper, 8500 by 11000, becomes about 215900 by 279400 microns. The local size need only
// last for the call, since the ticket keeps a clone; the same holds for the type and the bin
// below.
void ptTicket::setPageMediaSizeExtent(int32_t width, int32_t height) {
    const ptMediaSize size(ptExtent_t{thousandthsToMicrons(width), thousandthsToMicrons(height)});
    setPageMediaSize(&size);
}

void ptTicket::setPageMediaTypeName(cmnStringView name) {
    const ptMediaType type(name);
    setPageMediaType(&type);
}

// Replaces whatever page bin the ticket had, named or numbered. The document's and the job's bins
// stay, but getInputBin() now finds this one first.
void ptTicket::setPageInputBinId(int32_t bin) {
    const ptInputBin numbered(bin);
    setPageInputBin(&numbered);
}
