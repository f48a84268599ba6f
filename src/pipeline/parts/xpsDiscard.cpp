/*
 * Keeps, for each sentinel page, the names of the parts that can be discarded once the job reaches
 * that page, and reads or writes them as a flat list of Discard elements. On the reading side
 * pageDone() drives everything: it calls digest() for a page without an entry, the parser fills
 * the entries through beginElement(), and the targets found in the cache are marked. On the
 * writing side sentinelPageSet() names a page, and the next write() lists the related parts under
 * it. The reader and the writer both stay open between calls, so each call goes on where the last
 * one stopped.
 */
#include "pipeline/parts/xpsDiscard.h"

#include "config/cfgBase.h"
#include "package/opc/opcPackage.h"
#include "package/opc/opcRelationships.h"
#include "pipeline/parts/xpsListWriter.h"

namespace {

using enum cmnErrorCategory;
using enum cmnErrorCode;

constexpr const char* kDigest = "xpsDiscard::digest";
constexpr const char* kBeginElement = "xpsDiscard::beginElement";
constexpr const char* kWrite = "xpsDiscard::write";

// The absolute part name that an attribute of a Discard element stands for.
bool partNameOf(const opcPart& source, const xmlAttributes& attributes, cmnStringView attribute, const char* role,
                const xmlReader& reader, cmnString& name) {
    // Without the attribute `name` is left as it was, and the result is whatever recording the
    // message returns.
    const xmlAttribute_t* found = attributes.find(attribute);
    if (!found) {
        return xpsMessage_t{kBeginElement, Markup, Failure, "%ls[%u]: Could not find %ls attribute in Discard element"}
            .recordAt(reader, attribute);
    }
    return source.resolvePartUri(found->value, name) ||
           xpsMessage_t{kBeginElement, Markup, Failure,
                        "%ls[%u]: Could not resolve %s part name from referencing part; uri: %ls"}
               .recordAt(reader, role, found->value);
}

}  // namespace

xpsDiscard::xpsDiscard(cmnStringView name, opcPackage& package)
    : opcPartManaged(name, opcPartType_t::DiscardControl, package) {
    setFlag(opcPartFlags::Compress, package.settings().archiveCompressMarkup());
}

xpsDiscard::~xpsDiscard() = default;

// In this 16-bit format %s takes a 16-bit text, so number 2 gives "/DiscardControl_2.dc".
cmnString xpsDiscard::nameMake(uint32_t number) const { return cmnFormatW(u"/DiscardControl_%u.%s", number, u"dc"); }

cmnStringView xpsDiscard::relationType() const { return kOpcRelationDiscardControl; }

bool xpsDiscard::pageDone(const opcPart& page) {
    // A known page costs no reading, and for an unknown one digest() reads at most one more piece.
    // The page then gets an entry even if that piece did not name it, so that a target arriving
    // later finds it passed and goes to pending_.
    if (!sentinels_.contains(page.name()) && !digest()) {
        return false;
    }
    Sentinel& sentinel = sentinels_[page.name()];
    sentinel.passed = discardApply(sentinel.targets) && discardApply(pending_);
    return sentinel.passed;
}

void xpsDiscard::discardAdd(const cmnString& page, cmnString target) {
    package().keepName(page.size() > target.size() ? page : target);
    // A new entry starts as not passed, so its targets wait for their page.
    Sentinel& sentinel = sentinels_[page];
    (sentinel.passed ? pending_ : sentinel.targets).push_back(std::move(target));
}

bool xpsDiscard::discardApply(std::vector<cmnString>& targets) {
    // A target need not be cached: it may be a page, or belong to one that the page ranges left out.
    return std::ranges::all_of(std::exchange(targets, {}), [&](const cmnString& target) {
        opcPart* part = package().cache().find(target);
        return !part || part->discardMark();
    });
}

bool xpsDiscard::digest() {
    const auto advance = [&] { return readingAdvance(); };
    return hasFlag(opcPartFlags::Complete) || xpsGuarded(kDigest, advance, Filter);
}

bool xpsDiscard::readingAdvance() {
    // The first call opens the part and later ones move the same reader to the next piece, which
    // keeps the parser's place in the markup between pieces.
    if (!reader_) {
        cmnStreamRef stream = package().archive().partOpen(keyName(), kOpcReadArrived);
        if (!stream) {
            return xpsMessage_t{kDigest, Stream, Io, "Failed to locate DiscardControl part; uri: %ls"}.record(name());
        }
        reader_ = std::make_unique<xmlReader>(name(), std::move(stream), package().namespaces());
    } else if (!reader_->pieceNext(1)) {
        return xpsMessage_t{kDigest, Stream, Io, "%ls: Cannot advance to next piece in part stream"}.record(name());
    }
    const xmlResult result = reader_->parse(*this);
    // Only Pending keeps the reader. The end of the markup and a failure both set Complete, after
    // which digest() returns true without reading.
    if (result != xmlResult::Pending) {
        setFlag(opcPartFlags::Complete);
        reader_.reset();
    }
    return result != xmlResult::Fail;
}

xmlResult xpsDiscard::beginElement(const xmlName_t& name, xmlNamespaceList, const xmlAttributes& attributes,
                                   xmlReader& reader) {
    if (!name.is(xmlNamespaceId_t::DiscardControl, u"Discard")) {
        return xmlResult::Ok;
    }
    cmnString page, target;
    if (!partNameOf(*this, attributes, u"SentinelPage", "Sentinel", reader, page) ||
        !partNameOf(*this, attributes, u"Target", "Target", reader, target)) {
        return xmlResult::Fail;
    }
    // Part names are equal without regard to case, so a plain comparison could miss a reference to
    // this part.
    if (palEqualsNoCase(page, keyName()) || palEqualsNoCase(target, keyName())) {
        return xmlOkIf(
            xpsMessage_t{kBeginElement, Content, Invalid, "%ls[%u]: DiscardControl may not reference itself [M10.6]"}
                .recordAt(reader));
    }
    discardAdd(page, std::move(target));
    return xmlResult::Ok;
}

bool xpsDiscard::write(opcPackage& target) {
    const auto writing = [&] { return markupWrite(target); };
    const bool written = xpsGuarded(kWrite, writing, Filter);
    // Without a writer the next write() starts the part anew instead of going on in a broken
    // stream.
    if (!written) {
        writer_.reset();
        clearFlag(opcPartFlags::Writing);
    }
    return written;
}

bool xpsDiscard::markupWrite(opcPackage& target) {
    const auto fail = [&](const char* format) { return xpsMessage_t{kWrite, Stream, Io, format}.record(name()); };
    if (!writer_) {
        writer_ = xpsListWriter::Create(*this, target, xmlNamespaceId_t::DiscardControl, u"DiscardControl");
        if (!writer_) {
            return xpsFail(kWrite, "Archive part creation failed; uri: %ls", name());
        }
        setFlag(opcPartFlags::Writing);
        if (!writer_->rootBegin()) {
            return fail("Could not start DiscardControl element; uri: %ls");
        }
    }
    if (sentinelPage_ && !sentinelWrite()) {
        return fail("Failed to write pending resource references; uri: %ls");
    }
    return hasFlag(opcPartFlags::Complete)
               ? complete() || fail("Failed to complete discard write; uri: %ls")
               : writer_->flush() || fail("Could not flush writer on incomplete discard; uri: %ls");
}

bool xpsDiscard::sentinelWrite() {
    // The page is cleared as it is taken, so further calls to write() do not list it again.
    const opcPart& page = *std::exchange(sentinelPage_, nullptr);
    const bool written = std::ranges::all_of(related(), [&](const opcPart* target) {
        xmlAttributes attributes;
        attributes.add(u"SentinelPage", page.name());
        attributes.add(u"Target", target->name());
        return writer_->element(u"Discard", attributes) ||
               xpsMessage_t{"xpsDiscard::sentinelWrite", Stream, Io,
                            "Failed to write Discard element to part; uri: %ls"}
                   .record(name());
    });
    relatedRelease();
    return written;
}

bool xpsDiscard::complete() {
    setFlag(opcPartFlags::Complete);
    // The writer leaves the member before it finishes, so a second call finds none and succeeds
    // without writing.
    const std::unique_ptr<xpsListWriter> writer = std::move(writer_);
    return !writer ||
           writer->finish(*this, {"xpsDiscard::complete", Stream, Io, "Failed to finish discard stream; uri: %ls"});
}
