/*
 * Works out where an image falls on the device and which of its pixels are used. onPage places it
 * at its position on the page, asTile places a tile without the matrix's translation and with
 * margins, and both take the outline, mirroring and angle from placeBy. ofGrid restates a finished
 * placement for a source scaled to another size. Placements that cannot be drawn, or have no
 * pixels, come back as an empty default one.
 */
#include "image/transform/gphImagePlacement.h"

namespace {

// Far beyond any page, and far enough from the end of the integers for differences and borders.
constexpr int32_t kFarthestPixel = 1 << 30;

// The limits are 2^31 - 128 apart, so even the widest rectangle has a width that fits an int32_t,
// with some room for borders.
cmnRect_t rounded(const cmnRectF_t& rect) {
    const auto edge = [](float value) { return cmnRoundEdge(value, 128 - kFarthestPixel, kFarthestPixel); };
    return {edge(rect.left), edge(rect.top), edge(rect.right), edge(rect.bottom)};
}

cmnMatrix_t viewScale(const gphImageViewbox_t& viewbox, const cmnRectF_t& viewport) {
    // A viewbox without width or height gives a scale that is not finite, which canDraw turns
    // away.
    return {viewport.width() / viewbox.whole.width(), 0, 0, viewport.height() / viewbox.whole.height(), 0, 0};
}

cmnMatrix_t translation(float x, float y) { return {1, 0, 0, 1, x, y}; }

bool canDraw(const gphImageViewbox_t& viewbox, const cmnMatrix_t& transform) {
    // A matrix that flattens the image has no finite inverse. Turning it away here also keeps
    // placeBy from dividing by a vector of no length.
    return !viewbox.clipped.isEmpty() && transform.isFinite() && transform.invert().isFinite();
}

// All that follows from the transform alone.
gphImagePlacement_t placeBy(const cmnMatrix_t& transform, const gphImageViewbox_t& viewbox) {
    gphImagePlacement_t placement;
    placement.transform = transform;
    placement.clipped = viewbox.clipped;
    placement.source = viewbox.pixels();

    // Neighbours reckon the edge that they share apart. Each passes it by so much of a dot that rounding errors leave
    // no dots out between them, which show where a picture was cut into strips and turned.
    constexpr float kOverlap = 1.0f / 256;
    // The overlap is meant in device pixels but added in source pixels, so it is divided by the
    // scale along each axis. At a scale of 4 it is 1/1024 of a source pixel.
    const float x = kOverlap / transform.transformVector({1, 0}).length(),
                y = kOverlap / transform.transformVector({0, 1}).length();
    const cmnRectF_t& shown = viewbox.clipped;
    const float left = shown.left - x, top = shown.top - y, right = shown.right + x, bottom = shown.bottom + y;
    const cmnPoint_t corners[] = {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
    std::ranges::transform(corners, placement.outline, [&](cmnPoint_t p) { return transform.transformPoint(p); });

    const cmnMatrix_t::Parts_t parts = transform.decompose();
    placement.mirror = parts.scaleX < 0;
    // The parts leave out small angles, which show along the sides of a large picture.
    const auto keepsAxis = [&](cmnPoint_t to) {
        // Corners 1 and 3 are the neighbours of corner 0 along the two sides. The smaller
        // component is the drift of a side from its axis: 2000 pixels turned by 0.05 degrees drift
        // by about 1.7 and fail, 400 drift by 0.35 and pass.
        const cmnPoint_t side = to - placement.outline[0];
        return std::min(std::fabs(side.x), std::fabs(side.y)) < 1;
    };
    const bool isUpright =
        cmnIsNear(parts.shear, 0) && keepsAxis(placement.outline[1]) && keepsAxis(placement.outline[3]);
    for (const uint32_t angle : {0u, 90u, 180u, 270u}) {
        if (isUpright && cmnIsNear(parts.rotation, float(angle))) {
            placement.axisAligned = true;
            placement.angle = angle;
        }
    }
    return placement;
}

// On one axis: where the image goes on beyond the clip, a margin is a real pixel and needs no border.
void widenIntoImage(int32_t& low, int32_t& high, int32_t extent, int32_t& lowBorder, int32_t& highBorder) {
    // In an image of 100 pixels, a clip of 20 to 50 with both borders becomes 19 to 51 with none,
    // while one of 0 to 50 keeps its low border.
    if (lowBorder && low > 0) {
        --low;
        lowBorder = 0;
    }
    if (highBorder && high < extent) {
        ++high;
        highBorder = 0;
    }
    // A border needs a pixel to repeat.
    if (low == high && lowBorder) {
        ++high;
    } else if (low == high && highBorder) {
        // With a high border alone, an empty clip at 100 of 100 becomes 99 to 100.
        --low;
    }
}

cmnRect_t clipWithin(const cmnRect_t& bounds, const cmnRect_t& clip) {
    return clip.intersected(bounds).translated(-int64_t(bounds.left), -int64_t(bounds.top));
}

}  // namespace

// Returns at least one pixel within the image, even for a part that rounds to nothing or lies
// outside: with 100 columns, 120 to 130 gives 99 to 100. The image itself must have at least one
// pixel on each axis.
cmnRect_t gphImageViewbox_t::pixels() const {
    cmnRect_t rect = rounded(clipped);
    const auto fit = [](int32_t& low, int32_t& high, int32_t extent) {
        low = std::clamp(low, 0, extent - 1);
        high = std::clamp(high, low + 1, extent);
    };
    fit(rect.left, rect.right, imageSize.width);
    fit(rect.top, rect.bottom, imageSize.height);
    return rect;
}

gphImagePlacement_t gphImagePlacement_t::onPage(const gphImageViewbox_t& viewbox, const cmnRectF_t& viewport,
                                                const cmnMatrix_t& matrix, const cmnRect_t& clip) {
    // The factors apply from left to right: the viewbox's corner goes to 0, is scaled to the
    // viewport's size, moved to its corner and taken to the device.
    const cmnMatrix_t transform = translation(-viewbox.whole.left, -viewbox.whole.top) * viewScale(viewbox, viewport) *
                                  translation(viewport.left, viewport.top) * matrix;
    if (!canDraw(viewbox, transform)) {
        return {};
    }
    gphImagePlacement_t p = placeBy(transform, viewbox);
    // When the whole viewbox is shown, the viewport goes through the matrix directly, which spares
    // the edges the rounding of the way through the viewbox.
    p.boundsF =
        viewbox.clipped == viewbox.whole ? matrix.transformRect(viewport) : transform.transformRect(viewbox.clipped);
    p.bounds = rounded(p.boundsF);
    p.clip = clipWithin(p.bounds, clip);
    const cmnRectF_t sourceBox = transform.transformRect(viewbox.whole);
    p.pixelOffset = {p.boundsF.left - sourceBox.left, p.boundsF.top - sourceBox.top};
    // This outline is in device pixels while the clip counts from the bounds, and scanOutline
    // needs the difference.
    p.outlineOrigin = {p.bounds.left, p.bounds.top};
    return p.isEmpty() ? gphImagePlacement_t{} : p;
}

// Puts a step from grid to image pixels before the transform, so the outline, bounds and clip stay
// valid. With a source of 400 columns from 20 and a grid of 100, grid column x lies at 4x + 20,
// and 100 meets the right edge at 420.
gphImagePlacement_t gphImagePlacement_t::ofGrid(const cmnRect_t& grid) const {
    const cmnMatrix_t toImage(float(source.width()) / float(grid.width()), 0, 0,
                              float(source.height()) / float(grid.height()), float(source.left), float(source.top));
    gphImagePlacement_t p = *this;
    p.transform = toImage * transform;
    p.clipped = toImage.invert().transformRect(clipped);
    p.source = grid;
    return p;
}

gphImagePlacement_t gphImagePlacement_t::asTile(const gphImageViewbox_t& viewbox, const cmnRectF_t& viewport,
                                                const cmnMatrix_t& matrix, const cmnRect_t& clip,
                                                gphImageMargins_t margins) {
    const cmnMatrix_t linear =
        viewScale(viewbox, viewport) * cmnMatrix_t(matrix.m11, matrix.m12, matrix.m21, matrix.m22, 0, 0);
    const cmnRectF_t box = linear.transformRect(viewbox.whole);
    // The box of the whole viewbox is moved to (0, 0), so the tile is the same wherever it is put.
    const cmnMatrix_t transform = linear * translation(-box.left, -box.top);
    if (!canDraw(viewbox, transform)) {
        return {};
    }
    gphImagePlacement_t p = placeBy(transform, viewbox);
    const cmnRectF_t drawn = transform.transformRect(viewbox.clipped);
    const cmnRectF_t sourceBox = transform.transformRect(viewbox.whole);
    for (cmnPoint_t& corner : p.outline) {
        // The outline counts from the corner of the drawn part, so unlike onPage this leaves
        // outlineOrigin alone.
        corner = corner - cmnPoint_t{drawn.left, drawn.top};
    }
    p.boundsF = {drawn.left - sourceBox.left, drawn.top - sourceBox.top, drawn.right - sourceBox.left,
                 drawn.bottom - sourceBox.top};
    p.bounds = rounded(p.boundsF);
    // A tile too thin to round to a pixel still gets one: 10 to 10 becomes 10 to 11.
    p.bounds.right += p.bounds.width() == 0;
    p.bounds.bottom += p.bounds.height() == 0;
    p.pixelOffset = {p.boundsF.left - float(margins.left), p.boundsF.top - float(margins.top)};
    // The margins stay as asked, since gphResample pads its spans by them. The borders shrink
    // below where widenIntoImage finds real pixels instead.
    p.margins = p.borders = margins;

    p.clip = clipWithin(p.bounds, clip);
    // A width of 0 goes on, because a clip that just touches the tile can still gain a pixel
    // through its margins. A negative one means that the two do not meet.
    if (p.clip.width() < 0 || p.clip.height() < 0) {
        return {};
    }
    widenIntoImage(p.clip.left, p.clip.right, p.bounds.width(), p.borders.left, p.borders.right);
    widenIntoImage(p.clip.top, p.clip.bottom, p.bounds.height(), p.borders.top, p.borders.bottom);
    return p.isEmpty() ? gphImagePlacement_t{} : p;
}
