/*
 * Prints one document of a job: settles its tickets, shares its copies out, then sends its pages
 * through a layout chain to the consumer once per pass. The order in process matters, because
 * ticketsMake replaces context_.ticket, until then the job's, with the document's merged ticket,
 * and copiesDivide, pagesSelect and the chain work from that one. A pass runs from documentBegin
 * to documentEnd, after which the document is rewound for the next. A step that answers false ends
 * the run.
 */
#include "pipeline/xpsDocumentRun.h"

#include "common/cmnProgress.h"
#include "pipeline/parts/xpsDiscard.h"
#include "pipeline/parts/xpsDocument.h"
#include "pipeline/xpsMessage.h"
#include "pipeline/xpsPackage.h"
#include "printticket/ptTicket.h"

namespace {

constexpr const char* kProcessDoc = "xpsPackage::processDoc";

}  // namespace

bool xpsDocumentRun::process(uint32_t jobCopies, uint32_t jobPasses) {
    xpsConsumer& consumer = context_.consumer;
    const cmnProgress& progress = context_.package.progress();
    if (progress.cancelled() || !document_.digest() || !ticketsMake()) {
        return false;
    }
    copies_.jobPasses = jobPasses;
    copiesDivide(jobCopies);
    xpsLayoutChain chain(context_, copies_);
    // A redrive or a document found to be a single sheet ends the repetition early, and so does
    // one without pages, further down. The answer is still true.
    for (uint32_t pass = 0; pass < copies_.passes && !copies_.singleSheet && !consumer.isRedrive(); ++pass) {
        if (!consumer.documentBegin(document_.cloneWithTicket(deviceTicket_)) || !pagesSelect()) {
            return false;
        }
        if (pass == 0) {
            chain.documentBegun();
        }
        // Once a redrive is asked for, the chain is not flushed, but documentEnd still closes the
        // documentBegin above.
        if (!pagesPush(chain, pass + 1 == copies_.passes) || progress.cancelled() ||
            (!consumer.isRedrive() && !chain.flush()) || !consumer.documentEnd()) {
            return false;
        }
        // This waits for the end of a pass because singleSheet is found during the first. 50 job
        // passes of 3000 document passes make 150000 runs and throw, while a single sheet counts
        // as 50 x 1.
        xpsCopiesCheck(jobPasses, copies_.singleSheet ? 1 : copies_.passes);
        document_.rewind();
        if (!hasPages_) {
            break;
        }
    }
    return true;
}

bool xpsDocumentRun::ticketsMake() {
    ptTicket* own = document_.ticket();
    ptTicket* withOwn = nullptr;
    if (!ptTicket::merge(context_.ticket, own, withOwn)) {
        return xpsFail(kProcessDoc, "Failed to create a merged print ticket for doc; uri: %ls", document_.name());
    }
    // The job's ticket already holds the override. It is merged again here so that it also comes
    // after the document's own ticket.
    if (!ptTicket::merge(withOwn, context_.overrideTicket, context_.ticket)) {
        return xpsFail(kProcessDoc, "Failed to create a merged debug-override ticket for doc; uri: %ls",
                       document_.name());
    }
    if (!own) {
        return true;
    }
    // The device gets only the document's own ticket with the override, without the job's part. A
    // document that has no ticket leaves deviceTicket_ null.
    ptTicket* overridden = nullptr;
    deviceTicket_ = ptTicket::merge(own, context_.overrideTicket, overridden)
                        ? overridden->deviceFilter(context_.package.settings())
                        : nullptr;
    return deviceTicket_ ||
           xpsFail(kProcessDoc, "Failed to create a filtered ticket for doc; uri: %ls", document_.name());
}

// Shares the copies out between passes, repeated sheets and the device.
void xpsDocumentRun::copiesDivide(uint32_t jobCopies) {
    const cfgBase& settings = context_.package.settings();
    const ptTicket* ticket = context_.ticket;
    const uint32_t stated = ticket ? ticket->getDocumentCopyCount() : 1;
    // With 3 document copies and 2 left over from the job, the total is 6. Exactly one of passes,
    // uncollated and onDevice takes all 6, and the others stay at 1.
    const uint32_t total = xpsCopyProduct(stated, jobCopies);
    const bool collated = ticket && ticket->isDocumentCollate();
    uint32_t onDevice = 1;
    if (collated) {
        (settings.featureDocCollate() ? copies_.passes : onDevice) = total;
    } else {
        (settings.featureDocCopyCount() ? copies_.uncollated : onDevice) = total;
    }
    // A ticket that states 3 copies must still be changed to 1 when the pipeline makes them, or
    // the device would multiply them again.
    if (onDevice <= 1 && onDevice == stated) {
        return;
    }
    // The key passed to ticketDerive has to name both captured values, since a known key returns
    // the earlier ticket without running this.
    const auto state = [&](ptTicket& derived) {
        derived.setDocumentCopyCount(onDevice);
        // The job's choice holds, but may have been withheld.
        if (onDevice > 1 && !settings.featureDocCollate()) {
            derived.setDocumentCollate(collated);
        }
    };
    // The device ticket is shared by all documents with this ticket, and merged ones are cached: it stays as it is.
    deviceTicket_ =
        context_.package.ticketDerive(deviceTicket_, cmnFormat("document copies %u %u", onDevice, collated), state);
}

bool xpsDocumentRun::pagesSelect() {
    const ptDocumentPageRanges* ranges = context_.ticket ? context_.ticket->getDocumentPageRanges() : nullptr;
    if (!ranges) {
        return true;
    }
    if (!document_.pageCount()) {
        return xpsFail(kProcessDoc, "%ls: Failed to get total page count in document", document_.name());
    }
    return document_.pagesFilter(*ranges) ||
           xpsFail(kProcessDoc, "%ls: Failed to remove unwanted pages from the document", document_.name());
}

bool xpsDocumentRun::pagesPush(xpsLayoutChain& chain, bool lastPass) {
    const cfgBase& settings = context_.package.settings();
    const cmnProgress& progress = context_.package.progress();
    // A booklet and a reversed document print late pages early, which the discard control does not allow for.
    const bool discarding = discard_ && lastPass && settings.obeyDiscards() && !chain.isBooklet() &&
                            !xpsLayoutChain::IsReversed(settings, context_.ticket);
    for (;;) {
        // No page is held at this point, so the tickets of pages already finished can go.
        context_.package.pageTicketsRelease();
        std::unique_ptr<xpsPage> page;
        if (!document_.pageQuery(xpsListEnd::First, page)) {
            return !progress.cancelled() &&
                   xpsFail(kProcessDoc, "%ls: Failed to retrieve page from document", document_.name());
        }
        if (!page) {
            return true;
        }
        hasPages_ = true;
        // pageDone has to see the page before pagePush takes it over.
        if (progress.cancelled() || (discarding && !discard_->pageDone(*page)) || !chain.pagePush(std::move(page))) {
            return false;
        }
    }
}
