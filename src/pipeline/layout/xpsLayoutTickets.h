// The changed tickets that stages give to pages. Pages that shared a ticket share the one derived from it, and no
// ticket is changed once a page has it. A source ticket may be null.
#pragma once

#include "pipeline/layout/xpsLayout.h"
#include "pipeline/xpsPackage.h"
#include "printticket/ptTicket.h"

struct ptSheetMedia_t;

// With what the media has, which belongs to a feature of a ticket.
ptTicket* xpsTicketOnMedia(const ptTicket* source, const ptSheetMedia_t& media, const xpsLayoutContext_t& context);

// The ticket for a side that need not be a front.
ptTicket* xpsTicketUnforced(const ptTicket* source, xpsPackage& package);

inline bool xpsIsDuplex(const xpsLayoutContext_t& context) { return context.ticket && context.ticket->isDuplex(); }

// For a sheet of its own on other media: a cover, an interleave or an inserted blank.
struct xpsSheetTickets_t {
    ptTicket* front = nullptr;
    ptTicket* back = nullptr;  // only in a duplex document

    // The media belongs to a feature of a ticket.
    static xpsSheetTickets_t Derive(const ptTicket* source, const ptSheetMedia_t& media,
                                    const xpsLayoutContext_t& context, bool keepSize = false);
};
