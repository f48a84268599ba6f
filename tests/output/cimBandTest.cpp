/*
 * Prints small generated jobs and checks what reaches the output: band rectangles, the order of
 * module calls, plane contents, bitmap files and the data stream. A test sets up testPrint first,
 * with settings, capabilities and callbacks, then calls run() and reads the recorder, the log or
 * the folder. Synchronous and asynchronous delivery are held to the same results, apart from when
 * lent memory is given back. The cimDeviceTransform test prints nothing and asks for the matrix
 * from within a package consumer.
 */
#include "common/cmnByteView.h"
#include "output/cimMedia.h"
#include "output/cimOutBmp.h"
#include "platform/palHost.h"
#include "support/basic/testFolders.h"
#include "testPrint.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

using Edges = std::array<int32_t, 4>;

testPackage busyJob() {
    std::string content;
    for (int i = 0; i < 20; ++i) {
        // Every third box has alpha 128 and needs blending. The boxes are 13 high and 4 apart, so
        // they overlap and reach down to row 89; the 48 high page cuts off the later ones.
        content += testBox(cmnFormat("#%02X%02X4080", i % 3 ? 255 : 128, i * 12), i, i * 4, 48 - i, i * 4 + 13);
    }
    return testJob("x-").page(testPortrait(content)).page(testPageMarkup(96, 48, content));
}

std::vector<std::vector<uint8_t>> allPlanes(const testRecorder& module) {
    std::vector<std::vector<uint8_t>> planes;
    for (const testRecorder::Side& side : module.sides) {
        for (const testRecorder::Band& band : side.bands) {
            planes.push_back(band.planes.at(0));
        }
    }
    return planes;
}

// Replaces the module's memory entries. The lambdas capture nothing, so they convert to plain
// function pointers and find the recorder through context.
void lendBandMemory(VnoModuleTable& table) {
    table.bandAlloc = [](void* context, uint64_t size, uint32_t, void** memory) {
        // Static, because the memory is used after the call returns. Each buffer holds a full 48
        // by 96 sheet at 3 bytes a pixel, and a larger request gets null.
        alignas(16) static uint8_t buffers[2][48 * 96 * 3];
        static size_t turn;
        *memory = size <= sizeof buffers[0] ? buffers[++turn % 2] : nullptr;
        return testRecorder::Of(context).note("alloc");
    };
    table.bandFree = [](void* context, void*) { return testRecorder::Of(context).note("free"); };
}

}  // namespace

TEST(cimBand, SidesAndBandsAreTrimmedAsTheCapabilitiesSay) {
    constexpr uint32_t kAllEdges = VNO_CAPS_TRIM_LEFT | VNO_CAPS_TRIM_RIGHT | VNO_CAPS_TRIM_TOP | VNO_CAPS_TRIM_BOTTOM;
    // The printable area is 2,3 to 44,91; the content is 8,16 to 24,40 and 30,80 to 34,84. Bands have 32 rows.
    const struct {
        uint32_t caps;
        Edges side;
        // Bands are counted from the side's top edge, and the last is cut at its bottom. A side
        // from 16 to 84 splits at 48 and 80; the part between these has no content and is left out
        // when trimming to content.
        std::vector<Edges> bands;
    } cases[] = {
        {VNO_CAPS_TRIM_TOP, {0, 3, 48, 96}, {{0, 3, 48, 35}, {0, 35, 48, 67}, {0, 67, 48, 96}}},
        {kAllEdges | VNO_CAPS_BAND_SKIP, {2, 3, 44, 91}, {{2, 3, 44, 35}, {2, 35, 44, 67}, {2, 67, 44, 91}}},
        {VNO_CAPS_TRIM_SIDE_TO_PRINTABLE | VNO_CAPS_TRIM_LEFT,
         {8, 3, 44, 91},
         {{8, 3, 44, 35}, {8, 35, 44, 67}, {8, 67, 44, 91}}},
        {VNO_CAPS_TRIM_SIDE_TO_CONTENT | VNO_CAPS_TRIM_RIGHT, {8, 16, 34, 84}, {{8, 16, 24, 48}, {8, 80, 34, 84}}},
        {VNO_CAPS_TRIM_BAND_TO_CONTENT, {8, 16, 34, 84}, {{8, 16, 24, 40}, {30, 80, 34, 84}}},
        {VNO_CAPS_TRIM_BAND_TO_CONTENT | VNO_CAPS_TRIM_ALIGN, {0, 15, 40, 85}, {{0, 15, 30, 40}, {16, 80, 40, 85}}},
        {VNO_CAPS_TRIM_OVERRIDE, {1, 2, 40, 30}, {{1, 2, 40, 30}}},
    };
    for (const auto& c : cases) {
        testPrint print;
        print.settings.paperOffsetLeft = 2, print.settings.paperOffsetTop = 3;
        print.settings.paperOffsetRight = 4, print.settings.paperOffsetBottom = 5;
        print.module.caps = c.caps | VNO_CAPS_BAND_HEIGHT;
        print.module.answer(VNO_QUERY_BAND_HEIGHT, VnoBandHeight_t{0, 32});
        // Alignment moves edges outwards, with a step for each edge. Content 8,16 to 34,84 becomes
        // 0,15 to 40,85: left down to a multiple of 16, right up to one of 10, top and bottom to
        // multiples of 5.
        print.module.answer(VNO_QUERY_TRIM_ALIGNMENT, VnoRect_t{16, 5, 10, 5});
        // All answers are given in all cases, so a side that took the override without the
        // capability would show up.
        print.module.answer(VNO_QUERY_TRIM_OVERRIDE, VnoRect_t{1, 2, 40, 30});
        ASSERT_TRUE(print.run(testPackage().page(testPortrait(kTestRedBox + testBox("#0000FF", 30, 80, 34, 84)))));
        const testRecorder::Side& side = print.module.sides.at(0);
        std::vector<Edges> bands;
        for (const testRecorder::Band& band : side.bands) {
            bands.push_back(testEdges(band));
        }
        // The pointer difference is the index of the failing case.
        EXPECT_EQ(testEdges(side.rect), c.side) << &c - cases;
        EXPECT_EQ(bands, c.bands) << &c - cases;
        // This is the top left pixel of the red box, which lies inside the side in every case, so
        // trimming must not shift the image.
        EXPECT_EQ(side.pixel(8, 16), 0xFF0000u);
    }
}

TEST(cimBand, BothFormsOfDeliveryGiveTheSameBands) {
    testPrint sync, async;
    async.async = true;
    for (testPrint* print : {&sync, &async}) {
        print->settings.memBand = 1;
        // The helpers that a module may call from its band entry.
        print->module.onCall = [&module = print->module](const std::string& call) {
            // Other calls only report success, since the lines below need a band that is already
            // recorded.
            if (call != "band") {
                return VNO_ERR_SUCCESS;
            }
            module.helpers->VnxCacheFlush(module.helperContext, VNX_CACHE_TEXTURE | VNX_CACHE_COLOR | VNX_CACHE_OTHER);
            // Sends the first 9 bytes of the current band to the job data, so the stream compared
            // at the end also shows the order of the bands.
            return module.helpers->VnxJobDataWrite(module.helperContext,
                                                   module.sides.back().bands.back().planes[0].data(), 9);
        };
        ASSERT_TRUE(print->run(busyJob())) << print->log;
    }
    // The fixed count keeps the comparisons below from passing on two empty recordings.
    EXPECT_EQ(allPlanes(sync.module).size(), 36u);
    EXPECT_EQ(async.module.calls(), sync.module.calls());
    EXPECT_EQ(allPlanes(async.module), allPlanes(sync.module));
    EXPECT_EQ(async.data.bytes(), sync.data.bytes());
}

TEST(cimBand, AStreamThatThrowsOnTheWorkerFailsTheSide) {
    struct Throwing : cmnStream {
        Throwing() : cmnStream(cmnStreamAccess::Write) {}
        // An exception that escaped from a thread would end the process. It has to come back as a
        // failed run with an error in the log.
        bool write(const void*, size_t, size_t&) override { throw std::bad_alloc(); }
    } stream;
    testPrint print;
    print.async = true;
    print.stream = &stream;
    print.module.onCall = [&module = print.module](const std::string& call) {
        return call == "band" ? module.helpers->VnxJobDataWrite(module.helperContext, "x", 1) : VNO_ERR_SUCCESS;
    };
    EXPECT_FALSE(print.run(testJob("x")));
    EXPECT_THAT(print.log, HasSubstr("Failed to end side; err: 6"));
}

TEST(cimBand, AModuleThatLendsMemoryHasItBackWithTheBand) {
    const auto run = [](bool async, bool canFree) {
        testPrint print;
        print.async = async;
        // Without the recorder's optional entries, the call lists below stay down to the memory
        // calls and the essential ones.
        print.module.entries = testRecorder::Entries::None;
        print.module.customize = [&](VnoModuleTable& table) {
            lendBandMemory(table);
            // Without bandFree, bandAlloc must not be called either, as the last expectation
            // shows.
            table.bandFree = canFree ? table.bandFree : nullptr;
        };
        EXPECT_TRUE(print.run(testJob("x")));
        return print.module.calls();
    };
    // In synchronous delivery the memory is the module's again when the band call returns, so no
    // free is expected. Asynchronous delivery has to announce it.
    EXPECT_EQ(run(false, true), "init alloc band deinit");
    EXPECT_EQ(run(true, true), "init alloc band free deinit");
    EXPECT_EQ(run(false, false), "init band deinit");
}

class BmpOutput : public testing::Test {
protected:
    // The host settings outlive a single test, so the destructor puts the defaults back, also
    // after a test that has set a folder of its own.
    BmpOutput() { palHostSet({.tempFolder = folder.path().c_str()}); }
    ~BmpOutput() override { palHostSet({}); }

    const testFolder folder;
    testPrint print;
};

TEST_F(BmpOutput, WritesEachSideAsAWholeSheetInThePagesOrientation) {
    uint32_t bands = 0;
    print.makeOut = [&](cfgBase& settings) { return std::make_unique<cimOutBmp>(settings, bands); };
    print.settings.resolutionX = print.settings.resolutionY = 192;
    ASSERT_TRUE(
        print.run(testJob("x", kTestDuplex).page(testPortrait(kTestRedBox)).page(testPageMarkup(96, 48, kTestRedBox))))
        << print.log;
    // The third page starts a new sheet, while the last number in the name runs on across sides
    // and sheets.
    ASSERT_THAT(folder.list(), ElementsAre("job000.sht00.0.00.bmp", "job000.sht00.1.01.bmp", "job000.sht01.0.02.bmp"));
    const std::vector<uint8_t> bytes = testReadFile(folder.path("job000.sht01.0.02.bmp"));
    const cmnByteView file(bytes);
    // A bitmap header has the width at byte 18 and the height at byte 22. The height is negative
    // for rows stored from the top, hence the minus sign. The 96 by 48 page doubles at 192 dpi.
    EXPECT_EQ(std::pair(file.u32le(18), -file.u32le(22)), std::pair(192u, 96u));
    // Pixels start at byte 54, as blue, green, red. A row of 192 pixels is 576 bytes, a multiple
    // of 4, and so has no padding. The box starts at 8,16 on the page, which is 16,32 here, and
    // the pixel to its left must still be white.
    EXPECT_EQ(file.u24(54 + 3 * (32 * 192 + 16)), 0x0000FFu);
    EXPECT_EQ(file.u24(54 + 3 * (32 * 192 + 15)), 0xFFFFFFu);

    // The folder does not exist, so the file cannot be created and the band delivery has to fail.
    palHostSet({.tempFolder = folder.path("missing").c_str()});
    EXPECT_FALSE(print.run(testJob("x")));
    EXPECT_THAT(print.log, HasSubstr("Out module failed on band delivery; err: 6"));
}

TEST_F(BmpOutput, ConvertsColoursAndBlendedImagesFromLinearLight) {
    uint32_t bands = 0;
    print.makeOut = [&](cfgBase& settings) { return std::make_unique<cimOutBmp>(settings, bands); };
    print.settings.resolutionX = print.settings.resolutionY = 96;
    print.settings.blendColorSpace = cfgBlendSpace::scRGB;
    ASSERT_TRUE(print.run(testPackage().page(
        testPortrait(testBox("sc#1,0,0.216,1", 8, 16, 24, 40) + testBox("#80000000", 8, 50, 24, 60)))))
        << print.log;
    const std::vector<uint8_t> bytes = testReadFile(folder.path(folder.list().at(0)));
    const auto blueGreenRed = [&](size_t x, size_t y) { return cmnByteView(bytes).u24(54 + 3 * (y * 48 + x)); };
    // Linear green 0.216 is 128 in sRGB, which is the 80 in the middle.
    EXPECT_EQ(blueGreenRed(10, 20), 0xFF8000u);
    // Black at alpha 128 leaves about half of the white paper's linear light, which is 187 in
    // sRGB. Blending the sRGB values themselves would give 127.
    EXPECT_NEAR(blueGreenRed(10, 55) & 0xFF, 187, 1);  // half of the light
}

TEST_F(BmpOutput, FileNamesFollowTheJobNumberAndTheBandCounter) {
    // A start other than 0 makes the reset visible in the file name.
    uint32_t bands = 5;
    print.makeOut = [&](cfgBase& settings) {
        auto out = std::make_unique<cimOutBmp>(settings, bands);
        EXPECT_TRUE(out->oneBandPerSide() && out->jobNumberSet(7) && out->bandCounterReset());
        return out;
    };
    ASSERT_TRUE(print.run(testJob("x"))) << print.log;
    EXPECT_THAT(folder.list(), ElementsAre("job007.sht00.0.00.bmp"));
}

TEST(cimDeviceTransform, TurnsAWidePageOntoAnUprightSheetEitherWay) {
    gphMediaFormat_t media{};
    media.resolution = {96, 96};
    media.sheetWidth = 48;
    media.sheetHeight = 96;
    testConsumer consumer;
    consumer.describe = [&](xpsPage& page) {
        const auto placed = [&](bool clockwise) {
            const cmnMatrix_t m = cimDeviceTransform(media, page, nullptr, true, clockwise);
            // Maps the page point 10,3 with row vectors. Clockwise it lands at 48 - 3 = 45 and 10,
            // the other way at 3 and 96 - 10 = 86.
            return cmnFormat("%d,%d", cmnRound(10 * m.m11 + 3 * m.m21 + m.dx), cmnRound(10 * m.m12 + 3 * m.m22 + m.dy));
        };
        return placed(true) + " " + placed(false);
    };
    testPackage job;
    job.page(testPageMarkup(96, 48, ""));
    ASSERT_TRUE(testJobRun(job).package.process(consumer));
    EXPECT_THAT(consumer.calls, HasSubstr("( 45,10 3,86 )"));
}

TEST(pnmout, WritesEverySideWhateverItsBandsAndPadding) {
    const auto sheet = [](int width, int height, bool marked) {
        std::string image = cmnFormat("P6\n%d %d\n255\n", width, height);
        for (int i = 0; i < width * height; ++i) {
            const bool red = marked && i % width >= 8 && i % width < 24 && i / width >= 16 && i / width < 40;
            // The explicit length is needed because the literal contains zero bytes, which would
            // otherwise end the string.
            image += red ? std::string("\xFF\0\0", 3) : "\xFF\xFF\xFF";
        }
        return image;
    };
    for (const bool async : {false, true}) {
        testPrint print;
        print.async = async;
        print.path = palToUtf16(testBinPath("pnmout.so"));
        print.settings.memBand = 1;
        // The last page is 99 pixels wide, or 297 bytes a row, so rows padded to an even or word
        // size must lose their padding in the file.
        ASSERT_TRUE(print.run(testJob("x-").page(testPageMarkup(99, 48, kTestRedBox)))) << print.log;
        // The images follow each other in page order without a separator. Comparing inside
        // EXPECT_TRUE keeps a mismatch from printing the binary data.
        EXPECT_TRUE(testText(print.data.bytes()) == sheet(48, 96, true) + sheet(48, 96, false) + sheet(99, 48, true));
    }
}
