// A job that asks for an overlay to be created is not printed: its first page becomes a package of its own.
#include "common/cmnOwnership.h"
#include "common/cmnProgress.h"
#include "common/stream/cmnFileStream.h"
#include "package/zip/opcArchiveZip.h"
#include "pipeline/parts/xpsDocument.h"
#include "pipeline/xpsMessage.h"
#include "pipeline/xpsPackage.h"
#include "platform/palFileRemoval.h"
#include "printticket/features/ptDocumentOverlay.h"

namespace {

constexpr const char* kFunction = "xpsPackage::processOverlay";
constexpr uint32_t kLeastCommentBytes = 256;

// Always answers false, so a failed step can be written as `step || fail(...)` inside one long
// condition.
template <class... Args>
bool fail(const char* format, const Args&... args) {
    return xpsFail(kFunction, format, args...);
}

// Numbers the page's resources from 0 in the order in which the page lists them. An empty entry
// uses up no number: null, A, B gives A the number 0 and B the number 1.
void pageNameResources(xpsPage& page) {
    uint32_t number = 0;
    for (opcPart* part : page.related()) {
        if (part) {
            part->nameSet(part->nameMake(number++));
        }
    }
}

// Makes the page the whole content of `target`.
bool packageWrite(opcPackage& target, std::unique_ptr<xpsPage> ownPage, cmnStringView comment) {
    // The references are taken before the owners are moved away, because the later steps still
    // name and write the three parts through them.
    auto ownSequence = std::make_unique<xpsDocumentSeq>(target);
    auto ownDocument = std::make_unique<xpsDocument>(target);
    xpsDocumentSeq& sequence = *ownSequence;
    xpsDocument& document = *ownDocument;
    xpsPage& page = *ownPage;

    // The page drops its ticket before it is written, so it goes into the new package without a
    // reference to one.
    page.ticketSet(nullptr);
    pageNameResources(page);
    // One of each kind is all the target holds, so each can be number 0. The names must be set
    // before the parts are added and written.
    for (opcPart* part : std::initializer_list<opcPart*>{&sequence, &document, &page}) {
        part->nameSet(part->nameMake(0));
    }
    target.root().startPartSet(std::move(ownSequence));

    // Runs strictly from left to right and stops at the first failure. The parts are linked and
    // completed before anything is written, and the archive is closed last, when all parts are in
    // it.
    return (target.archive().commentSet(comment, kLeastCommentBytes) || fail("Failed to set comment in archive")) &&
           (target.contentTypes().addStandardDefaults() || fail("Failed to setup default content types")) &&
           sequence.documentAdd(std::move(ownDocument)) &&
           (document.pageAdd(std::move(ownPage)) || fail("Failed to add page to document; uri: %ls", page.name())) &&
           document.complete() && sequence.complete() &&
           (target.contentTypes().write(target) || fail("Failed to write contents types")) &&
           (target.root().write(target) || fail("Failed to write root relationship")) &&
           (sequence.write(target) || fail("Failed to write document sequence; uri: %ls", sequence.name())) &&
           (document.write(target) || fail("Failed to write document; uri: %ls", document.name())) &&
           (page.write(target) || fail("Failed to write page; uri: %ls", page.name())) &&
           (target.archive().close() || fail("Failed to close/complete archive"));
}

}  // namespace

// The caller gets ownership of the page, while the document stays with the sequence. sequence() is
// used without a test, hence the need for digest().
std::unique_ptr<xpsPage> xpsPackage::firstPageLoad() {
    xpsDocument* document = nullptr;
    std::unique_ptr<xpsPage> page;
    const bool loaded = ((sequence()->documentQuery(xpsListEnd::First, document) && document) ||
                         fail("Failed to retrieve document from sequence; uri: %ls", sequence()->name())) &&
                        document->digest() &&
                        ((document->pageQuery(xpsListEnd::First, page) && page) ||
                         fail("Failed to get page from document; uri: %ls", document->name())) &&
                        page->digest() && page->xamlLoad(false) && !progress().cancelled();
    // A cancelled job also ends here with null, even if the page has loaded, and adds no message.
    return loaded ? std::move(page) : nullptr;
}

bool xpsPackage::processOverlay(const ptDocumentOverlay& overlay) {
    return xpsGuarded(kFunction, [&] {
        std::unique_ptr<xpsPage> page = firstPageLoad();
        if (!page) {
            return false;
        }
        const palToken* user = settings().securityToken();
        // Declared before the stream so that it is destroyed after it: on an early return the file
        // is closed before its removal is due.
        palFileRemoval fragment(overlay.targetPath(), user);
        cmnFileStream file(overlay.targetPath(), cmnStreamAccess::Write, cmnFileDisposition::CreateNew, 0, user);
        // Armed only once CreateNew has made the file. A file that was already at the path is not
        // this job's to remove.
        fragment.arm();

        // The archive merely borrows the stream, so closing the archive does not finish the file;
        // that is done separately below.
        opcArchiveZip archive(cmnBorrow<cmnStream>(file), opcZipMode::Write, settings());
        opcPackage target(archive, settings(), cache(), namespaces(), errorLog(), progress());
        if (!packageWrite(target, std::move(page), overlay.name())) {
            return false;
        }
        // Closed by hand rather than by the destructor, so that a late write error still counts as
        // a failure while the removal is armed.
        if (!file.close()) {
            return fail("Failed to close/complete archive");
        }
        fragment.dismiss();
        return true;
    });
}
