/*
 * Turns the figures of a path into device pixels: curves become polylines, bounds are measured,
 * and fills and strokes are scanned into spans, run-length masks or 1-bit masks. The pixel methods
 * read the points as device pixels and apply no transform, so flattening and applyTransform() have
 * to come first. A row index built for large geometries is shared by the scans and dropped
 * whenever the figures change. clipShape() passes on the box that the last call of bounds()
 * stored.
 */
#include "xaml/path/xamlGeometry.h"

#include "config/cfgBase.h"
#include "geometry/xamlFlattener.h"
#include "geometry/xamlGeomBounds.h"
#include "xaml/passes/xamlStOptimize.h"
#include "xaml/xamlStDraw.h"

namespace {

// A singular transform still leaves lines to stroke; its scale factors stand in for it when choosing how finely.
cmnMatrix_t regular(const cmnMatrix_t& matrix) {
    if (matrix.determinant() != 0) {
        return matrix;
    }
    const cmnPoint_t scale = matrix.scaleFactors();
    return {scale.x, 0, 0, scale.y, matrix.dx, matrix.dy};
}

}  // namespace

xamlGeomDevice_t xamlDeviceFor(const xamlStOptimize& walker, const cmnMatrix_t& toPage) {
    xamlGeomDevice_t device;
    device.toDevice = toPage * walker.deviceTransform;
    // The floor keeps the scale above zero even when the matrix collapses everything to a point.
    device.scale = std::max(FLT_EPSILON, device.toDevice.maxScale());
    // The coarser axis sets the step: a device of 600 by 300 is treated as one of 300.
    device.steps = xamlStepsForGranularity(walker.device.config.flattenGranularity(cfgGranularity::Curves),
                                           std::min(walker.resolutionX, walker.resolutionY));
    // Inside a tile the content rectangle puts no limit on the geometry, so the area stays unset.
    if (!walker.insideTile()) {
        device.area = cmnRectF_t::from(walker.contentRect);
    }
    return device;
}

xamlMaskRows_t xamlBeginMask(gphBitmap& mask) {
    const pixSurface_t surface = mask.beginDrawing();
    return {surface.bits, surface.stride, surface.originX, surface.originY};
}

void xamlGeometry::setData(xamlGeomData_t data) {
    data_ = std::move(data);
    // The index describes the old points and would mislead the next scan.
    rowIndex_.reset();
}

void xamlGeometry::flattenCurves(xamlStOptimize& walker, const cmnMatrix_t& current, float halfWidth) {
    if (!data().hasCurves()) {
        return;
    }
    xamlGeomDevice_t device = xamlDeviceFor(walker, transform_ ? regular(transform_->matrix()) * current : current);
    // The matrix in use is then only a substitute, and the places it gives the points say nothing
    // about whether they can be seen. With an area set, visible pieces could be left out.
    if (transform_ && transform_->matrix().determinant() == 0) {
        device.area.reset();
    }
    const cfgBase& config = walker.device.config;
    const bool doublePoints = config.flattenCurves() && !config.flattenStrokes();
    setData(xamlFlattenCurves(data(), device, halfWidth, doublePoints, walker.geometry));
}

const xamlRowIndex* xamlGeometry::rowIndex() {
    // Smaller geometries get a null index, which the scans accept as having none.
    if (!rowIndex_ && data().points.size() >= xamlRowIndex::kMinPoints) {
        rowIndex_ = std::make_shared<xamlRowIndex>(data());
    }
    return rowIndex_.get();
}

gphClip::Shape_t xamlGeometry::clipShape() {
    return {data(), fillRule_, box_, isRectangle() == xamlShapeKind::Rectangle, rowIndex()};
}

xamlRuns_t xamlGeometry::scanSpans(const cmnRect_t& rect, xamlScanner& scanner, int32_t minX) {
    return scanner.scanSpans(data(), fillRule_, rect, minX, rowIndex());
}

std::unique_ptr<gphBitmap> xamlGeometry::makeClip(const cmnRect_t& rect, xamlStDraw& state, int32_t minX,
                                                  gphMemUser* owner) {
    const xamlRuns_t runs = scanSpans(rect, state.scanner, minX);
    if (runs.empty()) {
        return nullptr;
    }
    // These pointers lead into the scanner's own storage, so the mask has to be made before the
    // scanner is used again.
    const gphRuns_t tables{runs.rowEnds.data(), runs.transitions.data(), uint32_t(runs.transitions.size())};
    if (owner) {
        return std::make_unique<gphBitmapManaged>(state.formats().mask, rect, tables, *owner, 0);
    }
    return std::make_unique<gphBitmapFeral>(state.formats().mask, rect, tables);
}

void xamlGeometry::_rasterize(const cmnRect_t& band, xamlScanner& scanner, gphBitmap& mask, bool reset) {
    const cmnRect_t window = band.intersected(mask.bounds());
    // The shortcuts overwrite the whole mask, which is allowed only with `reset`; otherwise
    // earlier contents must survive.
    if (reset && isRectangle() == xamlShapeKind::Rectangle) {
        const cmnRect_t covered = data().rectBounds().intersected(window);
        if (covered.isEmpty()) {
            mask.plane(0).setErased();
            return;
        }
        // `covered` lies within the band, so a large rectangle does not fill the mask when the
        // band spans only part of it.
        if (covered.contains(mask.bounds())) {
            mask.setFull();
            return;
        }
    }
    if (reset) {
        mask.clear(false);
    }
    if (!window.isEmpty()) {
        scanner.scanFill(data(), fillRule_, window, xamlBeginMask(mask), rowIndex());
    }
}

void xamlGeometry::rasterizeStroke(const cmnRect_t& band, const xamlThinPen_t& pen, gphBitmap& mask) const {
    cmnSpend(cmnPrice::Mask, band);
    mask.clear(false);
    const cmnRect_t window = band.intersected(mask.bounds());
    if (window.isEmpty() || pen.width == 0) {
        return;
    }
    // The hairline routine takes one case only: a width of 1 with equal resolutions. At 600 by 300
    // even a width of 1 goes the other way.
    if (pen.width == 1 && pen.resolutionX == pen.resolutionY) {
        xamlStrokeHairline(data(), pen, window, xamlBeginMask(mask));
    } else {
        xamlStrokeThin(data(), pen, window, xamlBeginMask(mask));
    }
}

xamlRenderFlags xamlGeometry::renderFlags(bool) {
    xamlRenderFlags flags;
    flags.set(xamlRender::Beziers, data().hasBeziers());
    flags.set(xamlRender::Arcs, data().hasArcs());
    return flags;
}

cmnRectF_t xamlGeometry::bounds(const cmnMatrix_t& matrix, const cmnRectF_t& clip) {
    box_ = xamlGeomBounds(data(), transformUnder(matrix)).intersected(clip);
    return box_;
}

void xamlGeometry::applyTransform(const cmnMatrix_t& matrix) {
    // transformUnder() still needs transform_, so the reset comes after. If it were kept, the
    // transform would be applied a second time.
    data_.transform(transformUnder(matrix));
    transform_.reset();
    rowIndex_.reset();
}
