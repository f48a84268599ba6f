#pragma once

#include "pipeline/layout/xpsLayoutChain.h"

class xpsDiscard;

// Prints one document of a job, with all of its copies.
class xpsDocumentRun {
public:
    // `job` holds the job's merged ticket. `discard` is null unless this is the last time that the document is needed.
    xpsDocumentRun(const xpsLayoutContext_t& job, xpsDocument& document, xpsDiscard* discard)
        : context_(job), document_(document), discard_(discard) {}

    // `jobCopies` are those of the job that have been left to its documents, `jobPasses` those that have not.
    bool process(uint32_t jobCopies, uint32_t jobPasses);
    // Whether the page ranges have left anything to print. If not, no copies are made of it.
    bool hasPages() const { return hasPages_; }

private:
    bool ticketsMake();
    void copiesDivide(uint32_t jobCopies);
    bool pagesSelect();
    bool pagesPush(xpsLayoutChain& chain, bool lastPass);

    xpsLayoutContext_t context_;
    xpsDocument& document_;
    xpsDiscard* discard_;
    ptTicket* deviceTicket_ = nullptr;
    xpsCopies_t copies_;
    bool hasPages_ = false;
};
