/*
 * Tests colour conversion through the built-in profiles and links, the cmmApi functions and the
 * exported VnxCmm functions. Conversions run either through a testWorld, on 8-bit or 16-bit device
 * levels, or through a chain of profiles evaluated on fractional levels, which shows errors
 * smaller than one level. Expected values come from the sRGB formula, from round trips or from
 * tables of cases inside the tests.
 */
#include "support/basic/testFolders.h"
#include "support/world/testWorld.h"

namespace {

using testing::Each;
using testing::ElementsAre;

constexpr uint16_t kWide = VNO_COLOR_16BIT;

TEST(cmmBuiltIns, WhiteAndBlackAreExact) {
    // An empty black skips the black check, as for swop.icm, where zero ink is white. In the scRGB
    // and scGray rows black is 4096 and white 12288, so linear light from 0 to 1 spans 8192 steps,
    // with room on both sides.
    const struct {
        const char* name;
        testLevels white, black;
        uint16_t flags = 0;
    } kSources[] = {
        {"sRGB.icm", {255, 255, 255}, {0, 0, 0}},
        {"sRGB.icm", {65535, 65535, 65535}, {0, 0, 0}, kWide},
        {"sGray.icm", {255}, {0}},
        {"sGray.icm", {65535}, {0}, kWide},
        {"scRGB.icm", {12288, 12288, 12288}, {4096, 4096, 4096}, kWide},
        {"scGray.icm", {12288}, {4096}, kWide},
        {"swop.icm", {0, 0, 0, 0}, {}},
    };
    for (const auto& source : kSources) {
        for (const int32_t intent : {VNX_CMMINTENT_DEFAULT, VNX_CMMINTENT_RELATIVE}) {
            for (const std::string_view name : {"sRGB.icm", "sGray.icm", "swop.icm"}) {
                SCOPED_TRACE(testing::Message() << &source - kSources << " to " << name << ", intent " << intent);
                const testWorld world(testResource(source.name), testResource(name.data()), intent);
                ASSERT_EQ(world.result, 0);
                const size_t channels = world.world->outputChannels;
                EXPECT_EQ(world.convert(source.white, source.flags), testLevels(channels, channels == 4 ? 0 : 255));
                if (!source.black.empty() && channels != 4) {
                    EXPECT_EQ(world.convert(source.black, source.flags), testLevels(channels, 0));
                }
            }
        }
    }
}

TEST(cmmBuiltIns, TheLinksHaveTheSrgbCurve) {
    const testWorld toLinear(testResource("sRGB-scRGB.cw", "ColorWorlds"));
    const testWorld fromLinear(testResource("scRGB-sRGB.cw", "ColorWorlds"));
    const testLevels linear = toLinear.convert({0, 128, 255}, 0, kWide);
    // Level 128 is 0.502 of full scale, which the sRGB curve turns into 0.2159 of linear light:
    // 4096 + 0.2159 * 8192 is about 5865, the value sent back on the next line. There 60000 lies
    // far above white and has to be clipped to 255.
    EXPECT_THAT(linear, testNear({4096, 4096 + 0.2159f * 8192, 12288}, 2));
    EXPECT_THAT(fromLinear.convert({0, 5865, 60000}, kWide), ElementsAre(0, 128, 255));
    for (const testLevels& extreme : {testLevels(3, 0), testLevels(3, 255)}) {
        EXPECT_EQ(fromLinear.convert(toLinear.convert(extreme, 0, kWide), kWide), extreme);
    }
    EXPECT_EQ(toLinear.world->inputSpace, cmnTag("sRGB"));
    EXPECT_EQ(toLinear.world->outputSpace, cmnTag("RGBd"));
}

TEST(cmmBuiltIns, GreysOfLinearLightAreTrueDownToBlack) {
    const std::vector<uint8_t> xyz = testWritten(cmmSpaceProfileCreate(kCmmXyz));
    const std::vector<uint8_t> yxy = testWritten(cmmSpaceProfileCreate(kCmmYxy));
    const VnxDataSource_t srgb = testResource("sRGB.icm");
    const struct {
        testWorld world;
        // Device levels for linear light 0 and 1, between which the greys are interpolated. For
        // Yxy both ends have the same chromaticity, so just the first channel moves.
        testLevels black, white;
        float tolerance = 1;
    } kCases[] = {
        {{testResource("scRGB.icm"), srgb}, testLevels(3, 4096), testLevels(3, 12288)},
        {testWorld(testResource("scRGB-sRGB.cw", "ColorWorlds")), testLevels(3, 4096), testLevels(3, 12288)},
        {{testMemory(xyz), srgb}, {0, 0, 0}, {31594, 32768, 27030}},
        // The chromaticity of white lies between the points of the table.
        {{testMemory(yxy), srgb}, {0, 22661, 23502}, {65535, 22661, 23502}, 7},
    };
    for (const auto& [world, black, white, tolerance] : kCases) {
        for (int level = 0; level < 256; ++level) {
            const float v = float(level) / 255;
            // Up to level 10 (10 / 255 = 0.0392) the straight part of the sRGB curve applies, from
            // level 11 (0.0431) the power part. Level 10 gives light 0.00304, about 4121 in the
            // scRGB rows, and must come back as 10.
            const float light = v <= 0.04045f ? v / 12.92f : std::pow((v + 0.055f) / 1.055f, 2.4f);
            testLevels grey(3);
            std::ranges::transform(black, white, grey.begin(),
                                   [=](float from, float to) { return std::lerp(from, to, light) + 0.5f; });
            ASSERT_THAT(world.convert(grey, kWide), testNear(testLevels(3, float(level)), tolerance));
        }
    }
}

// If both profiles describe the same encoding, the chain cancels out. The tolerance of 0.4 is
// below half a level, so a result that passes still rounds to the level put in.
TEST(cmmBuiltIns, TheSrgbProfileIsTheSrgbEncoding) {
    cmmSequence chain = testChain({cmmSpaceProfileCreate(kCmmSrgb), testBuiltIn("sRGB.icm")});
    for (const testLevels& color : {testLevels{255, 0, 0}, {3, 250, 128}, {60, 10, 200}}) {
        EXPECT_THAT(testEvaluate(chain, color), testNear(color, 0.4f));
    }
}

TEST(cmmBuiltIns, ThePressProfileGivesItsMeasurementsAndInvertsThem) {
    const cmmProfile press = testBuiltIn("swop.icm");
    const cmmProfile lab = cmmSpaceProfileCreate(kCmmLab);
    cmmSequence measure = testChain({press, lab}, cmmIntent_t::Absolute);
    cmmSequence separate = testChain({lab, press}, cmmIntent_t::Absolute);
    // Inks are in levels, so 25.5 and 102 are 10 and 40 percent. Lightness is scaled from 0-100 to
    // 0-255, and a and b are offset by 128: 200.08 is an a of about 72.
    const std::pair<testLevels, testLevels> kPatches[] = {
        {{0, 255, 0, 0}, {47.84f * 2.55f, 200.08f, 124.89f}},
        {{25.5f, 102, 0, 0}, {69.68f * 2.55f, 151.43f, 119.39f}},
    };
    for (const auto& [inks, color] : kPatches) {
        EXPECT_THAT(testEvaluate(measure, inks), testNear(color, 0.5f));
        // Different ink mixtures can give the same colour, so the separation is judged by
        // measuring its result again, not by comparing inks. Errors of both directions add up
        // here.
        EXPECT_THAT(testEvaluate(measure, testEvaluate(separate, color)), testNear(color, 2.5f));
    }
    // Lightness 0 with neutral a and b asks for the darkest colour. Its four inks may total 311
    // percent, or 793 of the possible 1020 levels.
    const testLevels darkest = testEvaluate(separate, {0, 128, 128});
    EXPECT_LE(darkest[0] + darkest[1] + darkest[2] + darkest[3], 3.11f * 255);
}

TEST(cmmApi, ProfilesAreReadChangedAndSaved) {
    using enum cmmResult_t;
    const testFolder folder;
    const cmmPath_t path = cmmPathCreate(folder.path("gray.icm"));
    const std::vector<uint8_t> bytes = testWritten(testBuiltIn("sGray.icm"));
    cmmProfileHandle_t profile;
    ASSERT_EQ(cmmApiProfileLoad({bytes}, profile), Success);

    cmmIccHeader_t header;
    ASSERT_EQ(cmmApiProfileGetHeader(profile.get(), header), Success);
    EXPECT_EQ(header.colorSpace, kCmmGray);
    header.intent = cmmIntent_t::Saturation;
    EXPECT_EQ(cmmApiProfileSetHeader(profile.get(), header), Success);
    // Read before the tag is added, so count is the index of the new tag. The data is then
    // replaced at that index, and the saved file must show the same tag by index and by signature.
    size_t count = 0;
    ASSERT_EQ(cmmApiProfileGetTagCount(profile.get(), count), Success);
    EXPECT_EQ(cmmApiProfilePutTag(profile.get(), cmnTag("note"), testBytes("first")), Success);
    EXPECT_EQ(cmmApiProfileSetTagData(profile.get(), count, testBytes("second")), Success);
    ASSERT_EQ(cmmApiProfileSaveFile(path, profile.get()), Success);

    cmmProfileHandle_t saved;
    ASSERT_EQ(cmmApiProfileLoad({.path = path}, saved), Success);
    EXPECT_EQ(saved->header().intent, cmmIntent_t::Saturation);
    cmmTagEntry_t entry, found;
    std::vector<uint8_t> data;
    EXPECT_EQ(cmmApiProfileGetTagEntry(saved.get(), count, entry), Success);
    EXPECT_EQ(cmmApiProfileFindTag(saved.get(), cmnTag("note"), found), Success);
    EXPECT_EQ(cmmApiProfileGetTagData(saved.get(), cmnTag("note"), data), Success);
    EXPECT_EQ(entry, found);
    EXPECT_EQ(testText(data), "second");
    // One past the last tag is answered with success and an empty entry. Since entry still holds
    // the note tag from above, the comparison proves that it is overwritten.
    EXPECT_EQ(cmmApiProfileGetTagEntry(saved.get(), count + 1, entry), Success);
    EXPECT_EQ(entry, cmmTagEntry_t{});
    EXPECT_EQ(cmmApiProfileGetHeader(nullptr, header), Profile);
}

TEST(cmmApi, ImagesKeepOrBorrowTheirPixels) {
    using enum cmmResult_t;
    const cmmPixelGeometry_t geometry{.channels = 1, .width = 3, .rows = 2, .sampleSize = 1};
    uint8_t pixels[] = {1, 2, 3, 4, 5, 6}, read[6] = {};
    for (const bool copy : {true, false}) {
        cmmImageHandle_t image;
        ASSERT_EQ(cmmApiImageWrap(image, copy, geometry), Success);
        EXPECT_EQ(cmmApiImageSetRows(image, 2, pixels), Success);
        EXPECT_EQ(image->pixels() == pixels, !copy);
        uint32_t rows = 0;
        // The copying round leaves 6 in read[5]. Without this reset the borrowing round, which
        // reports two rows but fills nothing in, could not be told from it.
        std::ranges::fill(read, 0);
        EXPECT_EQ(cmmApiImageGetRows(image, rows, read), Success);
        EXPECT_EQ(rows, 2u);
        EXPECT_EQ(read[5], copy ? 6 : 0);

        const testFolder folder;
        ASSERT_EQ(cmmApiImageSaveFile(cmmPathCreate(folder.path("image")), image), Success);
        EXPECT_EQ(testReadFile(folder.path("image")), testWritten(*image));
    }
    cmmImageHandle_t none;
    EXPECT_EQ(cmmApiImageSetRows(none, 2, pixels), Failure);
}

TEST(cmmExports, SourcesOfEveryKind) {
    const testFolder folder;
    const std::vector<uint8_t> bytes = testWritten(testBuiltIn("sGray.icm"));
    const std::string path = folder.write("gray.icm", testText(bytes));
    // The ICC header is 128 bytes long, so this file is one byte short of it and fails for both
    // loading and querying. The 200-byte memory case below has the whole header but not the whole
    // profile: enough for a query, too little for a load.
    const std::string shortPath = folder.write("short.icm", testText(bytes).substr(0, 127));
    const std::string missing = folder.path("missing.icm");
    VnxCmmContext_t* context = VnxCmmInit();
    VnxCmmProfile_t* loaded = nullptr;
    const VnxDataSource_t memory = testMemory(bytes);
    ASSERT_EQ(VnxCmmProfileLoad(context, &memory, &loaded), 0);

    const struct {
        VnxDataSource_t source;
        // The two answers can differ for one source: a memory size of 0 is accepted by the load
        // and refused by the query, and a missing file has a separate code in each.
        int32_t load, query;
    } kCases[] = {
        {memory, 0, 0},
        {{VNX_SOURCE_MEMORY, bytes.data(), 0}, 0, VNX_ERR_INVALIDPARAM},
        {{VNX_SOURCE_MEMORY, bytes.data(), 200}, VNX_ERR_CMMPROFILE, 0},
        {{VNX_SOURCE_FILE, path.c_str()}, 0, 0},
        {{VNX_SOURCE_FILE, shortPath.c_str()}, VNX_ERR_CMMPROFILE, VNX_ERR_READFAILURE},
        {{VNX_SOURCE_FILE, missing.c_str()}, kPalFileNotFound, VNX_ERR_FILENOTFOUND},
        {{VNX_SOURCE_PROFILE, loaded}, 0, 0},
        {testResource("sGray.icm"), 0, 0},
        {{VNX_SOURCE_RESOURCE_W, nullptr, 0, u"Profiles", u"sGray.icm"}, 0, 0},
        {testResource("none.icm"), VNX_ERR_UNSPECIFIED, VNX_ERR_UNSPECIFIED},
        {{6, bytes.data()}, VNX_ERR_UNSUPPORTED, VNX_ERR_UNSUPPORTED},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(&c - kCases);
        VnxCmmProfile_t* profile = nullptr;
        VnxCmmProfileInfo_t info{};
        EXPECT_EQ(VnxCmmProfileLoad(context, &c.source, &profile), c.load);
        VnxCmmProfileDestroy(profile);
        EXPECT_EQ(testWorld(c.source, memory).result, c.load);
        EXPECT_EQ(VnxCmmProfileQuery(context, &c.source, &info), c.query);
        EXPECT_EQ(info.colorSpace, c.query ? 0 : VNX_CMMCOLORSPACE_GRAY);
    }
    // Kept until after the loop, since the VNX_SOURCE_PROFILE row refers to it.
    VnxCmmProfileDestroy(loaded);
    VnxCmmDeinit(context);
}

TEST(cmmExports, QueryNamesColourSpaces) {
    const struct {
        cmmSignature_t space;
        // Zero channels marks a space that the query must refuse. In the CLR signatures the first
        // character is the count, running on in ASCII after 9: a colon is 10, a question mark 15,
        // while A would be 17 and is refused. Their codes are the count plus 16, so 3 gives 19;
        // MCH6 has 32 instead.
        uint32_t code, channels;
    } kCases[] = {{kCmmScrgb, 10, 3},       {kCmmCmyk, 15, 4},       {cmnTag("3CLR"), 19, 3}, {cmnTag(":CLR"), 26, 10},
                  {cmnTag("?CLR"), 31, 15}, {cmnTag("MCH6"), 32, 6}, {cmnTag("ACLR"), 0, 0},  {kCmmSpectrum, 0, 0}};
    for (const auto& c : kCases) {
        cmmProfile profile;
        profile.setHeader({.colorSpace = c.space});
        const std::vector<uint8_t> bytes = testWritten(profile);
        const VnxDataSource_t source = testMemory(bytes);
        VnxCmmProfileInfo_t info{};
        EXPECT_EQ(VnxCmmProfileQuery(nullptr, &source, &info), c.channels ? 0 : VNX_ERR_READFAILURE);
        EXPECT_EQ(std::pair(info.colorSpace, info.channelCount), std::pair(c.code, c.channels));
    }
}

TEST(cmmExports, ColoursAreCheckedAndMayBeReversed) {
    const testWorld world(testResource("sRGB.icm"), testResource("swop.icm"));
    testLevels inks = world.convert({200, 30, 90});
    std::array<uint8_t, 4> bytes;
    // This call reads its input bytes in reversed channel order but returns the inks in normal
    // order, so it matches the conversion of {200, 30, 90} above. With the flag set on both sides,
    // as below, the inks come back reversed as well.
    ASSERT_EQ(VnxCmmWorldApplyColor(world.world, std::array<uint8_t, 3>{90, 30, 200}.data(), bytes.data()), 0);
    EXPECT_EQ(testLevels(bytes.begin(), bytes.end()), inks);
    std::ranges::reverse(inks);
    EXPECT_EQ(world.convert({90, 30, 200}, VNO_COLOR_REVERSE, VNO_COLOR_REVERSE), inks);

    const auto resultFor = [&](VnxCmmColor_t input, VnxCmmColor_t output) {
        return VnxCmmWorldApplyColorEx(world.world, &input, &output);
    };
    // The output may have more channels than the four inks, up to 8 here, while 9 is refused and 3
    // could not hold them. On the input side, 4 is refused for the three channels of sRGB.
    EXPECT_EQ(resultFor({.channelCount = 3}, {.channelCount = 8, .flags = kWide}), 0);
    EXPECT_EQ(resultFor({.channelCount = 4}, {.channelCount = 4}), VNX_ERR_INVALIDPARAM);
    EXPECT_EQ(resultFor({.channelCount = 3}, {.channelCount = 3}), VNX_ERR_INVALIDPARAM);
    EXPECT_EQ(resultFor({.channelCount = 3}, {.channelCount = 9, .flags = kWide}), VNX_ERR_INVALIDPARAM);
}

TEST(cmmExports, ImagesFollowTheirPlaneRecords) {
    testWorld world(testResource("sGray.icm"), testResource("sGray.icm"));
    VnxCmmWorldDestroy(world.world);
    const VnxDataSource_t gray = testResource("sGray.icm");
    ASSERT_EQ(VnxCmmWorldCreate(world.context, &gray, VNX_CMMINTENT_DEFAULT, 0, nullptr, &world.world), 0);

    // Two rows of one pixel, pure in the first and second channel. The stride is 8 bytes for 6
    // bytes of samples, so each 7 is padding. Likewise the second and fourth 9 in levels are
    // destination padding and must survive.
    uint16_t pixels[] = {65535, 0, 0, 7, 0, 65535, 0, 7};
    std::array<uint8_t, 4> levels = {9, 9, 9, 9};
    const auto imageOf = [](void* data, uint8_t bits, uint16_t flags, uint32_t stride) {
        VnxCmmImage_t image{.width = 1, .height = 2};
        image.planes[0] = {
            .bitsPerSample = bits, .flags = flags, .stride = stride, .data = static_cast<uint8_t*>(data)};
        return image;
    };
    const VnxCmmImage_t source = imageOf(pixels, 48, VNO_PLANE_16BIT, 8);
    VnxCmmImage_t destination = imageOf(levels.data(), 8, 0, 2);
    ASSERT_EQ(VnxCmmWorldApplyImageEx(world.world, &source, &destination), 0);
    EXPECT_THAT(levels, ElementsAre(130, 9, 220, 9));
    // Without Ex the channels are read in reverse, so the first pixel counts as pure blue and
    // gives 70 where red gave 130. Green stays in the middle and keeps 220.
    ASSERT_EQ(VnxCmmWorldApplyImage(world.world, &source, &destination), 0);
    EXPECT_THAT(levels, ElementsAre(70, 9, 220, 9));

    const VnxCmmImage_t oneBit = imageOf(pixels, 1, 0, 8);
    EXPECT_EQ(VnxCmmWorldApplyImageEx(world.world, &oneBit, &destination), VNX_ERR_CMMIMAGE);
    EXPECT_EQ(VnxCmmWorldApplyImageEx(world.world, &destination, &destination), VNX_ERR_CMMAPPLY);
}

}  // namespace
