/*
 * Checks the work allowance that static Spend calls draw from the innermost live meter: how it
 * follows the job's size, and how nested meters keep separate accounts.
 */
#include "common/cmnWorkMeter.h"

#include <gmock/gmock.h>

#include "common/cmnException.h"
#include "support/basic/testErrorLog.h"

namespace {

TEST(cmnWorkMeter, GrowsWithTheJobUntilItHasOnceBeenPassed) {
    const testErrorLog log;
    cmnJobSize_t size;
    const cmnWorkMeter meter({100, 1}, [&] { return size; });
    cmnWorkMeter::Spend(100);
    // The limit is now 100 + 1 x 100 = 200, which the next call uses up exactly.
    size.bytes = 100;
    cmnWorkMeter::Spend(100);
    EXPECT_THROW(cmnWorkMeter::Spend(1), cmnException);

    // Whoever swallowed that exception gains nothing by it.
    size.bytes = 1000;
    cmnWorkMeter::Restart();
    EXPECT_THROW(cmnWorkMeter::Spend(1), cmnException);
    EXPECT_EQ(log.events().size(), 1u);
}

TEST(cmnWorkMeter, EachSidePaysForItself) {
    const testErrorLog log;
    const cmnWorkMeter job({100});
    for (int page = 0; page < 3; ++page) {
        // Three rounds of 60 would pass 100 without the restart, and the side meter's 1000 must
        // not be charged to the job.
        cmnWorkMeter::Spend(60);
        cmnWorkMeter::Restart();
        const cmnWorkMeter side({1000});
        cmnWorkMeter::Spend(1000);
    }
    EXPECT_THROW(cmnWorkMeter::Spend(101), cmnException);
}

}  // namespace
