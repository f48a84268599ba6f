/*
 * Feeds a print job to the output module as nested calls for job, document, sheet and side, and
 * tracks in state_ how far the current sheet has come. A page is drawn or, when it shows nothing,
 * passed on as a blank side, after which the sheet either stays open for a back or ends. A blank
 * front that could pair is held until the next page tells whether the whole sheet is blank. When
 * the module wants the job again, that counts as success, and the remaining pages are skipped.
 */
#include "output/cimConsumer.h"

#include <xpsfilter/vnx.h>

#include "common/cmnErrorLog.h"
#include "common/cmnProgress.h"
#include "common/cmnWorkMeter.h"
#include "output/cimMedia.h"
#include "output/cimPageColor.h"
#include "output/cimTicketData.h"
#include "pipeline/parts/xpsDocument.h"
#include "pipeline/xpsMessage.h"
#include "pipeline/xpsPackage.h"
#include "printticket/features/ptPageFeatures.h"
#include "xaml/passes/xamlPagePasses.h"

namespace {

constexpr char kDeliverPage[] = "cimConsumer::deliverPage";
constexpr char kSheetBegin[] = "cimConsumer::sheetBegin";
constexpr char kSheetEnd[] = "cimConsumer::sheetEnd";
constexpr char kSideBlank[] = "cimConsumer::sideBlank";

// The arguments are evaluated even on success, and in no fixed order with the tested call. A check
// that reports out_.error() therefore needs a plain `if`, or it could read the error from before
// the call.
template <class... Args>
void require(bool succeeded, const char* function, std::string_view format, const Args&... args) {
    if (!succeeded) {
        throw cmnException(function, format, args...);
    }
}

// The cast is unchecked: the part must belong to an xpsPackage.
xpsPackage& packageOf(const opcPart& part) { return static_cast<xpsPackage&>(part.package()); }

// Tells the port monitor where the job is to go. A long address fills the field without a terminator.
struct EpdRecord_t {
    uint32_t opening = 0x04550440;
    uint32_t version = 1;
    uint32_t size = sizeof(EpdRecord_t);
    char16_t address[292] = {};
    uint32_t closing = 0x04405540;
};
static_assert(sizeof(EpdRecord_t) == 600);

}  // namespace

cimConsumer::cimConsumer(gphOut& out, uint32_t jobId, cfgBase& settings, gphMemMgr& memMgr, cmnProgress& progress)
    : out_(out), jobId_(jobId), settings_(settings), progress_(progress), colorMgr_(settings, out, memMgr) {
    out.consumerSet(this);
    if (out.capsRepeatDoc()) {
        settings.featureDocCollateSet(false);
    }
}

cimConsumer::~cimConsumer() { out_.consumerSet(nullptr); }

template <class Action>
bool cimConsumer::contained(const char* function, Action action) {
    const auto run = [&] {
        action();
        return true;
    };
    return xpsGuarded(function, run, cmnErrorCategory::Filter);
}

// This drops a held blank front without printing it; documentEnd is what still sends it out.
bool cimConsumer::reset() {
    state_ = {};
    return true;
}

bool cimConsumer::close() { return reset() && out_.close(); }

void cimConsumer::cacheFlush(uint32_t caches) {
    if (caches & VNX_CACHE_TEXTURE) {
        colorMgr_.flushTextures();
    }
    if (caches & VNX_CACHE_COLOR) {
        colorMgr_.flushColors();
    }
    if (caches & VNX_CACHE_OTHER) {
        colorMgr_.memMgr().purgeAll();
    }
}

bool cimConsumer::notify(xpsNotice notice) {
    // Once set, the flag holds until documentEnd or reset, and drawSide then no longer asks for
    // the transform of a first-pass front.
    state_.secondPass |= notice == xpsNotice::DuplexFlip;
    return out_.notify(int32_t(notice));
}

bool cimConsumer::allowsColor(const ptTicket* ticket) const {
    const ptPageOutputColor* feature = ticket ? ticket->getPageOutputColor() : nullptr;
    return !settings_.callerInfo().flags.has(cfgCallerFlag::ForceGray) &&
           (!feature || feature->kind() == ptOutputColorKind::Color);
}

// Whether a front keeps its sheet open for a back.
bool cimConsumer::pairsSides(const xpsPage& page, const ptTicket* ticket) const {
    return cimIsDuplex(ticket) && !page.hasMark(xpsPageMark::LoneFront) && !out_.capsManualDuplex();
}

// For the operations that a module may answer with its wish to have the job again.
bool cimConsumer::succeededOrRedrives(bool succeeded) {
    // The wish is kept in state_.redrive, so that the remaining pages can be skipped and jobBegin
    // can flag the next run. Other errors still return false.
    const bool redrives = !succeeded && out_.error() == gphOutError::Redrive;
    state_.redrive |= redrives;
    return succeeded || redrives;
}

bool cimConsumer::writeEpdRecord() {
    const cmnString* address = jobTicket_ && settings_.featureEpd() ? jobTicket_->getEpdPrinterAddress() : nullptr;
    if (!address) {
        return true;
    }
    EpdRecord_t record;
    address->copy(record.address, std::size(record.address));
    return out_.jobDataWrite(&record, sizeof record);
}

bool cimConsumer::jobBegin(std::unique_ptr<xpsDocumentSeq> sequence) {
    using enum xpsBuiltInProfile;
    progress_.report(cmnProgress::Stage::Job);
    jobTicket_ = sequence->ticket();
    if (!writeEpdRecord()) {
        return false;
    }
    xpsPackage& package = packageOf(*sequence);
    // The exchange passes the redrive flag to the module once and clears it, so that this run
    // delivers its pages again.
    const uint32_t flags =
        (std::exchange(state_.redrive, false) ? VNO_JOB_REDRIVE : 0) | (package.isErrorPage() ? VNO_JOB_ERROR_PAGE : 0);
    return out_.jobBegin(jobTicket_, jobId_, flags) &&
           std::ranges::all_of(std::array{SRgb, ScRgb, SGray, ScGray}, [&](xpsBuiltInProfile which) {
               return colorMgr_.addProfile(&package.profile(which)) != kGphProfileNone;
           });
}

bool cimConsumer::jobEnd() {
    jobTicket_ = nullptr;
    return succeededOrRedrives(out_.jobEnd());
}

bool cimConsumer::documentBegin(std::unique_ptr<xpsDocument> document) {
    progress_.report(cmnProgress::Stage::Document);
    // The result lands in documentTicket_, with which each page's ticket is merged in turn. It may
    // be null, hence the default of one copy below.
    if (!ptTicket::merge(jobTicket_, document->ticket(), documentTicket_)) {
        return false;
    }
    const uint32_t copies = documentTicket_ ? documentTicket_->getDocumentCopyCount() : 1;
    const bool begun = out_.documentBegin(documentTicket_, allowsColor(documentTicket_), copies);
    if (out_.capsRepeatSheet()) {
        settings_.featurePageCopyCountSet(false);
    }
    return begun;
}

bool cimConsumer::documentEnd() {
    // Sheet errors are contained so that the output still gets its documentEnd; for the same
    // reason sheetEnded comes last in the && below.
    const bool sheetEnded = contained(kSheetEnd, [&] { sheetEnd(kSheetEnd); });
    state_.secondPass = false;
    return succeededOrRedrives(out_.documentEnd(std::exchange(documentTicket_, nullptr))) && sheetEnded;
}

bool cimConsumer::deliverPage(std::unique_ptr<xpsPage> page) {
    // Once the module has asked for another run, the rest of this one would be drawn for nothing.
    return isRedrive() || contained(kDeliverPage, [&] { printPage(std::move(page)); });
}

void cimConsumer::printPage(std::unique_ptr<xpsPage> page) {
    progress_.report(cmnProgress::Stage::Page);
    cmnWorkMeter::Restart();  // that of the work between sides
    // The callback holds the package and not the page, because `page` is moved into sideBlank
    // while the meter is still alive.
    const cmnWorkMeter meter(cmnLimits::kWork, [this, &package = page->package()] { return sideSize(package); });
    require(page->xamlLoad(false), kDeliverPage, "Failed to load page contents; uri: %ls", page->name());
    ptTicket* ticket = nullptr;
    require(ptTicket::merge(documentTicket_, page->ticket(), ticket), kDeliverPage,
            "Failed to merge page and document tickets; uri: %ls", page->name());
    // Ends an open sheet or prints a held blank front, so that this page starts a new sheet.
    if (ticket && ticket->isPageForceFrontSide()) {
        sheetEnd(kSheetEnd);
    }
    if (!page->isBlank()) {
        preparePage(*page, ticket);
        if (drawSide(*page, ticket)) {
            sideDone(kSheetEnd, *page, ticket);
            return;
        }
    }
    // Blank pages and pages that draw nothing both end here. In the second case preparePage has
    // already opened the sheet, so the page becomes a blank side of it and is not held back.
    sideBlank(std::move(page), ticket);
}

cmnJobSize_t cimConsumer::sideSize(const opcPackage& package) const {
    // Widened before multiplying: 70000 by 70000 is 4.9 billion, more than 32 bits can hold.
    return {package.archive().knownSize(), uint64_t(out_.media().sheetWidth) * uint64_t(out_.media().sheetHeight)};
}

void cimConsumer::preparePage(xpsPage& page, const ptTicket* ticket) {
    if (!state_.sheetOpen) {
        sheetBegin(page, ticket);
    }
    out_.pageQuery();
    xpsPackage& package = packageOf(page);
    const auto step = [&](bool succeeded, const char* message) {
        require(succeeded, kDeliverPage, message, page.name());
    };
    step(out_.sideMediaOverride(page, ticket), "Failed to override side media for page; uri: %ls");
    step(cimSetDefaultProfiles(package, colorMgr_, ticket),
         "Unable to set default profiles for untagged data for page; uri: %ls");
    step(cimSetBlendProfile(package, colorMgr_, ticket), "Unable to setup blend format for page; uri: %ls");
    step(cimSetDeviceProfile(package, colorMgr_, ticket), "Unable to setup device color space for page; uri: %ls");
}

// False, with nothing sent to the output, when the page shows nothing in the printable area.
bool cimConsumer::drawSide(xpsPage& page, const ptTicket* ticket) {
    const cmnRectF_t printable = cmnRectF_t::from(out_.media().printable);
    if (printable.isEmpty()) {
        const cmnPoint_t size = page.pageSize(ticket);
        const cmnRectF_t area = page.imageableArea(ticket, false);
        cmnErrorLog::Record(cmnErrorCategory::Filter, cmnErrorCode::Conflict, kDeliverPage,
                            "The margins leave nothing of the paper; w: %g, h: %g, l: %g, t: %g, r: %g, b: %g", size.x,
                            size.y, area.left, area.top, size.x - area.right, size.y - area.bottom);
        return false;
    }
    xamlFixedPage& root = page.root();
    const xamlRenderFlags content = xamlPreparePage(root);
    const cmnMatrix_t transform =
        cimDeviceTransform(out_.media(), page, ticket, !state_.frontDone && !state_.secondPass);
    // The inverse transform brings the printable area into page coordinates, where the content is
    // measured. The box then returns to device coordinates and is cut to the printable area once
    // more.
    const cmnRectF_t box = root.bounds({}, transform.invert().transformRect(printable));
    if (box.isEmpty()) {
        return false;
    }
    const cmnRect_t pixels = transform.transformRect(box).intersected(printable).toRectSat();
    if (pixels.isEmpty()) {
        return false;
    }
    // A page without colour can do without colour output if the module optimizes gray, or if it
    // optimizes black and white and the page has no gray either. A page with gray content thus
    // needs capsOptGray.
    const bool cheaperWillDo =
        !content.has(xamlRender::Color) && (out_.capsOptGray() || (out_.capsOptBw() && !content.has(xamlRender::Gray)));
    const bool color = allowsColor(ticket) && !cheaperWillDo;

    const xamlDevice_t device{colorMgr_, settings_, progress_, sideSize(page.package()), ticket};
    cmnRect_t side = xamlOptimizePage(root, device, {transform, pixels, ticket && ticket->isPageBlackText()});
    if (side.isEmpty()) {
        return false;
    }
    // From here on failures throw: returning false would make printPage send a blank side as well.
    if (!out_.sideBegin(page, ticket, color, side)) {
        throw cmnException(kDeliverPage, "Failed to start side of sheet; err: %d", out_.error());
    }
    xamlDrawPage(root, side, device, color);
    if (!out_.sideEnd()) {
        throw cmnException(kDeliverPage, "Failed to end side; err: %d", out_.error());
    }
    return true;
}

void cimConsumer::queryMedia(const char* function, const xpsPage& page, const ptTicket* ticket) {
    if (!out_.mediaQuery(page, ticket)) {
        throw cmnException(function, "Failed to query media; err: %d", out_.error());
    }
}

void cimConsumer::sheetBegin(const xpsPage& page, const ptTicket* ticket) {
    // A pending front has chosen the medium already.
    const std::unique_ptr<xpsPage> front = std::move(state_.pendingBlank);
    if (!front) {
        queryMedia(kSheetBegin, page, ticket);
    }
    if (!out_.sheetBegin(page, ticket, cimCopies(ticket))) {
        throw cmnException(kSheetBegin, "Failed to begin sheet; err: %d", out_.error());
    }
    // Set before the blank front is sent, so that a later sheetEnd still closes the sheet if that
    // throws.
    state_.sheetOpen = true;
    if (front && !out_.sideBlank(*front, state_.pendingTicket)) {
        throw cmnException(kSheetBegin, "Failed to emit blank side; err: %d", out_.error());
    }
    state_.frontDone = front != nullptr;
}

// A held blank front becomes a blank sheet, an open sheet is closed, and with neither nothing
// happens, so callers need not check. The two exclude each other, as a front is held only while no
// sheet is open. The state is cleared before the module is called, so a failure is not followed by
// a second attempt.
void cimConsumer::sheetEnd(const char* function) {
    state_.frontDone = false;
    if (const std::unique_ptr<xpsPage> front = std::move(state_.pendingBlank)) {
        sheetBlank(function, *front, state_.pendingTicket);
    } else if (std::exchange(state_.sheetOpen, false) && !succeededOrRedrives(out_.sheetEnd())) {
        throw cmnException(function, "Failed to end sheet; err: %d", out_.error());
    }
}

void cimConsumer::sheetBlank(const char* function, const xpsPage& page, const ptTicket* ticket) {
    if (!succeededOrRedrives(out_.sheetBlank(page, ticket, cimCopies(ticket)))) {
        throw cmnException(function, "Failed to emit blank sheet; err: %d", out_.error());
    }
}

// A first side that can pair leaves the sheet open for the next page; a back, or a front that
// stands alone, ends it.
void cimConsumer::sideDone(const char* function, const xpsPage& page, const ptTicket* ticket) {
    if (!state_.frontDone && pairsSides(page, ticket)) {
        state_.frontDone = true;
    } else {
        sheetEnd(function);
    }
}

void cimConsumer::sideBlank(std::unique_ptr<xpsPage> page, const ptTicket* ticket) {
    if (state_.sheetOpen) {
        if (!out_.sideMediaOverride(*page, ticket)) {
            throw cmnException(kSideBlank, "Failed to override media for side; err: %d", out_.error());
        }
        require(cimSetDeviceProfile(packageOf(*page), colorMgr_, ticket), kSideBlank,
                "Unable to setup device color space for blank; uri: %ls", page->name());
        if (!succeededOrRedrives(out_.sideBlank(*page, ticket))) {
            throw cmnException(kSideBlank, "Failed to emit a blank side; uri: %ls, err: %d", page->name(),
                               out_.error());
        }
        sideDone(kSideBlank, *page, ticket);
    } else if (state_.pendingBlank) {
        // This page is the back of the held blank front. Both sides are empty, so one blank sheet
        // stands for the two, and the page itself is dropped.
        sheetEnd(kSideBlank);
    } else {
        queryMedia(kSideBlank, *page, ticket);
        if (pairsSides(*page, ticket)) {
            // No side is sent yet. If the next page has content, sheetBegin writes this one as the
            // blank front of its sheet; if that page is blank too, or the document ends, sheetEnd
            // sends one blank sheet.
            state_.pendingBlank = std::move(page);
            state_.pendingTicket = ticket;
        } else {
            sheetBlank(kSideBlank, *page, ticket);
        }
    }
}
