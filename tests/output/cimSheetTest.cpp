/*
 * Checks how pages become sheets: the order of copies, blank sides, duplex, margins, orientation,
 * media requests and a side order changed by the module. The pages are built so that the raster
 * itself tells what happened: numberedJob puts the page number into the colour, and corner marks
 * show turns and mirroring. numbers and sheetsOf turn the recorded sides back into short strings.
 * Settings, capabilities and query answers must be in place before the run, during which the
 * module is asked for them.
 */
#include <sstream>

#include "testPrint.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Which corners of a side hold the colour: top left, top right, bottom left, bottom right.
int cornerOf(const testRecorder::Side& side, uint64_t color) {
    for (int corner = 0; corner < 4; ++corner) {
        // Bit 0 of the corner selects the right column and bit 1 the bottom row, so corner ^ 1 is
        // its mirror image from left to right.
        if (side.pixel(corner & 1 ? side.rect.right - 1 : 0, corner & 2 ? side.rect.bottom - 1 : 0) == color) {
            return corner;
        }
    }
    return -1;
}

// Answers a side-order query with the entries that `change` leaves.
testRecorder::Query reorder(std::function<void(std::vector<VnoSideOrderEntry_t>&)> change) {
    return [change](const void*, uint32_t& size, void* output) {
        auto* order = static_cast<VnoSideOrder_t*>(output);
        std::vector entries(VnoSideOrderEntries(order), VnoSideOrderEntries(order) + order->entryCount);
        change(entries);
        // The exchange stores the size needed and returns the room there was. A list that has
        // outgrown the buffer is refused with its size, and change runs again on the next ask, so
        // it must give the same result from the same entries.
        if (const auto needed = uint32_t(sizeof *order + entries.size() * sizeof entries[0]);
            needed > std::exchange(size, needed)) {
            return VNO_ERR_BUFTOOSMALL;
        }
        order->entryCount = uint32_t(entries.size());
        std::ranges::copy(entries, VnoSideOrderEntries(order));
        return VNO_ERR_SUCCESS;
    };
}

// Pages told apart by the blue of their first pixel: 1, 2, 3...
testPackage numberedJob(int pages, std::string_view jobTicket = {}, std::string_view pageTicket = {}) {
    testPackage job = testJob("", jobTicket);
    for (int page = 1; page <= pages; ++page) {
        // The box covers the whole page, and two hex digits carry page numbers up to 255.
        job.page(testPortrait(testBox(cmnFormat("#0000%02X", page), 0, 0, 48, 96)), {},
                 pageTicket.empty() ? "" : testTicket(pageTicket));
    }
    return job;
}

// The page numbers are joined without a separator, so a result such as 3113 is clear for jobs of
// up to nine pages.
std::string numbers(const testRecorder& module) {
    std::string text;
    for (const testRecorder::Side& side : module.sides) {
        text += side.blank ? "-" : std::to_string(*side.pixel(0, 0));
    }
    return text;
}

// "[1/-] flip []": what is on the sides of each sheet, and nothing for one announced as blank.
std::string sheetsOf(const testPrint& print) {
    std::string text;
    std::istringstream calls(print.sheetCalls());
    auto side = print.module.sides.begin();
    // Walks two records in step: a side or blankSide call takes the next recorded side, so both
    // must be in the same order. The calls "sheet side blankSide /sheet" become [1/-], and
    // blankSheet opens and closes its bracket at once.
    for (std::string call; calls >> call;) {
        if (call == "sheet" || call == "blankSheet") {
            text += text.empty() ? "[" : " [";
        } else if (call == "side" || call == "blankSide") {
            text += text.ends_with('[') ? "" : "/";
            text += side->blank ? "-" : std::to_string(*side->pixel(0, 0));
            ++side;
        }
        text += call == "notify" ? " flip" : call == "/sheet" || call == "blankSheet" ? "]" : "";
    }
    return text;
}

}  // namespace

TEST(cimSheet, CopiesKeepTheirOrderWhoeverMakesThem) {
    constexpr uint32_t kLoneFronts = 0x100000;  // the capability without a name
    const std::string twice = testParameter("psk:JobCopiesAllDocuments", 2);
    const std::string collated = testFeature("psk:DocumentCollate", "psk:Collated");
    const std::string jobCollated = testFeature("psk:JobCollateAllDocuments", "psk:Collated");
    // Uncollated copies are repeated page by page even if the device can repeat documents.
    // Collated ones are left to such a device, which gets the pages once and a document count of
    // 2. A lone front page has a blank back. The nameless capability drops that back, unless the
    // module orders the sides.
    const struct {
        std::string ticket;
        uint32_t caps;
        const char *sheets, *documentCopies = "1";
        int pages = 3;
        uint32_t options = 0;
    } cases[] = {
        {twice, 0, "[1] [1] [2] [2] [3] [3]"},
        {twice, VNO_CAPS_REPEAT_DOC, "[1] [1] [2] [2] [3] [3]"},
        {twice + collated, 0, "[1] [2] [3] [1] [2] [3]"},
        {twice + collated, VNO_CAPS_REPEAT_DOC, "[1] [2] [3]", "2"},
        {twice + jobCollated, VNO_CAPS_SMART_COLLATE, "[1] [2] [3] [1] [2] [3]"},
        {twice + jobCollated, VNO_CAPS_SMART_COLLATE | VNO_CAPS_REPEAT_DOC, "[1] [2] [3]", "2"},
        {twice + kTestDuplex, 0, "[1/-] [1/-]", "1", 1},
        {twice + kTestDuplex, kLoneFronts, "[1] [1]", "1", 1},
        {twice + kTestDuplex, kLoneFronts, "[1/-] [1/-]", "1", 1, VNO_OPTION_SIDE_ORDER},
    };
    for (const auto& c : cases) {
        testPrint print;
        print.module.caps = c.caps;
        print.module.options = c.options;
        cfgSettings_t& s = print.settings;
        s.featureJobCollate = s.featureDocCollate = s.featureDocCopyCount = s.featurePageCopyCount = true;
        ASSERT_TRUE(print.run(numberedJob(c.pages, c.ticket))) << print.log;
        EXPECT_EQ(sheetsOf(print), c.sheets) << c.ticket << c.caps;
        EXPECT_EQ(print.module.texts["doc.copies"], c.documentCopies) << c.ticket << c.caps;
    }
}

TEST(cimSheet, ADeviceThatRepeatsDocumentsIsToldTheCollationThatHolds) {
    testPrint print;
    print.module.caps = VNO_CAPS_REPEAT_DOC;
    print.module.options = VNO_OPTION_PRINT_TICKETS;
    print.settings.featureJobCollate = true;
    ASSERT_TRUE(print.run(numberedJob(2, testParameter("psk:DocumentCopiesAllPages", 2) +
                                             testFeature("psk:JobCollateAllDocuments", "psk:Collated") +
                                             testFeature("psk:DocumentCollate", "psk:Uncollated"))))
        << print.log;
    EXPECT_EQ(print.module.texts["doc.copies"], "2");
    // Collating the whole job cannot hold with uncollated documents, so the job's setting wins,
    // and the ticket handed to the device says so too.
    EXPECT_THAT(print.module.texts["doc.ticket"], AllOf(HasSubstr("psk:Collated"), Not(HasSubstr("psk:Uncollated"))));
}

TEST(cimSheet, BlankSidesKeepLaterPagesOnTheirFaces) {
    // An x is a page with content and a dash a blank one. In duplex a blank page still takes up a
    // face: in x-x the third page starts the second sheet.
    const struct {
        const char* pages;
        std::string ticket;
        const char* calls;
    } cases[] = {
        {"x-", "", "sheet side /side /sheet sheet blankSide /sheet"},
        {"xxx", kTestDuplex, "sheet side /side side /side /sheet sheet side /side /sheet"},
        {"-xx", kTestDuplex, "sheet blankSide side /side /sheet sheet side /side /sheet"},
        {"x-x", kTestDuplex, "sheet side /side blankSide /sheet sheet side /side /sheet"},
        {"--x", kTestDuplex, "sheet blankSide blankSide /sheet sheet side /side /sheet"},
    };
    for (const auto& c : cases) {
        testPrint print;
        ASSERT_TRUE(print.run(testJob(c.pages, c.ticket))) << print.log;
        // Layout may add a blank back to the last sheet.
        std::string calls = print.sheetCalls();
        // The ten characters are the word and the space after it. Looking at the end of the list
        // leaves alone the blank back of the first sheet in x-x.
        if (!c.ticket.empty() && calls.ends_with("/side blankSide /sheet")) {
            calls.erase(calls.rfind("blankSide "), 10);
        }
        EXPECT_EQ(calls, c.calls) << c.pages;
    }
}

TEST(cimSheet, ContentOutsideThePrintableAreaGivesABlankSide) {
    testPrint print;
    // The page's red box lies within the first 24 columns, so cutting them off leaves nothing to
    // draw. That counts as an ordinary blank side and logs no error.
    print.settings.paperOffsetLeft = 24;
    ASSERT_TRUE(print.run(testJob("x")));
    EXPECT_EQ(print.sheetCalls(), "sheet blankSide /sheet");
    EXPECT_EQ(print.log, "");
}

TEST(cimSheet, MarginsThatLeaveNoPrintableAreaAreAnError) {
    testPrint print;
    // Together 60 is more than the paper's width of 48. The job still runs to its end with a blank
    // side, and the log tells why.
    print.settings.paperOffsetLeft = print.settings.paperOffsetRight = 30;
    ASSERT_TRUE(print.run(testJob("x")));
    EXPECT_EQ(print.sheetCalls(), "sheet blankSide /sheet");
    EXPECT_THAT(print.log, testing::HasSubstr("margins leave nothing of the paper; w: 48, h: 96, l: 30"));
}

TEST(cimSheet, AnUprightFrontHasItsOwnMarginsHoweverTheDeviceTakesIt) {
    // The margins 1, 2, 4 and 8 differ, so an edge shows which of them it took. With short edge
    // feed the right edge is 48 - 4 = 44 and the bottom 96 - 8 = 88. With long edge feed the sheet
    // lies turned, 96 wide and 48 high: the top margin moves to the left, and the left one to the
    // bottom, at 48 - 1 = 47.
    const struct {
        uint32_t feed, rotate180, flags;
        std::array<int32_t, 4> expected;  // of a sheet of 48 by 96
    } cases[] = {
        {VNO_FEEDEDGE_SHORT, 0, 0, {1, 2, 44, 88}},
        {VNO_FEEDEGE_LONG, 0, 0, {2, 4, 88, 47}},
        {VNO_FEEDEDGE_SHORT, 1, 0, {4, 8, 47, 94}},
        {VNO_FEEDEGE_LONG, 1, 0, {8, 1, 94, 44}},
        {VNO_FEEDEDGE_SHORT, 0, VNO_MEDIA_MIRROR, {4, 2, 47, 88}},
    };
    for (const auto& c : cases) {
        testPrint print;
        cfgSettings_t& s = print.settings;
        std::tie(s.paperOffsetLeft, s.paperOffsetTop, s.paperOffsetRight, s.paperOffsetBottom) = std::tuple(1, 2, 4, 8);
        print.module.caps = VNO_CAPS_TRIM_SIDE_TO_PRINTABLE;
        print.module.media = [&](VnoMediaFormat_t& media) {
            media.feed = c.feed, media.rotate180 = uint8_t(c.rotate180), media.flags |= c.flags;
        };
        ASSERT_TRUE(print.run(testJob("x"))) << print.log;
        EXPECT_EQ(testEdges(print.module.sides.at(0).rect), c.expected) << c.feed << c.rotate180 << c.flags;
    }
}

TEST(cimSheet, ForceFrontSideEndsAHalfFilledSheet) {
    testPrint print;
    testPackage job = testJob("x", kTestDuplex);
    // The first page leaves the back of its sheet free, and this page may not use it, which makes
    // two sheets.
    job.page(testPortrait(kTestRedBox), {}, testTicket(testFeature("psk:PageForceFrontSide", "psk:ForceFrontSide")));
    ASSERT_TRUE(print.run(job)) << print.log;
    EXPECT_EQ(print.module.sheets.size(), 2u);
}

TEST(cimSheet, BlanksAreEmulatedForAModuleWithoutTheirEntries) {
    for (const uint32_t caps : {0u, VNO_CAPS_BAND_SKIP}) {
        testPrint print;
        print.module.caps = caps;
        print.module.customize = [](VnoModuleTable& table) { table.sideBlank = nullptr, table.sideBlankEx = nullptr; };
        ASSERT_TRUE(print.run(testJob("-")));
        EXPECT_EQ(print.sheetCalls(), "sheet side /side /sheet");
        const testRecorder::Side& side = print.module.sides.at(0);
        EXPECT_EQ(side.color, 0u);
        // Without the capability the white bands are delivered, marked as undrawn. With it they
        // are left out, so the pixel has no value, and the next check must not look for a first
        // band.
        EXPECT_EQ(side.pixel(47, 95), caps ? std::nullopt : std::optional(0xFFFFFFu));
        EXPECT_TRUE(caps || side.bands[0].record.planes[0].drawn == 0);
    }
}

TEST(cimSheet, ALeadingBlankSideKeepsToTheModulesBandHeight) {
    testPrint print;
    print.settings.featurePageOrder = true;
    print.module.caps = VNO_CAPS_BAND_HEIGHT;
    print.module.answer(VNO_QUERY_BAND_HEIGHT, VnoBandHeight_t{0, 48});
    print.module.customize = [](VnoModuleTable& table) { table.sideBlank = nullptr, table.sideBlankEx = nullptr; };
    ASSERT_TRUE(print.run(testJob("x", kTestDuplex + testFeature("psk:JobPageOrder", "psk:Reverse")))) << print.log;
    // Printed backwards, a duplex job of one page starts with the empty back, so side 0 is the
    // blank one. Its 96 rows at 48 a band make two bands.
    EXPECT_EQ(print.module.sides.at(0).bands.size(), 2u);
}

// The page is thought of as a card that is turned and flipped; nothing here multiplies matrices.
TEST(cimSheet, CornerMarksLandRightForEveryOrientationFeedDuplexModeAndSide) {
    const char* orientations[] = {"psk:Portrait", "psk:Landscape", "psk:ReversePortrait", "psk:ReverseLandscape"};
    const char* duplexModes[] = {"psk:OneSided", "psk:TwoSidedShortEdge", "psk:TwoSidedLongEdge"};
    enum Extra { kNone, kDeviceTurns, kDeviceTurnsBacks, kTicketTurns, kMirror, kExtras };
    // One number runs through 4 * 2 * 3 * 5 = 120 combinations. Choice 77 is landscape (77 % 4 =
    // 1), long edge feed (19 % 2 = 1), one-sided (9 % 3 = 0) and kTicketTurns (77 / 24 = 3).
    for (int choice = 0; choice < 4 * 2 * 3 * kExtras; ++choice) {
        const int orientation = choice % 4, longFeed = choice / 4 % 2, duplex = choice / 8 % 3, extra = choice / 24;
        const bool landscape = orientation % 2;
        const int width = landscape ? 96 : 48, height = landscape ? 48 : 96;
        // Two marks are needed, since one alone could not tell a quarter turn from a mirror image.
        const std::string page =
            testPageMarkup(width, height, testBox("#FF0000", 0, 0, 4, 4) + testBox("#00FF00", width - 4, 0, width, 4));
        testPackage job =
            testJob("", testFeature("psk:PageOrientation", orientations[orientation]) +
                            testFeature("psk:JobDuplexAllDocumentsContiguously", duplexModes[duplex]) +
                            (extra == kTicketTurns ? testFeature("zel:PageRotate180", "zel:Rotate180") : ""));
        testPrint print;
        print.module.media = [&](VnoMediaFormat_t& media) {
            media.feed = longFeed ? VNO_FEEDEGE_LONG : VNO_FEEDEDGE_SHORT;
            media.rotate180 = extra == kDeviceTurns;
            media.flags |=
                (extra == kDeviceTurnsBacks ? VNO_MEDIA_ROTATE_BACKS : 0) | (extra == kMirror ? VNO_MEDIA_MIRROR : 0);
        };
        ASSERT_TRUE(print.run(job.page(page).page(page))) << print.log;

        for (const int index : {0, 1}) {
            const bool back = index == 1 && duplex != 0;
            // The top of the raster is a short edge of the paper with short edge feed and a long
            // one with long edge feed. Where the sheet is also turned over along that edge, the
            // back needs half a turn.
            const bool boundAtTop = duplex == (longFeed ? 2 : 1);
            const int halfTurns = orientation / 2 + (back && boundAtTop) +
                                  (extra == kDeviceTurns || extra == kTicketTurns) +
                                  (back && extra == kDeviceTurnsBacks);
            // Counts two for a half turn, and one more where the page lies differently from the
            // feed. An upright page with long edge feed has 1, which puts red in corner 2 and
            // green in corner 0.
            const int quarters = 2 * halfTurns + (landscape != bool(longFeed));
            // Where the top left corner goes after 0 to 3 quarter turns: top left, bottom left,
            // bottom right, top right. Green starts at the top right, the entry at 3, hence the 3
            // added for it below.
            constexpr int kAnticlockwise[] = {0, 2, 3, 1};
            const testRecorder::Side& side = print.module.sides.at(size_t(index));
            EXPECT_THAT(testEdges(side.rect), ElementsAre(0, 0, longFeed ? 96 : 48, longFeed ? 48 : 96));
            EXPECT_EQ(cornerOf(side, 0xFF0000), kAnticlockwise[quarters % 4] ^ (extra == kMirror))
                << choice << " " << index;
            EXPECT_EQ(cornerOf(side, 0x00FF00), kAnticlockwise[(quarters + 3) % 4] ^ (extra == kMirror))
                << choice << " " << index;
        }
    }
}

TEST(cimSheet, ThePagesOfABookletLieBackToBackWhateverEdgeTheTicketNames) {
    for (int choice = 0; choice < 8; ++choice) {
        const bool landscape = choice & 1, longFeed = choice & 2;
        const char* edge = choice & 4 ? "psk:TwoSidedLongEdge" : "psk:TwoSidedShortEdge";
        // Pages 1 and 2 have a mark in the corner that is away from the fold and comes to lie on the same spot.
        const int width = landscape ? 96 : 68, height = landscape ? 68 : 96;
        const std::string one = landscape ? testBox("#FF0000", 0, 48, 20, 68) : testBox("#FF0000", 48, 0, 68, 20);
        testPackage job = testJob(
            "",
            testParameter("psk:Gutter", 1) + testFeature("psk:JobDuplexAllDocumentsContiguously", edge) +
                testFeature("psk:DocumentBinding", "psk:Booklet", testScoredRef("psk:BindingGutter", "psk:Gutter")));
        job.page(testPageMarkup(width, height, one));
        job.page(testPageMarkup(width, height, testBox("#FF0000", 0, 0, 20, 20)));
        testPrint print;
        print.settings.featureBooklet = true;
        print.module.media = [&](VnoMediaFormat_t& media) {
            media.feed = longFeed ? VNO_FEEDEGE_LONG : VNO_FEEDEDGE_SHORT;
        };
        ASSERT_TRUE(print.run(job)) << print.log;
        const int front = cornerOf(print.module.sides.at(0), 0xFF0000);
        EXPECT_GE(front, 0) << choice;
        // Seen through the paper, left and right change places, so marks that lie back to back are
        // in corners that differ in bit 0.
        EXPECT_EQ(cornerOf(print.module.sides.at(1), 0xFF0000), front ^ 1) << choice;
    }
}

TEST(cimSheet, ManualDuplexPrintsEverySideOnASheetOfItsOwnAndTurnsTheBacks) {
    testPackage job = testJob("", testFeature("psk:JobDuplexAllDocumentsContiguously", "psk:TwoSidedShortEdge"));
    for (int page = 1; page <= 3; ++page) {
        job.page(testPortrait(testBox(cmnFormat("#0000%02X", page), 0, 0, 4, 4)));
    }
    testPrint print;
    print.module.caps = VNO_CAPS_MANUAL_DUPLEX;
    print.module.answer(VNO_QUERY_MANUAL_DUPLEX,
                        VnoManualDuplex_t{VNO_MANUAL_DUPLEX_REV_BACKS | VNO_MANUAL_DUPLEX_BIN, 4});
    ASSERT_TRUE(print.run(job)) << print.log;
    // The fronts, pages 1 and 3, come first on two sheets. After notify the backs follow in
    // reverse: page 3 has none, so a blank sheet leads, and then comes page 2.
    EXPECT_EQ(print.sheetCalls(),
              "sheet side /side /sheet sheet side /side /sheet notify blankSheet sheet side /side /sheet");
    const auto& sides = print.module.sides;
    // The mark of page 2 lands at the bottom right instead of the top left, since short edge
    // duplex turns the back by half.
    EXPECT_THAT((std::array{cornerOf(sides.at(0), 1), cornerOf(sides.at(1), 3), cornerOf(sides.at(2), 2)}),
                ElementsAre(0, 0, 3));
    EXPECT_EQ(print.module.sheets.front().record.inputBin, 7);
    EXPECT_EQ(print.module.sheets.back().record.inputBin, 4);
}

TEST(cimSheet, ManualDuplexPrintsAsManyBacksAsFrontsForAModuleWithoutBlankSheets) {
    testPrint print;
    print.module.caps = VNO_CAPS_MANUAL_DUPLEX;
    // The second pass has to use up as many sheets as the first, so the empty back of page 3 goes
    // out as a sheet with a blank side. Here the backs are not reversed.
    print.module.customize = [](VnoModuleTable& table) { table.sheetBlank = nullptr, table.sheetBlankEx = nullptr; };
    ASSERT_TRUE(print.run(numberedJob(3, kTestDuplex))) << print.log;
    EXPECT_EQ(sheetsOf(print), "[1] [3] flip [2] [-]");
}

TEST(cimSheet, TheMediumIsRequestedAsTheModuleWantsAndMayBeOverriddenForASide) {
    for (const uint32_t caps : {0u, VNO_CAPS_ORIENTED_MEDIA}) {
        testPrint print;
        print.module.caps = caps;
        print.module.options = VNO_OPTION_SIDE_MEDIA_OVERRIDE;
        print.module.media = [](VnoMediaFormat_t& media) {
            media.feed = VNO_FEEDEGE_EITHER;
            media.resolution = {192, 96};
        };
        testPackage job =
            testJob("", testResolution(300) + testFeature("psk:PageMediaType", "psk:" + std::string(40, 'G')));
        ASSERT_TRUE(print.run(job.page(testPageMarkup(96, 48, testBox("#FF0000", 0, 0, 96, 48))))) << print.log;
        ASSERT_EQ(print.module.mediaRequests.size(), 2u);
        for (const VnoMediaRequest_t& request : print.module.mediaRequests) {
            // With oriented media the width is that of the lying page, 96 units or 1000
            // thousandths of an inch. Otherwise it is that of the upright sheet, 500.
            EXPECT_EQ(request.mediaWidth, caps ? 1000u : 500u);
            EXPECT_EQ(request.mediaType, std::string(31, 'G'));
        }
        EXPECT_EQ(print.module.mediaRequests[0].resolution.x, 300u);
        const testRecorder::Side& side = print.module.sides.at(0);
        // The module answers with 192 by 96 dpi although the ticket asked for 300, and the answer
        // counts: 48 units across make 96 pixels, and 96 units make 192.
        EXPECT_THAT(testEdges(side.rect), ElementsAre(0, 0, caps ? 192 : 96, caps ? 48 : 96));
        EXPECT_EQ(side.pixel(side.rect.right - 1, side.rect.bottom - 1), 0xFF0000u);
    }
}

TEST(cimSheet, AnUnusableMediaAnswerIsRefused) {
    using Media = VnoMediaFormat_t;
    // A fault spoils a single field of the answer, and whichever it is, the log reports error 1.
    const std::function<void(Media&)> faults[] = {
        [](Media& m) { m.resolution.x = 0; },
        [](Media& m) { m.resolution.x = 131'072; },
        [](Media& m) { m.resolution.y = INT32_MAX; },
        [](Media& m) { m.resolution.y = UINT32_MAX; },
        [](Media& m) { m.flags = 0; },
        [](Media& m) { m.flags |= VNO_MEDIA_FORMAT2; },
        [](Media& m) { m.format1.planeCount = 9; },
        [](Media& m) { m.format1.flags |= VNO_FORMAT_16BIT; },
        [](Media& m) { m.format1.planes[0].bitsPerSample = 12; },
        [](Media& m) { m.format1.planes[0].resolutionX = -1; },
    };
    for (const auto& fault : faults) {
        testPrint print;
        print.module.media = fault;
        EXPECT_FALSE(print.run(testJob("x")));
        EXPECT_THAT(print.log, HasSubstr("Failed to query media; err: 1")) << &fault - faults;
    }
}

TEST(cimSheet, ARasterFormatThatCannotBeDrawnIsRefusedByName) {
    // Flags of 0 name no colour space, which Inkjet in the colour tests makes up for with
    // conversions of its own. The last case supplies imageConvert too, but its 64 bits a pixel are
    // over the maximum of 48.
    const struct {
        uint32_t flags, bitsPerPixel;
        bool convertsImages = false;
    } cases[] = {{VNO_FORMAT_SBGR, 32},
                 {VNO_FORMAT_SGRAY, 24},
                 {VNO_FORMAT_SRGB | VNO_FORMAT_16BIT, 48},
                 {0, 32},
                 {0, 64, true}};
    for (const auto& c : cases) {
        testPrint print;
        print.module.media = [&](VnoMediaFormat_t& media) {
            media.format1 = testRasterFormat(1, c.flags, c.bitsPerPixel, 1, 8);
        };
        if (c.convertsImages) {
            print.module.customize = [](VnoModuleTable& table) {
                table.imageConvert = [](void*, uint8_t, const VnoBand_t*, VnoBand_t*) { return VNO_ERR_SUCCESS; };
            };
        }
        EXPECT_FALSE(print.run(testJob("x")));
        EXPECT_THAT(print.log, HasSubstr(cmnFormat("a raster format that cannot be drawn; flags: %u, bpp: %u, max: 48",
                                                   c.flags, c.bitsPerPixel)));
    }
}

TEST(cimSheet, TheModuleMayReorderRepeatDropAndChangeSides) {
    using List = std::vector<VnoSideOrderEntry_t>;
    testPrint print;
    print.module.options = VNO_OPTION_SIDE_ORDER;
    print.module.queries[VNO_QUERY_SIDE_ORDER] = reorder([](List& list) {
        // The braces copy the entries before the list is replaced. Page 2 is dropped, and pages 3
        // and 1 are repeated.
        list = {list[2], list[0], list[0], list[0], list[2]};
        // The blank entry makes a blankSheet without a side, which is why numbers shows 3113 while
        // the changed entry is still found at sheets.at(3).
        list[2].flags = VNO_SIDE_BLANK;
        list[3].inputBin = 3;
        list[3].mediaWidth = 750;
        // Fills the name to its end without a nul. The module still gets one that ends, 31 letters
        // long.
        std::ranges::fill(list[3].mediaType, 'T');
    });
    ASSERT_TRUE(print.run(numberedJob(3))) << print.log;
    EXPECT_EQ(numbers(print.module), "3113");
    EXPECT_THAT(print.sheetCalls(), HasSubstr("/sheet blankSheet sheet"));
    const testRecorder::Sheet& changed = print.module.sheets.at(3);
    EXPECT_EQ(changed.mediaType, std::string(31, 'T'));
    EXPECT_EQ(changed.record.inputBin, 3);
    EXPECT_EQ(changed.record.mediaWidth, 750u);
    EXPECT_EQ(print.module.sheets.at(1).record.inputBin, 7);
}

TEST(cimSheet, SidesLandOnTheFacesThatTheModuleNames) {
    // A side whose face is already taken or passed starts a new sheet, and the face left out is
    // blank. Back, front, front puts page 1 behind an empty front and gives pages 2 and 3 sheets
    // of their own.
    const struct {
        std::array<uint32_t, 3> faces;
        const char* sheets;
    } cases[] = {
        {{VNO_SIDE_FRONT, VNO_SIDE_BACK, VNO_SIDE_FRONT}, "[1/2] [3/-]"},
        {{VNO_SIDE_BACK, VNO_SIDE_FRONT, VNO_SIDE_FRONT}, "[-/1] [2/-] [3/-]"},
        {{VNO_SIDE_FRONT, VNO_SIDE_BACK, VNO_SIDE_BACK}, "[1/2] [-/3]"},
    };
    const std::string front = testFeature("psk:PageForceFrontSide", "psk:ForceFrontSide");
    for (const auto& c : cases) {
        // The tickets force a front, once page by page and once for the whole job, and the
        // module's faces win over both.
        for (const testPackage& job : {numberedJob(3, kTestDuplex, front), numberedJob(3, kTestDuplex + front)}) {
            testPrint print;
            print.module.options = VNO_OPTION_SIDE_ORDER;
            print.module.queries[VNO_QUERY_SIDE_ORDER] = reorder([&](auto& list) {
                for (size_t i = 0; i < 3; ++i) {
                    list.at(i).flags = c.faces[i];
                }
            });
            ASSERT_TRUE(print.run(job)) << print.log;
            EXPECT_EQ(sheetsOf(print), c.sheets);
        }
    }
}

TEST(cimSheet, TheTicketsBlankSheetsStayWhenTheModuleOrdersSides) {
    // The exception puts a sheet after page 1, so that page keeps an empty back, and page 2 starts
    // on a new front.
    const std::string blankSheet =
        testParameter("zel:Pages", "1") +
        testElement("Feature", "zel:DocumentBlankSheetException1",
                    testFeature("zel:ExceptionUsage", "zel:SpecifiedPages", testScoredRef("zel:Pages", "zel:Pages")) +
                        testElement("Option", "zel:AfterExceptionPages") + testFeature("zel:MediaType", "psk:Red"));
    testPrint print;
    print.settings.featureExceptions = true;
    print.module.options = VNO_OPTION_SIDE_ORDER;
    ASSERT_TRUE(print.run(numberedJob(3, kTestDuplex + blankSheet))) << print.log;
    EXPECT_EQ(sheetsOf(print), "[1/-] [] [2/3]");
}

TEST(cimSheet, ASideOrderThatMakesNoSenseIsNotTrusted) {
    const auto run = [](testRecorder::Query query) {
        testPrint print;
        print.module.options = VNO_OPTION_SIDE_ORDER;
        print.module.queries[VNO_QUERY_SIDE_ORDER] = std::move(query);
        return print.run(numberedJob(2)) ? numbers(print.module) : "failed";
    };
    // Two pages have the indexes 0 and 1, so 2 points past them.
    EXPECT_EQ(run(reorder([](auto& list) { list[1].index = 2; })), "failed");
    EXPECT_EQ(run([](const void*, uint32_t&, void* output) {
                  static_cast<VnoSideOrder_t*>(output)->entryCount = 3;
                  return VNO_ERR_SUCCESS;
              }),
              "failed");
    int asked = 0;
    // Asks for more room each time. After the second refusal the pages are printed in the filter's
    // own order, so this job does not fail.
    EXPECT_EQ(run([&](const void*, uint32_t& size, void*) { return ++asked, size += 56, VNO_ERR_BUFTOOSMALL; }), "12");
    EXPECT_EQ(asked, 2);
}

TEST(cimSheet, TwoBlankFacesMakeABlankSheetWhoseRedriveIsNoted) {
    testPrint print;
    print.module.options = VNO_OPTION_SIDE_ORDER;
    print.module.queries[VNO_QUERY_SIDE_ORDER] = reorder([](auto& list) {
        list = {list[0], list[0], list[0]};
        list[0].flags = list[1].flags = VNO_SIDE_BLANK;
    });
    print.module.onCall = testStatusAt("blankSheet", VNO_ERR_REDRIVE);
    ASSERT_TRUE(print.run(numberedJob(1, kTestDuplex))) << print.log;
    // The first two entries fill both faces of one sheet, which goes out as a single blankSheet.
    // Its redrive ends the first run at once, and page 1 is not drawn until the job has started
    // again.
    EXPECT_EQ(print.sheetCalls(), "blankSheet /doc /job job doc blankSheet sheet side /side blankSide /sheet");
}
