// The changed tickets that stages give to pages. Pages that shared a ticket share the one derived from it, and no
// ticket is changed once a page has it. A source ticket may be null.
#pragma once

#include "pipeline/layout/xpsLayout.h"
#include "pipeline/xpsPackage.h"
#include "printticket/ptTicket.h"
#include "printticket/ptTicketLists.h"

struct ptSheetMedia_t;

// A copy of `source` with `change` applied; `known` holds those that have had the same change.
template <class Change>
ptTicket* xpsTicketDerive(ptPageTicketList& known, const ptTicket* source, opcPackage& package, Change change) {
    ptTicket* derived = known.find(source);
    if (!derived) {
        derived = &ptTicket::derive(source, package);
        change(*derived);
        known.add(source, derived);
    }
    return derived;
}

// Sets what the media has, and leaves the rest of the ticket alone.
void xpsTicketMediaSet(ptTicket& ticket, const ptSheetMedia_t& media);

// The ticket for a side that need not be a front.
ptTicket* xpsTicketUnforced(ptPageTicketList& known, const ptTicket* source, const xpsLayoutContext_t& context);

inline bool xpsIsDuplex(const xpsLayoutContext_t& context) { return context.ticket && context.ticket->isDuplex(); }

// For a sheet of its own on other media: a cover, an interleave or an inserted blank.
struct xpsSheetTickets_t {
    ptTicket* front = nullptr;
    ptTicket* back = nullptr;  // only in a duplex document

    static xpsSheetTickets_t Derive(ptPageTicketList& known, const ptTicket* source, const ptSheetMedia_t& media,
                                    const xpsLayoutContext_t& context);
};
