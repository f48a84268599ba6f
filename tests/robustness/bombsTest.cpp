// Small files that ask for much. Each ends in a page or an error, having taken little memory and little disk.
#include <gmock/gmock.h>

#include "common/cmnByteView.h"
#include "support/basic/testRepeated.h"
#include "support/fontdata/testSfnt.h"
#include "support/image/testImageFiles.h"
#include "support/job/testTicket.h"
#include "support/rig/testJobs.h"
#include "support/rig/testRig.h"

namespace {

constexpr size_t kMegabyte = 1 << 20;
const std::string kDot = "<Path Fill='#000000' Data='M0,0 H9 V9 Z'/>";

// Wraps from the inside out: a depth of 2 gives wrap(wrap(kDot)), and 0 gives the bare dot.
std::string nested(int depth, const std::function<std::string(const std::string&)>& wrap) {
    return depth == 0 ? kDot : wrap(nested(depth - 1, wrap));
}

// Each brush fills two paths with the one before it.
std::string doublingBrushes(int count) {
    const auto use = [](int brush) {
        return cmnFormat("<Path Data='M0,0 H96 V96 H0 Z' Fill='{StaticResource b%d}'/>", brush);
    };
    std::string brushes;
    for (int i = 0; i < count; ++i) {
        // A brush refers only to one that stands before it in the dictionary, so every key
        // resolves. The markup grows by one brush at a time while the drawing doubles: with 40
        // brushes, the page's single use of b39 stands for 2^39 dots.
        brushes += testVisualBrush(cmnFormat("Viewbox='0,0,96,96' Viewport='0,0,80,80' TileMode='Tile' x:Key='b%d'", i),
                                   i == 0 ? kDot : "<Canvas>" + testRepeated(use(i - 1), 2) + "</Canvas>");
    }
    return "<FixedPage.Resources><ResourceDictionary>" + brushes + "</ResourceDictionary></FixedPage.Resources>" +
           use(count - 1);
}

// A grey progressive file of which each scan is empty.
testOctets progressiveJpeg(uint16_t size, int scans) {
    using namespace std::string_literals;
    // The side goes in high byte first and is written twice into the frame, for height and width.
    // It has 16 bits, so 65,535 is the largest that can be asked for.
    const std::string side{char(size >> 8), char(size)};
    // The literals with zero bytes inside need the s suffix; as plain C strings they would end at
    // the first zero.
    const std::string quantiser = "\xFF\xDB\0\x43\0"s + std::string(64, '\1');
    const std::string frame = "\xFF\xC2\0\x0B\x08"s + side + side + "\1\1\x11\0"s;
    const std::string code = "\xFF\xC4\0\x14\0\1"s + std::string(16, '\0');
    // A scan costs ten bytes here, so 50,000 of them add only 500,000 bytes before the package is
    // compressed.
    return testBytes("\xFF\xD8" + quantiser + frame + code +
                     testRepeated("\xFF\xDA\0\x08\1\1\0\0\0\0"s, size_t(scans)) + "\xFF\xD9");
}

// One row of the JPEG file, as the only strip of a grey TIFF file.
testOctets oneRowTiff(uint32_t width, const testOctets& jpeg) {
    // Tag numbers of the TIFF format. Those without a value follow on from the one before, so
    // kCompression is 259.
    enum Tag : uint32_t {
        kWidth = 256,
        kHeight,
        kDepth,
        kCompression,
        kPhotometric = 262,
        kStrip = 273,
        kStripSize = 279
    };
    constexpr uint32_t kLong = 4, kEntries = 7, kDirectoryAt = 8;
    // Entries stand in rising order of their tags, as TIFF demands. The strip follows the
    // directory: 8 bytes of header, 2 for the count, 7 * 12 for the entries and 4 for the offset
    // of the next directory put it at 98.
    const std::pair<Tag, uint32_t> entries[kEntries] = {{kWidth, width},
                                                        {kHeight, 1},
                                                        {kDepth, 8},
                                                        {kCompression, 7},
                                                        {kPhotometric, 1},
                                                        {kStrip, kDirectoryAt + 2 + kEntries * 12 + 4},
                                                        {kStripSize, uint32_t(jpeg.size())}};
    testOctets file = testBigEndian({0x4D4D002A, kDirectoryAt});
    const auto append = [&](const testOctets& bytes) { file.insert(file.end(), bytes.begin(), bytes.end()); };
    append({0, kEntries});
    for (const auto& [tag, value] : entries) {
        // Twelve bytes an entry: tag and type share the first four, then come a count of one and
        // the value itself.
        append(testBigEndian({tag << 16 | kLong, 1, value}));
    }
    // A zero offset says that no further directory follows.
    append(testBigEndian({0}));
    append(jpeg);
    return file;
}

// The pixels are 8 by 8 whatever the claim, so a size of 8 gives an honest file and a larger one a
// header that promises more than the data holds.
testOctets pngClaiming(uint32_t size) {
    return testPngClaiming(testPng{testRaster::noise(8, 8, 3, 8)}.bytes(), size, size);
}

// Blanks in pieces that are each harmless.
testPackage dictionaryInPieces() {
    testPackage job({.descriptor = true});
    job.piece("/a.dict", 0, false, "<ResourceDictionary xmlns='http://schemas.microsoft.com/xps/2005/06'>");
    const std::string blanks(2 * kMegabyte, ' ');
    // Thirteen pieces of 2 MB make 26 MB, the same amount that the case "Blanks" puts into one
    // page.
    for (uint32_t i = 1; i < 14; ++i) {
        job.piece("/a.dict", i, false, blanks);
    }
    return job.piece("/a.dict", 14, true, "</ResourceDictionary>")
        .page(
            testPageMarkup(96, 96, "<FixedPage.Resources><ResourceDictionary Source='/a.dict'/></FixedPage.Resources>"),
            {"/a.dict"});
}

// One image, thousands of times over the whole page.
testPackage layersOfImages() {
    // At 600 dots an inch the 96-unit page is 600 by 600 pixels, so 19,000 layers ask for 6.84
    // billion pixels from an image of 64.
    return testPartJob(
               "/a.png", pngClaiming(8),
               testRepeated(testFilled(96, testImageBrush("Viewbox='0,0,8,8' Viewport='0,0,96,96'", "/a.png")), 19'000))
        .jobTicket(testTicket(testResolution(600)));
}

std::string copies(const char* of, int count) { return testParameter(of, count); }

// Counts from 1 up to and including the count; zero gives an empty string.
std::string numbered(int count, const std::function<std::string(int)>& make) {
    std::string all;
    for (int number = 1; number <= count; ++number) {
        all += make(number);
    }
    return all;
}

// On even pages, of which there is one.
testPackage withExceptions(int count, const char* kind, const char* option, const std::string& content,
                           const std::string& more = {}) {
    // The number goes into the feature's name to keep the exceptions apart, but each carries its
    // own full copy of the content. Forty overlays thus mean forty embedded packages in the
    // ticket.
    const auto exception = [&](int number) {
        return testFeature(cmnFormat("zel:Document%sException%d", kind, number), option, "",
                           testFeature("zel:ExceptionUsage", "zel:EvenPages") + content);
    };
    const std::string page = testPageMarkup(9, 9, kDot);
    return testPackage().jobTicket(testTicket(numbered(count, exception) + more)).page(page).page(page);
}

// A whole package travels inside the ticket as Base64 text, which makes it a third longer before
// the ticket is compressed.
std::string overlayOf(const testPackage& overlay) {
    return testFeature("zel:Overlay", "",
                       testScored("zel:File", "", testEmbedded(palToUtf8(palBase64Encode(overlay.bytes())))));
}

// Every feature reads the same long list.
testPackage sharedPageList() {
    const std::string exception =
        testElement("Feature", "zel:DocumentMediaException1",
                    testFeature("zel:ExceptionUsage", "zel:SpecifiedPages", testScoredRef("zel:Pages", "zel:List")) +
                        testFeature("zel:MediaType", "psk:Red"));
    // The list of about 1 MB is written once and referred to by 50 features, so reading it anew
    // for each would come to some 50 MB.
    return testPageJob(
        kDot, testParameter("zel:List", "1" + std::string(kMegabyte, ' ') + "2") + testRepeated(exception, 50));
}

// Each face is opened by itself, and checks a long character map.
testPackage manyFaces() {
    // The collection's header takes 12 bytes and each face an offset of 4, so the one font begins
    // at 12 + 4 * 4000 = 16,012.
    constexpr int kFaces = 4000, kFirstFace = 12 + 4 * kFaces;
    testSfnt font = testSfnt::parse(testShapesFont());
    constexpr int kGroups = 600'000;
    testData groups = testLongs({12 << 16, 0, 0, kGroups, 0, 'a', 1});
    // Only the first group is written out. The rest are zeros, which compress to almost nothing,
    // though the table spans 16 + 12 * 600,000 = 7,200,016 bytes.
    groups.resize(16 + 12 * kGroups);
    font.tables["cmap"] = testCmap({{3, 10, groups}});
    testData file = testLongs({cmnTag("ttcf"), 0x10000, kFaces});
    for (int face = 0; face < kFaces; ++face) {
        // Every offset leads to the same font, which is therefore stored only once.
        file = file + testLongs({kFirstFace});
    }
    // The font is told its place in the file because the table offsets in a collection count from
    // the start of the file. Faces 1 to 3999 are each used by one run of a single glyph.
    return testPartJob("/a.ttf", file + font.build(kFirstFace), numbered(kFaces - 1, [](int face) {
                           return cmnFormat(
                               "<Glyphs FontUri='/a.ttf#%d' FontRenderingEmSize='9' OriginX='0' OriginY='9' "
                               "Fill='#000000' Indices='1'/>",
                               face);
                       }));
}

// Each page is harmless by itself.
testPackage longRunsOnOneSide() {
    testPackage job;
    // Four pages share a side, which brings 8 million letters together although each page has only
    // 2 million.
    job.jobTicket(testTicket(testNUp(4))).part("/a.ttf", testShapesFont());
    const std::string run =
        "<Glyphs FontUri='/a.ttf' FontRenderingEmSize='9' OriginX='0' OriginY='9' Fill='#000000' "
        "UnicodeString='" +
        std::string(2 * kMegabyte, 'a') + "'/>";
    for (int page = 0; page < 4; ++page) {
        job.page(testPageMarkup(96, 96, run), {"/a.ttf"});
    }
    return job;
}

testPackage hugeProfile() {
    constexpr int64_t kSize = 12 * kMegabyte;
    // The header states the true length, so the profile is refused for its size and not for a
    // mismatch. All that follows the colour space is zeros.
    testData profile = testLongs({kSize, 0, 0, 0, cmnTag("RGB ")});
    profile.resize(kSize);
    return testPartJob("/a.icc", profile, "<Path Fill='ContextColor /a.icc 1,0,0,0' Data='M0,0 H9 V9 Z'/>");
}

const std::string kCompatibility = "xmlns:mc='http://schemas.openxmlformats.org/markup-compatibility/2006' ";

// The package is made by a function, so the table itself holds no large data and each job exists
// only while its own test runs.
struct Bomb {
    const char* name;
    const char* error;  // null for a page
    testPackage (*make)();
};

// GoogleTest finds this by argument lookup, so it must stay in the namespace of Bomb; without it a
// failing case would be shown as raw bytes.
void PrintTo(const Bomb& bomb, std::ostream* out) { *out << bomb.name; }

// Each name becomes part of a test's name, so it must be unique and made of letters, digits or
// underscores. LargeJobs also looks some of them up by name.
const Bomb kBombs[] = {
    {"Blanks", "inflates beyond reason", [] { return testPageJob(std::string(26 * kMegabyte, ' ')); }},
    {"BlanksInPieces", "inflates beyond reason", dictionaryInPieces},
    {"Font", "inflates beyond reason", [] { return testSmallJob({}, 26 * kMegabyte); }},
    {"TicketNodes", "print ticket",
     [] { return testPageJob(kDot, testRepeated("<psf:Property name='zel:a'/>", 300'000)); }},
    {"Glyphs", "too much content",
     [] {
         // With 14 MB this stays under what "Blanks" is refused for, so the letters themselves are
         // what must be turned down.
         return testPartJob("/a.ttf", testShapesFont(),
                            "<Glyphs FontUri='/a.ttf' FontRenderingEmSize='9' OriginX='0' OriginY='9' Fill='#000000' "
                            "UnicodeString='" +
                                std::string(14 * kMegabyte, 'a') + "'/>");
     }},
    {"HugeGlyph", nullptr,
     [] {
         return testPartJob(
             "/a.ttf", testShapesFont(),
             "<Glyphs FontUri='/a.ttf' FontRenderingEmSize='1e9' OriginX='0' OriginY='90' Fill='#000000' "
             "Indices='1'/>");
     }},
    {"HugePage", "Failed to query media", [] { return testPageJob(kDot, {}, 1e9); }},
    {"LongPage", "Failed to query media", [] { return testPackage().page(testPageMarkup(60'000, 10'000'000, kDot)); }},
    {"HugeResolution", "Failed to query media",
     [] {
         return testPackage().jobTicket(testTicket(testResolution(2'000'000'000))).page(testPageMarkup(96, 96, kDot));
     }},
    {"PageCopies", "Too many copies", [] { return testPageJob(kDot, copies("psk:PageCopies", 2'000'000'000)); }},
    {"CopiesOfCopies", "Too many copies",
     [] {
         // Neither factor stands out by itself, but 9999 * 9999 is almost 100 million copies.
         return testPageJob(kDot, copies("psk:JobCopiesAllDocuments", 9999) +
                                      copies("psk:DocumentCopiesAllPages", 9999) +
                                      testFeature("psk:JobCollateAllDocuments", "psk:Collated") +
                                      testFeature("psk:DocumentCollate", "psk:Collated"))
             .page(testPageMarkup(96, 96, kDot));
     }},
    {"HugePng", "too much work", [] { return testImageFileJob("/a.png", pngClaiming(30'000), "0,29990,8,8"); }},
    {"HugeInterlacedPng", nullptr,
     [] {
         constexpr size_t kSide = 16'000;
         // One bit a pixel makes 2000 bytes a row, and 4 spare bytes a row give 64,000 more. Those
         // cover the filter bytes: the seven passes of an interlaced image this size have 30,000
         // rows, each with one.
         const testPng file{
             testRaster::noise(1, 1, 1, 1), {}, {{"IDAT", testDeflate(testOctets(kSide * (kSide / 8 + 4)))}}, true};
         return testImageFileJob("/a.png", testPngClaiming(file.bytes(), kSide, kSide), "0,0,16000,16000");
     }},
    {"JpegMarkers", nullptr,
     [] {
         return testImageFileJob("/a.jpg",
                                 testJpeg{testRaster::noise(8, 8, 3, 8), {300'000, {1, testOctets(1)}}}.bytes());
     }},
    {"BlankSheets", nullptr,
     [] {
         return withExceptions(40, "BlankSheet", "zel:AfterExceptionPages", testFeature("zel:MediaType", "psk:Red"));
     }},
    {"SharedPageList", "take too much memory", sharedPageList},
    {"ManyOverlays", "Too many watermarks and overlays",
     [] { return withExceptions(40, "Overlay", "zel:Include", overlayOf(testPageJob(kDot))); }},
    {"PackedOverlays", "take too much memory",
     [] {
         // Nine overlays are far fewer than the 40 refused for their number, but unpacked they
         // hold 36 MB of blanks.
         return withExceptions(9, "Overlay", "zel:Include",
                               overlayOf(testPageJob(std::string(4 * kMegabyte, ' ') + "<")));
     }},
    {"LongPartName", "Could not resolve part name",
     [] { return testPartJob("/" + std::string(3000, 'a') + ".png", {}, kDot); }},
    {"Namespaces", "Too many namespaces",
     [] {
         // The number at the end makes each of the nine names of 1 MB a different namespace.
         return testPageJob(
             numbered(9, [](int i) { return cmnFormat("<Canvas xmlns:a='%s%d'/>", std::string(kMegabyte, 'a'), i); }));
     }},
    {"Declarations", "Too many namespace declarations",
     [] { return testPageJob(testRepeated("<Canvas" + testRepeated(" xmlns:a='a'", 50'000) + ">", 3)); }},
    {"Ignorables", "Too many names",
     [] { return testPageJob("<Canvas " + kCompatibility + "mc:Ignorable='" + testRepeated("x ", 530'000) + "'/>"); }},
    {"FullSide", "one side hold too much content", longRunsOnOneSide},
    {"Faces", "too much work", manyFaces},
    {"HugeProfile", "profile is too large", hugeProfile},
    {"HugeProgressiveJpeg", "too much memory", [] { return testImageFileJob("/a.jpg", progressiveJpeg(60'000, 1)); }},
    {"TallJpegStrip", "too much work",
     [] { return testImageFileJob("/a.tif", oneRowTiff(7000, progressiveJpeg(7000, 99)), "0,0,7000,1"); }},
    {"JpegScans", "Too many scans", [] { return testImageFileJob("/a.jpg", progressiveJpeg(1000, 50'000)); }},
    {"Nesting", "nested too deeply", [] { return testPageJob(testRepeated("<Canvas>", 100'000)); }},
    {"NestedOpacity", nullptr,
     [] {
         // Each level is a translucent group with a shape of its own around the next. At 300
         // levels the page must still print, unlike the 100,000 of "Nesting".
         return testPageJob(nested(300, [](const std::string& inner) {
             return "<Canvas Opacity='0.9'><Path Fill='#FF0000' Data='M0,0 H96 V96 Z'/>" + inner + "</Canvas>";
         }));
     }},
    {"Layers", "too much work", layersOfImages},
    {"DoublingBrushes", "too much content", [] { return testPageJob(doublingBrushes(40)); }},
    {"BrushInsideItself", "Failed to resolve",
     [] {
         // The brush refers to its own key from within its definition, where that key does not
         // resolve yet.
         return testPageJob("<FixedPage.Resources><ResourceDictionary>" +
                            testVisualBrush("Viewbox='0,0,9,9' Viewport='0,0,9,9' x:Key='a'",
                                            "<Path Data='M0,0 H9 V9 Z' Fill='{StaticResource a}'/>") +
                            "</ResourceDictionary></FixedPage.Resources>");
     }},
    {"Dashes", nullptr,
     [] { return testPageJob("<Path Stroke='#000000' StrokeDashArray='1 1' Data='M0,0 L2e9,9'/>"); }},
    {"WideDashes", "too many points",
     [] {
         // Dash lengths are multiples of the stroke's thickness, so 0.0001 * 900 is 0.09 units. A
         // line of 96 units then holds about 533 dashes, and the 1800 lines nearly a million.
         return testPageJob(
             "<Path Stroke='#000000' StrokeThickness='900' StrokeDashArray='0.0001 0.0001' Data='M0,0 L" +
             testRepeated("96,9 0,9 ", 900) + "'/>");
     }},
    {"VisualTiles", nullptr,
     [] {
         // A tile of 0.001 units fits 96,000 times along each side of the page, over nine billion
         // times in all, yet the page has to print.
         return testPageJob(
             testFilled(96, testVisualBrush("Viewbox='0,0,96,96' Viewport='0,0,0.001,0.001' TileMode='Tile'", kDot)));
     }},
    {"ImageTiles", nullptr,
     [] {
         return testPartJob(
             "/a.png", pngClaiming(8),
             testFilled(96,
                        testImageBrush("Viewbox='0,0,8,8' Viewport='0,0,0.001,0.001' TileMode='FlipXY'", "/a.png")));
     }},
    {"Rings", nullptr,
     [] {
         // With a radius of 1e-7 the repeated gradient passes through about a billion rings before
         // it reaches the far edge of the page.
         return testPageJob(testFilled(
             96,
             "<RadialGradientBrush MappingMode='Absolute' SpreadMethod='Repeat' Center='9,9' GradientOrigin='9,9' "
             "RadiusX='1e-7' RadiusY='1e-7'><RadialGradientBrush.GradientStops><GradientStop Color='#FF0000' "
             "Offset='0'/><GradientStop Color='#0000FF' Offset='1'/></RadialGradientBrush.GradientStops>"
             "</RadialGradientBrush>"));
     }},
};

class Bombs : public testing::TestWithParam<Bomb>, protected testRig {};

// The package is built before the demand is measured, so its own memory does not count. A refused
// job has to succeed too, by printing an error page; which of the two came out is told by the
// first event.
TEST_P(Bombs, EndsCheaply) {
    const std::vector<uint8_t> job = GetParam().make().bytes();
    // Holds the table to its purpose: a job that needs half a megabyte or more is no longer a
    // small file that asks for much.
    ASSERT_LT(job.size(), kMegabyte / 2);
    // Stops the output at 20 MB, so that a job with a huge result cannot run on.
    cancelAfter = 20 * kMegabyte;
    const testDemand demand;
    const testOutcome got = print(job);
    EXPECT_LT(demand.heapBytes(), 400 * kMegabyte);
    EXPECT_LT(demand.fileBytes(), 50 * kMegabyte);
    EXPECT_TRUE(got.succeeded) << "neither its page nor the error page was printed";
    if (GetParam().error) {
        EXPECT_THAT(got.firstEvent, testing::HasSubstr(GetParam().error));
    } else {
        EXPECT_EQ(got.firstEvent, "");
    }
}

INSTANTIATE_TEST_SUITE_P(Small, Bombs, testing::ValuesIn(kBombs), [](const auto& row) { return row.param.name; });

// The same jobs with enough honest data beside them.
TEST(LargeJobs, MayAskForMore) {
    const std::pair<std::string_view, int> rows[] = {
        {"Layers", 300}, {"Glyphs", 400}, {"FullSide", 1500}, {"HugeProfile", 1500}};
    for (const auto& [name, kilobytes] : rows) {
        // Each name listed has to be in the table, and with an error: the result is used without a
        // check, and a null error could not be searched for.
        const Bomb& bomb = *std::ranges::find(kBombs, name, &Bomb::name);
        // A row is 1024 pixels of one byte, so the height is the size in kilobytes.
        const testOctets ballast = testRaster::noise(1024, kilobytes, 1, 8).bytes();
        testRig rig;
        const testOutcome got = rig.print(bomb.make().part("/ballast.png", ballast).bytes());
        EXPECT_THAT(got.firstEvent, testing::Not(testing::HasSubstr(bomb.error))) << name;
    }
}

TEST(Copies, TakeNoMemoryOfTheirOwn) {
    // Builds the job and the rig before the measurement starts, which leaves only the memory that
    // printing takes.
    const auto heapFor = [](int count) {
        const std::string page = testPageMarkup(9, 9, kDot);
        const std::string ticket = testResolution(96) + copies("psk:JobCopiesAllDocuments", count) +
                                   copies("psk:DocumentCopiesAllPages", 2) +
                                   testFeature("psk:JobCollateAllDocuments", "psk:Collated") + testNUp(2);
        const std::vector<uint8_t> job = testPackage().jobTicket(testTicket(ticket)).page(page).bytes();
        testRig rig;
        const testDemand demand;
        EXPECT_TRUE(rig.print(job).claimsSuccess());
        return demand.heapBytes();
    };
    // Two copies set the base line. Going to 500 may add less than 1 MB, so nothing can be kept
    // for each copy beyond about 2 KB.
    const uint64_t few = heapFor(2);
    EXPECT_LT(heapFor(500), few + kMegabyte);
}

TEST(Copies, EndAtACancel) {
    for (const char* kind : {"psk:JobCopiesAllDocuments", "psk:DocumentCopiesAllPages", "psk:PageCopies"}) {
        testRig rig;
        rig.cancelAfter = 5 * kMegabyte;
        EXPECT_EQ(rig.print(testPageJob(kDot, copies(kind, 100'000)).bytes()).events, 0u) << kind;
        // The lower bound shows that the job got as far as the cancel, and the upper one that it
        // stopped within 3 MB of it. The 100,000 copies are not meant to finish.
        EXPECT_THAT(rig.written(), testing::AllOf(testing::Ge(5 * kMegabyte), testing::Lt(8 * kMegabyte))) << kind;
    }
}

}  // namespace
