// The raster memory of one job: blocks that can be dropped to stay within a budget, and rebuilt by their owners.
//
// A block's content is valid while it is locked. Loading any block may purge any other that is not pinned, locked or
// not, so pin a block for as long as its memory is in use. The budget is soft: when nothing more can be purged, the
// memory is allocated all the same. One thread uses the manager, which outlives its users and their blocks.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

class gphMemBlk;

// A priority is a class plus a level of 0 to 255. The highest is purged first, and of equals the newest.
inline constexpr uint32_t kGphPriorityClass0 = 0x000;
inline constexpr uint32_t kGphPriorityClass1 = 0x100;
inline constexpr uint32_t kGphPriorityClass2 = 0x200;
inline constexpr uint32_t kGphPriorityNeverPurged = 0;
inline constexpr uint32_t kGphPriorityScratch = 767;

// Uninitialised heap memory, aligned to 16 bytes; null when it cannot be had.
std::unique_ptr<uint8_t[]> gphAllocate(uint64_t size) noexcept;

// The same for memory that is about to be written all over. Faulting it in page by page would take longer than that, so
// a large block lies on large pages.
class gphStorage {
public:
    gphStorage() = default;
    explicit gphStorage(uint64_t size) noexcept;

    uint8_t* data() const { return block_ ? block_.get() + offset_ : nullptr; }
    // At least the size asked for; 0 without memory.
    uint64_t capacity() const { return block_ ? capacity_ : 0; }

private:
    std::unique_ptr<uint8_t[]> block_;
    uint64_t offset_ = 0, capacity_ = 0;
};

class gphMemMgr {
public:
    explicit gphMemMgr(uint64_t budget) : budget_(budget) {}
    gphMemMgr(const gphMemMgr&) = delete;
    gphMemMgr& operator=(const gphMemMgr&) = delete;

    uint64_t budget() const { return budget_; }
    // The bytes of all loaded blocks; may exceed the budget.
    uint64_t used() const { return used_; }
    uint64_t available() const { return used_ < budget_ ? budget_ - used_ : 0; }

    // Purges until the request fits the budget or nothing more can be purged.
    void makeRoom(uint64_t request);
    void purgeAll();

    // Memory that does not count as used. What is retired is kept, up to the room in the budget or else a quarter of
    // it, because each band and page mostly wants what the one before had.
    gphStorage obtain(uint64_t size) noexcept;
    void retire(gphStorage storage) noexcept;

private:
    friend class gphMemBlk;
    void file(gphMemBlk& block);
    void unfile(gphMemBlk& block);
    void limitSpares(uint64_t bytes);

    uint64_t budget_;
    uint64_t used_ = 0;
    std::array<gphMemBlk*, kGphPriorityScratch + 1> purgeable_{};  // loaded and not pinned, newest first
    std::array<gphStorage, 8> spares_;                             // newest first
};

// The owner of blocks.
class gphMemUser {
public:
    explicit gphMemUser(gphMemMgr& memMgr) : memMgr_(&memMgr) {}
    virtual ~gphMemUser() = default;

    gphMemMgr& memMgr() const { return *memMgr_; }

    // A block has stopped being locked, by unlock(), a purge or its destruction: forget that its content is valid.
    // Must not throw, nor destroy that block.
    virtual void blockReleased(gphMemBlk&) {}

private:
    gphMemMgr* memMgr_;
};

class gphMemBlk {
public:
    // With size 0, the first load asks requiredSize().
    gphMemBlk(gphMemUser& owner, uint64_t size, uint32_t priority);
    // A class that overrides a hook purges in its own destructor.
    virtual ~gphMemBlk();
    gphMemBlk(const gphMemBlk&) = delete;
    gphMemBlk& operator=(const gphMemBlk&) = delete;

    // Null while unloaded.
    uint8_t* data() const { return storage_.data(); }
    uint64_t size() const { return size_; }
    uint32_t priority() const { return priority_; }
    bool isLocked() const { return locked_; }
    bool isPinned() const { return pinned_; }

    // Each includes the one before, and does nothing the second time. When the memory cannot be had, the block stays
    // unloaded and the failure is recorded and thrown.
    void load();
    void lock();
    void pin();

    // Leaves the block locked.
    void unpin();
    // Leaves the block loaded.
    void unlock();
    // Unpins, unlocks and frees.
    void purge();

    // Keeps the level.
    void setPriorityClass(uint32_t priorityClass);

protected:
    virtual uint64_t requiredSize() { return 0; }
    // The memory is there; when this throws, the block stays unlocked.
    virtual void onLock() {}
    virtual void onUnlock() {}
    // The memory is gone.
    virtual void onPurge() {}

    // Purges, so that the next load asks requiredSize() again.
    void resetSize();

private:
    friend class gphMemMgr;

    gphMemUser& owner_;
    gphMemMgr& memMgr_;
    gphStorage storage_;
    uint64_t size_;
    uint32_t priority_;
    bool locked_ = false, pinned_ = false;
    gphMemBlk *previous_ = nullptr, *next_ = nullptr;
};
