// Every call that a job makes to its output module, failing in turn.
//
// The ordinary run takes the first call of each entry. With XPS_EXHAUSTIVE set in the environment it takes them all.
#include <gmock/gmock.h>

#include "common/cmnFormat.h"
#include "config/cfgSettings.h"
#include "platform/palResource.h"
#include "platform/palSystem.h"
#include "support/image/testImageFiles.h"
#include "support/job/testTicket.h"
#include "support/rig/testJobs.h"
#include "support/rig/testRig.h"
#include "testFailingModule.h"

namespace {

using enum testFailingModule::Kind;

// The small job, then a duplex document with a blank sheet for a cover, a blank back and a blank front.
std::vector<uint8_t> jobBytes() {
    // The profile comes from the module's own resources and serves only the last page, whose
    // ticket overrides the device's colours with it.
    std::span<const uint8_t> profile;
    palResourceLoadA(kPalThisModule, "Profiles", "sRGB.icm", profile);
    const std::string blank = testPageMarkup(24, 24);
    const std::string ownColors = testFeature("psk:PageDeviceColorSpaceUsage", "psk:OverrideDeviceDefault") +
                                  testParameter("psk:PageDeviceColorSpaceProfileURI", "/device.icc");
    return testSmallJob()
        .document(
            testTicket(testFeature("psk:DocumentDuplex", "psk:TwoSidedLongEdge") +
                       testFeature("zel:DocumentCoverFront", "zel:BlankCover", "", testMediaAndBin("psk:Bond", 2))))
        .part("/opaque.png", testPng{testRaster::noise(8, 8, 3, 8)}.bytes())
        .part("/device.icc", std::vector(profile.begin(), profile.end()))
        .page(testPageMarkup(24, 24,
                             testFilled(20, testImageBrush("Viewbox='0,0,8,8' Viewport='0,0,20,20'", "/opaque.png"))),
              {"/opaque.png"})
        .page(blank)
        .page(blank)
        .page(testPageMarkup(24, 24, "<Path Fill='#00FF00' Data='M0,0 H9 V9 Z'/>"), {"/device.icc"},
              testTicket(ownColors))
        .bytes();
}

// The filter has a way on without these, or nothing left to do after them.
bool isDispensable(const std::string& entry) {
    // Queries are recorded as a question mark and their code. One that is not in the list below
    // may fail without harm to the printout; of the other entries, only the four named at the end
    // may.
    const auto isQuery = [&](uint32_t code) { return entry == "?" + std::to_string(code); };
    const uint32_t kNeeded[] = {VNO_QUERY_CAPS, VNO_QUERY_MEDIA_FORMAT, VNO_QUERY_MANUAL_DUPLEX,
                                VNO_QUERY_SIDE_MEDIA_OVERRIDE};
    return entry.starts_with('?')
               ? std::ranges::none_of(kNeeded, isQuery)
               : entry == "extEntry" || entry == "bandFree" || entry == "profileRemove" || entry == "deinit";
}

// For each kind of module, sweep first prints undisturbed to learn the calls and the full
// printout, then has trial repeat the job with one call failing. Both print through run, which
// checks the module's balance every time.
class ModuleEntries : public testing::Test, protected testRig {
protected:
    struct Run_t {
        testOutcome outcome;
        std::string printout;
        std::vector<std::string> called;
        std::set<std::string> failed;
    };

    // Each run gets a new module, so no count or failure carries over. Starts and stops must match
    // and no band may stay out, even where the job failed.
    Run_t run(testFault& fault, int32_t failure) {
        testFailingModule module(kind_, failure);
        module.freesDeliveredBands = !onWorker_;
        printer.name = module.printerName();
        const testOutcome outcome = print(job_, &fault);
        EXPECT_EQ(module.stops, module.starts);
        EXPECT_EQ(module.bandsOut(), 0u);
        return {outcome, module.printout(), module.called, module.failed};
    }

    void trial(uint64_t at, bool lasting, int32_t failure) {
        testFault fault(testCall::Module, at, lasting);
        const Run_t got = run(fault, failure);
        SCOPED_TRACE(testing::PrintToString(got.failed));
        // A job may fail in whatever way it likes, but one that claims success must have printed
        // everything, and may have lost only entries it can do without.
        if (got.outcome.claimsSuccess()) {
            EXPECT_EQ(got.printout, complete_);
            EXPECT_THAT(got.failed, testing::Each(testing::Truly(isDispensable)));
        }
        // A cancel is no error, so nothing is logged for it unless it struck at init.
        if (failure == VNO_ERR_CANCEL && !got.failed.contains("init")) {
            EXPECT_EQ(got.outcome.firstEvent, "");
        }
        for (const std::string& entry : got.failed) {
            // Uses at() because every name is entered beforehand: an unknown one throws, and no
            // new node disturbs the count of heap blocks in sweep.
            ++failures_.at(entry);
        }
    }

    // Only bands take another road with each module, and beside the worker.
    bool isSampled(const std::string& entry) {
        // Remembers the entry as it answers, so only the first question about a key is true. A
        // band entry can come up six times, for three modules with and without the worker, and
        // other entries once in the whole test.
        const bool isBand = entry.starts_with("band");
        return tried_.insert(isBand ? cmnFormat("%s %d %d", entry, int(kind_), int(onWorker_)) : entry).second;
    }

    // Each call fails once, and then for good; and the module cancels the job at each.
    void sweep(testFailingModule::Kind kind, bool onWorker) {
        kind_ = kind;
        // With one processor both sweeps count as running without a worker, and the band entries
        // are not sampled a second time.
        onWorker_ = onWorker && palProcessorCount() > 1;
        printer.printer.data.setString(u"Ocm", testFailingModule::Library(kind));
        configure = [=](cfgSettings_t& settings) {
            settings.memBand = 16 << 10;
            settings.asyncBanding = onWorker;
            settings.errorPages = testExhaustive();
        };
        // Given no position, this fault fails nothing and only counts the calls. The count then
        // bounds the loop, and its index finds the entry in the list of calls.
        testFault counter(testCall::Module);
        const Run_t undisturbed = run(counter, VNO_ERR_SUCCESS);
        ASSERT_TRUE(undisturbed.outcome.claimsSuccess()) << undisturbed.outcome.firstEvent;
        complete_ = undisturbed.printout;
        RecordProperty(cmnFormat("calls%d%d", int(kind), int(onWorker)), int(counter.calls()));

        for (uint64_t at = 0; at < counter.calls(); ++at) {
            if (!isSampled(undisturbed.called[at]) && !testExhaustive()) {
                continue;
            }
            SCOPED_TRACE(cmnFormat("module %d, worker %d, call %u", int(kind), int(onWorker), at));
            // Taken after isSampled has stored its key, so that whatever differs afterwards was
            // left behind by the three trials.
            const testHoldings before = testHoldings::Now();
            trial(at, false, VNO_ERR_OUTOFMEMORY);
            trial(at, true, VNO_ERR_WRITEFAILURE);
            trial(at, false, VNO_ERR_CANCEL);
            const testHoldings after = testHoldings::Now();
            // Comes before the comparison because recorded failures take heap themselves, and it
            // ends the sweep at the first call that went wrong.
            ASSERT_FALSE(HasFailure());
            ASSERT_EQ(after.heapBlocks, before.heapBlocks);
            ASSERT_EQ(after.descriptors, before.descriptors);
        }
    }

    const std::vector<uint8_t> job_ = jobBytes();
    testFailingModule::Kind kind_ = Bare;
    bool onWorker_ = false;
    std::string complete_;
    std::set<std::string> tried_;
    std::map<std::string, int> failures_;
};

TEST_F(ModuleEntries, EachFailsTheJobOrLeavesItComplete) {
    for (const std::string& entry : testFailingModule::EntryNames()) {
        // Starts every known entry at zero, which lets the last loop find those that no trial ever
        // made fail.
        failures_[entry] = 0;
    }
    for (const auto kind : {Older, Newer, Bare}) {
        for (const bool onWorker : {false, true}) {
            // A fatal failure only returns from sweep, so it has to be passed on here to end the
            // test.
            ASSERT_NO_FATAL_FAILURE(sweep(kind, onWorker));
        }
    }
    for (const auto& [entry, count] : failures_) {
        EXPECT_GT(count, 0) << entry << " was never reached";
    }
}

}  // namespace
