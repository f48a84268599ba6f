/*
 * Builds one document's chain by testing the settings, the merged ticket and the consumer, and
 * adding just the stages whose condition holds. The sink goes in first, and each later stage is
 * put behind the one added before it, so the sink stays last and the order of the append calls is
 * the order in which pages pass. The conditions are evaluated during construction, except that of
 * manual duplex, which waits for documentBegun().
 */
#include "pipeline/layout/xpsLayoutChain.h"

#include "pipeline/layout/xpsLayoutDecorate.h"
#include "pipeline/layout/xpsLayoutDelivery.h"
#include "pipeline/layout/xpsLayoutInserts.h"
#include "pipeline/layout/xpsLayoutNUp.h"
#include "pipeline/layout/xpsLayoutOrder.h"
#include "pipeline/layout/xpsLayoutPlacement.h"
#include "printticket/ptTicket.h"

xpsLayoutChain::xpsLayoutChain(const xpsLayoutContext_t& context, xpsCopies_t& copies) : xpsLayout(context) {
    // Uses insertNext() rather than append(), so last_ still points at the chain itself and the
    // next stage lands in front of the sink.
    insertNext(std::make_unique<xpsPageSink>(context, copies));
    append<xpsPageLoad>();
    appendPageStages();
    appendSheetStages();
    append<xpsLayoutCsmSideReorder>();
    appendFinishingStages();
    // Stands behind the covers and interleaves, so that the sheets they add count when it decides
    // whether the document has just one.
    appendIf<xpsPageSmartCollate>(copies.passes > 1 && context.consumer.capsSmartCollate(), copies);
}

// These see the document's pages, with their own numbers.
void xpsLayoutChain::appendPageStages() {
    const cfgBase& config = settings();
    appendIf<xpsLayoutMediaException>(hasExceptions());
    // The two watermark stages exclude each other. With wmZoom() the mark is drawn before scaling
    // and is scaled with the page; otherwise it is drawn on the scaled page.
    appendIf<xpsLayoutWatermark>(config.featureWatermarks() && config.wmZoom(), config.featureScaling());
    appendIf<xpsLayoutScale>(config.featureScaling());
    appendIf<xpsLayoutWatermark>(config.featureWatermarks() && !config.wmZoom(), false);
    appendIf<xpsLayoutWatermarkException>(hasExceptions());
}

// These make sides of the pages, and sheets of the sides.
void xpsLayoutChain::appendSheetStages() {
    const cfgBase& config = settings();
    const ptTicket* ticket = context().ticket;
    const ptZelCover* front = wantedCover(ticket ? ticket->getCoverFront() : nullptr);
    const ptZelCover* back = wantedCover(ticket ? ticket->getCoverBack() : nullptr);
    if (isBooklet()) {
        // Once folded, its outermost sheet is both.
        front = front ? front : back;
        // If only a back cover is asked for, it moves into `front`, and the booklet stage gets its
        // kind. Clearing `back` keeps a second cover from being added below.
        back = nullptr;
        append<xpsLayoutBooklet>(front ? front->kind() : ptZelCoverKind::NoCover);
    }
    if (front) {
        append<xpsLayoutZelCover>(*front, xpsPageMark::FrontCover);
    }
    appendIf<xpsLayoutNUp>(!isBooklet() && config.featureNUp() && asksForNUp());
    appendIf<xpsLayoutOverlay>(config.featureOverlays());
    appendIf<xpsLayoutOverlayException>(hasExceptions());
    // Its blank sheets enter behind N-up and the overlays, which therefore never see them, but
    // ahead of the back cover, which has to tell them from pages.
    appendIf<xpsLayoutBlankException>(hasExceptions());
    if (back) {
        append<xpsLayoutZelCover>(*back, xpsPageMark::BackCover);
    }
    appendIf<xpsLayoutPoster>(config.featurePoster());
    appendIf<xpsLayoutDuplex>(xpsIsDuplex(context()));
}

// These follow the output module's own ordering of the sides.
void xpsLayoutChain::appendFinishingStages() {
    const cfgBase& config = settings();
    const ptTicket* ticket = context().ticket;
    const ptDocumentInterleaves* interleaves = ticket ? ticket->getDocumentInterleaves() : nullptr;
    const ptBinding* binding = ticket ? ticket->getBinding() : nullptr;
    if (config.featureInterleaves() && interleaves && interleaves->kind() != ptInterleavesKind::NoInterleaves) {
        append<xpsLayoutInterleave>(*interleaves);
    }
    appendIf<xpsLayoutMirror>(config.featureMirrorImage() && ticket);
    appendIf<xpsLayoutBindingShift>(config.featureBindingShift() && binding && binding->isEdgeBinding());
    // Reversal comes after the interleaves, which need the sheets in reading order to be put on
    // the right side of them.
    appendIf<xpsLayoutReverse>(IsReversed(config, ticket));
}

const ptZelCover* xpsLayoutChain::wantedCover(const ptZelCover* cover) const {
    return settings().featureZelCovers() && cover && cover->kind() != ptZelCoverKind::NoCover ? cover : nullptr;
}

void xpsLayoutChain::documentBegun() {
    appendIf<xpsLayoutManualDuplex>(xpsIsDuplex(context()) && context().consumer.capsManualDuplex());
}

// True for exceptions of any kind, so a stage added because of it may find no rule of its own and
// then just passes pages on.
bool xpsLayoutChain::hasExceptions() const {
    return settings().featureExceptions() && context().ticket && !context().ticket->exceptions().empty();
}

bool xpsLayoutChain::asksForNUp() const {
    const ptNUp* nUp = context().ticket ? context().ticket->getNUp() : nullptr;
    return nUp && nUp->pagesPerSheet() > 1;
}

bool xpsLayoutChain::isBooklet() const {
    return settings().featureBooklet() && context().ticket && context().ticket->isDocumentBooklet();
}

bool xpsLayoutChain::IsReversed(const cfgBase& settings, const ptTicket* ticket) {
    return settings.featurePageOrder() && ticket && ticket->isJobPageOrderReverse();
}
