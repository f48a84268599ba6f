/*
 * Supplies what sets a document sequence and a fixed document apart from the list that both are
 * built on. Each class hands xpsPartList a constant table of part types, element names, name
 * patterns and error messages, and overrides a few hooks. Of these, childMark() passes a child's
 * name to the package, and childRead() gives a child what it needs from its list: a page its
 * number, a document the Rerun flag. Page numbers matter later, when pagesFilter() drops the pages
 * outside the requested ranges.
 */
#include "pipeline/parts/xpsDocument.h"

#include "package/opc/opcRelationships.h"
#include "pipeline/parts/xpsListKind.h"
#include "pipeline/xpsPackage.h"
#include "printticket/features/ptLayoutFeatures.h"

namespace {

using enum cmnErrorCategory;
using enum cmnErrorCode;

// The initializers must keep the order in which xpsListKind_t declares its fields, or the code
// does not compile. A field that is left out is still accepted and starts out empty, so a new
// field needs a value in both tables.
constexpr xpsListKind_t sequenceKind() {
    // These four names are shared by several messages each; a function that appears in just one
    // message is spelled out there.
    const char* digest = "xpsDocumentSeq::digest";
    const char* element = "xpsDocumentSeq::beginElement";
    const char* write = "xpsDocumentSeq::write";
    const char* add = "xpsDocumentSeq::documentAdd";
    // Each message holds the reporting function, a category, a code and a format. The arguments
    // are matched to the format by position, so the wording can change freely, but the number,
    // type and order of the % fields must stay in step with the code that records the message.
    return {
        .type = opcPartType_t::FixedDocumentSequence,
        .childType = opcPartType_t::FixedDocument,
        .rootElement = u"FixedDocumentSequence",
        .childElement = u"DocumentReference",
        .nameFormat = u"/DocumentSequence_%d.%s",
        .extension = u"fdseq",
        .notFound{digest, Package, Io, "Failed to locate FixedDocumentSequence part; uri: %ls"},
        .noNextPiece{digest, Package, Missing, "%ls: Cannot advance to next piece in part stream"},
        .empty{digest, Content, Invalid, "%ls: Document sequence must contain nonzero number of fixed documents"},
        .badTicket{"xpsDocumentSeq::digestRelations", Package, Invalid, "%ls: Failed to digest print ticket; uri: %ls"},
        .queryFailed{"xpsDocumentSeq::documentQuery", Package, Missing, "%ls: Failed to digest next sequence piece"},
        .badNamespace{element, Content, Invalid, "%ls[%u]: Invalid document sequence namespace; uri: %ls"},
        .noSource{element, Markup, Invalid,
                  "%ls[%u]: Could not find Source attribute in DocumentReference element; uri: %ls"},
        .badSource{element, Package, Missing, "%ls[%u]: Could not resolve the part name to document; uri: %ls"},
        .noChildType{element, Package, Invalid, "%ls[%u]: Failed to resolve document part type; uri: %ls"},
        .wrongChildType{element, Content, Invalid,
                        "%ls[%u]: DocumentReference part is not a fixed document type; uri: %ls"},
        .listedTwice{element, Content, Invalid, "%ls[%u]: FixedDocument referenced multiple times; uri: %ls"},
        .notCreated{element, Package, Missing, "%ls[%u]: Failed to create fixed document part; uri: %ls"},
        .notAdded{element, Package, Failure, "Failed to add document to sequence; uri: %ls"},
        .resourceNotWritten{"xpsDocumentSeq::resourcesWrite", Package, Io,
                            "Could not write resource for seq to archive; uri: %ls, rscuri: %ls"},
        .resourcesNotWritten{write, Package, Io, "Failed to write sequence resources; uri: %ls"},
        .rootNotBegun{write, Package, Io, "Could not start FixedDocumentSequence element; uri: %ls"},
        .childNotWritten{write, Package, Io, "Failed to write document element to sequence; uri: %ls, docuri: %ls"},
        .notCompleted{write, Package, Io, "Failed to complete sequence write; uri: %ls"},
        .notFlushed{write, Package, Io, "Could not flush writer on incomplete sequence; uri: %ls"},
        .elementNotWritten{"xpsDocumentSeq::documentElementWrite", Package, Io,
                           "Failed to write DocumentReference element; uri: %ls, docuri: %ls"},
        .addedNotWritten{add, Package, Io, "Failed to write document element to sequence stream; uri: %ls"},
        .addedNotFlushed{add, Package, Io, "Flush of writer failed; uri: %ls"},
        .streamNotFinished{"xpsDocumentSeq::complete", Package, Io, "Failed to finish sequence stream; uri: %ls"},
    };
}

// This table cannot be made from the other by swapping words, because categories and codes differ
// too. A missing next piece is Io here but Missing for a sequence, and an empty list is a Package
// error here but a Content error there.
constexpr xpsListKind_t documentKind() {
    const char* digest = "xpsDocument::digest";
    const char* element = "xpsDocument::beginElement";
    const char* write = "xpsDocument::write";
    const char* add = "xpsDocument::pageAdd";
    return {
        .type = opcPartType_t::FixedDocument,
        .childType = opcPartType_t::FixedPage,
        .rootElement = u"FixedDocument",
        .childElement = u"PageContent",
        .nameFormat = u"/FixedDocument_%u.%s",
        .extension = u"fdoc",
        .notFound{digest, Package, Io, "Failed to locate FixedDocument part; uri: %ls"},
        .noNextPiece{digest, Package, Io, "%ls: Cannot advance to next piece in part stream"},
        .empty{digest, Package, Invalid, "%ls: Fixed document must contain nonzero number of fixed pages"},
        .badTicket{"xpsDocument::digestRelations", Package, Failure, "%ls: Failed to digest print ticket; uri: %ls"},
        .queryFailed{"xpsDocument::pageQuery", Package, Failure, "%ls: Failed to digest next document piece"},
        .badNamespace{element, Content, Invalid, "%ls[%u]: Invalid fixed document namespace; uri: %ls"},
        .noSource{element, Markup, Invalid,
                  "%ls[%u]: Could not find Source attribute in PageContent element; uri: %ls"},
        .badSource{element, Package, Missing, "%ls[%u]: Could not resolve page name from document name; uri: %ls"},
        .noChildType{element, Package, Invalid, "%ls[%u]: Failed to resolve source part type; uri: %ls"},
        .wrongChildType{element, Content, Invalid, "%ls[%u]: PageContent part is not a fixed page type; uri: %ls"},
        .listedTwice{element, Content, Invalid, "%ls[%u]: FixedPage referenced multiple times; uri: %ls"},
        .notCreated{element, Package, Failure, "Failed to create fixed page; uri: %ls"},
        .notAdded{element, Package, Failure, "Failed to add page to document; uri: %ls"},
        .resourceNotWritten{"xpsDocument::resourcesWrite", Package, Io,
                            "Could not write resource for docto archive; uri: %ls, rscuri: %ls"},
        .resourcesNotWritten{write, Package, Io, "Failed to write document resources; uri: %ls"},
        .rootNotBegun{write, Package, Io, "Could not start FixedDocument element; uri: %ls"},
        .childNotWritten{write, Package, Io, "Failed to write page element to document; uri: %ls, pguri: %ls"},
        .notCompleted{write, Package, Io, "Failed to complete document write; uri: %ls"},
        .notFlushed{write, Package, Failure, "Could not flush writer on incomplete document; uri: %ls"},
        .elementNotWritten{"xpsDocument::pageElementWrite", Package, Io,
                           "Failed to write PageContent element; uri: %ls, pguri: %ls"},
        .addedNotWritten{add, Package, Io, "Failed to write page element to document stream; uri: %ls"},
        .addedNotFlushed{add, Package, Io, "Writer flush failed; uri: %ls"},
        .streamNotFinished{"xpsDocument::complete", Package, Io, "Failed to finish document stream; uri: %ls"},
    };
}

// Both tables are compile-time constants that last as long as the program, so they are ready
// before the first part is constructed and outlive the last one.
constexpr xpsListKind_t kSequence = sequenceKind();
constexpr xpsListKind_t kDocument = documentKind();

}  // namespace

xpsDocument::xpsDocument(cmnStringView name, opcPackage& package) : xpsPartList(kDocument, name, package) {}

// The constructor that takes a ticket is private, which std::make_unique could not call.
std::unique_ptr<xpsDocument> xpsDocument::cloneWithTicket(ptTicket* ticket) const {
    return std::unique_ptr<xpsDocument>(new xpsDocument(*this, ticket));
}

bool xpsDocument::pagesFilter(const ptDocumentPageRanges& ranges) {
    // This tests whether there is a count, not whether it is zero: no count means that the
    // document could not be read to its end. The reading has to come first, since pages not yet in
    // children_ would escape the filter.
    if (!count()) {
        return false;
    }
    // With ranges that hold 2 and 3, a document of pages 1 to 4 loses 1 and 4, and the others keep
    // their numbers instead of becoming 1 and 2. The cast is unchecked and relies on a document
    // having only xpsPage children.
    std::erase_if(children_, [&](const auto& page) { return !ranges.contains(static_cast<xpsPage&>(*page).number()); });
    return true;
}

// The cast is unchecked, so a document built on any package other than an xpsPackage would have
// undefined behaviour here.
bool xpsDocument::childMark(cmnStringView name) { return static_cast<xpsPackage&>(package()).pageMark(name); }

// pagesFilter() compares this number with the ranges, so a page must have it before the filter
// runs.
void xpsDocument::childRead(opcPart& child, uint32_t number) { static_cast<xpsPage&>(child).numberSet(number); }

xpsDocumentSeq::xpsDocumentSeq(cmnStringView name, opcPackage& package) : xpsPartList(kSequence, name, package) {}

std::unique_ptr<xpsDocumentSeq> xpsDocumentSeq::cloneWithTicket(ptTicket* ticket) const {
    return std::unique_ptr<xpsDocumentSeq>(new xpsDocumentSeq(*this, ticket));
}

cmnStringView xpsDocumentSeq::relationType() const { return kOpcRelationStartPart; }

bool xpsDocumentSeq::childMark(cmnStringView name) { return static_cast<xpsPackage&>(package()).documentMark(name); }

// The flag's state is passed on rather than just set, so a document also loses Rerun when its
// sequence does not have it. The position in the list plays no part.
void xpsDocumentSeq::childRead(opcPart& child, uint32_t) {
    child.setFlag(opcPartFlags::Rerun, hasFlag(opcPartFlags::Rerun));
}
