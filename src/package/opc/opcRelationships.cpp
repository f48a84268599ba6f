/*
 * Checks the relationships that a part declares when it is read, and writes those of a part that
 * is saved. On reading, parse() runs each attribute through its handler, which fills the
 * opcRelationship_t or records the Id; the reader of the particular part then judges the type and
 * calls acceptThumbnail or acceptOther. The Ids and the thumbnail flag accumulate in the object,
 * so one object must serve exactly one relationships part. Writing is separate and works from the
 * related_ list of opcPart alone.
 */
#include "package/opc/opcRelationships.h"

#include "config/cfgBase.h"
#include "package/opc/opcPackage.h"
#include "package/opc/opcStructure.h"
#include "xml/xmlAttributesDef.h"
#include "xml/xmlReader.h"
#include "xml/xmlWriter.h"

namespace {

bool isIdCharacter(char16_t c) { return cmnIsLetterOrDigit(c) || c == u'-' || c == u'.' || c == u'_'; }

}  // namespace

bool opcRelationships::parse(xmlReader& reader, const xmlAttributes& attributes, opcRelationship_t& out) {
    // The handlers are static or capture nothing, which lets one constant table serve all objects;
    // the object being filled and `*this` reach them as arguments.
    static constexpr xmlAttributeDef_t<opcRelationship_t, opcRelationships> kEntries[] = {
        {u"Type", xmlNamespaceId_t::None, 0,
         [](xmlReader&, cmnStringView value, opcRelationship_t& target, opcRelationships&) { target.type = value; }},
        {u"Target", xmlNamespaceId_t::None, 1, ParseRelationPartUri},
        {u"Id", xmlNamespaceId_t::None, 2, ParseRelationID},
    };
    static constexpr xmlAttributesDef_t<opcRelationship_t, opcRelationships> kAttributes{kEntries, 0b111};
    return kAttributes.parse(reader, attributes, out, *this);
}

void opcRelationships::ParseRelationPartUri(xmlReader& reader, cmnStringView value, opcRelationship_t& out,
                                            opcRelationships& self) {
    constexpr const char* kFunction = "opcPart::ParseRelationPartUri";
    // Resolution comes first because the type lookup needs the absolute name. From the root "/",
    // "a/../b.xml" becomes "/b.xml", while "../b.xml" fails since there is no folder to leave. The
    // message quotes the value as written, because a failed resolution leaves the target empty or
    // half built.
    if (!self.source_.resolvePartUri(value, out.target)) {
        reader.raise(cmnErrorCategory::Package, cmnErrorCode::Missing, kFunction,
                     "%ls[%u]: Could not resolve part name from referencing part; uri: %ls", value);
    }
    if (!self.source_.package().contentTypes().typeLookup(out.target, out.targetType)) {
        reader.raise(cmnErrorCategory::Package, cmnErrorCode::Invalid, kFunction,
                     "%ls[%u]: Failed to resolve content type for referenced part; uri: %ls", out.target);
    }
}

void opcRelationships::ParseRelationID(xmlReader& reader, cmnStringView value, opcRelationship_t&,
                                       opcRelationships& self) {
    constexpr const char* kFunction = "opcPart::ParseRelationID";
    if (!std::ranges::all_of(value, isIdCharacter)) {
        reader.raise(cmnErrorCategory::Markup, cmnErrorCode::Invalid, kFunction,
                     "%ls[%u]: Malformed relationship Id; id: %ls", value);
    }
    // The set refuses a value that it already holds, so uniqueness applies within the part being
    // read, across all calls of parse().
    if (!self.ids_.emplace(value).second) {
        reader.raise(cmnErrorCategory::Content, cmnErrorCode::Invalid, kFunction,
                     "%ls[%u]: Duplicate relationship Ids are not allowed; id: %ls", value);
    }
}

bool opcRelationships::acceptThumbnail(const xmlReader& reader, const opcRelationship_t& relationship) {
    if (hasThumbnail_) {
        return reader.reject(cmnErrorCategory::Content, cmnErrorCode::Invalid, reporter_,
                             "%ls[%u]: Multiple thumbnail relationships not allowed [M2.36a]");
    }
    if (relationship.targetType != opcPartType_t::Jpeg && relationship.targetType != opcPartType_t::Png) {
        return reader.reject(cmnErrorCategory::Content, cmnErrorCode::Invalid, reporter_,
                             "%ls[%u]: Thumbnail must be JPEG or PNG [M2.37a]");
    }
    // This class never opens the thumbnail, so existence is checked here, after the tests that
    // need no archive access.
    if (!source_.package().archive().partExists(relationship.target)) {
        return reader.reject(cmnErrorCategory::Content, cmnErrorCode::Missing, reporter_,
                             "%ls[%u]: Thumbnail part must exist in package [M2.77b]; uri: %ls", relationship.target);
    }
    // Set only after all checks have passed, so a rejected thumbnail does not count as the first
    // one.
    hasThumbnail_ = true;
    return true;
}

bool opcRelationships::acceptOther(const xmlReader& reader, const opcRelationship_t& relationship) const {
    // The relationship's own type is not examined; only the content type of its target decides.
    return relationship.targetType != opcPartType_t::Relationships ||
           reader.reject(cmnErrorCategory::Content, cmnErrorCode::Invalid, reporter_,
                         "%ls[%u]: Relationship parts may not have relationships [M1.25a]; uri: %ls",
                         relationship.target);
}

bool opcPart::relationsWrite(opcPackage& target) const {
    // Null places count as empty, and so does a list without places. Nothing is written then, and
    // that is a success.
    if (target.settings().noEmptyRels() && std::ranges::all_of(related_, std::logical_not())) {
        return true;
    }
    const cmnString name = relsNameMake();
    const opcStructurePart_t part{name, xmlNamespaceId_t::Relationships, u"Relationships",
                                  target.settings().archiveCompressMarkup(), true};
    return opcWriteStructurePart(target, part, [&](xmlWriter& writer) {
        for (size_t place = 0; place < related_.size(); ++place) {
            // A null place is skipped but keeps its number, so an Id always tells the place in the
            // list: a part, a null and another part give R0 and R2.
            if (!related_[place]) {
                continue;
            }
            xmlAttributes attributes;
            attributes.add(u"Target", related_[place]->name());
            attributes.add(u"Id", cmnFormatW(u"R%u", place));
            attributes.add(u"Type", cmnString(related_[place]->relationType()));
            // A failed element ends the writing at once, and the false goes back to
            // opcWriteStructurePart.
            if (!writer.emptyElement(u"Relationship", writer.namespaces().get(part.ns), attributes)) {
                return false;
            }
        }
        return true;
    });
}
