#pragma once

#include "render/gphBitmapManaged.h"

// Gives a bitmap back: deletes one that was made for the occasion, and restores the pin of one that is kept.
struct gphBitmapReturn_t {
    enum class Action { Delete, Unpin, Leave } action = Action::Delete;

    void operator()(gphBitmap* bitmap) const;
};

// Pixels that stay in memory for as long as they are held.
using gphBitmapLease = std::unique_ptr<gphBitmap, gphBitmapReturn_t>;

// A bitmap in purgeable memory that knows whether its content is still there. It outlives its leases.
class gphImagePixels final : private gphMemUser {
public:
    gphImagePixels(gphMemMgr& memMgr, uint32_t priorityLevel) : gphMemUser(memMgr), priorityLevel_(priorityLevel) {}

    // Whether the bitmap has ever been made.
    bool exists() const { return bitmap_ != nullptr; }
    bool isValid() const { return valid_; }

    // Memory of unknown content, in the class that is purged last. Call setValid() once it is filled.
    gphBitmapLease allocate(const gphFormat_t& format, const cmnRect_t& rect);
    void setValid() { valid_ = true; }
    // Only while isValid().
    gphBitmapLease lease();
    void setPriority(uint32_t priorityClass);
    void reset() {
        bitmap_.reset();
        valid_ = false;
    }

private:
    void blockReleased(gphMemBlk&) override { valid_ = false; }

    uint32_t priorityLevel_;
    bool valid_ = false;
    std::unique_ptr<gphBitmapManaged> bitmap_;
};
