/*
 * Lends out a bitmap in purgeable memory, pinned for as long as the lease lasts, and undoes on
 * return what the loan did.
 */
#include "image/gphImagePixels.h"

void gphBitmapReturn_t::operator()(gphBitmap* bitmap) const {
    if (action == Action::Delete) {
        delete bitmap;
    } else if (action == Action::Unpin) {
        bitmap->unpin();
    }
}

gphBitmapLease gphImagePixels::allocate(const gphFormat_t& format, const cmnRect_t& rect) {
    bitmap_.reset();
    gphMemUser& owner = *this;
    bitmap_ = std::make_unique<gphBitmapManaged>(format, rect, owner, kGphPriorityClass0 + priorityLevel_);
    return lease();
}

gphBitmapLease gphImagePixels::lease() {
    using enum gphBitmapReturn_t::Action;
    // Only the lease that found the bitmap unpinned unpins it, so leases taken meanwhile must end
    // before that one.
    const gphBitmapReturn_t undo{bitmap_->isPinned() ? Leave : Unpin};
    bitmap_->pin();
    return {bitmap_.get(), undo};
}

void gphImagePixels::setPriority(uint32_t priorityClass) {
    if (bitmap_) {
        bitmap_->setPriority(priorityClass);
    }
}
