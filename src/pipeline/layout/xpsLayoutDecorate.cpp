#include "pipeline/layout/xpsLayoutDecorate.h"

#include <ranges>

#include "pipeline/layout/xpsLayoutTickets.h"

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
    const ptTicket* ticket = page->isBlank() ? nullptr : effectiveTicket(*page);
    const ptPageWatermark* watermark = ticket ? ticket->getPageWatermark() : nullptr;
    if (watermark && isFor(*watermark, page->number()) && !watermark->apply(*page, ticket)) {
        return false;
    }
    return passOn(std::move(page));
}

bool xpsLayoutOverlay::pagePush(std::unique_ptr<xpsPage> page) {
    ++sides_;
    const ptTicket* ticket = page->isBlank() ? nullptr : effectiveTicket(*page);
    const ptDocumentOverlay* overlay = ticket ? ticket->getDocumentOverlay() : nullptr;
    if (overlay && !overlay->apply(*page, ticket, sides_, context().consumer.overlayByReference())) {
        return false;
    }
    return passOn(std::move(page));
}

bool xpsLayoutOverlay::flush() {
    sides_ = 0;
    return xpsLayout::flush();
}

bool xpsLayoutMediaException::pagePush(std::unique_ptr<xpsPage> page) {
    for (Rule& rule : rules_) {
        if (rule.exception.containsPage(page->number())) {
            page->ticketSet(xpsTicketDerive(rule.tickets, page->ticket(), context().package, [&](ptTicket& ticket) {
                xpsTicketMediaSet(ticket, rule.exception.media());
            }));
        }
    }
    return passOn(std::move(page));
}

// Each exception also sees the blanks that those before it have inserted.
bool xpsLayoutBlankException::pagePush(std::unique_ptr<xpsPage> page) {
    struct Pending {
        std::unique_ptr<xpsPage> page;
        size_t rule;
    };
    std::vector<Pending> stack;
    stack.push_back({std::move(page), 0});
    while (!stack.empty()) {
        auto [next, rule] = std::move(stack.back());
        stack.pop_back();
        while (rule < rules_.size() && !rules_[rule].exception.containsPage(next->number())) {
            ++rule;
        }
        if (rule < rules_.size()) {
            xpsPageQueue pages = withBlankSheet(std::move(next), rules_[rule]);
            for (auto& side : std::views::reverse(pages)) {
                stack.push_back({std::move(side), rule + 1});
            }
        } else if (!passOn(std::move(next))) {
            return false;
        }
    }
    return true;
}

xpsPageQueue xpsLayoutBlankException::withBlankSheet(std::unique_ptr<xpsPage> page, Rule& rule) {
    const auto tickets = xpsSheetTickets_t::Derive(rule.tickets, page->ticket(), rule.exception.media(), context());
    xpsPageQueue pages;
    for (ptTicket* ticket : {tickets.front, tickets.back}) {
        if (ticket) {
            pages.push_back(createBlank(page->pageSize(tickets.front), ticket));
        }
    }
    const bool sheetFirst = rule.exception.position() == ptBlankPosition::BeforeExceptionPages;
    pages.insert(sheetFirst ? pages.end() : pages.begin(), std::move(page));
    return pages;
}

bool xpsLayoutWatermarkException::pagePush(std::unique_ptr<xpsPage> page) {
    for (const Rule& rule : rules_) {
        if (!page->isBlank() && rule.exception.containsPage(page->number()) &&
            !rule.exception.content().apply(*page, effectiveTicket(*page))) {
            return false;
        }
    }
    return passOn(std::move(page));
}

bool xpsLayoutOverlayException::pagePush(std::unique_ptr<xpsPage> page) {
    for (const Rule& rule : rules_) {
        if (!page->isBlank() && rule.exception.containsPage(page->number()) &&
            !rule.exception.content().apply(*page, effectiveTicket(*page), page->number(),
                                            context().consumer.overlayByReference())) {
            return false;
        }
    }
    return passOn(std::move(page));
}
