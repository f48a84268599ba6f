#include "common/cmnWorkMeter.h"

#include <gmock/gmock.h>

#include "common/cmnException.h"
#include "support/basic/testErrorLog.h"

namespace {

TEST(cmnWorkMeter, GrowsWithTheJobUntilItHasOnceBeenPassed) {
    const testErrorLog log;
    uint64_t limit = 100;
    const cmnWorkMeter meter([&] { return limit; });
    cmnWorkMeter::Spend(100);
    EXPECT_FALSE(cmnWorkMeter::Covers(1));
    limit = 200;
    cmnWorkMeter::Spend(100);
    EXPECT_THROW(cmnWorkMeter::Spend(1), cmnException);

    // Whoever swallowed that exception gains nothing by it.
    limit = 1000;
    cmnWorkMeter::Restart();
    EXPECT_THROW(cmnWorkMeter::Spend(1), cmnException);
    EXPECT_EQ(log.events().size(), 1u);
}

TEST(cmnWorkMeter, EachSidePaysForItself) {
    const testErrorLog log;
    const cmnWorkMeter job([] { return 100; });
    for (int page = 0; page < 3; ++page) {
        cmnWorkMeter::Spend(60);
        cmnWorkMeter::Restart();
        const cmnWorkMeter side([] { return 1000; });
        cmnWorkMeter::Spend(1000);
    }
    EXPECT_THROW(cmnWorkMeter::Spend(101), cmnException);
}

}  // namespace
