#pragma once

#include "package/opc/opcPart.h"

class ptTicket;

// A sequence, a document or a page: a part whose first related entry is kept for its PrintTicket.
class xpsPartTicketed : public opcPart {
public:
    // Null when the part has none of its own.
    ptTicket* ticket() const;
    void ticketSet(ptTicket* ticket);

protected:
    xpsPartTicketed(cmnStringView name, opcPartType_t type, opcPackage& package);
    xpsPartTicketed(const xpsPartTicketed&) = default;
};
