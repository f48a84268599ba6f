/*
 * Prints small jobs to a recorded output module and checks which ink or gray value reaches the
 * device's pixels. Inkjet plugs a halftoning device of three inks into the module table, and
 * manageColor lays profile-aware entries over it. The callbacks capture nothing and find the
 * test's recorder through their context argument. A test installs them before the run and
 * afterwards compares rows of columns, single pixels or the list of calls that the module noted.
 */
#include <malloc.h>
#include "platform/palResource.h"

#include "common/cmnOwnership.h"
#include "testPrint.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr uint32_t kInks = 7, kGray = 9;

// Uses EXPECT because an ASSERT would need a function that returns void. The span does not own its
// bytes, so the callers copy them into a vector for the job's part.
std::span<const uint8_t> builtInProfile(const char* name) {
    std::span<const uint8_t> bytes;
    EXPECT_EQ(palResourceLoadA(kPalThisModule, "Profiles", name, bytes), kPalOk);
    return bytes;
}

// Half-transparent paint reaches the device as an image.
const std::string kOpaqueAndBlended =
    testBox("#FF0000", 3, 0, 40, 8) + testBox("#FF000000", 5, 20, 43, 28, R"(Opacity="0.5")");

// A device of three 1-bit planes, C, M and Y, in a colour space of its own. A sample of 255 is solid ink, 0 is none,
// and anything else inks the columns that are multiples of three.
struct Inkjet {
    static uint8_t* allocate(void* context, VnoPlane_t& plane, uint32_t width, uint32_t height) {
        testRecorder& module = testRecorder::Of(context);
        // Rows are padded to 32-bit words: 3 columns take (3 + 31) / 32 * 4 = 4 bytes, and 40
        // columns take 8.
        plane = {.bitsPerSample = 1, .drawn = 1, .width = width, .height = height, .stride = (width + 31) / 32 * 4};
        plane.data =
            static_cast<uint8_t*>(module.helpers->VnxTextureAlloc(module.helperContext, plane.stride * height));
        // Zeroed rows mean no ink, which lets textureImage OR in just the inked bits.
        return static_cast<uint8_t*>(std::memset(plane.data, 0, plane.stride * height));
    }

    static int32_t colorConvert(void* context, uint32_t format, uint8_t*, uint32_t, const uint8_t* bgr, uint8_t* cmy) {
        // The reverse iterator writes from cmy[2] downwards, so blue becomes yellow and red
        // becomes cyan, each inverted. Red, which is 0, 0, 255 in BGR, gives 0, 255, 255 in CMY.
        std::transform(bgr, bgr + 3, std::reverse_iterator(cmy + 3), [](uint8_t v) { return uint8_t(~v); });
        return format == kInks ? testRecorder::Of(context).note("color") : VNO_ERR_INVALIDPARAM;
    }

    static int32_t imageConvert(void* context, uint8_t, const VnoBand_t* from, VnoBand_t* to) {
        for (uint32_t y = 0; y < from->height; ++y) {
            for (uint32_t i = 0; i < from->width * 3; ++i) {
                // The index swaps the outer samples of a pixel: 0, 1, 2 read 2, 1, 0, and 3 reads
                // 5.
                to->planes[0].data[y * to->planes[0].stride + i] =
                    ~from->planes[0].data[y * from->planes[0].stride + i + 2 - i % 3 * 2];
            }
        }
        return testRecorder::Of(context).note("image");
    }

    static int32_t textureColor(void* context, uint32_t, uint8_t*, const uint8_t* cmy, VnoTexture_t* texture) {
        texture->planeCount = 3;
        for (uint32_t i = 0; i < 3; ++i) {
            // A sample at either end needs no bitmap, just a flag. For one in between, a tile of 3
            // by 1 repeats across the paint, and 0x80 inks its leftmost column.
            if (cmy[i] == 0 || cmy[i] == 255) {
                texture->planes[i].flags = cmy[i] ? VNO_PLANE_BLACKNESS : VNO_PLANE_WHITENESS;
            } else {
                *allocate(context, texture->planes[i], 3, 1) = 0x80;
            }
        }
        return testRecorder::Of(context).note("solid");
    }

    static int32_t textureImage(void* context, uint8_t*, const VnoBand_t* image, VnoTexture_t* texture) {
        *texture = {image->format, image->x, image->y, 3};
        for (uint32_t i = 0; i < 3; ++i) {
            uint8_t* bits = allocate(context, texture->planes[i], image->width, image->height);
            for (uint32_t y = 0; y < image->height; ++y) {
                for (uint32_t x = 0; x < image->width; ++x) {
                    const uint8_t sample = image->planes[0].data[y * image->planes[0].stride + 3 * x + i];
                    // Adding image->x makes the screen count from the side's column 0 and not from
                    // the image's own edge. In an image at 5, the first inked column of a middle
                    // tone is x = 1, which is column 6.
                    const bool ink = sample == 255 || (sample != 0 && (image->x + x) % 3 == 0);
                    // The leftmost pixel is the top bit: x = 10 goes to byte 1, bit 5.
                    bits[y * texture->planes[i].stride + x / 8] |= uint8_t(ink << (7 - x % 8));
                }
            }
        }
        return VNO_ERR_SUCCESS;
    }

    static void install(testRecorder& module, std::function<void(VnoModuleTable&)> more = {}) {
        module.media = [](VnoMediaFormat_t& media) { media.format1 = testRasterFormat(kInks, 0, 24, 3, 1); };
        // The hook is copied into the lambda because customize outlives this call. It runs last,
        // so a test can replace the entries set above it.
        module.customize = [more](VnoModuleTable& table) {
            table.colorConvert = colorConvert;
            table.imageConvert = imageConvert;
            table.textureColor = textureColor;
            table.textureImage = textureImage;
            if (more) {
                more(table);
            }
        };
    }
};

// A module that manages colour itself, and turns everything into 0x11.
void manageColor(VnoModuleTable& table) {
    table.profileAdd = [](void* c, uint32_t id, uint32_t, const void*) {
        return testRecorder::Of(c).note(cmnFormat("+%u", id));
    };
    table.profileRemove = [](void* c, uint32_t id) { return testRecorder::Of(c).note(cmnFormat("-%u", id)); };
    table.colorConvertCmm = [](void* c, uint32_t from, const VnoColor_t*, uint32_t to, VnoColor_t* result,
                               VnoHints_t*) {
        std::ranges::fill(result->samples, 0x11);
        return testRecorder::Of(c).note(cmnFormat("%u>%u", from, to));
    };
    table.imageConvertCmm = [](void* c, const VnoBand_t* from, VnoBand_t* to, VnoHints_t* hints) {
        std::memset(to->planes[0].data, 0x11, to->planes[0].stride * to->height);
        // Reads as source format, target format, number of planes and whether the tags hint was
        // set: image1>5/2/1 goes from 1 to 5 with two planes and the hint.
        return testRecorder::Of(c).note(cmnFormat("image%u>%u/%u/%u", from->format, to->format, to->planeCount,
                                                  bool(hints->bits & VNO_HINT_INFO_TAGS)));
    };
}

// The test page is 48 columns wide. A pixel that no band delivered has no value and shows as a
// dot, just like one without ink.
std::string inkedColumns(const testRecorder::Side& side, int32_t y, uint32_t plane) {
    std::string row;
    for (int32_t x = 0; x < 48; ++x) {
        row += side.pixel(x, y, plane) == 1u ? '#' : '.';
    }
    return row;
}

std::string sourceProfile(std::string_view option, std::string_view uri) {
    return testFeature("psk:PageSourceColorProfile", option,
                       R"(<psf:ScoredProperty name="psk:SourceColorProfileURI">)"
                       R"(<psf:ParameterRef name="psk:PageSourceColorProfileURI"/></psf:ScoredProperty>)") +
           testParameter("psk:PageSourceColorProfileURI", uri);
}

}  // namespace

TEST(cimColor, ADeviceOfItsOwnPaintsWithItsTilesAndItsHalftonedImages) {
    testPrint print;
    Inkjet::install(print.module);
    ASSERT_TRUE(print.run(testPackage().page(
        testPortrait(kOpaqueAndBlended + testBox("#80FFFF", 4, 40, 44, 48) + testBox("#FF0000", 0, 60, 9, 61)))))
        << print.log;
    const testRecorder::Side& side = print.module.sides.at(0);
    EXPECT_EQ(side.bands.at(0).record.format, kInks);
    // Red is 0, 255, 255 in CMY, so at row 4 the cyan plane stays empty and the magenta one is
    // solid from column 3 to 39. The half-black box and #80FFFF give middle samples, which ink
    // columns 6, 9 and so on to 42. That the pattern starts at 6 for boxes starting at 5 and 4
    // shows that images and tiles both count from the side's column 0.
    EXPECT_EQ(inkedColumns(side, 4, 0), "................................................");
    EXPECT_EQ(inkedColumns(side, 4, 1), "...#####################################........");
    EXPECT_EQ(inkedColumns(side, 24, 2), "......#..#..#..#..#..#..#..#..#..#..#..#..#.....");
    EXPECT_EQ(inkedColumns(side, 44, 0), "......#..#..#..#..#..#..#..#..#..#..#..#..#.....");
    // The second red comes from the caches.
    EXPECT_EQ(print.sheetCalls(), "sheet side color solid image color solid /side /sheet");
}

TEST(cimColor, TheScreenRunsOnAcrossTheTilesOfABrush) {
    const auto rowOf = [](const std::string& content) {
        testPrint print;
        print.module.options = VNO_OPTION_TAG2;
        Inkjet::install(print.module);
        EXPECT_TRUE(print.run(testPackage().page(testPortrait(content)))) << print.log;
        return inkedColumns(print.module.sides.at(0), 44, 0);
    };
    // Tiles 5 and 23 wide both leave 2 over when divided by three, so a screen that restarted at a
    // tile's edge would lose its rhythm of three columns and change the row.
    const auto tiled = [](const char* viewport) {
        return cmnFormat(R"(<Path Data="M4,40 H44 V48 H4 Z"><Path.Fill><VisualBrush Viewbox="0,0,9,9" Viewport="%s" )"
                         R"(ViewboxUnits="Absolute" ViewportUnits="Absolute" TileMode="Tile"><VisualBrush.Visual>%s)"
                         "</VisualBrush.Visual></VisualBrush></Path.Fill></Path>",
                         viewport, testBox("#80FFFF", 0, 0, 9, 9));
    };
    // Small tiles are halftoned as one image, and large ones are drawn in the device's solid tiles.
    EXPECT_EQ(rowOf(tiled("1,0,5,5")), "......#..#..#..#..#..#..#..#..#..#..#..#..#.....");
    EXPECT_EQ(rowOf(tiled("1,0,23,23")), rowOf(testBox("#80FFFF", 4, 40, 44, 48)));
}

TEST(cimColor, AnErasurePlaneOfAnImageHasAValue) {
    testPrint print;
    Inkjet::install(print.module, [](VnoModuleTable& table) {
        // The plane has a flag and no data. The row below is solid from column 5 to 42, the width
        // of the blended box, so the flag alone has to supply the value of those pixels.
        table.textureImage = [](void*, uint8_t*, const VnoBand_t*, VnoTexture_t* texture) {
            *texture = {.planeCount = 1, .planes = {{.flags = VNO_PLANE_ERASURE}}};
            return VNO_ERR_SUCCESS;
        };
    });
    ASSERT_TRUE(print.run(testPackage().page(testPortrait(kOpaqueAndBlended)))) << print.log;
    EXPECT_EQ(inkedColumns(print.module.sides.at(0), 24, 0), ".....######################################.....");
}

TEST(cimColor, PixelsThatAConversionLeavesOutAreErased) {
    testPrint print;
    Inkjet::install(print.module, [](VnoModuleTable& table) {
        table.imageConvert = [](void*, uint8_t, const VnoBand_t*, VnoBand_t*) { return VNO_ERR_SUCCESS; };
    });
    // glibc now fills fresh allocations with a non-zero byte. Left in the band, such samples would
    // be neither 0 nor 255, and textureImage would ink one column in three. The empty row shows
    // that the band held zeros instead.
    mallopt(M_PERTURB, 0x55);
    // The setting holds for the whole process, so it is undone on leaving the test, also by the
    // return inside ASSERT_TRUE.
    const cmnScopeExit restore([] { mallopt(M_PERTURB, 0); });
    ASSERT_TRUE(print.run(testPackage().page(testPortrait(kOpaqueAndBlended)))) << print.log;
    EXPECT_EQ(inkedColumns(print.module.sides.at(0), 24, 0), std::string(48, '.'));
}

TEST(cimColor, ATextureThatCannotBeTrustedOrMadeFailsThePage) {
    // Two faults take an entry away. The other two return success with a texture that does not
    // fit: nine planes for a device of three, and a width of 4000 for a plane allocated at the
    // image's width.
    const std::function<void(VnoModuleTable&)> faults[] = {
        [](VnoModuleTable& table) { table.textureColor = nullptr; },
        [](VnoModuleTable& table) { table.textureImage = nullptr; },
        [](VnoModuleTable& table) {
            table.textureImage = [](void* context, uint8_t* hint, const VnoBand_t* image, VnoTexture_t* texture) {
                Inkjet::textureImage(context, hint, image, texture);
                return texture->planeCount = 9, VNO_ERR_SUCCESS;
            };
        },
        [](VnoModuleTable& table) {
            table.textureImage = [](void* context, uint8_t* hint, const VnoBand_t* image, VnoTexture_t* texture) {
                Inkjet::textureImage(context, hint, image, texture);
                return texture->planes[1].width = 4000, VNO_ERR_SUCCESS;
            };
        },
    };
    for (const auto& fault : faults) {
        testPrint print;
        Inkjet::install(print.module, fault);
        EXPECT_FALSE(print.run(testPackage().page(testPortrait(kOpaqueAndBlended))));
        EXPECT_THAT(print.log, HasSubstr("texture")) << &fault - faults;
    }
}

TEST(cimColor, AModuleManagesColourWithAllFourEntriesOrNone) {
    for (const bool complete : {true, false}) {
        testPrint print;
        print.module.options = VNO_OPTION_TAG2;
        Inkjet::install(print.module, [&](VnoModuleTable& table) {
            manageColor(table);
            // With one of the four entries gone the other three go unused too: no profile is
            // added, and the colours go through Inkjet's colorConvert and imageConvert.
            table.profileRemove = complete ? table.profileRemove : nullptr;
        });
        ASSERT_TRUE(print.run(testPackage().page(testPortrait(kOpaqueAndBlended)))) << print.log;
        EXPECT_THAT(print.module.calls(),
                    HasSubstr(complete ? "job +1 +2 +3 +4 doc sheet +7 side 1>5 solid image1>5/2/1 band"
                                       : "job doc sheet side color solid image band"));
    }
}

TEST(cimColor, SidesWithoutColourComeInTheSecondFormat) {
    const std::string grayTicket = testFeature("psk:PageOutputColor", "psk:Grayscale");
    // A capability opens the second format just for content that fits it: black but not #808080 or
    // half-transparent black for BW, equal channels but not #808081 for gray. A grayscale ticket
    // moves even #808081 there without a capability.
    const struct {
        uint32_t caps;
        const char* fill;
        std::string ticket;
        bool color;
    } cases[] = {
        {0, "#000000", "", true},
        {VNO_CAPS_OPT_BW, "#000000", "", false},
        {VNO_CAPS_OPT_BW, "#808080", "", true},
        {VNO_CAPS_OPT_BW, "#80000000", "", true},
        {VNO_CAPS_OPT_GRAY, "#808080", "", false},
        {VNO_CAPS_OPT_GRAY, "#808081", "", true},
        {0, "#808081", grayTicket, false},
    };
    for (const auto& c : cases) {
        testPrint print;
        print.module.caps = c.caps;
        print.module.media = [](VnoMediaFormat_t& media) {
            media.flags |= VNO_MEDIA_FORMAT2;
            media.format2 = testRasterFormat(kGray, VNO_FORMAT_SGRAY | VNO_FORMAT_WHITE_HI, 8, 1, 8);
        };
        print.module.customize = [](VnoModuleTable& table) {
            table.textureColorEx = [](void*, uint32_t, const VnoColor_t* color, VnoTexture_t* texture, VnoHints_t*) {
                *texture = {.planeCount = 1, .planes = {{.flags = VNO_PLANE_IMMEDIATE}}};
                std::memcpy(VnoPlaneImmediate(texture->planes), color->samples, color->channelCount);
                return VNO_ERR_SUCCESS;
            };
        };
        ASSERT_TRUE(print.run(testJob("", c.ticket).page(testPortrait(testBox(c.fill, 0, 0, 9, 9))))) << print.log;
        const testRecorder::Side& side = print.module.sides.at(0);
        EXPECT_EQ(side.color, c.color) << &c - cases;
        EXPECT_EQ(side.bands.at(0).record.format, c.color ? 1 : kGray);
        // A colour pixel is read at its green byte and a gray one at its lowest. Fills that start
        // with 8 come out near 128, and so does #80000000, as half-transparent black over white
        // paper.
        EXPECT_NEAR(double(*side.pixel(0, 0) >> (c.color ? 8 : 0) & 0xFF), c.fill[1] == '8' ? 128 : 0, 2);
    }
}

TEST(cimColor, TheFilterConvertsBetweenItsOwnSpaces) {
    const auto grayOf = [](const std::string& content, std::string_view ticket = {}) {
        testPrint print;
        EXPECT_TRUE(print.run(testJob("", ticket).page(testPortrait(content)))) << print.log;
        return double(*print.module.sides.at(0).pixel(6, 22) & 0xFF);
    };
    // Half the light is 188 in sRGB.
    EXPECT_NEAR(grayOf(testBox("sc#0.5,0.5,0.5", 0, 0, 48, 96)), 188, 2);
    EXPECT_NEAR(grayOf(kOpaqueAndBlended), 128, 1);
    // Black at half opacity over white averages the encoded samples to about 128. Blended in
    // scRGB, the light is averaged instead, and half the light encodes as 188.
    EXPECT_NEAR(grayOf(kOpaqueAndBlended, testFeature("psk:PageBlendColorSpace", "psk:scRGB")), 188, 2);
}

TEST(cimColor, ADefaultProfileWithTheWrongChannelsFailsThePage) {
    const auto gray = builtInProfile("sGray.icm");
    testPrint print;
    testPackage job = testJob("x", sourceProfile("psk:RGB", "/gray.icc"));
    // A gray profile has one component where the RGB option needs three. The page has to fail
    // before the module sees a side.
    EXPECT_FALSE(print.run(job.part("/gray.icc", std::vector(gray.begin(), gray.end()))));
    EXPECT_THAT(print.log,
                HasSubstr("Default RGB profile does not have requisite number of components; uri: /gray.icc, cnt: 1"));
    EXPECT_THAT(print.module.calls(), Not(HasSubstr("side")));
}

TEST(cimColor, ADeviceProfileHoldsForItsOwnPageOnly) {
    const auto srgb = builtInProfile("sRGB.icm");
    testPrint print;
    print.module.customize = manageColor;
    print.module.queries[VNO_QUERY_PROFILE_COMPATIBLE] = [](const void*, uint32_t&, void*) { return VNO_ERR_SUCCESS; };
    testPackage job;
    job.part("/device.icc", std::vector(srgb.begin(), srgb.end()));
    job.page(testPortrait(kTestRedBox), {},
             testTicket(testFeature("psk:PageDeviceColorSpaceUsage", "psk:OverrideDeviceDefault") +
                        testParameter("psk:PageDeviceColorSpaceProfileURI", "/device.icc")));
    ASSERT_TRUE(print.run(job.page(testPortrait(kTestRedBox)))) << print.log;
    // The first page's ticket brings in device profile 5 ahead of its side. The second page names
    // none, so the profile is removed before that side begins, while 7 stays. These are profile
    // ids, so 7 has nothing to do with kInks.
    EXPECT_EQ(print.sheetCalls(), "sheet +7 +5 side /side /sheet sheet -5 side /side /sheet");
}
