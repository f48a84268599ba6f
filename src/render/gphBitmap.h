// Every raster that the renderer draws into or reads from. Bitmaps belong to the job's thread.
//
// A bitmap keeps its own copy of its format. Rectangles are in page pixels; every operation cuts them to the planes
// it touches, so a wrong rectangle cannot reach outside a bitmap. Memory that cannot be had is recorded and thrown.
#pragma once

#include <span>

#include "render/gphMemMgr.h"
#include "render/gphPlane.h"

struct xamlRuns_t;

class gphBitmap {
public:
    using Plane_t = gphPlane_t;

    virtual ~gphBitmap() = default;
    gphBitmap(const gphBitmap&) = delete;
    gphBitmap& operator=(const gphBitmap&) = delete;

    const gphFormat_t& format() const { return format_; }
    // Says what the samples mean, without touching them.
    void setColorSpace(gphProfileId colorSpace) { format_.colorSpace = colorSpace; }

    // The page position of pixel (0, 0).
    pixPoint_t origin() const { return origin_; }
    void setOrigin(pixPoint_t origin) { origin_ = origin; }
    uint32_t width() const { return width_; }
    uint32_t height() const { return height_; }
    cmnRect_t bounds() const {
        return cmnRect_t{0, 0, cmnSaturate<int32_t>(width_), cmnSaturate<int32_t>(height_)}.translated(origin_.x,
                                                                                                       origin_.y);
    }

    Plane_t& plane(uint32_t index) { return planes_[index]; }
    const Plane_t& plane(uint32_t index) const { return planes_[index]; }
    std::span<Plane_t> planes() { return {planes_.data(), format_.planeCount}; }
    std::span<const Plane_t> planes() const { return {planes_.data(), format_.planeCount}; }

    // For writing to a plane's memory directly: see Plane_t::beginDrawing(). The surface has the bitmap's origin.
    pixSurface_t beginDrawing(uint32_t index = 0) {
        planes_[index].beginDrawing(format_.planes[index]);
        pixSurface_t surface = planes_[index].surface(format_.planes[index]);
        surface.originX = origin_.x;
        surface.originY = origin_.y;
        return surface;
    }

    // ---- Storage; these matter only for the kinds that have some to manage ----

    // The content is lost when the size changes.
    virtual void resize(uint32_t width, uint32_t height) = 0;
    virtual void lock() {}
    virtual void unlock() {}
    virtual void pin() {}
    virtual void unpin() {}
    virtual bool isPinned() const { return false; }
    virtual void setPriority(uint32_t /*priorityClass*/) {}
    virtual void setConstant(uint32_t index, const void* value, size_t size);

    // ---- State ----

    bool isErased() const;  // every plane is uniformly erased
    bool isFull() const;    // every plane is uniformly inked
    bool isMarked() const;  // some plane may hold content
    void setFull();
    // The part of `rect` that holds all of this 1-bit mask's ink, to the word; cmnRect_t::empty() for none.
    cmnRect_t inkBounds(const cmnRect_t& rect) const;
    // The same for the first ink of a single row, up to where a gap begins that is worth leaving out.
    cmnRect_t firstInk(const cmnRect_t& row) const;
    // How many pixels of `rect` painting through this 1-bit mask touches, at most: all those of each word with ink.
    uint64_t inkedPixels(const cmnRect_t& rect) const;

    // ---- Drawing ----

    // To white paper, or, when the format has alpha and `opaque` is false, to transparent. A mask becomes uniformly
    // erased, its memory included.
    void clear(bool opaque);
    // The same around a rectangle; when transparent, only alpha planes are touched.
    void clearOutside(const cmnRect_t& rect, bool opaque);
    // Inks every plane.
    void fillRect(const cmnRect_t& rect);

    // Plane by plane from a bitmap of the same format; see Plane_t::ropBlit().
    void ropBlit(const gphBitmap& source, const cmnRect_t& from, const cmnRect_t& to, gphRop rop);
    void ropBlit(const gphBitmap& source, const cmnRect_t& rect, gphRop rop) { ropBlit(source, rect, rect, rop); }

    // Copies `source`, of the same format, where the 1-bit `mask` is set; any format, mixed sampling included.
    // The masks lie at their own origins. The source does not: its pixel (0, 0) falls on the rectangle's top-left
    // pixel, and its origin only says which pixel of a repeating tile does.
    void stencil(const gphBitmap& mask, const gphBitmap& source, const cmnRect_t& rect);
    // Blends `source` over the bitmap in the same way. The opacity mask is an alpha-only bitmap, and may be uniform.
    void composite(const gphBitmap& mask, const gphBitmap& source, const cmnRect_t& rect, float opacity,
                   const gphBitmap* opacityMask = nullptr);

    // The same straight from the runs of a scan, within `mask` if there is one; the rectangle is the runs' ink. The
    // cost is in step with the pixels painted, not with their box. Not for formats of mixed sampling.
    void stencil(const xamlRuns_t& runs, const gphBitmap* mask, const gphBitmap& source);
    void composite(const xamlRuns_t& runs, const gphBitmap* mask, const gphBitmap& source);
    // Inks, or else erases, those pixels of this 1-bit mask.
    void markRuns(const xamlRuns_t& runs, const gphBitmap* mask, bool inked);

    // Whether the mask starts at the rectangle's top and on this bitmap's 32-pixel grid, at or just left of it.
    bool isMaskAligned(const gphBitmap& mask, const cmnRect_t& rect) const;
    // The rectangle that such a mask covers.
    cmnRect_t alignedMaskRect(const cmnRect_t& rect) const {
        const int64_t left = rect.left - ((int64_t(rect.left) - origin_.x) & 31);
        return {cmnSaturate<int32_t>(left), rect.top, rect.right, rect.bottom};
    }

    // The mean colour under a 1-bit mask plane of the bitmap's size (null: everywhere), not premultiplied. Its alpha
    // is the mean alpha times the covered fraction, which counts as at least a half unless nothing is covered.
    cmnColor_t averageColor(const Plane_t* mask = nullptr) const;

    // ---- Conversion and alpha ----

    // Converts into the target's format without colour management; with `alphaOnly`, just into its alpha plane. An
    // alpha plane that the source lacks becomes opaque, a tag plane "image". False when a plane has no converter.
    static bool convert(const gphBitmap& source, gphBitmap& target, bool alphaOnly = false);
    // Gives the target's tag plane, if it has one, the source's tags, or else that of the hints.
    static void convertTags(const gphBitmap& source, gphBitmap& target, gphHints hints);
    void preMultAlpha();
    void undoPreMultAlpha();

    // Writes one BMP file per plane. A failure is recorded.
    bool write(cmnStringView baseName) const;

protected:
    // The planes have no memory yet.
    gphBitmap(const gphFormat_t& format, const cmnRect_t& rect);
    static cmnRect_t rectOfSize(uint32_t width, uint32_t height) {
        return {0, 0, cmnSaturate<int32_t>(width), cmnSaturate<int32_t>(height)};
    }
    void setRect(const cmnRect_t& rect);

    // Places the planes one after another from `memory` (which may be null) at the present size, as drawn with
    // unknown content, and answers the bytes they need; UINT64_MAX when that overflows. Constant planes stay so.
    uint64_t _layout(uint8_t* memory);
    // Before the layout: makes every plane run-length. After it: copies the runs in.
    void declareRuns(const gphRuns_t& runs);
    void copyRuns(const gphRuns_t& runs);

    gphFormat_t format_;
    pixPoint_t origin_;
    uint32_t width_ = 0, height_ = 0;
    std::array<Plane_t, gphFormat_t::kMaxPlanes> planes_;

private:
    void _stencil(const gphBitmap& mask, const gphBitmap& source, const cmnRect_t& rect);
    void _stencilMulti(const gphBitmap& mask, const gphBitmap& source, const cmnRect_t& rect);
};

// A bitmap in one heap block of its own. New memory is not cleared.
class gphBitmapFeral : public gphBitmap {
public:
    // Without `allocate`, a plane gets memory only when something is drawn that its flags cannot express; until
    // then a mask is uniformly erased.
    gphBitmapFeral(const gphFormat_t& format, const cmnRect_t& rect, bool allocate = true);
    gphBitmapFeral(const gphFormat_t& format, uint32_t width, uint32_t height, bool allocate = true);
    // For one that is large and short-lived: its block comes from the manager's spares, and returns to them.
    gphBitmapFeral(const gphFormat_t& format, const cmnRect_t& rect, gphMemMgr& spares);
    // A run-length mask with a copy of the runs.
    gphBitmapFeral(const gphFormat_t& format, const cmnRect_t& rect, const gphRuns_t& runs);
    ~gphBitmapFeral() override;

    void alloc();
    void resize(uint32_t width, uint32_t height) override;
    // Starts afresh over another rectangle. The block is kept when it is large enough, so that one scratch bitmap
    // can serve many objects without allocating.
    void reshape(const cmnRect_t& rect);

private:
    gphMemMgr* spares_ = nullptr;
    gphStorage block_;
};

// A view of memory that somebody else keeps alive.
class gphBitmapStatic : public gphBitmap {
public:
    // Without plane records, the planes are laid out without memory, and setPlane() says where they lie.
    gphBitmapStatic(const gphFormat_t& format, const cmnRect_t& rect, std::span<const Plane_t> planes = {});
    gphBitmapStatic(const gphFormat_t& format, uint32_t width, uint32_t height, std::span<const Plane_t> planes = {});
    // The part of another bitmap that lies in `rect`. Its left edge must fall on a byte boundary in every plane, and
    // no plane may be run-length.
    gphBitmapStatic(const gphBitmap& whole, const cmnRect_t& rect);

    void setPlane(uint32_t index, const Plane_t& plane);
    void setPlaneData(uint32_t index, uint8_t* data) { planes_[index].data = data; }
    // Changes the sizes only; data and strides stay.
    void resize(uint32_t width, uint32_t height) override;
};

// Keeps a bitmap's memory present for a scope, and leaves the pin as it found it.
class gphPinScope {
public:
    explicit gphPinScope(gphBitmap& bitmap) : bitmap_(bitmap), wasPinned_(bitmap.isPinned()) { bitmap.pin(); }
    ~gphPinScope() {
        if (!wasPinned_) {
            bitmap_.unpin();
        }
    }
    gphPinScope(const gphPinScope&) = delete;
    gphPinScope& operator=(const gphPinScope&) = delete;

private:
    gphBitmap& bitmap_;
    bool wasPinned_;
};
