// The ZIP archive, content types, relationships and document structure.

#include "common/stream/cmnStreamMem.h"
#include "fuzzPrint.h"
#include "support/basic/testFolders.h"
#include "support/image/testImageFiles.h"
#include "support/job/testJobRun.h"
#include "support/job/testTicket.h"

namespace {

// A complete archive is read by its central directory, which a spool never is.
void processComplete(fuzzInput input) {
    // A cmnException is the expected end for a malformed archive, so it is swallowed here and run
    // goes on to fuzzPrint with the same bytes. Other exceptions pass through.
    try {
        testJobRun job(std::make_shared<cmnStreamMem>(input.data(), input.size()));
        testConsumer consumer;
        // Comes before process in the same try block, so an archive that fails this check by
        // throwing is not processed at all.
        job.archive.checkIntegrity();
        job.package.process(consumer);
    } catch (const cmnException&) {
    }
}

bool run(fuzzInput input) {
    processComplete(input);
    return fuzzPrint({input.begin(), input.end()}, input.size());
}

// The builder is taken by value, so the calls below change this function's own copy. The one
// ticket is given at job, page and document level.
fuzzBytes twoDocuments(testPackage job) {
    const std::string ticket = testTicket(testFeature("psk:PageOrientation", "psk:Landscape"));
    job.jobTicket(ticket).part("/i.png", testPng{testRaster::noise(2, 2, 3, 8)}.bytes());
    // Three steps up lead from a page such as /Documents/1/Pages/2.fpage to the root, where the
    // image part stands. The list of required parts gives it under its absolute name.
    job.page(testPageMarkup(32, 32, fuzzImagePath("../../../i.png")), {"/i.png"}, ticket);
    return job.document(ticket).page(testPageMarkup(16, 16)).bytes();
}

fuzzBytes piecesAndDiscards() {
    const std::string page = testPageMarkup(32, 32, fuzzImagePath("/i.png"));
    const std::string image = testText(testPng{testRaster::noise(2, 2, 1, 8)}.bytes());
    testPackage job(kFuzzStored);
    job.rootRelationship({kOpcRelationDiscardControl, "/discard.dc"});
    job.part("/discard.dc",
             "<DiscardControl xmlns='http://schemas.microsoft.com/xps/2005/06/discard-control'>"
             "<Discard SentinelPage='/Documents/1/Pages/2.fpage' Target='/i.png'/></DiscardControl>");
    // The cut after 20 bytes falls inside the PNG header: 8 bytes of signature, 4 of length, 4 of
    // type and 4 of width come first, so the height is in the second piece. The page that needs
    // the image is added between the two pieces.
    job.piece("/i.png", 0, false, image.substr(0, 20)).page(page, {"/i.png"});
    return job.piece("/i.png", 1, true, image.substr(20)).page(testPageMarkup(8, 8)).bytes();
}

fuzzBytes compatibilityMarkupInUtf16() {
    const std::string markup =
        "<?xml version='1.0' encoding='UTF-16'?><!-- c --><FixedPage xmlns='http://schemas.microsoft.com/xps/2005/06' "
        "xmlns:mc='http://schemas.openxmlformats.org/markup-compatibility/2006' xmlns:v='urn:v' mc:Ignorable='v' "
        "Width='9' Height='&#57;' xml:lang='und'><v:a/></FixedPage>";
    std::string wide = "\xFF\xFE";
    for (const char c : markup) {
        // Widens one ASCII character to a little-endian UTF-16 unit, as the mark FF FE announces:
        // '9' becomes 39 00. Markup beyond ASCII would need a real conversion.
        wide += {c, '\0'};
    }
    return testPackage(kFuzzStored).page(wide).bytes();
}

// Relationships of the rarer kinds, a remote dictionary and an obfuscated font.
fuzzBytes relatedParts() {
    const std::string font = "/00000000-0000-0000-0000-000000000000.odttf";
    const std::string content =
        "<FixedPage.Resources><ResourceDictionary Source='/r.dict'/></FixedPage.Resources>"
        "<Glyphs FontUri='" +
        font +
        "' FontRenderingEmSize='9' OriginX='0' OriginY='9' Indices='1' Fill='#000000'/>"
        "<mc:AlternateContent xmlns:mc='http://schemas.openxmlformats.org/markup-compatibility/2006' xmlns:v='urn:v'>"
        "<mc:Choice Requires='v'/><mc:Fallback><Canvas mc:Ignorable='v' mc:ProcessContent='v:a'><v:a/></Canvas>"
        "</mc:Fallback></mc:AlternateContent>";
    return testPackage(kFuzzStored)
        .rootRelationship({kOpcRelationThumbnail, "/t.png"})
        .part("/t.png", testPng{testRaster::noise(1, 1, 1, 8)}.bytes())
        .part("/r.dict", "<ResourceDictionary xmlns='http://schemas.microsoft.com/xps/2005/06'/>")
        .part(font, fuzzSmallOpenType())
        .contentType("/r.dict", opcPartType_t::ResourceDictionary)
        .page(testPageMarkup(16, 16, content), {"/r.dict", font})
        .bytes();
}

fuzzSeeds seeds() {
    // The same job is built in five archive layouts, so that differences between these seeds lie
    // in the container and not in the content.
    return {twoDocuments(testPackage(kFuzzStored)),
            twoDocuments(testPackage(kFuzzStored).interleaved()),
            twoDocuments(testPackage({.deflate = false, .zip64 = true})),
            twoDocuments(testPackage({.descriptor = true})),
            twoDocuments(testPackage({.descriptor = true, .zip64 = true}).interleaved()),
            piecesAndDiscards(),
            relatedParts(),
            compatibilityMarkupInUtf16()};
}

}  // namespace

const fuzzTarget kFuzzPackage{"package", run, seeds, fuzzShape::Archive};
