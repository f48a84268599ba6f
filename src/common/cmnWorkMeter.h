// Bounds the work that one side of a job may cause: drawing it, decoding its images, running the programs of its fonts,
// building colour worlds from its profiles, and inflating its members anew. A few bytes can ask for any of these again
// and again, so whoever is about to do such work pays for it first.
//
// That work is done deep inside readers that know nothing of jobs, so a meter is active on its thread, as the error log
// is. Without one, everything is free. It counts estimates and never the clock, so that a job ends in the same way on
// every machine.
#pragma once

#include "common/cmnAllowance.h"
#include "common/cmnGeometry.h"
#include "common/cmnPrice.h"

class cmnWorkMeter {
public:
    // Active until it is destroyed, in place of any other.
    explicit cmnWorkMeter(const cmnLimit_t& limit, std::function<cmnJobSize_t()> size = {});
    ~cmnWorkMeter();
    cmnWorkMeter(const cmnWorkMeter&) = delete;
    cmnWorkMeter& operator=(const cmnWorkMeter&) = delete;

    // Records and throws cmnException when the limit has been passed, and throws at every call from then on.
    static void Spend(uint64_t work);
    // Raises the limit as if the job were larger by a file of the caller's. Of several, the largest counts.
    static void AllowFor(uint64_t fileBytes);
    // Forgets what has been spent.
    static void Restart();
    // All that this thread has spent on meters that have ended, for comparing it with the time taken.
    static uint64_t Total();

private:
    cmnAllowance work_;
    cmnWorkMeter* outer_;
    uint64_t fileBytes_ = 0;
    bool recorded_ = false;
};

inline void cmnSpend(cmnPrice price, uint64_t count = 1) { cmnWorkMeter::Spend(uint64_t(price) * count); }

// For each pixel of an area, and for its rows.
inline void cmnSpend(cmnPrice price, const cmnRect_t& area) {
    if (!area.isEmpty()) {
        cmnSpend(cmnPrice::Row, uint64_t(area.height()));
        cmnSpend(price, area.pixelCount());
    }
}
