#include "pipeline/layout/content/xpsOverlay.h"

#include "pipeline/layout/content/xpsLayer.h"
#include "pipeline/parts/xpsDocument.h"
#include "pipeline/xpsMessage.h"
#include "xaml/xamlFactory.h"
#include "xaml/xpsResourceDict.h"

xpsOverlay::xpsOverlay(cmnStreamRef stream, const opcPackage& job)
    : archive_(std::move(stream), opcZipMode::Read, job.settings()),
      parts_(job.cache().factory()),
      package_(archive_, job.settings(), parts_, job.namespaces(), job.errorLog(), job.progress()) {
    if (!load()) {
        throw cmnException("ptDocumentOverlay::ovlCore::ovlCore", "Failed...");
    }
}

bool xpsOverlay::load() {
    const std::unique_ptr<xpsPage> page =
        package_.digest() && package_.sequence()->digest() ? package_.firstPageLoad() : nullptr;
    dictionary_ = static_cast<xpsResourceDict*>(parts_.createNew(opcPartType_t::ResourceDictionary, package_));
    if (!page || !dictionary_ || !dictionary_->relatedCopy(*page, opcPartType_t::PrintTicket)) {
        return false;
    }
    xamlFixedPage& root = page->root();
    const cmnRectF_t whole{0, 0, root.width(), root.height()};
    auto canvas = xamlFactory::newCanvas(nullptr, &whole);
    canvas->adoptChildren(root);
    canvas->setResources(root.takeResources());

    auto brush = xamlFactory::newVisualBrush(whole, whole, xamlTileMode::None, nullptr, 1, u"zelOverlay");
    brush->setVisual(std::move(canvas));
    brush->markOverlay();
    brush_ = brush.get();
    return dictionary_->dictionary()->add(std::move(brush));
}

bool xpsOverlay::apply(xpsPage& page, const ptTicket* ticket, bool underlay, bool byReference) const {
    return xpsGuarded("ptDocumentOverlay::apply", [&] {
        if (!page.relatedCopy(*dictionary_, opcPartType_t::Other) || (byReference && !page.relatedAdd(*dictionary_))) {
            return false;
        }
        if (!byReference) {
            xpsLayerAdd(page, xamlClone(*brush_->visual()), underlay);
            return true;
        }
        const cmnPoint_t size = page.pageSize(ticket, true);
        auto canvas = xamlFactory::newCanvas();
        canvas->setResources(xamlRef<xamlResourceDictionary>::Share(*dictionary_->dictionary()));
        canvas->append(xamlFactory::newPathRect({0, 0, size.x, size.y}, xamlRef<xamlBrush>::Share(*brush_)));
        xpsLayerAdd(page, std::move(canvas), underlay);
        return true;
    });
}
