/*
 * Prints a spool onto a recording device, with the device, the settings and the stream all dealt
 * from one number, and builds the small fonts, images, profiles and markup that jobs can use. One
 * Choices object goes by reference through all three, so what each draw gives depends on the draws
 * before it. The device's callbacks refuse sides that are too long and calls past a limit, and the
 * events left in the printout help decide the answer.
 */
#include "fuzzPrint.h"

#include <xpsfilter/vnx.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "common/cmnByteView.h"
#include "common/cmnFormat.h"
#include "platform/palLibrary.h"
#include "platform/palResource.h"
#include "support/bilevel/testBilevel.h"
#include "support/fontdata/testPostScript.h"
#include "support/image/testImageFiles.h"
#include "support/package/testTrickleStream.h"
#include "support/print/testPrinter.h"
#include "support/recorder/testRecorder.h"

namespace {

constexpr int kMostCalls = 400;
constexpr uint32_t kMostInks = 4;
constexpr int64_t kLongestSide = 1200;

// Deals choices from a number, scrambled so that neighbouring numbers share none.
class Choices {
public:
    // The product wraps modulo 2^64, and the shift drops its low eight bits, which depend on the
    // low eight bits of the variant alone. Variant 0 leaves the state at 0.
    explicit Choices(size_t variant) : state_(variant * 0x9E3779B97F4A7C15u >> 8) {}

    // Takes the lowest digit of the state in base `count` and keeps the rest. From 23, among(4)
    // answers 3 and leaves 5, then oneIn(2) gets 1, which is true, and leaves 2. A draw added in
    // the middle changes the later ones for the same variant. The count must not be 0.
    uint32_t among(uint32_t count) { return uint32_t(std::exchange(state_, state_ / count) % count); }
    bool oneIn(uint32_t count) { return among(count) == count - 1; }

private:
    uint64_t state_;
};

class Device : public testRecorder {
public:
    explicit Device(Choices& choices) {
        constexpr uint32_t kCaps[] = {
            0, VNO_CAPS_ORIENTED_MEDIA | VNO_CAPS_BAND_SKIP,
            VNO_CAPS_OPT_GRAY | VNO_CAPS_HETERO_BANDING | VNO_CAPS_TRIM_BAND_TO_CONTENT | VNO_CAPS_MANUAL_DUPLEX,
            VNO_CAPS_OPT_BW | VNO_CAPS_TRIM_SIDE_TO_CONTENT | VNO_CAPS_REPEAT_SHEET | VNO_CAPS_SMART_COLLATE};
        constexpr uint32_t kOptions[] = {
            0, VNO_OPTION_PRINT_TICKETS | VNO_OPTION_SIDE_ORDER | VNO_OPTION_SIDE_MEDIA_OVERRIDE,
            VNO_OPTION_BRUSH_SCALE | VNO_OPTION_PEN_SCALE | VNO_OPTION_IMAGE_HINTS | VNO_OPTION_THINLINE_HINTS |
                VNO_OPTION_COLLECT_INSETS};
        caps = kCaps[choices.among(4)] | VNO_CAPS_BAND_HEIGHT;
        options = kOptions[choices.among(3)];
        answer(VNO_QUERY_BAND_HEIGHT, VnoBandHeight_t{.rows = choices.oneIn(2) ? 24u : 0u});

        constexpr uint32_t kTags[] = {0, 0, 0, VNO_OPTION_TAG2, VNO_OPTION_TAG4, VNO_OPTION_TAG24};
        options |= kTags[choices.among(6)];

        // No inks in two cases of three, otherwise one or four. The inner draw happens only in the
        // third case, so the later choices shift with it.
        const uint32_t inks = choices.oneIn(3) ? (choices.oneIn(2) ? kMostInks : 1) : 0;
        const uint32_t bits = 1u << choices.among(3);
        // Reads halftoned_ when called, not now. Only halftonesInstall fills it, so with inks
        // customize has to run before this answer is asked for.
        media = [this, inks](VnoMediaFormat_t& answer) {
            answer.flags |= VNO_MEDIA_FORMAT2;
            answer.format2 = testRasterFormat(2, VNO_FORMAT_SRGB | VNO_FORMAT_WHITE_HI, 24, 1, 24);
            if (inks) {
                answer.format1 = answer.format2 = halftoned_;
            }
        };
        customize = [this, inks, bits](VnoModuleTable& table) {
            table.band = band;
            table.sideBeginEx = sideBegin;
            if (inks) {
                halftonesInstall(table, inks, bits);
            }
        };
        onCall = [this](const std::string&) { return ++callCount_ > kMostCalls ? VNO_ERR_WRITEFAILURE : 0; };
    }
    ~Device() { VnxHalftoneDestroy(halftone_); }

private:
    static Device& Self(void* context) { return static_cast<Device&>(Of(context)); }

    static int32_t sideBegin(void* context, const VnoSide_t* side) {
        const VnoRect_t& rect = side->rect;
        // Widening the first operand makes the subtraction 64-bit, so coordinates at the ends of
        // the 32-bit range cannot overflow. A side of exactly 1200 passes.
        const bool fits = std::max(int64_t(rect.right) - rect.left, int64_t(rect.bottom) - rect.top) <= kLongestSide;
        return fits ? Self(context).note("side") : VNO_ERR_WRITEFAILURE;
    }

    // The copy lets the address sanitizer see that the planes are as large as they claim.
    static int32_t band(void* context, const VnoBand_t* band) {
        for (const VnoPlane_t& plane : std::span(band->planes, band->planeCount)) {
            // Each plane overwrites the one before. Widening the stride first keeps the product
            // from wrapping in 32 bits.
            Self(context).plane_.assign(plane.data, plane.data + size_t(plane.stride) * plane.height);
        }
        return Self(context).note("band");
    }

    // Inverts three bytes and adds their minimum as a fourth, without taking it out of the others:
    // 30, 100, 200 become 225, 155, 55 and 55. White gives four zeros. There must be room for four
    // bytes at `inks`.
    static void inksMix(const uint8_t* bgr, uint8_t* inks) {
        std::transform(bgr, bgr + 3, inks, std::bit_not<uint8_t>());
        inks[3] = std::min({inks[0], inks[1], inks[2]});
    }

    static int32_t imageConvert(void*, uint8_t, const VnoBand_t* source, VnoBand_t* destination) {
        const VnoPlane_t &from = source->planes[0], &to = destination->planes[0];
        for (size_t y = 0; y < to.height; ++y) {
            for (size_t x = 0; x < to.width; ++x) {
                inksMix(from.data + y * from.stride + 3 * x, to.data + y * to.stride + kMostInks * x);
            }
        }
        return VNO_ERR_SUCCESS;
    }

    // One plane of grey, or four in a colour space of the device's own.
    void halftonesInstall(VnoModuleTable& table, uint32_t inks, uint32_t bits) {
        testScreen_t screen = testOrderedDither(VNX_HTID_GRAY);
        screen.bits = uint16_t(bits);
        const fuzzBytes screens = testScreenSet({screen});
        const VnxDataSource_t source{VNX_SOURCE_MEMORY, screens.data(), uint32_t(screens.size())};
        const std::vector<VnxHalftoneChannel_t> channels(inks, {VNX_HTID_GRAY, bits});
        // Four inks get no white-high mark, which agrees with inksMix giving 0 for white. The
        // format has to be complete before VnxHalftoneLoad gets it.
        halftoned_ =
            testRasterFormat(1, inks == 1 ? VNO_FORMAT_SGRAY | VNO_FORMAT_WHITE_HI : 0, 8 * inks, inks, uint8_t(bits));
        halftoned_.planes[0].flags = inks == 1 ? VNO_FORMAT_PLANE_WHITE_HI : 0;
        VnxHalftoneLoad(halftone_, &source, &halftoned_, inks, channels.data());
        table.imageConvert = imageConvert;
        table.colorConvert = [](void*, uint32_t, uint8_t*, uint32_t, const uint8_t* bgr, uint8_t* result) {
            inksMix(bgr, result);
            return VNO_ERR_SUCCESS;
        };
        table.textureColor = [](void* c, uint32_t, uint8_t*, const uint8_t* pixel, VnoTexture_t* texture) {
            return VnxHalftoneTextureColor(Self(c).halftone_, Self(c).helperContext, pixel, texture);
        };
        table.textureImage = [](void* c, uint8_t*, const VnoBand_t* image, VnoTexture_t* texture) {
            return VnxHalftoneTextureImage(Self(c).halftone_, Self(c).helperContext, image, texture);
        };
    }

    VnoRasterFormat_t halftoned_{};
    VnxHalftone_t* halftone_ = VnxHalftoneCreate();
    fuzzBytes plane_;
    int callCount_ = 0;
};

// Settings joined in one chain of assignments share a single draw, so they switch together and use
// up one digit.
void settingsChoose(cfgSettings_t& settings, Choices& choices) {
    settings.memInput = settings.memOutput = 4096;
    settings.errorPages = choices.oneIn(32);
    settings.checkZipIntegrity = choices.oneIn(4);
    settings.backingDecode = choices.oneIn(2);
    settings.upscaleMethod = settings.downscaleMethod = cfgResample(choices.among(3));
    settings.blendColorSpace = choices.oneIn(8) ? cfgBlendSpace::scRGB : cfgBlendSpace::sRGB;
    settings.glyphsForce = settings.blendColorSpace == cfgBlendSpace::scRGB;
    settings.rasterizer = choices.oneIn(8) ? cfgRasterizer::Gdi : cfgRasterizer::Engine;
    settings.flattenTinyTilesImg = settings.flattenTinyTilesVisBrush = choices.oneIn(4);
    settings.glyphsGreek = settings.glyphsVectorize = choices.oneIn(4);
    settings.glyphsGreekThreshold = settings.glyphsVectorizeThreshold = 20;
    settings.nupMismatchRotate = settings.nupScaleMedia = settings.wmZoom = choices.oneIn(4);
    settings.flattenCurves = settings.flattenStrokes = settings.flattenLinearGradient = settings.flattenRadialGradient =
        settings.flattenOpacity = settings.flattenOpacityMask = choices.oneIn(4);
    settings.nupEjectOnNewSize = settings.nupSingleLayout = settings.wmZoomClip = settings.featureEpd =
        choices.oneIn(4);
    if (choices.oneIn(8)) {
        settings.memPool = settings.memBand = 16 << 10;
        settings.texturePool = 0;
    }
    // Depends on the rotation drawn above, so it must come after it.
    settings.nupMismatchAngle = settings.nupMismatchRotate ? 90 : 0;
}

}  // namespace

bool fuzzPrint(fuzzBytes spool, size_t variant, const std::string& folder) {
    // Held, so that the jobs do not load and unload it.
    static palLibrary module;
    [[maybe_unused]] static const palError loaded = module.load(testRecorder::Path());

    Choices choices(variant);
    // Built before the printer and so destroyed after it. The device draws first, then the stream
    // below; the settings draw whenever the printer calls configure.
    Device device(choices);
    testPrinter printer;
    printer.name = device.printerName();
    printer.printer.data.setString(u"Ocm", testRecorder::Path());
    if (!folder.empty()) {
        printer.user.folders = {folder};
    }
    printer.configure = [&](cfgSettings_t& settings) { settingsChoose(settings, choices); };

    testTrickleStream stream(std::move(spool), {.seekable = !choices.oneIn(4)});
    const testPrintout out = printer.print(stream);
    if (std::getenv("XPS_FUZZ_VERBOSE")) {
        std::fputs(out.events.c_str(), stderr);
    }
    return out.succeeded && out.events.empty();
}

// Has to match the parts that fuzzResources adds, name for name.
const std::vector<std::string> kFuzzResourceNames = {"/f.ttf", "/c.otf",   "/i.png",    "/a.png", "/i.jpg",
                                                     "/i.tif", "/rgb.icc", "/gray.icc", "/r.dict"};

// Markup that uses the dictionary refers to its keys: b for a half-transparent red brush, g for a
// closed triangle.
testPackage fuzzResources(testZipForm form) {
    testPackage job(form);
    job.part("/f.ttf", fuzzSmallTrueType(kTestLiberation, 24))
        .part("/c.otf", fuzzSmallOpenType())
        .contentType("/c.otf", opcPartType_t::Font)
        .part("/i.png", testPng{testRaster::noise(7, 5, 3, 8)}.bytes())
        .part("/a.png", testPng{testRaster::noise(6, 6, 4, 8)}.bytes())
        .part("/i.jpg", testJpeg{testRaster::noise(9, 8, 1, 8)}.bytes())
        .part("/i.tif", testTiff{.raster = testRaster::noise(11, 7, 1, 1), .photometric = 0}.bytes())
        .part("/rgb.icc", fuzzBuiltInProfile("sRGB.icm"))
        .part("/gray.icc", fuzzBuiltInProfile("sGray.icm"))
        .part("/r.dict", R"(<ResourceDictionary xmlns="http://schemas.microsoft.com/xps/2005/06"
            xmlns:x="http://schemas.microsoft.com/xps/2005/06/resourcedictionary-key">
            <SolidColorBrush x:Key="b" Color="#80FF0000"/><PathGeometry x:Key="g" Figures="M 1,1 L 30,9 9,30 Z"/>
            </ResourceDictionary>)");
    return job;
}

// The source must hold no apostrophe, and the attributes must not repeat one already written here,
// since XML allows each name once in a tag.
std::string fuzzImagePath(std::string_view source, std::string_view attributes) {
    return cmnFormat(
        "<Path Data='M 2,2 H 60 V 50 H 2 Z'><Path.Fill><ImageBrush ImageSource='%s' Viewbox='0,0,8,8' "
        "Viewport='3,3,30,20' ViewboxUnits='Absolute' ViewportUnits='Absolute' %s/></Path.Fill></Path>",
        source, attributes);
}

// Cuts the font to its first glyphs by shortening its tables. It needs at least 5 of them, since
// the character map starts at glyph 4: with 24, the letters A to T take glyphs 4 to 23.
fuzzBytes fuzzSmallTrueType(const char* installed, int glyphCount) {
    const testSfnt whole = testSfnt::parse(testInstalledFont(installed));
    testSfnt font;
    for (const char* tag : {"head", "hhea", "maxp", "OS/2", "cvt ", "fpgm", "prep", "glyf", "loca", "hmtx"}) {
        font.tables[tag] = whole.tables.at(tag);
    }
    const auto count = size_t(glyphCount);
    const bool longOffsets = cmnByteView(font.tables["head"]).u16(50) != 0;
    const cmnByteView loca(whole.tables.at("loca"));
    // The loca entry after the last kept glyph tells where that glyph ends. Short entries hold
    // half the offset: for 24 glyphs the word at byte 48 is doubled, and loca keeps 25 entries in
    // 50 bytes.
    font.tables["glyf"].resize(longOffsets ? loca.u32(4 * count) : 2 * loca.u16(2 * count));
    font.tables["loca"].resize((count + 1) * (longOffsets ? 4 : 2));
    // Four bytes for each glyph, an advance and a bearing, which is why the metric count in hhea
    // is set to glyphCount below.
    font.tables["hmtx"].resize(4 * count);
    font.tables["cmap"] = testCmap({{3, 1, testSegmentMap('A', 'A' + glyphCount - 5, 4)}});
    // Version 3 of post has no glyph names, so its 32-byte header is the whole table.
    font.tables["post"] = testLongs({0x30000}) + testData(28);
    font.tables["name"] = testNames({{3, 1, 0x409, 1, u"Small"}, {3, 1, 0x409, 4, u"Small Regular"}});
    return font.setWord("maxp", 4, glyphCount).setWord("hhea", 34, glyphCount).build();
}

// With fewer than 1240 subroutines, CFF adds a bias of 107 to the operand. So 0 callsubr reaches
// index 107, the last of the 108 local ones, and -107 callgsubr reaches index 0, the only global
// one.
fuzzBytes fuzzSmallOpenType() {
    testSfnt font =
        testCff{
            .glyphs = {"endchar", "600 0 50 400 50 hstem 10 80 vstem 10 hmoveto 0 callsubr -107 callgsubr endchar",
                       "0 20 hstem 5 30 hintmask #C0 9 9 rmoveto 99 200 300 50 80 -250 rrcurveto endchar"},
            .fontDicts = {{"-10 10 490 10 BlueValues 80 StdVW", std::vector<std::string>(108, "80 vlineto return")}},
            .globalSubrs = {"300 400 -300 hlineto return"}}
            .wrap();
    font.tables["cmap"] = testCmap({{3, 1, testSegmentMap('A', 'B', 1)}});
    return font.build();
}

fuzzBytes fuzzBuiltInProfile(const char* name) {
    std::span<const uint8_t> bytes;
    palResourceLoadA(kPalThisModule, "Profiles", name, bytes);
    return {bytes.begin(), bytes.end()};
}
