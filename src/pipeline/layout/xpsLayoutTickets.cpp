/*
 * Makes print tickets for other media or another sheet side by handing the package a source
 * ticket, a key text and a function that applies the change. The media's address is part of the
 * key, so the same object gives the same text each time a change is asked for. For a sheet of its
 * own, the back is derived from the front and so starts with the same media.
 */
#include "pipeline/layout/xpsLayoutTickets.h"

#include "printticket/features/ptMedia.h"

namespace {

// Features stay where they are until the job ends.
uintptr_t identityOf(const ptSheetMedia_t& media) { return reinterpret_cast<uintptr_t>(&media); }

void mediaSet(ptTicket& ticket, const ptSheetMedia_t& media, bool keepSize) {
    if (media.type) {
        ticket.setPageMediaType(&*media.type);
    }
    if (media.bin) {
        ticket.setPageInputBin(&*media.bin);
    }
    if (media.size && !media.size->usesPageMediaSize() && !keepSize) {
        ticket.setPageMediaSize(&*media.size);
    }
}

}  // namespace

ptTicket* xpsTicketOnMedia(const ptTicket* source, const ptSheetMedia_t& media, const xpsLayoutContext_t& context) {
    return context.package.ticketDerive(source, cmnFormat("media %X", identityOf(media)),
                                        [&](ptTicket& ticket) { mediaSet(ticket, media, false); });
}

ptTicket* xpsTicketUnforced(const ptTicket* source, xpsPackage& package) {
    return package.ticketDerive(source, "front: None", [](ptTicket& ticket) { ticket.setPageForceFrontSide(false); });
}

xpsSheetTickets_t xpsSheetTickets_t::Derive(const ptTicket* source, const ptSheetMedia_t& media,
                                            const xpsLayoutContext_t& context, bool keepSize) {
    const auto change = [&](ptTicket& ticket) {
        mediaSet(ticket, media, keepSize);
        ticket.setPageForceFrontSide(true);
    };
    // keepSize goes into the key because the same media gives a different ticket with it.
    ptTicket* front =
        context.package.ticketDerive(source, cmnFormat("sheet %X %u", identityOf(media), keepSize), change);
    return {front, xpsIsDuplex(context) ? xpsTicketUnforced(front, context.package) : nullptr};
}
