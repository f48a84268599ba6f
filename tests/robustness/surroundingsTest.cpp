// Every call that a job makes to its surroundings, failing in turn, and a cancel at every moment.
//
// Each sweep tries a sample of the calls. With XPS_EXHAUSTIVE set in the environment it tries them all.
#include <gmock/gmock.h>

#include "config/cfgSettings.h"
#include "support/rig/testJobs.h"
#include "support/rig/testRig.h"

namespace {

// Up to `most` of the numbers below `count`, evenly spread.
std::vector<uint64_t> sample(uint64_t count, uint64_t most) {
    // With fewer calls than wanted, each is taken once. A count of 0 gives an empty sample, and
    // the division below is never reached.
    most = testExhaustive() ? count : std::min(most, count);
    std::vector<uint64_t> numbers;
    for (uint64_t i = 0; i < most; ++i) {
        // Takes the middle of each of `most` equal stretches: 4 out of 100 gives 12, 37, 62 and
        // 87. When `most` equals `count` this is i itself.
        numbers.push_back((2 * i + 1) * count / (2 * most));
    }
    return numbers;
}

void inSmallBands(cfgSettings_t& settings) { settings.memBand = 8 << 10; }

void onTheBandWorker(cfgSettings_t& settings) {
    inSmallBands(settings);
    settings.asyncBanding = true;
}

// Runs one job again and again with a testFault armed at a different call each time. The tests set
// the rig's fields first and then call failEach or cancelAtEach, which hand sweep a trial; sweep
// picks the call numbers and checks what is left behind.
class Surroundings : public testing::Test, protected testRig {
protected:
    // Prints the job undisturbed, then calls `trial` with the numbers of its calls, then prints it once more.
    void sweep(const testPackage& package, testCall kind, uint64_t most, const std::function<void(uint64_t)>& trial) {
        // Both members have to be set before the first trial, because the trials print job_ and
        // compare with expected_.
        job_ = package.bytes();
        expected_ = print(job_);
        ASSERT_TRUE(expected_.claimsSuccess()) << expected_.firstEvent;
        testFault counter(kind);
        print(job_, &counter);
        if (counter.calls() == 0 && kind == testCall::Malloc) {
            GTEST_SKIP() << "a sanitizer owns malloc";
        }
        // Without any call the loop below would do nothing and the test would pass without having
        // tried anything.
        ASSERT_GT(counter.calls(), 0u);
        RecordProperty("calls", int(counter.calls()));

        for (const uint64_t at : sample(counter.calls(), most)) {
            SCOPED_TRACE("at call " + std::to_string(at));
            // Taken anew for each trial, so a leak is reported at the call that caused it. The
            // trial's own outcome and fault are destroyed before the second count.
            const testHoldings before = testHoldings::Now();
            trial(at);
            // Trials use EXPECT, so one trial can report several failures before the sweep stops
            // here. HasFailure covers the whole test, so a failure in an earlier sweep also stops
            // a later one after its first trial.
            ASSERT_FALSE(HasFailure());
            const testHoldings after = testHoldings::Now();
            ASSERT_EQ(after.heapBlocks, before.heapBlocks);
            ASSERT_EQ(after.descriptors, before.descriptors);
        }
        // A fault must not spoil the process or the rig for the job that follows.
        const testOutcome next = print(job_);
        EXPECT_TRUE(next.claimsSuccess() && next.data == expected_.data) << next.firstEvent;
    }

    // Each call fails once, and then for good.
    void failEach(const testPackage& package, testCall kind, uint64_t most) {
        sweep(package, kind, most, [&](uint64_t at) {
            for (const bool lasting : {false, true}) {
                testFault fault(kind, at, lasting);
                const testOutcome got = print(job_, &fault);
                // A job may get over a fault, but then its data has to be complete.
                EXPECT_TRUE(!got.claimsSuccess() || got.data == expected_.data) << "false success " << lasting;
            }
        });
    }

    // `slack` is how much printer data may still come.
    void cancelAtEach(const testPackage& package, testCall kind, uint64_t most, uint64_t slack) {
        sweep(package, kind, most, [&](uint64_t at) {
            uint64_t writtenThen = 0;
            testFault moment(kind, at);
            // Runs at the chosen call in place of a failure. The amount written is read after the
            // cancel, so that only later data counts against the slack.
            moment.instead = [&] {
                cancel();
                writtenThen = written();
            };
            const testOutcome got = print(job_, &moment);
            EXPECT_EQ(got.firstEvent, "");
            // The module completes its image in white.
            const auto drawn = std::string_view(got.data).substr(0, got.data.find_last_not_of('\xFF') + 1);
            // If the data is all 0xFF, find_last_not_of gives npos, npos + 1 wraps to 0, and the
            // empty remainder is a prefix of anything.
            EXPECT_TRUE(expected_.data.starts_with(drawn)) << "an error page, or a wrong one";
            // If the call was never reached, writtenThen is still 0 and sets no limit.
            EXPECT_TRUE(!moment.struck() || drawn.size() <= writtenThen + slack) << drawn.size() - writtenThen;
            // A cancel can come too late to matter; success is then right only with the whole
            // printout.
            EXPECT_TRUE(!got.succeeded || got.data == expected_.data);
        });
    }

    std::vector<uint8_t> job_;
    testOutcome expected_;
};

TEST_F(Surroundings, AllocationsFail) {
    throughFilter = true;
    failEach(testSmallJob(), testCall::New, 25);
}

TEST_F(Surroundings, AllocationsFailInARichJob) { failEach(testRichJob(), testCall::New, 6); }

TEST_F(Surroundings, AllocationsFailBesideTheBandWorker) {
    configure = onTheBandWorker;
    failEach(testSmallJob({.descriptor = true}), testCall::New, 8);
}

TEST_F(Surroundings, AllocationsFailWhileFilesAreWritten) {
    moduleRemove();
    seekable = false;
    failEach(testSmallJob({}, 3 << 20), testCall::New, 4);
}

TEST_F(Surroundings, AllocationsOfTheLibrariesFail) { failEach(testRichJob(), testCall::Malloc, 40); }

TEST_F(Surroundings, SpoolReadsFail) {
    readChunk = 100;
    for (const bool filter : {false, true}) {
        throughFilter = filter;
        // An ASSERT in sweep returns from sweep alone, so the second pass starts even if the first
        // one failed.
        failEach(testSmallJob({.descriptor = filter}), testCall::SpoolRead, 6);
    }
}

TEST_F(Surroundings, SpoolReadsFailInARichJob) {
    readChunk = 500;
    failEach(testRichJob(), testCall::SpoolRead, 3);
}

TEST_F(Surroundings, OutputWritesFail) {
    for (const auto banding : {inSmallBands, onTheBandWorker}) {
        configure = banding;
        failEach(testSmallJob(), testCall::PortWrite, 10);
    }
}

TEST_F(Surroundings, TemporaryAndOutputFilesFail) {
    moduleRemove();
    for (const bool filePerMember : {false, true}) {
        seekable = !filePerMember;
        configure = [=](cfgSettings_t& settings) { settings.backingDistribute = filePerMember; };
        failEach(testSmallJob({}, 2 << 20), testCall::File, 5);
    }
}

TEST_F(Surroundings, ACancelAtAnyAllocationEndsTheJobAfterItsBand) {
    configure = inSmallBands;
    // The slack is twice the memBand of 8 KiB here, and three times that with the band worker
    // below.
    cancelAtEach(testSmallJob(), testCall::New, 20, 16 << 10);
    configure = onTheBandWorker;
    cancelAtEach(testSmallJob(), testCall::New, 8, 24 << 10);
}

TEST_F(Surroundings, ACancelAtAnyAllocationOfARichJobEndsItAfterItsSheet) {
    // memBand is left alone here, and the slack is 2 * (27648 + 20) = 55336 bytes.
    cancelAtEach(testRichJob(), testCall::New, 6, 2 * (96 * 96 * 3 + 20));
}

TEST_F(Surroundings, ACancelAtAnyWriteEndsTheJobAfterItsBand) {
    configure = inSmallBands;
    cancelAtEach(testSmallJob(), testCall::PortWrite, 10, 16 << 10);
}

}  // namespace
