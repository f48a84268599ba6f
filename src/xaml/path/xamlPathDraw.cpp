// Painting one Path into one band.
#include <xpsfilter/vnoConstants.h>

#include "common/cmnException.h"
#include "render/gphOut.h"
#include "xaml/brush/xamlSolidColorBrush.h"
#include "xaml/path/xamlPath.h"
#include "xaml/xamlStDraw.h"

namespace {

// Bundles what xamlPath::draw has settled for one band, so that the methods only decide which
// pixels are covered. Apart from paintRuns, they bring that to a mask and hand it to paintMask.
// The references point at objects of the running draw call, so a Painter must not outlive it.
struct Painter {
    xamlPath& path;
    xamlBrush& brush;
    xamlStDraw& state;
    gphBitmap* coverage;
    gphBitmap& target;
    const gphBitmap* clipMask;
    gphHints hints;

    void strokeThin(const cmnRect_t& band) {
        const gphSampling_t resolution = state.out().media().resolution;
        // Of the caps only the start cap counts here, as a yes or no: Round, Square and Triangle
        // all give true.
        const xamlThinPen_t pen{path.stroke().deviceWidth, uint32_t(resolution.x), uint32_t(resolution.y),
                                path.stroke().startCap != xamlLineCap::Flat};
        const cmnRect_t area = xamlThinStrokeReach(path.geometry()->data(), pen, band);
        if (area.isEmpty()) {
            return;
        }
        const xamlScratchMask mask(state, target.alignedMaskRect(area));
        path.geometry()->rasterizeStroke(area, pen, *mask);
        // A line that marked no pixel of the band ends here, before the brush is put to work.
        if (mask->isMarked()) {
            paintMask(area, *mask);
        }
    }

    void fillRectangle(const cmnRect_t& area) {
        const cmnRect_t covered = area.intersected(path.geometry()->data().rectBounds());
        if (covered.isEmpty()) {
            return;
        }
        // The mask has exactly the size of the covered rectangle, so setFull can replace any
        // scanning of the shape.
        const xamlScratchMask mask(state, covered);
        mask->setFull();
        paintMask(covered, *mask);
    }

    void fillShape(const cmnRect_t& area) {
        const cmnRect_t window = target.alignedMaskRect(area);
        // The last argument tells how far the wanted columns lie inside the widened window: an
        // area from 37 in a window from 32 gives 5.
        const xamlRuns_t runs = path.geometry()->scanSpans(window, state.scanner, area.left - window.left);
        if (runs.empty()) {
            return;
        }
        if (brush.type() == xamlNodeType::SolidColorBrush && !path.opacityMask() &&
            !target.format().flags.has(gphFormatFlag::MixedSampling)) {
            paintRuns(runs);
            return;
        }
        // The runs count from the corner of window, but the mask spans no more than their ink, so
        // both offsets below shift them: ink bounds from 96 in a window from 32 give 64.
        const cmnRect_t bounds = target.alignedMaskRect(runs.ink);
        const xamlScratchMask mask(state, bounds);
        planeFillRuns1(mask->beginDrawing(),
                       {runs.transitions.data(), runs.rowEnds.data(), bounds.left - window.left,
                        bounds.top - window.top, bounds.width(), bounds.height()},
                       mask->plane(0).bounds());
        paintMask(runs.ink, *mask);
    }

    // A slanted strip or a ring covers little of its box; a colour needs no mask of all that.
    void paintRuns(const xamlRuns_t& runs) {
        // The cast relies on the type test in fillShape, the one caller.
        static_cast<xamlSolidColorBrush&>(brush).drawRuns(runs, clipMask, state, path.opacity(), target, hints);
        if (coverage) {
            coverage->markRuns(runs, clipMask, !state.removesCoverage(path));
        }
    }

    void paintMask(const cmnRect_t& area, gphBitmap& mask) {
        state.paintMask(path, brush, area, mask, coverage, target, hints);
    }
};

}  // namespace

// Expects one brush at most. A Path that has both must first go through OptiStrokeToFill, which
// moves the stroke to Paths that follow it.
void xamlPath::draw(const cmnRect_t& band, xamlStDraw& state, gphBitmap* coverage, gphBitmap& target) {
    if (fill_ && strokeBrush_) {
        throw cmnException("xamlPath::draw", "Only a stroke or a fill brush can be passed to draw.");
    }
    cmnRect_t area = box_.toRectSat().intersected(band);
    if (!geometry_ || (!fill_ && !strokeBrush_) || area.isEmpty()) {
        return;
    }
    // The clip can shrink area, hence the second test for emptiness. The scope is a named object
    // so that it lasts until painting is done.
    const xamlStDraw::Clip clipScope(state, *this, target, area);
    if (area.isEmpty()) {
        return;
    }

    const gphHints hints =
        VNO_HINT_TYPE_GRAPHICS | xamlInfoHints(renderFlags(false)) | (fill_ ? 0 : gphHints(VNO_HINT_INFO_THINLINE));
    // Read after clipScope exists, so that the top of the stack includes this Path's own clip.
    const gphBitmap* const clipMask = state.clips.empty() ? nullptr : state.clips.top().mask;
    Painter painter{*this, fill_ ? *fill_ : *strokeBrush_, state, coverage, target, clipMask, hints};
    if (!fill_) {
        painter.strokeThin(area);
    } else if (geometry_->isRectangle() == xamlShapeKind::Rectangle) {
        painter.fillRectangle(area);
    } else {
        painter.fillShape(area);
    }
}
