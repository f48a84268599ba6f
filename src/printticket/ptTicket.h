#pragma once

#include <array>
#include <bitset>
#include <unordered_map>

#include "config/cfgBase.h"
#include "package/opc/opcPartManaged.h"
#include "printticket/ptElement.h"
#include "printticket/ptNumber.h"
#include "printticket/ptTicketLists.h"

// The typed features are in printticket/features/.
class ptBinding;
class ptCommandData;
class ptDocumentException;
class ptDocumentInterleaves;
class ptDocumentOverlay;
class ptDocumentPageRanges;
class ptInputBin;
class ptMediaSize;
class ptMediaType;
class ptNUp;
class ptPageBlendColorSpace;
class ptPageDeviceColorSpaceUsage;
class ptPageOutputColor;
class ptPagePoster;
class ptPageScaling;
class ptPageSourceColorProfile;
class ptPageWatermark;
class ptZelCover;

enum class ptTicketScope : uint32_t { Job, Document, Page };
enum class ptDuplexKind : uint32_t { OneSided, TwoSidedShortEdge, TwoSidedLongEdge };
enum class ptMirror : uint32_t { None, Width, Height };
enum class ptOcmMoment : uint32_t { DocumentStart, Sheet, DocumentEnd };

// Dots per inch, as the ticket gives them: either may be 0 or negative.
struct ptResolution_t {
    int32_t x = 0, y = 0;
};

// A PrintTicket part. It is read once, by digest(), into typed features and a tree of whatever else it says; both
// are written back. Tickets belong to the package's part cache, those that are made here included, so a pointer to
// one, or to one of its features, is good until the package ends or a setter replaces the feature. Only the tickets of
// pages, and what is made from those, go earlier: see xpsPackage::pageTicketsRelease().
class ptTicket : public opcPartManaged {
public:
    // A ticket in the package's archive, or in `stream` if there is one. Without a loader, overlays and watermarks
    // are read but draw nothing.
    ptTicket(cmnStringView name, opcPackage& package, ptContentLoader* loader = nullptr, cmnStreamRef stream = nullptr);
    // A new, empty ticket.
    explicit ptTicket(opcPackage& package);
    ~ptTicket() override;

    // A copy of `source` to make changes to, or a new ticket for null; entered in the part cache.
    static ptTicket& derive(const ptTicket* source, opcPackage& package);

    // Call before digest(), which keeps of a document ticket only the names that start with "Document" or "Page",
    // and of a page ticket only the latter. A ticket starts as a page ticket; the widest scope given holds.
    void scopeLower(ptTicketScope scope) { scope_ = std::min(scope_, scope); }

    // Marks the ticket as a page's.
    void pageTicketSet() { pageTicket_ = this; }
    // The page's ticket that this one was made from, or is; null if it serves more than pages.
    const ptTicket* pageTicket() const;

    // Records no message of its own. Later calls repeat the first one's answer.
    bool digest() override;
    std::unique_ptr<opcPart> clone() const override;
    cmnString nameMake(uint32_t number) const override;
    cmnStringView relationType() const override;
    bool write(opcPackage& target) override;
    // As UTF-8 markup. The stream stays open.
    bool write(cmnStream& stream) const;

    // The child completed from its parent; either may be null, and then `merged` is the other. It is made once for
    // each pair. False when the child restates a parameter of the parent's with another type.
    static bool merge(ptTicket* parent, ptTicket* child, ptTicket*& merged);
    // A number that no other ticket of this process has had.
    uint64_t serial() const { return serial_; }
    // A copy without the features that the filter carries out itself, or null on failure. It is made once: later
    // changes, to the ticket or the settings, do not reach it.
    ptTicket* deviceFilter(const cfgBase& settings);
    // A new copy without any feature that the filter could carry out, whatever the settings leave to the device; or
    // null on failure.
    ptTicket* deviceSettings() const;
    // Drops what was merged with tickets that are about to be deleted, and goes with them.
    void mergedForget(const ptTicketSet& children);
    // What the ticket has been charged to the package for.
    uint64_t keptBytes() const { return keptBytes_; }

    // Null when absent. Exceptions are not found here.
    const ptElement* feature(ptFeatureId id) const { return features_[size_t(id)].get(); }
    // In the order of the ticket.
    const std::vector<std::unique_ptr<ptDocumentException>>& exceptions() const { return exceptions_; }

    // A switch that is absent is off.
    bool isDocumentBooklet() const;
    // The job's choice comes before the document's.
    bool isDocumentCollate() const {
        return feature(ptFeatureId::JobCollateAllDocuments) ? isJobCollate() : _choice(ptFeatureId::DocumentCollate);
    }
    bool isJobCollate() const { return _choice(ptFeatureId::JobCollateAllDocuments); }
    bool isJobPageOrderReverse() const { return _choice(ptFeatureId::JobPageOrder); }
    bool isPageBlackText() const { return _choice(ptFeatureId::PageBlackText); }
    bool isPageBorderless() const { return _choice(ptFeatureId::PageBorderless); }
    bool isPageForceFrontSide() const { return _choice(ptFeatureId::PageForceFrontSide); }
    bool isPageRotate180() const { return _choice(ptFeatureId::PageRotate180); }
    ptMirror getPageMirrorImage() const { return ptMirror(_choice(ptFeatureId::PageMirrorImage)); }
    // The job's choice comes before the document's.
    ptDuplexKind getDuplex() const;
    bool isDuplex() const { return getDuplex() != ptDuplexKind::OneSided; }

    // 1 when absent or not positive.
    uint32_t getJobCopyCount() const { return _copyCount(ptFeatureId::JobCopiesAllDocuments); }
    uint32_t getDocumentCopyCount() const { return _copyCount(ptFeatureId::DocumentCopiesAllPages); }
    uint32_t getPageCopyCount() const { return _copyCount(ptFeatureId::PageCopies); }

    std::optional<ptExtent_t> getPageMediaSize() const;  // microns
    std::optional<cfgOrientation> getPageOrientation() const;
    std::optional<ptResolution_t> getPageResolution() const;

    // Each of these answers null when the feature is absent.
    const ptBinding* getBinding() const;    // the document's, else the job's
    const ptNUp* getNUp() const;            // the job's, else the document's
    const ptInputBin* getInputBin() const;  // the page's, else the document's, else the job's
    const ptZelCover* getCoverFront() const;
    const ptZelCover* getCoverBack() const;
    const ptDocumentInterleaves* getDocumentInterleaves() const;
    const ptDocumentOverlay* getDocumentOverlay() const;
    const ptDocumentPageRanges* getDocumentPageRanges() const;
    const ptCommandData* getOcmData(ptOcmMoment moment) const;
    const ptMediaType* getPageMediaType() const;
    const ptPageOutputColor* getPageOutputColor() const;
    const ptPagePoster* getPagePoster() const;
    const ptPageScaling* getPageScaling() const;
    const ptPageWatermark* getPageWatermark() const;
    const ptPageSourceColorProfile* getPageSourceColorProfile() const;
    const ptPageDeviceColorSpaceUsage* getPageDeviceColorSpaceUsage() const;
    const ptPageBlendColorSpace* getPageBlendColorSpace() const;
    const cmnString* getEpdPrinterAddress() const;
    const cmnString* getJobName() const;
    const cmnString* getJobComment() const;
    const cmnString* getDocumentName() const;
    const cmnString* getDocumentComment() const;

    // Setters are for a ticket that has just been derived: they reach nothing that was made from it earlier.
    void setJobCopyCount(uint32_t count) { _copyCountSet(ptFeatureId::JobCopiesAllDocuments, count); }
    void setDocumentCopyCount(uint32_t count) { _copyCountSet(ptFeatureId::DocumentCopiesAllPages, count); }
    void setPageCopyCount(uint32_t count) { _copyCountSet(ptFeatureId::PageCopies, count); }
    void setPageOrientation(cfgOrientation orientation) {
        _choiceSet(ptFeatureId::PageOrientation, uint32_t(orientation));
    }
    // Off is stated too, for a parent ticket may have it on.
    void setPageForceFrontSide(bool on) { _choiceSet(ptFeatureId::PageForceFrontSide, on); }
    void setDocumentCollate(bool on) { _choiceSet(ptFeatureId::DocumentCollate, on); }
    // Null removes the feature. The first throws ptException when this ticket has a parameter of the size's under
    // another type.
    void setPageMediaSize(const ptMediaSize* size);
    void setPageMediaType(const ptMediaType* type);
    void setPageInputBin(const ptInputBin* bin);
    void setPageMediaSizeExtent(int32_t width, int32_t height);  // thousandths of an inch
    void setPageMediaTypeName(cmnStringView name);
    void setPageInputBinId(int32_t bin);

private:
    ptTicket(const ptTicket& other);

    static uint64_t _nextSerial();
    // Puts a ticket that has been made here into the part cache, and accounts for its memory.
    static ptTicket& _enter(std::unique_ptr<opcPart> part);
    template <class Change>
    ptTicket* _changedCopy(Change change) const;

    std::unique_ptr<ptElement>& _slot(ptFeatureId id) { return features_[size_t(id)]; }
    // Removes a feature in whichever form this ticket has it.
    void _clear(ptFeatureId id);
    // The first of these features that is present.
    template <class Element, class... Ids>
    const Element* _first(Ids... ids) const;
    template <class Media>
    void _mediaSet(ptFeatureId id, const Media* media);
    uint32_t _choice(ptFeatureId id) const;
    void _choiceSet(ptFeatureId id, uint32_t value);
    uint32_t _copyCount(ptFeatureId id) const;
    void _copyCountSet(ptFeatureId id, uint32_t count);
    const cmnString* _text(ptNodeType kind, ptKey name) const;

    bool _read(cmnStreamRef stream);
    bool _typeFeatures();
    void _relateProfiles(const ptElement& feature);
    void _namespacesAdd(std::span<const xmlNamespaceId_t> more);
    void _featuresInherit(const ptTicket& parent, const std::function<bool(ptFeatureId)>& isHidden);
    ptTicket* _mergeCached(const ptTicket& child);
    // Takes a feature out of a device ticket, where it still hides what a parent says of it.
    void _withhold(ptFeatureId id);
    void _bindingsFilter(const cfgBase& settings);
    void _filter(const cfgBase& settings);

    ptContentLoader* loader_ = nullptr;
    cmnStreamRef stream_;
    ptTicketScope scope_ = ptTicketScope::Page;
    const ptTicket* pageTicket_ = nullptr;
    uint64_t keptBytes_ = 0;
    const uint64_t serial_ = _nextSerial();
    bool readFailed_ = false;
    bool writeFailed_ = false;

    std::vector<xmlNamespaceId_t> namespaces_;
    ptTree tree_;
    std::array<std::unique_ptr<ptElement>, kPtFeatureCount> features_;
    std::vector<std::unique_ptr<ptDocumentException>> exceptions_;
    std::bitset<kPtFeatureCount> withheld_;

    std::unordered_map<const ptTicket*, ptTicket*> mergedByChild_;
    ptTicket* deviceTicket_ = nullptr;
};
