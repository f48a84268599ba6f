#include "pipeline/layout/xpsLayoutTickets.h"

#include "printticket/features/ptMedia.h"

void xpsTicketMediaSet(ptTicket& ticket, const ptSheetMedia_t& media) {
    if (media.type) {
        ticket.setPageMediaType(&*media.type);
    }
    if (media.bin) {
        ticket.setPageInputBin(&*media.bin);
    }
    if (media.size && !media.size->usesPageMediaSize()) {
        ticket.setPageMediaSize(&*media.size);
    }
}

ptTicket* xpsTicketUnforced(ptPageTicketList& known, const ptTicket* source, const xpsLayoutContext_t& context) {
    return xpsTicketDerive(known, source, context.package, [&](ptTicket& ticket) {
        if (context.ticket && context.ticket->isPageForceFrontSide()) {
            ticket.setPageForceFrontSideNone();
        } else {
            ticket.setPageForceFrontSide(false);
        }
    });
}

xpsSheetTickets_t xpsSheetTickets_t::Derive(ptPageTicketList& known, const ptTicket* source,
                                            const ptSheetMedia_t& media, const xpsLayoutContext_t& context) {
    ptTicket* front = xpsTicketDerive(known, source, context.package, [&](ptTicket& ticket) {
        xpsTicketMediaSet(ticket, media);
        ticket.setPageForceFrontSide(true);
    });
    return {front, xpsIsDuplex(context) ? xpsTicketUnforced(known, front, context) : nullptr};
}
