/*
 * Loads the first page of another package and turns its content into one visual brush, kept in a
 * resource dictionary. A page then gets either a clone of the brush's visual or a rectangle
 * painted with the shared brush. The constructor throws unless load() has set both the dictionary
 * and the brush, so apply() can use them unchecked.
 */
#include "pipeline/layout/content/xpsOverlay.h"

#include "common/cmnWorkMeter.h"
#include "pipeline/parts/xpsDocument.h"
#include "pipeline/xpsMessage.h"
#include "xaml/xamlFactory.h"
#include "xaml/xpsResourceDict.h"

xpsOverlay::xpsOverlay(cmnStreamRef stream, opcPackage& job, bool embedded)
    : archive_(std::move(stream), opcZipMode::Read, job.settings()),
      parts_(job.cache().factory()),
      package_(archive_, job.settings(), parts_, job.namespaces(), job.errorLog(), job.progress()) {
    // An open file takes little memory, but there are few of them.
    constexpr uint64_t kPackageBytes = 32 << 10, kOpenFileBytes = 1 << 20, kFailurePenalty = 8;
    job.keep(embedded ? kPackageBytes : kOpenFileBytes);
    // An embedded package has been inflated once already: its own size says nothing about what it may ask for.
    const uint64_t reading = job.keepLeft();
    if (embedded) {
        package_.carrierSet(job);
        archive_.confine(job.archive().knownSize(), reading);
    }
    uint64_t contentBytes = 0;
    const bool loaded = load(contentBytes);
    if (embedded) {
        // The job pays for the content or for the bytes read, whichever is more. A load that fails
        // after reading 1 MB, before any content was counted, costs 8 MB.
        layerBytes_ = contentBytes;
        // What cannot be loaded has cost its time all the same.
        job.keep(std::max(contentBytes, (loaded ? 1 : kFailurePenalty) * (reading - archive_.readingLeft())));
    } else {
        fileBytes_ = archive_.knownSize();
        job.keep(contentBytes + package_.kept());
    }
    // Thrown only now, so that a failed load has been charged as well.
    if (!loaded) {
        throw cmnException("ptDocumentOverlay::ovlCore::ovlCore", "Failed...");
    }
}

bool xpsOverlay::load(uint64_t& contentBytes) {
    const std::unique_ptr<xpsPage> page =
        package_.digest() && package_.sequence()->digest() ? package_.firstPageLoad() : nullptr;
    dictionary_ = opcPartAs<xpsResourceDict>(parts_.createNew(opcPartType_t::ResourceDictionary, package_));
    // The page object goes away at the end of this method, so its relations are copied to the
    // dictionary, which stays.
    if (!page || !dictionary_ || !dictionary_->relatedCopy(*page, opcPartType_t::PrintTicket)) {
        return false;
    }
    contentBytes = page->contentBytes();
    xamlFixedPage& root = page->root();
    // Clips the content to its own page, so that what hangs over the edge does not show up on a
    // larger sheet.
    const cmnRectF_t whole{0, 0, root.width(), root.height()};
    auto canvas = xamlFactory::newCanvas(nullptr, &whole);
    canvas->adoptChildren(root);
    canvas->setResources(root.takeResources());

    auto brush = xamlFactory::newVisualBrush(whole, whole, xamlTileMode::None, nullptr, 1, u"zelOverlay");
    brush->setVisual(std::move(canvas));
    brush->markOverlay();
    // Taken before the move; the dictionary owns the brush from then on.
    brush_ = brush.get();
    return dictionary_->dictionary()->add(std::move(brush));
}

bool xpsOverlay::apply(xpsPage& page, const ptTicket* ticket, bool underlay, bool byReference) const {
    return xpsGuarded("ptDocumentOverlay::apply", [&] {
        // Captures the ticket's page size by value, but the overlay itself by pointer, so the
        // overlay must live as long as this is used.
        const auto make = [=, this, size = page.pageSize(ticket, true)](opcPart& target) {
            cmnWorkMeter::AllowFor(fileBytes_);
            target.relatedCopy(*dictionary_, opcPartType_t::Other);
            // The visual serves all pages and cannot be given away, so each page gets a copy
            // unless it refers to the shared brush.
            return byReference ? referenceMake(target, size) : xamlVisualPtr(xamlClone(*brush_->visual()));
        };
        page.layerAdd({make, layerBytes_}, underlay);
        return true;
    });
}

xamlVisualPtr xpsOverlay::referenceMake(opcPart& page, cmnPoint_t size) const {
    page.relatedAdd(*dictionary_);
    auto canvas = xamlFactory::newCanvas();
    canvas->setResources(xamlRef<xamlResourceDictionary>::Share(*dictionary_->dictionary()));
    // The brush keeps the size of its own page and does not tile: an overlay 800 wide leaves the
    // last 200 units of a page 1000 wide unpainted.
    canvas->append(xamlFactory::newPathRect({0, 0, size.x, size.y}, xamlRef<xamlBrush>::Share(*brush_)));
    return canvas;
}
