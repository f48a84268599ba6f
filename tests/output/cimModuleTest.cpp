/*
 * Loads recorder modules as shared libraries and checks the conversation between the filter and an
 * output module: which entries are called, in what order, with which data, and how a returned
 * status ends the job. A test first sets up testPrint's module and settings, then runs a job, and
 * last reads the recorder's calls, sheets, sides and texts. In the call lists ?n is the query
 * numbered n, and /name closes the step that name opened.
 */
#include <dlfcn.h>

#include "common/cmnByteView.h"
#include "testPrint.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using testing::ThrowsMessage;
using Entries = testRecorder::Entries;

namespace {

std::string property(std::string_view name, std::string_view content) {
    return cmnFormat(R"(<psf:Property name="%s">%s</psf:Property>)", name, content);
}

std::string textProperty(std::string_view name, std::string_view text) {
    return property(name, cmnFormat(R"(<psf:Value xsi:type="xsd:string">%s</psf:Value>)", text));
}

std::string ocmData(std::string_view name, std::string_view type, std::string_view first, std::string_view second) {
    return property(name, textProperty("zel:DataType", type) + textProperty("zel:OCMData1", first) +
                              textProperty("zel:OCMData2", second));
}

}  // namespace

TEST(cimModule, SeesTheCallsInOrderWhicheverEntriesItHas) {
    for (const Entries entries : {Entries::Plain, Entries::Extended}) {
        testPrint print;
        print.module.entries = entries;
        print.path = testRecorder::Path(entries == Entries::Plain ? "recorder_plain" : "recorder");
        ASSERT_TRUE(print.run(testJob("x"))) << print.log;
        EXPECT_EQ(print.module.calls(true),
                  "init ?4 ?1 job ?1 doc ?1 ?4 ?2 ?12 ?5 sheet ?2 side band /side /sheet /doc /job deinit");
        EXPECT_EQ(print.module.texts["job.id"], "42");
        EXPECT_THAT(print.module.texts["doc.comment"], testing::MatchesRegex("[0-9a-f]+ [0-9]+\\.[0-9]+"));
        EXPECT_THAT(testEdges(print.module.sides.at(0).rect), ElementsAre(0, 0, 48, 96));
        EXPECT_EQ(print.module.sides[0].hints,
                  entries == Entries::Plain ? VNO_CLRHINT_GRAPHICS : VNO_HINT_TYPE_GRAPHICS | VNO_HINT_INFO_COLOR);
        // Page units are 1/96 inch, so 48 by 96 is half an inch by one inch, given as 500 by 1000
        // thousandths.
        const VnoSheet_t& sheet = print.module.sheets.at(0).record;
        EXPECT_THAT((std::array<uint32_t, 5>{sheet.resolution.y, sheet.mediaWidth, sheet.mediaHeight, sheet.inputBin,
                                             sheet.copies}),
                    ElementsAre(96, 500, 1000, 7, 1));
        EXPECT_EQ(print.module.sheets[0].mediaType, "Plain");
    }
}

TEST(cimModule, IsAskedWhatItsOptionsCallFor) {
    testPrint print;
    print.module.caps = VNO_CAPS_MANUAL_DUPLEX | VNO_CAPS_BAND_HEIGHT | VNO_CAPS_REPEAT_DOC | VNO_CAPS_REPEAT_SHEET;
    print.module.options = VNO_OPTION_TRACE_LEVEL | VNO_OPTION_THINLINE_HINTS | VNO_OPTION_BRUSH_SCALE |
                           VNO_OPTION_PEN_SCALE | VNO_OPTION_SIDE_MEDIA_OVERRIDE | VNO_OPTION_COLLECT_INSETS;
    // A side of 96 rows at 50 rows a band takes two bands, 50 and 46, hence "band band" in the
    // calls.
    print.module.answer(VNO_QUERY_BAND_HEIGHT, VnoBandHeight_t{0, 50});
    // Both start as true so that the last check can show the run clearing them: a run writes to
    // print.settings itself.
    print.settings.featureDocCollate = print.settings.featurePageCopyCount = true;
    ASSERT_TRUE(print.run(testJob("x"))) << print.log;
    EXPECT_EQ(print.module.calls(true),
              "init ?4 ?17 ?1 job ?1 doc ?1 ?6 ?4 ?10 ?2 ?12 ?5 sheet ?7 ?9 ?2 ?11 ?15 side band band /side /sheet "
              "/doc /job deinit");
    EXPECT_EQ(print.settings.thinStrokeMin, 2);
    EXPECT_TRUE(print.settings.collectInsets);
    EXPECT_FALSE(print.settings.featureDocCollate || print.settings.featurePageCopyCount);
}

TEST(cimModule, NeedsNothingButItsBandEntryAndNotEvenThat) {
    for (const bool async : {false, true}) {
        testPrint print;
        print.async = async;
        print.module.entries = Entries::None;
        print.module.customize = [](VnoModuleTable& table) { table.query = nullptr; };
        ASSERT_TRUE(print.run(testJob("x"))) << print.log;
        EXPECT_EQ(print.module.calls(true), "init band deinit");
        EXPECT_EQ(print.module.sides.at(0).pixel(8, 16), 0xFF0000u);
        EXPECT_EQ(print.module.sides[0].pixel(7, 16), 0xFFFFFFu);

        // Now even the band entry is gone, and a job with a drawn and a blank page still has to
        // succeed.
        print.module.customize = [](VnoModuleTable& table) { table = {}; };
        EXPECT_TRUE(print.run(testJob("x-")));
    }
}

TEST(cimModule, GetsTheTicketsTextsAndData) {
    testPrint print;
    print.module.options = VNO_OPTION_PRINT_TICKETS;
    // White space inside the Base64 of the sheet data is skipped, and the second piece, one
    // padding sign short, adds nothing. What arrives is xyz, once with the media and once with the
    // side.
    ASSERT_TRUE(print.run(testJob("x", textProperty("psk:JobName", "Café") + textProperty("psk:DocumentName", "Menu") +
                                           ocmData("zel:DocumentStartOCMData", "String", "ab", "c") +
                                           ocmData("zel:DocumentSheetOCMData", "BinaryBase64", "eH\r\n l6", "QQ=") +
                                           ocmData("zel:DocumentEndOCMData", "BinaryBase64", "QQ==", "Qg=="))))
        << print.log;
    auto& texts = print.module.texts;
    EXPECT_EQ(texts["job.name"], "Café");
    EXPECT_EQ(texts["doc.name"], "Menu");
    // String data keeps a nul after each of its two pieces. The length is given because the
    // literal would otherwise end at the first one.
    EXPECT_EQ(texts["doc.ocm"], std::string("ab\0c\0", 5));
    EXPECT_EQ(texts["media.ocm"] + texts["side.ocm"] + texts["/doc.ocm"], "xyzxyzAB");
    // The document name was set in the job ticket, so finding it at five levels shows that the
    // lower tickets inherit from the job's.
    for (const char* key : {"job.ticket", "doc.ticket", "media.ticket", "sheet.ticket", "side.ticket"}) {
        EXPECT_THAT(texts[key], HasSubstr("Menu")) << key;
    }
}

TEST(cimModule, ALongPrinterAddressFillsTheEpdRecord) {
    testPrint print;
    print.settings.featureEpd = true;
    ASSERT_TRUE(print.run(testJob("x", textProperty("zel:JobEpdPrinterAddress", std::string(400, 'a')))));
    const cmnByteView record(print.data.bytes());
    ASSERT_EQ(record.size(), 600u);
    // At most 292 UTF-16 units could fit between byte 12 and the closing word at byte 596, so an
    // address of 400 letters has to be cut. The two letters at 592 show the text running right up
    // to that word, which must stay intact.
    EXPECT_THAT((std::array{record.u32le(0), record.u32le(4), record.u32le(8), record.u32le(592), record.u32le(596)}),
                ElementsAre(0x04550440, 1, 600, 0x00610061, 0x04405540));
}

TEST(cimModule, AFailedStartLeavesNothingRunning) {
    // The calls show how far the start got. A library or entry that cannot be found ends it before
    // init. A failed init is not followed by deinit, but a failure after init is.
    const struct {
        const char *form, *failing, *message, *calls;
    } cases[] = {
        {"missing", "", "Could not load library ", ""},
        {"recorder_broken", "", "Could not locate entry VnoDeinitialize in /", ""},
        {"recorder", "init", "Output module failed to initialize; err: -8", "init"},
        {"recorder", "?1", "Query of capabilities failed; err: -8", "init deinit"},
    };
    for (const auto& c : cases) {
        testPrint print;
        print.path = testRecorder::Path(c.form);
        print.module.onCall = testStatusAt(c.failing, VNO_ERR_BADPRINTER);
        // A start that fails throws, unlike a failure inside a job, where run returns false.
        EXPECT_THAT([&] { print.run(testJob("x")); }, ThrowsMessage<cmnException>(HasSubstr(c.message)));
        EXPECT_EQ(print.module.calls(), c.calls);
    }
}

TEST(cimModule, AFailingEntryEndsTheJobWithOneEventThatNamesIt) {
    // The returned status appears as err in the message, except that 77 comes out as 1.
    const struct {
        const char* call;
        int32_t status;
        const char* message;
    } cases[] = {
        {"?5", VNO_ERR_BUFTOOSMALL, "Failed to query media; err: 5"},
        {"sheet", VNO_ERR_INCOMPATIBLE, "Failed to begin sheet; err: 15"},
        {"side", 77, "Failed to start side of sheet; err: 1"},
        {"band", VNO_ERR_WRITEFAILURE, "Out module failed on band delivery; err: 6"},
        {"/side", VNO_ERR_OUTOFMEMORY, "Failed to end side; err: 3"},
        {"/sheet", VNO_ERR_BADFILE, "Failed to end sheet; err: 7"},
        {"blankSide", VNO_ERR_CMS, "Failed to emit a blank side; uri: /Documents/1/Pages/2.fpage, err: 9"},
    };
    for (const auto& c : cases) {
        testPrint print;
        print.module.onCall = testStatusAt(c.call, c.status);
        // The blank second page is there for the blankSide case, whose message names that page.
        EXPECT_FALSE(print.run(testJob("x-x")));
        EXPECT_THAT(print.log, HasSubstr(c.message));
        // Equal first and last positions mean that the message occurs once.
        EXPECT_EQ(print.log.find(c.message), print.log.rfind(c.message));
        EXPECT_THAT(print.module.calls(), testing::EndsWith("end deinit"));
    }
}

TEST(cimModule, RedriveRunsTheJobAgainWithoutDrawingTheRestOfThisRun) {
    // The number counts the sides delivered before the redrive: one when the end of the first
    // sheet asks for it, two when the document's or the job's end does. The second run adds both
    // pages again.
    for (const auto& [call, sidesBefore] : {std::pair("/sheet", 1u), std::pair("/doc", 2u), std::pair("/job", 2u)}) {
        testPrint print;
        print.module.onCall = testStatusAt(call, VNO_ERR_REDRIVE);
        ASSERT_TRUE(print.run(testJob("xx"))) << print.log;
        EXPECT_THAT(print.module.jobFlags, ElementsAre(0, VNO_JOB_REDRIVE));
        EXPECT_EQ(print.module.sides.size(), sidesBefore + 2);
    }
}

TEST(cimModule, CancelStopsTheJobAndRecordsNothing) {
    for (const bool async : {false, true}) {
        testPrint print;
        print.async = async;
        print.settings.memBand = 1;
        // The cancel comes from the second band, so the page has to be split into bands, and no
        // further band may follow.
        print.module.onCall = testStatusAt("band", VNO_ERR_CANCEL, 2);
        EXPECT_FALSE(print.run(testJob("xx")));
        EXPECT_TRUE(print.cancelled);
        EXPECT_EQ(print.log, "");
        EXPECT_THAT(print.module.calls(), StartsWith("init job doc sheet side band band "));
        EXPECT_EQ(print.module.sides.size(), 1u);
        EXPECT_EQ(print.module.sides[0].bands.size(), 2u);
    }
}

TEST(cimModule, CancelCountsAsTheAnswerToAQueryThatHasADefault) {
    testPrint print;
    print.module.onCall = testStatusAt("?2", VNO_ERR_CANCEL, 2);
    EXPECT_FALSE(print.run(testJob("x")));
    EXPECT_TRUE(print.cancelled);
}

TEST(cimModule, ErrorDiffusionMayComeFromAnotherLibrary) {
    const auto open = [](std::string_view form) {
        // The handle closes the library when it goes out of scope, so the engine has to be
        // destroyed before the test ends.
        return std::unique_ptr<void, int (*)(void*)>(dlopen(palToUtf8(testRecorder::Path(form)).c_str(), RTLD_NOW),
                                                     dlclose);
    };
    const auto with = open("recorder_plain"), without = open("recorder");
    const VnxErrDiffConfig_t config{640, {.value = 9}}, refused{};
    // Creation gives null for a library without the external engine as well as for a zeroed
    // configuration.
    EXPECT_EQ(VnxErrDiffCreate(VNX_ERRDIFF_EXTERNAL, without.get(), &config), nullptr);
    EXPECT_EQ(VnxErrDiffCreate(VNX_ERRDIFF_EXTERNAL, with.get(), &refused), nullptr);
    VnxErrDiff_t* engine = VnxErrDiffCreate(VNX_ERRDIFF_EXTERNAL, with.get(), &config);
    ASSERT_NE(engine, nullptr);
    EXPECT_EQ(engine->own, 640u);
    EXPECT_EQ(engine->config.value, 9u);
    int32_t first = 7, second = 2;
    EXPECT_EQ(VnxErrDiffLoadConfig(engine, &first, &second), 5);
    EXPECT_EQ(VnxErrDiffImage(engine, nullptr, nullptr), VNX_ERR_UNSUPPORTED);
    VnxErrDiffDestroy(engine);
}

TEST(cimModule, TheHelperTableIsComplete) {
    testPrint print;
    ASSERT_TRUE(print.run(testJob("x")));
    // Reads the table as 38 words of 8 bytes, 38 * 8 = 304. The first word holds that size, and a
    // zero in another would be an entry left unset. A new entry changes both numbers.
    std::array<uintptr_t, 38> words;
    std::memcpy(words.data(), print.module.helpers, sizeof words);
    EXPECT_EQ(words[0], 304u);
    EXPECT_THAT(words, testing::Each(testing::Ne(0u)));

    const VnxHelperTable& helpers = *print.module.helpers;
    void* memory = helpers.VnxAlloc(nullptr, 1000);
    ASSERT_TRUE(memory);
    std::memset(memory, 1, 1000);
    helpers.VnxFree(nullptr, memory);
    helpers.VnxLogEvent(nullptr, "%s", "unread");
    EXPECT_EQ(helpers.VnxCpuCapsGet(), VNX_CPUCAPS_NONE);
}
