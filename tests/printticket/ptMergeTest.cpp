/*
 * Merges print tickets of job, document and page, filters them for the device and changes them
 * through setters, then compares what would be written with expected text. Tickets are composed as
 * markup by the small helpers and parsed by the fixture's read; merge and deviceFilter hand back
 * tickets that can be compared by address, which is how the tests see that an earlier result was
 * used again. The fixture's cache, settings and package are shared by the tickets of a test, so a
 * setting changed halfway holds for the lines after it.
 */
#include "printticket/features/ptDocumentException.h"
#include "ptTestTickets.h"

namespace {

// The gutter is given as the name of a parameter, and a ticket that refers to a parameter it does
// not have cannot be read, so callers add that parameter themselves.
std::string binding(std::string_view name, std::string_view kind, std::string_view gutter) {
    return testFeature(name, kind, testScoredRef("psk:BindingGutter", gutter));
}

std::string scaling() {
    return testFeature("psk:PageScaling", "psk:CustomSquare", testScoredRef("psk:Scale", "psk:PageScale"),
                       testFeature("psk:ScaleOffsetAlignment", "psk:TopLeft"));
}

// The number goes into the feature's name and into its media and bin, so a merged ticket shows
// which exception it got.
std::string exception(int number) {
    return testElement("Feature", cmnFormat("zel:DocumentMediaException%d", number),
                       testFeature("zel:ExceptionUsage", "zel:OddPages") + testMediaAndBin("psk:Bond", number));
}

// A failed merge is reported but does not stop the test; the caller then gets the null pointer
// that merge left.
ptTicket* merged(ptTicket* parent, ptTicket* child) {
    ptTicket* result = nullptr;
    EXPECT_TRUE(ptTicket::merge(parent, child, result));
    return result;
}

TEST_F(ptTicketTest, MergesJobDocumentAndPage) {
    // This job-wide choice also settles the document's own psk:DocumentDuplex, which is absent
    // from the merged ticket expected below.
    const std::string oneSided = testFeature("psk:JobDuplexAllDocumentsContiguously", "psk:OneSided");
    const std::string collated = testFeature("psk:DocumentCollate", "psk:Collated");
    const auto orientation = [](const char* option) { return testFeature("psk:PageOrientation", option); };
    const auto vendor = [](const char* option) { return testFeature("zel:PageVendor", option); };

    ptTicket* job = read(testParameter("psk:JobCopiesAllDocuments", 2) + testParameter("psk:PageScale", 50) +
                         scaling() + oneSided + orientation("psk:Portrait") + vendor("zel:A") + exception(1));
    ptTicket* document =
        read(testParameter("psk:JobCopiesAllDocuments", 9) + collated + vendor("zel:B") + exception(3) + exception(2) +
                 testFeature("psk:DocumentDuplex", "psk:TwoSidedLongEdge"),
             ptTicketScope::Document);
    // The page may restate its own scale and orientation, but psk:DocumentCollate is not a page's
    // to set, so the document's value stays.
    ptTicket* page = read(testParameter("psk:PageScale", 75) + orientation("psk:Landscape") +
                              testFeature("psk:DocumentCollate", "psk:Uncollated"),
                          ptTicketScope::Page);

    // Each level overrides the one above it within its own scope. The scale is the page's 75, and
    // the job's scaling feature now refers to that value; the vendor option is the document's B.
    // The copies stay at the job's 2, since a document cannot change a parameter of the job's.
    // Exceptions are replaced as a group: the document's 3 and 2 push out the job's 1 and keep
    // their order.
    ptTicket* effective = merged(merged(job, document), page);
    expectWritten(effective, testParameter("psk:PageScale", 75) + vendor("zel:B") +
                                 testParameter("psk:JobCopiesAllDocuments", 2) + collated + oneSided +
                                 orientation("psk:Landscape") + scaling() + exception(3) + exception(2));
    // The same tickets merged again give the same object, not an equal copy.
    EXPECT_EQ(merged(merged(job, document), page), effective);
    // A page without exceptions leaves the job's in force.
    EXPECT_EQ(merged(job, page)->exceptions().size(), 1u);
    // With one side missing, or both sides the same, the ticket itself is returned and nothing new
    // is built.
    EXPECT_EQ(merged(job, nullptr), job);
    EXPECT_EQ(merged(nullptr, page), page);
    EXPECT_EQ(merged(job, job), job);

    // A parameter of the job's does not count in a ticket of page scope, so the reference to it
    // leads nowhere and the read fails.
    EXPECT_EQ(
        read(testParameter("psk:JobScale", 1) + testFeature("psk:PageAny", "", testScoredRef("psk:A", "psk:JobScale")),
             ptTicketScope::Page),
        nullptr);
}

TEST_F(ptTicketTest, WhatAPageSaysOfAFeatureHidesTheJobsInEitherForm) {
    const std::string typed = testFeature("psk:PageMirrorImage", "psk:MirrorImageWidth");
    // An option the reader does not know leaves the feature untyped, yet it must still meet the
    // typed form of the same feature in a merge.
    const std::string foreign = testFeature("psk:PageMirrorImage", "zel:Diagonal");
    expectWritten(merged(read(typed), read(foreign, ptTicketScope::Page)), foreign);
    expectWritten(merged(read(foreign), read(typed, ptTicketScope::Page)), typed);
    settings.settings().featureMirrorImage = true;
    // The page's feature is filtered out before the merge but still hides the job's. Otherwise the
    // device would get zel:Diagonal on a page that had asked for something else.
    expectWritten(merged(read(foreign), read(typed, ptTicketScope::Page)->deviceFilter(settings)), "");
}

TEST_F(ptTicketTest, AParameterRestatedWithAnotherTypeFailsTheMerge) {
    ptTicket* job = read(testParameter("psk:PageScale", 50) + scaling());
    const size_t parts = cache.size();
    for (const std::string& parameter :
         {testParameter("psk:PageScale", "half"), testElement("ParameterInit", "psk:PageScale")}) {
        // Starts as a valid ticket to show that a failed merge overwrites it with null.
        ptTicket* result = job;
        EXPECT_FALSE(ptTicket::merge(job, read(parameter), result));
        EXPECT_EQ(result, nullptr);
    }
    // The two are the tickets read in the loop; the failed merges add nothing to the cache.
    EXPECT_EQ(cache.size(), parts + 2) << "no half-made ticket stays";
}

TEST_F(ptTicketTest, TheDeviceGetsWhatTheFilterDoesNotDoItself) {
    const std::string gutters = testParameter("psk:DocumentGutter", 100) + testParameter("psk:JobGutter", 200);
    const std::string stitched = binding("psk:JobBindAllDocuments", "psk:EdgeStitchTop", "psk:JobGutter");
    const std::string landscape = testFeature("psk:PageOrientation", "psk:Landscape");
    const std::string mirror = testFeature("psk:PageMirrorImage", "psk:MirrorImageWidth");
    const std::string counter = testFeature("zel:PageVendor", "", testScoredRef("zel:Count", "psk:PageCopies"));
    const std::string ranges = testParameter("psk:DocumentPageRanges", "2");
    const std::string content = gutters + testParameter("psk:PageScale", 50) + testParameter("psk:PageCopies", 3) +
                                counter + binding("psk:DocumentBinding", "psk:BindLeft", "psk:DocumentGutter") +
                                stitched + landscape + scaling() + mirror + exception(1);
    // The page ranges are left out for the device even with no feature switched on; the rest of
    // the content passes unchanged.
    ptTicket* untouched = read(ranges + content);
    ptTicket* device = untouched->deviceFilter(settings);
    expectWritten(device, content);

    cfgSettings_t& s = settings.settings();
    s.featureBindingShift = s.featureBooklet = s.featureScaling = s.featurePageCopyCount = s.featureExceptions =
        s.featureMirrorImage = true;
    // The filtered ticket is kept with its source, so settings changed later have no effect on it.
    // That is why a new ticket is read below.
    EXPECT_EQ(untouched->deviceFilter(settings), device);

    ptTicket* ticket = read(content);
    // Features that are now done here disappear, along with the parameters that no other feature
    // refers to. The vendor's counter still needs psk:PageCopies, so it stays with the neutral
    // value 1 in place of 3. The stitching stays too, but its gutter drops from 200 to 0, so that
    // the shift is not made twice.
    expectWritten(
        ticket->deviceFilter(settings),
        testParameter("psk:JobGutter", 0) + testParameter("psk:PageCopies", 1) + counter + stitched + landscape);
    // Filtering must not touch the ticket it starts from.
    expectWritten(ticket, content);

    // With a booklet as the document's binding the job's gutter keeps its 200, where beside
    // psk:BindLeft it was set to 0.
    expectWritten(read(gutters + binding("psk:DocumentBinding", "psk:Booklet", "psk:DocumentGutter") + stitched)
                      ->deviceFilter(settings),
                  testParameter("psk:JobGutter", 200) + stitched);
}

TEST_F(ptTicketTest, SettersReplaceFeaturesAndBringTheirParameters) {
    // The width refers to a parameter and the height is a plain value, so a copied size has to
    // bring one parameter along. The prefix makes the same size for a cover and for a page.
    const auto size = [](const std::string& prefix, const char* feature) {
        return testFeature(
            feature, "psk:CustomMediaSize",
            testScoredRef(prefix + "MediaSizeWidth", "zel:DocumentWidth") + testScored(prefix + "MediaSizeHeight", 7));
    };
    const std::string width = testParameter("zel:DocumentWidth", 5);
    const ptTicket* document =
        read(width + testFeature("zel:DocumentCoverFront", "zel:PrintFront", "",
                                 testMediaAndBin("psk:Bond", 1) + size("zel:", "zel:MediaSize")));
    ptTicket& ticket = ptTicket::derive(nullptr, package);
    expectWritten(&ticket, "");

    // The size comes from another ticket's cover. Its feature is renamed to psk:PageMediaSize,
    // while the parameter zel:DocumentWidth it refers to is copied under its old name.
    ticket.setPageMediaSize(&*document->getCoverFront()->media().size);
    ticket.setPageCopyCount(2);
    // Replaces the 2; a second psk:PageCopies would be an error in the expected text below.
    ticket.setPageCopyCount(4);
    ticket.setPageForceFrontSide(true);
    ticket.setPageForceFrontSide(false);
    // An empty name is written as an empty property, which differs from having none, as the
    // comparison after it shows.
    ticket.setPageMediaTypeName(u"");
    expectWritten(&ticket, width + testParameter("psk:PageCopies", 4) +
                               testFeature("psk:PageForceFrontSide", "psk:None") + size("psk:", "psk:PageMediaSize") +
                               testFeature("psk:PageMediaType", "psk:Plain",
                                           testElement("Property", "zel:SelectionString", testValue("string", ""))));
    EXPECT_FALSE(
        ticket.getPageMediaType()->equals(*read(testFeature("psk:PageMediaType", "psk:Plain"))->getPageMediaType()));

    // The arguments are multiplied by 25.4 and the fraction dropped: 1000 gives 25400, and 1 gives
    // 25. The old width parameter goes, since no feature refers to it any more.
    ticket.setPageMediaSizeExtent(1000, 1);
    EXPECT_EQ(ticket.getPageMediaSize(), (ptExtent_t{25400, 25}));
    EXPECT_THAT(written(ticket), testing::Not(testing::HasSubstr("DocumentWidth")));

    // An option of a vendor's too.
    ptTicket& vendors = ptTicket::derive(
        read(testFeature("psk:PageOrientation", "zel:Own") + testFeature("psk:PageForceFrontSide", "zel:Own")),
        package);
    // The ticket already holds these features with a vendor's option and thus untyped; the setters
    // must replace them, not write a second one beside them.
    vendors.setPageOrientation(cfgOrientation::Landscape);
    vendors.setPageForceFrontSide(true);
    expectWritten(&vendors, testFeature("psk:PageForceFrontSide", "psk:ForceFrontSide") +
                                testFeature("psk:PageOrientation", "psk:Landscape"));
}

TEST_F(ptTicketTest, TheGutterFollowsTheBoundEdge) {
    using enum cfgOrientation;
    // The gutter of 25400 is one inch, 96 units, on a page of 816 by 1056. It is cut from the
    // bound edge on the front and from the opposite edge on the back: binding at the top leaves
    // 1056 - 96 = 960 at the bottom of a back side. Landscape swaps width and height; the reversed
    // orientations do not move the edge. Stitching shifts nothing.
    const struct {
        const char* kind;
        cfgOrientation orientation;
        bool back;
        cmnRect_t expected;
    } cases[] = {
        {"psk:BindLeft", Portrait, false, {96, 0, 816, 1056}},
        {"psk:BindLeft", ReversePortrait, true, {0, 0, 720, 1056}},
        {"psk:BindTop", Portrait, true, {0, 0, 816, 960}},
        {"psk:BindLeft", Landscape, false, {96, 0, 1056, 816}},
        {"psk:BindRight", ReverseLandscape, false, {0, 0, 960, 816}},
        {"psk:BindBottom", Landscape, true, {0, 96, 1056, 816}},
        {"psk:EdgeStitchLeft", Portrait, false, {0, 0, 816, 1056}},
    };
    for (const auto& c : cases) {
        const ptTicket* ticket = read(testParameter("psk:G", 25400) + binding("psk:DocumentBinding", c.kind, "psk:G"));
        EXPECT_EQ(
            ticket->getBinding()->applyGutter(settings, {816, 1056}, c.orientation, c.back, true, false).toRectRound(),
            c.expected)
            << c.kind << int(c.orientation);
    }
}

}  // namespace
