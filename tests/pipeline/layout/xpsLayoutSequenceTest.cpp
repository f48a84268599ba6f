// Which page ends up on which side, on which paper.
#include <gtest/gtest.h>

#include "pipeline/parts/xpsPage.h"
#include "printticket/features/ptMedia.h"
#include "printticket/ptTicket.h"
#include "support/job/testJobRun.h"
#include "support/job/testTicket.h"
#include "xaml/xamlFactory.h"
#include "xaml/xamlIterator.h"

namespace {

// A side reads "8+1": its pages, left to right, or "_" when blank. Then come its marks (F and B covers, I inserted
// sheets, L lone front), "!" when its ticket forces a front, and "/type" and "#bin" when that names them.
std::string describeSide(xpsPage& page) {
    // A page that is not blank but has no path starts with no text, and if no mark or ticket adds
    // any, it reads "empty". This tells a page without content from the blank side "_" that the
    // layout adds.
    std::string text = page.isBlank() ? "_" : "";
    for (xamlNode::iterator position(page.root()); const xamlVisual* node = position.current(); position.next()) {
        if (node->type() == xamlNodeType::Path) {
            // Undoes the opacity that run() gives each page: 0.07 is page 7. Rounding is needed
            // because such fractions are not exact.
            text += cmnFormat(text.empty() ? "%d" : "+%d", cmnRound(node->opacity() * 100));
        }
    }
    using enum xpsPageMark;
    for (const auto& [mark, letter] :
         {std::pair(FrontCover, "F"), {BackCover, "B"}, {Interleave, "I"}, {LoneFront, "L"}}) {
        text += page.hasMark(mark) ? letter : "";
    }
    // A side may come without a ticket; it then shows only its pages and marks.
    if (const ptTicket* ticket = page.ticket()) {
        text += ticket->isPageForceFrontSide() ? "!" : "";
        text += ticket->getPageMediaType() ? cmnFormat("/%ls", ticket->getPageMediaType()->optionName()) : "";
        // A bin that is named without a selection reads "#0".
        text += ticket->getInputBin() ? cmnFormat("#%d", ticket->getInputBin()->selection().value_or(0)) : "";
    }
    return text.empty() ? "empty" : text;
}

// Separate bits, so that one case can combine several, as the reversed manual duplex does with
// four of them.
enum Device {
    kOrdinary = 0,
    kLoneFronts = 0x1,
    kManual = 0x2,
    kFrontsReversed = 0x4,
    kBacksReversed = 0x8,
    kBackBin = 0x10
};

struct Consumer : testConsumer {
    explicit Consumer(int device) : device(device) { describe = describeSide; }

    // In duplex, a job of one page then arrives as "1L" without a blank back. Three pages still
    // end with "3 _", so it makes no difference to a last sheet that follows others.
    bool capsBit20() const override { return device & kLoneFronts; }
    bool capsManualDuplex() const override { return device & kManual; }
    bool manualDuplexRevFronts() const override { return device & kFrontsReversed; }
    bool manualDuplexRevBacks() const override { return device & kBacksReversed; }
    std::optional<uint32_t> manualDuplexBin() const override {
        // The bin of 4 shows up as "#4" on the backs, and only there: "3 1 flip 4#4 2#4".
        return device & kBackBin ? std::optional(4u) : std::nullopt;
    }
    // Records the moment between the fronts and the backs of manual duplex, and so fixes their
    // order in the text.
    bool notify(xpsNotice) override { return note("flip"); }

    int device;
};

// The ticket applies to the whole job, while pageTickets is keyed by page number from 1. The
// expected text is that of a single copy, without the brackets that
// TicketsGiveTheseSidesInEveryCollatedCopy adds.
struct Case {
    const char* name;
    int pages;
    std::string ticket;
    const char* expected;
    int device = kOrdinary;
    std::map<int, std::string> pageTickets = {};
};

// Builds the case's package, processes it with the layout features switched on, and returns the
// calls that the consumer recorded as one line of text.
std::string run(const Case& c, int copies) {
    testPackage job;
    // Collation is asked for in every case, even for one copy, so that several copies arrive as
    // whole documents in a row.
    job.jobTicket(testTicket(c.ticket + testFeature("psk:DocumentCollate", "psk:Collated") +
                             testParameter("psk:DocumentCopiesAllPages", copies)));
    for (int page = 1; page <= c.pages; ++page) {
        // A page is known by the opacity of its one path.
        job.page(testPageMarkup(100, 200,
                                cmnFormat("<Path Opacity='%g' Fill='#000000' Data='M0,0 H9 V9 Z'/>", page / 100.0)),
                 {}, c.pageTickets.contains(page) ? testTicket(c.pageTickets.at(page)) : "");
    }
    testJobRun run(job);
    cfgSettings_t& s = run.config.settings();
    // With these set, the pages are combined and ordered before the consumer sees them. Without
    // featureNUp, for example, four pages for one side would arrive as four sides.
    s.featureBooklet = s.featureDocCollate = s.featureExceptions = s.featureInterleaves = s.featureNUp = true;
    s.featurePageCopyCount = s.featurePageOrder = s.featurePoster = s.featureZelCovers = true;
    Consumer consumer(c.device);
    EXPECT_TRUE(run.package.process(consumer)) << run.log.text();
    return consumer.calls;
}

// A signature of 0 folds the whole document as one. Others are rounded up to full sheets of four
// pages: 7 gives groups of 8, so page 9 starts again at the right of "16+9".
std::string booklet(const char* kind = "psk:Booklet", int signature = 0) {
    return testParameter("psk:Gutter", 0) + testParameter("zel:Signature", signature) +
           testFeature(
               "psk:DocumentBinding", kind,
               testScoredRef("psk:BindingGutter", "psk:Gutter") + testScoredRef("zel:SignaturePages", "zel:Signature"));
}

// The media and the bin are what describeSide() prints as "/Card#2", which tells these sheets from
// the document's own.
std::string sheets(const char* feature, const char* kind) {
    return testFeature(cmnFormat("zel:Document%s", feature), cmnFormat("zel:%s", kind), "",
                       testMediaAndBin("psk:Card", 2));
}

std::string exception(const char* kind, const char* usage, const std::string& pages, const std::string& content) {
    // The parameter is named after the kind, so two exceptions in one ticket need different kinds,
    // as in MediaException1 and MediaException2, or they would share their pages.
    const std::string parameter = cmnFormat("zel:Pages%s", kind);
    return testParameter(parameter, pages) +
           testElement("Feature", cmnFormat("zel:Document%s", kind),
                       testFeature("zel:ExceptionUsage", usage, testScoredRef("zel:Pages", parameter)) + content);
}

// Names a media type but no bin of its own. A "#2" behind "/Red" therefore comes from somewhere
// else, as in the cases with a front cover.
std::string blanks(const char* name, const char* position, const std::string& pages) {
    return exception(name, "zel:SpecifiedPages", pages,
                     testElement("Option", position) + testFeature("zel:MediaType", "psk:Red"));
}

// Each case states the order of sides as text. Booklets, covers, interleaves and blank sheets are
// tested in combination, because each of them changes which page falls on a front.
TEST(xpsLayout, TicketsGiveTheseSidesInEveryCollatedCopy) {
    // In duplex, a sheet whose back has no page gets "_" so that the next page can start on a
    // front. A change of media does this too: "1 _ 2/Red _/Red 3 _".
    const std::string duplex = testFeature("psk:DocumentDuplex", "psk:TwoSidedLongEdge");
    // Turns round the sides and not just the sheets, so the blank back of page 3 comes first: "_ 3
    // 2 1". Forced fronts have no effect here.
    const std::string reverse = testFeature("psk:JobPageOrder", "psk:Reverse");
    // Puts a page on a new sheet in plain duplex, as in "1 _ 2! _". In a booklet it is ignored,
    // since the folding alone decides where a page goes.
    const std::string front = testFeature("psk:PageForceFrontSide", "psk:ForceFrontSide");
    // A page of another size cannot share a sheet with its neighbour. A cover printed on both
    // sides then takes two sheets, each with a blank back on the cover's media, and inserted
    // sheets wait until both are out.
    const std::string a5 = testFeature("psk:PageMediaSize", "psk:ISOA5");
    // Four sheets repeat page 1 as "1 1 1 1", in duplex each with a blank back. A count of 5 makes
    // no poster, and the page prints once.
    const auto poster = [](int count) {
        return testFeature("psk:PagePoster", "", testScored("psk:SheetsPerPage", count));
    };
    // A booklet of 5 is laid out as 8 pages, 8+1 2+7 6+3 4+5, and the missing 6, 7 and 8 are left
    // out: "1 2 3 4+5". A cover printed outside takes the blank inside as a place of its own, so
    // the pages after it fold from 2 on. In manual duplex, the front decides how often a sheet is
    // copied: page 3 with two copies repeats page 4, while two copies of page 2 are ignored behind
    // page 1. Ranges keep the document's order and skip pages beyond its end: "5-9,2" of 6 pages
    // gives 2, 5 and 6.
    const Case cases[] = {
        {"booklet of 5", 5, booklet(), "1 2 3 4+5"},
        {"booklet of 8", 8, booklet(), "8+1 2+7 6+3 4+5"},
        {"booklet of 16", 16, booklet() + duplex, "16+1 2+15 14+3 4+13 12+5 6+11 10+7 8+9"},
        {"signatures", 16, booklet("psk:Booklet", 7), "8+1 2+7 6+3 4+5 16+9 10+15 14+11 12+13"},
        {"Japanese booklet", 4, booklet("zel:JapaneseBooklet"), "1+4 3+2"},
        {"page 1 chooses a booklet's paper, but forces no front",
         4,
         booklet() + duplex,
         "4+1/Red 2+3/Red",
         kOrdinary,
         {{1, front + testFeature("psk:PageMediaType", "psk:Red")}, {4, front}}},
        {"booklet of 1", 1, booklet() + testNUp(4), "1 empty"},
        {"booklet of 8, its cover printed outside", 8, booklet() + duplex + sheets("CoverFront", "PrintFront"),
         "8+1F!/Card#2 _F/Card#2 2 3 7+4 5+6"},
        {"booklet of 5, its cover printed outside", 5, booklet() + duplex + sheets("CoverFront", "PrintFront"),
         "1F!/Card#2 _F/Card#2 5+2 3+4"},
        {"booklet of 1, its cover printed outside", 1, booklet() + duplex + sheets("CoverFront", "PrintFront"),
         "1F!/Card#2 _F/Card#2"},
        {"Japanese booklet, its cover printed inside", 6,
         booklet("zel:JapaneseBooklet") + duplex + sheets("CoverBack", "PrintBack"), "_F!/Card#2 6+1F/Card#2 2+5 4+3"},
        {"booklet with two covers", 8,
         booklet() + duplex + sheets("CoverFront", "PrintBoth") + sheets("CoverBack", "PrintFront"),
         "8+1F!/Card#2 2+7F/Card#2 6+3 4+5"},
        {"signatures in a cover", 12, booklet("psk:Booklet", 4) + duplex + sheets("CoverFront", "PrintBoth"),
         "12+1F!/Card#2 2+11F/Card#2 6+3 4+5 10+7 8+9"},
        {"one-sided booklet with a cover", 8, booklet() + sheets("CoverFront", "PrintFront"),
         "8+1F!/Card#2 2+7 6+3 4+5"},
        {"4-up", 5, testNUp(4), "1+2+3+4 5"},
        {"3-up is 1-up", 2, testNUp(3), "1 2"},
        {"posters", 2, "", "1 1 1 1 2", kOrdinary, {{1, poster(4)}, {2, poster(5)}}},
        {"a poster, duplex", 3, duplex, "1! _ 1! _ 1! _ 1! _ 2! 3", kOrdinary, {{1, poster(4)}}},
        {"a poster before a cover",
         2,
         duplex + sheets("CoverBack", "PrintBack"),
         "1! _ 1! _ 1! _ 1! _ _B!/Card#2 2B/Card#2",
         kOrdinary,
         {{1, poster(4)}}},
        {"a poster at the end, duplex", 2, duplex, "1 _ 2! _ 2! _ 2! _ 2! _", kOrdinary, {{2, poster(4)}}},

        {"front cover", 2, sheets("CoverFront", "PrintFront"), "1F!/Card#2 2"},
        {"front cover, duplex", 2, sheets("CoverFront", "PrintFront") + duplex, "1F!/Card#2 _F/Card#2 2 _"},
        {"inside of a cover", 1, sheets("CoverFront", "PrintBack") + duplex, "_F!/Card#2 1F/Card#2"},
        {"inside of a one-sided cover", 2, sheets("CoverFront", "PrintBack"), "1F!/Card#2 2"},
        {"both sides of one-sided covers", 3, sheets("CoverFront", "PrintBoth") + sheets("CoverBack", "PrintBoth"),
         "1F!/Card#2 2 3B!/Card#2"},
        {"a page too few for the cover", 1, sheets("CoverFront", "PrintBoth") + duplex, "1F!/Card#2 _F/Card#2"},
        {"two printed covers", 6, sheets("CoverFront", "PrintBoth") + sheets("CoverBack", "PrintBoth") + duplex,
         "1F!/Card#2 2F/Card#2 3 4 5B!/Card#2 6B/Card#2"},
        {"a back cover after full sheets", 5, sheets("CoverBack", "PrintFront") + duplex,
         "1 2 3 4 5B!/Card#2 _B/Card#2"},
        {"a back cover after a lone front", 4, sheets("CoverBack", "PrintBack") + duplex,
         "1 2 3 _ _B!/Card#2 4B/Card#2"},
        {"a back cover, reversed", 4, sheets("CoverBack", "PrintFront") + duplex + reverse,
         "_B/Card#2 4B/Card#2 _ 3 2 1"},
        {"one page for two covers", 1, sheets("CoverFront", "PrintFront") + sheets("CoverBack", "PrintBoth") + duplex,
         "1F!/Card#2 _F/Card#2"},
        {"one page between two covers", 1,
         sheets("CoverFront", "BlankCover") + sheets("CoverBack", "BlankCover") + duplex,
         "_F!/Card#2 _F/Card#2 1 _ _B!/Card#2 _B/Card#2"},
        {"two blank covers", 2, sheets("CoverFront", "BlankCover") + sheets("CoverBack", "BlankCover"),
         "_F!/Card#2 1 2 _B!/Card#2"},
        {"a cover is not combined", 4, sheets("CoverFront", "PrintFront") + testNUp(2), "1F!/Card#2 2+3 4"},

        {"blank interleaves", 2, sheets("Interleaves", "BlankInterleaves"), "1 _I!/Card#2 2 _I!/Card#2"},
        {"blank interleaves, duplex", 2, sheets("Interleaves", "BlankInterleaves") + duplex,
         "1 2 _I!/Card#2 _I/Card#2"},
        {"copies, duplex", 2, sheets("Interleaves", "DuplicateInterleaves") + duplex, "1I!/Card#2 2I/Card#2 1 2"},
        {"interleaves after a cover of two sizes",
         4,
         sheets("Interleaves", "BlankInterleaves") + sheets("CoverFront", "PrintBoth") + duplex,
         "1F!/Card#2 _/Card#2 2F/Card#2 _/Card#2 3 4 _I!/Card#2 _I/Card#2",
         kOrdinary,
         {{2, a5}}},
        {"a cover of two sizes on the document's own paper",
         3,
         exception("MediaException1", "zel:NotSpecifiedPages", "9", testMediaAndBin("psk:Card", 2)) +
             sheets("CoverFront", "PrintBoth") + duplex,
         "1F!/Card#2 _/Card#2 2F/Card#2 _/Card#2 3/Card#2 _/Card#2",
         kOrdinary,
         {{2, a5}, {3, a5}}},
        {"covers are not interleaved", 2,
         sheets("Interleaves", "DuplicateInterleaves") + sheets("CoverFront", "PrintFront"), "1F!/Card#2 2I!/Card#2 2"},

        {"duplex", 3, duplex, "1 2 3 _", kLoneFronts},
        {"a lone front", 1, duplex, "1L", kLoneFronts},
        {"forced fronts", 3, duplex, "1 _ 2! _ 3! _", kOrdinary, {{2, front}, {3, front}}},
        {"other media",
         3,
         duplex,
         "1 _ 2/Red _/Red 3 _",
         kOrdinary,
         {{2, testFeature("psk:PageMediaType", "psk:Red")}}},
        {"manual duplex", 5, duplex, "1 3 5 flip 2 4 _", kManual},
        {"manual duplex, reversed", 4, duplex, "3 1 flip 4#4 2#4",
         kManual | kFrontsReversed | kBacksReversed | kBackBin},
        {"manual duplex, copies of pages",
         4,
         duplex,
         "1 3 3 flip 2 4 4",
         kManual,
         {{2, testParameter("psk:PageCopies", 2)}, {3, testParameter("psk:PageCopies", 2)}}},
        {"manual duplex of a lone front", 1, duplex, "1L", kManual | kLoneFronts},
        {"manual duplex of a lone front and its copy", 1, duplex + sheets("Interleaves", "DuplicateInterleaves"),
         "1IL!/Card#2 1L", kManual | kLoneFronts},

        {"reverse", 3, reverse + duplex, "_ 3 2 1"},
        {"reverse lifts forced fronts", 2, reverse + duplex, "_ 2 _ 1", kOrdinary, {{2, front}}},
        {"ranges", 6, testParameter("psk:DocumentPageRanges", "5-9,2") + testNUp(2), "2+5 6"},

        {"media exceptions", 3,
         exception("MediaException1", "zel:OddPages", "", testFeature("zel:MediaType", "psk:Red")) +
             exception("MediaException2", "zel:NotSpecifiedPages", "1 2", testMediaAndBin("psk:Blue", 3)),
         "1/Red 2 3/Blue#3"},
        {"blank sheets", 3,
         blanks("BlankSheetException1", "zel:BeforeExceptionPages", "1,2") +
             blanks("BlankSheetException2", "zel:AfterExceptionPages", "2"),
         "_I!/Red 1 _I!/Red 2 _I!/Red 3"},
        {"no blank sheet for a blank sheet", 2,
         blanks("BlankSheetException1", "zel:AfterExceptionPages", "0 2") +
             blanks("BlankSheetException2", "zel:AfterExceptionPages", "0 2"),
         "1 2 _I!/Red _I!/Red"},
        {"blank sheets between covers", 3,
         blanks("BlankSheetException1", "zel:BeforeExceptionPages", "1,2") + sheets("CoverFront", "PrintFront") +
             sheets("CoverBack", "PrintFront"),
         "_I!/Red#2 1F!/Card#2 _I!/Red 2 3B!/Card#2"},
        {"a blank sheet, duplex", 2, blanks("BlankSheetException1", "zel:AfterExceptionPages", "1") + duplex,
         "1 _ _I!/Red _I/Red 2 _"},
        {"no blank sheet within a cover", 2,
         blanks("BlankSheetException1", "zel:AfterExceptionPages", "1") + sheets("CoverFront", "PrintFront") + duplex,
         "1F!/Card#2 _F/Card#2 _I!/Red#2 _I/Red#2 2 _"},
        {"blank sheets in a booklet", 8,
         blanks("BlankSheetException1", "zel:AfterExceptionPages", "5") +
             blanks("BlankSheetException2", "zel:BeforeExceptionPages", "3") + booklet() + duplex,
         "8+1 2+7 _I!/Red _I/Red _I!/Red _I/Red 6+3 4+5"},
        {"blank sheets around the last page, a cover", 4,
         blanks("BlankSheetException1", "zel:BeforeExceptionPages", "4") +
             blanks("BlankSheetException2", "zel:AfterExceptionPages", "4") + sheets("CoverBack", "PrintFront"),
         "1 2 3 _I!/Red 4B!/Card#2 _I!/Red"},
        {"blank sheets around a cover with two pages", 4,
         blanks("BlankSheetException1", "zel:AfterExceptionPages", "4") +
             blanks("BlankSheetException2", "zel:BeforeExceptionPages", "4") + sheets("CoverBack", "PrintBoth") +
             duplex,
         "1 2 _I!/Red _I/Red 3B!/Card#2 4B/Card#2 _I!/Red _I/Red"},
        {"a blank sheet is not the inside of a cover", 1,
         blanks("BlankSheetException1", "zel:AfterExceptionPages", "1") + sheets("CoverBack", "PrintBoth") + duplex,
         "1B!/Card#2 _B/Card#2 _I!/Red _I/Red"},
        {"a blank sheet, reversed", 2, blanks("BlankSheetException1", "zel:AfterExceptionPages", "1") + reverse,
         "2 _I/Red 1"},
    };
    // Where two media exceptions match a page, the second one wins: page 3 is odd and also outside
    // "1 2", and it comes out as "/Blue#3".
    for (const Case& c : cases) {
        const std::string copy = cmnFormat("( %s ) ", c.expected);
        EXPECT_EQ(run(c, 1), "{ " + copy + "} reset") << c.name;
        // Three copies must repeat the same text. Anything carried over from one copy to the next,
        // such as an open sheet, a pending cover or a count of pages, would change the second or
        // third.
        EXPECT_EQ(run(c, 3), "{ " + copy + copy + copy + "} reset") << c.name;
    }
}

TEST(xpsLayout, ADocumentWithoutPagesInItsRangesIsNotCopied) {
    // The only page lies outside the range of 9. Three copies of the job and of the document would
    // make nine, but with nothing to repeat the document is opened and closed once.
    const std::string ticket =
        testParameter("psk:DocumentPageRanges", "9") + testParameter("psk:JobCopiesAllDocuments", 3) +
        testParameter("psk:DocumentCopiesAllPages", 3) + testFeature("psk:JobCollateAllDocuments", "psk:Collated") +
        testFeature("psk:DocumentCollate", "psk:Collated");
    testJobRun run(testPackage().jobTicket(testTicket(ticket)).page(testPageMarkup(100, 200)));
    // Both collations are carried out here, so that the copies would show as further brackets if
    // they were made.
    run.config.settings().featureJobCollate = run.config.settings().featureDocCollate = true;
    Consumer consumer(kOrdinary);
    EXPECT_TRUE(run.package.process(consumer));
    EXPECT_EQ(consumer.calls, "{ ( ) } reset");
}

TEST(xpsLayout, ABlankBackStaysWithItsFrontWhenTheWholeDocumentForcesFronts) {
    // The front is forced for the whole job and not in a page's ticket, and each page is copied
    // twice. Every copy has to keep its own blank back.
    const std::string ticket = testFeature("psk:DocumentDuplex", "psk:TwoSidedLongEdge") +
                               testFeature("psk:PageForceFrontSide", "psk:ForceFrontSide") +
                               testParameter("psk:PageCopies", 2);
    for (const bool reversed : {false, true}) {
        const std::string order = testFeature("psk:JobPageOrder", reversed ? "psk:Reverse" : "psk:Standard");
        // The page has no path and so reads "empty", which sets it apart from its back "_".
        testJobRun run(testPackage().jobTicket(testTicket(ticket + order)).page(testPageMarkup(100, 200)));
        run.config.settings().featurePageCopyCount = run.config.settings().featurePageOrder = true;
        Consumer consumer(kOrdinary);
        EXPECT_TRUE(run.package.process(consumer));
        // Reversed, each back comes just before its front. Two fronts or two backs in a row would
        // mean that copying had split the sheets.
        EXPECT_EQ(consumer.calls, reversed ? "{ ( _ empty _ empty ) } reset" : "{ ( empty _ empty _ ) } reset");
    }
}

}  // namespace
