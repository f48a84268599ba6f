/*
 * Draws image and visual brushes and checks the pixels, often with one reference pattern: quarters
 * of 8 by 8 in red, green, blue and black, so that white shows a gap. The parameterized tests run
 * the same code with the pattern as an image and as a visual; the image comes from the package
 * that Page fills in its constructor. Pattern works out the expected colour of a point from the
 * brush's geometry, and strays() holds a picture against it. Later tests take up image references,
 * resources, seams between neighbouring shapes, and chains of nested brushes with their limits.
 */
#include <gmock/gmock.h>

#include "common/cmnByteView.h"
#include "common/stream/cmnStreamMem.h"
#include "image/gphImage.h"
#include "support/basic/testMarkup.h"
#include "support/image/testImageFiles.h"
#include "support/page/testPage.h"
#include "xaml/brush/xamlTiledBrush.h"
#include "xaml/xamlFactory.h"

using testing::HasSubstr;
using testing::Not;

namespace {

constexpr uint32_t kRed = 0xFF0000, kGreen = 0x00FF00, kBlue = 0x0000FF, kBlack = 0, kWhite = testPicture::kWhite;
// Top left, top right, bottom left, bottom right, so the colour at (x, y) has the index y / 8 * 2
// + x / 8; (12, 3) gives 1, green.
constexpr uint32_t kQuarters[] = {kRed, kGreen, kBlue, kBlack};
constexpr const char* kUnits = R"(ViewboxUnits="Absolute" ViewportUnits="Absolute")";

// Either brush paints the four quarters on (0, 0, 16, 16), and nothing around them.
enum class Kind { Image, Visual };

std::string rectangle(int x, int y, int width, int height) {
    return cmnFormat("M%d,%d h%d v%d h%d Z", x, y, width, height, -width);
}

std::string solid(uint32_t argb, int x, int y, int width, int height) {
    return cmnFormat(R"(<Path Fill="#%08X" Data="%s"/>)", argb, rectangle(x, y, width, height));
}

std::string imageBrush(const std::string& attributes) { return testImageBrush(attributes, "quarters.png"); }

std::string quarters(Kind kind, const std::string& attributes) {
    std::string paths;
    for (int i = 0; i < 4; ++i) {
        paths += solid(0xFF000000 | kQuarters[i], i % 2 * 8, i / 2 * 8, 8, 8);
    }
    // The image kind refers to quarters.png, which a Page has and a plain testPage lacks.
    return kind == Kind::Image ? imageBrush(attributes) : testVisualBrush(attributes, "<Canvas>" + paths + "</Canvas>");
}

std::string filled(const std::string& brush, const std::string& data = rectangle(0, 0, 64, 64), const char* more = "") {
    return testFilled(brush, data, more);
}

std::string resources(const std::string& entries) {
    return "<FixedPage.Resources><ResourceDictionary>" + entries + "</ResourceDictionary></FixedPage.Resources>";
}

// The colour expected when above is painted over below with this alpha, channel by channel. Half
// of red on white keeps red at 255 and takes the other two to 127.5 before rounding.
uint32_t mixed(uint32_t below, uint32_t above, double alpha) {
    uint32_t color = 0;
    for (const int shift : {0, 8, 16}) {
        color |= uint32_t(cmnRound(std::lerp(below >> shift & 0xFF, above >> shift & 0xFF, alpha))) << shift;
    }
    return color;
}

struct Page : testPage {
    Page() {
        // The noise just supplies rasters of the right size; the loop overwrites all their bytes.
        testRaster raster = testRaster::noise(16, 16, 3, 8), veil = testRaster::noise(16, 16, 4, 8);
        for (int i = 0; i < 16 * 16; ++i) {
            const int x = i % 16, y = i / 16;
            for (int c = 0; c < 3; ++c) {
                raster.at(x, y, c) = kQuarters[y / 8 * 2 + x / 8] >> (16 - 8 * c) & 0xFF;
                veil.at(x, y, c) = c == 2 ? 255 : 0;
            }
            // The veil is blue all over and differs in alpha alone: opaque on the left, 128 at the
            // top right, 0 at the bottom right.
            veil.at(x, y, 3) = x < 8 ? 255 : y < 8 ? 128 : 0;
        }
        addImage(u"/quarters.png", raster);
        addImage(u"/veil.png", veil);
    }

    void addImage(cmnStringView name, const testRaster& raster) {
        const testOctets file = testPng{.raster = raster, .palette = {}, .chunks = {}}.bytes();
        addPart<gphImage>(memMgr(), name, std::make_shared<cmnStreamMem>(file), opcPartType_t::Png, package(),
                          colorMgr());
    }
};

// Tiles of the quarters, worked out pixel by pixel.
struct Pattern {
    cmnRectF_t viewbox, viewport;
    cmnMatrix_t matrix;
    xamlTileMode mode;

    std::string attributes() const {
        // Indexed by the value of the tile mode, so the names must stand in the order of the
        // enumeration.
        constexpr const char* kModes[] = {"None", "Tile", "FlipX", "FlipY", "FlipXY"};
        const auto box = [](const cmnRectF_t& r) {
            return cmnFormat("%f,%f,%f,%f", r.left, r.top, r.width(), r.height());
        };
        return cmnFormat(R"(Viewbox="%s" Viewport="%s" Transform="%f,%f,%f,%f,%f,%f" TileMode="%s")", box(viewbox),
                         box(viewport), matrix.m11, matrix.m12, matrix.m21, matrix.m22, matrix.dx, matrix.dy,
                         kModes[int(mode)]);
    }

    uint32_t at(cmnPoint_t point) const {
        const cmnPoint_t p = matrix.invert().transformPoint(point);
        // Turns a distance counted in tiles into a position within one tile. 1.25 gives 0.25, or
        // 0.75 if odd tiles are flipped. Without tiling the number stays as it is, and the range
        // check below rejects what lies outside 0 to 1.
        const auto within = [&](float tiles, bool flips) {
            const float fraction = mode == xamlTileMode::None ? tiles : tiles - std::floor(tiles);
            // -0.25 lies in tile -1, and -1 % 2 is -1 in C++, so oddness has to be tested against
            // 0 and not against 1.
            return flips && cmnFloor(tiles) % 2 != 0 ? 1 - fraction : fraction;
        };
        const float u = within((p.x - viewport.left) / viewport.width(), xamlFlipsX(mode));
        const float v = within((p.y - viewport.top) / viewport.height(), xamlFlipsY(mode));
        const int x = cmnFloor(viewbox.left + u * viewbox.width()), y = cmnFloor(viewbox.top + v * viewbox.height());
        // x and y are checked as well as u and v because a Viewbox may pass the content, which
        // leaves part of the tile blank.
        const bool painted = u >= 0 && u <= 1 && v >= 0 && v <= 1 && x >= 0 && x < 16 && y >= 0 && y < 16;
        return painted ? kQuarters[y / 8 * 2 + x / 8] : kWhite;
    }

    // The pixels whose colour the pattern has nowhere within two pixels.
    int strays(const testPicture& picture, double alpha) const {
        int count = 0;
        for (int i = 0; i < picture.width * picture.height; ++i) {
            const int x = i % picture.width, y = i / picture.width;
            bool found = false;
            for (int near = 0; near < 25 && !found; ++near) {
                // Looks at the centres of the pixels up to two away in both directions: for x = 10
                // from 8.5 to 12.5. Pixel positions are used as page units, so the picture must
                // have one pixel to the unit.
                const uint32_t color = at({float(x + near % 5) - 1.5f, float(y + near / 5) - 1.5f});
                found = testColorDistance(picture.at(x, y), mixed(kWhite, color, alpha)) <= 2;
            }
            count += !found;
        }
        return count;
    }
};

class xamlTiledBrushes : public testing::TestWithParam<Kind> {
protected:
    static std::string brush(const std::string& attributes) { return quarters(GetParam(), attributes); }

    // GoogleTest makes a new fixture for each test, so settings and hooks that a test changes here
    // don't reach the next.
    Page page;
};

INSTANTIATE_TEST_SUITE_P(, xamlTiledBrushes, testing::Values(Kind::Image, Kind::Visual),
                         [](const auto& info) { return info.param == Kind::Image ? "Image" : "Visual"; });

// A seam that is blended twice would show as too strong a colour.
TEST_P(xamlTiledBrushes, PaintTheirPatternInAnyBands) {
    // A shift by fractions, a quarter turn, a mirroring, a swap of the axes, a turn by 30 degrees,
    // and a slant with the y axis reversed.
    const cmnMatrix_t matrices[] = {{1, 0, 0, 1, 0.3f, 0.6f},
                                    {0, 1, -1, 0, 70, 0},
                                    {-1, 0, 0, 1.1f, 60, 0},
                                    {0, 1, 1, 0, 0, 0},
                                    {0.866f, 0.5f, -0.5f, 0.866f, 9, 0},
                                    {1, 0, 0.5f, -1, 0, 80}};
    // The second Viewbox shows a part of the quarters, and the third passes them above and to the
    // right, so its tiles have blank areas.
    const std::pair<cmnRectF_t, cmnRectF_t> views[] = {{{0, 0, 16, 16}, {5, 7, 26.4f, 25.7f}},
                                                       {{4, 2, 16, 12}, {3.5f, 2, 125, 110.3f}},
                                                       {{0, -8, 24, 16}, {0, 0, 33.3f, 40.6f}}};
    for (const cmnMatrix_t& matrix : matrices) {
        for (const auto& [viewbox, viewport] : views) {
            for (int mode = 0; mode < 5; ++mode) {
                for (const double alpha : {1.0, 0.5}) {
                    const Pattern pattern{viewbox, viewport, matrix, xamlTileMode(mode)};
                    const std::string attributes = pattern.attributes() + cmnFormat(R"( Opacity="%f")", alpha);
                    SCOPED_TRACE(attributes);
                    const std::string markup =
                        testPage::Markup(filled(brush(attributes), rectangle(0, 0, 140, 120)), 140, 120);
                    const testPicture picture = page.draw(markup);
                    EXPECT_LE(pattern.strays(picture, alpha), 4);  // a slanted corner can be out by a little more
                    EXPECT_EQ(page.draw(markup, {.bandHeight = 7}).differences(picture), 0u);
                }
            }
        }
    }
}

TEST_P(xamlTiledBrushes, LeaveNoGapsAtAnyAngle) {
    for (const char* viewport : {"1.3,2.1,7.7,9.4", "0,0,500.5,4.3", "0,0,150.2,170.9"}) {
        for (const float degrees : {0.f, 0.4f, 3.f, 30.f, 45.f, 77.f, 90.f, 134.f, 180.3f, 200.f, 311.f}) {
            cmnMatrix_t m;
            m.rotate(degrees);
            const std::string attributes =
                cmnFormat(R"(Viewbox="0,0,16,16" Viewport="%s" TileMode="Tile" Transform="%f,%f,%f,%f,0.2,0.7")",
                          viewport, m.m11, m.m12, m.m21, m.m22);
            const std::string markup = testPage::Markup(filled(brush(attributes), rectangle(0, 0, 400, 400)), 400, 400);
            // The quarters fill the Viewbox and have no white, so a single white pixel is a gap
            // between tiles.
            EXPECT_EQ(page.draw(markup, {.bandHeight = 50}).count(kWhite), 0u) << attributes;
        }
    }
}

TEST_P(xamlTiledBrushes, AreUprightInSpiteOfRoundingErrors) {
    // -4.37114E-08 is what the cosine of 90 degrees comes to in single precision. Such a matrix
    // must give the same pixels as the exact one.
    for (const auto& [exact, computed] : {std::pair("0,1,-1,0,48,0", "-4.37114E-08,1,-1,-4.37114E-08,48,0"),
                                          {"-1,0,0,-1,48,48", "-1,8.74228E-08,-8.74228E-08,-1,48,48"}}) {
        const auto turned = [&](const char* matrix) {
            return page.draw(filled(quarters(
                GetParam(),
                cmnFormat(R"(Viewbox="0,0,16,16" Viewport="0,0,48,48" TileMode="Tile" Transform="%s")", matrix))));
        };
        EXPECT_EQ(turned(computed), turned(exact)) << exact;
    }
}

TEST_P(xamlTiledBrushes, StayInsideTheShapeAndItsClip) {
    const char* clip = R"(Clip="M0,0 L64,10 L30,64 Z")";
    const std::string shape = "M3,60 L33,1 L62,50 Z";
    const testPicture outline = page.draw(cmnFormat(R"(<Path Fill="#000000" Data="%s" %s/>)", shape, clip));
    for (const char* viewport : {R"("0,0,64,64")", R"("0,0,9,9" TileMode="Tile")", R"("0,0,40,40" TileMode="Tile")"}) {
        const testPicture picture =
            page.draw(filled(brush(std::string(R"(Viewbox="0,0,16,16" Viewport=)") + viewport), shape, clip));
        // The tiles have no white, so white must appear just where the black outline leaves it.
        // Which other colour a pixel has doesn't matter here.
        EXPECT_TRUE(std::ranges::equal(picture.pixels, outline.pixels,
                                       [](uint32_t a, uint32_t b) { return (a == kWhite) == (b == kWhite); }))
            << viewport << picture;
    }
}

// What a brush leaves unpainted must not be stamped by the tile around it.
TEST_P(xamlTiledBrushes, LeaveHolesInAnEnclosingTile) {
    for (const char* inner :
         {R"(Viewbox="0,0,16,16" Viewport="0,0,4,4")", R"(Viewbox="0,0,16,16" Viewport="0,0,4,4" Opacity="0.99")",
          R"(Viewbox="0,0,64,64" Viewport="0,0,16,16" TileMode="Tile")"}) {
        // The inner brush paints 4 by 4 units of the 16 by 16 tile: either its viewport is that
        // small, or the quarters take up 16 of the 64 units of its Viewbox.
        const std::string tile = filled(brush(inner), "M0,0 L16,0 L16,16 L1,16 Z");
        const testPicture picture =
            page.draw(solid(0xFF808080, 0, 0, 64, 64) +
                      filled(testVisualBrush(R"(Viewbox="0,0,16,16" Viewport="0,0,16,16" TileMode="Tile")", tile)));
        // (26, 26) is 10 units into the tile that begins at 16, outside the small pattern, so the
        // grey beneath must show. (19, 19) is 3 units in, within the black quarter.
        EXPECT_EQ(picture.at(26, 26), 0x808080u) << inner;
        EXPECT_EQ(picture.inked(), 64u * 64) << inner;
        EXPECT_LE(testColorDistance(picture.at(19, 19), kBlack), 2) << inner;
    }
}

TEST_P(xamlTiledBrushes, TinyTilesBecomeTheirAverageWithTheOpacityOnce) {
    // A channel is 255 in one quarter out of four, which makes 63.75, or 0x40.
    const uint32_t average = 0x404040;
    const auto colorOf = [&](const char* attributes) {
        const testPicture picture = page.draw(filled(brush(attributes)), {.dpi = 192});
        EXPECT_EQ(picture.count(picture.at(0, 0)), picture.pixels.size()) << attributes;
        return picture.at(0, 0);
    };
    EXPECT_LE(testColorDistance(colorOf(R"(Viewbox="0,0,16,16" Viewport="0,0,1.2,1.2" TileMode="Tile")"), average), 2);
    // If the opacity were applied to the tile and again to the average, it would act like 0.25,
    // and the colour would be far too light.
    EXPECT_LE(testColorDistance(colorOf(R"(Viewbox="0,0,16,16" Viewport="7,7,0.1,0.1" TileMode="FlipXY" Opacity=".5")"),
                                mixed(kWhite, average, 0.5)),
              2);
    // The Viewbox lies beside the 16 by 16 content, so there is nothing to average and the page
    // stays white.
    EXPECT_EQ(colorOf(R"(Viewbox="20,20,16,16" Viewport="0,0,1,1" TileMode="Tile")"), kWhite);

    // At 192 dpi a tile of 1.2 units measures 2.4 pixels. With the thresholds at 0.5 it is no
    // longer averaged, and pure red appears. The settings stay changed for this page, so this part
    // comes after the averages.
    page.config.settings().tinyTilesImgThreshold = page.config.settings().tinyTilesVisBrushThreshold = 0.5f;
    const std::string kept = filled(brush(R"(Viewbox="0,0,16,16" Viewport="0,0,1.2,1.2" TileMode="Tile")"));
    EXPECT_GT(page.draw(kept, {.dpi = 192}).count(kRed), 0u);
}

TEST_P(xamlTiledBrushes, ExtremeNumbersEndQuickly) {
    // 3e38 is close to the largest float, about 3.4e38, so a left edge and a width of that size
    // add up to infinity. Other boxes are empty, nearly empty or far beyond the range of an int.
    const char* const boxes[] = {"0,0,16,16",         "0,0,0,16",      "0,0,1e-30,1e-30",
                                 "-1e9,-1e9,3e9,3e9", "1e30,0,1e30,9", "0,0,3e38,3e38",
                                 "3e38,3e38,3e38,9",  "0,0,1e6,2",     "2e9,2e9,999,999"};
    const char* const matrices[] = {"1,0,0,1,0,0",
                                    "1,1,1,1,0,0",
                                    "1,0,1e6,1,0,0",
                                    "0.7,0.7,-0.7,0.7,0,0",
                                    "1,0,0,1,1e12,-9",
                                    "1e30,0,0,1e-30,0,0",
                                    "3e38,3e38,-3e38,3e38,3e38,0"};
    for (const char* viewbox : boxes) {
        // The boxes serve as Viewbox and as Viewport; with the matrices and the three endings that
        // makes 9 * 9 * 7 * 3 = 1701 drawings.
        for (const char* viewport : boxes) {
            for (const char* matrix : matrices) {
                for (const char* more : {"", R"(TileMode="Tile")", R"(TileMode="FlipXY" Opacity="0.5")"}) {
                    const std::string attributes =
                        cmnFormat(R"(Viewbox="%s" Viewport="%s" Transform="%s" %s)", viewbox, viewport, matrix, more);
                    EXPECT_NO_THROW(page.draw(filled(brush(attributes), rectangle(0, 0, 24, 24)))) << attributes;
                }
            }
        }
    }
}

TEST_P(xamlTiledBrushes, AHugeTileTakesNoMoreMemoryThanTheBand) {
    // The tile is 100,000 units wide and high, and its quarters meet at (30, 20), so all four show
    // on the page.
    const Pattern pattern{{0, 0, 16, 16}, {-49970, -49980, 50030, 50020}, {}, xamlTileMode::Tile};
    // The limit is 1 MiB, far less than a tile of 100,000 by 100,000 pixels would take if it were
    // rendered whole.
    page.out.onBand = [&] { return page.memMgr().used() < 1 << 20; };
    const testPicture picture =
        page.draw(filled(brush(pattern.attributes() + R"( Opacity="0.5")")), {.bandHeight = 16});
    EXPECT_EQ(pattern.strays(picture, 0.5), 0) << picture;
}

TEST_P(xamlTiledBrushes, SurviveAPurgeBetweenBands) {
    const std::string markup = filled(brush(R"(Viewbox="0,0,16,16" Viewport="0,0,11,13" TileMode="FlipX")"));
    const testPicture expected = page.draw(markup);
    // The purge takes away what can be dropped from memory between bands. A tile is 13 rows high
    // and a band 5, so tiles run over several bands and must come out the same after each purge.
    // The expected picture was drawn before the hook was set.
    page.out.onBand = [&] {
        page.memMgr().purgeAll();
        return true;
    };
    EXPECT_EQ(page.draw(markup, {.bandHeight = 5}), expected);
}

TEST_P(xamlTiledBrushes, AreWrittenBackAsTheyDraw) {
    const std::string markup =
        resources(R"(<MatrixTransform x:Key="m" Matrix="0,1,-1,0,3,0"/>)" +
                  brush(R"(x:Key="b" Viewbox="0,0,16,12" Viewport="1,2,9,9" TileMode="FlipY" Opacity="0.25" )"
                        R"(Transform="{StaticResource m}")")) +
        R"(<Path Data="M0,0 H64 V30 Z" Fill="{StaticResource b}"/>)" +
        filled(brush(R"(Viewbox="0,0,16,16" Viewport="0,32,64,32")"));
    const std::string written = page.write(*page.parse(markup));
    EXPECT_EQ(page.draw(written), page.draw(markup));
    // The transform, a reference to the resource m in the source, is written out as numbers.
    EXPECT_THAT(written, HasSubstr(R"(Transform="0,1,-1,0,3,0" Viewbox="0,0,16,12" ViewboxUnits="Absolute" )"
                                   R"(Viewport="1,2,9,9" ViewportUnits="Absolute" TileMode="FlipY" Opacity="0.25")"));
    // The second brush gives no TileMode, and the default must not be spelled out.
    EXPECT_THAT(written, Not(HasSubstr("None")));
}

// The left half of each mask is opaque, its top right quarter half transparent, and the rest clear.
TEST_P(xamlTiledBrushes, MaskCanvasesAndPaths) {
    // Has the same alpha as veil.png, so both kinds of mask are checked with the same points.
    const std::string visual =
        "<Canvas>" + solid(0xFF0000FF, 0, 0, 8, 16) + solid(0x800000FF, 8, 0, 8, 8) + "</Canvas>";
    // 5 + 2 * 16 = 37, so the tiled mask has a tile in the very place of the single one.
    for (const char* viewport : {R"("37,0,16,16")", R"("5,0,16,16" TileMode="Tile")"}) {
        const std::string attributes = std::string(R"(x:Key="m" Viewbox="0,0,16,16" Viewport=)") + viewport;
        const std::string mask =
            GetParam() == Kind::Image ? testImageBrush(attributes, "veil.png") : testVisualBrush(attributes, visual);
        // In the canvas red covers blue. If the mask were applied to the two paths one by one and
        // not to their result, blue would show where the mask is half transparent. The last shape
        // has a slanted edge, and its brush shows a part of the red quarter alone.
        const std::string masked[] = {
            R"(<Canvas OpacityMask="{StaticResource m}">)" + solid(0xFF0000FF, 9, 0, 50, 20) +
                solid(0xFFFF0000, 9, 0, 50, 20) + "</Canvas>",
            R"(<Path OpacityMask="{StaticResource m}" Fill="#FF0000" Data="M9,0 h50 v20 h-50 Z"/>)",
            filled(brush(R"(Viewbox="0,0,4,4" Viewport="0,0,9,9" TileMode="Tile")"), "M9,0 h50 v20 h-49 Z",
                   R"(OpacityMask="{StaticResource m}")")};
        for (const std::string& content : masked) {
            SCOPED_TRACE(mask + content);
            const testPicture picture =
                page.draw(resources(mask) + solid(0xFF00FF00, 0, 0, 64, 64) + content, {.bandHeight = 6});
            // In the tile at 37, x = 43 is 6 units in, on the opaque half, and x = 48 is 11 units
            // in, half transparent at y = 3 and clear at y = 12.
            EXPECT_EQ(picture.at(43, 13), kRed);
            EXPECT_LE(testColorDistance(picture.at(48, 3), mixed(kGreen, kRed, 0.5)), 2);
            EXPECT_EQ(picture.at(48, 12), kGreen);
            // This point is 3 units into a tile at 21, which exists if the mask is tiled.
            EXPECT_EQ(picture.at(24, 3), attributes.ends_with(R"(Tile")") ? kRed : kGreen);
        }
    }
}

// As word processors place pictures: one tile, as large as the shape. Some pictures have blank edges.
TEST_P(xamlTiledBrushes, ShowNothingOfTheirOppositeEdgesWhenTurned) {
    // Yellow is neither white nor a colour of the quarters, so background, gap and stray edge can
    // be told apart.
    constexpr uint32_t kPaper = 0xFFFF00;
    // The size is the side of the Viewbox: at 16 the image fills the tile, at 24 it leaves the
    // right and the lower third blank.
    for (const auto& [degrees, size] :
         {std::pair(0.f, 16), {5.f, 16}, {-40.f, 16}, {90.f, 16}, {5.f, 24}, {40.f, 24}}) {
        cmnMatrix_t turn;
        // The shape is centred on the origin, so it turns about its own centre before it is moved
        // to the middle of the page.
        turn.rotate(degrees);
        turn.translate(30.1f, 28);
        const std::string matrix =
            cmnFormat("%f,%f,%f,%f,%f,%f", turn.m11, turn.m12, turn.m21, turn.m22, turn.dx, turn.dy);
        const std::string views =
            cmnFormat(R"(Viewbox="0,0,%d,%d" Viewport="-16,-16,32,32" TileMode="Tile")", size, size);
        const testPicture picture =
            page.draw(solid(0xFF000000 | kPaper, 0, 0, 64, 64) +
                      cmnFormat(R"(<Path RenderTransform="%s" Data="M-16,-16 h32 v32 h-32 Z"><Path.Fill>%s</Path.Fill>
                                   </Path>)",
                                matrix, brush(views)));
        // The image covers 32 * 16 / size units each way: 32 for size 16, and 21.3 for size 24,
        // which makes about 455 pixels.
        EXPECT_NEAR(double(picture.pixels.size() - picture.count(kPaper)), std::pow(512.0 / size, 2), 70);
        for (int i = 0; i < picture.width * picture.height; ++i) {
            const int x = i % picture.width, y = i / picture.width;
            const cmnPoint_t p = turn.invert().transformPoint({float(x) + 0.5f, float(y) + 0.5f});
            const float u = (p.x + 16) * float(size) / 32, v = (p.y + 16) * float(size) / 32;
            const bool isBlank = size > 16 && std::max(u, v) > 16;
            // Within 1.5 units of an inner edge a pixel may have a neighbour's colour and is not
            // checked. The outer edges get no such allowance, as it is there that the opposite
            // edge would show.
            const bool nearSeam = std::min(std::fabs(u - 8), std::fabs(v - 8)) < 1.5f ||
                                  (size > 16 && std::min(std::fabs(u - 16), std::fabs(v - 16)) < 1.5f);
            // Paper is accepted at any point, and the count above guards against too much of it. A
            // point just outside the shape is held against the nearest quarter, because the
            // comparisons with 8 have no outer bounds.
            EXPECT_TRUE(nearSeam || picture.at(x, y) == kPaper ||
                        (!isBlank && picture.at(x, y) == kQuarters[(v > 8) * 2 + (u > 8)]))
                << degrees << ": " << x << "," << y;
        }
    }
}

// Files round their resolution, so that a Viewbox of the whole image is often larger than the image.
TEST(xamlImageBrush, LeavesNoGapsWhenTheViewboxPassesTheImageByAHair) {
    Page page;
    for (const char* tiles :
         {R"(Viewport="0,0,10.3,10.6" TileMode="Tile")", R"(Viewport="0,0,10.4995,10.4995" TileMode="FlipXY")"}) {
        const std::string brush = imageBrush(std::string(R"(Viewbox="0,0,16.002,16.002" )") + tiles);
        // At these scales the Viewbox passes the image by about 0.0013 units, and this blank hair
        // must not show between the tiles.
        EXPECT_EQ(page.draw(filled(brush)).count(kWhite), 0u) << tiles;
    }
}

TEST(xamlVisualBrush, ShowsNoInkFromOutsideTheViewbox) {
    testPage page;
    // F0 selects the even-odd rule, so the inner square is a hole. It coincides with the Viewbox,
    // so ink in the picture must have come from outside.
    const std::string around = R"(<Path Fill="#000000" Data="F0 M-20,-20 H40 V40 H-20 Z M0,0 H20 V20 H0 Z"/>)";
    for (const char* view : {R"(Viewport="0,0,16,16" TileMode="Tile")", R"(Viewport="0,0,16,16" TileMode="FlipXY")",
                             R"(Viewport="0,0,17.3,17.3" TileMode="Tile")"}) {
        EXPECT_EQ(page.draw(filled(testVisualBrush(std::string(R"(Viewbox="0,0,20,20" )") + view, around))).inked(), 0u)
            << view;
    }
    // The foot of the row of tiles above.
    const std::string foot =
        testVisualBrush(R"(Viewbox="0,0,20,20" Viewport="0,0,16,16" TileMode="Tile")", solid(0xFF000000, 0, 19, 20, 1));
    // Scaled by 16 / 20, the black line lies from 15.2 to 16 in its tile, right above the filled
    // strip that begins at 16, and must not spill into it.
    EXPECT_EQ(page.draw(filled(foot, rectangle(0, 16, 64, 8))).inked(), 0u);
}

TEST(xamlImageBrush, BlendsTheAlphaOfItsImage) {
    // With the Viewbox past the image, some phases of the flipping have no margins.
    for (const char* attributes : {R"(Viewbox="0,0,16,16" Viewport="0,0,32,32")",
                                   R"(Viewbox="-4,-4,20,20" Viewport="-8,-8,40,40" TileMode="FlipXY")"}) {
        Page page;
        // Both brushes scale by two and put the image on the square from 0 to 32; for the second,
        // -8 + 4 * 2 = 0. The three points below therefore fall into the opaque, the half
        // transparent and the clear part.
        const testPicture picture =
            page.draw(solid(0xFF00FF00, 0, 0, 64, 64) + filled(testImageBrush(attributes, "veil.png")));
        EXPECT_EQ(picture.at(8, 8), kBlue);
        EXPECT_LE(testColorDistance(picture.at(24, 8), mixed(kGreen, kBlue, 0.5)), 2) << attributes;
        EXPECT_EQ(picture.at(24, 24), kGreen);
    }
}

TEST(xamlImageBrush, IsNoLongerSharedOnceItsImageIsToBeConverted) {
    Page page;
    const auto root = page.parse(resources(imageBrush(R"(x:Key="b" Viewbox="0,0,1,1" Viewport="0,0,1,1")")) +
                                 R"(<Canvas><Path Fill="{StaticResource b}" Data="M0,0 H8 V8 Z"/></Canvas>)");
    page.config.settings().convertImages = true;
    // The order matters, because the settings stay in force: a target for Tiff must leave the Png
    // image shared, and the target for Png then ends the sharing.
    for (const cfgImageFormat source : {cfgImageFormat::Tiff, cfgImageFormat::Png}) {
        page.config.settings().imageTargets[size_t(source)].formats[0] = cfgImageFormat::Jpeg;
        root->prepareImages(page.config);
        EXPECT_EQ(root->firstChild()->firstChild()->slot(xamlRole::Fill)->isShared(), source != cfgImageFormat::Png);
    }
}

TEST(xamlTiledBrush, AFilledTileKeepsWithinItsMask) {
    testPage page;
    page.draw(solid(0xFF000000, 0, 0, 1, 1));
    const gphFormat_t& format = page.colorMgr().formats().mask;
    gphBitmapFeral target(format, {0, 0, 8, 1}), mask(format, {0, 0, 8, 1});
    target.clear(false);
    mask.clear(false);
    mask.fillRect({3, 0, 8, 1});
    xamlTiledBrush::fillTile(target, {0, 0, 1, 1}, nullptr);
    xamlTiledBrush::fillTile(target, {2, 0, 6, 1}, &mask);
    // The highest bit is the leftmost pixel. The first tile sets pixel 0 without a mask; the
    // second would set 2 to 5, but the mask begins at 3, which leaves 3, 4 and 5.
    EXPECT_EQ(target.plane(0).data[0], 0b1001'1100);
}

TEST(xamlImageBrush, NamesItsImageAndProfile) {
    // The first three sources are accepted and expected as they are written back, with absolute
    // names and no extra blanks. The others expect an error message.
    const std::pair<const char*, const char*> cases[] = {
        {" quarters.png ", R"(ImageSource="/quarters.png")"},
        {"{ ColorConvertedBitmap  quarters.png rgb.icc }", "{ColorConvertedBitmap /quarters.png /rgb.icc}"},
        {"{ColorConvertedBitmap quarters.png srgb.icc}", "{ColorConvertedBitmap /quarters.png @icc.srgb}"},
        {"{Bitmap quarters.png rgb.icc}", "Expecting ColorConvertedBitmap keyword; val: "},
        {"{ColorConvertedBitmap quarters.png}", "Unexpected end of value"},
        {"{ColorConvertedBitmap quarters.png rgb.icc", "Missing closing brace"},
        {"{ColorConvertedBitmap quarters.png veil.png}", "Referenced part is not a profile; uri: /veil.png, type: 14"},
        {"{ColorConvertedBitmap quarters.png stray.icc}", "Referenced profile does not have relation to page"},
        {"rgb.icc", "Referenced part is not an image; uri: /rgb.icc, type: 11"},
        {"absent.png", "Failed to find referenced image part; uri: /absent.png"},
    };
    for (const auto& [source, expected] : cases) {
        Page page;
        page.addPart<xpsProfile>(u"/rgb.icc", page.package()).setColorSpace(cmnTag("RGB "));
        page.addPart<xpsProfile>(u"/srgb.icc", page.package()).setColorSpace(cmnTag("sRGB"));
        // Put into the package's cache and not added with addPart, so the profile can be found
        // although the page has no relation to it.
        page.package().cache().emplace<xpsProfile>(u"/stray.icc", page.package());
        const auto root = page.parse(filled(testImageBrush(R"(Viewbox="0,0,1,1" Viewport="0,0,1,1")", source)));
        // If parsing fails there is nothing to write, and the log is searched instead.
        EXPECT_THAT(root ? page.write(*root) : page.log.text(), HasSubstr(expected));
    }
}

TEST(xamlImageBrush, KnowsWhatItsImageNeeds) {
    using enum xamlRender;
    Page page;
    page.addImage(u"/gray.png", testRaster::noise(4, 4, 1, 8));
    const auto brushOf = [&](cmnStringView name, float opacity) {
        auto& image = dynamic_cast<xpsImage&>(*page.package().cache().find(name));
        return xamlFactory::newImageBrush({0, 0, 32, 16}, {0, 0, 64, 64}, image, nullptr, {}, nullptr, opacity);
    };
    EXPECT_EQ(brushOf(u"/gray.png", 1)->renderFlags(false), Image | Gray);
    // Transparency comes from the opacity here, and from the alpha channel of the image in the
    // next case.
    EXPECT_EQ(brushOf(u"/gray.png", 0.5f)->renderFlags(false), Image | Gray | Transparency);
    EXPECT_EQ(brushOf(u"/veil.png", 1)->renderFlags(false), Image | Color | Transparency);
    // The image is 16 units wide and the Viewbox 32, so the image takes up the left half of the 64
    // unit Viewport, at its full height.
    EXPECT_EQ(brushOf(u"/veil.png", 1)->bounds({}, kXamlWholePlane), (cmnRectF_t{0, 0, 32, 64}));
}

TEST(xamlVisualBrush, RefusesBadMarkup) {
    const std::string view = R"(Viewbox="0,0,1,1" Viewport="0,0,1,1" )";
    // The last case names a resource that exists but is a brush, not a visual.
    const std::pair<std::string, const char*> cases[] = {
        {view + kUnits + R"( TileMode="tile")", "Unrecognized tile mode; val: tile"},
        {view + R"(ViewboxUnits="Relative")", "Unrecognized view units; val: Relative"},
        {view + R"(ViewboxUnits="Absolute")", "Required attribute missing; atr: ViewportUnits"},
        {view + kUnits + R"( x:Key="k")", "VisualBrush cannot have a Key outside a resource dictionary"},
        {view + kUnits + R"( Visual="{StaticResource color}")", "Failed to resolved resource; nm: color"},
    };
    for (const auto& [attributes, message] : cases) {
        testPage page;
        EXPECT_FALSE(page.parse(resources(R"(<SolidColorBrush x:Key="color" Color="#000000"/>)") +
                                filled("<VisualBrush " + attributes + "/>")));
        EXPECT_THAT(page.log.text(), HasSubstr(message));
    }
}

TEST(xamlVisualBrush, ASharedVisualKeepsItsOwnResources) {
    testPage page;
    // The key ink is defined twice: red beside the visual v, and blue in the canvas where the
    // brush is used. v has to keep the red one, which was in scope where v was defined.
    const std::string markup =
        resources(R"(<SolidColorBrush x:Key="ink" Color="#FF0000"/>)"
                  R"(<Path x:Key="v" Fill="{StaticResource ink}" Data="M0,0 H99 V99 H0 Z"/>)" +
                  cmnFormat(R"(<VisualBrush x:Key="b" %s Viewbox="0,0,8,8" Viewport="0,0,8,8" TileMode="FlipXY" )"
                            R"(Visual="{StaticResource v}"/>)",
                            kUnits)) +
        R"(<Canvas><Canvas.Resources><ResourceDictionary><SolidColorBrush x:Key="ink" Color="#0000FF"/>)"
        R"(</ResourceDictionary></Canvas.Resources>)"
        R"(<Path Fill="{StaticResource b}" Stroke="{StaticResource b}" StrokeThickness="8" Data="M4,4 H60 V60 H4 Z"/>)"
        "</Canvas>";
    const std::string written = page.write(*page.parse(markup));
    EXPECT_THAT(written, HasSubstr(R"(Visual="{StaticResource v}")"));
    // The fill reaches from 4 to 60 and the stroke, 8 wide, out to 0 and 64, so together they
    // cover the page. It is the written markup that is drawn, so writing must preserve the scope
    // of the keys too.
    EXPECT_EQ(page.draw(written).count(kRed), 64u * 64);
}

TEST(xamlVisualBrush, GradientsFollowMirroredAndAveragedContent) {
    testPage page;
    const std::string ramp = filled(
        R"(<LinearGradientBrush MappingMode="Absolute" StartPoint="0,0" EndPoint="32,0"><LinearGradientBrush.GradientStops>)"
        R"(<GradientStop Offset="0" Color="#FF0000"/><GradientStop Offset="1" Color="#0000FF"/>)"
        "</LinearGradientBrush.GradientStops></LinearGradientBrush>",
        rectangle(0, 0, 32, 32));
    const testPicture mirrored =
        page.draw(filled(testVisualBrush(R"(Viewbox="0,0,32,32" Viewport="0,0,32,32" TileMode="FlipXY")", ramp)));
    for (int x = 0; x < 64; ++x) {
        // Pixel 40 lies in the mirrored tile and corresponds to 63 - 40 = 23, whose centre is at
        // 23.5 / 32 = 0.73 of the ramp.
        const uint32_t expected = mixed(kRed, kBlue, (std::min(x, 63 - x) + 0.5) / 32);
        EXPECT_LE(testColorDistance(mirrored.at(x, 50), expected), 20) << x;
    }
    const testPicture averaged =
        page.draw(filled(testVisualBrush(R"(Viewbox="0,0,32,32" Viewport="9,9,1,1" TileMode="Tile")", ramp)));
    // A tile of one unit is reduced to its average, which for an even ramp is the colour halfway.
    EXPECT_LE(testColorDistance(averaged.at(30, 30), mixed(kRed, kBlue, 0.5)), 4);
}

TEST(xamlVisualBrush, WithNothingToShowPaintsNothingAndMasksEverything) {
    testPage page;
    const std::string view = R"(Viewbox="0,0,8,8" Viewport="0,0,8,8" TileMode="Tile")";
    // Three ways to be empty: no visual, a visual without content, and ink that lies wholly
    // outside the Viewbox.
    for (const std::string& empty :
         {cmnFormat("<VisualBrush %s %s/>", kUnits, view), testVisualBrush(view, "<Canvas/>"),
          testVisualBrush(view, solid(0xFF000000, 20, 20, 8, 8))}) {
        EXPECT_EQ(page.draw(filled(empty)).inked(), 0u) << empty;
        EXPECT_EQ(page.draw("<Canvas><Canvas.OpacityMask>" + empty + "</Canvas.OpacityMask>" +
                            solid(0xFF000000, 0, 0, 64, 64) + "</Canvas>")
                      .inked(),
                  0u)
            << empty;
    }
}

// Strips that are all three dots high, with all their edges in the middle of dots, as in a page that was laid out at
// twice the resolution. A gap would show as white, an overlap as too strong a colour.
TEST(xamlFills, MeetInTheMiddleOfDots) {
    // The strips run from dot 0.5 to dot 273.5, hence the extra dot. Their number is odd, so the
    // colours come in the same order when the page is mirrored.
    constexpr int kStrips = 91, kSize = 1 + 3 * kStrips;
    constexpr double kDot = 96.0 / 300;
    std::string strips;
    for (int i = 0; i < kStrips; ++i) {
        // Strip 0 runs from 0.16 to 1.12 units, which is 0.5 to 3.5 dots at 300 dpi.
        const double top = (0.5 + 3 * i) * kDot, height = 3 * kDot;
        const auto view = [&](const char* viewbox, const char* more) {
            return cmnFormat(R"(Viewbox="%s" Viewport="0,%g,88,%g" %s)", viewbox, top, height, more);
        };
        const auto image = [&](const char* mode) {
            // The Viewbox picks one quarter of the image, red for odd strips and blue for even
            // ones, to match the colour of the other kinds.
            return testImageBrush(view(i % 2 ? "0,0,8,8" : "0,8,8,8", mode) + R"(Opacity="0.5")", "quarters.png");
        };
        const uint32_t color = 0x80000000 | (i % 2 ? kRed : kBlue);
        const auto visual = [&](const char* mode) {
            return testVisualBrush(view("0,0,8,8", mode), solid(color, 0, 0, 8, 8));
        };
        const std::string box = cmnFormat("M0,%g H88 V%g H0 Z", top, top + height);
        const std::string plain = cmnFormat(R"(<SolidColorBrush Color="#%08X"/>)", color);
        // Seven ways to paint the same strip, taken in turn. As seven is odd and the colours
        // alternate, each kind appears in both colours, and its neighbours are of other kinds.
        const std::string kinds[] = {
            filled(plain, box),
            filled(plain, cmnFormat("M0,%g H44 H88 V%g H0 Z", top, top + height)),
            filled(image(""), box),
            filled(image("TileMode='Tile' "), box),
            filled(visual(""), box),
            filled(visual("TileMode='Tile'"), box),
            cmnFormat(R"(<Path Stroke="#%08X" StrokeThickness="%g" Data="M0,%g H88"/>)", color, height,
                      top + height / 2),
        };
        strips += kinds[i % std::size(kinds)];
    }
    const double end = kSize * kDot;
    for (const std::string& matrix : {std::string("1,0,0,1,0,0"), cmnFormat("1,0,0,-1,0,%g", end),
                                      std::string("0,1,1,0,0,0"), cmnFormat("0,1,-1,0,%g,0", end)}) {
        Page page;
        const testPicture picture =
            page.draw(testPage::Markup("<Canvas RenderTransform='" + matrix + "'>" + strips + "</Canvas>", 88, 88),
                      {.bandHeight = 50, .dpi = 300});
        // Dot 0 is left out, as the first strip begins in its middle. Dots 1 to 3 belong to strip
        // 0, blue, and 4 to 6 to strip 1, red.
        for (int i = 1; i < kSize; ++i) {
            // The first two matrices leave the strips horizontal, so the walk goes down a column;
            // the other two stand them upright.
            const uint32_t color = matrix[0] == '1' ? picture.at(100, i) : picture.at(i, 100);
            ASSERT_LE(testColorDistance(color, mixed(kWhite, (i - 1) / 3 % 2 ? kRed : kBlue, 0.5)), 2)
                << matrix << ": " << i;
        }
    }
}

// As of a scan that was cut into strips and set straight.
TEST(xamlImageBrush, TurnedStripsLeaveNoDotsBetweenThem) {
    std::string strips;
    for (int i = 0; i < 100; ++i) {
        // 2.08 units are exactly 13 dots at 600 dpi. The slight turn below then takes the edges
        // off the grid: over the width of 800 units they drop by 4.
        const double top = 2.08 * i;
        strips += filled(imageBrush(cmnFormat(R"(Viewbox="0,0,8,8" Viewport="0,%g,800,2.08")", top)),
                         cmnFormat("M0,%g H800 V%g H0 Z", top, top + 2.08));
    }
    Page page;
    const testPicture picture =
        page.draw(testPage::Markup("<Canvas RenderTransform='1,0.005,-0.005,1,0,0'>" + strips + "</Canvas>", 800, 200),
                  {.dpi = 600});
    size_t missing = 0;
    // The borders are left out, since the turned sheet doesn't fill the corners of the page, which
    // is 5000 by 1250 dots.
    for (int y = 100; y < 1200; ++y) {
        missing += size_t(
            std::ranges::count(std::span(picture.pixels).subspan(size_t(y) * picture.width + 100, 4800), kWhite));
    }
    EXPECT_EQ(missing, 0u);
}

// `levels` brushes, each of which paints the one before it `uses` times.
std::string chain(int levels, int uses, const char* attributes) {
    // Key 0 is plain red, and the brush with key n + 1 fills its paths with brush n, so red must
    // arrive at the page however long the chain is.
    std::string entries = R"(<SolidColorBrush x:Key="0" Color="#FF0000"/>)", paths;
    for (int level = 0; level < levels; ++level) {
        paths.clear();
        for (int use = 0; use < uses; ++use) {
            // The square is larger than the Viewboxes used with it, so a level adds no blank edges
            // of its own.
            paths += cmnFormat(R"(<Path Fill="{StaticResource %d}" Data="M-9,-9 H1e5 V1e5 H-9 Z"/>)", level);
        }
        entries +=
            testVisualBrush(cmnFormat(R"(x:Key="%d" %s)", level + 1, attributes), "<Canvas>" + paths + "</Canvas>");
    }
    return resources(entries) + cmnFormat(R"(<Path Fill="{StaticResource %d}" Data="M0,0 H64 V64 H0 Z"/>)", levels);
}

TEST(xamlVisualBrush, DeepChainsAreDrawn) {
    // The second case shrinks its content by 40 / 41 from level to level, and the tiles of the
    // third measure a tenth of a pixel, so an average of averages must still be pure red.
    const struct {
        int levels;
        const char* attributes;
    } cases[] = {{100, R"(Viewbox="0,0,64,64" Viewport="0,0,64,64")"},
                 {100, R"(Viewbox="0,0,41,41" Viewport="0,0,40,40" TileMode="Tile")"},
                 {3, R"(Viewbox="0,0,64,64" Viewport="0,0,0.1,0.1" TileMode="Tile")"},
                 {4, R"(Viewbox="0,0,20,20" Viewport="0,0,20,20" TileMode="FlipXY")"}};
    for (const auto& [levels, attributes] : cases) {
        testPage page;
        EXPECT_EQ(page.draw(chain(levels, 1, attributes)).count(kRed), 64u * 64) << attributes;
    }
}

TEST(xamlVisualBrush, ChainsThatAskTooMuchFail) {
    // Two uses at 40 levels would paint brush 0 about 1.1e12 times. A flipped tile has four mirror
    // images, and 4 to the power of 20 is the same number.
    const struct {
        int levels, uses;
        const char *attributes, *message;
    } cases[] = {
        {1000, 1, R"(Viewbox="0,0,9,9" Viewport="0,0,9,9")", "Content is nested too deeply"},
        {40, 2, R"(Viewbox="0,0,9,9" Viewport="0,0,9,9")", "expand to too much content"},
        {20, 1, R"(Viewbox="0,0,9,9" Viewport="0,0,9,9" TileMode="FlipXY")", "expand to too much content"},
        {10, 2, R"(Viewbox="0,0,64,64" Viewport="0,0,53,53" TileMode="Tile")", "too much work"},
        {40, 1, R"(Viewbox="0,0,9e4,9e4" Viewport="0,0,9e4,9e4" TileMode="Tile")", "Large tiles are nested too deeply"},
    };
    for (const auto& c : cases) {
        testPage page;
        // The fourth case is the one expected to run into this work limit; the messages of the
        // others name the nesting or the amount of content instead.
        EXPECT_THAT([&] { page.draw(chain(c.levels, c.uses, c.attributes), {.work = 10'000'000'000}); },
                    testing::ThrowsMessage<cmnException>(HasSubstr(c.message)));
    }
}

}  // namespace
