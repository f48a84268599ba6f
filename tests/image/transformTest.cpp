/*
 * Draws small generated images and compares the pixels with what the geometry predicts, or with a
 * second drawing that must agree. Most of this runs through testImageJob, whose device type picks
 * the road: testImageOut leaves the blit open, while DecliningOut forces the affine code. The
 * rounding of the smooth kernels is tested more directly, by handing single rows to resampPlane,
 * and tiles with margins come from gphImageTransformedCached. Random choices start from a fixed
 * seed, so a failure can be repeated.
 */
#include <numeric>
#include <random>

#include "image/transform/resampPlane.h"
#include "testImageJob.h"

namespace {

using enum cfgResample;
using Values = std::vector<int64_t>;
constexpr int64_t kNone = testImagePixels::kUncovered;

cmnMatrix_t turn(float scaleX, float scaleY, float degrees) {
    cmnMatrix_t matrix;
    matrix.scale(scaleX, scaleY);
    matrix.rotate(degrees);
    return matrix;
}

// Sends every plane down the affine road by offering to take it, and then declining.
struct DecliningOut : testImageOut {
    bool hasExtEntry() const override { return true; }
};

template <class Out>
void expectAllOrientations() {
    testImageJob<Out> job;
    for (const auto& [channels, depth] : {std::pair{3, 8}, {1, 1}, {1, 2}, {1, 4}}) {
        const testRaster raster = testRaster::noise(21, 13, channels, depth);
        gphImage& image = job.open(testPng{raster}.bytes());
        // The low two bits count quarter turns and bit 4 mirrors, so 5 is a mirrored image turned
        // by 90 degrees.
        for (int orientation = 0; orientation < 8; ++orientation) {
            gphImageRequest_t request =
                job.request(image, turn(orientation & 4 ? -3.0f : 3.0f, 2, float(orientation % 4 * 90)));
            // The box starts inside the image, so a lost offset shows. It holds 17 * 11 source
            // pixels, and each becomes 3 * 2 = 6 device pixels.
            request.viewbox = request.viewport = {3, 1, 20, 12};
            const testImagePixels pixels = job.draw(image, request);
            ASSERT_EQ(pixels.values.size(), 17u * 11 * 6);
            for (int y = pixels.area.top; y < pixels.area.bottom; ++y) {
                for (int x = pixels.area.left; x < pixels.area.right; ++x) {
                    // Goes back from the centre of the device pixel. At scales of 3 and 2 the
                    // centres fall on odd sixths and quarters of a source pixel, clear of its
                    // edges, so dropping the fraction finds the right sample.
                    const cmnPoint_t from = request.matrix.invert().transformPoint({float(x) + 0.5f, float(y) + 0.5f});
                    // Widens the sample to 8 bits: at depth 2 a sample of 2 gives 2 * 255 / 3 =
                    // 170.
                    const uint32_t red = raster.at(int(from.x), int(from.y)) * 255 / ((1u << depth) - 1);
                    ASSERT_EQ(pixels.at(x, y) >> 16, red) << "orientation " << orientation << ", depth " << depth;
                }
            }
        }
    }
}

TEST(ImageTransform, EightOrientationsOnTheBlitRoad) { expectAllOrientations<testImageOut>(); }

TEST(ImageTransform, EightOrientationsOnTheAffineRoad) { expectAllOrientations<DecliningOut>(); }

// Draws each request whole with the roomy budget, then in random clips that must match it pixel
// for pixel. The formats vary in channels, depth, palette and transparency, because they may be
// read and converted in different ways.
TEST(ImageTransform, NeitherClipNorBudgetChangesAPixel) {
    const testRaster rgba = testRaster::noise(61, 47, 4, 8), indices = testRaster::noise(61, 47, 1, 4);
    const testOctets palette = testRaster::noise(16, 1, 3, 8).bytes();
    const testOctets files[] = {
        testJpeg{testRaster::noise(61, 47, 3, 8)}.bytes(),
        testPng{rgba}.bytes(),
        testPng{indices, palette}.bytes(),
        testPng{indices, palette, {{"tRNS", {0, 255, 0}}}, true}.bytes(),
        testPng{indices, palette, {{"tRNS", {0, 99, 0}}}}.bytes(),
        testTiff{testRaster::noise(61, 47, 1, 1), 0, 4}.bytes(),
        testWmp{rgba, 0x10, testWmp::Alpha::Planar}.bytes(),
        testWmp{testRaster::noise(61, 47, 1, 16), 0x0A}.bytes(),
    };
    std::mt19937 random(5);
    const auto pick = [&](std::initializer_list<float> values) { return values.begin()[random() % values.size()]; };
    // Gives low up to high - 1, so high must be above low or the remainder divides by zero.
    const auto within = [&](int low, int high) { return low + int(random() % uint32_t(high - low)); };
    for (const testOctets& file : files) {
        testImageJob roomy, tight(100);
        gphImage &kept = roomy.open(file), &windowed = tight.open(file);
        for (int round = 0; round < 60; ++round) {
            SCOPED_TRACE(cmnFormat("file %d, round %d", &file - files, round));
            const auto method = cfgResample(pick({0, 0, 1, 2}));
            roomy.setMethod(method);
            tight.setMethod(method);
            gphImageRequest_t request = roomy.request(
                kept,
                turn(pick({0.3f, 1, -1, 2.7f, -0.6f}), pick({0.45f, 1, 1.9f}), pick({0, 0, 90, 180, 270, 0.4f, 33})),
                round % 2 ? kGphFormatRgbAlpha : kGphFormatRgb);
            // The box may begin before the image or end beyond it, as from -5 to 70 over a width
            // of 61, and may cut through pixels.
            request.viewbox = {pick({0, 10.4f, -5}), pick({0, 3}), pick({61, 50.7f, 70}), 47};
            const testImagePixels whole = roomy.draw(kept, request);
            for (int i = 0; i < 4; ++i) {
                const int left = within(whole.area.left, whole.area.right),
                          top = within(whole.area.top, whole.area.bottom);
                // Adding 1 keeps the clip from being empty and still inside the drawing: with left
                // = 5 and a right edge of 9, the clip ends at 6 to 9.
                request.clip = {left, top, within(left, whole.area.right) + 1, within(top, whole.area.bottom) + 1};
                // The first clip uses the roomy job, so a mismatch there comes from clipping
                // alone; the other three add the budget of 100 bytes.
                const testImagePixels part = i == 0 ? roomy.draw(kept, request) : tight.draw(windowed, request);
                ASSERT_EQ(part.area, request.clip);
                for (int y = top; y < part.area.bottom; ++y) {
                    for (int x = left; x < part.area.right; ++x) {
                        // Uncovered pixels are compared as well, as kUncovered, so the outline
                        // must agree along with the colours.
                        ASSERT_EQ(part.at(x, y), whole.at(x, y)) << x << "," << y;
                    }
                }
            }
        }
    }
}

// As a program turns a scan to set it straight.
TEST(ImageTransform, ASmallAngleCountsWhereItShows) {
    constexpr int kHeight = 40;
    testImageJob job;
    for (const int width : {100, 700}) {
        testRaster raster = testRaster::noise(width, kHeight, 1, 8);
        for (int i = 0; i < width * kHeight; ++i) {
            // Each row holds its own number times 6, at most 39 * 6 = 234, so a drawn pixel tells
            // which row it came from.
            raster.samples[size_t(i)] = uint32_t(i / width * 6);
        }
        gphImage& image = job.open(testPng{raster}.bytes());
        for (const float degrees : {0.4f, -0.4f, 90.4f, 179.6f}) {
            const gphImageRequest_t request = job.request(image, turn(1, 1, degrees));
            const testImagePixels pixels = job.draw(image, request);
            for (int x = 5; x < width; x += 10) {
                const cmnPoint_t at = request.matrix.transformPoint({float(x), kHeight / 2});
                const int64_t row = (pixels.at(cmnFloor(at.x), cmnFloor(at.y)) & 0xFF) / 6;
                // The point lies on the border between rows 19 and 20, so the tolerance accepts a
                // neighbouring row but not one two rows away.
                EXPECT_NEAR(double(row), kHeight / 2, 1.01) << width << ", " << degrees << ": " << x;
            }
        }
    }
}

// The blit counts from the device's top left, whichever corner of the image lies there.
TEST(ImageTransform, ATurnedReductionTakesThePixelsThatAnUprightOneWould) {
    testImageJob job;
    testRaster raster = testRaster::noise(61, 47, 3, 8);
    gphImage& image = job.open(testPng{raster}.bytes());
    for (const float degrees : {90.0f, 180.0f, 270.0f}) {
        const testRaster before = raster;
        std::swap(raster.width, raster.height);
        // Turns the samples themselves by a further 90 degrees clockwise in each round: the old
        // top left pixel goes to the top right. The swapped width is already in use here, and i /
        // 3 is the pixel, i % 3 the channel.
        for (int i = 0; i < std::ssize(raster.samples); ++i) {
            const int x = i / 3 % raster.width, y = i / 3 / raster.width;
            raster.samples[size_t(i)] = before.at(y, before.height - 1 - x, i % 3);
        }
        gphImage& upright = job.open(testPng{raster}.bytes());
        // Compares the values without their areas, because the turned drawing lies elsewhere
        // around the origin.
        EXPECT_EQ(job.draw(image, job.request(image, turn(0.3f, 0.3f, degrees))).values,
                  job.draw(upright, job.request(upright, turn(0.3f, 0.3f, 0))).values)
            << degrees;
    }
}

// Builds a one-bit image of 6400 by 6400 pixels from black and white squares and draws it much
// reduced. Converted whole, it would take nearly 41 million bytes even at one byte a pixel, so the
// limit of 6 << 20 bytes shows that a smaller sample was used.
TEST(ImageTransform, AHugeImageAslantIsDrawnInPlaceFromASample) {
    constexpr int kSide = 6400, kSquare = 800;
    testOctets rows;
    for (int y = 0; y < kSide; ++y) {
        rows.push_back(0);  // no filter
        for (int x = 0; x < kSide; x += kSquare) {
            rows.insert(rows.end(), kSquare / 8, (x / kSquare + y / kSquare) % 3 ? 0xFF : 0);
        }
    }
    testImageJob job;
    job.setMethod(Bilinear);
    const testPng file{testRaster::noise(1, 1, 1, 1), {}, {{"IDAT", testDeflate(rows)}}};
    gphImage& image = job.open(testPngClaiming(file.bytes(), kSide, kSide));
    gphImageRequest_t request = job.request(image, turn(0.02f, -0.03f, 30));
    // Leaves out the first column and the last row of squares, so that the place of the sample
    // within the image matters too.
    request.viewbox = request.viewport = {kSquare, 0, kSide, kSide - kSquare};
    const testImagePixels pixels = job.draw(image, request);
    EXPECT_LT(job.memMgr.used(), 6u << 20) << "the whole image has been converted";
    for (int y = 0; y < kSide - kSquare; y += kSquare) {
        for (int x = kSquare; x < kSide; x += kSquare) {
            // At these scales 120 source pixels are 2.4 by 3.6 device pixels, which keeps the
            // tested points away from the blended edges of a 16 by 24 square.
            for (const int inset : {120, kSquare - 120}) {
                const cmnPoint_t at = request.matrix.transformPoint({float(x + inset), float(y + inset)});
                ASSERT_EQ(pixels.at(int(std::floor(at.x)), int(std::floor(at.y))), (x + y) / kSquare % 3 ? 0xFFFFFF : 0)
                    << x << "," << y;
            }
        }
    }
}

TEST(ImageTransform, SmoothFiltersMixInNoColourOfTransparentPixels) {
    constexpr int kSide = 27;
    testRaster cutOut = testRaster::noise(kSide, kSide, 4, 8);  // a white square on transparent black
    for (int i = 0; i < std::ssize(cutOut.samples); ++i) {
        const int x = i / 4 % kSide, y = i / 4 / kSide;
        // Colour and alpha are set together: the middle 9 by 9 pixels are opaque white, the rest
        // are 0 in all four channels.
        cutOut.samples[size_t(i)] = x / 9 == 1 && y / 9 == 1 ? 255 : 0;
    }
    for (const auto& [method, scale] :
         {std::pair(Bilinear, 4.0f), {Bicubic, 4.0f}, {Bilinear, 0.7f}, {Bicubic, 0.7f}}) {
        testImageJob job;
        job.setMethod(method);
        gphImage& image = job.open(testPng{cutOut}.bytes());
        const auto request = [&](gphFormatId target) { return job.request(image, turn(scale, scale, 10), target); };
        for (const gphFormatId target : {kGphFormatRgb, kGphFormatRgbAlpha}) {
            const std::vector<int64_t> values = job.draw(image, request(target)).values;
            // Makes sure that the white square was drawn, as the loop below would also accept a
            // wholly transparent result.
            EXPECT_GT(std::ranges::count(values, target == kGphFormatRgb ? 0xFFFFFF : 0xFFFFFFFF), 10);
            for (const int64_t value : values) {
                // A pixel at the edge may be half transparent, but its colour must stay white.
                // Mixing in the black of its transparent neighbours would pull it towards 128; 254
                // leaves room for one step of rounding.
                EXPECT_TRUE(value == kNone || (target == kGphFormatRgbAlpha && value >> 24 == 0) ||
                            (value & 0xFF) >= 254)
                    << std::hex << value;
            }
        }
        for (const gphFormatId target : {kGphFormatRgbAlpha, kGphFormatAlpha8}) {
            const gphImageTransformedRef drawn = job.create(image, request(target));
            const gphPlane_t& alpha = drawn->bitmap().plane(drawn->bitmap().format().alphaPlane());
            double opaquePixels = 0;
            for (ptrdiff_t y = 0; y < ptrdiff_t(alpha.height); ++y) {
                const uint8_t* const row = alpha.rows().row(y);
                // Adds up alpha as area, so two half opaque pixels count as one. At scale 4 the
                // square covers about 81 * 16 = 1296 pixels, which the division below brings back
                // to 81.
                opaquePixels += std::accumulate(row, row + alpha.width, 0) / 255.0;
            }
            EXPECT_NEAR(opaquePixels / (scale * scale), 9 * 9, 4);
        }
    }
}

// One row, resampled at its own size, so that each position is half a pixel on.
template <class Sample>
std::vector<Sample> halfway(std::vector<Sample> row, gphPlaneFormatFlags flags, cfgResample method) {
    const auto width = int32_t(row.size());
    const cmnRectF_t box{0, 0, float(width), 1};
    const auto placement = gphImagePlacement_t::onPage({box, box, {width, 1}}, box, {}, {0, 0, width, 1});
    std::vector<Sample> result(row.size());
    const resampSpan_t span{0, width};
    // The description takes the sample width from the type and one span over the full row, so what
    // comes back is the kernel's own arithmetic with no colour conversion in between.
    resampPlane({.map = resampMap(placement),
                 .format = {flags, 8 * sizeof(Sample), 1},
                 .source = {reinterpret_cast<uint8_t*>(row.data()), 1},
                 .readable = placement.source,
                 .target = {reinterpret_cast<uint8_t*>(result.data()), 1},
                 .spans = {&span, 1}},
                method);
    return result;
}

TEST(ImageTransform, SmoothKernelsKeepTheirRounding) {
    using enum gphPlaneFormatFlag;
    using testing::ElementsAre;
    // Plain integers drop the half: (0 + 255) / 2 gives 127 and (255 + 10) / 2 gives 132. Beyond
    // the end the last sample repeats, so 10 stays 10.
    EXPECT_THAT(halfway<uint8_t>({0, 255, 10}, {}, Bilinear), ElementsAre(127, 132, 10));
    EXPECT_THAT(halfway<uint16_t>({0, 1001}, {}, Bilinear), ElementsAre(500, 1001));
    // With ScRgb the 16-bit results are one higher than the plain ones above, even at the end,
    // where both neighbours are 1001.
    EXPECT_THAT(halfway<uint16_t>({0, 1001}, ScRgb, Bilinear), ElementsAre(501, 1002));
    EXPECT_THAT(halfway<float>({-1, 2}, ScRgb | Float, Bilinear), ElementsAre(0.5f, 2));
    // The weights halfway are 1, 23, 23 and 1 in 48.
    EXPECT_THAT(halfway<uint8_t>({0, 0, 100, 0, 0}, {}, Bicubic), ElementsAre(2, 47, 47, 2, 0));
    // The third sample lies 100 below the others, so its weights take off 100 / 48 or 2300 / 48,
    // leaving about 4093.9 and 4048.1. The expected values are the next whole numbers up.
    EXPECT_THAT(halfway<uint16_t>({4096, 4096, 3996, 4096}, ScRgb, Bicubic), ElementsAre(4094, 4049, 4049, 4094));
    // In this format the samples come back as they are, although the method is Bicubic; blending
    // would put the first near 500.
    EXPECT_THAT(halfway<uint16_t>({0, 1001}, ScRgb | Fixed, Bicubic), ElementsAre(0, 1001));
}

TEST(ImageTransform, ExtremeGeometryIsSafe) {
    testImageJob job;
    gphImage& image = job.open(testPng{testRaster::rgb(2, 1, {0x111111, 0x222222})}.bytes());
    for (const cfgResample method : {NearestNeighbor, Bilinear}) {
        job.setMethod(method);
        gphImageRequest_t sliver = job.request(image);
        // What is left of the image is a sliver of its second pixel, stretched over the whole
        // viewport. Both device pixels must show that colour, with nothing of the first pixel
        // blended in.
        sliver.viewbox = {1.8f, 0.7f, 2, 1};
        EXPECT_EQ(job.draw(image, sliver).values, (Values{0x222222, 0x222222}));

        for (const cmnMatrix_t& matrix :
             {turn(0, 1, 0), turn(1e-30f, 1e-30f, 30), turn(NAN, 1, 0), turn(9, 0.001f, 0)}) {
            // Geometry that is flat, vanishing or not a number must give an empty image and not a
            // failed one, since draw throws when it gets nothing.
            EXPECT_EQ(job.draw(image, job.request(image, matrix)).values, Values());
        }
        gphImageRequest_t huge = job.request(image, turn(1e12f, 1e12f, 0));
        // The drawing would reach to about 2e12, beyond 32-bit positions, yet the clip asks for
        // just two pixels of it.
        huge.clip = {5, 5, 7, 6};
        EXPECT_EQ(job.draw(image, huge).values.size(), 2u);
        huge.clip = {-9, -9, -1, -1};
        EXPECT_EQ(job.draw(image, huge).values, Values());
    }
}

TEST(ImageTransform, PositionsReachBeyond32767Pixels) {
    testImageJob<DecliningOut> job;
    const testRaster raster = testRaster::noise(70000, 1, 1, 8);
    gphImage& image = job.open(testPng{raster}.bytes());
    gphImageRequest_t request = job.request(image);
    request.clip = {69000, 0, 69001, 1};
    // Sample 69000 does not fit a signed 16-bit position, so a wrapped one would read elsewhere.
    // The multiplication repeats the grey in three channels: 0x12 becomes 0x121212.
    EXPECT_EQ(job.draw(image, request).values, Values{raster.at(69000, 0) * 0x010101});
}

TEST(ImageTransform, ModuleGetsEachPlaneWithItsSpans) {
    struct Module : DecliningOut {
        bool extCall(const VnoTransformMatrix_t& matrix, const VnoTransformFormat_t& format,
                     const VnoTransformImage_t& from, const VnoTransformImage_t& to,
                     const VnoTransformCoverage_t& coverage) override {
            EXPECT_EQ(matrix.m11, 2);
            EXPECT_EQ(format.bitsPerPixel, 24u);
            // The viewbox keeps two of the three source pixels, and doubling makes the box 4 wide.
            // The clip removes its first column, so the target starts at 1 and is 3 wide.
            EXPECT_EQ(std::tuple(from.width, to.x, to.y, to.width, to.boxWidth), std::tuple(2, 1, 0, 3, 4));
            const uint16_t* span = coverage.entries + coverage.firstEntry;
            // A span is a pair of pixel positions within the target, and 3 bytes make a pixel. The
            // first source byte is 0x22, from the second image pixel, so the filled value is 0x23.
            std::fill(to.data + span[0] * 3, to.data + span[1] * 3, from.data[0] + 1);
            return true;
        }
    };
    testImageJob<Module> job;
    gphImage& image = job.open(testPng{testRaster::rgb(3, 1, {0x111111, 0x222222, 0x333333})}.bytes());
    gphImageRequest_t request = job.request(image, turn(2, 1, 0));
    request.viewbox = {1, 0, 3, 1};
    request.viewport = {0, 0, 2, 1};
    request.clip.left = 1;
    EXPECT_EQ(job.draw(image, request).values, Values(3, 0x232323));
}

template <class Out>
void expectMargins() {
    testImageJob<Out> job;
    gphImage& image = job.open(testPng{testRaster::rgb(3, 2, {1, 2, 3, 4, 5, 6})}.bytes());
    gphImageRequest_t request = job.request(image);
    const auto tile = [&](gphImageMargins_t margins) {
        // Reads request anew at each call, so the changes made to it between the checks below take
        // effect.
        return testImagePixels(*gphImageTransformedCached::get(image, request, margins, job.context));
    };
    // The 3 by 2 image grows to 5 by 4, and the border repeats the nearest pixel, at the corners
    // too.
    EXPECT_EQ(tile({1, 1, 1, 1}).values, (Values{1, 1, 2, 3, 3, 1, 1, 2, 3, 3, 4, 4, 5, 6, 6, 4, 4, 5, 6, 6}));
    EXPECT_EQ(tile({1, 1, 1, 1}).area, (cmnRect_t{-1, -1, 4, 3}));
    request.clip = {2, 0, 3, 1};
    // The clip holds just the pixel 3. To its left and below, the margin shows the image's own 2,
    // 5 and 6; to the right the image ends, so 3 and 6 are repeated.
    EXPECT_EQ(tile({1, 0, 1, 1}).values, (Values{2, 3, 3, 5, 6, 6}));
    // A band that holds nothing of the tile but its margin.
    request.clip = {0, 2, 3, 3};
    // The clip is the row below the image, yet the area begins at row 1, the last image row, which
    // the margin repeats.
    EXPECT_EQ(tile({0, 0, 0, 1}).area, (cmnRect_t{0, 1, 3, 3}));
    request.clip = {0, -1, 3, 0};
    EXPECT_EQ(tile({0, 1, 0, 0}).area, (cmnRect_t{0, -1, 3, 1}));
    request = job.request(image, turn(0.1f, 0.1f, 0));
    // At a tenth of its size the image is 0.3 by 0.2 pixels, but it still gets one pixel, and the
    // margin adds the second column.
    EXPECT_EQ(tile({0, 0, 1, 0}).area, (cmnRect_t{0, 0, 2, 1}));
}

TEST(ImageTile, MarginsRepeatTheEdgeOrReachIntoTheImage) {
    expectMargins<testImageOut>();
    expectMargins<DecliningOut>();
}

TEST(ImageTile, TurnedTileGrowsEachSpan) {
    testImageJob job;
    gphImage& image = job.open(testPng{testRaster::rgb(1, 1, {7})}.bytes());
    const gphImageRequest_t request = job.request(image, turn(2.9f, 2.9f, 45));
    const testImagePixels plain(*gphImageTransformedCached::get(image, request, {}, job.context));
    const testImagePixels padded(*gphImageTransformedCached::get(image, request, {1, 1, 1, 1}, job.context));
    for (int y = 0; y < plain.area.bottom; ++y) {
        for (int x = 0; x < plain.area.right; ++x) {
            if (plain.at(x, y) != kNone) {
                // In a turned tile the margin follows the slanted outline: a covered pixel must
                // have covered neighbours on both sides, even where the plain tile has ended.
                EXPECT_EQ((Values{padded.at(x - 1, y), padded.at(x + 1, y)}), Values(2, 7));
            }
        }
    }
    // The row added above is covered in some places and not in others, so the margin does not
    // simply fill the tile's box.
    EXPECT_EQ(padded.at(-1, -1), kNone);
    EXPECT_EQ(padded.at(2, -1), 7);
}

TEST(ImageTile, IsSharedKeptAndRebuiltAfterAPurge) {
    testImageJob job;
    gphImage& image = job.open(testPng{testRaster{2, 2, 4, 8, std::vector<uint32_t>(16, 128)}}.bytes());
    gphImageRequest_t request = job.request(image, {}, kGphFormatRgbAlpha);
    const auto get = [&](gphImageMargins_t margins = {1, 0, 0, 0}) {
        return gphImageTransformedCached::get(image, request, margins, job.context);
    };
    {
        const gphImageTransformedRef first = get();
        request.matrix = {1, 0, 0, 1, 50, 60};
        // A move by whole pixels leaves the tile's content as it was, so the same object is
        // shared; other margins call for another tile.
        EXPECT_EQ(get().get(), first.get());
        EXPECT_NE(get({0, 1, 0, 0}).get(), first.get());
        job.memMgr.purgeAll();
        // The purge must not take pixels that are still held. With a margin the colour comes
        // multiplied by alpha: 128 * 128 / 255 is about 64, or 0x40.
        EXPECT_EQ(testImagePixels(*first).at(0, 0), 0x80404040);
    }
    const size_t conversions = job.out.sourceSpaces.size();
    get();
    // No new conversion was needed, so the tile outlived both the purge and the last reference to
    // it.
    EXPECT_EQ(job.out.sourceSpaces.size(), conversions);
    job.memMgr.purgeAll();
    // Now nobody holds a tile, so the purge can free everything, and the next get has to rebuild
    // it with the same pixels.
    EXPECT_EQ(job.memMgr.used(), 0u);
    EXPECT_EQ(testImagePixels(*get()).at(0, 0), 0x80404040);

    const uint64_t used = job.memMgr.used();
    // Without margins the colour stays at 0x80, not multiplied by alpha, and the memory in use is
    // the same afterwards.
    EXPECT_EQ(testImagePixels(*get({})).at(0, 0), 0x80808080);
    EXPECT_EQ(job.memMgr.used(), used);
}

}  // namespace
