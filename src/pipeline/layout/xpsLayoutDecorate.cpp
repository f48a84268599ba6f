/*
 * Draws watermarks and overlays on passing pages, and gives chosen pages other media or blank
 * sheets beside them. Most of the work is done on the page in place before it is passed on, and a
 * failed apply() answers false, which abandons the document. Exceptions are matched by page number
 * and applied in the ticket's order. Only the overlay's side count and the queues of the blank
 * exception carry anything over from one page to the next.
 */
#include "pipeline/layout/xpsLayoutDecorate.h"

#include "pipeline/layout/xpsLayoutTickets.h"
#include "printticket/features/ptPageFeatures.h"

namespace {

// A page that layout has made has the number 0, and is neither the first nor a later one.
bool isFor(const ptPageWatermark& watermark, uint32_t pageNumber) {
    switch (watermark.usage()) {
        case ptWatermarkUsage::FirstPageOnly: return pageNumber == 1;
        case ptWatermarkUsage::AllExceptFirstPage: return pageNumber >= 2;
        case ptWatermarkUsage::AllPages: break;
    }
    return true;
}

}  // namespace

bool xpsLayoutWatermark::pagePush(std::unique_ptr<xpsPage> page) {
    // Without a ticket no watermark is found, so a blank page passes through untouched.
    const ptTicket* ticket = page->isBlank() ? nullptr : effectiveTicket(*page);
    const ptPageWatermark* watermark = ticket ? ticket->getPageWatermark() : nullptr;
    const ptPageScaling* scaling = beforeScaling_ && ticket ? ticket->getPageScaling() : nullptr;
    const bool scales = scaling && scaling->kind() != ptScalingKind::None;
    // apply() gets no ticket when a later stage is still to scale this page. If the scaling is
    // None, or this stage stands behind the scaling, it gets the merged one.
    if (watermark && isFor(*watermark, page->number()) && !watermark->apply(*page, scales ? nullptr : ticket)) {
        return false;
    }
    return passOn(std::move(page));
}

bool xpsLayoutOverlay::pagePush(std::unique_ptr<xpsPage> page) {
    // Counted before the test for blank: after a blank first side, the next one is side 2.
    ++sides_;
    const ptTicket* ticket = page->isBlank() ? nullptr : effectiveTicket(*page);
    const ptDocumentOverlay* overlay = ticket ? ticket->getDocumentOverlay() : nullptr;
    if (overlay && !overlay->apply(*page, ticket, sides_, context().consumer.overlayByReference())) {
        return false;
    }
    return passOn(std::move(page));
}

bool xpsLayoutOverlay::flush() {
    // The next copy of the document counts from 1 again.
    sides_ = 0;
    return xpsLayout::flush();
}

bool xpsLayoutMediaException::pagePush(std::unique_ptr<xpsPage> page) {
    for (const ptMediaException* rule : rules_) {
        if (rule->containsPage(page->number())) {
            // Each match builds on the ticket that the match before it has set, so the order of
            // the rules matters.
            page->ticketSet(xpsTicketOnMedia(page->ticket(), rule->media(), context()));
        }
    }
    return passOn(std::move(page));
}

// A later exception's sheet lies nearer to the page. No exception applies to the sheet of another, whose number of 0
// would count as even: each would double the document.
bool xpsLayoutBlankException::pagePush(std::unique_ptr<xpsPage> page) {
    for (const ptBlankException* rule : rules_) {
        if (rule->containsPage(page->number())) {
            xpsPageQueue sheet = blankSheet(*page, *rule);
            // If rules A and B both match, before_ becomes A, B and after_ becomes B, A, which
            // leaves B next to the page on either side. A sheet is inserted as a whole, so its
            // front stays ahead of its back.
            const bool isBefore = rule->position() == ptBlankPosition::BeforeExceptionPages;
            (isBefore ? before_ : after_)
                .insert(isBefore ? before_.end() : after_.begin(), std::move_iterator(sheet.begin()),
                        std::move_iterator(sheet.end()));
        }
    }
    // In duplex a cover and a booklet's sheet have two sides, which nothing may come between.
    const bool paired = page->isCover() || page->hasMark(xpsPageMark::Folded);
    // The first side of such a pair waits in sheet_, and the second finds it there and releases
    // both. Blank sheets that either side calls for gather in before_ and after_ meanwhile, and
    // end up around the pair.
    const bool awaitsBack = xpsIsDuplex(context()) && paired && sheet_.empty();
    sheet_.push_back(std::move(page));
    return awaitsBack || (passOn(before_) && passOn(sheet_) && passOn(after_));
}

// Makes one side for each ticket that the rule's media yield, both in the size that the front
// ticket gives. The Interleave mark is what later stages know them by.
xpsPageQueue xpsLayoutBlankException::blankSheet(const xpsPage& page, const ptBlankException& rule) const {
    const auto tickets = xpsSheetTickets_t::Derive(page.ticket(), rule.media(), context());
    xpsPageQueue sides;
    for (ptTicket* ticket : {tickets.front, tickets.back}) {
        if (ticket) {
            sides.push_back(createBlank(page.pageSize(tickets.front), ticket));
            sides.back()->mark(xpsPageMark::Interleave);
        }
    }
    return sides;
}

bool xpsLayoutWatermarkException::pagePush(std::unique_ptr<xpsPage> page) {
    for (const auto* rule : rules_) {
        if (!page->isBlank() && rule->containsPage(page->number()) &&
            !rule->content().apply(*page, effectiveTicket(*page))) {
            return false;
        }
    }
    return passOn(std::move(page));
}

bool xpsLayoutOverlayException::pagePush(std::unique_ptr<xpsPage> page) {
    for (const auto* rule : rules_) {
        // The tickets are merged only for a page that a rule matches. Contents of several matching
        // rules are applied one after another.
        if (!page->isBlank() && rule->containsPage(page->number()) &&
            !rule->content().apply(*page, effectiveTicket(*page), page->number(),
                                   context().consumer.overlayByReference())) {
            return false;
        }
    }
    return passOn(std::move(page));
}
