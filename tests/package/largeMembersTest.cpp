// Members whose size is the trouble.
#include <gtest/gtest.h>

#include "common/cmnWorkMeter.h"
#include "package/zip/opcZipDirectory.h"
#include "package/zip/opcZipStreamDeflate.h"
#include "support/basic/testRepeated.h"
#include "support/image/testImageFiles.h"
#include "support/rig/testJobs.h"
#include "support/rig/testRig.h"

namespace {

constexpr size_t kMegabyte = 1 << 20;

TEST(LargeMembers, TwoMayNotShareTheirData) {
    std::vector<uint8_t> zip = testZip().add("a", std::string(999, 'a'), {.deflate = false}).add("b", "").bytes();
    constexpr size_t kEnd = 22, kEntry = 47, kSizeInEntry = 20;
    const auto last = zip.end() - kEnd - kEntry;
    std::copy_n(last - kEntry + kSizeInEntry, 4, last + kSizeInEntry);
    opcZipSource archive(zip);
    EXPECT_FALSE(opcZipDirectory().centralDirLoad(archive, *opcZipDirectory::centralDirLocate(archive, zip.size())));
}

TEST(LargeMembers, OneThatWouldFillTheTemporaryFolderIsReadWithoutIt) {
    testRig rig;
    testOctets file = testPng{testRaster::noise(8, 8, 3, 8)}.bytes();
    const std::string expected = rig.print(testImageFileJob("/a.png", file).bytes()).data;
    file.resize(150 * kMegabyte);
    const std::vector<uint8_t> job = testImageFileJob("/a.png", file).bytes();
    const testDemand demand;
    const testOutcome got = rig.print(job);
    EXPECT_TRUE(got.claimsSuccess() && got.data == expected) << got.firstEvent;
    EXPECT_LT(demand.fileBytes(), kMegabyte);
}

TEST(LargeMembers, OneThatIsNotParkedCanBeReadAnywhere) {
    std::string data;
    for (int line = 0; data.size() < 7 * kMegabyte; ++line) {
        data += testRepeated(std::to_string(line), 500);
    }
    const auto archive = std::make_shared<opcZipSource>(testZip().add("a", data).bytes());
    const cmnStreamRef stream = opcZipStreamDeflate::Seekable(opcZipMember::readLocalRecord(archive, 0));
    const size_t end = data.size();
    const std::pair<size_t, size_t> reads[] = {{5 * kMegabyte, 10},
                                               {5 * kMegabyte + 4, 100'000},
                                               {5 * kMegabyte + 90'000, 9},
                                               {0, 3 * kMegabyte},
                                               {end - 5, 100},
                                               {end - 9, 2},
                                               {3 * kMegabyte, 50},
                                               {6 * kMegabyte + 1, 50},
                                               {end, 1}};
    for (const auto& [offset, length] : reads) {
        std::string read(length, '\0');
        size_t got = 0;
        ASSERT_TRUE(stream->seekTo(offset) && stream->readFully(read.data(), length, got)) << offset;
        EXPECT_TRUE(read.substr(0, got) == data.substr(offset, length)) << offset;
    }
    EXPECT_EQ(stream->seek(-3, cmnSeekOrigin::End), int64_t(end - 3));

    const cmnWorkMeter meter({kMegabyte});
    EXPECT_THROW(stream->seekTo(kMegabyte), cmnException);
}

TEST(LargeMembers, OneThatNobodyReadsIsNotInflatedToDiskWhenTheSpoolCannotGoBack) {
    testRig rig;
    rig.seekable = false;
    for (const bool descriptor : {false, true}) {
        const std::vector<uint8_t> job = testPackage({.descriptor = descriptor})
                                             .part("/unused.png", std::string(20 * kMegabyte, '\0'))
                                             .page(testPageMarkup(96, 96, "<Path Fill='#000000' Data='M0,0 H9 V9 Z'/>"))
                                             .bytes();
        const testDemand demand;
        EXPECT_TRUE(rig.print(job).claimsSuccess());
        EXPECT_LT(demand.fileBytes(), kMegabyte);
    }
}

}  // namespace
