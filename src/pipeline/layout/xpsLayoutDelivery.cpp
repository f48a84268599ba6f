/*
 * Brings pages into the chain at its head and hands finished sheets to the consumer at its end.
 * Between these, one stage can keep the whole document until flush() so that the consumer may
 * order it, and another keeps the first sheet until a second one turns up. The latter records its
 * finding in the shared copies before it releases the sheet, because the sink reads it there to
 * work out how many copies to deliver. A cancelled job is noticed at both ends and ends with
 * false.
 */
#include "pipeline/layout/xpsLayoutDelivery.h"

#include "common/cmnProgress.h"
#include "pipeline/xpsPackage.h"
#include "printticket/ptTicket.h"

namespace {

// Whether a page with this effective ticket may go on the back of the page before it.
bool mayBeBack(const ptTicket* ticket) { return ticket && ticket->isDuplex() && !ticket->isPageForceFrontSide(); }

}  // namespace

bool xpsPageLoad::pagePush(std::unique_ptr<xpsPage> page) {
    if (!page->digest() || !page->xamlLoad(true) || context().package.progress().cancelled()) {
        return false;
    }
    // What layout itself puts into a page's ticket from here on comes after the override.
    if (page->ticket()) {
        ptTicket* merged = nullptr;
        if (!ptTicket::merge(page->ticket(), context().overrideTicket, merged)) {
            throw cmnException("xpsLayout::pagePush", "Failed to merge page and override tickets; uri: %ls",
                               page->name());
        }
        page->ticketSet(merged);
    }
    return passOn(std::move(page));
}

bool xpsLayoutCsmSideReorder::pagePush(std::unique_ptr<xpsPage> page) {
    if (!context().consumer.optionSideOrder()) {
        return passOn(std::move(page));
    }
    pages_.push_back(std::move(page));
    return true;
}

bool xpsLayoutCsmSideReorder::flush() {
    // The consumer gets all the pages in one call, before any has moved on. When nothing was held
    // back, it is not called.
    return (pages_.empty() || context().consumer.ticketToModule(context().package, context().ticket, pages_)) &&
           passOn(pages_) && xpsLayout::flush();
}

bool xpsPageSmartCollate::fitsFirstSheet(const xpsPage& page) const {
    return firstSheet_.empty() || (firstSheet_.size() == 1 && mayBeBack(effectiveTicket(page)));
}

bool xpsPageSmartCollate::pagePush(std::unique_ptr<xpsPage> page) {
    // Once a second sheet has been seen, pages are no longer tested and go on at once. Two duplex
    // pages stay held; a third releases all three.
    severalSheets_ = severalSheets_ || !fitsFirstSheet(*page);
    firstSheet_.push_back(std::move(page));
    return !severalSheets_ || passOn(firstSheet_);
}

bool xpsPageSmartCollate::flush() {
    // Pages still held here mean that no second sheet came. This must be set before they are
    // passed on, since the sink reads it when it delivers them.
    copies_.singleSheet = !firstSheet_.empty();
    severalSheets_ = false;
    return passOn(firstSheet_) && xpsLayout::flush();
}

bool xpsPageSink::pagePush(std::unique_ptr<xpsPage> page) {
    if (context().package.progress().cancelled() || !page->digest()) {
        return false;
    }
    const ptTicket* ticket = effectiveTicket(*page);
    // Unless this page can join a waiting front, that front is delivered by itself first.
    if (!(sheet_.size() == 1 && mayBeBack(ticket)) && !flush()) {
        return false;
    }
    sheet_.push_back(std::move(page));
    // With manual duplex a front does not wait, and each side is delivered alone.
    const bool awaitsBack =
        sheet_.size() == 1 && ticket && ticket->isDuplex() && !context().consumer.capsManualDuplex();
    return awaitsBack || flush();
}

// Does not call the base, which would answer false because the sink has no next stage.
bool xpsPageSink::flush() {
    if (sheet_.empty()) {
        return true;
    }
    std::vector<std::unique_ptr<xpsPage>> sides = std::exchange(sheet_, {});
    // Read before the loop below overwrites the copy count in the side's ticket. The front decides
    // for both sides.
    const uint32_t copies = sheetCopies(*sides.front());
    const bool repeatHere = settings().featurePageCopyCount();
    for (const auto& side : sides) {
        side->ticketSet(getCopyCountTicket(deviceTicket(*side), repeatHere ? 1 : copies));
    }

    xpsConsumer& consumer = context().consumer;
    // The count goes either into the tickets or into the loop, never both. For 3 copies, the
    // tickets say 1 and the loop runs three times, or they say 3 and it runs once.
    const uint32_t repeats = repeatHere ? copies : 1;
    if (repeats > 1) {
        // For a single sheet the passes are already part of `repeats`, so they are left out here.
        xpsCopiesCheck(uint64_t(copies_.jobPasses) * (copies_.singleSheet ? 1 : copies_.passes), repeats);
    }
    for (uint32_t left = repeats; left > 0; --left) {
        for (auto& side : sides) {
            if (context().package.progress().cancelled() || !side->xamlLoad(consumer.deferredLoad()) ||
                !consumer.deliverPage(left > 1 ? side->copy() : std::move(side))) {
                return false;
            }
        }
    }
    return true;
}

uint32_t xpsPageSink::sheetCopies(const xpsPage& front) const {
    const ptTicket* ticket = effectiveTicket(front);
    const uint32_t pageCopies = ticket ? ticket->getPageCopyCount() : 1;
    // A single sheet takes the collated passes into its count. With 2 page copies and 3 passes the
    // factors are 2 and 3; in a longer document they are 2 and 1.
    return xpsCopyProduct(copies_.uncollated, xpsCopyProduct(pageCopies, copies_.singleSheet ? copies_.passes : 1));
}

ptTicket* xpsPageSink::deviceTicket(const xpsPage& page) const {
    ptTicket* filtered = page.ticket() ? page.ticket()->deviceFilter(settings()) : nullptr;
    if (page.ticket() && !filtered) {
        throw cmnException("xpsPackage::PageSink::flush", "Failed to create a filtered ticket for page; uri: %ls",
                           page.name());
    }
    return filtered;
}

ptTicket* xpsPageSink::getCopyCountTicket(ptTicket* ticket, uint32_t count) {
    // No new ticket is made when the count already fits. Without a ticket, fewer than 2 copies
    // need none, and null is returned.
    if (ticket ? ticket->getPageCopyCount() == count : count < 2) {
        return ticket;
    }
    return context().package.ticketWithCopies(ticket, count);
}
