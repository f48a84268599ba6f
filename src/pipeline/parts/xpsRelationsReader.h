#pragma once

#include "package/opc/opcMarkup.h"
#include "package/opc/opcRelationships.h"
#include "package/zip/opcAccess.h"
#include "pipeline/parts/xpsPartTicketed.h"
#include "xml/xmlReader.h"

struct xpsRelationsKind_t;

// Reads the relationships of a sequence, a document or a page. It attaches the PrintTicket and a page's required
// resources to the part, and holds the other relationships to the rules of XPS. Every failure has been recorded.
class xpsRelationsReader : private xmlConsumer {
public:
    // Null when the part has no relationships within `steps` archive members. Throws for a wrong content type.
    static std::unique_ptr<xpsRelationsReader> Open(xpsPartTicketed& part, cmnStreamAccessFlags access,
                                                    uint32_t steps = kOpcUnlimitedSteps);

    // Whether the caller of the filter has asked that the job's own tickets be ignored.
    static bool TicketsIgnored(const opcPart& part);

    const cmnString& name() const { return reader_.sourceName(); }

    bool readAll() { return reader_.parseAll(markup_); }
    // Waits for no further piece once the ticket is known.
    bool readUpToTicket();

private:
    xpsRelationsReader(xpsPartTicketed& part, cmnStringView name, cmnStreamRef stream);

    xmlResult beginElement(const xmlName_t& name, xmlNamespaceList declared, const xmlAttributes& attributes,
                           xmlReader& reader) override;
    bool ticketAttach(const opcRelationship_t& relationship);
    bool resourceAttach(const opcRelationship_t& relationship);

    xpsPartTicketed& part_;
    const xpsRelationsKind_t& kind_;
    opcRelationships relationships_;
    xmlReader reader_;
    opcMarkup markup_;
};
