/*
 * Links the stages into a chain in which each stage owns the next, and supplies what they do by
 * default: hand a page or a flush straight to the stage behind. Pages travel by unique ownership,
 * so the sender no longer has one that it has passed on.
 */
#include "pipeline/layout/xpsLayout.h"

#include "pipeline/xpsPackage.h"
#include "printticket/ptTicket.h"

xpsLayout::~xpsLayout() = default;

bool xpsLayout::pagePush(std::unique_ptr<xpsPage> page) { return next_ && next_->pagePush(std::move(page)); }

bool xpsLayout::flush() { return next_ && next_->flush(); }

xpsLayout& xpsLayout::insertNext(std::unique_ptr<xpsLayout> stage) {
    // The new stage takes over the rest of the chain first. Assigning next_ before that would
    // destroy every stage behind this one.
    stage->next_ = std::move(next_);
    next_ = std::move(stage);
    return *next_;
}

const cfgBase& xpsLayout::settings() const { return context_.package.settings(); }

bool xpsLayout::passOn(xpsPageQueue& pages) {
    while (!pages.empty()) {
        std::unique_ptr<xpsPage> page = std::move(pages.front());
        pages.pop_front();
        if (!passOn(std::move(page))) {
            return false;
        }
    }
    return true;
}

ptTicket* xpsLayout::effectiveTicket(const xpsPage& page) const {
    ptTicket* merged = nullptr;
    if (!ptTicket::merge(context_.ticket, page.ticket(), merged)) {
        throw cmnException("xpsLayout::pagePush", "Failed to merge page and document tickets; uri: %ls", page.name());
    }
    return merged;
}

std::unique_ptr<xpsPage> xpsLayout::createBlank(cmnPoint_t size, ptTicket* ticket) const {
    auto page = std::make_unique<xpsPage>(size, cfgOrientation::Portrait, ticket, context_.package);
    page->mark(xpsPageMark::Blank);
    return page;
}
