// One page with every kind of paint, on devices of every kind of format.
#include <gmock/gmock.h>

#include "platform/palResource.h"
#include "support/image/testImageFiles.h"
#include "support/job/testTicket.h"
#include "support/text/testTextPage.h"
#include "testDevice.h"

namespace {

using Pixel = testDeviceOptions::Pixel;
using Resampler = testDeviceOptions::Resampler;
using Configure = std::function<void(cfgSettings_t&)>;

// Five columns and two rows of the 40-unit cells that cell() lays out. The probes below use page
// units as pixel positions, so a change here or in the grid moves them.
constexpr int kWidth = 200, kHeight = 80;

// The viewbox is fixed at 2 by 2 because the images of withImages() have that size. Further
// attributes go in through `more`.
std::string imageBrush(const char* source, const char* viewport, const char* more = "") {
    return cmnFormat(R"(<ImageBrush ImageSource="%s" Viewbox="0,0,2,2" Viewport="%s" ViewboxUnits="Absolute" )"
                     R"(ViewportUnits="Absolute" %s/>)",
                     source, viewport, more);
}

// A square of 36 in the nth cell of a grid of 40.
std::string cell(int n, const std::string& brush, const char* property = "Fill", const char* more = "") {
    // The offset of 2 centres the square of 36 in its 40, leaving 4 units of bare paper between
    // neighbours. Cell 7 is in column 2 of row 1, so it starts at 82,42.
    return cmnFormat(
        R"(<Path RenderTransform="1,0,0,1,%d,%d" Data="M0,0 H36 V36 H0 Z" %s><Path.%s>%s</Path.%s></Path>)",
        n % 5 * 40 + 2, n / 5 * 40 + 2, more, property, brush, property);
}

std::string gradientCell(int n) {
    return cell(n, R"(<LinearGradientBrush MappingMode="Absolute" StartPoint="0,0" EndPoint="36,15">
        <LinearGradientBrush.GradientStops><GradientStop Offset="0" Color="#FF0000"/>
        <GradientStop Offset="1" Color="#00FF40"/></LinearGradientBrush.GradientStops></LinearGradientBrush>)");
}

testPackage withImages() {
    testPackage job;
    job.part("/rgb.png", testPng{testRaster::rgb(2, 2, {0xFF0000, 0x00C000, 0x0000FF, 0x404040})}.bytes());
    // Black throughout, with alpha 128 and 255 in the top row and 0 and 64 below, so what shows
    // depends on blending alone.
    job.part("/veil.png", testPng{{2, 2, 2, 8, {0, 128, 0, 255, 0, 0, 0, 64}}}.bytes());
    // Palette entry 0 is opaque and entry 1 fully transparent. The indexes 0, 1, 1, 0 therefore
    // leave the top right and bottom left quarters unpainted.
    job.part("/keyed.png", testPng{{2, 2, 1, 2, {0, 1, 1, 0}}, {0, 128, 128, 9, 9, 9}, {{"tRNS", {255, 0}}}}.bytes());
    return job;
}

// Fills all ten cells: the glyph at 4,76 stands in cell 5, and cell 9 puts an image and then a
// glyph in a half-transparent canvas. The probes of the tests rely on this layout.
testPackage sampler() {
    constexpr const char* kWhole = "0,0,36,36";
    const std::string content =
        cell(0, R"(<SolidColorBrush Color="#2060A0"/>)") + cell(1, imageBrush("/rgb.png", kWhole)) +
        cell(2, imageBrush("/veil.png", kWhole)) + cell(3, imageBrush("/keyed.png", kWhole)) +
        cell(4, imageBrush("/rgb.png", "0,0,14,14", R"(TileMode="FlipX" Transform="0.8,0.6,-0.6,0.8,0,0")")) +
        testGlyphs(R"(UnicodeString="A" Fill="#80000000")", 32, 4, 76) + gradientCell(6) +
        cell(7, imageBrush("/veil.png", kWhole), "OpacityMask", R"(Fill="#C00000")") +
        cell(8, R"(<VisualBrush Viewbox="0,0,8,8" Viewport="0,0,12,12" ViewboxUnits="Absolute" ViewportUnits="Absolute"
            TileMode="Tile"><VisualBrush.Visual><Path Fill="#008000" Data="M0,0 H8 V8 Z"/></VisualBrush.Visual>
            </VisualBrush>)") +
        R"(<Canvas Opacity="0.5">)" + cell(9, imageBrush("/rgb.png", kWhole)) +
        testGlyphs(R"(UnicodeString="A" Fill="#000000")", 16, 164, 76) + "</Canvas>";
    testPackage job = withImages();
    job.part("/f.ttf", testBlockFont().build());
    return job.page(testPageMarkup(kWidth, kHeight, content), {"/rgb.png", "/veil.png", "/keyed.png", "/f.ttf"});
}

// Fails the test on any reported event, then returns the first side only. The caller keeps the
// device and can go on to inspect its tags, sides or counters.
testPicture print(testDevice& device, const testPackage& job, const Configure& configure = {}) {
    testPrinter printer;
    device.attachTo(printer);
    printer.configure = configure;
    EXPECT_EQ(printer.print(job).events, "");
    return device.picture(0, kWidth, kHeight);
}

// For tests that need nothing but the picture, as the device ends with the call. A braced list
// such as {} selects this overload, since it can't bind to a testDevice&.
testPicture print(testDeviceOptions options, const testPackage& job, const Configure& configure = {}) {
    testDevice device(std::move(options));
    return print(device, job, configure);
}

// The default device gives the reference for each blend space, and the others must match it to
// within 3. Comparing devices alone would miss an error they share, so one pixel of the reference
// is checked against a known value first.
TEST(DeviceJob, EveryFormatShowsTheSamePageInBothBlendSpaces) {
    const testDeviceOptions devices[] = {
        {.pixel = Pixel::Rgb16, .managesColor = true},
        {.planeScales = {1, 1, 1}, .caps = VNO_CAPS_TRIM_BAND_TO_CONTENT},
        {.planeScales = {2, 1, 4}},
        {.pixel = Pixel::Cmy, .tagOption = VNO_OPTION_TAG2},
        {.tagOption = VNO_OPTION_TAG4, .managesColor = true},
    };
    // Black with alpha 128 over white leaves about 127 of 255. Blended in sRGB that is 0x7F;
    // blended in linear light, 0.498 encodes to about 187, which is 0xBB.
    for (const auto& [space, halfBlack] :
         {std::pair(cfgBlendSpace::sRGB, 0x7F7F7Fu), {cfgBlendSpace::scRGB, 0xBBBBBBu}}) {
        const Configure blending = [space](cfgSettings_t& settings) {
            settings.blendColorSpace = space;
            // This is 9600 bytes, or 16 rows of 200 three-byte pixels, against 48000 for the whole
            // page of 80 rows.
            settings.memBand = 16 * 3 * kWidth;
        };
        const testPicture expected = print({}, sampler(), blending);
        EXPECT_LE(testColorDistance(expected.at(86, 6), halfBlack), 2);
        for (const testDeviceOptions& device : devices) {
            // The pointer difference names the failing device by its index in the array.
            EXPECT_EQ(print(device, sampler(), blending).differences(expected, 3), 0u) << &device - devices;
        }
    }
}

TEST(DeviceJob, TagsSayWhatPaintedEachPixelThroughTransparencyToo) {
    for (const uint32_t option : {VNO_OPTION_TAG2, VNO_OPTION_TAG4, VNO_OPTION_TAG24}) {
        testDevice device({.tagOption = option});
        print(device, sampler());
        // At 150,6 the keyed image is transparent, so the paper must stay untouched although an
        // image was drawn there. At 167,73 a glyph lies over an image within the same canvas, and
        // the upper one, the text, must win.
        const struct {
            int x, y;
            testDevice::Tag tag;
        } probes[] = {{6, 6, testDevice::kGraphics},   {46, 6, testDevice::kImage},      {86, 6, testDevice::kImage},
                      {126, 6, testDevice::kImage},    {150, 6, testDevice::kUntouched}, {8, 70, testDevice::kText},
                      {60, 60, testDevice::kGraphics}, {190, 46, testDevice::kImage},    {167, 73, testDevice::kText}};
        for (const auto& [x, y, tag] : probes) {
            EXPECT_EQ(device.tag(0, x, y), tag) << option << ": " << x << "," << y;
        }
    }
}

TEST(DeviceJob, ACoarsePlaneHasNoGapsBetweenTheStripsOfAGradientOrTiles) {
    // The odd tile size and offset put edges between the pixels of the half-scale plane: the tile
    // starts at 43 on the page, which is 21.5 there, and ends at 60, which is 30. Edges rounded
    // separately for each tile could leave a gap.
    const std::string tiles = cell(1, R"(<VisualBrush Viewbox="0,0,17,17" Viewport="1,1,17,17" TileMode="Tile"
        ViewboxUnits="Absolute" ViewportUnits="Absolute"><VisualBrush.Visual><Path Fill="#008000"
        Data="M0,0 H17 V17 H0 Z"/></VisualBrush.Visual></VisualBrush>)");
    const testPackage job = testPackage().page(testPageMarkup(kWidth, kHeight, gradientCell(0) + tiles));
    EXPECT_EQ(print({.planeScales = {0.5, 1, 1}}, job).differences(print({}, job), 8), 0u);
}

TEST(DeviceJob, AColourThatIsOpaqueButForRoundingIsDrawnAsOpaque) {
    // The alpha is the largest float below 1. The result must be exactly black, with no tolerance.
    const testPackage job = testPackage().page(
        testPageMarkup(kWidth, kHeight, cell(0, R"(<SolidColorBrush Color="sc#0.99999994,0,0,0"/>)")));
    EXPECT_EQ(print({.planeScales = {1, 1, 1}}, job).at(6, 6), 0u);
}

TEST(DeviceJob, AModulesResamplerFindsEveryPixelFromItsRecords) {
    const auto noise = testPng{testRaster::noise(64, 64, 3, 8)}.bytes();
    // Viewbox and viewport are both 32 by 32, so a quarter turn or a mirroring moves whole pixels
    // without mixing them. That is why the pictures can be compared for equality.
    const std::string part = R"(<ImageBrush ImageSource="/n.png" Viewbox="16,8,32,32" Viewport="0,0,32,32"
        ViewboxUnits="Absolute" ViewportUnits="Absolute" )";
    testPackage job;
    job.part("/n.png", noise)
        .page(testPageMarkup(kWidth, kHeight,
                             cell(0, part + R"(Transform="0,1,-1,0,32,0"/>)") +
                                 cell(1, part + R"(TileMode="FlipXY" Transform="-1,0,0,1,5,7"/>)")),
              {"/n.png"});
    const testPicture expected = print({}, job);
    // A module that declines must still get the right page, by way of the fallback.
    EXPECT_EQ(print({.resampler = Resampler::Declines}, job), expected);
    for (const uint32_t pool : {1u << 20, 1u}) {
        testDevice device({.resampler = Resampler::Nearest});
        EXPECT_EQ(print(device, job, [&](cfgSettings_t& settings) { settings.memPool = pool; }), expected) << pool;
        // An equal picture could also come from the fallback, so the counter proves that the
        // module's own resampler did the work.
        EXPECT_GT(device.planesResampled, 1);
    }
}

// Three pages show the same image, but the format value is 40 for the first two sheets and 90 for
// the third. The second page must reuse the first conversion, which makes two in all.
TEST(DeviceJob, AnImageIsConvertedAgainOnlyWhenTheDeviceHasChangedItsFormat) {
    const std::string page = testPageMarkup(kWidth, kHeight, cell(0, imageBrush("/rgb.png", "0,0,36,36")));
    testPackage job = withImages();
    job.page(page, {"/rgb.png"}).page(page, {"/rgb.png"}).page(page, {"/rgb.png"});
    testDevice device({.pixel = Pixel::Cmy});
    device.media = [&, usual = device.media](VnoMediaFormat_t& answer) {
        usual(answer);
        answer.format1.value = device.sheets.size() < 2 ? 40 : 90;
    };
    device.customize = [usual = device.customize](VnoModuleTable& table) {
        // The usual entries go in first, because they would otherwise overwrite the replacement
        // below.
        usual(table);
        table.imageConvert = [](void* context, uint8_t, const VnoBand_t*, VnoBand_t* result) {
            // Fills the result with the format value it was made for, so a pixel tells which
            // conversion it came from: 40 shows as 0x282828.
            std::memset(result->planes[0].data, int(result->format), result->planes[0].stride * result->height);
            return testRecorder::Of(context).note("convert");
        };
    };
    int conversions = 0;
    device.onCall = [&](const std::string& call) {
        conversions += call == "convert";
        return VNO_ERR_SUCCESS;
    };
    print(device, job);
    EXPECT_EQ(conversions, 2);
    EXPECT_EQ(device.sides.at(1).pixel(6, 6), 40 * 0x010101u);
    EXPECT_EQ(device.sides.at(2).pixel(6, 6), 90 * 0x010101u);
}

// The built-in sRGB profile with two of its primaries exchanged, as the value of a ticket's parameter.
std::string embeddedProfile(std::string_view tag, std::string_view otherTag) {
    std::span<const uint8_t> bytes;
    palResourceLoadA(kPalThisModule, "Profiles", "sRGB.icm", bytes);
    std::vector profile(bytes.begin(), bytes.end());
    // The two tags differ only in their first letter, so exchanging those bytes makes each name
    // point at the other's data. The search stops at the first match, which is in the profile's
    // tag table ahead of the data.
    std::swap(std::ranges::search(profile, tag).front(), std::ranges::search(profile, otherTag).front());
    return testTicket(
        testFeature("psk:PageSourceColorProfile", "psk:RGB",
                    testScoredRef("psk:SourceColorProfileEmbedded", "psk:PageSourceColorProfileEmbedded")) +
        testParameter("psk:PageSourceColorProfileEmbedded", palToUtf8(palBase64Encode(profile))));
}

TEST(DeviceJob, AnUntaggedImageFollowsEachPagesEmbeddedProfile) {
    const std::string page = testPageMarkup(kWidth, kHeight, cell(0, imageBrush("/rgb.png", "0,0,36,36")));
    testPackage job = withImages();
    job.page(page, {"/rgb.png"}, embeddedProfile("rXYZ", "gXYZ"))
        .page(page, {"/rgb.png"}, embeddedProfile("rXYZ", "bXYZ"))
        .page(page, {"/rgb.png"});
    testDevice device({});
    print(device, job);
    size_t side = 0;
    // The probe hits the image's red pixel. Exchanging red with green turns it green, and with
    // blue, blue. The third page has no ticket and must show red again, so no profile may linger
    // from the page before.
    for (const uint32_t red : {0x00FF00, 0x0000FF, 0xFF0000}) {
        EXPECT_LE(testColorDistance(device.picture(side++, kWidth, kHeight).at(6, 6), red), 3) << red;
    }
}

}  // namespace
