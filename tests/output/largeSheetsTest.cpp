/*
 * Prints sheets of 4800 by 4800 pixels and checks that heap use stays below what whole-sheet
 * buffers would take. One test draws translucent groups under a tall band, the other writes a BMP
 * file and then repeats the job with a file fault.
 */
#include <gtest/gtest.h>

#include "config/cfgSettings.h"
#include "support/basic/testRepeated.h"
#include "support/rig/testJobs.h"
#include "support/rig/testRig.h"

namespace {

constexpr size_t kMegabyte = 1 << 20;

TEST(LargeSheets, GroupsUnderATallBandAreDrawnInStrips) {
    constexpr size_t kSide = 4800, kBand = 3 * kSide * kSide;
    testRig rig;
    rig.configure = [](cfgSettings_t& settings) { settings.memBand = 2 * kBand; };
    const std::string layer = "<Canvas Opacity='0.5'><Path Fill='#80FF0000' Data='M0,0 H768 V768 H0 Z'/></Canvas>";
    const std::vector<uint8_t> job = testPageJob(layer + layer, {}, 768).bytes();
    const testDemand demand;
    const testOutcome got = rig.print(job);
    // The band itself takes 3 * 4800 * 4800 = 69,120,000 bytes. The 48 megabytes on top are too
    // few for a second buffer of that size, so groups cannot have one.
    EXPECT_LT(demand.heapBytes(), kBand + 48 * kMegabyte);
    EXPECT_TRUE(got.claimsSuccess()) << got.firstEvent;
}

TEST(LargeSheets, ABmpFileIsWrittenInStrips) {
    constexpr size_t kHeader = 54, kSide = 4800, kRow = 3 * kSide;
    testRig rig;
    rig.moduleRemove();
    const std::vector<uint8_t> job =
        testPageJob("<Path Fill='#010203' Data='M0,384 H384 V768 H0 Z'/>", {}, 768).bytes();
    testFault counter(testCall::File);
    const testOutcome got = rig.print(job, &counter);
    const std::string name = "job000.sht00.0.00.bmp";
    ASSERT_TRUE(got.claimsSuccess() && got.data.starts_with(name)) << got.firstEvent;
    ASSERT_EQ(got.data.size(), name.size() + kHeader + kSide * kRow);
    // Pixels are stored blue first, so #010203 becomes 3, 2, 1. Rows run from the top, and the
    // path covers the lower left quarter.
    const std::string white(kRow, '\xFF'), half = testRepeated("\3\2\1", kSide / 2) + white.substr(kRow / 2);
    for (size_t y = 0; y < kSide; ++y) {
        ASSERT_EQ(got.data.compare(name.size() + kHeader + y * kRow, kRow, y < kSide / 2 ? white : half), 0) << y;
    }

    // The first print supplies the number of file calls, so this one fails about halfway and must
    // leave no partial output.
    testFault diskFull(testCall::File, counter.calls() / 2, true);
    const testDemand demand;
    EXPECT_EQ(rig.print(job, &diskFull).data, "");
    EXPECT_LT(demand.heapBytes(), 32 * kMegabyte);
}

}  // namespace
