#pragma once

#include "render/gphBitmap.h"
#include "render/gphMemMgr.h"

// A bitmap in a purgeable block. Unless it is empty it starts locked but not pinned: pin it (see gphPinScope) before
// anything else can load a block. Each lock that follows a release lays the planes out afresh, and the owner redraws.
class gphBitmapManaged : public gphBitmap, public gphMemBlk {
public:
    gphBitmapManaged(const gphFormat_t& format, const cmnRect_t& rect, gphMemUser& owner, uint32_t priority);
    gphBitmapManaged(const gphFormat_t& format, uint32_t width, uint32_t height, gphMemUser& owner, uint32_t priority);
    // A run-length mask with a copy of the runs.
    gphBitmapManaged(const gphFormat_t& format, const cmnRect_t& rect, const gphRuns_t& runs, gphMemUser& owner,
                     uint32_t priority);
    ~gphBitmapManaged() override;

    void lock() override { gphMemBlk::lock(); }
    void unlock() override { gphMemBlk::unlock(); }
    void pin() override { gphMemBlk::pin(); }
    void unpin() override { gphMemBlk::unpin(); }
    bool isPinned() const override { return gphMemBlk::isPinned(); }
    void setPriority(uint32_t priorityClass) override { setPriorityClass(priorityClass); }
    // Unpins the bitmap once all its planes are constant.
    void setConstant(uint32_t index, const void* value, size_t size) override;

    // Each does nothing when nothing changes. Otherwise the content is lost, and the bitmap is locked or pinned again
    // if it was. A plane that has been given gphPlaneFlag::NoStorage keeps it until the format changes.
    void resize(uint32_t width, uint32_t height) override { reshape(format_, width, height); }
    void setFormat(const gphFormat_t& format) { reshape(format, width_, height_); }
    void reshape(const gphFormat_t& format, uint32_t width, uint32_t height);

private:
    uint64_t requiredSize() override { return _layout(nullptr); }
    void onLock() override { _layout(data()); }
    void onPurge() override { _layout(nullptr); }
};
