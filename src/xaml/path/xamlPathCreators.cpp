// The factory's creators of geometries and Paths.
#include "xaml/xamlFactory.h"

namespace {

// A null colour means no brush, and so a Path without that fill or stroke.
xamlRef<xamlBrush> brushOf(const xamlColor_t* color) {
    return color ? xamlFactory::newSolidColorBrush(*color) : nullptr;
}

// Passes null through, so that callers can hand over optional parts without testing them.
template <class Node>
xamlRef<Node> copyOf(const Node* node) {
    return node ? xamlCopy(*node) : nullptr;
}

}  // namespace

// The geometry holds its own copy of the figures, so the view need not outlive the call.
std::unique_ptr<xamlGeometry> xamlFactory::newGeometry(const xamlGeomView_t& figures, xamlFillRule fillRule) {
    return std::make_unique<xamlGeometry>(figures, fillRule);
}

std::unique_ptr<xamlGeometry> xamlFactory::newGeometryEmpty() { return std::make_unique<xamlGeometry>(); }

std::unique_ptr<xamlGeometry> xamlFactory::newGeometryRect(const cmnRectF_t& rect) {
    return std::make_unique<xamlGeometry>(rect);
}

// All rectangles become figures of one geometry, so the fill rule decides where they overlap: with
// EvenOdd, an area covered by exactly two of them stays unfilled.
std::unique_ptr<xamlGeometry> xamlFactory::newGeometryRects(std::span<const cmnRectF_t> rects, xamlFillRule fillRule) {
    return std::make_unique<xamlGeometry>(xamlGeomData_t(rects), fillRule);
}

// Builds on newPathStroked(), which takes brushes, and adds the dashes afterwards. The colours are
// copied into new brushes.
std::unique_ptr<xamlPath> xamlFactory::newPath(xamlRef<xamlGeometry> geometry, const xamlColor_t* fill,
                                               const xamlColor_t* stroke, float thickness, float opacity,
                                               const cmnMatrix_t* matrix, float dashOffset,
                                               std::span<const float> dashes) {
    auto path = newPathStroked(std::move(geometry), brushOf(fill), brushOf(stroke), thickness, opacity, matrix);
    // Without a stroke the dash arguments are ignored, and the stroke style keeps its defaults.
    if (stroke) {
        path->stroke().dashOffset = dashOffset;
        path->stroke().dashes.assign(dashes.begin(), dashes.end());
    }
    return path;
}

std::unique_ptr<xamlPath> xamlFactory::newPathRectFull(const cmnRectF_t& rect, const xamlColor_t* fill,
                                                       const xamlColor_t* stroke, float thickness, float opacity,
                                                       const cmnMatrix_t* matrix, float dashOffset,
                                                       std::span<const float> dashes) {
    return newPath(newGeometryRect(rect), fill, stroke, thickness, opacity, matrix, dashOffset, dashes);
}

// The other creators that take a fill, stroke or matrix end up here, apart from newPathFrom().
// Clip, opacity mask and transform may be null, as newPathStroked() passes null for the first two.
std::unique_ptr<xamlPath> xamlFactory::newPathFilled(xamlRef<xamlGeometry> geometry, xamlRef<xamlBrush> fill,
                                                     xamlRef<xamlGeometry> clip, xamlRef<xamlBrush> opacityMask,
                                                     float opacity, xamlRef<xamlMatrix> transform) {
    auto path = std::make_unique<xamlPath>(std::move(geometry), std::move(fill));
    path->setClip(std::move(clip));
    path->setOpacityMask(std::move(opacityMask));
    path->setOpacity(opacity);
    path->setTransform(std::move(transform));
    return path;
}

std::unique_ptr<xamlPath> xamlFactory::newPathStroked(xamlRef<xamlGeometry> geometry, xamlRef<xamlBrush> fill,
                                                      xamlRef<xamlBrush> stroke, float thickness, float opacity,
                                                      const cmnMatrix_t* matrix) {
    auto path = newPathFilled(std::move(geometry), std::move(fill), nullptr, nullptr, opacity, newTransform(matrix));
    // The thickness counts only together with a brush; without one it is dropped and the default
    // remains.
    if (stroke) {
        path->setStrokeWidth(std::move(stroke), thickness);
    }
    return path;
}

std::unique_ptr<xamlPath> xamlFactory::newPathRect(const cmnRectF_t& rect, xamlRef<xamlBrush> fill,
                                                   xamlRef<xamlBrush> stroke, float thickness, float opacity,
                                                   const cmnMatrix_t* matrix) {
    return newPathStroked(newGeometryRect(rect), std::move(fill), std::move(stroke), thickness, opacity, matrix);
}

// Copies less than the name suggests: the opacity, the pixel snapping and, if asked, the geometry.
// The new Path has no brushes, and the transform, clip and opacity mask of `source` are not
// carried over, so the caller has to set what it needs.
std::unique_ptr<xamlPath> xamlFactory::newPathCopy(const xamlPath& source, bool copyGeometry) {
    auto path = newPathFrom(source, copyGeometry ? source.geometry() : nullptr, nullptr, nullptr);
    path->setSnapsToDevicePixels(source.snapsToDevicePixels());
    return path;
}

// Takes the opacity and stroke style from `source`, but geometry and brushes from the arguments,
// which are copied and stay with the caller. Pixel snapping is not taken over here; newPathCopy()
// adds it.
std::unique_ptr<xamlPath> xamlFactory::newPathFrom(const xamlPath& source, const xamlGeometry* geometry,
                                                   const xamlBrush* fill, const xamlBrush* stroke) {
    // A null geometry becomes an empty one, so the new Path has a geometry to receive figures
    // later.
    auto path = std::make_unique<xamlPath>(geometry ? xamlCopy(*geometry) : newGeometryEmpty(), copyOf(fill));
    path->setOpacity(source.opacity());
    if (stroke) {
        path->setStroke(copyOf(stroke));
        // Copies the whole style, including the dashes and a thin-line width already decided for
        // `source`.
        path->stroke() = source.stroke();
    }
    return path;
}
