#include "common/cmnWorkMeter.h"

#include <utility>

#include "common/cmnErrorLog.h"
#include "common/cmnException.h"

namespace {

thread_local cmnWorkMeter* activeMeter = nullptr;

}  // namespace

cmnWorkMeter::cmnWorkMeter(std::function<uint64_t()> limit)
    : limitGet_(std::move(limit)), outer_(std::exchange(activeMeter, this)) {}

cmnWorkMeter::~cmnWorkMeter() { activeMeter = outer_; }

void cmnWorkMeter::Spend(uint64_t work) {
    if (cmnWorkMeter* meter = activeMeter; meter && (meter->spent_ += work) > meter->limit_) [[unlikely]] {
        meter->limitRenew();
    }
}

uint64_t cmnWorkMeter::LimitFor(uint64_t jobBytes, uint64_t pixels) {
    constexpr uint64_t kForAnyJob = 2'500'000'000, kPerByte = 2'500, kPerPixel = 8;
    return kForAnyJob + kPerByte * jobBytes + kPerPixel * pixels;
}

void cmnWorkMeter::limitRenew() {
    constexpr const char* kFunction = "cmnWorkMeter::Spend";
    constexpr const char* kMessage = "Fonts, profiles or packed data take too much work for the size of the job";
    if (exhausted_) {
        throw cmnException(kFunction, kMessage);
    }
    limit_ = limitGet_();
    if (spent_ > limit_) {
        exhausted_ = true;
        cmnErrorLog::Throw(cmnErrorCategory::Content, cmnErrorCode::Invalid, kFunction, kMessage);
    }
}
