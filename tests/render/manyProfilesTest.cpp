/*
 * Prints a page that draws with 220 profile parts, then checks its output against a page with one
 * profile and the work metered for it against a minimum per profile.
 */
#include <gtest/gtest.h>

#include "common/cmnWorkMeter.h"
#include "support/rig/testJobs.h"
#include "support/rig/testRig.h"

namespace {

TEST(ManyProfiles, EachIsPaidForAndOneWhoseWorldWasDroppedIsBuiltAgain) {
    constexpr int kProfiles = 220;
    const std::vector<uint8_t> grey = testReadFile("/usr/share/color/icc/Gray.icc");
    const auto print = [&](int profiles) {
        testPackage job;
        std::vector<std::string> names;
        while (std::ssize(names) < profiles) {
            job.part(names.emplace_back(cmnFormat("/%u.icc", names.size())), grey);
        }
        std::string dots;
        // Nine paths more than profiles: paths 220 to 228 return to profiles 0 to 8 after every
        // other one was used.
        for (int i = 0; i < kProfiles + 9; ++i) {
            dots += cmnFormat("<Path Fill='ContextColor %s 1,0.%d' Data='M%d,%d h2 v2 Z'/>",
                              names[size_t(i % profiles)], i, i % 30 * 3, i / 30 * 3);
        }
        return testRig().print(job.page(testPageMarkup(96, 96, dots), names).bytes());
    };
    const uint64_t start = cmnWorkMeter::Total();
    const testOutcome many = print(kProfiles);
    const uint64_t forMany = cmnWorkMeter::Total() - start;
    // All parts hold the same bytes, so a single profile must give the same data. That print runs
    // after the meter was read, or its work would count too.
    EXPECT_TRUE(many.claimsSuccess() && many.data == print(1).data) << many.firstEvent;
    EXPECT_GT(forMany, kProfiles * cmnLimits::kSecond / 1000) << "worlds are not paid for";
}

}  // namespace
