/*
 * Draws an image turned by a multiple of 90 degrees, perhaps mirrored, by turning the needed piece
 * of the source in memory and stretching it with a blit. Blit_t restates a placement in the terms
 * of that blit. The pixels needed, the grid position sampled and the drawing itself are derived
 * from it, so that they agree. gphPlaneToDraw settles uniform planes without pixels, and
 * gphResample uses it too.
 */
#include "image/transform/gphImageRoads.h"
#include "image/transform/resampPlane.h"
#include "kernels/blit/bltRop.h"
#include "kernels/planes/rotatePlane.h"

namespace {

// Where a rectangle within an image of this size goes when the image is turned clockwise.
cmnRect_t turned(const cmnRect_t& r, pixSize_t size, uint32_t angle) {
    // In an image 4 wide and 3 high, the top left pixel {0, 0, 1, 1} goes to {2, 0, 3, 1} at 90
    // degrees, the top right of an image 3 wide.
    const auto [width, height] = size;
    switch (angle) {
        case 90: return {height - r.bottom, r.left, height - r.top, r.right};
        case 180: return {width - r.right, height - r.bottom, width - r.left, height - r.top};
        case 270: return {r.top, width - r.right, r.bottom, width - r.left};
        default: return r;
    }
}

// The source is turned first and mirrored by the blit, which is the same as mirroring it and turning the other way.
struct Blit_t {
    explicit Blit_t(const gphImagePlacement_t& placement)
        : angle(placement.mirror ? (360 - placement.angle) % 360 : placement.angle),
          sourceSize{placement.source.width(), placement.source.height()},
          turnedSize(angle % 180 ? pixSize_t{sourceSize.height, sourceSize.width} : sourceSize),
          size{placement.bounds.width(), placement.bounds.height()},
          clip(placement.clip) {
        // The blit mirrors each clipped span in place, so it is given the mirror image of the clip.
        if (placement.mirror) {
            // With a width of 10, a clip of 2 to 5 becomes 5 to 8.
            clip = {size.width - clip.right, clip.top, size.width - clip.left, clip.bottom};
        }
    }

    // The source pixels that the blit reads, relative to the placement's source rectangle.
    cmnRect_t piece() const {
        // The last pixel is mapped and 1 added after, as mapping the right edge itself could miss
        // a column. For 4 columns stretched over 10, a clip of 3 to 8 reads from 12 / 10 = 1 to 28
        // / 10 + 1 = 3. The size is a divisor, so the placement must not be empty.
        const auto x = [&](int64_t at) { return int32_t(at * turnedSize.width / size.width); };
        const auto y = [&](int64_t at) { return int32_t(at * turnedSize.height / size.height); };
        return turned({x(clip.left), y(clip.top), x(clip.right - 1) + 1, y(clip.bottom - 1) + 1}, turnedSize,
                      (360 - angle) % 360);
    }

    uint32_t angle;
    pixSize_t sourceSize, turnedSize, size;
    cmnRect_t clip;
};

// Turns only the piece that the clip needs, and describes it as part of the whole turned source. `plane` has the
// source rectangle as its origin.
pixSurface_t turnPiece(const Blit_t& blit, const pixSurface_t& plane, std::unique_ptr<uint8_t[]>& memory) {
    const int32_t depth = plane.bitsPerPixel;
    cmnRect_t piece = blit.piece();
    if (depth < 8) {
        // Below 8 bits the piece must begin on a whole byte, or the address below would lose the
        // remainder. With 1 bit per pixel and an origin of 0, a left of 13 moves back by 5 to 8.
        piece.left -= (plane.originX + piece.left) % (8 / depth);
    }
    pixSurface_t from = plane;
    from.bits = plane.row(plane.originY + piece.top) + int64_t(plane.originX + piece.left) * depth / 8;
    from.width = piece.width();
    from.height = piece.height();

    const cmnRect_t place = turned(piece, blit.sourceSize, blit.angle);
    // Rows are rounded up to 4 bytes: 13 pixels of 24 bits are 312 bits, or 39 bytes, and take 40.
    const int64_t stride = (int64_t(place.width()) * depth + 31) / 32 * 4;
    memory = std::make_unique_for_overwrite<uint8_t[]>(size_t(stride * place.height()));
    pixSurface_t to = plane;
    to.bits = memory.get();
    to.stride = stride;
    // The blit counts in the whole turned source, of which the memory has one piece. If that
    // begins at column 20, an origin of -20 brings column 20 to the start of the memory.
    to.originX = -place.left;
    to.originY = -place.top;
    rotatePlane(to, from, blit.angle);
    return to;
}

}  // namespace

// Returns the source plane whose pixels the caller must draw, or null when the target plane is
// settled already. Constant, inked and erased planes pass on their state alone. An alpha plane
// takes the source's alpha wherever that lies, and is set inked if the source has none.
const gphPlane_t* gphPlaneToDraw(const gphBitmap& source, gphBitmap& target, uint32_t index) {
    gphPlane_t& to = target.plane(index);
    const uint32_t sourceIndex = target.format().planes[index].isAlphaOnly() ? source.format().alphaPlane() : index;
    if (sourceIndex >= source.format().planeCount) {
        to.setInked();
        return nullptr;
    }
    const gphPlane_t& from = source.plane(sourceIndex);
    to.flags.set(gphPlaneFlag::Premultiplied, from.isPremultiplied());
    if (from.isConstant()) {
        to.setConstant(from.constant.data(), from.constant.size());
    } else if (from.isInked()) {
        to.setInked();
    } else if (from.isErased()) {
        to.setErased();
    } else {
        to.beginOverwriting(target.format().planes[index], to.bounds());
        return &from;
    }
    return nullptr;
}

bool gphCanBlit(const gphImagePlacement_t& placement, const gphPlaneFormat_t& format) {
    constexpr uint32_t kDepths[] = {1, 2, 4, 8, 16, 24, 32, 48};
    // The depth is that of a whole pixel: three channels of 16 bits pass as 48, four make 64 and
    // do not.
    return placement.axisAligned && std::ranges::count(kDepths, format.bits()) &&
           !(format.bits() == 32 && format.has(gphPlaneFormatFlag::Float));
}

// The blit counts from the top left of the turned source.
xpsImageGrid_t gphBlitGrid(const gphImagePlacement_t& placement) {
    using enum xpsImageAxis_t::Pick;
    // The size is given along the source's own axes, so it is swapped back for 90 and 270. At 90
    // degrees the top left of the turned image is the source's bottom left, so rows count from the
    // last and columns from the first; at 180 both count from the last.
    const Blit_t blit(placement);
    return xpsImageGrid_t::Over(placement.source,
                                blit.angle % 180 ? pixSize_t{blit.size.height, blit.size.width} : blit.size,
                                blit.angle >= 180 ? Last : First, blit.angle == 90 || blit.angle == 180 ? Last : First);
}

cmnRect_t gphBlitNeeds(const gphImagePlacement_t& placement) {
    return Blit_t(placement).piece().translated(placement.source.left, placement.source.top);
}

void gphRotateBlit(const gphImagePlacement_t& placement, const gphBitmap& source, const pixPalette_t* palette,
                   gphBitmap& target, gphBitmap& coverage) {
    const Blit_t blit(placement);
    const auto [width, height] = blit.size;
    const cmnRect_t rect = placement.mirror ? cmnRect_t{width, 0, 0, height} : cmnRect_t{0, 0, width, height};
    for (uint32_t i = 0; i < target.format().planeCount; ++i) {
        const gphPlane_t* plane = gphPlaneToDraw(source, target, i);
        if (!plane) {
            continue;
        }
        const bool indexed = palette && i == 0;
        pixSurface_t from = plane->surface((indexed ? source : target).format().planes[i]);
        from.originX = placement.source.left - source.origin().x;
        from.originY = placement.source.top - source.origin().y;
        from.palette = indexed ? palette : nullptr;
        std::unique_ptr<uint8_t[]> turnedPixels;
        if (blit.angle != 0) {
            // From here on the surface points into turnedPixels, which has to live until the blit
            // is done.
            from = turnPiece(blit, from, turnedPixels);
        }
        from.width = blit.turnedSize.width;
        from.height = blit.turnedSize.height;

        pixSurface_t to = target.plane(i).surface(target.format().planes[i]);
        // The target's origin is the position of its first column in the blit's space. With a clip
        // from 5 and a border of 1 it is 4, which leaves column 0 to the border.
        to.originX = blit.clip.left - placement.borders.left;
        to.originY = blit.clip.top - placement.borders.top;
        bltRop(to, from, rect, &blit.clip, 1, BLT_ROP_COPY);
        // The borders repeat the outermost drawn pixels, so they are filled after the blit.
        resampPadEdges(to, placement.borders);
    }
    coverage.setFull();
}
