#include "common/cmnWorkMeter.h"

#include "common/cmnErrorLog.h"
#include "common/cmnException.h"

namespace {

thread_local cmnWorkMeter* activeMeter = nullptr;

}  // namespace

cmnWorkMeter::cmnWorkMeter(const cmnLimit_t& limit, std::function<cmnJobSize_t()> size)
    : work_(limit,
            [this, size = std::move(size)] {
                cmnJobSize_t total = size ? size() : cmnJobSize_t();
                total.bytes += fileBytes_;
                return total;
            }),
      outer_(std::exchange(activeMeter, this)) {}

cmnWorkMeter::~cmnWorkMeter() { activeMeter = outer_; }

void cmnWorkMeter::Spend(uint64_t work) {
    if (cmnWorkMeter* meter = activeMeter; meter && !meter->work_.take(work)) [[unlikely]] {
        constexpr const char* kFunction = "cmnWorkMeter::Spend";
        constexpr const char* kMessage = "The page takes too much work for the size of the job";
        if (std::exchange(meter->recorded_, true)) {
            throw cmnException(kFunction, kMessage);
        }
        cmnErrorLog::Throw(cmnErrorCategory::Content, cmnErrorCode::Invalid, kFunction, kMessage);
    }
}

bool cmnWorkMeter::Covers(uint64_t work) { return !activeMeter || activeMeter->work_.covers(work); }

void cmnWorkMeter::AllowFor(uint64_t fileBytes) {
    if (activeMeter) {
        activeMeter->fileBytes_ = std::max(activeMeter->fileBytes_, fileBytes);
    }
}

void cmnWorkMeter::Restart() {
    if (activeMeter) {
        activeMeter->work_.restart();
    }
}
