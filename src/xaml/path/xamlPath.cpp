/*
 * Keeps the parts of a Path together and answers for them as a node: which features it uses,
 * whether anything of it shows, how far it reaches and how a transform is baked in. Most answers
 * are combined from those of the geometry and the two brushes, with the stroke widening the box.
 * Geometry and brushes may each be absent. Asking whether a Path is invisible can also remove its
 * fill or stroke, which changes what the later calls see.
 */
#include "xaml/path/xamlPath.h"

#include "geometry/xamlGeomBounds.h"
#include "geometry/xamlVectorMath.h"

namespace {

// What a stroke this small is drawn as is not settled before it is optimised, and may be a thin line.
constexpr float kNarrowBox = 3;

}  // namespace

xamlPath::xamlPath(xamlRef<xamlGeometry> geometry, xamlRef<xamlBrush> fill)
    : xamlVisual(xamlNodeType::Path), geometry_(std::move(geometry)), fill_(std::move(fill)) {}

// Only the stroke style is moved out of `attrs` by the cast; the thin-line width keeps its initial
// 0.
xamlPath::xamlPath(xamlPathAttrs_t& attrs)
    : xamlVisual(xamlNodeType::Path, attrs),
      geometry_(std::move(attrs.geometry)),
      fill_(std::move(attrs.fill)),
      strokeBrush_(std::move(attrs.stroke)),
      stroke_{static_cast<xamlStrokeStyle_t&&>(attrs)},
      snapsToDevicePixels_(attrs.snapsToDevicePixels) {}

// Resetting the style also clears deviceWidth, so bounds() no longer takes the Path for a thin
// line.
void xamlPath::dropStroke() {
    strokeBrush_.reset();
    stroke_ = {};
}

xamlSlot* xamlPath::slot(xamlRole role) {
    switch (role) {
        case xamlRole::Data: return &geometry_;
        case xamlRole::Fill: return &fill_;
        case xamlRole::Stroke: return &strokeBrush_;
        default: return xamlVisual::slot(role);
    }
}

xamlRenderFlags xamlPath::contentFlags(bool recompute) {
    xamlRenderFlags flags;
    if (fill_) {
        flags |= fill_->renderFlags(recompute);
        if (fill_->type() == xamlNodeType::SolidColorBrush) {
            flags |= xamlRender::SolidFill;
        }
    }
    if (strokeBrush_) {
        flags |= strokeBrush_->renderFlags(recompute) | xamlRender::Stroke;
    }
    if (geometry_) {
        flags |= geometry_->renderFlags(recompute);
    }
    if (!isOverlay()) {
        flags |= xamlRender::AppData;
    }
    return flags;
}

// Not a plain query: parts that cannot show are dropped on the way, and the Path is invisible once
// neither brush is left.
bool xamlPath::isInvisible(const cmnMatrix_t& matrix) {
    if (xamlVisual::isInvisible(matrix) || !geometry_) {
        return true;
    }
    // A singular matrix flattens the figures to a line or a point, which has no area to fill,
    // though a stroke along it may still show.
    if (fill_ && geometry_->transform() &&
        (geometry_->transform()->matrix().determinant() == 0 || fill_->opacity() == 0 ||
         geometry_->transformUnder(matrix).determinant() == 0)) {
        dropFill();
    }
    if (strokeBrush_ && strokeBrush_->opacity() == 0) {
        dropStroke();
    }
    return !fill_ && !strokeBrush_;
}

cmnRectF_t xamlPath::bounds(const cmnMatrix_t& matrix, const cmnRectF_t& clipRect) {
    const cmnMatrix_t own = transformUnder(matrix);
    // Measured without the clip, because the stroke of a geometry outside it may still reach in.
    cmnRectF_t box = geometry_ ? geometry_->bounds(own, kXamlWholePlane) : cmnRectF_t::empty();
    // Compares with the empty rectangle itself rather than testing for area, so a horizontal line,
    // whose box has no height, goes on to be grown by its stroke.
    if (box == cmnRectF_t::empty()) {
        return box_ = box;
    }

    if (strokeBrush_) {
        growByStroke(own, box);
    }
    box = box.intersected(hasClip() ? clip()->bounds(own, clipRect) : clipRect);
    if (opacityMask()) {
        box = opacityMask()->bounds(own, box);
    }
    if (!strokeBrush_) {
        return box_ = fill_ ? fill_->bounds(own, box) : box;
    }

    box_ = strokeBrush_->bounds(own, box);
    if (fill_) {
        box_ = box_.united(fill_->bounds(own, box));
    }
    // A thin line is drawn from rounded coordinates, and may need one more pixel than its box encloses.
    const bool isThinLine = stroke_.deviceWidth != 0;
    // The limit is inclusive: a stroked box 3 high becomes 4, one of 3.5 stays as it is unless the
    // stroke is a thin line. This comes after clipping, so the result can pass the clip by one
    // pixel.
    if (isThinLine || box_.height() <= kNarrowBox) {
        box_.bottom += 1;
    }
    if (isThinLine || box_.width() <= kNarrowBox) {
        box_.right += 1;
    }
    return box_;
}

// Needs a geometry; bounds() has returned by then if there is none.
void xamlPath::growByStroke(const cmnMatrix_t& matrix, cmnRectF_t& box) const {
    const float width = stroke_.deviceWidth != 0 ? float(stroke_.deviceWidth) : stroke_.thickness;
    // The miters of a rectangle end at the corners of its box.
    const bool mitered = stroke_.lineJoin == xamlLineJoin::Miter && xamlGeomHasCorner(geometry_->data()) &&
                         !geometry_->isRectUnder(matrix);
    box = xamlGrown(box, xamlStrokeReach(stroke_, width, matrix, mitered));
}

void xamlPath::applyTransform(const cmnMatrix_t& matrix) {
    // The matrix returned here is the one the parts need, so this has to come first.
    const cmnMatrix_t own = bakeEffects(matrix);
    for (xamlSlot* part : std::initializer_list<xamlSlot*>{&geometry_, &fill_, &strokeBrush_}) {
        if (*part) {
            part->ownNode()->applyTransform(own);
        }
    }
}
