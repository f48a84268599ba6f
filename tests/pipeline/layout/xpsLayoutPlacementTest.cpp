// Where on its sheet a page's content lands.
#include "xpsLayoutPrinter.h"

namespace {

// At 96 units to the inch, 12 units are an eighth of an inch, exactly 3175 microns. A single unit,
// about 264.6 microns, is no whole number, so paper sizes and gutters are given in steps of 12.
constexpr int kMicronsPer12Units = 3175;

// In multiples of 12 units.
std::string mediaSize(int width, int height, const std::string& feature = "psk:PageMediaSize") {
    // Carries the prefix of the feature, colon included, over to the scored properties, which
    // relies on a prefix of three letters: "psk:PageMediaSize" leads to psk:MediaSizeWidth,
    // "zel:MediaSize" to zel:MediaSizeWidth. The option is psk:CustomMediaSize for both.
    const std::string extent = feature.substr(0, 4) + "MediaSize";
    // A width of 20 becomes 20 * 3175 = 63500 microns, which is 240 units on the printed side.
    return testFeature(feature, "psk:CustomMediaSize",
                       testScored(extent + "Width", width * kMicronsPer12Units) +
                           testScored(extent + "Height", height * kMicronsPer12Units));
}

TEST_F(xpsLayoutPrinter, NUpFillsItsCellsInThePresentationDirection) {
    std::vector<std::string> pages;
    for (uint32_t page = 1; page <= 6; ++page) {
        // The page number doubles as its colour, so a pixel read from the sheet names the page
        // that lies there.
        pages.push_back(box(page, {0, 0, 100, 200}));
    }
    // The first word is the way in which consecutive pages run, the second the way in which the
    // lines follow. RightBottom thus fills row by row, while BottomRight fills column by column,
    // which puts 1, 3 and 5 in the upper row.
    const std::pair<const char*, const char*> cases[] = {
        {"RightBottom", "123 456 "}, {"BottomRight", "135 246 "}, {"LeftBottom", "321 654 "},
        {"BottomLeft", "531 642 "},  {"RightTop", "456 123 "},    {"TopRight", "246 135 "},
        {"LeftTop", "654 321 "},     {"TopLeft", "642 531 "},
    };
    for (const auto& [direction, expected] : cases) {
        const testPicture sheet =
            sides(jobOf(testNUp(6, testFeature("psk:PresentationDirection", cmnFormat("psk:%s", direction))), pages))
                .at(0);
        std::string seen;
        // Six upright pages go three across and two down on a side that is 200 wide and 100 high.
        // The samples are the centres of those cells, at a sixth, a half and five sixths of the
        // width.
        for (const int y : {25, 75}) {
            seen += cmnFormat("%u%u%u ", sheet.at(33, y), sheet.at(100, y), sheet.at(167, y));
        }
        EXPECT_EQ(seen, expected) << direction;
    }
}

TEST_F(xpsLayoutPrinter, NUpTurnsOrEjectsAPageOfAnotherShape) {
    // Gaps of 6 leave four cells of 100 by 200. This page shrinks by 100 / 206 to 100 by 197.1 and
    // is centred from 1.5 to 198.5, hence rows 1 to 199 below.
    testPackage job = jobOf(testNUp(4), {box(kRed, {0, 0, 206, 406})}, 206, 406);
    // Only the left half of the wide page is blue, which tells later which way it was turned. The
    // square page matters for the second run, where a new size ejects the sheet.
    job.page(testPageMarkup(406, 206, box(kBlue, {0, 0, 203, 206}))).page(testPageMarkup(50, 50));
    // By default the wide page stays upright in its cell: shrunk by 100 / 406 it is 50.7 high and
    // lies in the middle, from 74.6 to 125.4.
    const testPicture shrunk = sides(job).at(0);
    EXPECT_EQ(extent(shrunk, kRed), (cmnRect_t{0, 1, 100, 199}));
    EXPECT_EQ(extent(shrunk, kBlue), (cmnRect_t{106, 75, 156, 125}));

    // Turned by 90 degrees, the wide page has the shape of the first and shrinks as little. Its
    // left half becomes the upper one, rows 1 to 100. It still shares the first sheet, and the
    // page of 50 by 50 starts the second.
    configure = [](cfgSettings_t& s) { s.nupMismatchAngle = 90, s.nupEjectOnNewSize = true; };
    const std::vector<testPicture> turned = sides(job);
    ASSERT_EQ(turned.size(), 2u);
    EXPECT_EQ(extent(turned[0], kBlue), (cmnRect_t{106, 1, 206, 100}));
}

TEST_F(xpsLayoutPrinter, NUpBordersFollowThePageOrTheCell) {
    const auto border = [&](const char* kind) {
        const std::string borders =
            testFeature("zel:NUpBorders", kind,
                        testScoredRef("zel:BorderWidth", "zel:W") + testScoredRef("zel:BorderLength", "zel:L") +
                            testScoredRef("zel:BorderDashLength", "zel:D"));
        testPackage job = jobOf(testParameter("zel:W", 529) + testParameter("zel:L", 2646) +
                                    testParameter("zel:D", kMicronsPer12Units) + testNUp(4, borders),
                                {""}, 203, 403);
        return sides(job.page(testPageMarkup(100, 100))).at(0);
    };
    // The cells are 97 by 197, or without gaps 100 by 200, from (1, 1). The second page is square.
    const testPicture on = border("zel:On"), grid = border("zel:Grid"), corner = border("zel:Corner");
    // The square page shrinks to 97 by 97 in the middle of its cell, so its upper edge is at 1 +
    // (197 - 97) / 2 = 51. "On" draws its line there and leaves the edge of the cell at row 1
    // without ink; for "Grid" it is the other way round.
    EXPECT_TRUE(on.at(130, 51) == 0 && on.at(130, 1) != 0);
    for (int x = 2; x < 100; ++x) {
        // Dashes and gaps alternate from the corner of the cell at 1: columns up to 12 are black,
        // 13 to 24 are not, 25 to 36 are again.
        EXPECT_EQ(grid.at(x, 1) == 0, (x - 1) / 12 % 2 == 0) << x;
    }
    EXPECT_TRUE(grid.at(150, 51) != 0 && grid.at(150, 1) == 0 && grid.at(101, 100) == 0);
    // The corners belong to the page, not the cell. The middle of the upper edge stays free,
    // whereas column 110 is within 10 units of the left corner and row 142 within 10 of the lower
    // one at 148.
    EXPECT_TRUE(corner.at(150, 51) != 0 && corner.at(110, 51) == 0 && corner.at(200, 142) == 0);
}

TEST_F(xpsLayoutPrinter, BookletPaddingKeepsTheDocumentsPaper) {
    const std::string booklet =
        testParameter("psk:Gutter", kMicronsPer12Units) +
        testFeature("psk:DocumentBinding", "psk:Booklet", testScoredRef("psk:BindingGutter", "psk:Gutter"));
    // The only page gets the right half, from 206 to 412. Half of the gutter, 6, is taken off at
    // the fold, which leaves 212 to 412 with its centre at 312. Shrunk by 200 / 412 the page is
    // 97.1 wide and so runs from 263.5 to 360.5.
    const testPicture sheet = sides(jobOf(booklet, {box(kRed, {0, 0, 200, 412})}, 200, 412)).at(0);
    EXPECT_EQ(std::pair(sheet.width, sheet.height), std::pair(412, 200));
    EXPECT_EQ(extent(sheet), (cmnRect_t{263, 0, 361, 200}));
}

TEST_F(xpsLayoutPrinter, ABookletsCoverIsFoldedInTheMiddleOfItsOwnPaper) {
    // On the sheet lying sideways this margin is at one end only. It has to be kept at both ends
    // all the same, or the two pages would not meet in the middle.
    marginsSet(0, 0, 0, 12);
    const std::string red = box(kRed, {0, 0, 120, 168}), blue = box(kBlue, {0, 0, 120, 168});
    // On 10 by 14 the side is 168 wide. Its half of 84, less 6 for the gutter and 12 for the
    // margin, leaves 66. The printable 120 by 156 of a page shrinks by 0.55 to 66 by 85.8, in the
    // middle of 120: 17 to 103. On 7 by 10 all of that shrinks again by 48 / 72, the gutter to 4
    // and the width to 44. On 7 by 20 the height decides: 84 / 120 = 0.7 makes the width 46.
    const struct {
        int width, height;
        cmnRect_t right;  // the page on that half
    } covers[] = {
        {10, 14, {90, 17, 156, 103}},
        {20, 24, {150, 77, 216, 163}},  // on larger paper the pages keep their size
        {7, 10, {64, 13, 108, 71}},
        {7, 20, {124, 12, 170, 73}},
    };
    for (const auto& cover : covers) {
        const std::string ticket =
            testParameter("psk:Gutter", kMicronsPer12Units) +
            testFeature("psk:DocumentBinding", "psk:Booklet", testScoredRef("psk:BindingGutter", "psk:Gutter")) +
            testFeature("psk:DocumentDuplex", "psk:TwoSidedShortEdge") +
            testFeature("zel:DocumentCoverFront", "zel:PrintBoth", "",
                        testMediaAndBin("psk:Card", 2) + mediaSize(cover.width, cover.height, "zel:MediaSize"));
        const std::vector<testPicture> printed = sides(jobOf(ticket, {red, red, blue, blue}, 120, 168));
        // Four pages fill a single sheet, and that sheet is the cover, so both sides are on the
        // cover's paper.
        ASSERT_EQ(printed.size(), 2u);
        for (const testPicture& side : printed) {
            // Mirrors the expected box about the middle of the side: with a width of 168, 90 to
            // 156 becomes 12 to 78.
            const cmnRect_t left = {side.width - cover.right.right, cover.right.top, side.width - cover.right.left,
                                    cover.right.bottom};
            // The outside holds pages 4 and 1, the inside 2 and 3. Red, which is pages 1 and 2,
            // therefore changes from the right half to the left.
            EXPECT_EQ(extent(side, &side == &printed[0] ? kRed : kBlue), cover.right);
            EXPECT_EQ(extent(side, &side == &printed[0] ? kBlue : kRed), left);
        }
    }
}

TEST_F(xpsLayoutPrinter, ScalingFitsAndAligns) {
    marginsSet(10, 20, 30, 20);  // of 240 by 360, leaves 200 by 320
    const auto scaling = [](const char* kind, const char* alignment, const std::string& content = "") {
        return testFeature("psk:PageScaling", kind, content, testFeature("psk:ScaleOffsetAlignment", alignment));
    };
    const char* const media = "psk:FitApplicationMediaSizeToPageImageableSize";
    const char* const content = "psk:FitApplicationContentSizeToPageImageableSize";
    // Both directions scale on their own, from the corner of the printable area at (10, 20). The
    // square then starts at 10 + (40 - 10) / 2 + 12 = 37 and at 20 + (40 - 20) * 2 = 60.
    const std::string custom = testScoredRef("psk:ScaleWidth", "psk:Half") +
                               testScoredRef("psk:ScaleHeight", "psk:Double") +
                               testScoredRef("psk:OffsetWidth", "psk:Offset");
    // Fitting the page into 200 by 320 doubles it and leaves 120 of the height over, so row 40
    // lands at 20 + 80 = 100 for the top, at 160 for the centre and at 220 for the bottom. The
    // zel: kind first takes the margins off the page as well: the remaining 60 by 60 grows by 200
    // / 60, and column 40 lands at 10 + 30 * 200 / 60 = 110. Borderless drops the margins, which
    // makes the factor 2.4.
    const struct {
        std::string ticket;
        // Left, top, width and height, unlike cmnRect_t, which holds edges. The box "40,20,20,80"
        // grows by 320 / 80 = 4, so aligned right it starts at 210 - 80 = 130. A box without
        // extent leaves the page at its own size and place.
        const char* contentBox;
        cmnRect_t expected;  // of the square from 40 to 60 on a page of 100 by 100
    } cases[] = {
        {scaling(media, "psk:TopLeft"), "0,0,100,100", {90, 100, 130, 140}},
        {scaling(media, "psk:Center"), "0,0,100,100", {90, 160, 130, 200}},
        {scaling(media, "psk:BottomLeft"), "0,0,100,100", {90, 220, 130, 260}},
        {scaling("psk:FitApplicationMediaSizeToPageMediaSize", "psk:BottomRight"), "0,0,100,100", {96, 216, 144, 264}},
        {scaling(content, "psk:TopRight"), "40,20,20,80", {130, 100, 210, 180}},
        {scaling(media, "psk:LeftCenter"), "0,0,100,100", {90, 160, 130, 200}},
        {scaling(content, "psk:LeftCenter"), "40,20,20,80", {10, 100, 90, 180}},
        {scaling(media, "psk:RightCenter"), "0,0,100,100", {90, 160, 130, 200}},
        {scaling(content, "psk:RightCenter"), "40,20,20,80", {130, 100, 210, 180}},
        {scaling(media, "psk:BottomCenter"), "0,0,100,100", {90, 220, 130, 260}},
        {scaling(content, "psk:BottomCenter"), "40,20,20,80", {70, 100, 150, 180}},
        {scaling(content, "psk:TopRight"), "40,20,0,0", {40, 40, 60, 60}},
        {scaling("zel:FitApplicationImageableSizeToPageImageableSize", "psk:TopCenter"),
         "0,0,100,100",
         {110, 87, 177, 153}},
        {scaling("psk:Custom", "psk:TopLeft", custom), "0,0,100,100", {37, 60, 47, 100}},
        {scaling(media, "psk:TopLeft") + testResolution(96), "0,0,100,100", {90, 100, 130, 140}},
        {scaling(media, "psk:TopLeft") + testResolution(0), "0,0,100,100", {90, 100, 130, 140}},
        {scaling(media, "psk:TopLeft") + testFeature("psk:PageBorderless", "psk:Borderless"),
         "0,0,100,100",
         {96, 96, 144, 144}},
    };
    for (const auto& c : cases) {
        std::string page = testPageMarkup(100, 100, box(kRed, {40, 40, 60, 60}));
        // Puts the attribute into the page's opening tag, ahead of the first " Width". This is why
        // the page is made here and jobOf gets an empty list.
        page.insert(page.find(" Width"), cmnFormat(" ContentBox='%s'", c.contentBox));
        testPackage job = jobOf(mediaSize(20, 30) + testParameter("psk:Half", 50) + testParameter("psk:Double", 200) +
                                    testParameter("psk:Offset", kMicronsPer12Units) + c.ticket,
                                {});
        EXPECT_EQ(extent(sides(job.page(page)).at(0)), c.expected) << c.ticket << c.contentBox;
    }
}

TEST_F(xpsLayoutPrinter, WhatIsLaidOutKeepsItsEdgesOnSidesThatLieTurned) {
    marginsSet(10, 20, 30, 60);  // of 200 by 400
    const std::string fit = testFeature("psk:PageScaling", "psk:FitApplicationMediaSizeToPageImageableSize", "",
                                        testFeature("psk:ScaleOffsetAlignment", "psk:Center"));
    const auto duplex = [](const char* edge) {
        return testFeature("psk:JobDuplexAllDocumentsContiguously", cmnFormat("psk:TwoSided%sEdge", edge));
    };
    const auto binding = [](const char* kind) {
        return testParameter("psk:Gutter", kMicronsPer12Units) +
               testFeature("psk:DocumentBinding", cmnFormat("psk:%s", kind),
                           testScoredRef("psk:BindingGutter", "psk:Gutter"));
    };
    // Where sides lie turned or mirrored, a margin may end up on the opposite edge, so both edges
    // take the larger of the two: 30 across and 60 down. What is left, 140 by 280, is 0.7 of the
    // page. Sides that all lie alike keep 160 by 320, or 0.8.
    const cmnRect_t even{30, 60, 170, 340}, none = cmnRect_t::empty();
    // A gutter comes off after that. Bound left in duplex, 30 to 170 becomes 42 to 170 on a front
    // and 30 to 158 on a back. The page shrinks to 128 / 200 = 0.64 and is 256 high, centred from
    // 72 to 328. A mirror on one axis evens out only the margins of that axis.
    const struct {
        std::string ticket;
        std::vector<cmnRect_t> expected;  // around two corners of each page, for each side
        // Leaves N-up to the device, so that four pages arrive as four sides and not as one.
        bool deviceCombines = false;
    } cases[] = {
        {fit, std::vector(4, cmnRect_t{10, 20, 170, 340})},
        {fit + duplex("Short"), std::vector(4, even)},
        {fit + testFeature("psk:PageOrientation", "psk:ReversePortrait"), std::vector(4, even)},
        {fit + testFeature("zel:PageRotate180", "zel:Rotate180"), std::vector(4, even)},
        {fit + testFeature("psk:PageMirrorImage", "psk:MirrorImageHeight"),
         std::vector(4, cmnRect_t{20, 60, 160, 340})},
        {fit + testFeature("psk:PageMirrorImage", "psk:MirrorImageHeight") + duplex("Long"), std::vector(4, even)},
        {fit + duplex("Long") + binding("BindLeft"),
         {{42, 72, 170, 328}, {30, 72, 158, 328}, {42, 72, 170, 328}, {30, 72, 158, 328}}},
        {fit + testFeature("psk:PageMirrorImage", "psk:MirrorImageWidth") + binding("BindLeft"),
         std::vector(4, cmnRect_t{42, 52, 170, 308})},
        {fit + duplex("Long") + binding("BindTop"), std::vector(4, cmnRect_t{33, 72, 167, 340})},
        {fit + testNUp(4) + duplex("Short"), {{30, 62, 170, 339}, none}},
        {fit + testNUp(4) + binding("BindTop"), {{11, 32, 169, 340}}},
        {fit + testNUp(4) + binding("BindTop"), std::vector(4, cmnRect_t{13, 32, 167, 340}), true},
        {fit + duplex("Short") + binding("Booklet"), std::vector(2, cmnRect_t{92, 30, 308, 170})},
    };
    // Two opposite corners are enough for extent() to return the outline of the whole page.
    const std::string corners = box(kRed, {0, 0, 20, 20}) + box(kRed, {180, 380, 200, 400});
    // A copy, because the loop replaces configure, and the new function still has to set the
    // margins first. It refers to the case of its own iteration and is used only within it.
    const auto margins = configure;
    for (const auto& c : cases) {
        configure = [&](cfgSettings_t& s) {
            margins(s);
            s.featureNUp = !c.deviceCombines;
        };
        std::vector<cmnRect_t> seen;
        for (const testPicture& side : sides(jobOf(c.ticket, {corners, corners, corners, corners}, 200, 400))) {
            seen.push_back(extent(side));
        }
        EXPECT_EQ(seen, c.expected) << c.ticket;
    }
}

TEST_F(xpsLayoutPrinter, PaperThatIsWiderThanHighHoldsThePageThatAgreesWithIt) {
    // The upright orientations expect a wide page on this wide paper, and landscape a high one.
    // Filling the side exactly shows that the page was neither shrunk nor turned against the
    // paper.
    const struct {
        const char* orientation;
        int width, height;
    } cases[] = {{"psk:Portrait", 240, 120}, {"psk:ReversePortrait", 240, 120}, {"psk:Landscape", 120, 240}};
    for (const auto& [orientation, width, height] : cases) {
        const testPackage job = jobOf(mediaSize(20, 10) + testFeature("psk:PageOrientation", orientation),
                                      {box(kRed, {0, 0, width, height})}, width, height);
        EXPECT_EQ(extent(sides(job).at(0)), (cmnRect_t{0, 0, width, height})) << orientation;
    }
}

TEST_F(xpsLayoutPrinter, BothSidesOfACoverKeepTheirOwnOrientation) {
    const auto corners = [](int width, int height) {
        return testPageMarkup(width, height,
                              box(kRed, {0, 0, 10, 10}) + box(kRed, {width - 10, height - 10, width, height}));
    };
    const auto turned = [](const char* how) { return testTicket(testFeature("psk:PageOrientation", how)); };
    testPackage job =
        jobOf(testFeature("psk:DocumentDuplex", "psk:TwoSidedLongEdge") +
                  testFeature("zel:DocumentCoverFront", "zel:PrintBoth", "", testMediaAndBin("psk:Card", 2)),
              {});
    // The orientation comes from each page's own ticket. The second page is 200 wide, yet both
    // have to cover the same 100 by 200 of the sheet.
    job.page(corners(100, 200), {}, turned("psk:Portrait")).page(corners(200, 100), {}, turned("psk:Landscape"));
    for (const testPicture& side : sides(job)) {
        EXPECT_EQ(extent(side), (cmnRect_t{0, 0, 100, 200}));
    }
}

TEST_F(xpsLayoutPrinter, ATurnedBackPrintsUpToTheMarginsThatItThenHas) {
    marginsSet(0, 0, 0, 60);
    // With 60 units lost at the bottom, rows from 140 on do not print. The front keeps its head
    // and loses its foot. On the back, turned by 180 degrees, the foot moves to 200 - 180 = 20 and
    // prints, while the head moves to 170 and is lost.
    const std::string head = box(kRed, {10, 20, 40, 30}), foot = box(kBlue, {10, 170, 40, 180});
    const std::vector<testPicture> printed =
        sides(jobOf(testFeature("psk:DocumentDuplex", "psk:TwoSidedShortEdge"), {head + foot, head + foot}));
    ASSERT_EQ(printed.size(), 2u);
    EXPECT_EQ(extent(printed[0]), (cmnRect_t{10, 20, 40, 30}));
    EXPECT_EQ(extent(printed[1]), (cmnRect_t{60, 20, 90, 30}));
}

TEST_F(xpsLayoutPrinter, PosterTilesJoinIntoTheEnlargedPage) {
    // The printable part of the page under the margins set further down, 85 by 172.
    const cmnRect_t area{10, 20, 95, 192};
    // The black box tests the seams. Enlarged three times from (10, 20), it covers columns 84 to
    // 171 and rows 171 to 345, one pixel more on every side than the middle tile with 85 to 170
    // and 172 to 344.
    const std::string content = box(kBlue, {0, 0, 100, 30}) + box(kRed, {12, 25, 93, 190}) + box(0, {38, 77, 67, 135}) +
                                box(kBlue, {94, 191, 100, 200});
    const testPicture page = sides(jobOf("", {content})).at(0);

    // Comes after the page was printed plainly, since that picture is the reference and must not
    // lose its edges.
    marginsSet(10, 20, 5, 8);
    const std::vector<testPicture> tiles =
        sides(jobOf(testFeature("psk:PagePoster", "", testScored("psk:SheetsPerPage", 9)), {content}));
    ASSERT_EQ(tiles.size(), 9u);
    testPicture joined(3 * area.width(), 3 * area.height()), enlarged = joined;
    for (int y = 0; y < joined.height; ++y) {
        for (int x = 0; x < joined.width; ++x) {
            // The divisions have to come first, as they drop the remainder. For (100, 200) the
            // tile is 200 / 172 * 3 + 100 / 85 = 4, read at (10 + 15, 20 + 28).
            joined.at(x, y) = tiles[y / area.height() * 3 + x / area.width()].at(area.left + x % area.width(),
                                                                                 area.top + y % area.height());
            enlarged.at(x, y) = page.at(area.left + x / 3, area.top + y / 3);
        }
    }
    EXPECT_EQ(joined.differences(enlarged), 0u);
}

TEST_F(xpsLayoutPrinter, ABoundPosterLosesNothingBetweenItsSheets) {
    const std::string ticket =
        testParameter("psk:Gutter", kMicronsPer12Units) +
        testFeature("psk:DocumentBinding", "psk:BindLeft", testScoredRef("psk:BindingGutter", "psk:Gutter")) +
        testFeature("psk:PagePoster", "", testScored("psk:SheetsPerPage", 4));
    std::vector<cmnRect_t> seen;
    // Two sheets offer 88 units each beside the gutter, so the page grows by 1.76 and the bar runs
    // from 70.4 to 105.6. The cut at 88 gives the left sheet 82.4 to 100 and the right one 12 to
    // 29.6.
    for (const testPicture& tile : sides(jobOf(ticket, {box(kRed, {40, 0, 60, 200})}))) {
        seen.push_back(extent(tile));
    }
    // Enlarged to 176 by 352, of which the width is shared out.
    EXPECT_EQ(seen, (std::vector<cmnRect_t>{{82, 0, 100, 200}, {12, 0, 30, 200}, {82, 0, 100, 176}, {12, 0, 30, 176}}));
}

TEST_F(xpsLayoutPrinter, MirrorsAboutThePagesOwnAxes) {
    const auto mirrored = [&](const char* option, int width, int height) {
        return sides(jobOf(testFeature("psk:PageMirrorImage", option), {box(kRed, {10, 20, 30, 50})}, width, height))
            .at(0);
    };
    // Across, 10 to 30 becomes 100 - 30 = 70 to 90. The next page is wider than high and still
    // mirrors about its own height: 20 to 50 becomes 50 to 80.
    EXPECT_EQ(extent(mirrored("psk:MirrorImageWidth", 100, 200)), (cmnRect_t{70, 20, 90, 50}));
    EXPECT_EQ(extent(mirrored("psk:MirrorImageHeight", 200, 100)), (cmnRect_t{10, 50, 30, 80}));
}

TEST_F(xpsLayoutPrinter, TheGutterKeepsItsSideAfterABlankBackAndInEveryCopy) {
    const std::string content = box(kRed, {5, 0, 100, 10});
    testPackage job =
        jobOf(testParameter("psk:Gutter", kMicronsPer12Units) + testParameter("psk:DocumentCopiesAllPages", 2) +
                  testFeature("psk:DocumentCollate", "psk:Collated") +
                  testFeature("psk:DocumentDuplex", "psk:TwoSidedLongEdge") +
                  testFeature("psk:DocumentBinding", "psk:BindLeft", testScoredRef("psk:BindingGutter", "psk:Gutter")),
              {content});
    for (int page = 0; page < 2; ++page) {
        // The other media type keeps this page off the back of the first sheet, which stays blank.
        // Pages 2 and 3 then share a sheet.
        job.page(testPageMarkup(100, 200, content), {}, testTicket(testFeature("psk:PageMediaType", "psk:Bond")));
    }
    std::vector<cmnRect_t> seen;
    for (const testPicture& side : sides(job)) {
        seen.push_back(extent(side));
    }
    // A front moves right by the gutter of 12, from 5 to 17. A back stays where it is and is cut
    // at 88, which keeps the gutter free on its right.
    const cmnRect_t front{17, 0, 100, 10}, back{5, 0, 88, 10}, blank = cmnRect_t::empty();
    EXPECT_EQ(seen, (std::vector{front, blank, front, back, front, blank, front, back}));
}

}  // namespace
