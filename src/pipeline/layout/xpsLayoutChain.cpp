#include "pipeline/layout/xpsLayoutChain.h"

#include "pipeline/layout/xpsLayoutDelivery.h"
#include "printticket/ptTicket.h"

xpsLayoutChain::xpsLayoutChain(const xpsLayoutContext_t& context, xpsCopies_t& copies) : xpsLayout(context) {
    const cfgBase& config = settings();
    const ptTicket* ticket = context.ticket;

    insertNext(std::make_unique<xpsPageSink>(context, copies));
    append<xpsPageLoad>();
    append<xpsLayoutCsmSideReorder>();
    if (ticket && context.consumer.capsSmartCollate() &&
        ((ticket->isDocumentCollate() && config.featureDocCollate()) ||
         (!ticket->isJobCollate() && config.featureJobCopyCount()))) {
        append<xpsPageSmartCollate>(copies);
    }
}

void xpsLayoutChain::documentBegun() {}

bool xpsLayoutChain::isBooklet() const {
    return settings().featureBooklet() && context().ticket && context().ticket->isDocumentBooklet();
}

bool xpsLayoutChain::IsReversed(const cfgBase& settings, const ptTicket* ticket) {
    return settings.featurePageOrder() && ticket && ticket->isJobPageOrderReverse();
}
