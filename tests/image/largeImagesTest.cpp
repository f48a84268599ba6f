// Images that are too large to be kept, in whole jobs.
#include <gtest/gtest.h>

#include "common/cmnByteView.h"
#include "config/cfgSettings.h"
#include "support/image/testImageFiles.h"
#include "support/rig/testJobs.h"
#include "support/rig/testRig.h"

namespace {

// The unit for pool sizes and heap limits below, 1,048,576 bytes.
constexpr size_t kMegabyte = 1 << 20;

// Prints one job with a roomy pool and with one of 200 << 10 = 204,800 bytes, and wants the same
// output. The raster alone takes 300 * 300 * 3 = 270,000 bytes, so it cannot fit in the smaller
// pool.
TEST(LargeImages, OneAboveThePoolPrintsTheSameHoweverItIsTurned) {
    const testOctets file = testPng{.raster = testRaster::noise(300, 300, 3, 8), .interlaced = true}.bytes();
    // Upright, mirrored, two quarter turns, and a half turn about six degrees off. The offsets
    // bring the square back into place: the third matrix sends (0,96) to (0,0).
    for (const char* matrix :
         {"1,0,0,1,0,0", "1,0,0,-1,0,96", "0,1,-1,0,96,0", "0,-1,1,0,0,96", "-1,-0.1,0.1,-1,90,99"}) {
        const std::string brush = cmnFormat(
            "<ImageBrush ImageSource='/a.png' Viewbox='0,0,300,300' ViewboxUnits='Absolute' Viewport='0,0,96,96' "
            "ViewportUnits='Absolute' Transform='%s'/>",
            matrix);
        const std::vector<uint8_t> job = testPartJob("/a.png", file, testFilled(96, brush)).bytes();
        testRig rig;
        const auto printWithPool = [&](uint32_t bytes) {
            rig.configure = [=](cfgSettings_t& settings) {
                settings.memPool = bytes;
                settings.memBand = 1;
            };
            return rig.print(job);
        };
        const testOutcome roomy = printWithPool(64 * kMegabyte), tight = printWithPool(200 << 10);
        EXPECT_TRUE(tight.claimsSuccess() && tight.data == roomy.data) << matrix << tight.firstEvent;
    }
}

TEST(LargeImages, OneThatGoesToATemporaryFilePrintsTheSameWhenThatFails) {
    const std::vector<uint8_t> job =
        testPartJob("/a.png", testPng{testRaster::noise(96, 96, 3, 8)}.bytes(),
                    testFilled(96,
                               "<ImageBrush ImageSource='/a.png' Viewbox='0,0,96,96' ViewboxUnits='Absolute' "
                               "Viewport='0,0,96,96' ViewportUnits='Absolute' Transform='0,1,-1,0,96,0'/>"))
            .bytes();
    testRig rig;
    const auto printWithPool = [&](uint32_t bytes, testFault& fault) {
        rig.configure = [=](cfgSettings_t& settings) {
            settings.memPool = bytes;
            settings.memBand = 1;
        };
        return rig.print(job, &fault);
    };
    testFault withoutFile(testCall::File), withFile(testCall::File);
    const std::string expected = printWithPool(64 * kMegabyte, withoutFile).data;
    ASSERT_EQ(printWithPool(100, withFile).data, expected);
    // Without extra file calls under the small pool, the bound at the end would be 0 and prove
    // nothing about the temporary file.
    ASSERT_GT(withFile.calls(), withoutFile.calls());

    uint64_t survived = 0;
    for (uint64_t at = 0; at < withFile.calls(); ++at) {
        for (const bool lasting : {false, true}) {
            testFault fault(testCall::File, at, lasting);
            const testOutcome got = printWithPool(100, fault);
            // A job may fail when a file call does, but may not claim success with other data.
            ASSERT_TRUE(!got.claimsSuccess() || got.data == expected) << at;
            survived += got.claimsSuccess();
        }
    }
    // The extra calls belong to the temporary file, and their failure must be survivable, lasting
    // or not. With 10 calls against 4, at least 2 * 6 = 12 of the 20 runs must succeed.
    EXPECT_GE(survived, 2 * (withFile.calls() - withoutFile.calls()));
}

// At one bit a pixel the drawing unpacks to about 279 million bytes, far above the 16 megabytes of
// heap allowed here.
TEST(LargeImages, AnA0DrawingAt1200DpiPrintsInLittleMemory) {
    // In this coding a blank row is one bit whatever its width, so the width can be put in afterwards.
    constexpr uint16_t kWidth = 39'732, kHeight = 56'173;
    const testRaster column{1, kHeight, 1, 1, std::vector<uint32_t>(kHeight)};
    testOctets file = testTiff{column, 1, 4, kHeight}.bytes();
    const testOctets widthEntry{0, 1, 3, 0, 1, 0, 0, 0, 1, 0};
    // Replaces the last two bytes of the entry, a width of 1, with 39,732, low byte first: 52,
    // then 155, as 155 * 256 + 52 = 39,732.
    std::ranges::copy(testOctets{uint8_t(kWidth), kWidth >> 8}, std::ranges::search(file, widthEntry).end() - 2);

    testRig rig;
    for (const char* matrix : {"0,1,-1,0,96,0", "1.2,0.9,-0.9,1.2,30,-50"}) {
        const std::string brush = cmnFormat(
            "<ImageBrush ImageSource='/a.tif' Viewbox='0,0,%u,%u' ViewboxUnits='Absolute' Viewport='0,0,96,96' "
            "ViewportUnits='Absolute' Transform='%s'/>",
            kWidth, kHeight, matrix);
        const testDemand demand;
        const testOutcome got = rig.print(testPartJob("/a.tif", file, testFilled(96, brush)).bytes());
        EXPECT_LT(demand.heapBytes(), 16 * kMegabyte);
        EXPECT_TRUE(got.claimsSuccess()) << got.firstEvent;
        // The drawing is blank, so zero bytes must fill more than nine tenths of the output. Empty
        // output fails too, since 0 is not greater than 0.
        EXPECT_GT(std::ranges::count(got.data, '\0'), std::ssize(got.data) * 9 / 10) << matrix;
    }
}

}  // namespace
