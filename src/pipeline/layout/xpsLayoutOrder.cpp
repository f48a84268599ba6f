/*
 * Pairs pages into sheets and changes the order in which sides leave. The duplex stage holds one
 * front until the next page shows whether it can be the back. The manual one holds the backs, and
 * the reversing one all pages, so flush is needed to get the held pages out.
 */
#include "pipeline/layout/xpsLayoutOrder.h"

#include "pipeline/layout/xpsLayoutTickets.h"

namespace {

bool forcesFront(const ptTicket* ticket) { return ticket && ticket->isPageForceFrontSide(); }

}  // namespace

bool xpsLayoutDuplex::pagePush(std::unique_ptr<xpsPage> page) {
    const ptTicket* ticket = effectiveTicket(*page);
    // Covers share a sheet only with covers, and other pages only with their like.
    if (front_ && !forcesFront(ticket) && page->isCover() == front_->isCover() &&
        page->mediaMatches(ticket, front_->pageSize(frontTicket_), frontTicket_)) {
        return sheetEmit(std::move(page));
    }
    if (front_ && !sheetEmit()) {
        return false;
    }
    front_ = std::move(page);
    frontTicket_ = ticket;
    return true;
}

bool xpsLayoutDuplex::flush() {
    bool emitted = true;
    // A module that orders the sides counts on backs, and may list the front several times.
    if (front_ && !sheetPassed_ && context().consumer.capsBit20() && !context().consumer.optionSideOrder()) {
        front_->mark(xpsPageMark::LoneFront);
        emitted = passOn(std::move(front_));
    } else if (front_) {
        emitted = sheetEmit();
    }
    sheetPassed_ = false;
    return emitted && xpsLayout::flush();
}

bool xpsLayoutDuplex::sheetEmit(std::unique_ptr<xpsPage> back) {
    if (!back) {
        ptTicket* own = front_->ticket();
        // A blank that kept the forced front side would itself claim a front.
        back = createBlank(front_->pageSize(frontTicket_),
                           forcesFront(frontTicket_) ? xpsTicketUnforced(own, context().package) : own);
    }
    sheetPassed_ = true;
    return passOn(std::move(front_)) && passOn(std::move(back));
}

bool xpsLayoutManualDuplex::pagePush(std::unique_ptr<xpsPage> page) {
    const ptTicket* ticket = effectiveTicket(*page);
    const uint32_t copies = ticket ? ticket->getPageCopyCount() : 1;
    // Flips for each page but a lone front, which leaves the count of sides alone.
    if (!page->hasMark(xpsPageMark::LoneFront) && std::exchange(atBack_, !atBack_)) {
        // Otherwise the turned stack would not match the backs, sheet by sheet.
        if (copies != frontCopies_) {
            page->ticketSet(context().package.ticketWithCopies(page->ticket(), frontCopies_));
        }
        backs_.push_back(std::move(page));
        return true;
    }
    frontCopies_ = copies;
    if (context().consumer.manualDuplexRevFronts()) {
        // Pushing to the front reverses them, so none can leave before flush.
        fronts_.push_front(std::move(page));
        return true;
    }
    return passOn(std::move(page));
}

bool xpsLayoutManualDuplex::flush() {
    atBack_ = false;
    return passOn(fronts_) && (backs_.empty() || backsEmit()) && xpsLayout::flush();
}

bool xpsLayoutManualDuplex::backsEmit() {
    xpsConsumer& consumer = context().consumer;
    // All fronts have been passed on by now. If the notice fails, no back follows.
    if (!consumer.notify(xpsNotice::DuplexFlip)) {
        return false;
    }
    if (consumer.manualDuplexRevBacks()) {
        std::ranges::reverse(backs_);
    }
    // The bin applies to the backs only, as the fronts have already left.
    if (const std::optional<uint32_t> bin = consumer.manualDuplexBin()) {
        for (const auto& back : backs_) {
            back->ticketSet(
                context().package.ticketDerive(back->ticket(), cmnFormat("bin %u", *bin),
                                               [&](ptTicket& ticket) { ticket.setPageInputBinId(int32_t(*bin)); }));
        }
    }
    return passOn(backs_);
}

bool xpsLayoutReverse::pagePush(std::unique_ptr<xpsPage> page) {
    // A front comes after its back now, and must not leave it.
    if (forcesFront(effectiveTicket(*page))) {
        page->ticketSet(xpsTicketUnforced(page->ticket(), context().package));
    }
    pages_.push_front(std::move(page));
    return true;
}
