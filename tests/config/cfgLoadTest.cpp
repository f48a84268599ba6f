/*
 * Loads configurations written in two XML dialects, the native Configuration form and the
 * DeviceCapabilities description, and checks what cfgBase then reports. The builders native,
 * within, upd and each assemble markup, load writes it to a folder of its own and parses it, and
 * the tests read the result through accessors or compare whole settings. Later tests add a
 * printer, whose stored data wins over the file, and check printable areas, which come from the
 * printer's margin rows, the description's media records or default offsets.
 */
#include "config/cfgLoad.h"

#include <gmock/gmock.h>

#include <array>
#include <filesystem>

#include "platform/palPrinter.h"
#include "platform/palSystem.h"
#include "support/basic/testErrorLog.h"
#include "support/basic/testFolders.h"

namespace {

using testing::HasSubstr;
using testing::ThrowsMessage;

// The folder lives until the return value has been built, so the file is there during the parse.
// The configuration outlives the folder and can't count on reading that file again later.
std::unique_ptr<cfgBase> load(const std::string& markup, const palPrinter* printer = nullptr) {
    const testFolder folder;
    return cfgLoad(palToUtf16(folder.write("cfg.xml", markup)), {.printer = printer});
}

std::unique_ptr<cfgBase> loadExample(const palPrinter* printer = nullptr) {
    return cfgLoad(palToUtf16(testSourcePath("examples/device.upd.xml")), {.printer = printer});
}

std::string native(const std::string& elements) { return "<Configuration>" + elements + "</Configuration>"; }

// `content` inside the elements of a path such as "General/Options".
std::string within(std::string_view path, const std::string& content) {
    // Peels off one element per call. For "General/Options" the outer name is General and the rest
    // goes into the recursion; there find returns npos, substr(0, npos) takes the whole name, and
    // content is placed inside. The result is General around Options around content.
    const size_t slash = path.find('/');
    const std::string_view outer = path.substr(0, slash);
    return cmnFormat("<%s>%s</%s>", outer, slash == path.npos ? content : within(path.substr(slash + 1), content),
                     outer);
}

// `sections` ends up deep inside the vendor extension of the header, while `standard` becomes a
// sibling of Header directly under PrintCapabilities. Resolution and media size records therefore
// go into the second argument, filter settings into the first.
std::string upd(const std::string& sections, const std::string& standard = "") {
    return "<DeviceCapabilities xmlns='http://www.pwg.org/schemas/upd/2.0/'>" +
           within("PrintCapabilities", within("Header/VendorExtension/XpsFilterConfiguration", sections) + standard) +
           "</DeviceCapabilities>";
}

// `format` once for each word, which stands for every "%s".
std::string each(std::string_view format, std::initializer_list<const char*> words) {
    std::string text;
    for (const char* word : words) {
        // The word is passed twice so that a format may hold one or two %s; with one, the second
        // argument is left unused.
        text += cmnFormat(format, word, word);
    }
    return text;
}

TEST(cfgLoad, BothKindsOfFileGiveTheSameSettings) {
    const auto features = {"BindingShift", "Booklet",      "DocCollate",  "DocCopyCount", "Exceptions", "Interleaves",
                           "JobCollate",   "JobCopyCount", "MirrorImage", "NUp",          "Overlays",   "PageCopyCount",
                           "PageOrder",    "Poster",       "Scaling",     "Watermarks",   "ZelCovers"};
    const auto options = {"ObeyDiscards", "CollectInsets", "ErrorPages", "CheckZipIntegrity"};
    const auto xpsOptions = {"NoOrient", "NoEmptyRels", "FormattedXml"};
    const auto workarounds = {"ManualVertPos", "ConvertCFFToType1", "FlattenJpeg", "NoBitmasks"};
    const auto debugging = {"OutputBounds", "InvertRaster", "WriteBands"};
    // Pool and Band are given in units of 1024 bytes, Input and Output in bytes, and the numbers
    // follow C prefixes. The accessors below therefore report 1024, 2048, 0x40 = 64 and octal 010
    // = 8.
    const std::string scheme =
        "<Scheme Physical='0' Pool='1' Band='2' TexturePool='3' ColorNodes='4' TextureNodes='5' Input='0x40' "
        "Output='010'/>";
    const std::string offsets = "Left='1' Top='2' Right='3' Bottom='4.5'/>";
    // Mixes the spellings that a list may use: full names or single letters, either case, and a
    // space after a comma. The unknown ? in sixth place of the Jpeg list must not make the load
    // fail.
    const std::string lists = "Enable='true' Wdp='j' Tiff='Png, Jpeg,None' Png='T,W' Jpeg='P,P,P,P,P,?'/>";
    const std::string glyphs = "Rasterizer='GDI' BoldSimulationEmPercent='3' ItalicSimulationShearDegrees='15'/>";
    const std::string shared = "<ResourceMgmt Type='PageGroup' Size='9'/><Interleave Order='After'/>";

    const auto fromNative = load(native(
        "<Backend Type='Postscript'/>" + scheme + shared + each("<Feature Name='%s' Enable='true'/>", features) +
        each("<Option Name='%s' Enable='true'/>", options) + each("<Option Name='%s' Enable='true'/>", xpsOptions) +
        each("<Workaround Name='%s' Enable='true'/>", workarounds) +
        each("<Debug Name='%s' Enable='true'/>", debugging) +
        each("<Optimize Name='%s' Enable='true'/>",
             {"PathStrokes", "OpacityMask", "OpacityFlatten", "NoDataNewlines"}) +
        "<Option Name='DefaultPaperOffsets' " + offsets + "<Optimize Name='ConvertImages' " + lists +
        "<Render Name='Glyphs' " + glyphs + R"(
        <Feature Name='NUp' MismatchRotate='-90' EjectOnNewSize='true' ScaleMedia='true'/>
        <Feature Name='Watermarks' Zoom='true' ZoomClip='true'/>
        <Option Name='DocumentRelationSearch' Enable='true' Distance='6'/>
        <Option Name='DefaultDPI' Enable='false' XDpi='1200' YDpi='300'/>
        <Optimize Name='LinearGradient' Enable='true' Granularity='10'/>
        <Optimize Name='RadialGradient' Enable='true' Granularity='20'/>
        <Optimize Name='CurveFlatten' Enable='true' Granularity='30'/>
        <Optimize Name='ThinStrokes' Enable='true' AbsoluteMin='.5' AbsoluteMax='2'/>
        <Optimize Name='TinyTilesImg' Enable='true' Threshold='7'/>
        <Optimize Name='TinyTilesVisBrush' Enable='true' Threshold='8'/>
        <Optimize Name='GlyphsGreek' Enable='true' Threshold='9'/>
        <Optimize Name='GlyphsVectorize' Enable='true' Threshold='1e2'/>
        <Optimize Name='JpegCompression' Enable='true' Level='50'/>
        <Render Name='Blend' ColorSpace='scRGB' Force='true'/>
        <Render Name='ImageTransform' Upscale='Bicubic' Downscale='Bilinear'/>
        <Workaround Name='MaxPathTiles' Enable='true' Value='11'/>
        <Workaround Name='MaxGlyphTiles' Enable='true' Value='12'/>
        <Workaround Name='MaxPathPoints' Enable='true' Value='0'/>
        <Extension Name='LastRef' Enable='true'/><Compression Images='false'/><ResourceMemory Max='2'/>)"));

    const std::string on = "<%s Enable='true'/>";
    const std::string debug = each("<Debug%s Enable='true'/>", debugging);
    // The same settings in the other dialect, where several names and units differ.
    // ResourceMemoryLimit is 2048 here against a ResourceMemory of 2 above, a factor of 1024
    // between the units. The resolution comes from the record that DefaultSetting names, so b with
    // 1200x300 counts and c with 75x75 doesn't.
    const auto fromUpd = load(
        upd(within("General",
                   within("Features", each(on, features)) + within("Memory", scheme) +
                       within("Options", each(on, options) +
                                             each(on, {"NUpEjectOnNewSize", "NUpScaleMedia", "WmZoom", "WmZoomClip"}) +
                                             "<DefaultPaperOffsets " + offsets + R"(
                <NUpMismatchRotate Enable='true' Angle='-90'/><DocumentRelationSearch Enable='true' Distance='6'/>)") +
                       within("Optimizations", each(on, {"FlattenStrokes", "FlattenOpacityMask", "FlattenOpacity"}) +
                                                   "<ConvertImages " + lists + R"(
                <FlattenLinearGradient Enable='true' Granularity='10'/>
                <FlattenRadialGradient Enable='true' Granularity='20'/>
                <FlattenCurves Enable='true' Granularity='30'/>
                <FlattenThinStrokes Enable='true' AbsoluteMin='.5' AbsoluteMax='2'/>
                <FlattenTinyTilesImg Enable='true' Threshold='7'/>
                <FlattenTinyTilesVisBrush Enable='true' Threshold='8'/>
                <GlyphsGreek Enable='true' Threshold='9'/><GlyphsVectorize Enable='true' Threshold='1e2'/>)") +
                       within("Rendering", "<Glyphs " + glyphs + R"(
                <Blend ColorSpace='scRGB' Force='true'/><ImageTransform Upscale='Bicubic' Downscale='Bilinear'/>)")) +
                within("Csc/Options", each(on, xpsOptions) + shared + R"(<LastRef Enable='true'/>
            <ArchiveCompression Markup='true' Images='false' Fonts='true'/><ResourceMemoryLimit Max='2048'/>)") +
                within("Cxl/Options", debug + each(on, {"NoBitmasks"})) +
                within("Cxl/Optimizations", "<JpegCompression Enable='true' Level='50'/>") +
                within("Cps/Options",
                       debug + each(on, workarounds) +
                           "<MaxPathTiles Enable='true' MaxTiles='11'/><MaxGlyphTiles Enable='true' MaxTiles='12'/>") +
                within("Cps/Optimizations", each(on, {"UseLZWCompression", "NoDataNewlines"})),
            within("Features", R"(<PrinterResolution DefaultSetting='b'>
            <PrinterResolutionRecord ID='b' ClassifyingID='Resolution_1200x300'/>
            <PrinterResolutionRecord ID='c' ClassifyingID='Resolution_75x75'/></PrinterResolution>)")));

    // The native file names no metrics file, so its path must be empty too for the comparison to
    // hold. The path is thereby the one setting not compared as the description loaded it.
    fromUpd->settings().fontMetricsFile.clear();
    // Comparing the whole settings catches an option that one dialect reads and the other misses,
    // even where no accessor below looks at it. A new setting should be added to both markups,
    // since a value left at a shared default proves nothing.
    EXPECT_TRUE(fromNative->settings() == fromUpd->settings());

    const cfgBase& c = *fromNative;
    EXPECT_TRUE(c.featureZelCovers() && c.featureBindingShift() && c.wmZoomClip() && c.glyphsForce() &&
                c.noBitmasksAlt());
    EXPECT_EQ(std::tuple(c.memPool(), c.memBand(), c.memInput(), c.memOutput()), std::tuple(1024, 2048, 64, 8));
    // The native file gives its resolution with Enable='false', and the numbers still count.
    EXPECT_EQ(std::tuple(c.resolutionX(), c.resolutionY(), c.nupMismatchAngle()), std::tuple(1200, 300, -90));
    EXPECT_EQ(c.flattenGranularity(cfgGranularity::RadialGradient), 20u);
    EXPECT_EQ(c.upscaleMethod(), cfgResample::Bicubic);
    EXPECT_EQ(c.backendKind(), cfgBackendKind::PostScript);
    // The second argument is a zero-based place in the list: place 1 of "Png, Jpeg,None" is Jpeg.
    // The Wdp list has a single entry, so asking it for place 1 gives None.
    EXPECT_EQ(c.imageConvertTarget(cfgImageFormat::Tiff, 1), cfgImageFormat::Jpeg);
    EXPECT_EQ(c.imageConvertTarget(cfgImageFormat::HdPhoto, 1), cfgImageFormat::None);
}

TEST(cfgLoad, TheTwoKindsHaveDefaultsOfTheirOwn) {
    const auto without = cfgLoad(std::nullopt);
    EXPECT_TRUE(without->settings() == cfgSettings_t());
    // Calling the setter isn't enough to turn page flattening on: with nothing but defaults behind
    // it, the getter still answers false.
    without->flattenPageSet(true);
    EXPECT_FALSE(without->flattenPage());

    const auto description = load(upd(""));
    EXPECT_EQ(description->rasterizer(), cfgRasterizer::Gdi);
    EXPECT_EQ(description->resourceMemory(), 0u);
    EXPECT_FALSE(description->maxGlyphTilesOn());
    // Without a scheme there would be no buffers to print with.
    EXPECT_EQ(description->memInput(), without->memInput());
    EXPECT_EQ(description->memOutput(), without->memOutput());
    EXPECT_EQ(description->memPool(), without->memPool());

    // The root declares its default namespace after another attribute and holds no sections. It
    // still loads, but with the Engine rasterizer rather than the Gdi one that the description
    // above starts with.
    const auto namespaceSecond =
        load("<DeviceCapabilities xmlns:a='urn:a' xmlns='http://www.pwg.org/schemas/upd/2.0/'/>");
    EXPECT_EQ(namespaceSecond->rasterizer(), cfgRasterizer::Engine);
}

TEST(cfgLoad, RejectsBadFilesWithoutTouchingTheJobsLog) {
    const auto general = [](const char* group, const char* element) {
        return upd(within("General", within(group, element)));
    };
    // Each entry must fail by itself, so a new one should hold a single mistake. Among them are a
    // missing Enable on an Option, an XDpi without its YDpi, a leading space in an image list, a
    // page group without a size, and a Pool of 4294967296, which is one more than 32 bits can
    // hold.
    const std::string files[] = {
        "",
        "<Configuration><Feature Name='NUp'/>",
        "not markup",
        native("<Option Name='ErrorPages'/>"),
        native("<Feature Enable='true'/>"),
        native("<Backend Type='xps'/>"),
        native("<Optimize Name='PathStrokes' Threshold='thin'/>"),
        native("<Optimize Name='ConvertImages' Png=' J'/>"),
        native("<Optimize Name='CurveFlatten' Granularity='-50'/>"),
        native("<Render Name='Blend' ColorSpace='Lab'/>"),
        native("<Option Name='DefaultDPI' Enable='true' XDpi='3'/>"),
        native("<Option Name='DefaultDPI' Enable='true' XDpi='x' YDpi='300'/>"),
        native("<Scheme Pool='4294967296'/>"),
        native("<Scheme Physical='big'/>"),
        native("<Font ID='x'/>"),
        general("Rendering", "<Blend ColorSpace='sRGB'/>"),
        general("Memory", "<Scheme Physical='0' Pool='1'/>"),
        general("Options", "<NUpMismatchRotate Angle='-1'/>"),
        general("Optimizations", "<GlyphsGreek Threshold='1e999'/>"),
        upd(within("Csc/Options", "<ResourceMgmt Type='PageGroup'/>")),
    };
    // The slash at the end of the expected text means that the message names the file by its
    // absolute path.
    const auto rejected = ThrowsMessage<cmnException>(HasSubstr("Failed parsing config file; nm: /"));
    // Runs before a log exists in this test. The caller must still get the parsing message, not
    // the complaint about a missing log that cmnErrorLog::Throw raises when none is active.
    EXPECT_THAT([&] { load(files[1]); }, rejected) << "with no log at all";
    const testErrorLog log;
    for (const std::string& file : files) {
        EXPECT_THAT([&] { load(file); }, rejected) << file;
    }
    EXPECT_EQ(log.text(), "");
    // After all those failures the job's log has to be the active one again, or later errors of
    // the job would not reach it.
    EXPECT_EQ(cmnErrorLog::Active(), &log);
}

// Covers input that loads without an error although it looks wrong. Each file is paired with a
// captureless lambda, which converts to the plain function pointer in the table, so a case can't
// depend on local variables of the test.
TEST(cfgLoad, OddValuesThatAreAccepted) {
    using S = const cfgBase&;
    // Only the exact word true switches a feature on, so True leaves it off, and a repeated
    // element with false doesn't undo an earlier true. A thin stroke maximum below the minimum is
    // raised to it, here from 1 to 3. A Pool of 4194304 is 4194304 x 1024 = 2^32 bytes, one too
    // many for 32 bits, and saturates, while an Input of 1 is raised to 32.
    const std::pair<std::string, bool (*)(S)> cases[] = {
        {native("<Feature Name='NUp'/><Feature Name='Poster' Enable='True'/>"),
         [](S c) { return !c.featureNUp() && !c.featurePoster(); }},
        {native("<Feature Name='NUp' Enable='true'/><Feature Name='NUp' Enable='false'/>"),
         [](S c) { return c.featureNUp(); }},
        {native("<Render Name='Glyphs' Rasterizer='other'/>"),
         [](S c) { return c.rasterizer() == cfgRasterizer::Engine; }},
        {native("<Optimize Name='ThinStrokes' AbsoluteMin='3' AbsoluteMax='1'/>"),
         [](S c) { return c.thinStrokeMax() == 3; }},
        {native("<ResourceMemory Max='0'/>"), [](S c) { return c.resourceMemory() == kCfgUnlimited; }},
        {native("<Workaround Name='MaxPathTiles' Enable='true' Value='4294967295'/>"),
         [](S c) { return c.maxPathTilesOn(); }},
        {native("<Datafile Name='metrics' FontMetricsOffset='7'/>"),
         [](S c) { return c.fontMetricsFile() == u"metrics" && c.fontMetricsOffset() == 7; }},
        {upd(within("General/Rendering", "<ResourceDir Dir='/profiles'/>")),
         [](S c) { return c.resourceDir() == u"/profiles"; }},
        {native("<Scheme Pool='4194304' Input='1'/>"),
         [](S c) { return c.memPool() == UINT32_MAX && c.memInput() == 32; }},
        {upd(within("General/Options", "<BackingDecode Enable='false'/>")), [](S c) { return c.backingDecode(); }},
        {upd(within("General/Optimizations", "<SplitTextWatermarks/>")), [](S c) { return !c.splitTextWatermarks(); }},
        {upd(within("General/Other/Features", "<NUp Enable='true'/>")), [](S c) { return !c.featureNUp(); }},
    };
    // In the description cases, BackingDecode stays on in spite of Enable='false',
    // SplitTextWatermarks without Enable counts as off, and a Features group under an unexpected
    // parent is ignored rather than rejected.
    for (const auto& [file, holds] : cases) {
        // The loaded configuration is a temporary that lives until the end of this expression,
        // which is long enough for the check but not for keeping a reference to it.
        EXPECT_TRUE(holds(*load(file))) << file;
    }
}

TEST(cfgLoad, TakesTheSchemesThatTheMachineHasMemoryFor) {
    palSystemOverride machine;
    // Physical is in units of 1024 bytes: 1048576 is 1 GiB and fits into these 2 GiB, while
    // 4194304 is 4 GiB and doesn't. The scheme that is too large must be skipped before its values
    // are parsed, since Band='unread' would otherwise fail the load.
    machine.physicalMemory = 2ull << 30;
    const auto config =
        load(native("<Scheme Pool='1' Band='1'/><Memory Physical='1048576' Band='2'/>"
                    "<Scheme Physical='4194304' Band='unread'/><Scheme Physical='5' Band='3'/>"));
    EXPECT_EQ(config->memPool(), 1024u);
    // Band comes from the 1 GiB entry. The later one with Physical='5' fits as well, but it asks
    // for less memory than the entry already taken and doesn't replace it. Pool stays at 1024
    // because the 1 GiB entry doesn't mention it.
    EXPECT_EQ(config->memBand(), 2048u);
}

TEST(cfgLoad, PrinterDataWinsOverTheFile) {
    const testFolder folder;
    palPrinter printer{.dataFile = u"/driver/data"};
    // No path is passed to cfgLoadForPrinter, so it has to find this file among those the printer
    // depends on. NUp is set only here and proves that the file was read; its font, data file and
    // memory limit must all give way to the printer's data.
    printer.dependentFiles = {
        palToUtf16(folder.write("my.cfg.xml", native("<Font Name='File'/><Datafile Name='unread'/><ResourceMemory "
                                                     "Max='1'/><Feature Name='NUp' Enable='true'/>")))};
    printer.data.setU32(u"Memory", 64);
    printer.data.setU32(u"FontMetricsOffset", 7);
    // Name and substitute alternate, each ended by a NUL, so the length of 25 has to be given: a
    // plain literal would stop after the first A. The final piece has neither an ending nor a
    // partner. A occurs twice, and the later pair wins.
    printer.data.setString(u"FontSubs", cmnStringView(u"A\0one\0B\0bee\0A\0two\0cut off", 25));

    const auto config = cfgLoadForPrinter({.printer = &printer});
    EXPECT_TRUE(config->featureNUp());
    // The printer's Memory value is in MiB, so 64 becomes 64 x 2^20 bytes and replaces the file's
    // limit of 1.
    EXPECT_EQ(config->resourceMemory(), 64u << 20);
    EXPECT_EQ(config->fontMetricsOffset(), 7u);
    // The offset was stored with the printer, so the metrics are looked for in the printer's own
    // data file and not in the one that the configuration names.
    EXPECT_EQ(config->fontMetricsFile(), u"/driver/data");
    EXPECT_EQ(config->deviceFontCount(), 3u);
    EXPECT_EQ(*config->deviceFontName(u"A"), u"two");
    EXPECT_EQ(config->deviceFontName(u"File"), nullptr);
    // Without a printer the same Font element does count, and a font given no substitute maps to
    // its own name.
    EXPECT_EQ(*load(native("<Font Name='File'/>"))->deviceFontName(u"File"), u"File");

    printer.data.setU32(u"Memory", 4096);
    // 4096 MiB is exactly 2^32 bytes, so the limit saturates instead of wrapping to 0. A
    // description takes its limit from the printer as well.
    EXPECT_EQ(load(upd(""), &printer)->resourceMemory(), UINT32_MAX);
}

TEST(cfgLoad, TheShippedFilesAgreeAndTheExampleHasDeviceFonts) {
    const auto shipped = cfgLoad(palToUtf16(testSourcePath("resources/CFG.XML")));
    auto example = loadExample();
    for (const cfgBase* c : {shipped.get(), example.get()}) {
        EXPECT_TRUE(c->featureBooklet() && c->documentRelationSearch() && c->errorPages() && c->flattenThinStrokes());
        EXPECT_EQ(std::tuple(c->resolutionY(), c->memInput(), c->backendKind()),
                  std::tuple(300, 65536, cfgBackendKind::Image));
    }

    EXPECT_EQ(*example->deviceFontName(u"Liberation Mono"), u"Typewriter");
    cfgDevFont query{.faceName = u"Typewriter", .characterSet = u"ANSI", .symbolSet = 629};
    EXPECT_EQ(example->deviceFontFind(query), nullptr);
    // The query is otherwise unchanged, so boldness alone kept it from matching. Ignoring it finds
    // the bold device font.
    query.ignore = cfgDevFontIgnore::Bold;
    ASSERT_NE(example->deviceFontFind(query), nullptr);
    EXPECT_EQ(example->deviceFontFind(query)->deviceId, u"Typewriter-Bold");

    namespace fs = std::filesystem;
    // Copied into a string of its own because the path is still needed after the configuration
    // that holds it has been destroyed.
    const std::string metrics = palToUtf8(example->fontMetricsFile());
    EXPECT_EQ(testText(testReadFile(metrics)), "metrics");
    // The extracted metrics file is readable and writable by its owner and closed to everybody
    // else.
    EXPECT_EQ(fs::status(metrics).permissions(), fs::perms::owner_read | fs::perms::owner_write);
    // The configuration owns the metrics file, so destroying it must delete the file.
    example.reset();
    EXPECT_FALSE(fs::exists(metrics));
}

// Sizes are in units of 1/96 inch: Letter is 8.5 x 96 = 816 by 11 x 96 = 1056, and 210 mm are 210
// x 96 / 25.4, about 793.7. kOdd stands for a paper that has no entry of its own in the tests
// below.
constexpr cmnPoint_t kA4{793.7f, 1122.52f}, kLetter{816, 1056}, kOdd{400, 500};
constexpr float kMm = 96 / 25.4f;

void expectArea(const cfgBase& config, cmnPoint_t size, cfgOrientation orientation, const cmnRectF_t& expected) {
    // The result is the printable rectangle, not four margin widths. The third argument turns it
    // along with the page, and the fourth, when true, gives the whole sheet; the margin test below
    // calls paperMargins directly for the other combinations.
    const cmnRectF_t area = config.paperMargins(size, orientation, true, false);
    EXPECT_THAT(
        (std::array{area.left, area.top, area.right, area.bottom}),
        testing::Pointwise(testing::FloatNear(0.001f), {expected.left, expected.top, expected.right, expected.bottom}))
        << size.x << " orientation " << int(orientation);
}

// Flattens the rows into raw bytes, 27 words or 54 bytes each, in the machine's byte order. The
// bytes are copied because the list's storage ends with the caller's expression.
std::vector<uint8_t> marginRows(std::initializer_list<std::array<int16_t, 27>> rows) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(rows.begin());
    return {bytes, bytes + rows.size() * sizeof *rows.begin()};
}

TEST(cfgMargins, FromThePrintersRows) {
    using enum cfgOrientation;
    // Paper bits count down from the top of each byte: code 1 is 0x40 in the first byte, and code
    // 9 is 0x40 in the second, which makes 0x4000 in a little-endian word.
    constexpr int16_t kLetterBit = 0x0040, kA4Bit = 0x4000;  // paper codes 1 and 9
    const auto row = [](int16_t papers, int16_t orientations, int16_t dots, int16_t largest = 0) {
        // Word 0 marks a row as used and word 1 holds the paper bits. The ten values copied to
        // word 17 onwards fill the row exactly: size limits, orientation bits, dots per inch, then
        // left, top, right and bottom in dots. At 600 dpi, 100 dots are 100 x 96 / 600 = 16 units.
        std::array<int16_t, 27> words{1, papers};
        std::ranges::copy(
            std::initializer_list<int>{0, largest, 0, largest, orientations, 600, dots, 2 * dots, 3 * dots, 4 * dots},
            words.begin() + 17);
        return words;
    };
    palPrinter printer;
    printer.data.set(
        u"Margin",
        marginRows(
            {row(kLetterBit, 2, 50), row(kLetterBit | kA4Bit, 1, 100), row(0, 0, 25, 1500), {}, row(kA4Bit, 2, 1)}));

    const auto config =
        load(native("<Option Name='DefaultPaperOffsets' Left='1' Top='2' Right='3' Bottom='4'/>"), &printer);
    // The first row also lists Letter, but for landscape only, so the second one applies: margins
    // of 16, 32, 48 and 64 leave a right edge at 816 - 48 = 768 and a bottom edge at 1056 - 64 =
    // 992.
    expectArea(*config, kLetter, Portrait, {16, 32, 768, 992});
    // The 50-dot row gives 8, 16, 24 and 32 for the upright sheet. Turned to landscape, bottom
    // becomes left, left becomes top, top becomes right and right becomes bottom: 32, 8, 1056 - 16
    // = 1040 and 816 - 24 = 792.
    expectArea(*config, kLetter, Landscape, {32, 8, 1040, 792});
    expectArea(*config, kA4, ReversePortrait, {16, 32, 745.7f, 1058.52f});
    // The empty row ends the list, so the A4 landscape row behind it is never reached. The default
    // offsets 1, 2, 3 and 4 apply instead, turned the same way as above.
    expectArea(*config, kA4, ReverseLandscape, {4, 1, 1120.52f, 790.7f});
    // No paper bit fits this size, so it falls to the row without papers, whose size limit of 1500
    // admits it: 25 dots are 4 units.
    expectArea(*config, kOdd, Portrait, {4, 8, 388, 484});
    // The landscape row is still chosen, but the rectangle is given for the upright sheet.
    EXPECT_EQ(config->paperMargins(kLetter, Landscape, false, false), (cmnRectF_t{8, 16, 792, 1024}));
    EXPECT_EQ(config->paperMargins(kLetter, Landscape, true, true), (cmnRectF_t{0, 0, 1056, 816}));

    // A description looks at neither the rows' orientations nor their custom sizes.
    const auto description = load(upd(""), &printer);
    // For a description the first row that lists the paper wins, here the landscape one, although
    // the page is portrait.
    expectArea(*description, kLetter, Portrait, {8, 16, 792, 1024});
    expectArea(*description, kOdd, Portrait, {0, 0, 400, 500});
}

TEST(cfgMargins, FromTheRecordsOfADescription) {
    using enum cfgOrientation;
    const auto example = loadExample();
    expectArea(*example, kA4, Portrait, {4 * kMm, 5 * kMm, kA4.x - 4 * kMm, kA4.y - 6 * kMm});
    // The record's margins of 4, 5, 4 and 6 mm turn with the page: the bottom 6 mm move to the
    // left edge and the top 5 mm to the right.
    expectArea(*example, kA4, Landscape, {6 * kMm, 4 * kMm, kA4.y - 5 * kMm, kA4.x - 4 * kMm});
    expectArea(*example, kLetter, Portrait, {24, 12, 792, 1008});
    expectArea(*example, kLetter, Landscape, {48, 24, 1044, 792});
    expectArea(*example, kOdd, Portrait, {5 * kMm, 5 * kMm, 400 - 5 * kMm, 500 - 5 * kMm});

    // A smaller paper lends its margins only to one that has no record of its own.
    const auto config = load(upd("", within("Features/MediaSize", R"(
        <MediaSizeRecord ClassifyingID='iso_a4_210x297mm' HardwareMargins='m-1-1-1in'/>
        <MediaSizeRecord ClassifyingID='na_index_5x8in' HardwareMargins='m-1-1-1-1in'/>
        <MediaSizeRecord ClassifyingID='na_letter_8.5x11in' HardwareMargins='m-.5-.5-.5-.5in'/>)")));
    expectArea(*config, kLetter, Portrait, {48, 48, 768, 1008});
    // A4's own entry has three margins where the others have four, and the result is the full
    // inch, 96 units, of the 5 x 8 inch paper.
    expectArea(*config, kA4, Portrait, {96, 96, kA4.x - 96, kA4.y - 96});
    // At 400 by 500 units this paper is smaller than 5 x 8 inches, which is 480 by 768, so no
    // record can lend it margins and the whole sheet remains.
    expectArea(*config, kOdd, Portrait, {0, 0, 400, 500});
}

}  // namespace
