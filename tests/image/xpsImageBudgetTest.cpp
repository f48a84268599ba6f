/*
 * Tests how image decoders share one budget of work, memory and decoder processes. The fixture
 * opens files built in memory against a shared xpsImageBudget, and decodeTop drives a decoder
 * through the first rows. Overspent work surfaces as an exception from cmnWorkMeter, while a
 * decode that runs short returns false and logs the reason. Several tests stop partway down an
 * image on purpose, because an unfinished decoder is what still holds memory or a process.
 */
#include "image/codec/xpsImageBudget.h"

#include <gmock/gmock.h>

#include "common/cmnWorkMeter.h"
#include "image/codec/xpsImage.h"
#include "support/image/testImageFiles.h"
#include "support/package/testOpenPackage.h"
#include "support/rig/testFaults.h"

namespace {

using testing::HasSubstr;

constexpr uint64_t kMegabyte = 1 << 20, kSecond = cmnLimits::kSecond;

const std::function<testOctets(const testRaster&)> kFormats[] = {
    [](const testRaster& pixels) { return testPng{pixels}.bytes(); },
    [](const testRaster& pixels) { return testPng{.raster = pixels, .interlaced = true}.bytes(); },
    [](const testRaster& pixels) { return testJpeg{pixels}.bytes(); },
    [](const testRaster& pixels) {
        return testTiff{pixels, 2, 5}.bytes();
    },
    [](const testRaster& pixels) {
        return testTiff{pixels, 2, 7, 16}.bytes();
    },
    [](const testRaster& pixels) { return testWmp{pixels}.bytes(); },
};

class ImageBudget : public testing::Test {
protected:
    xpsImage& open(cmnStreamRef stream) {
        // The type has to be read in a statement of its own, since the next call moves the stream
        // away and the order in which arguments are evaluated is not fixed.
        const opcPartType_t type = xpsImage::TypeDetect(*stream);
        return job.cache.emplace<xpsImage>(u"/i", std::move(stream), type, job.package, budget);
    }
    xpsImage& open(const testOctets& file) { return open(std::make_shared<cmnStreamMem>(file)); }

    static bool decodeTop(xpsImage& image, int32_t rows) {
        testOctets pixels(size_t(rows) * 3);
        return image.decode({0, 0, 1, rows}, {pixels.data(), pixels.size(), 3});
    }

    testOpenPackage job;
    const std::shared_ptr<xpsImageBudget> budget = std::make_shared<xpsImageBudget>();
    const testRaster raster = testRaster::noise(8, 8, 3, 8);
};

TEST_F(ImageBudget, ALargeFileOfTheCallersEarnsMoreWorkAndMemory) {
    const cmnWorkMeter meter({kSecond, kSecond / 1000});
    testOctets large = testPng{raster}.bytes();
    large.resize(10'000);
    xpsImage& image = open(large);
    ASSERT_TRUE(decodeTop(image, 1));
    EXPECT_NO_THROW(xpsImageClaim().set(image, "large", 257 * kMegabyte));
    // The meter began with one second, so five pass only if opening the file raised the limit;
    // fifteen in total are too many.
    EXPECT_NO_THROW(cmnWorkMeter::Spend(5 * kSecond));
    EXPECT_THROW(cmnWorkMeter::Spend(10 * kSecond), cmnException);
}

TEST_F(ImageBudget, OpenDecodersYieldTheirMemory) {
    const auto stream = std::make_shared<cmnStreamMem>(testPng{raster}.bytes());
    xpsImage& image = open(stream);
    const long idle = stream.use_count();
    ASSERT_TRUE(decodeTop(image, 2));
    xpsImageClaim first, second;
    first.set(image, "first", 200 * kMegabyte);
    EXPECT_GT(stream.use_count(), idle);
    // Together the claims equal the limit exactly, which leaves nothing for the open decoder. It
    // must close, seen by the stream's use count falling back to its idle value.
    second.set(image, "second", budget->memoryLimit(image) - 200 * kMegabyte);
    EXPECT_EQ(stream.use_count(), idle);

    EXPECT_FALSE(decodeTop(image, 4));
    EXPECT_THAT(job.log.text(), HasSubstr("too much memory"));
    second.release();
    EXPECT_TRUE(decodeTop(image, 4));
}

TEST_F(ImageBudget, ANewProcessTakesThePlaceOfTheOneUsedLongestAgo) {
    const testOctets file = testWmp{raster}.bytes();
    xpsImage &oldest = open(file), &other = open(file);
    ASSERT_TRUE(decodeTop(oldest, 1) && decodeTop(other, 1));
    // Only the first start after arming fails. The budget then ends the process of oldest and the
    // retry succeeds, which makes two calls. other still has its process and adds none, while
    // oldest must start again, the third call.
    testFault full(testCall::Process, 0);
    full.arm();
    EXPECT_TRUE(decodeTop(open(file), 1));
    EXPECT_EQ(full.calls(), 2u);
    EXPECT_TRUE(decodeTop(other, 2));
    EXPECT_EQ(full.calls(), 2u);
    EXPECT_TRUE(decodeTop(oldest, 2));
    EXPECT_EQ(full.calls(), 3u);

    // Here the retries fail too, so the budget gives up the processes it holds before the decode
    // fails, and nothing is left to free.
    testFault none(testCall::Process, 0, true);
    none.arm();
    EXPECT_FALSE(decodeTop(open(file), 1));
    EXPECT_THAT(job.log.text(), HasSubstr("Failed to start a process"));
    EXPECT_FALSE(budget->freeProcess());
}

TEST_F(ImageBudget, AnImageThatLosesItsProcessDoesNotStartOverForEachBand) {
    constexpr int32_t kSize = 300, kBand = 30;
    const testRaster noise = testRaster::noise(kSize, kSize, 3, 8);
    const size_t bandBytes = noise.rowBytes() * kBand;
    xpsImage& image = open(testWmp{noise}.bytes());
    testOctets pixels;
    int lost = 0;
    for (int32_t top = 0; top < kSize; top += kBand) {
        pixels.resize(pixels.size() + bandBytes);
        ASSERT_TRUE(image.decode({0, top, kSize, top + kBand},
                                 {&pixels[pixels.size() - bandBytes], bandBytes, noise.rowBytes()}));
        // The result is true only if there was a process to end. After the first loss the nine
        // later bands must leave none behind, yet still yield the right pixels.
        lost += budget->freeProcess();
    }
    EXPECT_EQ(lost, 1);
    EXPECT_EQ(pixels, noise.bytes());
}

TEST_F(ImageBudget, WhatFollowsThePixelsOfAPngIsNotInflated) {
    // A PNG row is one filter byte and its samples, so these zeros are the whole picture. The
    // 90,000 bytes of noise behind them hardly compress, so a position under 20,000 shows that
    // reading stopped early.
    testOctets rows(8 * (1 + raster.rowBytes()));
    const testOctets surplus = testRaster::noise(300, 300, 1, 8).bytes();
    rows.insert(rows.end(), surplus.begin(), surplus.end());
    const auto stream = std::make_shared<cmnStreamMem>(testPng{raster, {}, {{"IDAT", testDeflate(rows)}}}.bytes());
    EXPECT_TRUE(decodeTop(open(stream), 8));
    EXPECT_LT(stream->tell(), 20'000u);
}

TEST_F(ImageBudget, FilesAndPixelsArePaidForInEveryFormat) {
    const testRaster noise = testRaster::noise(300, 300, 3, 8);
    testRaster blank = noise;
    std::ranges::fill(blank.samples, 0);
    const auto nanosecondsFor = [&](const testOctets& file) {
        const uint64_t before = cmnWorkMeter::Total();
        {
            const cmnWorkMeter meter({UINT64_MAX});
            EXPECT_TRUE(decodeTop(open(file), 300));
        }
        return (cmnWorkMeter::Total() - before) / 1000;
    };
    const uint64_t pixelBytes = 300 * 300 * 3;
    for (const auto& make : kFormats) {
        const testOctets few = make(blank), many = make(noise);
        const uint64_t forPixels = nanosecondsFor(few);
        // The pixels must cost over 1 ns a byte, 270,000 in all, and the noise file over 4 ns more
        // for each extra file byte. Both rasters have the same dimensions, so the difference comes
        // from the file.
        EXPECT_GT(forPixels, pixelBytes) << &make - kFormats;
        EXPECT_GT(nanosecondsFor(many), forPixels + 4 * (many.size() - few.size())) << &make - kFormats;
    }
}

TEST_F(ImageBudget, EveryFormatSaysWhenItIsSpent) {
    const testRaster large = testRaster::noise(300, 300, 3, 8);
    for (const auto& make : kFormats) {
        const testErrorLog log;
        const cmnWorkMeter meter({kSecond});
        xpsImage& image = open(make(large));
        ASSERT_TRUE(decodeTop(image, 300)) << log.text();
        // Spend throws in the test itself, but the decode after it must turn the same exhaustion
        // into false and a log line.
        EXPECT_THROW(cmnWorkMeter::Spend(100 * kSecond), cmnException);
        EXPECT_FALSE(decodeTop(image, 300));
        EXPECT_THAT(log.text(), HasSubstr("too much work"));
    }
}

}  // namespace
