#include "common/cmnWorkMeter.h"

#include <algorithm>
#include <utility>

#include "common/cmnErrorLog.h"
#include "common/cmnException.h"

namespace {

constexpr uint64_t kPerByte = 8'000;

thread_local cmnWorkMeter* activeMeter = nullptr;

}  // namespace

cmnWorkMeter::cmnWorkMeter(std::function<uint64_t()> limit)
    : limitGet_(std::move(limit)), outer_(std::exchange(activeMeter, this)) {}

cmnWorkMeter::~cmnWorkMeter() { activeMeter = outer_; }

// A real page either covers its sheet a modest number of times or takes many bytes to describe. The first is allowed
// for in full up to a letter sheet at 600 dpi; beyond that a job could buy minutes merely by asking for a large sheet.
uint64_t cmnWorkMeter::LimitFor(uint64_t jobBytes, uint64_t pixels) {
    constexpr uint64_t kForAnyJob = 4'000'000'000, kPerPixel = 40, kMorePerCommonPixel = 80, kCommonPixels = 1 << 25;
    return kForAnyJob + kPerByte * jobBytes + kPerPixel * pixels +
           kMorePerCommonPixel * std::min(pixels, kCommonPixels);
}

void cmnWorkMeter::Spend(uint64_t work) {
    if (cmnWorkMeter* meter = activeMeter; meter && (meter->spent_ += work) > meter->limit_) [[unlikely]] {
        meter->overdrawn();
    }
}

bool cmnWorkMeter::Covers(uint64_t work) { return !activeMeter || activeMeter->covers(work); }

void cmnWorkMeter::AllowFor(uint64_t fileBytes) {
    if (activeMeter) {
        activeMeter->fileBytes_ = std::max(activeMeter->fileBytes_, fileBytes);
    }
}

void cmnWorkMeter::Restart() {
    if (activeMeter && !activeMeter->exhausted_) {
        activeMeter->spent_ = 0;
    }
}

bool cmnWorkMeter::covers(uint64_t work) {
    if (spent_ + work > limit_ && !exhausted_) {
        const uint64_t limit = limitGet_();
        limit_ = limit + std::min(kPerByte * fileBytes_, UINT64_MAX - limit);
    }
    return spent_ + work <= limit_;
}

void cmnWorkMeter::overdrawn() {
    constexpr const char* kFunction = "cmnWorkMeter::Spend";
    constexpr const char* kMessage = "The page takes too much work for the size of the job";
    if (exhausted_) {
        throw cmnException(kFunction, kMessage);
    }
    if (!covers(0)) {
        exhausted_ = true;
        cmnErrorLog::Throw(cmnErrorCategory::Content, cmnErrorCode::Invalid, kFunction, kMessage);
    }
}
