/*
 * Reads, holds and writes a markup part that lists other parts. query() and count() call digest()
 * until they have what they need; each digest() parses one more stretch, and every child reference
 * in it passes through beginElement() and referenceRead() to the factory and then add(). write()
 * puts out the children held so far and, while the list is incomplete, leaves writer_ open, so
 * that add() appends later children until complete() closes it. The Complete flag ends both the
 * reading and the writing.
 */
#include "pipeline/parts/xpsPartList.h"

#include "common/cmnProgress.h"
#include "config/cfgBase.h"
#include "package/opc/opcPackage.h"
#include "package/opc/opcPartFactory.h"
#include "pipeline/parts/xpsListKind.h"
#include "pipeline/parts/xpsListWriter.h"
#include "pipeline/parts/xpsRelationsReader.h"
#include "printticket/ptTicket.h"

// Exists from the first digest() until the end of the markup. The list itself is the consumer of
// the parsed elements; its private base is accessible here because a nested struct has its class's
// access.
struct xpsPartList::Reading {
    Reading(xpsPartList& list, cmnStreamRef stream)
        : reader(list.name(), std::move(stream), list.package().namespaces()),
          markup({xmlNamespaceId_t::Xps, xmlNamespaceId_t::MarkupCompatibility}, list) {}

    xmlReader reader;
    opcMarkup markup;
};

// Only a reference to `kind` is kept, so it must outlive the list.
xpsPartList::xpsPartList(const xpsListKind_t& kind, cmnStringView name, opcPackage& package)
    : xpsPartTicketed(name, kind.type, package), kind_(kind) {}

xpsPartList::xpsPartList(const xpsPartList& other, ptTicket* ticket) : xpsPartTicketed(other), kind_(other.kind_) {
    // The copy has no writer and no children yet. With Complete cleared, its write() leaves the
    // markup open for children to come.
    clearFlag(opcPartFlags::Written | opcPartFlags::Complete | opcPartFlags::Writing);
    ticketSet(ticket);
}

// Defined here because the header only declares Reading and xpsListWriter, and unique_ptr needs
// the complete types to destroy them.
xpsPartList::~xpsPartList() = default;

cmnString xpsPartList::nameMake(uint32_t number) const { return cmnFormatW(kind_.nameFormat, number, kind_.extension); }

// Without reading_ and Complete, the next digest() opens the part afresh. The old ticket has to
// go, since the relationships reader reports a second one as a conflict. Rerun tells
// referenceRead() that the names are already noted; otherwise each child would count as listed
// twice.
void xpsPartList::rewind() {
    children_.clear();
    reading_.reset();
    childrenRead_ = 0;
    relatedRelease();
    clearFlag(opcPartFlags::Complete);
    setFlag(opcPartFlags::Rerun);
}

bool xpsPartList::digest() {
    if (hasFlag(opcPartFlags::Complete)) {
        return true;
    }
    if (isDocument() && package().progress().cancelled()) {
        return false;
    }
    if (!reading_) {
        // The markup comes first, so the children of the first stretch exist before the list's
        // ticket is read.
        return readingStart() && readingParse() && digestRelations();
    }
    // The piece at hand has been used up by the previous call, so the reader must move on before
    // it parses again.
    return (reading_->reader.pieceNext() || kind_.noNextPiece.record(name())) && readingParse();
}

bool xpsPartList::readingStart() {
    cmnStreamRef stream = package().archive().partOpen(name(), kOpcReadArrived);
    if (!stream) {
        return kind_.notFound.record(name());
    }
    reading_ = std::make_unique<Reading>(*this, std::move(stream));
    return true;
}

bool xpsPartList::readingParse() {
    const xmlResult result = reading_->reader.parse(reading_->markup);
    // Anything but Ok and Fail means that the markup goes on in a later piece: the answer is true
    // with Complete still unset, and callers loop on that flag.
    if (result != xmlResult::Ok) {
        return result != xmlResult::Fail;
    }
    setFlag(opcPartFlags::Complete);
    reading_.reset();
    // NotEmpty is set by add() and stays when children are taken, so a list whose pages have all
    // been removed is not mistaken for an empty one.
    return hasFlag(opcPartFlags::NotEmpty) || kind_.empty.record(name());
}

bool xpsPartList::digestRelations() {
    const cfgBase& settings = package().settings();
    if (xpsRelationsReader::TicketsIgnored(*this) || (isDocument() && !settings.documentRelationSearch())) {
        return true;
    }
    // A spool may hold a document's relationships behind all of its pages, or not at all: the search is limited so
    // that it does not hold the first page up.
    const auto relations = isDocument() ? xpsRelationsReader::Open(*this, kOpcReadArrived | cmnStreamAccess::Random,
                                                                   settings.relationSearchDistance())
                                        : xpsRelationsReader::Open(*this, kOpcReadArrived);
    // A part without relationships is valid; it just has no ticket.
    if (!relations) {
        return true;
    }
    return relations->readUpToTicket() &&
           (!ticket() || ticket()->digest() || kind_.badTicket.record(relations->name(), ticket()->name()));
}

xmlResult xpsPartList::beginElement(const xmlName_t& name, xmlNamespaceList, const xmlAttributes& attributes,
                                    xmlReader& reader) {
    if (name.nsId() != xmlNamespaceId_t::Xps) {
        return xmlOkIf(kind_.badNamespace.recordAt(reader, name.ns ? name.nsUri() : u"NULL"));
    }
    if (isDocument() && attributes.find(u"space", xmlNamespaceId_t::Xml)) {
        return xmlOkIf(
            kind_.badNamespace.reworded("%ls[%u]: xml:space attribute not allowed [M2.75]").recordAt(reader));
    }
    // Elements with another local name, such as the root, pass without being looked at.
    return xmlOkIf(name.local != kind_.childElement || referenceRead(attributes, reader));
}

bool xpsPartList::referenceRead(const xmlAttributes& attributes, const xmlReader& reader) {
    const xmlAttribute_t* source = attributes.find(u"Source");
    if (!source) {
        return kind_.noSource.recordAt(reader, name());
    }
    cmnString childName;
    if (!resolvePartUri(source->value, childName)) {
        return kind_.badSource.recordAt(reader, isDocument() ? cmnStringView(childName) : source->value);
    }
    opcPartType_t childType{};
    if (!package().contentTypes().typeLookup(childName, childType)) {
        return kind_.noChildType.recordAt(reader, childName);
    }
    if (childType != kind_.childType) {
        return kind_.wrongChildType.recordAt(reader, childName);
    }
    // On a rerun the names were noted by the first pass, and childMark() would refuse them.
    if (!hasFlag(opcPartFlags::Rerun)) {
        package().keepName(childName);
        if (!childMark(childName)) {
            return kind_.listedTwice.recordAt(reader, childName);
        }
    }
    std::unique_ptr<opcPart> child = package().cache().factory().create(childName, childType, package());
    if (!child) {
        return isDocument() ? kind_.notCreated.record(childName) : kind_.notCreated.recordAt(reader, childName);
    }
    // The number is given before add() takes the child away. The counter starts at 0, so the first
    // child gets 1, and taking children off the list does not change later numbers.
    childRead(*child, ++childrenRead_);
    return add(std::move(child)) || kind_.notAdded.record(childName);
}

bool xpsPartList::query(xpsListEnd end, opcPart*& child) {
    child = nullptr;
    // The first child is known as soon as one is held, but the last only at the end of the markup.
    // If the first piece lists 2 of 300 pages, First needs one digest() and Last needs them all.
    // True with a null child means a complete list with nothing left.
    while ((end == xpsListEnd::Last || children_.empty()) && !hasFlag(opcPartFlags::Complete)) {
        if (!digest()) {
            return !package().progress().cancelled() && kind_.queryFailed.record(name());
        }
    }
    if (!children_.empty()) {
        child = (end == xpsListEnd::First ? children_.front() : children_.back()).get();
    }
    return true;
}

// Needs a child in the list; takeAs() calls it only after query() has found one.
std::unique_ptr<opcPart> xpsPartList::remove(xpsListEnd end) {
    const auto place = end == xpsListEnd::First ? children_.begin() : children_.end() - 1;
    std::unique_ptr<opcPart> child = std::move(*place);
    children_.erase(place);
    return child;
}

// Reads to the end, then counts the children still held: 5 read and 2 taken gives 3.
std::optional<uint32_t> xpsPartList::count() {
    while (!hasFlag(opcPartFlags::Complete)) {
        if (!digest()) {
            return std::nullopt;
        }
    }
    return uint32_t(children_.size());
}

// With a writer open, the child's element goes out at once. This also covers children that
// digest() reads after write() has begun. The child stays in the list even if writing fails.
bool xpsPartList::add(std::unique_ptr<opcPart> child) {
    children_.push_back(std::move(child));
    setFlag(opcPartFlags::NotEmpty);
    return !writer_ || ((elementWrite(*children_.back()) || kind_.addedNotWritten.record(name())) &&
                        (writer_->flush() || kind_.addedNotFlushed.record(name())));
}

bool xpsPartList::elementWrite(const opcPart& child) {
    xmlAttributes attributes;
    attributes.add(u"Source", child.name());
    return writer_->element(kind_.childElement, attributes) || kind_.elementNotWritten.record(name(), child.name());
}

bool xpsPartList::write(opcPackage& target) {
    const bool written = xpsGuarded(kind_.rootNotBegun.function, [&] {
        if (!relationsWrite(target)) {
            return kind_.rootNotBegun.reworded("Failed to write relationships; uri: %ls").record(name());
        }
        return (resourcesWrite(target) || kind_.resourcesNotWritten.record(name())) && markupWrite(target);
    });
    if (!written) {
        // Without a writer, a later add() only queues its child instead of appending to markup
        // that has failed.
        writer_.reset();
        clearFlag(opcPartFlags::Writing);
    }
    return written;
}

bool xpsPartList::resourcesWrite(opcPackage& target) {
    return std::ranges::all_of(related(), [&](opcPart* part) {
        // An entry may be null, as the first is when the part has no ticket.
        return !part || part->write(target) || kind_.resourceNotWritten.record(name(), part->name());
    });
}

bool xpsPartList::markupWrite(opcPackage& target) {
    writer_ = xpsListWriter::Create(*this, target, xmlNamespaceId_t::Xps, kind_.rootElement);
    if (!writer_) {
        return kind_.rootNotBegun.reworded("Archive part creation failed; uri: %ls").record(name());
    }
    if (!writer_->rootBegin()) {
        return kind_.rootNotBegun.record(name());
    }
    for (const auto& child : children_) {
        if (!elementWrite(*child)) {
            return kind_.childNotWritten.record(name(), child->name());
        }
    }
    setFlag(opcPartFlags::Writing);
    return hasFlag(opcPartFlags::Complete) ? complete() || kind_.notCompleted.record(name())
                                           : writer_->flush() || kind_.notFlushed.record(name());
}

bool xpsPartList::complete() {
    setFlag(opcPartFlags::Complete);
    // Taking the writer out first leaves writer_ null whatever finish() answers, so a second call
    // has nothing to close and succeeds.
    const std::unique_ptr<xpsListWriter> writer = std::move(writer_);
    return !writer || writer->finish(*this, kind_.streamNotFinished);
}
