#pragma once

#include "pipeline/layout/xpsLayout.h"
#include "pipeline/xpsCopies.h"

class ptZelCover;

// The stages that one document's ticket and the settings call for, in the order in which pages pass them. The chain
// is their head: push each page into it, and flush it after every pass over the document.
class xpsLayoutChain final : public xpsLayout {
public:
    // `copies` outlives the chain, which reports a document of a single sheet through it.
    xpsLayoutChain(const xpsLayoutContext_t& context, xpsCopies_t& copies);

    // Adds the stages that depend on what the consumer answers once the document has begun. Call it once.
    void documentBegun();

    bool isBooklet() const;
    static bool IsReversed(const cfgBase& settings, const ptTicket* ticket);

private:
    template <class Stage, class... Args>
    void append(Args&&... args) {
        last_ = &last_->insertNext(std::make_unique<Stage>(context(), std::forward<Args>(args)...));
    }

    template <class Stage, class... Args>
    void appendIf(bool wanted, Args&&... args) {
        if (wanted) {
            append<Stage>(std::forward<Args>(args)...);
        }
    }

    void appendPageStages();
    void appendSheetStages();
    void appendFinishingStages();
    // Null unless there is a cover to make.
    const ptZelCover* wantedCover(const ptZelCover* cover) const;
    bool hasExceptions() const;
    bool asksForNUp() const;

    xpsLayout* last_ = this;  // the stage before the sink
};
