/*
 * Builds small packages in memory, runs them through xpsPackage::process and compares the trace
 * that a testConsumer keeps of its callbacks. In a trace, braces enclose a pass over the job and
 * parentheses a document; a page shows as its width or as what describe returns. An x with a
 * number is a copy count left to the device, reset ends a job that succeeded, and close one that
 * failed or was cancelled. Several later cases write parts to a memory stream, close the archive
 * and read the bytes back through a second run.
 */
#include <gmock/gmock.h>

#include "common/stream/cmnStreamMem.h"
#include "pipeline/parts/xpsDiscard.h"
#include "pipeline/parts/xpsDocument.h"
#include "printticket/ptTicket.h"
#include "support/basic/testFolders.h"
#include "support/job/testJobRun.h"
#include "support/job/testTicket.h"
#include "support/package/testTrickleStream.h"
#include "xaml/xamlFixedPage.h"
#include "xaml/xpsResourceDict.h"

namespace {

using testing::HasSubstr;

const std::string kXps = "xmlns='http://schemas.microsoft.com/xps/2005/06'";

// Pages are told apart by their width.
std::string numbered(int number, std::string_view content = {}) { return testPageMarkup(number, 100, content); }

// Page numbers run on across documents, so {2, 1} gives pages 1 and 2 in the first document and 3
// in the second. An empty string leaves the job without a ticket, which differs from passing
// testTicket("").
testPackage jobOf(const std::vector<int>& pagesPerDocument, const std::string& ticket = {}) {
    testPackage job;
    if (!ticket.empty()) {
        job.jobTicket(testTicket(ticket));
    }
    int number = 0;
    for (const int pages : pagesPerDocument) {
        job.document();
        for (int i = 0; i < pages; ++i) {
            job.page(numbered(++number));
        }
    }
    return job;
}

// With these on, the package repeats the pages itself; with them off, the count is passed on. So
// jobTwice for pages 1 and 2 gives 1 1 2 2 here, but (x2 1 2 ) without the flags.
void copyFeaturesOn(cfgSettings_t& s) {
    s.featureJobCollate = s.featureJobCopyCount = s.featureDocCollate = s.featureDocCopyCount = s.featurePageCopyCount =
        true;
}

// Job and document counts multiply, and uncollated copies can end up on the pages: two times two
// gives 1x4 2x4. On duplex sheets page copies repeat a pair of sides, 1 2 1 2, so that a sheet
// stays whole. A count of 0 or -3 is taken as one copy.
TEST(xpsPackage, SharesCopiesOutBetweenItselfAndTheDevice) {
    const std::string jobTwice = testParameter("psk:JobCopiesAllDocuments", 2);
    const std::string documentTwice = testParameter("psk:DocumentCopiesAllPages", 2);
    const std::string jobCollated = testFeature("psk:JobCollateAllDocuments", "psk:Collated");
    const std::string documentCollated = testFeature("psk:DocumentCollate", "psk:Collated");
    const auto allButPages = [](cfgSettings_t& s) {
        copyFeaturesOn(s);
        s.featurePageCopyCount = false;
    };
    const auto allButDocCollate = [](cfgSettings_t& s) {
        copyFeaturesOn(s);
        s.featureDocCollate = false;
    };
    const auto none = [](cfgSettings_t&) {};
    const struct {
        std::string ticket;
        std::vector<int> documents;
        // A plain function pointer, so the lambdas above must not capture anything.
        void (*configure)(cfgSettings_t&);
        // Lets a document of one page count as needing no collation: its copies then follow one
        // another inside it, as 1 1, or become a page count, as 3x2.
        bool smartCollate;
        const char* expected;
    } cases[] = {
        {"", {2, 1}, none, false, "{ ( 1 2 ) ( 3 ) }"},
        {jobTwice + jobCollated, {2, 1}, copyFeaturesOn, false, "{ ( 1 2 ) ( 3 ) ( 1 2 ) ( 3 ) }"},
        {jobTwice + jobCollated, {2}, none, false, "{x2 ( 1 2 ) }"},
        {jobTwice, {2}, none, false, "{ (x2 1 2 ) }"},
        {jobTwice, {2}, copyFeaturesOn, false, "{ ( 1 1 2 2 ) }"},
        {jobTwice + documentTwice, {2}, allButPages, false, "{ ( 1x4 2x4 ) }"},
        {documentTwice + documentCollated, {2, 1}, copyFeaturesOn, false, "{ ( 1 2 ) ( 1 2 ) ( 3 ) ( 3 ) }"},
        {documentTwice + documentCollated, {2, 1}, allButPages, true, "{ ( 1 2 ) ( 1 2 ) ( 3x2 ) }"},
        {documentTwice + documentCollated, {2}, allButDocCollate, false, "{ (x2 1 2 ) }"},
        {documentTwice + jobCollated, {2, 1}, copyFeaturesOn, false, "{ ( 1 2 ) ( 1 2 ) ( 3 ) ( 3 ) }"},
        {documentTwice + documentCollated + testFeature("psk:JobCollateAllDocuments", "psk:Uncollated"),
         {2},
         copyFeaturesOn,
         false,
         "{ ( 1 1 2 2 ) }"},
        {jobTwice + jobCollated, {1}, copyFeaturesOn, true, "{ ( 1 1 ) }"},
        {jobTwice + jobCollated, {2}, copyFeaturesOn, true, "{ ( 1 2 ) ( 1 2 ) }"},
        {documentTwice + documentCollated + testFeature("psk:DocumentDuplex", "psk:TwoSidedLongEdge") +
             testFeature("psk:PageForceFrontSide", "psk:ForceFrontSide"),
         {1},
         copyFeaturesOn,
         true,
         "{ ( 1 1 1 1 ) }"},
        {testParameter("psk:PageCopies", 2) + testFeature("psk:DocumentDuplex", "psk:TwoSidedLongEdge") +
             testFeature("psk:PageMediaSize", "psk:ISOA4"),
         {4},
         copyFeaturesOn,
         false,
         "{ ( 1 2 1 2 3 4 3 4 ) }"},
        {testParameter("psk:DocumentCopiesAllPages", -3), {1}, copyFeaturesOn, false, "{ ( 1 ) }"},
        {testParameter("psk:DocumentCopiesAllPages", 0) + jobTwice + documentCollated,
         {2},
         copyFeaturesOn,
         false,
         "{ ( 1 2 ) ( 1 2 ) }"},
    };
    for (const auto& c : cases) {
        testJobRun run(jobOf(c.documents, c.ticket));
        c.configure(run.config.settings());
        testConsumer consumer;
        consumer.smartCollate = c.smartCollate;
        EXPECT_TRUE(run.package.process(consumer)) << run.log.text();
        EXPECT_EQ(consumer.calls, c.expected + std::string(" reset")) << c.ticket;
    }
}

TEST(xpsPackage, AnOverflowingCopyCountFailsTheJob) {
    // 65536 times 65536 is 2 to the power 32, one more than 32 bits can hold, and would wrap round
    // to 0. The trace shows that the product is refused after the job has begun but before a
    // document has.
    testJobRun run(jobOf(
        {1}, testParameter("psk:JobCopiesAllDocuments", 65536) + testParameter("psk:DocumentCopiesAllPages", 65536)));
    testConsumer consumer;
    EXPECT_FALSE(run.package.process(consumer));
    EXPECT_EQ(consumer.calls, "{ close");
    EXPECT_THAT(run.log.text(), HasSubstr("Too many copies"));
}

// Job collation makes a second pass over the 300 pages, which has to show the same counts, 1x2 up
// to 300x301, even though tickets are let go on the way. One ticket left behind per page and pass
// would already make 600, hence the bound.
TEST(xpsPackage, TheTicketsOfPrintedPagesAreLetGo) {
    testPackage job;
    job.jobTicket(testTicket(testParameter("psk:JobCopiesAllDocuments", 2) +
                             testFeature("psk:JobCollateAllDocuments", "psk:Collated") +
                             testFeature("psk:PageWatermark", "psk:Text", "")));
    std::string pages;
    for (int number = 1; number <= 300; ++number) {
        job.page(numbered(number), {}, testTicket(testParameter("psk:PageCopies", number + 1)));
        pages += cmnFormat("%dx%d ", number, number + 1);
    }
    testJobRun run(job);
    cfgSettings_t& settings = run.config.settings();
    settings.featureJobCollate = settings.featureJobCopyCount = settings.featureWatermarks = true;
    testConsumer consumer;
    EXPECT_TRUE(run.package.process(consumer)) << run.log.text();
    EXPECT_EQ(consumer.calls, cmnFormat("{ ( %s) ( %s) } reset", pages, pages));
    EXPECT_LT(run.cache.partsOf(opcPartType_t::PrintTicket).size(), 600u);
}

TEST(xpsPackage, ASingleNUpLayoutKeepsThePaperOfAPageThatIsLetGo) {
    testPackage job;
    job.jobTicket(testTicket(testNUp(2)));
    std::string sheets;
    // Two pages share a sheet, so 300 of them give 150. The pages ask for 2 up to 301 copies, yet
    // each sheet is expected with 2, the count of the first page, because the single layout is
    // settled there.
    for (int number = 1; number <= 300; ++number) {
        job.page(numbered(100), {}, testTicket(testParameter("psk:PageCopies", number + 1)));
        sheets += number % 2 == 0 ? "100x2 " : "";
    }
    testJobRun run(job);
    run.config.settings().featureNUp = run.config.settings().nupSingleLayout = true;
    testConsumer consumer;
    EXPECT_TRUE(run.package.process(consumer)) << run.log.text();
    EXPECT_EQ(consumer.calls, "{ ( " + sheets + ") } reset");
}

TEST(xpsPackage, RunsAgainAsOftenAsTheConsumerAsks) {
    testJobRun run(jobOf({1, 1}));
    testConsumer consumer;
    // Redrives come on top of the first pass, so 2 gives three passes with one reset at the very
    // end.
    consumer.redrives = 2;
    EXPECT_TRUE(run.package.process(consumer)) << run.log.text();
    EXPECT_EQ(consumer.calls, "{ ( 1 ) ( 2 ) } { ( 1 ) ( 2 ) } { ( 1 ) ( 2 ) } reset");
}

TEST(xpsPackage, TheOverrideTicketWinsAndTheJobsOwnCanBeIgnored) {
    const testFolder folder;
    const cmnString path = palToUtf16(folder.write("ticket.xml", testTicket(testParameter("psk:PageCopies", 2))));
    testPackage job;
    job.jobTicket(testTicket(testParameter("psk:DocumentCopiesAllPages", 2)));
    job.page(numbered(1), {}, testTicket(testParameter("psk:PageCopies", 5)));
    for (const bool ignore : {false, true}) {
        cfgEnvironment_t environment{.caller = {.overrideTicket = path.c_str()}};
        environment.caller.flags.set(cfgCallerFlag::IgnorePartTickets, ignore);
        testJobRun run(job, environment);
        copyFeaturesOn(run.config.settings());
        testConsumer consumer;
        EXPECT_TRUE(run.package.process(consumer)) << run.log.text();
        // Copies multiply across levels: the override's 2 replaces the page's 5 and meets the job
        // ticket's 2, which gives 4. With the package's own tickets ignored, just the override's 2
        // is left.
        EXPECT_EQ(consumer.calls, ignore ? "{ ( 1 1 ) } reset" : "{ ( 1 1 1 1 ) } reset");
    }
}

TEST(xpsPackage, TheDeviceGetsTheOverrideToo) {
    const testFolder folder;
    const cmnString path =
        palToUtf16(folder.write("ticket.xml", testTicket(testResolution(72) + testNUp(2) +
                                                         testFeature("psk:PageOrientation", "psk:Portrait"))));
    // The same 24 stands at job, document and page level, so a 72 in the trace shows that the
    // override has reached that level.
    const std::string own = testTicket(testResolution(24));
    testPackage job;
    job.jobTicket(own).document(own).page(numbered(1), {}, own).page(numbered(2), {}, own);
    testJobRun run(job, {.caller = {.overrideTicket = path.c_str()}});
    run.config.settings().featureNUp = run.config.settings().documentRelationSearch = true;
    // The document belongs to the parameter, so its ticket is read before the callback returns.
    struct : testConsumer {
        bool documentBegin(std::unique_ptr<xpsDocument> document) override {
            return note(cmnFormat("( %d", document->ticket()->getPageResolution()->x));
        }
    } consumer;
    // A sheet that layout has turned stays so.
    consumer.describe = [](xpsPage& page) {
        return cmnFormat("%d %u", page.ticket()->getPageResolution()->x, *page.ticket()->getPageOrientation());
    };
    EXPECT_TRUE(run.package.process(consumer)) << run.log.text();
    // Two pages at 2-up make a single sheet: 72 for the document, then 72 and the orientation for
    // that sheet.
    EXPECT_EQ(consumer.calls, "{ ( 72 72 1 ) } reset");
}

// The range 2-3 would leave out the only page, and the two copies would show as x2, so a plain ( 1
// ) proves that neither was taken over. The resolution was: 72 instead of the job's 24.
TEST(xpsPackage, AnErrorPageTakesOnlyTheDeviceSettingsOfTheOverride) {
    const testFolder folder;
    const cmnString path = palToUtf16(
        folder.write("ticket.xml", testTicket(testResolution(72) + testParameter("psk:DocumentPageRanges", "2-3") +
                                              testParameter("psk:DocumentCopiesAllPages", 2) + testNUp(2))));
    testJobRun run(jobOf({1}, testResolution(24)), {.caller = {.overrideTicket = path.c_str()}});
    run.package.errorPageSet();
    struct : testConsumer {
        bool jobBegin(std::unique_ptr<xpsDocumentSeq> sequence) override {
            return note(cmnFormat("{ %d", sequence->ticket()->getPageResolution()->x));
        }
    } consumer;
    EXPECT_TRUE(run.package.process(consumer)) << run.log.text();
    EXPECT_EQ(consumer.calls, "{ 72 ( 1 ) } reset");
}

TEST(xpsPackage, ACancelEndsTheJobWithoutAnEvent) {
    testJobRun run(jobOf({3}));
    testConsumer consumer;
    // Called while a page is being delivered, so the cancel lands in the middle of a document.
    // That page is still noted, pages 2 and 3 do not follow, and neither closing bracket is sent.
    // The empty log tells a cancel from a failure.
    consumer.describe = [&](xpsPage&) {
        run.progress.cancel();
        return "page";
    };
    EXPECT_FALSE(run.package.process(consumer));
    EXPECT_EQ(consumer.calls, "{ ( page close");
    EXPECT_EQ(run.log.text(), "");
}

TEST(xpsPackage, TheFirstPageOfAnInterleavedSpoolPrintsBeforeTheRestIsRead) {
    // Stored without compression, so that the 50000 spaces on a page take up as many bytes in the
    // spool and a read position can be turned into a page number.
    testPackage job({.deflate = false});
    job.interleaved().jobTicket(testTicket(""));
    for (int number = 1; number <= 3; ++number) {
        job.page(numbered(number, std::string(50000, ' ')), {}, testTicket(""));
    }
    const auto spool = std::make_shared<testTrickleStream>(job.bytes(), testTrickleStream::Options{.chunk = 100});
    testJobRun run(spool);
    testConsumer consumer;
    // Integer division gives 1 as long as fewer than 100000 bytes have been read, so 1 2 3 means
    // that a page is handed on before the next is taken in. Reading to the end first would give 3
    // 3 3.
    consumer.describe = [&](xpsPage&) { return cmnFormat("%u", spool->furthest() / 50000); };
    EXPECT_TRUE(run.package.process(consumer)) << run.log.text();
    EXPECT_EQ(consumer.calls, "{ ( 1 2 3 ) } reset");
}

// A package whose structure is spelt out.
struct Structure {
    std::string sequence = "<DocumentReference Source='d.fdoc'/>";
    std::string document = "<PageContent Source='p.fpage'/>";
    std::vector<testRelationship> sequenceRelations, pageRelations;
    const char* expected;
};

TEST(xpsPackage, BrokenStructureIsNamed) {
    // Part names are compared without regard to case, so p.fpage and /P.FPAGE count as the same
    // page twice. /t.xml exists in the package, so naming it twice tests the surplus ticket;
    // /absent.xml stands for the missing one.
    const Structure cases[] = {
        {.sequence = "", .expected = "/s.fdseq: Document sequence must contain nonzero number of fixed documents"},
        {.sequence = "<DocumentReference Source='p.fpage'/>",
         .expected = "DocumentReference part is not a fixed document type"},
        {.sequence = "<DocumentReference Source='x.fdoc'/>",
         .expected = "Failed to locate FixedDocument part; uri: /x.fdoc"},
        {.document = "", .expected = "/d.fdoc: Fixed document must contain nonzero number of fixed pages"},
        {.document = "<PageContent/>",
         .expected = "/d.fdoc[1]: Could not find Source attribute in PageContent element"},
        {.document = "<PageContent Source='p.fpage'/><PageContent Source='/P.FPAGE'/>",
         .expected = "FixedPage referenced multiple times"},
        {.document = "<PageContent Source='p.fpage' xml:space='preserve'/>", .expected = "[M2.75]"},
        {.document = "<PageContent Source='x.fpage'/>", .expected = "Could not open page markup part; uri: /x.fpage"},
        {.sequenceRelations = {{kOpcRelationPrintTicket, "/t.xml"}, {kOpcRelationPrintTicket, "/t.xml"}},
         .expected = "Sequence has existing ticket"},
        {.sequenceRelations = {{kOpcRelationPrintTicket, "/absent.xml"}},
         .expected = "Failed to digest print ticket; uri: /absent.xml"},
        {.pageRelations = {{kOpcRelationPrintTicket, "/d.fdoc"}}, .expected = "[M2.10b]"},
        {.pageRelations = {{kOpcRelationPrintTicket, "/absent.xml"}},
         .expected = "/p.fpage: Failed to digest print ticket; uri: /absent.xml"},
        {.pageRelations = {{kOpcRelationRequiredResource, "/d.fdoc"}},
         .expected = "Could not reference resource; uri: /d.fdoc"},
        {.pageRelations = {{kOpcRelationThumbnail, "/t.xml"}}, .expected = "[M2.37a]"},
    };
    for (const Structure& c : cases) {
        testPackage job;
        job.relationships("/", {{kOpcRelationStartPart, "/s.fdseq"}})
            .part("/s.fdseq", "<FixedDocumentSequence " + kXps + ">" + c.sequence + "</FixedDocumentSequence>")
            .relationships("/s.fdseq", c.sequenceRelations)
            .part("/d.fdoc", "<FixedDocument " + kXps + ">" + c.document + "</FixedDocument>")
            .part("/p.fpage", numbered(1))
            .relationships("/p.fpage", c.pageRelations)
            .part("/t.xml", testTicket(""));
        testJobRun run(job);
        testConsumer consumer;
        EXPECT_FALSE(run.package.process(consumer)) << c.expected;
        EXPECT_THAT(run.log.text(), HasSubstr(c.expected));
        // Cases may break off at different depths, so only the end of the trace is compared.
        EXPECT_TRUE(consumer.calls.ends_with("close"));
    }
}

TEST(xpsDiscard, DropsAResourceOnceAtItsSentinelAndSkipsWhatIsNotCached) {
    // The dictionary is listed twice, under names that differ only in case, so the second entry
    // has to be harmless once the first has dropped it.
    testPackage job;
    job.rootRelationship({kOpcRelationDiscardControl, "/discard.dc"})
        .part("/discard.dc",
              "<DiscardControl xmlns='http://schemas.microsoft.com/xps/2005/06/discard-control'>"
              "<Discard SentinelPage='/Documents/1/Pages/3.fpage' Target='/Documents/1/Pages/1.fpage'/>"
              "<Discard SentinelPage='/Documents/1/Pages/3.fpage' Target='/r.dict'/>"
              "<Discard SentinelPage='/Documents/1/Pages/3.fpage' Target='/R.dict'/></DiscardControl>")
        .part("/r.dict", "<ResourceDictionary " + kXps + "/>");
    job.page(numbered(1), {"/r.dict"}).page(numbered(2)).page(numbered(3));
    // Collated copies need it until the last of them.
    const std::pair<std::string, const char*> cases[] = {
        {"", "{ ( kept kept gone ) } reset"},
        {testParameter("psk:JobCopiesAllDocuments", 2) + testFeature("psk:JobCollateAllDocuments", "psk:Collated"),
         "{ ( kept kept kept ) ( kept kept gone ) } reset"},
        {testParameter("psk:DocumentCopiesAllPages", 2) + testFeature("psk:DocumentCollate", "psk:Collated"),
         "{ ( kept kept kept ) ( kept kept gone ) } reset"},
    };
    for (const auto& [ticket, expected] : cases) {
        // jobTicket changes the package it is called on, so each case starts from a copy.
        testPackage copies = job;
        testJobRun run(copies.jobTicket(testTicket(ticket)));
        copyFeaturesOn(run.config.settings());
        run.config.settings().obeyDiscards = true;
        testConsumer consumer;
        // Looks in the archive at the moment a page is delivered. Finding the part gone on page 3
        // shows that a discard is carried out before its sentinel page reaches the consumer; with
        // two collated copies that is page 3 of the second round.
        consumer.describe = [&](xpsPage&) { return run.archive.partExists(u"/r.dict") ? "kept" : "gone"; };
        EXPECT_TRUE(run.package.process(consumer)) << run.log.text();
        EXPECT_EQ(consumer.calls, expected);
    }
}

TEST(xpsDiscard, IsWrittenPageByPage) {
    const auto written = std::make_shared<cmnStreamVector>();
    {
        testJobRun target(written, opcZipMode::Write);
        xpsDiscard part(u"/discard.dc", target.package);
        opcPart pages[] = {{u"/1.fpage", opcPartType_t::FixedPage, target.package},
                           {u"/2.fpage", opcPartType_t::FixedPage, target.package}};
        opcPart fonts[] = {{u"/a.ttf", opcPartType_t::Font, target.package},
                           {u"/b.ttf", opcPartType_t::Font, target.package},
                           {u"/c.ttf", opcPartType_t::Font, target.package}};
        // Resources are collected first and get their sentinel when write is called, so a.ttf and
        // b.ttf both end up under /1.fpage.
        ASSERT_TRUE(part.relatedAdd(fonts[0]) && part.relatedAdd(fonts[1]));
        part.sentinelPageSet(&pages[0]);
        ASSERT_TRUE(part.write(target.package)) << target.log.text();
        EXPECT_EQ(fonts[0].references(), 0u);
        // Nothing is pending here, so the repeated write adds no entry: the markup below lists
        // a.ttf and b.ttf once.
        ASSERT_TRUE(part.write(target.package) && part.relatedAdd(fonts[2]));
        part.sentinelPageSet(&pages[1]);
        // The Written flag is checked after complete, because a write may still be followed by
        // further entries.
        ASSERT_TRUE(part.write(target.package) && part.complete()) << target.log.text();
        EXPECT_TRUE(part.hasFlag(opcPartFlags::Written));
        ASSERT_TRUE(target.archive.close());
    }
    testJobRun run(std::make_shared<cmnStreamMem>(written->bytes()));
    xpsDiscard part(u"/discard.dc", run.package);
    std::string markup(part.getSize(), ' ');
    ASSERT_TRUE(part.readData(uint32_t(markup.size()), markup.data()));
    EXPECT_EQ(
        markup,
        "<DiscardControl xmlns=\"http://schemas.microsoft.com/xps/2005/06/discard-control\">"
        "<Discard SentinelPage=\"/1.fpage\" Target=\"/a.ttf\" /><Discard SentinelPage=\"/1.fpage\" Target=\"/b.ttf\" />"
        "<Discard SentinelPage=\"/2.fpage\" Target=\"/c.ttf\" /></DiscardControl>");
}

TEST(xpsPage, MergedPagesLoadTheirOwnPartsAndKeepOnlyTheResourcesInUse) {
    const std::string dictionary = "<ResourceDictionary " + kXps + "/>";
    testPackage job;
    job.part("/Documents/2/Pages/used.dict", dictionary).part("/unused.dict", dictionary);
    job.page(numbered(1, "<Canvas/>"), {"/unused.dict"}).document();
    // The source is relative and both pages are called 1.fpage, so it resolves to the right part
    // only against the second page's own folder, /Documents/2/Pages.
    job.page(numbered(2, "<FixedPage.Resources><ResourceDictionary Source='used.dict'/></FixedPage.Resources>"),
             {"/Documents/2/Pages/used.dict"});
    testJobRun run(job);
    // The size is given upright and Landscape swaps it, which is why the width is 200 below.
    xpsPage sheet({100, 200}, cfgOrientation::Landscape, nullptr, run.package);
    for (const cmnStringView name : {u"/Documents/1/Pages/1.fpage", u"/Documents/2/Pages/1.fpage"}) {
        // The page is destroyed at the end of each turn, so the sheet has to take over what it
        // needs during the merge.
        xpsPage page(name, run.package);
        ASSERT_TRUE(page.digest() && page.xamlLoad(true) && sheet.contentsMerge(page)) << run.log.text();
    }
    ASSERT_TRUE(sheet.xamlLoad(false)) << run.log.text();
    EXPECT_EQ(sheet.root().width(), 200);
    EXPECT_EQ(sheet.root().firstChild()->firstChild()->type(), xamlNodeType::Canvas);
    // Entries without a resource in use show as null instead of being taken out, so code that
    // walks related() has to expect null.
    EXPECT_THAT(sheet.related(),
                testing::ElementsAre(nullptr, nullptr, run.cache.find(u"/Documents/2/Pages/used.dict")));
}

TEST(xpsResourceDict, IsWrittenOnceAndReadsBack) {
    const auto written = std::make_shared<cmnStreamVector>();
    {
        testJobRun source(testPackage().part(
            "/r.dict", "<ResourceDictionary " + kXps +
                           " xmlns:x='http://schemas.microsoft.com/xps/2005/06/resourcedictionary-key'>"
                           "<SolidColorBrush x:Key='ink' Color='#FF0000'/></ResourceDictionary>"));
        testJobRun target(written, opcZipMode::Write);
        xpsResourceDict part(u"/r.dict", source.package);
        // There is nothing to write until digest has read the dictionary, so write reports
        // failure. Repeating it after a success is allowed.
        EXPECT_FALSE(part.write(target.package));
        ASSERT_TRUE(part.digest() && part.write(target.package) && part.write(target.package)) << target.log.text();
        ASSERT_TRUE(target.archive.close());
    }
    testJobRun run(std::make_shared<cmnStreamMem>(written->bytes()));
    xpsResourceDict part(u"/r.dict", run.package);
    ASSERT_TRUE(part.digest()) << run.log.text();
    EXPECT_TRUE(part.dictionary()->lookup(u"ink"));
}

TEST(xpsDocument, CanBeWrittenWhilePagesAreStillBeingAdded) {
    const auto written = std::make_shared<cmnStreamVector>();
    {
        testJobRun target(written, opcZipMode::Write);
        auto sequence = std::make_unique<xpsDocumentSeq>(u"/s.fdseq", target.package);
        xpsDocument document(u"/d.fdoc", target.package);
        // The sequence takes ownership of what it is given, so it gets a second object of the same
        // name, while document stays here to receive the pages.
        ASSERT_TRUE(sequence->documentAdd(std::make_unique<xpsDocument>(document.name(), target.package)));
        // The sequence is complete before it is written, whereas document is written without pages
        // and stays open for more.
        ASSERT_TRUE(sequence->complete() && sequence->write(target.package) && document.write(target.package));
        for (uint32_t number = 1; number <= 2; ++number) {
            auto page = std::make_unique<xpsPage>(cmnPoint_t{float(number), 9}, cfgOrientation::Portrait, nullptr,
                                                  target.package);
            page->nameSet(page->nameMake(number));
            // The page is written first, because the move into pageAdd leaves the pointer empty.
            ASSERT_TRUE(page->write(target.package) && document.pageAdd(std::move(page)));
        }
        target.package.root().startPartSet(std::move(sequence));
        ASSERT_TRUE(document.complete() && target.package.root().write(target.package));
        ASSERT_TRUE(target.package.contentTypes().addStandardDefaults() &&
                    target.package.contentTypes().write(target.package));
        // A zip archive is opened through the directory at its end, so the bytes are of use only
        // after close.
        ASSERT_TRUE(target.archive.close());
    }
    // Pieces are numbered from 0: the first write, the two pages and complete make four, so the
    // last is [3]. The name can be found in the raw bytes because zip does not compress entry
    // names.
    EXPECT_THAT(testText(written->bytes()), HasSubstr("d.fdoc/[3].last.piece"));
    testJobRun run(std::make_shared<cmnStreamMem>(written->bytes()));
    testConsumer consumer;
    EXPECT_TRUE(run.package.process(consumer)) << run.log.text();
    EXPECT_EQ(consumer.calls, "{ ( 1 2 ) } reset");
}

}  // namespace
