// Stencils and compositing: from bitmaps and page rectangles to planes and kernels.
#include <cfloat>
#include <cstring>
#include <vector>

#include "common/cmnErrorLog.h"
#include "geometry/xamlScanner.h"
#include "kernels/composite/composite.h"
#include "kernels/pixBits.h"
#include "render/gphBitmap.h"
#include "render/gphMemMgr.h"
#include "render/gphPlaneScale.h"

namespace {

using Plane = gphPlane_t;
using PlaneFormat = gphPlaneFormat_t;

// One drawing call, cut to what its target and its coverage mask hold. Valid while the mask is.
class Placement {
public:
    // The area starts as the whole rectangle and is only cut smaller after that. `rect_` stays as
    // given, because the source's first pixel is measured from its corner.
    Placement(const gphBitmap& mask, const cmnRect_t& rect) : rect_(rect), area_(rect) { useMask(mask); }
    Placement(const xamlRuns_t& runs, const gphBitmap* mask) : runs_(&runs), rect_(runs.ink), area_(runs.ink) {
        if (mask) {
            useMask(*mask);
        }
    }

    // To a plane whose pixel (0, 0) lies at `origin`.
    void cutTo(const Plane& plane, pixPoint_t origin) {
        area_ = area_.intersected(plane.bounds().translated(origin.x, origin.y));
    }
    // A uniform source has a value for any position, so it has no edge to cut to. Any other source
    // ends where its plane does, and this cut keeps reads inside it.
    void cutToSource(const Plane& source) {
        if (!source.isUniform()) {
            cutTo(source, {rect_.left, rect_.top});
        }
    }

    bool empty() const { return area_.isEmpty(); }
    const cmnRect_t& area() const { return area_; }
    cmnRect_t areaIn(const gphBitmap& bitmap) const {
        return area_.translated(-int64_t(bitmap.origin().x), -int64_t(bitmap.origin().y));
    }
    // The pixel under the area's corner, in something that lies at `origin`, and in the source.
    pixPoint_t cornerFrom(pixPoint_t origin) const {
        // A difference of two 32-bit coordinates can need 33 bits, so it is taken in 64 and then
        // clamped. With `rect_.left` 10 and an area cut to begin at 14, sourceCorner() gives x =
        // 4.
        return {cmnSaturate<int32_t>(int64_t(area_.left) - origin.x),
                cmnSaturate<int32_t>(int64_t(area_.top) - origin.y)};
    }
    pixPoint_t sourceCorner() const { return cornerFrom({rect_.left, rect_.top}); }

    // Null when no mask leaves anything out.
    const gphBitmap* mask() const { return mask_; }
    bool coversAll() const { return !mask_ && !runs_; }
    // The result points into `expanded_`, the mask's plane or the caller's runs and owns none of
    // them, so it must not outlive this object or what it was built from. Mask and runs may both
    // be set, each with its own position of the area's corner.
    pixCoverage_t coverage() const {
        pixCoverage_t coverage;
        if (mask_) {
            coverage = {(expanded_.data ? expanded_ : mask_->plane(0)).rows(), cornerFrom(mask_->origin())};
        }
        if (runs_) {
            coverage.runs = {runs_->rowEnds.data(), runs_->transitions.data(),
                             cornerFrom({runs_->rect.left, runs_->rect.top})};
        }
        return coverage;
    }

private:
    // An erased mask, or one without content, empties the area, which callers take as nothing to
    // draw. An inked mask leaves nothing out, so it is not kept and does not limit the area to its
    // plane either. Any other mask is kept and limits the area.
    void useMask(const gphBitmap& mask) {
        const Plane& plane = mask.plane(0);
        if (!plane.hasContent() || plane.isErased()) {
            area_ = {};
        } else if (!plane.isInked()) {
            mask_ = &mask;
            cutTo(plane, mask.origin());
            // coverage() hands out rows of pixels, which a run-length or constant plane does not
            // have until it is expanded.
            if (plane.isRunLength() || plane.isConstant()) {
                expanded_ = plane.withPixels(mask.format().planes[0]);
            }
        }
    }

    const gphBitmap* mask_ = nullptr;
    const xamlRuns_t* runs_ = nullptr;
    cmnRect_t rect_, area_;
    Plane expanded_;
};

void stencilPlane(Plane& target, const PlaneFormat& format, const Plane& source, const cmnRect_t& rect,
                  pixPoint_t corner, pixPoint_t tilePhase, const pixCoverage_t& coverage) {
    if (source.isUniform()) {
        // A cut moves the first pixel that is drawn, so the phase moves by the same distance. With
        // a tile phase of 3 and an area cut by 2 on the left, x becomes 5.
        const pixPoint_t phase{cmnSaturate<int32_t>(int64_t(tilePhase.x) + corner.x),
                               cmnSaturate<int32_t>(int64_t(tilePhase.y) + corner.y)};
        target.fillFrom(format, source, rect, phase, coverage);
    } else if (source.hasContent()) {
        target.copyRect(format, source, rect, corner, coverage);
    }
}

void stencilPlane(gphBitmap& target, uint32_t index, const gphBitmap& source, uint32_t sourceIndex,
                  const Placement& place) {
    const PlaneFormat& format = target.format().planes[index];
    if (sourceIndex < source.format().planeCount && source.format().planes[sourceIndex].bits() == format.bits()) {
        stencilPlane(target.plane(index), format, source.plane(sourceIndex), place.areaIn(target), place.sourceCorner(),
                     source.origin(), place.coverage());
    }
}

void stencilPlanes(gphBitmap& target, const gphBitmap& source, const Placement& place) {
    for (uint32_t i = 0; i < target.format().planeCount && !place.empty(); ++i) {
        stencilPlane(target, i, source, i, place);
    }
}

void markPremultiplied(gphBitmap& target) {
    if (!target.format().planes[0].has(gphPlaneFormatFlag::Alpha)) {
        target.plane(0).flags.set(gphPlaneFlag::Premultiplied);
    }
}

// A sample takes the same page pixel whatever area is being drawn. Stretching each mask over its own area would leave
// gaps in a coarser plane between shapes that meet.
Plane scaledMaskPlane(const PlaneFormat& format, const Placement& place, const gphPlaneScale& scale) {
    // These are offsets from the area's corner, one for each sample of the scaled plane, since
    // they are added to `coverage.point` below. The placement must have a mask and no runs, as
    // only `coverage.mask` is read.
    const std::vector<int32_t> columns = scale.columnsOf(place.area()), rows = scale.rowsOf(place.area());
    Plane plane{.drawn = 1, .width = uint32_t(columns.size()), .height = uint32_t(rows.size())};
    const uint64_t size = format.storageSize(plane.width, plane.height);
    plane.localStorage = gphAllocate(size);
    if (!plane.localStorage) {
        cmnErrorLog::Throw(cmnErrorCategory::Image, cmnErrorCode::NoMemory, "gphBitmap::_stencilMulti",
                           "Unable to allocate mask plane data; sz: %u", size);
    }
    plane.data = plane.localStorage.get();
    plane.stride = format.rowBytes(plane.width);
    plane.erase(format);
    const pixCoverage_t coverage = place.coverage();
    for (int32_t y = 0; y < std::ssize(rows); ++y) {
        uint8_t* row = plane.rows().row(y);
        if (y > 0 && rows[y] == rows[y - 1]) {
            std::memcpy(row, row - plane.stride, plane.stride);
            continue;
        }
        // Each output bit is one picked mask bit, not an average. With `coverage.point.x` 5 and
        // `columns[2]` 4, the third bit of the row comes from bit 9 of the mask row.
        pixPackRow<1>(row, std::ssize(columns), [&, mask = coverage.mask.row(coverage.point.y + rows[y])](ptrdiff_t x) {
            return pixPackedAt<1>(mask, coverage.point.x + columns[x]);
        });
    }
    return plane;
}

uint32_t sampleOf(const uint8_t* bytes, uint32_t bits) {
    uint16_t wide = bytes[0];
    if (bits == 16) {
        std::memcpy(&wide, bytes, sizeof wide);
    }
    return wide;
}

// The value of an erased, inked or constant alpha plane, from 0 to 1.
float uniformAlpha(const Plane& plane, const PlaneFormat& format) {
    return plane.isConstant() ? float(sampleOf(plane.asAlpha(format, 16).constant.data(), 16)) / 65535.f
                              : float(plane.isInked());
}

// The source's plane of alpha beside its colour; null when it has none and so is opaque.
const Plane* alphaBeside(const gphBitmap& bitmap) {
    // Index 0 would make the first plane the alpha itself, so it does not count as alpha beside
    // colour. An alpha plane without content is treated like a missing one.
    const uint32_t index = bitmap.format().alphaPlane();
    return index > 0 && index < bitmap.format().planeCount && bitmap.plane(index).hasContent() ? &bitmap.plane(index)
                                                                                               : nullptr;
}

// This holds only for a source with an alpha plane that is 1 throughout. A source with no alpha
// plane answers false and goes through blending.
bool isOpaqueAndPremultiplied(const gphBitmap& source) {
    const Plane* alpha = alphaBeside(source);
    return source.plane(0).isPremultiplied() && alpha && alpha->isOneValue() &&
           uniformAlpha(*alpha, source.format().planes[source.format().alphaPlane()]) == 1.f;
}

template <class Byte>
Byte* pixelAt(Byte* data, size_t stride, pixPoint_t at, uint32_t bits) {
    // The offset counts whole bytes, so `bits` must be a multiple of 8 and `at` must not be
    // negative. With a stride of 300, the 24-bit pixel at (10, 2) lies at byte 2 * 300 + 10 * 3 =
    // 630.
    return data + size_t(at.y) * stride + size_t(at.x) * (bits / 8);
}

pixConstRows_t readAt(const Plane& plane, const PlaneFormat& format, pixPoint_t at, uint32_t bits) {
    if (plane.isUniform()) {
        // The stride of 0 makes every row read the same value.
        return {plane.valuePtr(format), 0};
    }
    return {pixelAt(plane.data, plane.stride, at, bits), ptrdiff_t(plane.stride)};
}

pixRows_t writeAt(gphBitmap& bitmap, uint32_t index, const cmnRect_t& area) {
    const pixSurface_t surface = bitmap.beginDrawing(index);
    return {pixelAt(surface.bits, size_t(surface.stride), {area.left, area.top}, uint32_t(surface.bitsPerPixel)),
            surface.stride};
}

// Blends planes of one source into one target, through one coverage mask and one opacity mask.
struct Blend_t {
    gphBitmap& target;
    const gphBitmap& source;
    const Placement& whole;
    float opacity;
    const gphBitmap* opacityMask;

    void allPlanes() const;

private:
    void plane(uint32_t index, uint32_t sourceIndex, bool writesAlpha) const;
    void run(const compositeArgs_t& args, const Placement& place, bool solid) const;
};

void Blend_t::allPlanes() const {
    plane(0, 0, true);
    const gphFormat_t& format = target.format();
    const uint32_t tags = format.tagPlane(), sourceTags = source.format().tagPlane();
    if (tags < format.planeCount && sourceTags < source.format().planeCount) {
        // Tags of 24 bits are blended like colour, but without writing alpha, which belongs to the
        // blend of the first plane. Tags of any other depth replace the target's under the
        // coverage.
        if (format.planes[tags].bits() == 24) {
            plane(tags, sourceTags, false);
        } else {
            stencilPlane(target, tags, source, sourceTags, whole);
        }
    }
}

// Blends one plane in three steps: reject depths and planes that cannot be blended, cut the area
// to everything that is read or written, then take pointers at the corner of what is left. All
// cuts must come first, because each pointer is derived from that same final corner.
void Blend_t::plane(uint32_t index, uint32_t sourceIndex, bool writesAlpha) const {
    const uint32_t bits = target.format().planes[index].bits();
    const PlaneFormat& sourceFormat = source.format().planes[sourceIndex];
    const Plane& pixels = source.plane(sourceIndex);
    const bool isColor = bits == 24 || bits == 48;
    if ((!isColor && bits != 8 && bits != 16) || sourceFormat.bits() != bits || !pixels.hasContent() ||
        target.plane(index).has(gphPlaneFlag::NoStorage)) {
        return;
    }
    const uint32_t sampleBits = isColor ? bits / 3 : bits;
    const float sampleMax = float((1u << sampleBits) - 1);
    const uint32_t targetAlpha = target.format().alphaPlane();
    // The target's alpha is updated only when it is as deep as one colour sample, so 24-bit colour
    // goes with 8-bit alpha.
    writesAlpha = writesAlpha && isColor && targetAlpha < target.format().planeCount &&
                  target.format().planes[targetAlpha].bits() == sampleBits &&
                  !target.plane(targetAlpha).has(gphPlaneFlag::NoStorage);

    Placement place = whole;
    place.cutTo(target.plane(index), target.origin());
    place.cutToSource(pixels);
    const PlaneFormat& alphaFormat = source.format().planes[alphaBeside(source) ? source.format().alphaPlane() : 0];
    // `args` may point into these two planes, so they have to live until run() returns.
    Plane alpha, opacities;
    if (const Plane* beside = alphaBeside(source)) {
        alpha = beside->asAlpha(alphaFormat, sampleBits);
        place.cutToSource(alpha);
    }
    if (opacityMask) {
        opacities = opacityMask->plane(0).asAlpha(opacityMask->format().planes[0], sampleBits);
        place.cutTo(opacities, opacityMask->origin());
    }
    if (place.empty()) {
        return;
    }

    compositeArgs_t args;
    args.bitsPerPixel = int32_t(bits);
    args.rect = place.areaIn(target);
    args.source = readAt(pixels, sourceFormat, place.sourceCorner(), bits);
    args.premultiplied = pixels.isPremultiplied();
    // Rounded to the nearest sample value: an opacity of 0.5 becomes 128 at 8 bits, from 127.5 +
    // 0.5.
    args.opacity = uint16_t(opacity * sampleMax + 0.5f);
    args.destination = writeAt(target, index, args.rect);
    if (writesAlpha) {
        args.destinationAlpha = writeAt(target, targetAlpha, args.rect);
    }
    if (alpha.hasContent()) {
        args.sourceAlpha = readAt(alpha, alphaFormat, place.sourceCorner(), sampleBits);
    }
    if (opacityMask) {
        args.opacityMask = readAt(opacities, {}, place.cornerFrom(opacityMask->origin()), sampleBits);
    }

    // A plane of 8 or 16 bits is coverage, and its kernels take a single value already scaled by the opacity.
    uint16_t scaled = 0;
    // `scaled` is read through a pointer during run(), which is why it is declared outside the
    // branch. A coverage of 201 at opacity 0.5 is 100.5 and rounds to 101.
    if (!isColor && pixels.isUniform()) {
        scaled = uint16_t(float(sampleOf(args.source.bits, bits)) * opacity + 0.5f);
        args.source = {reinterpret_cast<const uint8_t*>(&scaled), 0};
    } else if (!isColor && alpha.isOneValue() && place.coversAll()) {
        args.opacity = uint16_t(float(sampleOf(args.sourceAlpha.bits, bits)) * opacity + 0.5f);
        args.source = {};
    }
    const pixCoverage_t coverage = place.coverage();
    args.mask = coverage.mask;
    args.maskPoint = coverage.point;
    args.runs = coverage.runs;
    run(args, place, pixels.isUniform());
}

void Blend_t::run(const compositeArgs_t& args, const Placement& place, bool solid) const {
    if (!place.mask()) {
        (solid ? compositeSolidRect : compositeImageRect)(args);
    } else if (target.isMaskAligned(*place.mask(), place.area())) {
        (solid ? compositeSolidMasked : compositeImageMasked)(args);
    } else {
        (solid ? compositeSolidMaskedAt : compositeImageMaskedAt)(args);
    }
}

}  // namespace

// A mask is aligned when it begins at the column where alignedMaskRect() starts for `rect`, and at
// the rectangle's top row. Blend_t::run() chooses between the two kinds of masked kernel by this.
bool gphBitmap::isMaskAligned(const gphBitmap& mask, const cmnRect_t& rect) const {
    return mask.origin_.x == alignedMaskRect(rect).left && mask.origin_.y == rect.top;
}

void gphBitmap::stencil(const gphBitmap& mask, const gphBitmap& source, const cmnRect_t& rect) {
    if (format_.flags.has(gphFormatFlag::MixedSampling)) {
        _stencilMulti(mask, source, rect);
    } else {
        _stencil(mask, source, rect);
    }
}

void gphBitmap::_stencil(const gphBitmap& mask, const gphBitmap& source, const cmnRect_t& rect) {
    stencilPlanes(*this, source, Placement(mask, rect));
}

// Planes can be sampled at different rates, so the area, the mask and both origins are converted
// to each plane's own scale before it is drawn. An exception, such as a failed mask allocation, is
// recorded and ends the call, and planes already drawn stay drawn.
void gphBitmap::_stencilMulti(const gphBitmap& mask, const gphBitmap& source, const cmnRect_t& rect) try {
    const Placement place(mask, rect);
    if (place.empty()) {
        return;
    }
    struct Scaled_t {
        gphSampling_t sampling;
        Plane mask;  // over the scaled area
    };
    std::vector<Scaled_t> masks;
    for (uint32_t i = 0; i < std::min(format_.planeCount, source.format_.planeCount); ++i) {
        const PlaneFormat& format = format_.planes[i];
        const gphPlaneScale scale(format.sampling, format_.sampling);
        // `whole` is needed beside the area because the source's offset is the difference of their
        // scaled corners. At half scale, a rectangle that starts at 10 and is cut to begin at 14
        // gives 7 - 5 = 2.
        const cmnRect_t area = scale(place.area()), whole = scale(rect);
        if (area.isEmpty() || source.format_.planes[i].bits() != format.bits()) {
            continue;
        }
        pixCoverage_t coverage;
        if (!place.coversAll()) {
            auto scaled = std::ranges::find(masks, format.sampling, &Scaled_t::sampling);
            if (scaled == masks.end()) {
                scaled = masks.insert(scaled, {format.sampling, scaledMaskPlane(mask.format_.planes[0], place, scale)});
            }
            // `coverage.point` keeps its default, as the scaled mask begins at the area's corner.
            coverage.mask = scaled->mask.rows();
        }
        const pixPoint_t origin = scale(origin_);
        stencilPlane(planes_[i], format, source.planes_[i], area.translated(-int64_t(origin.x), -int64_t(origin.y)),
                     {area.left - whole.left, area.top - whole.top}, scale(source.origin_), coverage);
    }
} catch (const std::exception& exception) {
    cmnErrorLog::RecordCaught(cmnErrorCategory::Image, "gphBitmap::_stencilMulti", exception);
}

void gphBitmap::composite(const gphBitmap& mask, const gphBitmap& source, const cmnRect_t& rect, float opacity,
                          const gphBitmap* opacityMask) {
    markPremultiplied(*this);
    // An opacity mask of one value is just a factor: opacity 0.5 with a mask of 0.4 becomes 0.2.
    // Dropping the mask also lets the call reach the stencil shortcut below.
    if (opacityMask && opacityMask->planes_[0].isOneValue()) {
        opacity *= uniformAlpha(opacityMask->planes_[0], opacityMask->format_.planes[0]);
        opacityMask = nullptr;
    }
    const Placement place(mask, rect);
    // The negated comparison also turns away NaN, for which `opacity <= 0` would be false.
    if (!(opacity > 0) || place.empty() || (opacityMask && !opacityMask->planes_[0].hasContent())) {
        return;
    }
    opacity = std::min(opacity, 1.f);
    if (1 - opacity < FLT_EPSILON && !opacityMask && isOpaqueAndPremultiplied(source)) {
        stencil(mask, source, rect);
        return;
    }

    Blend_t{*this, source, place, opacity, opacityMask}.allPlanes();
}

void gphBitmap::stencil(const xamlRuns_t& runs, const gphBitmap* mask, const gphBitmap& source) {
    stencilPlanes(*this, source, Placement(runs, mask));
}

void gphBitmap::composite(const xamlRuns_t& runs, const gphBitmap* mask, const gphBitmap& source) {
    markPremultiplied(*this);
    const Placement place(runs, mask);
    if (isOpaqueAndPremultiplied(source)) {
        stencilPlanes(*this, source, place);
    } else if (!place.empty()) {
        Blend_t{*this, source, place, 1, nullptr}.allPlanes();
    }
}

void gphBitmap::markRuns(const xamlRuns_t& runs, const gphBitmap* mask, bool inked) {
    const Placement place(runs, mask);
    if (place.empty() || (inked && planes_[0].isInked())) {
        return;
    }
    // `value` carries a state and no pixels of its own. fillFrom() applies it to the first plane
    // alone, inside the area and under the coverage.
    Plane value;
    inked ? value.setInked() : value.setErased();
    planes_[0].fillFrom(format_.planes[0], value, place.areaIn(*this), {}, place.coverage());
}
