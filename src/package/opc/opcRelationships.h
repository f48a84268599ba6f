// What the readers of relationships parts (package root, sequence, document, page) have in common.
#pragma once

#include "common/cmnContainers.h"
#include "package/opc/opcPart.h"
#include "xml/xmlAttributes.h"

#include <unordered_set>

class xmlReader;

inline constexpr cmnStringView kOpcRelationStartPart = u"http://schemas.microsoft.com/xps/2005/06/fixedrepresentation";
inline constexpr cmnStringView kOpcRelationDiscardControl = u"http://schemas.microsoft.com/xps/2005/06/discard-control";
inline constexpr cmnStringView kOpcRelationRequiredResource =
    u"http://schemas.microsoft.com/xps/2005/06/required-resource";
inline constexpr cmnStringView kOpcRelationPrintTicket = u"http://schemas.microsoft.com/xps/2005/06/printticket";
inline constexpr cmnStringView kOpcRelationThumbnail =
    u"http://schemas.openxmlformats.org/package/2006/relationships/metadata/thumbnail";

struct opcRelationship_t {
    cmnStringView type;  // points into the reader's buffer
    cmnString target;    // an absolute part name
    opcPartType_t targetType = opcPartType_t::Other;
};

// The state of reading one relationships part. Every false has been recorded in the job's log.
class opcRelationships {
public:
    // Targets are resolved against `source`. `reporter` is the method that the rule checks below are recorded under.
    opcRelationships(const opcPart& source, const char* reporter) : source_(source), reporter_(reporter) {}

    static bool isRelationship(const xmlName_t& element) {
        return element.is(xmlNamespaceId_t::Relationships, u"Relationship");
    }

    // Parses the attributes of one Relationship: resolves the Target, finds its content type, checks the Id.
    bool parse(xmlReader& reader, const xmlAttributes& attributes, opcRelationship_t& out);
    // A thumbnail must be the only one, a JPEG or a PNG, and present in the archive.
    bool acceptThumbnail(const xmlReader& reader, const opcRelationship_t& relationship);
    // A relationship of a type that the reader has no use for must not point to a relationships part.
    bool acceptOther(const xmlReader& reader, const opcRelationship_t& relationship) const;

private:
    static void ParseRelationPartUri(xmlReader& reader, cmnStringView value, opcRelationship_t& out,
                                     opcRelationships& self);
    static void ParseRelationID(xmlReader& reader, cmnStringView value, opcRelationship_t& out, opcRelationships& self);

    const opcPart& source_;
    const char* reporter_;
    std::unordered_set<cmnString, cmnTextHash> ids_;
    bool hasThumbnail_ = false;
};
