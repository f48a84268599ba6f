/*
 * Keeps a stack of meters for each thread, linked through outer_, and charges work to the
 * innermost one. The constructor puts a meter on top and the destructor takes it off, so meters
 * must end in reverse order on the thread that made them.
 */
#include "common/cmnWorkMeter.h"

#include "common/cmnErrorLog.h"
#include "common/cmnException.h"

namespace {

thread_local cmnWorkMeter* activeMeter = nullptr;
thread_local uint64_t total = 0;

}  // namespace

cmnWorkMeter::cmnWorkMeter(const cmnLimit_t& limit, std::function<cmnJobSize_t()> size)
    : work_(limit,
            [this, size = std::move(size)] {
                cmnJobSize_t total = size ? size() : cmnJobSize_t();
                total.bytes += fileBytes_;
                return total;
            }),
      outer_(std::exchange(activeMeter, this)) {}

cmnWorkMeter::~cmnWorkMeter() {
    total += work_.taken();
    activeMeter = outer_;
}

void cmnWorkMeter::Spend(uint64_t work) {
    if (cmnWorkMeter* meter = activeMeter; meter && !meter->work_.take(work)) [[unlikely]] {
        constexpr const char* kFunction = "cmnWorkMeter::Spend";
        constexpr const char* kMessage = "The page takes too much work for the size of the job";
        // Only the first overrun goes to the error log; later calls throw directly, so a caller
        // that swallows the exception does not fill the log.
        if (std::exchange(meter->recorded_, true)) {
            throw cmnException(kFunction, kMessage);
        }
        cmnErrorLog::Throw(cmnErrorCategory::Content, cmnErrorCode::Invalid, kFunction, kMessage);
    }
}

void cmnWorkMeter::AllowFor(uint64_t fileBytes) {
    if (activeMeter) {
        activeMeter->fileBytes_ = std::max(activeMeter->fileBytes_, fileBytes);
    }
}

void cmnWorkMeter::Restart() {
    if (activeMeter) {
        // Banked first, so that Total() still includes the work that the restart forgets.
        total += activeMeter->work_.taken();
        activeMeter->work_.restart();
    }
}

uint64_t cmnWorkMeter::Total() { return total; }
