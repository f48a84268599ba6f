/*
 * Prints the same ten jobs over and over through one rig and checks that heap blocks, malloc
 * bytes, descriptors and threads stay level. The settings change from round to round, yet each job
 * has to repeat its outcome: a good one claims success with the same printer data as the round
 * before, a bad one claims no success. The first three rounds warm the process up, and the
 * holdings taken after them are the base for those taken at the end.
 */
#include <gmock/gmock.h>

#include "config/cfgSettings.h"
#include "support/job/testTicket.h"
#include "support/rig/testJobs.h"
#include "support/rig/testRig.h"

namespace {

// Sixty jobs; with XPS_EXHAUSTIVE set in the environment, a thousand.
TEST(Soak, MixedGoodAndBadJobsLeaveMemoryAndDescriptorsFlat) {
    const auto page = [](const std::string& content, const std::string& part = "/unused.png") {
        return testPackage().part(part, "not what its name says").page(testPageMarkup(96, 96, content), {part}).bytes();
    };
    const std::vector<uint8_t> small = testSmallJob().bytes();
    const struct {
        std::vector<uint8_t> bytes;
        bool good = false;
        uint64_t cancelAfter = UINT64_MAX;
    } jobs[] = {
        {small, true},
        {page("<Path Fill='#nonsense'/>")},
        {testRichJob().bytes(), true},
        {{small.begin(), small.begin() + ptrdiff_t(small.size() / 2)}},
        {testSmallJob({.descriptor = true}, 2 << 20).bytes(), true},
        {page(testFilled(9, testImageBrush("Viewbox='0,0,8,8' Viewport='0,0,9,9'", "/a.jpg")), "/a.jpg")},
        {small, false, 0},
        {page("<Glyphs FontUri='/a.ttf' FontRenderingEmSize='9' OriginX='0' OriginY='9' Indices='1' Fill='#000000'/>",
              "/a.ttf")},
        {page("<Path Fill='ContextColor /a.icc 1,0,0,0' Data='M0,0 H9 V9 Z'/>", "/a.icc")},
        {testPackage().jobTicket(testTicket("<broken")).page(testPageMarkup(96, 96)).bytes()},
    };
    testRig rig;
    std::vector<size_t> digests(std::size(jobs));
    const auto printAll = [&](int round) {
        // Odd rounds band asynchronously and rounds 2, 5, 8 and so on use the filter, so six
        // rounds bring all four combinations.
        rig.configure = [=](cfgSettings_t& settings) { settings.asyncBanding = round % 2; };
        for (size_t i = 0; i < std::size(jobs); ++i) {
            rig.cancelAfter = jobs[i].cancelAfter;
            rig.throughFilter = round % 3 == 2 && rig.cancelAfter == UINT64_MAX;
            const testOutcome got = rig.print(jobs[i].bytes);
            ASSERT_EQ(got.claimsSuccess(), jobs[i].good) << i << ": " << got.firstEvent;
            const size_t digest = jobs[i].good ? std::hash<std::string>()(got.data) : 0;
            // The exchange comes first so that round 0 stores its digest as well; after a test for
            // round 0 it would be skipped.
            ASSERT_TRUE(std::exchange(digests[i], digest) == digest || round == 0) << i;
        }
    };

    constexpr int kWarmUp = 3;
    for (int round = 0; round < kWarmUp; ++round) {
        // An ASSERT in the lambda returns from the lambda alone; this wrapper makes it end the
        // test.
        ASSERT_NO_FATAL_FAILURE(printAll(round));
    }
    const testHoldings before = testHoldings::Now();
    const size_t mallocBefore = testMallocBytes();
    for (int round = kWarmUp; round < (testExhaustive() ? 100 : 6); ++round) {
        ASSERT_NO_FATAL_FAILURE(printAll(round));
    }
    const testHoldings after = testHoldings::Now();
    EXPECT_EQ(after.heapBlocks, before.heapBlocks);
    EXPECT_LT(testMallocBytes(), mallocBefore + (128 << 10));  // the allocator counts its caches as in use
    EXPECT_EQ(after.descriptors, before.descriptors);
    EXPECT_EQ(after.threads, before.threads);
}

}  // namespace
