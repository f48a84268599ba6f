/*
 * Keeps the sum of all claims of a job under a limit that follows the largest source size seen so
 * far. A claim that does not fit first has the limit worked out anew, then makes yielding claims
 * give way, oldest first, and throws only when that is not enough. A claim with a yield function
 * stands in the budget's list from set() to release().
 */
#include "image/codec/xpsImageBudget.h"

#include "common/cmnLimits.h"
#include "image/codec/xpsImageCore.h"

// The job size only grows, so a small image does not lower the limit that a larger one has raised.
uint64_t xpsImageBudget::memoryLimit(const xpsImage& part) {
    jobSize_ = std::max(jobSize_, part.sourceSize());
    return cmnLimits::kImages.of({jobSize_});
}

bool xpsImageBudget::freeProcess() {
    const auto holder = std::ranges::find_if(yielding_, [](const auto* claim) { return claim->hasProcess_; });
    if (holder == yielding_.end()) {
        return false;
    }
    (*holder)->yield_();
    return true;
}

void xpsImageClaim::set(const xpsImage& part, const char* function, uint64_t bytes, bool hasProcess) {
    release();
    xpsImageBudget& budget = *part.budget();
    // Comparing with limit - bytes, once bytes is known not to exceed the limit, avoids a sum that
    // could overflow.
    const auto exceeds = [&](uint64_t limit) { return bytes > limit || budget.claimed_ > limit - bytes; };
    // Tries the job size known so far first, because memoryLimit() asks for the source size and
    // may thereby read on in the archive.
    if (exceeds(cmnLimits::kImages.of({budget.jobSize_}))) {
        const uint64_t limit = budget.memoryLimit(part);
        while (exceeds(limit) && !budget.yielding_.empty()) {
            // The yield function must call release(), which takes the claim off the list;
            // otherwise this loop would not end.
            budget.yielding_.front()->yield_();
        }
        if (exceeds(limit)) {
            xpsImageThrow(cmnErrorCode::NoMemory, function, "%ls: Image needs too much memory for its size; sz: %u",
                          part.name(), bytes);
        }
    }
    if (yield_) {
        place_ = budget.yielding_.insert(budget.yielding_.end(), this);
    }
    budget_ = part.budget();
    budget.claimed_ += bytes_ = bytes;
    hasProcess_ = hasProcess;
}

void xpsImageClaim::release() noexcept {
    // Moving the pointer out makes a second release() do nothing, and the local copy keeps the
    // budget alive until the claim is off its books.
    if (const std::shared_ptr<xpsImageBudget> budget = std::move(budget_)) {
        budget->claimed_ -= bytes_;
        if (yield_) {
            budget->yielding_.erase(place_);
        }
    }
}
