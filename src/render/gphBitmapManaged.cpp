/*
 * Keeps a bitmap's planes in a memory block that is created with size 0 and sized later from the
 * layout of the planes. A change of shape drops the old size, clears the planes, lays them out
 * without memory and only then takes the block again. The bitmap ends up pinned, locked or
 * neither, as it was before.
 */
#include "render/gphBitmapManaged.h"

gphBitmapManaged::gphBitmapManaged(const gphFormat_t& format, const cmnRect_t& rect, gphMemUser& owner,
                                   uint32_t priority)
    : gphBitmap(format, rect), gphMemBlk(owner, 0, priority) {
    if (!rect.isEmpty()) {
        gphMemBlk::lock();
    }
}

gphBitmapManaged::gphBitmapManaged(const gphFormat_t& format, uint32_t width, uint32_t height, gphMemUser& owner,
                                   uint32_t priority)
    : gphBitmapManaged(format, rectOfSize(width, height), owner, priority) {}

gphBitmapManaged::gphBitmapManaged(const gphFormat_t& format, const cmnRect_t& rect, const gphRuns_t& runs,
                                   gphMemUser& owner, uint32_t priority)
    : gphBitmap(format, rect), gphMemBlk(owner, 0, priority) {
    // The runs are declared before the lock so that the layout can count them, and copied after
    // it, once there is memory.
    declareRuns(runs);
    if (!rect.isEmpty()) {
        gphMemBlk::lock();
        copyRuns(runs);
    }
}

// purge() is called here because onPurge() is virtual, and from a base destructor the call would
// no longer reach this class.
gphBitmapManaged::~gphBitmapManaged() { purge(); }

void gphBitmapManaged::setConstant(uint32_t index, const void* value, size_t size) {
    gphBitmap::setConstant(index, value, size);
    if (std::ranges::all_of(planes(), &Plane_t::isConstant)) {
        unpin();
    }
}

void gphBitmapManaged::reshape(const gphFormat_t& format, uint32_t width, uint32_t height) {
    const bool sameFormat = format == format_;
    if (sameFormat && width == width_ && height == height_) {
        return;
    }
    const bool wasPinned = isPinned(), wasLocked = isLocked();
    resetSize();
    for (Plane_t& plane : planes_) {
        plane = {.flags = sameFormat ? plane.flags & gphPlaneFlag::NoStorage : cmnFlags<gphPlaneFlag>()};
    }
    format_ = format;
    setRect(rectOfSize(width, height).translated(origin_.x, origin_.y));
    _layout(nullptr);
    if (wasPinned) {
        pin();
    } else if (wasLocked) {
        lock();
    }
}
