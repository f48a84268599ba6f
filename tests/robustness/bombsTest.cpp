// Small files that ask for much. Each ends in a page or an error, having taken little memory and little disk.
#include <gmock/gmock.h>

#include "common/cmnByteView.h"
#include "common/cmnWorkMeter.h"
#include "config/cfgSettings.h"
#include "package/zip/opcZipDirectory.h"
#include "package/zip/opcZipStreamDeflate.h"
#include "support/basic/testRepeated.h"
#include "support/fontdata/testSfnt.h"
#include "support/image/testImageFiles.h"
#include "support/job/testTicket.h"
#include "testJobs.h"
#include "testRig.h"

namespace {

constexpr size_t kMegabyte = 1 << 20;
const std::string kDot = "<Path Fill='#000000' Data='M0,0 H9 V9 Z'/>";

std::string nested(int depth, const std::function<std::string(const std::string&)>& wrap) {
    return depth == 0 ? kDot : wrap(nested(depth - 1, wrap));
}

std::string visualBrush(const std::string& visual, const char* viewport, const std::string& more) {
    return cmnFormat(
        "<VisualBrush Viewbox='0,0,96,96' ViewboxUnits='Absolute' Viewport='%s' ViewportUnits='Absolute' %s>"
        "<VisualBrush.Visual>%s</VisualBrush.Visual></VisualBrush>",
        viewport, more, visual);
}

// Each brush fills two paths with the one before it.
std::string doublingBrushes(int count) {
    const auto use = [](int brush) {
        return cmnFormat("<Path Data='M0,0 H96 V96 H0 Z' Fill='{StaticResource b%d}'/>", brush);
    };
    std::string brushes;
    for (int i = 0; i < count; ++i) {
        brushes += visualBrush(i == 0 ? kDot : "<Canvas>" + testRepeated(use(i - 1), 2) + "</Canvas>", "0,0,80,80",
                               cmnFormat("TileMode='Tile' x:Key='b%d'", i));
    }
    return "<FixedPage.Resources><ResourceDictionary>" + brushes + "</ResourceDictionary></FixedPage.Resources>" +
           use(count - 1);
}

testPackage pageOf(const std::string& content, const std::string& ticket = {}, double size = 96) {
    return testPackage().jobTicket(testTicket(testResolution(600) + ticket)).page(testPageMarkup(size, size, content));
}

testPackage withPart(const std::string& name, const std::vector<uint8_t>& data, const std::string& content) {
    return testPackage().part(name, data).page(testPageMarkup(96, 96, content), {name});
}

testPackage imageOf(const std::string& name, const testOctets& file, const char* viewbox = "0,0,8,8") {
    return withPart(name, file,
                    testFilled(9, cmnFormat("<ImageBrush ImageSource='%s' Viewbox='%s' ViewboxUnits='Absolute' "
                                            "Viewport='0,0,9,9' ViewportUnits='Absolute'/>",
                                            name, viewbox)));
}

// A grey progressive file of which each scan is empty.
testOctets progressiveJpeg(uint16_t size, int scans) {
    using namespace std::string_literals;
    const std::string side{char(size >> 8), char(size)};
    const std::string quantiser = "\xFF\xDB\0\x43\0"s + std::string(64, '\1');
    const std::string frame = "\xFF\xC2\0\x0B\x08"s + side + side + "\1\1\x11\0"s;
    const std::string code = "\xFF\xC4\0\x14\0\1"s + std::string(16, '\0');
    return testBytes("\xFF\xD8" + quantiser + frame + code +
                     testRepeated("\xFF\xDA\0\x08\1\1\0\0\0\0"s, size_t(scans)) + "\xFF\xD9");
}

// One row of the JPEG file, as the only strip of a grey TIFF file.
testOctets oneRowTiff(uint32_t width, const testOctets& jpeg) {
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
        append(testBigEndian({tag << 16 | kLong, 1, value}));
    }
    append(testBigEndian({0}));
    append(jpeg);
    return file;
}

testOctets pngClaiming(uint32_t size) {
    return testPngClaiming(testPng{testRaster::noise(8, 8, 3, 8)}.bytes(), size, size);
}

// Blanks in pieces that are each harmless.
testPackage dictionaryInPieces() {
    testPackage job({.descriptor = true});
    job.piece("/a.dict", 0, false, "<ResourceDictionary xmlns='http://schemas.microsoft.com/xps/2005/06'>");
    const std::string blanks(2 * kMegabyte, ' ');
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
    return withPart("/a.png", pngClaiming(8),
                    testRepeated(testFilled(96, testImageBrush("/a.png", "0,0,96,96")), 19'000))
        .jobTicket(testTicket(testResolution(600)));
}

std::string copies(const char* of, int count) { return testParameter(of, count); }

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
    const auto exception = [&](int number) {
        return testFeature(cmnFormat("zel:Document%sException%d", kind, number), option, "",
                           testFeature("zel:ExceptionUsage", "zel:EvenPages") + content);
    };
    const std::string page = testPageMarkup(9, 9, kDot);
    return testPackage().jobTicket(testTicket(numbered(count, exception) + more)).page(page).page(page);
}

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
    return pageOf(kDot,
                  testParameter("zel:List", "1" + std::string(kMegabyte, ' ') + "2") + testRepeated(exception, 50));
}

// Each face is opened by itself, and checks a long character map.
testPackage manyFaces() {
    constexpr int kFaces = 4000, kFirstFace = 12 + 4 * kFaces;
    testSfnt font = testSfnt::parse(testShapesFont());
    constexpr int kGroups = 600'000;
    testData groups = testLongs({12 << 16, 0, 0, kGroups, 0, 'a', 1});
    groups.resize(16 + 12 * kGroups);
    font.tables["cmap"] = testCmap({{3, 10, groups}});
    testData file = testLongs({cmnTag("ttcf"), 0x10000, kFaces});
    for (int face = 0; face < kFaces; ++face) {
        file = file + testLongs({kFirstFace});
    }
    return withPart("/a.ttf", file + font.build(kFirstFace), numbered(kFaces - 1, [](int face) {
                        return cmnFormat(
                            "<Glyphs FontUri='/a.ttf#%d' FontRenderingEmSize='9' OriginX='0' OriginY='9' "
                            "Fill='#000000' Indices='1'/>",
                            face);
                    }));
}

// Each page is harmless by itself.
testPackage longRunsOnOneSide() {
    testPackage job;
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
    testData profile = testLongs({kSize, 0, 0, 0, cmnTag("RGB ")});
    profile.resize(kSize);
    return withPart("/a.icc", profile, "<Path Fill='ContextColor /a.icc 1,0,0,0' Data='M0,0 H9 V9 Z'/>");
}

const std::string kCompatibility = "xmlns:mc='http://schemas.openxmlformats.org/markup-compatibility/2006' ";

struct Bomb {
    const char* name;
    const char* error;  // null for a page
    testPackage (*make)();
};

void PrintTo(const Bomb& bomb, std::ostream* out) { *out << bomb.name; }

const Bomb kBombs[] = {
    {"Blanks", "inflates beyond reason", [] { return pageOf(std::string(26 * kMegabyte, ' ')); }},
    {"BlanksInPieces", "inflates beyond reason", dictionaryInPieces},
    {"Font", "inflates beyond reason", [] { return testSmallJob({}, 26 * kMegabyte); }},
    {"TicketNodes", "print ticket", [] { return pageOf(kDot, testRepeated("<psf:Property name='zel:a'/>", 300'000)); }},
    {"Glyphs", "too much content",
     [] {
         return withPart("/a.ttf", testShapesFont(),
                         "<Glyphs FontUri='/a.ttf' FontRenderingEmSize='9' OriginX='0' OriginY='9' Fill='#000000' "
                         "UnicodeString='" +
                             std::string(14 * kMegabyte, 'a') + "'/>");
     }},
    {"HugeGlyph", nullptr,
     [] {
         return withPart("/a.ttf", testShapesFont(),
                         "<Glyphs FontUri='/a.ttf' FontRenderingEmSize='1e9' OriginX='0' OriginY='90' Fill='#000000' "
                         "Indices='1'/>");
     }},
    {"HugePage", "Failed to query media", [] { return pageOf(kDot, {}, 1e9); }},
    {"LongPage", "Failed to query media", [] { return testPackage().page(testPageMarkup(60'000, 10'000'000, kDot)); }},
    {"HugeResolution", "Failed to query media",
     [] {
         return testPackage().jobTicket(testTicket(testResolution(2'000'000'000))).page(testPageMarkup(96, 96, kDot));
     }},
    {"PageCopies", "Too many copies", [] { return pageOf(kDot, copies("psk:PageCopies", 2'000'000'000)); }},
    {"CopiesOfCopies", "Too many copies",
     [] {
         return pageOf(kDot, copies("psk:JobCopiesAllDocuments", 9999) + copies("psk:DocumentCopiesAllPages", 9999) +
                                 testFeature("psk:JobCollateAllDocuments", "psk:Collated") +
                                 testFeature("psk:DocumentCollate", "psk:Collated"))
             .page(testPageMarkup(96, 96, kDot));
     }},
    {"HugePng", "too much work", [] { return imageOf("/a.png", pngClaiming(30'000), "0,29990,8,8"); }},
    {"HugeInterlacedPng", nullptr,
     [] {
         constexpr size_t kSide = 16'000;
         const testPng file{
             testRaster::noise(1, 1, 1, 1), {}, {{"IDAT", testDeflate(testOctets(kSide * (kSide / 8 + 4)))}}, true};
         return imageOf("/a.png", testPngClaiming(file.bytes(), kSide, kSide), "0,0,16000,16000");
     }},
    {"JpegMarkers", nullptr,
     [] {
         return imageOf("/a.jpg", testJpeg{testRaster::noise(8, 8, 3, 8), {300'000, {1, testOctets(1)}}}.bytes());
     }},
    {"BlankSheets", nullptr,
     [] {
         return withExceptions(40, "BlankSheet", "zel:AfterExceptionPages", testFeature("zel:MediaType", "psk:Red"));
     }},
    {"SharedPageList", "take too much memory", sharedPageList},
    {"ManyOverlays", "Too many watermarks and overlays",
     [] { return withExceptions(40, "Overlay", "zel:Include", overlayOf(pageOf(kDot))); }},
    {"PackedOverlays", "take too much memory",
     [] {
         return withExceptions(9, "Overlay", "zel:Include", overlayOf(pageOf(std::string(4 * kMegabyte, ' ') + "<")));
     }},
    {"LongPartName", "Could not resolve part name",
     [] { return withPart("/" + std::string(3000, 'a') + ".png", {}, kDot); }},
    {"Namespaces", "Too many namespaces",
     [] {
         return pageOf(
             numbered(9, [](int i) { return cmnFormat("<Canvas xmlns:a='%s%d'/>", std::string(kMegabyte, 'a'), i); }));
     }},
    {"Declarations", "Too many namespace declarations",
     [] { return pageOf(testRepeated("<Canvas" + testRepeated(" xmlns:a='a'", 50'000) + ">", 3)); }},
    {"Ignorables", "Too many names",
     [] { return pageOf("<Canvas " + kCompatibility + "mc:Ignorable='" + testRepeated("x ", 530'000) + "'/>"); }},
    {"FullSide", "one side hold too much content", longRunsOnOneSide},
    {"Faces", "too much work", manyFaces},
    {"HugeProfile", "profile is too large", hugeProfile},
    {"HugeProgressiveJpeg", "too much memory", [] { return imageOf("/a.jpg", progressiveJpeg(60'000, 1)); }},
    {"TallJpegStrip", "too much work",
     [] { return imageOf("/a.tif", oneRowTiff(7000, progressiveJpeg(7000, 99)), "0,0,7000,1"); }},
    {"JpegScans", "Too many scans", [] { return imageOf("/a.jpg", progressiveJpeg(1000, 50'000)); }},
    {"Nesting", "nested too deeply", [] { return pageOf(testRepeated("<Canvas>", 100'000)); }},
    {"NestedOpacity", nullptr,
     [] {
         return pageOf(nested(300, [](const std::string& inner) {
             return "<Canvas Opacity='0.9'><Path Fill='#FF0000' Data='M0,0 H96 V96 Z'/>" + inner + "</Canvas>";
         }));
     }},
    {"Layers", "too much work", layersOfImages},
    {"DoublingBrushes", "too much content", [] { return pageOf(doublingBrushes(40)); }},
    {"BrushInsideItself", "Failed to resolve",
     [] {
         return pageOf("<FixedPage.Resources><ResourceDictionary>" +
                       visualBrush("<Path Data='M0,0 H9 V9 Z' Fill='{StaticResource a}'/>", "0,0,9,9", "x:Key='a'") +
                       "</ResourceDictionary></FixedPage.Resources>");
     }},
    {"Dashes", nullptr, [] { return pageOf("<Path Stroke='#000000' StrokeDashArray='1 1' Data='M0,0 L2e9,9'/>"); }},
    {"WideDashes", "too many points",
     [] {
         return pageOf("<Path Stroke='#000000' StrokeThickness='900' StrokeDashArray='0.0001 0.0001' Data='M0,0 L" +
                       testRepeated("96,9 0,9 ", 900) + "'/>");
     }},
    {"VisualTiles", nullptr,
     [] { return pageOf(testFilled(96, visualBrush(kDot, "0,0,0.001,0.001", "TileMode='Tile'"))); }},
    {"ImageTiles", nullptr,
     [] {
         return withPart("/a.png", pngClaiming(8),
                         testFilled(96, testImageBrush("/a.png", "0,0,0.001,0.001", "TileMode='FlipXY'")));
     }},
    {"Rings", nullptr,
     [] {
         return pageOf(testFilled(
             96,
             "<RadialGradientBrush MappingMode='Absolute' SpreadMethod='Repeat' Center='9,9' GradientOrigin='9,9' "
             "RadiusX='1e-7' RadiusY='1e-7'><RadialGradientBrush.GradientStops><GradientStop Color='#FF0000' "
             "Offset='0'/><GradientStop Color='#0000FF' Offset='1'/></RadialGradientBrush.GradientStops>"
             "</RadialGradientBrush>"));
     }},
};

class Bombs : public testing::TestWithParam<Bomb>, protected testRig {};

TEST_P(Bombs, EndsCheaply) {
    const std::vector<uint8_t> job = GetParam().make().bytes();
    ASSERT_LT(job.size(), kMegabyte / 2);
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

TEST(LargeJobs, MayAskForMoreDrawing) {
    testRig rig;
    const testOctets ballast = testPng{testRaster::noise(300, 300, 3, 8)}.bytes();
    const testOutcome got = rig.print(layersOfImages().part("/b.png", ballast).bytes());
    EXPECT_TRUE(got.claimsSuccess()) << got.firstEvent;
}

TEST(Copies, TakeNoMemoryOfTheirOwn) {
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
    const uint64_t few = heapFor(2);
    EXPECT_LT(heapFor(500), few + kMegabyte);
}

TEST(Copies, EndAtACancel) {
    for (const char* kind : {"psk:JobCopiesAllDocuments", "psk:DocumentCopiesAllPages", "psk:PageCopies"}) {
        testRig rig;
        rig.cancelAfter = 5 * kMegabyte;
        EXPECT_EQ(rig.print(pageOf(kDot, copies(kind, 100'000)).bytes()).events, 0u) << kind;
        EXPECT_THAT(rig.written(), testing::AllOf(testing::Ge(5 * kMegabyte), testing::Lt(8 * kMegabyte))) << kind;
    }
}

TEST(LargeMembers, TwoMayNotShareTheirData) {
    std::vector<uint8_t> zip = testZip().add("a", std::string(999, 'a'), {.deflate = false}).add("b", "").bytes();
    constexpr size_t kEnd = 22, kEntry = 47, kSizeInEntry = 20;
    const auto last = zip.end() - kEnd - kEntry;
    std::copy_n(last - kEntry + kSizeInEntry, 4, last + kSizeInEntry);
    opcZipSource archive(zip);
    EXPECT_FALSE(opcZipDirectory().centralDirLoad(archive, *opcZipDirectory::centralDirLocate(archive, zip.size())));
}

TEST(ManyProfiles, AWorldThatWasDroppedIsBuiltAgain) {
    constexpr int kProfiles = 220;
    const std::vector<uint8_t> grey = testReadFile("/usr/share/color/icc/Gray.icc");
    const auto print = [&](int profiles) {
        testPackage job;
        std::vector<std::string> names;
        while (std::ssize(names) < profiles) {
            job.part(names.emplace_back(cmnFormat("/%u.icc", names.size())), grey);
        }
        const std::string dots = numbered(kProfiles + 9, [&](int i) {
            return cmnFormat("<Path Fill='ContextColor %s 1,0.%d' Data='M%d,%d h2 v2 Z'/>", names[size_t(i % profiles)],
                             i, i % 30 * 3, i / 30 * 3);
        });
        return testRig().print(job.page(testPageMarkup(96, 96, dots), names).bytes());
    };
    const testOutcome many = print(kProfiles);
    EXPECT_TRUE(many.claimsSuccess() && many.data == print(1).data) << many.firstEvent;
}

TEST(LargeMembers, OneThatWouldFillTheTemporaryFolderIsReadWithoutIt) {
    testRig rig;
    testOctets file = pngClaiming(8);
    const std::string expected = rig.print(imageOf("/a.png", file).bytes()).data;
    file.resize(150 * kMegabyte);
    const std::vector<uint8_t> job = imageOf("/a.png", file).bytes();
    const testDemand demand;
    const testOutcome got = rig.print(job);
    EXPECT_TRUE(got.claimsSuccess() && got.data == expected) << got.firstEvent;
    EXPECT_LT(demand.fileBytes(), kMegabyte);
}

TEST(LargeMembers, OneThatIsNotParkedCanBeReadAnywhere) {
    std::string data;
    for (int line = 0; data.size() < 7 * kMegabyte; ++line) {
        data += testRepeated(std::to_string(line), 500);
    }
    const auto archive = std::make_shared<opcZipSource>(testZip().add("a", data).bytes());
    const cmnStreamRef stream = opcZipStreamDeflate::Seekable(opcZipMember::readLocalRecord(archive, 0));
    const size_t end = data.size();
    const std::pair<size_t, size_t> reads[] = {{5 * kMegabyte, 10},
                                               {5 * kMegabyte + 4, 100'000},
                                               {5 * kMegabyte + 90'000, 9},
                                               {0, 3 * kMegabyte},
                                               {end - 5, 100},
                                               {end - 9, 2},
                                               {3 * kMegabyte, 50},
                                               {6 * kMegabyte + 1, 50},
                                               {end, 1}};
    for (const auto& [offset, length] : reads) {
        std::string read(length, '\0');
        size_t got = 0;
        ASSERT_TRUE(stream->seekTo(offset) && stream->readFully(read.data(), length, got)) << offset;
        EXPECT_TRUE(read.substr(0, got) == data.substr(offset, length)) << offset;
    }
    EXPECT_EQ(stream->seek(-3, cmnSeekOrigin::End), int64_t(end - 3));

    const cmnWorkMeter meter({kMegabyte});
    EXPECT_THROW(stream->seekTo(kMegabyte), cmnException);
}

TEST(LargeMembers, OneThatNobodyReadsIsNotInflatedToDiskWhenTheSpoolCannotGoBack) {
    testRig rig;
    rig.seekable = false;
    for (const bool descriptor : {false, true}) {
        const std::vector<uint8_t> job = testPackage({.descriptor = descriptor})
                                             .part("/unused.png", std::string(20 * kMegabyte, '\0'))
                                             .page(testPageMarkup(96, 96, kDot))
                                             .bytes();
        const testDemand demand;
        EXPECT_TRUE(rig.print(job).claimsSuccess());
        EXPECT_LT(demand.fileBytes(), kMegabyte);
    }
}

TEST(LargeImages, OneAboveThePoolPrintsTheSameHoweverItIsTurned) {
    const testOctets file = testPng{.raster = testRaster::noise(300, 300, 3, 8), .interlaced = true}.bytes();
    for (const char* matrix :
         {"1,0,0,1,0,0", "1,0,0,-1,0,96", "0,1,-1,0,96,0", "0,-1,1,0,0,96", "-1,-0.1,0.1,-1,90,99"}) {
        const std::string brush = cmnFormat(
            "<ImageBrush ImageSource='/a.png' Viewbox='0,0,300,300' ViewboxUnits='Absolute' Viewport='0,0,96,96' "
            "ViewportUnits='Absolute' Transform='%s'/>",
            matrix);
        const std::vector<uint8_t> job = withPart("/a.png", file, testFilled(96, brush)).bytes();
        testRig rig;
        const auto printWithPool = [&](uint32_t bytes) {
            rig.configure = [=](cfgSettings_t& settings) {
                settings.memPool = bytes;
                settings.memBand = 1;
            };
            return rig.print(job);
        };
        const testOutcome roomy = printWithPool(64 * kMegabyte), tight = printWithPool(200 << 10);
        EXPECT_TRUE(tight.claimsSuccess() && tight.data == roomy.data) << matrix << tight.firstEvent;
    }
}

TEST(LargeImages, OneThatGoesToATemporaryFilePrintsTheSameWhenThatFails) {
    const std::vector<uint8_t> job =
        withPart("/a.png", testPng{testRaster::noise(96, 96, 3, 8)}.bytes(),
                 testFilled(96,
                            "<ImageBrush ImageSource='/a.png' Viewbox='0,0,96,96' ViewboxUnits='Absolute' "
                            "Viewport='0,0,96,96' ViewportUnits='Absolute' Transform='0,1,-1,0,96,0'/>"))
            .bytes();
    testRig rig;
    const auto printWithPool = [&](uint32_t bytes, testFault& fault) {
        rig.configure = [=](cfgSettings_t& settings) {
            settings.memPool = bytes;
            settings.memBand = 1;
        };
        return rig.print(job, &fault);
    };
    testFault withoutFile(testCall::File), withFile(testCall::File);
    const std::string expected = printWithPool(64 * kMegabyte, withoutFile).data;
    ASSERT_EQ(printWithPool(100, withFile).data, expected);
    ASSERT_GT(withFile.calls(), withoutFile.calls());

    uint64_t survived = 0;
    for (uint64_t at = 0; at < withFile.calls(); ++at) {
        for (const bool lasting : {false, true}) {
            testFault fault(testCall::File, at, lasting);
            const testOutcome got = printWithPool(100, fault);
            ASSERT_TRUE(!got.claimsSuccess() || got.data == expected) << at;
            survived += got.claimsSuccess();
        }
    }
    EXPECT_GE(survived, 2 * (withFile.calls() - withoutFile.calls()));
}

TEST(LargeImages, AnA0DrawingAt1200DpiPrintsInLittleMemory) {
    // In this coding a blank row is one bit whatever its width, so the width can be put in afterwards.
    constexpr uint16_t kWidth = 39'732, kHeight = 56'173;
    const testRaster column{1, kHeight, 1, 1, std::vector<uint32_t>(kHeight)};
    testOctets file = testTiff{column, 1, 4, kHeight}.bytes();
    const testOctets widthEntry{0, 1, 3, 0, 1, 0, 0, 0, 1, 0};
    std::ranges::copy(testOctets{uint8_t(kWidth), kWidth >> 8}, std::ranges::search(file, widthEntry).end() - 2);

    testRig rig;
    for (const char* matrix : {"0,1,-1,0,96,0", "1.2,0.9,-0.9,1.2,30,-50"}) {
        const std::string brush = cmnFormat(
            "<ImageBrush ImageSource='/a.tif' Viewbox='0,0,%u,%u' ViewboxUnits='Absolute' Viewport='0,0,96,96' "
            "ViewportUnits='Absolute' Transform='%s'/>",
            kWidth, kHeight, matrix);
        const testDemand demand;
        const testOutcome got = rig.print(withPart("/a.tif", file, testFilled(96, brush)).bytes());
        EXPECT_LT(demand.heapBytes(), 16 * kMegabyte);
        EXPECT_TRUE(got.claimsSuccess()) << got.firstEvent;
        EXPECT_GT(std::ranges::count(got.data, '\0'), std::ssize(got.data) * 9 / 10) << matrix;
    }
}

TEST(LargeSheets, GroupsUnderATallBandAreDrawnInStrips) {
    constexpr size_t kSide = 4800, kBand = 3 * kSide * kSide;
    testRig rig;
    rig.configure = [](cfgSettings_t& settings) { settings.memBand = 2 * kBand; };
    const std::string layer = "<Canvas Opacity='0.5'><Path Fill='#80FF0000' Data='M0,0 H768 V768 H0 Z'/></Canvas>";
    const std::vector<uint8_t> job = pageOf(layer + layer, {}, 768).bytes();
    const testDemand demand;
    const testOutcome got = rig.print(job);
    EXPECT_LT(demand.heapBytes(), kBand + 48 * kMegabyte);
    EXPECT_TRUE(got.claimsSuccess()) << got.firstEvent;
}

TEST(LargeSheets, ABmpFileIsWrittenInStrips) {
    constexpr size_t kHeader = 54, kSide = 4800, kRow = 3 * kSide;
    testRig rig;
    rig.moduleRemove();
    const std::vector<uint8_t> job = pageOf("<Path Fill='#010203' Data='M0,384 H384 V768 H0 Z'/>", {}, 768).bytes();
    testFault counter(testCall::File);
    const testOutcome got = rig.print(job, &counter);
    const std::string name = "job000.sht00.0.00.bmp";
    ASSERT_TRUE(got.claimsSuccess() && got.data.starts_with(name)) << got.firstEvent;
    ASSERT_EQ(got.data.size(), name.size() + kHeader + kSide * kRow);
    const std::string white(kRow, '\xFF'), half = testRepeated("\3\2\1", kSide / 2) + white.substr(kRow / 2);
    for (size_t y = 0; y < kSide; ++y) {
        ASSERT_EQ(got.data.compare(name.size() + kHeader + y * kRow, kRow, y < kSide / 2 ? white : half), 0) << y;
    }

    testFault diskFull(testCall::File, counter.calls() / 2, true);
    const testDemand demand;
    EXPECT_EQ(rig.print(job, &diskFull).data, "");
    EXPECT_LT(demand.heapBytes(), 32 * kMegabyte);
}

}  // namespace
