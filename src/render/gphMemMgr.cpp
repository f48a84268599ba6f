#include "render/gphMemMgr.h"

#include <algorithm>
#include <new>
#include <utility>

#include "common/cmnErrorLog.h"
#include "platform/palSystem.h"

std::unique_ptr<uint8_t[]> gphAllocate(uint64_t size) noexcept {
    static_assert(__STDCPP_DEFAULT_NEW_ALIGNMENT__ >= 16);
    // Sizes come from job data; no heap need be troubled with one that no machine has.
    constexpr uint64_t kBeyondAnyMachine = uint64_t(1) << 39;
    std::unique_ptr<uint8_t[]> block(size < kBeyondAnyMachine ? new (std::nothrow) uint8_t[size] : nullptr);
    // Faulting a photograph's memory in page by page takes longer than decoding it.
    constexpr uint64_t kLargeBlock = 8 << 20;
    if (block && size >= kLargeBlock) {
        palPreferLargePages(block.get(), size);
    }
    return block;
}

void gphMemMgr::makeRoom(uint64_t request) {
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

void gphMemMgr::unfile(gphMemBlk& block) {
    (block.previous_ ? block.previous_->next_ : purgeable_[block.priority_]) = block.next_;
    if (block.next_) {
        block.next_->previous_ = block.previous_;
    }
}

gphMemBlk::gphMemBlk(gphMemUser& owner, uint64_t size, uint32_t priority)
    : owner_(owner), memMgr_(owner.memMgr()), size_(size), priority_(std::min(priority, kGphPriorityScratch)) {}

gphMemBlk::~gphMemBlk() { purge(); }

void gphMemBlk::load() {
    if (data_) {
        return;
    }
    if (size_ == 0) {
        size_ = requiredSize();
    }
    memMgr_.makeRoom(size_);
    data_ = gphAllocate(size_);
    if (!data_) {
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
    unpin();
    unlock();
    if (data_) {
        memMgr_.unfile(*this);
        memMgr_.used_ -= size_;
        data_.reset();
        onPurge();
    }
}

void gphMemBlk::resetSize() {
    purge();
    size_ = 0;
}

void gphMemBlk::setPriorityClass(uint32_t priorityClass) {
    constexpr uint32_t kLevelBits = 0xFF;
    const uint32_t priority = std::min(priorityClass & ~kLevelBits, kGphPriorityClass2) | (priority_ & kLevelBits);
    const bool refile = priority != priority_ && data_ && !pinned_;
    if (refile) {
        memMgr_.unfile(*this);
    }
    priority_ = priority;
    if (refile) {
        memMgr_.file(*this);
    }
}
