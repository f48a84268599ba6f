/*
 * Loads, files and purges raster blocks so that their total stays near the budget, and recycles
 * the memory they give up. A loaded block counts in used_ and, unless pinned, sits in the list of
 * its priority, where makeRoom() finds it. A purge takes it off both and hands its memory to the
 * spares, which used_ leaves out. The next load tries those spares before the heap.
 */
#include "render/gphMemMgr.h"

#include <algorithm>
#include <new>
#include <utility>

#include "common/cmnErrorLog.h"
#include "platform/palSystem.h"

namespace {

// Sizes come from job data; no heap need be troubled with one that no machine has.
constexpr uint64_t kBeyondAnyMachine = uint64_t(1) << 39;
// The heap keeps smaller blocks by itself.
constexpr uint64_t kLeastSpare = 128 << 10;

}  // namespace

// The UINT64_MAX of a saturated size sum fails this test, so it gives null without a call to the
// heap.
std::unique_ptr<uint8_t[]> gphAllocate(uint64_t size) noexcept {
    static_assert(__STDCPP_DEFAULT_NEW_ALIGNMENT__ >= 16);
    return std::unique_ptr<uint8_t[]>(size < kBeyondAnyMachine ? new (std::nothrow) uint8_t[size] : nullptr);
}

gphStorage::gphStorage(uint64_t size) noexcept : capacity_(size) {
    if (size < kPalLargePage / 2 || size >= kBeyondAnyMachine) {
        block_ = gphAllocate(size);
        return;
    }
    // A last page that would be less than half full stays small. What alignment skips is never touched.
    const uint64_t large = (size + kPalLargePage / 2) / kPalLargePage * kPalLargePage;
    // A size of 2.3 large pages gives large = 2 and keeps its own capacity, with the tail on small
    // pages; 2.6 pages give large = 3, which becomes the capacity.
    capacity_ = std::max(size, large);
    block_ = gphAllocate(capacity_ + kPalLargePage);
    if (block_) {
        // The distance from the block's start to the next page boundary: with pages of 8 bytes,
        // address 5 would give 3. The extra page allocated above leaves room for it.
        offset_ = -reinterpret_cast<uintptr_t>(block_.get()) % kPalLargePage;
        palPreferLargePages(data(), large);
    }
}

gphStorage gphMemMgr::obtain(uint64_t size) noexcept {
    const auto suits = [size](const gphStorage& spare) {
        // A spare may be up to twice the request: 100 bytes accept 100 to 200, not 201. For a
        // request of 0 an empty slot suits too, hence the test of data() below.
        return spare.capacity() >= size && spare.capacity() - size <= size;
    };
    if (const auto spare = std::ranges::find_if(spares_, suits); spare != spares_.end() && spare->data()) {
        std::rotate(spare, spare + 1, spares_.end());
        return std::move(spares_.back());
    }
    if (size >= kLeastSpare) {
        // Spares are trimmed before the heap is asked. With a budget of 800, 150 available and a
        // request of 100, the 50 left over are raised to the floor of 100.
        limitSpares(std::clamp(available() - std::min(available(), size), budget_ / 8, budget_ / 4));
    }
    return gphStorage(size);
}

void gphMemMgr::retire(gphStorage storage) noexcept {
    const uint64_t room = std::max(available(), budget_ / 4);
    if (storage.capacity() >= kLeastSpare && storage.capacity() <= room) {
        // The oldest spare falls off the end and is freed.
        std::shift_right(spares_.begin(), spares_.end(), 1);
        spares_.front() = std::move(storage);
        limitSpares(room);
    }
}

// A spare too large for what is left does not stop the walk: with a limit of 100, spares of 60, 50
// and 30 keep the 60 and the 30.
void gphMemMgr::limitSpares(uint64_t bytes) {
    for (gphStorage& spare : spares_) {
        if (spare.capacity() <= bytes) {
            bytes -= spare.capacity();
        } else {
            spare = {};
        }
    }
}

void gphMemMgr::purgeAll() {
    // A request for the whole budget fits only when nothing is used. The spares go afterwards,
    // because these purges add to them.
    makeRoom(budget_);
    limitSpares(0);
}

void gphMemMgr::makeRoom(uint64_t request) {
    // The first comparison keeps the subtraction from wrapping when the budget is already
    // exceeded.
    const auto fits = [&] { return used_ <= budget_ && request <= budget_ - used_; };
    for (uint32_t priority = kGphPriorityScratch; priority > kGphPriorityNeverPurged && !fits();) {
        if (gphMemBlk* newest = purgeable_[priority]) {
            newest->purge();
        } else {
            --priority;
        }
    }
}

void gphMemMgr::file(gphMemBlk& block) {
    gphMemBlk*& head = purgeable_[block.priority_];
    block.previous_ = nullptr;
    block.next_ = head;
    if (head) {
        head->previous_ = &block;
    }
    head = &block;
}

// The head is found through priority_, so a filed block must be unfiled before its priority
// changes.
void gphMemMgr::unfile(gphMemBlk& block) {
    (block.previous_ ? block.previous_->next_ : purgeable_[block.priority_]) = block.next_;
    if (block.next_) {
        block.next_->previous_ = block.previous_;
    }
}

gphMemBlk::gphMemBlk(gphMemUser& owner, uint64_t size, uint32_t priority)
    : owner_(owner), memMgr_(owner.memMgr()), size_(size), priority_(std::min(priority, kGphPriorityScratch)) {}

// The derived part is already destroyed here, so a purge at this point reaches only the base
// hooks.
gphMemBlk::~gphMemBlk() { purge(); }

void gphMemBlk::load() {
    if (data()) {
        return;
    }
    if (size_ == 0) {
        size_ = requiredSize();
    }
    // The block is not filed yet, so making room cannot purge it.
    memMgr_.makeRoom(size_);
    storage_ = memMgr_.obtain(size_);
    if (!data()) {
        cmnErrorLog::Throw(cmnErrorCategory::Image, cmnErrorCode::NoMemory, "gphMemBlk::load",
                           "could not allocate %u bytes", size_);
    }
    memMgr_.used_ += size_;
    memMgr_.file(*this);
}

void gphMemBlk::lock() {
    if (!locked_) {
        load();
        onLock();
        // Set last, so that a throwing onLock() leaves the block loaded but unlocked.
        locked_ = true;
    }
}

void gphMemBlk::pin() {
    lock();
    if (!pinned_) {
        memMgr_.unfile(*this);
        pinned_ = true;
    }
}

void gphMemBlk::unpin() {
    if (pinned_) {
        pinned_ = false;
        // It returns as the newest of its priority, and so is the first of them to be purged.
        memMgr_.file(*this);
    }
}

void gphMemBlk::unlock() {
    // Cleared first, so that an owner that unlocks in its turn is told only once.
    if (std::exchange(locked_, false)) {
        owner_.blockReleased(*this);
        onUnlock();
    }
}

void gphMemBlk::purge() {
    // Unpinning files the block again, which the unfile() below relies on. used_ drops before
    // retire(), so that the room for spares includes what this block gave up.
    unpin();
    unlock();
    if (data()) {
        memMgr_.unfile(*this);
        memMgr_.used_ -= size_;
        memMgr_.retire(std::move(storage_));
        onPurge();
    }
}

void gphMemBlk::resetSize() {
    purge();
    size_ = 0;
}

void gphMemBlk::setPriorityClass(uint32_t priorityClass) {
    constexpr uint32_t kLevelBits = 0xFF;
    // Class 0x100 applied to priority 0x205 gives 0x105; a class above 0x200 counts as 0x200.
    const uint32_t priority = std::min(priorityClass & ~kLevelBits, kGphPriorityClass2) | (priority_ & kLevelBits);
    const bool refile = priority != priority_ && data() && !pinned_;
    if (refile) {
        memMgr_.unfile(*this);
    }
    priority_ = priority;
    if (refile) {
        memMgr_.file(*this);
    }
}
