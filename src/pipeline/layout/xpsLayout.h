#pragma once

#include "pipeline/parts/xpsPage.h"
#include "pipeline/xpsConsumer.h"

// What the stages of one document work with. All of it outlives them; the tickets may be null.
struct xpsLayoutContext_t {
    xpsPackage& package;
    xpsConsumer& consumer;
    ptTicket* ticket;          // the job's, the document's and the override, merged
    ptTicket* overrideTicket;  // the caller's, which is merged last at every level
};

// One step of page layout. Takes pages in order and passes zero or more on; owns the next stage.
// flush() ends a document and leaves the stage ready for the next copy of it.
//
// False, or an exception, abandons the document; the pages that a stage still holds go with it.
class xpsLayout {
public:
    explicit xpsLayout(const xpsLayoutContext_t& context) : context_(context) {}
    virtual ~xpsLayout();
    xpsLayout(const xpsLayout&) = delete;
    xpsLayout& operator=(const xpsLayout&) = delete;

    // The base forwards each to the next stage, and answers false when there is none.
    virtual bool pagePush(std::unique_ptr<xpsPage> page);
    virtual bool flush();

    // Puts a stage directly behind this one, and answers it.
    xpsLayout& insertNext(std::unique_ptr<xpsLayout> stage);

protected:
    const xpsLayoutContext_t& context() const { return context_; }
    const cfgBase& settings() const;

    bool passOn(std::unique_ptr<xpsPage> page) { return xpsLayout::pagePush(std::move(page)); }
    // From the front of the queue until it is empty or a page fails.
    bool passOn(xpsPageQueue& pages);

    // The document's ticket merged with the page's. Null when there is none at all. Throws when a merge fails.
    ptTicket* effectiveTicket(const xpsPage& page) const;

    // A portrait page that is marked as blank.
    std::unique_ptr<xpsPage> createBlank(cmnPoint_t size, ptTicket* ticket) const;

private:
    xpsLayoutContext_t context_;
    std::unique_ptr<xpsLayout> next_;
};
