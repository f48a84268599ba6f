/*
 * Adds cover sheets and interleaves to the sides that pass. The cover stage holds pages until it
 * knows which ones the cover takes: the first one or two for a front cover, or the last ones,
 * known only at flush(), for a back cover. The interleave stage gathers one sheet at a time and
 * sends it on with its companion. Both derive the tickets for the other media from those of the
 * pages concerned, and sides marked Interleave are never printed as covers.
 */
#include "pipeline/layout/xpsLayoutInserts.h"

#include "pipeline/layout/xpsLayoutPlacement.h"

namespace {

bool isInserted(const std::unique_ptr<xpsPage>& side) { return side->hasMark(xpsPageMark::Interleave); }

}  // namespace

bool xpsLayoutZelCover::pagePush(std::unique_ptr<xpsPage> page) {
    // What is on the front cover cannot be on the back cover too.
    if (done_ || (page->hasMark(xpsPageMark::FrontCover) && cover_.kind() != ptZelCoverKind::BlankCover)) {
        // Whatever is held goes first, to keep the order. A blank back cover takes no page, so
        // even a front cover may be held for it.
        return passOn(held_) && passOn(std::move(page));
    }
    // A sheet that was inserted is no page for a cover, and stays behind the one that it follows.
    if (isInserted(page) && held_.empty()) {
        return passOn(std::move(page));
    }
    held_.push_back(std::move(page));
    // A blank cover also waits for one page, because its size and tickets come from that page.
    const size_t wanted = cover_.kind() == ptZelCoverKind::PrintBoth && xpsIsDuplex(context()) ? 2 : 1;
    if (end_ == xpsPageMark::FrontCover) {
        done_ = held_.size() == wanted;
        return !done_ || coverEmit();
    }
    // Keeps the last `wanted` pages, not counting inserted sides. If 2 are wanted, page 3 pushes
    // out page 1, and pages 2 and 3 stay.
    if (held_.size() - size_t(std::ranges::count_if(held_, isInserted)) <= wanted) {
        return true;
    }
    page = std::move(held_.front());
    held_.pop_front();
    // Inserted sides that followed the departing page leave with it, so held_ begins with a page
    // again.
    return passOn(std::move(page)) && insertedPass();
}

bool xpsLayoutZelCover::insertedPass() {
    // There is no test for an empty queue: callers must make sure that a side which was not
    // inserted is still held.
    while (isInserted(held_.front())) {
        std::unique_ptr<xpsPage> side = std::move(held_.front());
        held_.pop_front();
        if (!passOn(std::move(side))) {
            return false;
        }
    }
    return true;
}

bool xpsLayoutZelCover::flush() {
    done_ = false;
    // A document too short to fill the cover gets it here, and the missing side is left blank.
    return (held_.empty() || coverEmit()) && xpsLayout::flush();
}

bool xpsLayoutZelCover::coverEmit() {
    // Nothing may come between the two sides of a cover. What was to, stays within the document.
    std::stable_partition(held_.begin(), std::find_if_not(held_.rbegin(), held_.rend(), isInserted).base(), isInserted);
    if (!insertedPass()) {
        return false;
    }
    // Taken before sideAdd() moves the first page out, since blank sides need them too.
    const auto tickets = xpsSheetTickets_t::Derive(held_.front()->ticket(), cover_.media(), context());
    const cmnPoint_t size = held_.front()->pageSize(tickets.front);
    const ptZelCoverKind kind = cover_.kind();

    xpsPageQueue sheet;
    const auto sideAdd = [&](ptTicket* xpsSheetTickets_t::*side, bool printed) {
        // A side that should be printed turns blank when no page is left for it. A printed page
        // has its ticket derived from its own rather than from the first page's.
        if (printed && !held_.empty() && !isInserted(held_.front())) {
            sheet.push_back(std::move(held_.front()));
            held_.pop_front();
            xpsPage& page = *sheet.back();
            mediaChange(page, xpsSheetTickets_t::Derive(page.ticket(), cover_.media(), context()).*side);
        } else {
            sheet.push_back(createBlank(size, tickets.*side));
        }
        sheet.back()->mark(end_);
    };
    // A one-sided sheet has no back to print on, so PrintBack uses its front.
    sideAdd(&xpsSheetTickets_t::front,
            kind == ptZelCoverKind::PrintBack ? !tickets.back : kind != ptZelCoverKind::BlankCover);
    if (tickets.back) {
        sideAdd(&xpsSheetTickets_t::back, kind == ptZelCoverKind::PrintBack || kind == ptZelCoverKind::PrintBoth);
    }

    if (kind == ptZelCoverKind::BlankCover && end_ == xpsPageMark::BackCover) {
        // The last page is held but not used by a blank back cover, and has to come out ahead of
        // it.
        return passOn(held_) && passOn(sheet);
    }
    return passOn(sheet) && passOn(held_);
}

void xpsLayoutZelCover::mediaChange(xpsPage& page, ptTicket* ticket) const {
    const auto paper = [&] {
        const ptTicket* effective = effectiveTicket(page);
        return std::pair(page.pageSize(effective, true),
                         xpsSheetArea(settings(), effective, page.pageSize(effective), page.orientation(effective)));
    };
    // Measured once under the old ticket and once under the new, so ticketSet() must stay between
    // the two calls.
    const auto [oldSize, oldArea] = paper();
    page.ticketSet(ticket);
    const auto [size, area] = paper();
    if (!page.hasMark(xpsPageMark::Folded) || size.equals(oldSize)) {
        return;
    }
    const float fit = oldArea.isEmpty() || area.isEmpty()
                          ? 1
                          : std::min({1.0f, area.width() / oldArea.width(), area.height() / oldArea.height()});
    // The contents are shrunk, never enlarged, and centred. Going from 400 by 600 to 300 by 500,
    // with areas in the same proportions, fit is 0.75; the offsets are 0 across and (500 - 450) /
    // 2 = 25 down.
    page.contentsWrap({fit, 0, 0, fit, (size.x - oldSize.x * fit) / 2, (size.y - oldSize.y * fit) / 2});
    page.root().setSize(size.x, size.y);
}

xpsLayoutInterleave::xpsLayoutInterleave(const xpsLayoutContext_t& context, const ptDocumentInterleaves& interleaves)
    : xpsLayout(context),
      duplicate_(interleaves.kind() == ptInterleavesKind::DuplicateInterleaves),
      media_(interleaves.media()) {}

bool xpsLayoutInterleave::pagePush(std::unique_ptr<xpsPage> page) {
    sheet_.push_back(std::move(page));
    // In duplex the first side waits for the second. If none comes, flush() sends it on alone.
    return (xpsIsDuplex(context()) && sheet_.size() == 1) || sheetEmit();
}

bool xpsLayoutInterleave::sheetEmit() {
    if (sheet_.empty()) {
        return true;
    }
    // A blank side that only fills a cover's sheet need not be marked itself.
    if (std::ranges::any_of(sheet_, [](const auto& side) { return side->isCover(); })) {
        return passOn(sheet_);
    }
    const auto ticketsOf = [&](const xpsPage& page) {
        // A copy needs paper of its original's size.
        return xpsSheetTickets_t::Derive(page.ticket(), media_, context(), duplicate_);
    };
    // On a sheet with one side, both entries derive from that same page. The second is null if the
    // media give no back.
    ptTicket* const tickets[] = {ticketsOf(*sheet_.front()).front, ticketsOf(*sheet_.back()).back};
    const cmnPoint_t size = sheet_.front()->pageSize(tickets[0]);

    xpsPageQueue interleave;
    const size_t sides = duplicate_ ? sheet_.size() : tickets[1] ? 2 : 1;
    for (size_t side = 0; side < sides; ++side) {
        interleave.push_back(duplicate_ ? sheet_[side]->copy() : createBlank(size, nullptr));
        interleave.back()->ticketSet(tickets[side]);
        interleave.back()->mark(xpsPageMark::Interleave);
    }
    // passOn() empties sheet_, which leaves it ready for the next sheet. The copies were made
    // above, while the originals were still held.
    return duplicate_ ? passOn(interleave) && passOn(sheet_) : passOn(sheet_) && passOn(interleave);
}
