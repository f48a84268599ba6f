/*
 * Keeps a part's ticket in the first entry of its related parts, where ticket() and ticketSet()
 * find it.
 */
#include "pipeline/parts/xpsPartTicketed.h"

#include "config/cfgBase.h"
#include "package/opc/opcPackage.h"
#include "printticket/ptTicket.h"

xpsPartTicketed::xpsPartTicketed(cmnStringView name, opcPartType_t type, opcPackage& package)
    : opcPart(name, type, package) {
    // Sets the ticket's entry aside before any resource can be added.
    relatedReserve(1);
    setFlag(opcPartFlags::Compress, package.settings().archiveCompressMarkup());
}

ptTicket* xpsPartTicketed::ticket() const { return opcPartAs<ptTicket>(relatedFirst()); }

void xpsPartTicketed::ticketSet(ptTicket* ticket) { relatedFirstSet(ticket); }
