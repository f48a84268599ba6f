#include "image/codec/xpsImageBudget.h"

#include "image/codec/xpsImageCore.h"
#include "package/opc/opcPartMemory.h"

namespace {

constexpr uint64_t kPageWork = 2'000'000'000, kReserveWork = 2'000'000'000;
// A photograph takes about a tenth of this to decode.
constexpr uint64_t kPageWorkPerJobByte = 1024;

}  // namespace

xpsImageBudget::xpsImageBudget()
    : reserve_(kReserveWork, "xpsImageBudget::spend", "Images need too much work for the size of the job") {}

void xpsImageBudget::spend(const xpsImage& part, uint64_t work) {
    const auto leftOnPage = [this] { return kPageWork + kPageWorkPerJobByte * jobSize_ - spentOnPage_; };
    if (work > leftOnPage()) {
        jobSize_ = std::max(jobSize_, part.sourceSize());
    }
    const uint64_t covered = std::min(work, leftOnPage());
    spentOnPage_ += covered;
    reserve_.spend(work - covered);
}

uint64_t xpsImageBudget::memoryLimit(const xpsImage& part) {
    jobSize_ = std::max(jobSize_, part.sourceSize());
    return opcMemoryLimit(jobSize_);
}

void xpsImageClaim::set(const xpsImage& part, const char* function, uint64_t bytes) {
    release();
    xpsImageBudget& budget = *part.budget();
    const auto exceeds = [&](uint64_t limit) { return bytes > limit || budget.claimed_ > limit - bytes; };
    if (exceeds(opcMemoryLimit(budget.jobSize_))) {
        const uint64_t limit = budget.memoryLimit(part);
        while (exceeds(limit) && !budget.yielding_.empty()) {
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
}

void xpsImageClaim::release() noexcept {
    if (const std::shared_ptr<xpsImageBudget> budget = std::move(budget_)) {
        budget->claimed_ -= bytes_;
        if (yield_) {
            budget->yielding_.erase(place_);
        }
    }
}
