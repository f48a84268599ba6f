/*
 * Reads the package relationships to find the document sequence that the job starts with and, if
 * settings allow, the discard control. digest() checks the content type of the relationships part,
 * opens it and hands a reader to readUntilStartPart, which parses piece by piece and feeds the
 * elements to RootConsumer. The consumer checks the structure and stores what it accepts in the
 * opcRoot, and the loop watches the root to know when to stop. The content types must therefore be
 * available before digest() is called.
 */
#include "package/opc/opcRoot.h"

#include "config/cfgBase.h"
#include "package/opc/opcMarkup.h"
#include "package/opc/opcPackage.h"
#include "package/opc/opcPartFactory.h"
#include "package/opc/opcRelationships.h"
#include "package/opc/opcStructure.h"
#include "xml/xmlReader.h"

namespace {

constexpr const char* kBeginElement = "opcRoot::beginElement";

// Accepts one Relationships element with Relationship children and nothing deeper. depth_ counts
// the open elements, and it and the Ids seen so far must survive from one piece of the stream to
// the next.
class RootConsumer final : public xmlConsumer {
public:
    explicit RootConsumer(opcRoot& root) : root_(root), relationships_(root, kBeginElement) {}

    xmlResult beginElement(const xmlName_t& name, xmlNamespaceList, const xmlAttributes& attributes,
                           xmlReader& reader) override {
        if (!opcCheckNamespace(reader, kBeginElement, name, xmlNamespaceId_t::Relationships)) {
            return xmlResult::Fail;
        }
        if (++depth_ == 1) {
            return xmlOkIf(opcCheckRoot(reader, kBeginElement, name, attributes, u"Relationships"));
        }
        // Depth 3 would be an element inside a Relationship, which is refused whatever its name.
        if (depth_ > 2 || !opcRelationships::isRelationship(name)) {
            return xmlOkIf(reader.reject(kBeginElement, "%ls[%u]: Unexpected element; nm: %ls", name.local));
        }
        opcRelationship_t relationship;
        // parse() has to succeed first, because accept() decides by the type, target and content
        // type that it fills in.
        return xmlOkIf(relationships_.parse(reader, attributes, relationship) && accept(reader, relationship));
    }

    xmlResult endElement(const xmlName_t& name, xmlReader& reader) override {
        constexpr const char* kFunction = "opcRoot::endElement";
        // The comparison uses the depth before the decrement: 2 means that a Relationship is
        // closing, 1 the enclosing Relationships.
        const cmnStringView expected = depth_-- == 2 ? u"Relationship" : u"Relationships";
        return xmlOkIf(opcCheckNamespace(reader, kFunction, name, xmlNamespaceId_t::Relationships) &&
                       (name.local == expected ||
                        reader.reject(kFunction, "%ls[%u]: Expecting closse for %ls element but encountered %ls",
                                      expected, name.local)));
    }

private:
    // Relationship types are compared without regard to case. Types unknown here are tolerated and
    // only have their target checked.
    bool accept(const xmlReader& reader, const opcRelationship_t& relationship) {
        if (palEqualsNoCase(relationship.type, kOpcRelationStartPart)) {
            return acceptStartPart(reader, relationship);
        }
        if (palEqualsNoCase(relationship.type, kOpcRelationDiscardControl)) {
            return acceptDiscardControl(reader, relationship);
        }
        return palEqualsNoCase(relationship.type, kOpcRelationThumbnail)
                   ? relationships_.acceptThumbnail(reader, relationship)
                   : relationships_.acceptOther(reader, relationship);
    }

    bool acceptStartPart(const xmlReader& reader, const opcRelationship_t& relationship) {
        if (relationship.targetType != opcPartType_t::FixedDocumentSequence) {
            return reader.reject(
                cmnErrorCategory::Content, cmnErrorCode::Invalid, kBeginElement,
                "%ls[%u]: Invalid content type for FixedDocumentSequence relationship [M2.14a]; uri: %ls",
                relationship.target);
        }
        // The reading loop looks at the start part only between calls of parse(), so a second
        // sequence can still turn up within the same call.
        if (root_.startPart()) {
            return reader.reject(cmnErrorCategory::Content, cmnErrorCode::Duplicate, kBeginElement,
                                 "%ls[%u]: Multiple fixed document sequences not allowed; uri: %ls",
                                 relationship.target);
        }
        opcPackage& package = root_.package();
        // The sequence comes straight from the factory, not the cache, and the root becomes its
        // owner. If the factory answers null, the element fails.
        root_.startPartSet(package.cache().factory().create(relationship.target, relationship.targetType, package));
        return root_.startPart() != nullptr;
    }

    bool acceptDiscardControl(const xmlReader& reader, const opcRelationship_t& relationship) {
        if (relationship.targetType != opcPartType_t::DiscardControl) {
            return reader.reject(cmnErrorCategory::Content, cmnErrorCode::Invalid, kBeginElement,
                                 "%ls[%u]: Invalid content type for DiscardControl; uri: %ls", relationship.target);
        }
        if (root_.discardControl()) {
            return reader.reject(cmnErrorCategory::Package, cmnErrorCode::Duplicate, kBeginElement,
                                 "%ls[%u]: Package has existing discard control; uri: %ls",
                                 root_.discardControl()->name());
        }
        opcPackage& package = root_.package();
        // When discards are not obeyed, the relationship is still checked but the part is not
        // loaded, and discardControl() stays null.
        if (!package.settings().obeyDiscards()) {
            return true;
        }
        // The cache keeps ownership; the root only refers to the part. lookup() may answer null,
        // for instance for a cached part of another type, which the next test reports.
        root_.relatedSecondSet(package.cache().lookup(relationship.target, relationship.targetType, package));
        return root_.discardControl() ||
               reader.reject(cmnErrorCategory::Package, cmnErrorCode::Missing, kBeginElement,
                             "%ls[%u]: Cannot reference discard control part; uri: %ls", relationship.target);
    }

    opcRoot& root_;
    opcRelationships relationships_;
    int depth_ = 0;
};

// `format` takes the root's name.
bool digestFailed(const opcRoot& root, cmnErrorCategory category, cmnErrorCode code, std::string_view format) {
    cmnErrorLog::Record(category, code, "opcRoot::digest", format, root.name());
    return false;
}

bool readUntilStartPart(opcRoot& root, xmlReader& reader) {
    // Created outside the loop, since the next piece continues in the middle of the markup and
    // needs the depth and Ids reached so far.
    RootConsumer consumer(root);
    opcMarkup markup({xmlNamespaceId_t::Relationships, xmlNamespaceId_t::MarkupCompatibility}, consumer);
    while (!root.hasFlag(opcPartFlags::Complete) && !root.startPart()) {
        const xmlResult result = reader.parse(markup);
        if (result == xmlResult::Fail) {
            return false;
        }
        // Ok means that the markup has ended, and completes the root. With any other result except
        // Fail the next piece is fetched, but not once the start part is known: the sequence can
        // then be used without waiting for the remaining relationships.
        if (result == xmlResult::Ok) {
            root.complete();
        } else if (!root.startPart() && !reader.pieceNext()) {
            return digestFailed(root, cmnErrorCategory::Package, cmnErrorCode::Missing,
                                "%ls: Cannot advance to next piece in part stream;");
        }
    }
    // Markup that ended properly without naming a sequence leaves the loop through Complete and
    // fails here.
    return root.startPart() || digestFailed(root, cmnErrorCategory::Package, cmnErrorCode::Missing,
                                            "%ls: Failed to retrieve a FixedDocument sequence relationship");
}

}  // namespace

opcRoot::opcRoot(opcPackage& package) : opcPart(u"/", opcPartType_t::Root, package) {
    // Two places: the first for the start part, the second for the discard control.
    relatedReserve(2);
    setFlag(opcPartFlags::Compress, package.settings().archiveCompressMarkup());
}

// startPart_ is destroyed before the base class, whose first place still points to it. Clearing
// that place first keeps the base from touching a deleted part.
opcRoot::~opcRoot() { relatedFirstSet(nullptr); }

void opcRoot::startPartSet(std::unique_ptr<opcPart> part) {
    // The place must change before the assignment deletes the previous start part; in the opposite
    // order it would briefly point to a deleted object.
    relatedFirstSet(part.get());
    startPart_ = std::move(part);
}

bool opcRoot::digest() try {
    // For the name "/" the folder is "/" and the rest is empty, which gives "/_rels/.rels".
    const cmnString relsName = relsNameMake();
    opcPartType_t relsType{};
    if (!package().contentTypes().typeLookup(relsName, relsType)) {
        return digestFailed(*this, cmnErrorCategory::Content, cmnErrorCode::Invalid,
                            "Failed to determine relationship type of root part; uri: %ls");
    }
    // Checked before the stream is opened, so data declared as something else is never parsed as
    // relationships.
    if (relsType != opcPartType_t::Relationships) {
        return digestFailed(*this, cmnErrorCategory::Content, cmnErrorCode::Invalid,
                            "Content type of root part is not relation type; uri: %ls");
    }
    cmnStreamRef stream = package().archive().partOpen(relsName, kOpcReadArrived);
    if (!stream) {
        return digestFailed(*this, cmnErrorCategory::Package, cmnErrorCode::Missing,
                            "Root part cannot be located; uri: %ls");
    }
    xmlReader reader(relsName, std::move(stream), package().namespaces());
    return readUntilStartPart(*this, reader);
} catch (const std::exception& exception) {
    // Exceptions from the parsing, the archive or an allocation are recorded here, so for the
    // caller they look like any other failed digest.
    cmnErrorLog::RecordCaught(cmnErrorCategory::Package, "opcRoot::digest", exception);
    return false;
}
