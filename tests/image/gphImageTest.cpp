/*
 * Follows decoded files through gphImage to what is drawn: colours after conversion and
 * resampling, alpha classification, average colour, choice of profile, view boxes, and what is
 * kept under a memory budget. A testImageJob opens a file as a gphImage and makes a request for
 * it; create or draw then yields the transformed pixels, which are compared as packed colour
 * values. The number given to a job sets its memory budget, and small ones force the paths that
 * cannot keep a decoded image. Several tests draw one image repeatedly, because what was cached
 * earlier must neither go stale nor hide a failure.
 */
#include <malloc.h>

#include <bit>
#include <random>

#include "common/cmnByteView.h"
#include "common/cmnOwnership.h"
#include "testImageJob.h"

namespace {

using testing::HasSubstr;
using Values = std::vector<int64_t>;
constexpr int64_t kNone = testImagePixels::kUncovered;

// No more than the header, which is all that the colour front end reads.
testOctets iccHeader(const char (&space)[5]) {
    // The words fill the ICC header from its start: the length of 132 comes first, the colour
    // space lands at byte 16 and acsp at byte 36. Resizing pads the 128-byte header with zeros and
    // adds a tag count of 0.
    testOctets profile =
        testBigEndian({132, 0, 0x02100000, cmnTag("mntr"), cmnTag(space), cmnTag("XYZ "), 0, 0, 0, cmnTag("acsp")});
    profile.resize(132);
    return profile;
}

xpsProfile& addProfile(testImageJob<>& job, const char (&space)[5]) {
    return job.job.cache.emplace<xpsProfile>(u"", std::make_shared<cmnStreamMem>(iccHeader(space)), job.job.package);
}

testPng::Chunk iccp(const char (&space)[5]) {
    testOctets data = testDeflate(iccHeader(space));
    // A profile name, its terminator and the compression method go in front of the compressed
    // data.
    data.insert(data.begin(), {'p', 0, 0});
    return {"iCCP", data};
}

TEST(GphImage, EveryLayoutShowsItsColours) {
    const testRaster indexAndAlpha{2, 1, 2, 8, {1, 255, 0, 0x80}};
    // The map holds 256 reds, then the greens, then the blues. Index 1 is the red of colour 1 and
    // shows as 0x12, index 512 is the blue of colour 0 and shows as 0xAB.
    std::vector<uint16_t> colorMap(768);
    colorMap[1] = 0x1234;
    colorMap[512] = 0xABCD;
    // Some results need a calculation. Index 255 lies beyond its palette and shows as opaque
    // black. A 2-bit grey of 1 becomes 0x55. With premultiplied alpha, 0x40 over 0x80 is divided
    // back to 0x7F. The packed words set one field each: five bits of red, six of green, ten of
    // red. In format 0x0E the fourth byte is not alpha, so its 0 still gives an opaque pixel.
    const std::pair<testOctets, Values> cases[] = {
        {testPng{{2, 1, 1, 8, {1, 255}}, {0, 0, 0, 1, 2, 3}}.bytes(), {0xFF010203, 0xFF000000}},
        {testPng{{2, 1, 1, 2, {1, 2}}, {}, {{"tRNS", {0, 2}}}}.bytes(), {0xFF555555, kNone}},
        {testPng{{2, 1, 2, 8, {9, 255, 9, 0}}}.bytes(), {0xFF090909, kNone}},
        {testPng{{1, 1, 4, 16, {0x1100, 0x2200, 0x3300, 0x4400}}}.bytes(), {0x44112233}},
        {testTiff{{2, 1, 1, 1, {0, 1}}, 0}.bytes(), {0xFFFFFFFF, 0xFF000000}},
        {testTiff{indexAndAlpha, 3, 1, 1, {2}, colorMap}.bytes(), {0xFF120000, 0x800000AB}},
        {testTiff{{1, 1, 4, 8, {0x40, 0, 0x80, 0x80}}, 2, 1, 1, {1}}.bytes(), {0x807F00FF}},
        {testWmp{{1, 1, 1, 16, {0x7C00}}, 0x09}.bytes(), {0xFFFF0000}},
        {testWmp{{1, 1, 1, 16, {0x07E0}}, 0x0A}.bytes(), {0xFF00FF00}},
        {testWmp{{1, 1, 1, 32, {0x3FF00000}}, 0x14}.bytes(), {0xFFFF0000}},
        {testWmp{{1, 1, 4, 8, {1, 2, 3, 0}}, 0x0E}.bytes(), {0xFF030201}},
    };
    // Converted after resampling, before it, and before a filter that these layouts may not have.
    for (const auto& [scale, method] : {std::pair{1.0f, cfgResample::NearestNeighbor},
                                        {2.0f, cfgResample::NearestNeighbor},
                                        {1.0f, cfgResample::Bilinear}}) {
        for (const auto& row : cases) {
            // Bilinear filtering would mix the neighbours in a row of two, so just the single
            // pixels have a predictable result.
            if (method == cfgResample::Bilinear && row.second.size() > 1) {
                continue;
            }
            testImageJob job;
            job.setMethod(method);
            gphImage& image = job.open(row.first);
            Values values = job.draw(image, job.request(image, {1, 0, 0, scale, 0, 0}, kGphFormatRgbAlpha)).values;
            // Scaling by 2 goes down the page and repeats the row. The first row is enough.
            values.resize(row.second.size());
            EXPECT_EQ(values, row.second) << "case " << &row - cases << " at scale " << scale;
        }
    }
}

TEST(GphImage, ExtendedRangeEncodingsBecomeScRgb) {
    // Gives the bit pattern of a float, which is how the raster holds such a sample.
    const auto real = [](float value) { return std::bit_cast<uint32_t>(value); };
    // Each file encodes 1, 0.5 and 0 in its own way: as float, as half float (0x3C00), as fixed
    // point with 13 or 24 fraction bits (8192, 1 << 24), and with a shared exponent, where 128 /
    // 256 * 2^(129 - 128) is 1.
    const testWmp files[] = {
        {{1, 1, 4, 32, {real(1), real(0.5f), real(0), 0}}, 0x1B},
        {{1, 1, 4, 32, {real(1), real(0.5f), real(0), real(1)}}, 0x19, testWmp::Alpha::Planar},
        {{1, 1, 3, 16, {0x3C00, 0x3800, 0}}, 0x3B},
        {{1, 1, 4, 16, {8192, 4096, 0, 0}}, 0x40},
        {{1, 1, 3, 32, {1 << 24, 1 << 23, 0}}, 0x18},
        {{1, 1, 4, 8, {128, 64, 0, 129}}, 0x3D},
    };
    for (const testWmp& file : files) {
        testImageJob job;
        gphImageColor_t color;
        ASSERT_TRUE(job.open(file.bytes()).getAvgColor(color, {0, 0, 1, 1}, nullptr)) << job.job.log.text();
        // The 16-bit scRGB code is 4096 + 8192 * value, so 1 gives 12288, 0.5 gives 8192 and 0
        // gives 4096.
        EXPECT_EQ(color.value.flags, cmnColorFlag::U16 | cmnColorFlag::ScRgb);
        EXPECT_EQ(color.value.u16[0], 12288) << int(file.pixelFormat);
        EXPECT_NEAR(color.value.u16[1], 8192, 16);
        EXPECT_EQ(color.value.u16[2], 4096);
    }
}

TEST(GphImage, LayoutWithoutAConverterKeepsItsHeaderButFailsToDraw) {
    for (const testTiff& tiff :
         {testTiff{testRaster::noise(8, 8, 3, 4)}, testTiff{testRaster::noise(8, 8, 1, 12), 1}}) {
        testImageJob job;
        gphImage& image = job.open(tiff.bytes());
        // Opening and making the request succeed, as they need the header alone. The failure
        // appears on drawing, with exactly one event, and must leave no memory in use.
        EXPECT_EQ(job.create(image, job.request(image)), nullptr);
        EXPECT_EQ(job.job.log.text(), "gphImage::loadNative: decode failed; uri: /i\n");
        EXPECT_EQ(job.memMgr.used(), 0u);
    }
}

// A JPEG strip that is narrower than the TIFF file says.
testOctets narrowStripTiff(const testRaster& raster) {
    constexpr int kJpeg = 7;
    testOctets file = testTiff{raster, 2, kJpeg, raster.height}.bytes();
    // The start of a baseline frame header: marker, length 17, 8 bits, the height in two bytes and
    // the high byte of the width. The byte right after the match is the low byte of the width,
    // which becomes 8. Height and width have to be below 256 for this.
    const testOctets frame{0xFF, 0xC0, 0, 17, 8, 0, uint8_t(raster.height), 0};
    *(std::ranges::search(file, frame).end()) = 8;
    return file;
}

// Each file is drawn over memory that held one thing and then another: what a decoder leaves out must not show.
TEST(GphImage, DamagedFileIsDrawnTheSameTwiceOrRecorded) {
    constexpr int kWidth = 200, kHeight = 24;
    const auto noise = [](int channels, int depth) { return testRaster::noise(kWidth, kHeight, channels, depth); };
    const testOctets files[] = {
        testPng{noise(1, 4), testOctets(9), {{"tRNS", {0, 9}}, iccp("RGB ")}, true}.bytes(),
        testPng{noise(3, 16), {}, {{"tRNS", testOctets(6)}}}.bytes(),
        testJpeg{noise(3, 8)}.bytes(),
        testTiff{noise(1, 4), 3, 1, 2, {}, std::vector<uint16_t>(48)}.bytes(),
        testTiff{noise(2, 8), 0, 5, 2, {1}}.bytes(),
        testTiff{noise(1, 1), 0, 4, 9}.bytes(),
        narrowStripTiff(noise(3, 8)),
        testWmp{noise(3, 8)}.bytes(),
        testWmp{noise(4, 8), 0x0F, testWmp::Alpha::Planar}.bytes(),
        testWmp{noise(4, 8), 0x0F, testWmp::Alpha::Interleaved}.bytes(),
    };
    // A fixed seed, so that a failing round can be repeated.
    std::mt19937 random(1);
    for (int round = 0; round < 300; ++round) {
        testOctets file = files[size_t(round) % std::size(files)];
        for (int i = 0; i < 2; ++i) {
            // The first 12 bytes are spared. One byte gets a value below 17 and the other any
            // value; small numbers are more likely to pass for valid fields and reach deeper into
            // a decoder.
            file[12 + random() % (file.size() - 12)] = uint8_t(random() % (i ? 256 : 17));
        }
        const auto drawOver = [&](int filler) {
            // Makes glibc fill memory on allocation and on release with a pattern derived from
            // filler. 0x55 and 0xAA are complements, so a byte that was never written differs
            // between the two runs.
            mallopt(M_PERTURB, filler);
            // Restores the setting also when an exception leaves the lambda, since it applies to
            // the whole process.
            const cmnScopeExit restore([] { mallopt(M_PERTURB, 0); });
            testImageJob job(round % 2 ? 1 : 1 << 20);
            const gphFormat_t format = gphFormat_t::init(round % 3 ? kGphFormatRgbAlpha : kGphFormatRgb);
            const cmnRectF_t box{0, 0, kWidth, kHeight};
            // A quarter turn with a stretch to double length: x becomes 24 - y and y becomes 2x,
            // so the result is 24 by 400 and fits the clip.
            const gphImageTransformedRef image =
                job.create(job.open(file), {box, box, {0, 2, -1, 0, kHeight, 0}, format, {0, 0, 999, 999}});
            EXPECT_TRUE(image || !job.job.log.events().empty()) << "round " << round;
            return image ? testImagePixels(*image).values : Values();
        };
        // The vectors are compared within ASSERT_TRUE, so a mismatch does not print thousands of
        // pixels.
        ASSERT_TRUE(drawOver(0x55) == drawOver(0xAA)) << "round " << round;
    }
}

TEST(GphImage, FailedConversionFailsTheBuildAndIsNotKept) {
    // Both files show the grey 7, one as a sample and one through its palette, so the same final
    // colour is expected for the two paths.
    for (const testOctets& palette : {testOctets(), testOctets{7, 7, 7}}) {
        for (const float scale : {1.0f, 2.0f}) {
            testImageJob job;
            gphImage& image = job.open(testPng{{1, 1, 1, 8, {palette.empty() ? 7u : 0u}}, palette}.bytes());
            const gphImageRequest_t request = job.request(image, {scale, 0, 0, 1, 0, 0});
            job.out.converts = false;
            EXPECT_EQ(job.create(image, request), nullptr);
            // The same failure surfaces differently: create returns null, while get has to throw.
            EXPECT_THROW(gphImageTransformedCached::get(image, request, {1, 1, 1, 1}, job.context), cmnException);
            EXPECT_THAT(job.job.log.text(), HasSubstr("failed to color convert"));
            // The identical request must now succeed, which it could not if the failed result had
            // been kept.
            job.out.converts = true;
            EXPECT_EQ(
                testImagePixels(*gphImageTransformedCached::get(image, request, {1, 1, 1, 1}, job.context)).at(0, 0),
                0x070707);
        }
    }
}

TEST(GphImage, ViewboxIsScaledByTheResolution) {
    testImageJob job;
    gphImage& image = job.open(testTiff{.raster = testRaster::noise(300, 10, 3, 8), .resolution = 300}.bytes());
    cmnRectF_t pixels, clipped;
    EXPECT_FALSE(image.loadDim({48, 0, 144, 96}, pixels, clipped));
    // View boxes are in units of 1/96 inch, so at 300 dpi 48 becomes 48 * 300 / 96 = 150. The
    // image is 300 by 10, which cuts the box to 150 to 300; the false result says that the box
    // reaches outside.
    EXPECT_EQ(pixels, (cmnRectF_t{150, 0, 450, 300}));
    EXPECT_EQ(clipped, (cmnRectF_t{150, 0, 300, 10}));
    EXPECT_TRUE(image.loadDim({0, 0, 96, 3}, pixels, clipped));

    // As a PNG file can only come near to 96 dpi.
    gphImage& nearly = job.open(testTiff{.raster = testRaster::noise(300, 10, 3, 8), .resolution = 96.012f}.bytes());
    // 300 * 96.012 / 96 is 300.0375, which is close enough to be taken as the image's edge. Going
    // 0.2 beyond it is not.
    EXPECT_TRUE(nearly.loadDim({0, 0, 300, 10}, pixels, clipped));
    EXPECT_EQ(pixels, (cmnRectF_t{0, 0, 300, 10}));
    EXPECT_FALSE(nearly.loadDim({-0.2f, 0, 300, 10.1f}, pixels, clipped));
    EXPECT_FALSE(nearly.loadDim({300, 0, 301, 10}, pixels, clipped));
    // A picture from a large sheet of them, with a margin of one pixel.
    gphImage& sheet = job.open(testTiff{.raster = testRaster::noise(5000, 1, 3, 8), .resolution = 96}.bytes());
    // The overshoot is one pixel in 5000. A tolerance relative to the image's width would swallow
    // it and lose the margin.
    EXPECT_FALSE(sheet.loadDim({4983, 0, 5001, 1}, pixels, clipped));

    gphImage& coarse = job.open(testTiff{.raster = testRaster::noise(2, 2, 3, 8), .resolution = 0.25f}.bytes());
    EXPECT_EQ(coarse.loadNative(coarse.bounds())->plane(0).width, 2u);
    EXPECT_THROW(job.open({'I', 'I', '*', 0}).loadDim({}, pixels, clipped), cmnException);
    EXPECT_THAT(job.job.log.text(), HasSubstr("/i: Could not retrieve image dimensions"));
}

TEST(GphImage, AlphaIsClassifiedAlikeWithAndWithoutRoom) {
    constexpr int kFirst = 0, kLast = 799;
    // A budget of 100 is far below the 3200 bytes of the RGBA pixels, so they cannot be kept.
    // Placing the odd pixel first or last shows that neither an early end nor a missed last row
    // changes the answer.
    for (const auto& [budget, pixel] :
         {std::pair(100, kFirst), std::pair(100, kLast), std::pair(1 << 20, kFirst), std::pair(1 << 20, kLast)}) {
        for (const uint32_t odd : {255u, 0u, 128u}) {
            testRaster rgba{20, 40, 4, 8, std::vector<uint32_t>(3200, 255)};
            testRaster indices{20, 40, 1, 8, std::vector<uint32_t>(800, 0)};
            rgba.samples[size_t(pixel) * 4 + 3] = odd;
            indices.samples[size_t(pixel)] = 1;
            // In the palette file, the entry with alpha 77 is used by no pixel. The answer has to
            // come from the pixels and not from the palette alone.
            for (const testOctets& file :
                 {testPng{rgba}.bytes(), testPng{rgba, {}, {}, true}.bytes(), testTiff{rgba, 2, 1, 3, {2}}.bytes(),
                  testPng{indices, testOctets(9), {{"tRNS", {255, uint8_t(odd), 77}}}}.bytes(),
                  testWmp{rgba, 0x0F, testWmp::Alpha::Interleaved}.bytes()}) {
                testImageJob job(budget);
                gphImage& image = job.open(file);
                // Partial alpha and holes are told apart: 128 is alpha without holes, 0 is a hole
                // without alpha, and 255 is neither.
                EXPECT_EQ(image.isAlpha(), odd == 128);
                EXPECT_EQ(image.hasHoles(), odd == 0);
            }
        }
    }
}

TEST(GphImage, AverageColour) {
    const testRaster gray{3, 2, 1, 8, {99, 10, 11, 99, 11, 12}};
    const testRaster white{1, 19, 4, 8, std::vector<uint32_t>(76, 255)};
    const testPng keyed{{4, 1, 1, 2, {0, 1, 1, 1}}, {200, 0, 0, 100, 0, 0}, {{"tRNS", {0}}}};
    // Averages are rounded down by row and then overall: 21 / 2 is 10, 23 / 2 is 11, and 21 / 2 is
    // 10, although the four samples average 11. A box half outside the image gives alpha 0.5, and
    // one wholly outside takes the nearest pixel with alpha 0. At 72 dpi a pixel is 4/3 units
    // wide, so the white boxes match their image exactly and must stay opaque. In the keyed row
    // three of four pixels show, hence 3 * 255 / 4 = 191.
    const struct {
        testOctets file;
        cmnRectF_t viewbox;
        uint8_t first;
        float alpha;
    } cases[] = {
        {testPng{gray}.bytes(), {1, 0, 3, 2}, 10, 1},  // the rows' means are 10 and 11
        {testPng{gray}.bytes(), {1, 0, 5, 2}, 10, 0.5f},
        {testPng{white}.bytes(), {0, 0, 1, 19}, 255, 1},
        {testTiff{.raster = white, .extraSamples = {2}, .resolution = 72}.bytes(), {0, 0, 4 / 3.0f, 76 / 3.0f}, 255, 1},
        {testTiff{.raster = white, .extraSamples = {2}, .resolution = 72.01f}.bytes(),
         {0, 0, 4 / 3.0f, 76 / 3.0f},
         255,
         1},
        {testPng{gray}.bytes(), {2.8f, 1.8f, 2.9f, 1.9f}, 12, 1},
        {testPng{gray}.bytes(), {7, 7, 9, 9}, 12, 0},
        {keyed.bytes(), {0, 0, 4, 1}, 100, 191 / 255.0f},  // of what shows
        {testTiff{{1, 1, 4, 8, {0x40, 0, 0, 0x80}}, 2, 1, 1, {1}}.bytes(), {0, 0, 1, 1}, 127, 128 / 255.0f},
        {testWmp{{1, 1, 6, 8, {9, 8, 7, 6, 5, 4}}, 0x23}.bytes(), {0, 0, 1, 1}, 9, 1},
    };
    for (const auto& row : cases) {
        testImageJob job(1);
        gphImageColor_t color;
        ASSERT_TRUE(job.open(row.file).getAvgColor(color, row.viewbox, nullptr)) << job.job.log.text();
        EXPECT_EQ(color.value.u8[0], row.first) << "case " << &row - cases;
        EXPECT_LE(color.value.count, 4) << "more inks than any profile that images are taken to have";
        EXPECT_NEAR(color.value.alpha, row.alpha, 1e-4) << "case " << &row - cases;
        EXPECT_EQ(color.value.isOpaque(), row.alpha == 1) << "case " << &row - cases;
    }
}

TEST(GphImage, ProfileIsTheBrushsThenItsOwnThenThePages) {
    testImageJob job;
    xpsProfile &page = addProfile(job, "RGB "), &nextPage = addProfile(job, "RGB ");
    xpsProfile &brush = addProfile(job, "RGB "), &cmyk = addProfile(job, "CMYK");
    job.colorMgr.setProfileRgb(page);
    const testRaster rgb = testRaster::noise(2, 2, 3, 8);
    // Draws twice and then averages, yet expects a single recorded source space: the second draw
    // has to reuse the first conversion, and the average has to settle on the same profile.
    const auto spaceOf = [&](gphImage& image, xpsProfile* profile = nullptr) {
        gphImageRequest_t request = job.request(image, {2, 0, 0, 2, 0, 0});
        request.profile = profile;
        job.out.sourceSpaces.clear();
        job.draw(image, request);
        job.draw(image, request);
        gphImageColor_t average;
        image.getAvgColor(average, request.viewbox, profile);
        EXPECT_THAT(job.out.sourceSpaces, testing::ElementsAre(average.profile->id()));
        return average.profile;
    };
    gphImage& untagged = job.open(testPng{rgb}.bytes());
    EXPECT_EQ(spaceOf(untagged), &page);
    EXPECT_EQ(spaceOf(untagged, &brush), &brush);
    // A CMYK profile does not fit an RGB image and is passed over. The same goes for the embedded
    // GRAY profile below.
    EXPECT_EQ(spaceOf(untagged, &cmyk), &page);
    EXPECT_EQ(spaceOf(job.open(testPng{rgb, {}, {iccp("GRAY")}}.bytes())), &page);
    const xpsProfile* own = spaceOf(job.open(testPng{rgb, {}, {iccp("RGB "), {"tRNS", testOctets(6)}}}.bytes()));
    // The id is higher than that of the last profile added above, so this one was made from the
    // file. A second file with the same profile must lead to the same object.
    EXPECT_GT(own->id(), cmyk.id());
    EXPECT_EQ(spaceOf(job.open(testPng{rgb, {}, {iccp("RGB ")}}.bytes())), own);
    job.colorMgr.setProfileRgb(nextPage);
    // This image was drawn before under the old page profile, and that result must not be served
    // again.
    EXPECT_EQ(spaceOf(untagged), &nextPage);
}

TEST(GphImage, UnreferencedPixelsArePurgedFirst) {
    const testOctets file = testPng{testRaster::noise(100, 100, 1, 8)}.bytes();
    // Room for two images of 100 by 100 bytes, but not for a third.
    testImageJob job(25000);
    gphImage &unused = job.open(file), &used = job.open(file);
    for (gphImage* image : {&unused, &used}) {
        image->addRef();
        image->loadNative(image->bounds());
    }
    // Loaded first and now without a reference, this image is the one to go when the third is
    // loaded.
    unused.release();
    job.open(file).loadNative(used.bounds());
    // Pixels that are still held come back with the full bounds, even for a request of one pixel.
    // A purged image is decoded afresh for the small window, which here starts one column further
    // left, at 8.
    EXPECT_EQ(used.loadNative({9, 9, 10, 10})->bounds(), used.bounds());
    EXPECT_EQ(unused.loadNative({9, 9, 10, 10})->bounds(), (cmnRect_t{8, 9, 10, 10}));
}

}  // namespace
