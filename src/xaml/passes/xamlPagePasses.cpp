/*
 * Rewrites a page step by step until it can be drawn. Groups of handlers are registered on one
 * shared walker, run over the page and cleared again, so that the next group starts from an empty
 * list. The first groups work in page units; then the page itself is transformed to device pixels,
 * and the rest works on those. Transparency is regrouped last, and only on a page that still has
 * some. The walks change nodes in place, so xamlPreparePage has to detach the resources before
 * xamlOptimizePage is called.
 */
#include "xaml/passes/xamlPagePasses.h"

#include "common/cmnException.h"
#include "common/cmnProgress.h"
#include "config/cfgBase.h"
#include "render/color/gphColorMgr.h"
#include "render/gphOut.h"
#include "xaml/brush/xamlImageBrush.h"
#include "xaml/brush/xamlSolidColorBrush.h"
#include "xaml/brush/xamlVisualBrush.h"
#include "xaml/path/xamlPath.h"
#include "xaml/text/xamlGlyphs.h"
#include "xaml/xamlCanvas.h"

namespace {

void checkCancel(const xamlDevice_t& device) {
    if (device.progress.cancelled()) {
        throw cmnException("cimConsumer::deliverPage", "Cancel detected");
    }
}

void runHandlers(xamlStOptimize& walker, xamlFixedPage& page) {
    walker.walk(page);
    walker.clearHandlers();
    checkCancel(walker.device);
}

// In page units, while each node still has its transform: reduces the content to colours, gradients, images and visuals
// that fill polygons.
void simplifyContent(xamlStOptimize& walker, xamlFixedPage& page, bool blackText) {
    walker.addHandler(xamlGlyphsStroked::OptiConvertStrokedGlyphs);
    walker.addHandler(xamlStOptimize::OptiRemoveInvisible);
    if (blackText) {
        walker.addHandler(xamlGlyphs::OptiBlackText);
    }
    if (walker.device.config.glyphsGreek() || walker.device.config.glyphsVectorize()) {
        // This handler gets a walk of its own, so that the handlers below start on a page that has
        // been through it completely, with its render flags computed anew.
        walker.addHandler(xamlGlyphs::OptiGlyphVisuals);
        runHandlers(walker, page);
        page.renderFlags(true);
    }
    walker.addHandler(xamlPath::OptiFlattenCurves);
    walker.addHandler(xamlImageBrush::OptiPrepareImages);
    walker.addHandler(xamlVisualBrush::OptiTiles);
    walker.addHandler(xamlVisualBrush::OptiPrepare);
    walker.addHandler(xamlPath::OptiStrokeToFill);
    walker.addHandler(xamlSolidColorBrush::OptiFoldOpacityMask);
    runHandlers(walker, page);
}

// In device pixels.
void simplifyTree(xamlStOptimize& walker, xamlFixedPage& page) {
    walker.addHandler(xamlCanvas::OptiFlatten, 1);
    if (page.renderFlags(true).has(xamlRender::TinyTiles)) {
        walker.addHandler(xamlVisualBrush::OptiPrerender, 1);
    }
    runHandlers(walker, page);
}

}  // namespace

xamlRenderFlags xamlPreparePage(xamlFixedPage& page) {
    page.detachResources();
    return page.renderFlags(true);
}

cmnRect_t xamlOptimizePage(xamlFixedPage& page, const xamlDevice_t& device, const xamlPlacement_t& placement) {
    const gphMediaFormat_t& media = device.colorMgr.out().media();
    xamlStOptimize walker(device);
    walker.deviceTransform = placement.deviceTransform;
    walker.contentRect = placement.contentRect;
    walker.resolutionX = uint32_t(media.resolution.x);
    walker.resolutionY = uint32_t(media.resolution.y);
    device.colorMgr.pageSetup();

    simplifyContent(walker, page, placement.blackText);
    page.applyTransform(placement.deviceTransform);
    // Intersecting after the conversion to whole pixels keeps the answer inside the printable
    // rectangle, whatever the rounding did.
    const cmnRect_t side = page.bounds({}, cmnRectF_t::from(media.printable)).toRectSat().intersected(media.printable);
    if (side.isEmpty()) {
        return cmnRect_t::empty();
    }
    simplifyTree(walker, page);
    // The flags are asked for again because the walk in simplifyTree may have changed the tree
    // since they were last computed.
    if (page.renderFlags(true).has(xamlRender::Transparency)) {
        xamlFlattenOpacity(page, device.config.collectInsets());
    }
    return side;
}
