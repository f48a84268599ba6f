/*
 * Reads the relationships part that belongs to a sequence, a document or a page and attaches what
 * it names. Open() finds the part and checks its content type, readUpToTicket() drives the parser
 * piece by piece, and beginElement() sends each relationship to ticketAttach(), resourceAttach()
 * or the general checks. The results land in the part itself: its ticket and, for a page, its
 * resources. kindOf() supplies the wording, error codes and ticket scope that differ between the
 * three.
 */
#include "pipeline/parts/xpsRelationsReader.h"

#include "config/cfgBase.h"
#include "pipeline/xpsMessage.h"
#include "pipeline/xpsPackage.h"
#include "printticket/ptTicket.h"

using enum cmnErrorCategory;
using enum cmnErrorCode;

// How the three kinds of part differ here.
struct xpsRelationsKind_t {
    // The two function names are what messages are recorded under, so that they name the part's
    // class and not this reader.
    const char* digestRelations;
    const char* beginElement;
    const char* element;
    const char* noun;
    ptTicketScope scope;
    // Category and code for a relationships part that breaks off between pieces: Package and
    // Missing for a sequence, Markup and Io for the others.
    cmnErrorCategory pieceCategory;
    cmnErrorCode pieceCode;
};

namespace {

const xpsRelationsKind_t& kindOf(const opcPart& part) {
    static constexpr xpsRelationsKind_t kSequence{"xpsDocumentSeq::digestRelations",
                                                  "xpsDocumentSeq::beginElement",
                                                  "FixedDocumentSequence",
                                                  "Sequence",
                                                  ptTicketScope::Job,
                                                  Package,
                                                  Missing};
    static constexpr xpsRelationsKind_t kDocument{"xpsDocument::digestRelations",
                                                  "xpsDocument::beginElement",
                                                  "FixedDocument",
                                                  "Document",
                                                  ptTicketScope::Document,
                                                  Markup,
                                                  Io};
    static constexpr xpsRelationsKind_t kPage{
        "xpsPage::digestRelations", "xpsPage::beginElement", "FixedPage", "Page", ptTicketScope::Page, Markup, Io};
    // Whatever is neither a page nor a document is treated as a sequence.
    return part.type() == opcPartType_t::FixedPage       ? kPage
           : part.type() == opcPartType_t::FixedDocument ? kDocument
                                                         : kSequence;
}

}  // namespace

// Null means that no relationships part could be opened within `steps`, which the list takes as
// having none. A part that is there but has an unknown or wrong content type throws instead.
std::unique_ptr<xpsRelationsReader> xpsRelationsReader::Open(xpsPartTicketed& part, cmnStreamAccessFlags access,
                                                             uint32_t steps) {
    const xpsRelationsKind_t& kind = kindOf(part);
    const cmnString name = part.relsNameMake();
    cmnStreamRef stream = part.package().archive().partOpen(name, access, steps);
    if (!stream) {
        return nullptr;
    }
    opcPartType_t type{};
    if (!part.package().contentTypes().typeLookup(name, type)) {
        cmnErrorLog::Throw(Package, Invalid, kind.digestRelations, "%ls: Failed to resolve %s relationship part type",
                           name, kind.element);
    }
    if (type != opcPartType_t::Relationships) {
        cmnErrorLog::Throw(Content, Invalid, kind.digestRelations,
                           "%ls: %s relationship part does not have relationship content type [M1.30b].", name,
                           kind.element);
    }
    return std::unique_ptr<xpsRelationsReader>(new xpsRelationsReader(part, name, std::move(stream)));
}

// Lists ask this before opening their relationships and then skip them altogether; ticketAttach()
// asks again for a reader that is open anyway.
bool xpsRelationsReader::TicketsIgnored(const opcPart& part) {
    return part.package().settings().callerInfo().flags.has(cfgCallerFlag::IgnorePartTickets);
}

// relationships_ is given kind_.beginElement, so kind_ has to be initialised before it.
xpsRelationsReader::xpsRelationsReader(xpsPartTicketed& part, cmnStringView name, cmnStreamRef stream)
    : part_(part),
      kind_(kindOf(part)),
      relationships_(part, kind_.beginElement),
      reader_(name, std::move(stream), part.package().namespaces()),
      markup_({xmlNamespaceId_t::Relationships, xmlNamespaceId_t::MarkupCompatibility}, *this) {}

bool xpsRelationsReader::readUpToTicket() {
    for (;;) {
        const xmlResult result = reader_.parse(markup_);
        // The ticket is looked for only after parse() returns, so relationships that follow it in
        // the same piece are still handled. If the first of three pieces brings the ticket, the
        // other two are not waited for. Without a ticket the loop goes on until parse() answers
        // something other than Pending, or no further piece comes, which is an error.
        if (result != xmlResult::Pending || part_.ticket()) {
            return result != xmlResult::Fail;
        }
        if (!reader_.pieceNext()) {
            return xpsMessage_t{kind_.digestRelations, kind_.pieceCategory, kind_.pieceCode,
                                "%ls: Cannot advance to next piece in part stream"}
                .record(name());
        }
    }
}

xmlResult xpsRelationsReader::beginElement(const xmlName_t& name, xmlNamespaceList, const xmlAttributes& attributes,
                                           xmlReader& reader) {
    // Other elements, such as the root that encloses the relationships, are accepted without a
    // look.
    if (!opcRelationships::isRelationship(name)) {
        return xmlResult::Ok;
    }
    opcRelationship_t relationship;
    if (!relationships_.parse(reader, attributes, relationship)) {
        return xmlResult::Fail;
    }
    if (relationship.type == kOpcRelationPrintTicket) {
        return xmlOkIf(ticketAttach(relationship));
    }
    // Required resources matter only to a page; on a sequence or a document they go to
    // acceptOther() like any remaining type.
    if (relationship.type == kOpcRelationRequiredResource && part_.type() == opcPartType_t::FixedPage) {
        return xmlOkIf(resourceAttach(relationship));
    }
    if (relationship.type == kOpcRelationThumbnail) {
        return xmlOkIf(relationships_.acceptThumbnail(reader, relationship));
    }
    return xmlOkIf(relationships_.acceptOther(reader, relationship));
}

// The checks run in a fixed order: a second ticket, then the content type, then whether tickets
// are ignored. A target of the wrong type is therefore reported even when tickets are ignored,
// while a second ticket is not, as the first was never attached.
bool xpsRelationsReader::ticketAttach(const opcRelationship_t& relationship) {
    const bool isPage = part_.type() == opcPartType_t::FixedPage;
    if (const ptTicket* existing = part_.ticket()) {
        return xpsMessage_t{kind_.beginElement, isPage ? Content : Package, Conflict,
                            "%ls[%u]: %s has existing ticket; exist: %ls, new: %ls"}
            .recordAt(reader_, kind_.noun, existing->name(), relationship.target);
    }
    if (relationship.targetType != opcPartType_t::PrintTicket) {
        return xpsMessage_t{kind_.beginElement, Content, Invalid,
                            "%ls[%u]: Invalid content type for PrintTicket [M2.10b]"}
            .recordAt(reader_);
    }
    if (TicketsIgnored(part_)) {
        return true;
    }
    opcPackage& package = part_.package();
    // The ticket comes from the package's cache, and the part is given a plain pointer to it.
    auto* ticket = opcPartAs<ptTicket>(package.cache().lookup(relationship.target, relationship.targetType, package));
    if (!ticket && isPage) {
        return xpsMessage_t{kind_.beginElement, Package, Missing,
                            "%ls[%u]: Cannot reference the print ticket; uri: %ls"}
            .recordAt(reader_, relationship.target);
    }
    if (!ticket) {
        return xpsMessage_t{kind_.beginElement, Package, Missing, "Cannot reference print ticket; uri: %ls"}.record(
            relationship.target);
    }
    part_.ticketSet(ticket);
    // The scope follows the part that refers to the ticket: Job for a sequence, Document for a
    // document, Page for a page.
    ticket->scopeLower(kind_.scope);
    if (isPage) {
        // The cast is unchecked, so a page read here must belong to an xpsPackage.
        static_cast<xpsPackage&>(package).pageTicketUse(*ticket);
    }
    return true;
}

// Reached only for pages. A resource named ahead of the ticket does not take the ticket's place,
// because the first related entry is reserved when the part is constructed.
bool xpsRelationsReader::resourceAttach(const opcRelationship_t& relationship) {
    opcPackage& package = part_.package();
    opcPart* resource = package.cache().lookup(relationship.target, relationship.targetType, package);
    if (!resource) {
        return xpsMessage_t{kind_.beginElement, Package, Missing, "%ls[%u]: Could not reference resource; uri: %ls"}
            .recordAt(reader_, relationship.target);
    }
    return part_.relatedAdd(*resource) ||
           xpsMessage_t{kind_.beginElement, Package, Failure, "%ls[%u]: Failed to add relationship to part; uri: %ls"}
               .recordAt(reader_, relationship.target);
}
