/*
 * Checks the scan converter and the outline filters on polygons given in 64ths of a pixel, without
 * any font. polygons() builds an outline, scan() draws it into a 20 by 20 bitmap, and the result
 * is compared with a slow winding count or split into connected blobs. The small-size mode is
 * judged by whether thin shapes stay whole while thick ones come out unchanged. The filters are
 * compared with exact paths.
 */
#include <random>

#include "font/engine/core/tvlFixed.h"
#include "font/engine/raster/tvlOutlineFilters.h"
#include "font/engine/raster/tvlScanConverter.h"
#include "testEngine.h"

namespace {

tvlOutline_t polygons(const std::vector<std::vector<tvlPoint_t>>& contours) {
    tvlOutline_t outline;
    for (const auto& points : contours) {
        outline.moveTo(points[0], false);
        // Running i up to and including the size wraps round to the first point, which closes the
        // contour with an explicit line. An empty list of points is not allowed.
        for (size_t i = 1; i <= points.size(); ++i) {
            outline.lineTo(points[i % points.size()]);
        }
    }
    return outline;
}

std::vector<tvlPoint_t> square(int32_t low, int32_t high, bool clockwise = true) {
    const tvlPoint_t topLeft{low, high}, bottomRight{high, low};
    return {{low, low}, clockwise ? topLeft : bottomRight, {high, high}, clockwise ? bottomRight : topLeft};
}

constexpr tvlScanArea_t kArea{.shift = 6, .width = 20, .height = 20, .rowBytes = 4};

tvlBitmap_t scan(const tvlOutline_t& outline, bool smallSize = false, const tvlScanArea_t& area = kArea) {
    tvlBitmap_t bitmap{.rowBytes = 4, .rows = 20, .width = 20, .height = 20, .bits = testData(80)};
    tvlScanConverter().draw(outline, area, smallSize, bitmap.bits);
    return bitmap;
}

// Counts the edges strictly to the left of a point, their positions rounded down as coordinates are.
int windingAt(const tvlOutline_t& outline, tvlPoint_t at) {
    int winding = 0;
    for (const tvlContourHeader_t& contour : outline.contours) {
        tvlForEachSegment(outline, contour, [&](tvlSegment, const tvlPoint_t* p) {
            // An end exactly on the level counts as above it, so a vertex shared by two edges is
            // not counted twice. Level edges fail this test, which also keeps the division below
            // from dividing by zero.
            if ((p[0].y < at.y) != (p[1].y < at.y) &&
                p[0].x + double(p[1].x - p[0].x) * (at.y - p[0].y) / (p[1].y - p[0].y) < at.x) {
                winding += p[1].y > p[0].y ? 1 : -1;
            }
        });
    }
    return winding;
}

TEST(tvlScanConverter, InksThePixelsWhoseCentresAreInside) {
    std::mt19937 random(1);
    for (int round = 0; round < 300; ++round) {
        // Every other round has its vertices on pixel centres and edges. Some lie beyond the area.
        const int32_t grain = round % 2 ? 32 : 1;
        // Values run from -128 to 1407 while the area ends at 1280. Multiples of 32 fall on pixel
        // edges or centres, where ties between neighbouring pixels must be settled.
        const auto coordinate = [&] { return int32_t(random() % 1536) / grain * grain - 128; };
        std::vector<std::vector<tvlPoint_t>> contours(1 + random() % 3);
        for (auto& points : contours) {
            std::generate_n(std::back_inserter(points), 3 + random() % 6, [&] {
                return tvlPoint_t{coordinate(), coordinate()};
            });
        }
        const tvlOutline_t outline = polygons(contours);
        const tvlBitmap_t bitmap = scan(outline);
        for (int row = 0; row < 20; ++row) {
            for (int column = 0; column < 20; ++column) {
                // Rows count downwards and y upwards, so row 0 has its centres at 64 * 19 + 32 =
                // 1248.
                const int winding = windingAt(outline, {64 * column + 32, 64 * (19 - row) + 32});
                ASSERT_EQ(testInkAt(bitmap, column, row), winding != 0) << round << ": " << column << "," << row;
            }
        }
    }
}

// The sizes of the groups of pixels that touch at least at a corner.
std::vector<int> blobsOf(tvlBitmap_t bitmap) {
    // A flood fill that erases each pixel as it counts it, which ends the recursion and is why the
    // bitmap is passed by value. It steps one pixel past the borders and relies on testInkAt
    // finding no ink there.
    const std::function<int(int, int)> take = [&](int column, int row) {
        if (!testInkAt(bitmap, column, row)) {
            return 0;
        }
        bitmap.bits[row * bitmap.rowBytes + column / 8] ^= 0x80 >> column % 8;
        int count = 1;
        for (int i = 0; i < 9; ++i) {
            count += take(column + i % 3 - 1, row + i / 3 - 1);
        }
        return count;
    };
    std::vector<int> sizes;
    for (int i = 0; i < bitmap.width * bitmap.rows; ++i) {
        if (const int size = take(i % bitmap.width, i / bitmap.width)) {
            sizes.push_back(size);
        }
    }
    return sizes;
}

TEST(tvlScanConverter, SmallSizeKeepsThinStrokesWhole) {
    const std::vector<tvlPoint_t> kStrokes[] = {
        {{70, 10}, {400, 1200}, {415, 1200}, {85, 10}},  // steep
        {{400, 10}, {70, 1200}, {85, 1200}, {415, 10}},
        {{10, 70}, {10, 85}, {1200, 415}, {1200, 400}},  // shallow
        {{10, 400}, {10, 415}, {1200, 85}, {1200, 70}},
        {{10, 110}, {10, 130}, {1200, 130}, {1200, 110}},  // between two scanlines
    };
    for (const auto& stroke : kStrokes) {
        const tvlOutline_t outline = polygons({stroke});
        // Confirms that the stroke is hard: without the small-size mode it breaks up or vanishes.
        // Each one spans 19 pixel centres lengthwise, from 32 to 1184, hence a blob of about that
        // size.
        EXPECT_NE(blobsOf(scan(outline)).size(), 1u);
        const tvlBitmap_t connected = scan(outline, true);
        EXPECT_THAT(blobsOf(connected), testing::ElementsAre(testing::AllOf(testing::Ge(14), testing::Le(24))))
            << &stroke - kStrokes << " " << testPictureOf(connected);

        // The same stroke, run the other way under a mirroring transform.
        tvlScanArea_t mirrored = kArea;
        mirrored.mirrored = true;
        EXPECT_EQ(blobsOf(scan(polygons({{stroke.rbegin(), stroke.rend()}}), true, mirrored)).size(), 1u);
    }
}

TEST(tvlScanConverter, SmallSizeKeepsDots) {
    // Beside a centre, below one, and below two.
    for (const auto& [left, bottom, width, height] :
         {std::array{100, 80, 50, 40}, {100, 100, 50, 50}, {100, 100, 50, 110}}) {
        // From 100 to 150 the dot lies between the pixel centres at 96 and 160, so the plain rule
        // would ink nothing.
        const std::vector<tvlPoint_t> dot = {
            {left, bottom}, {left, bottom + height}, {left + width, bottom + height}, {left + width, bottom}};
        EXPECT_EQ(blobsOf(scan(polygons({dot}), true)), std::vector{1}) << height;
    }
    EXPECT_TRUE(blobsOf(scan(polygons({{{100, 80}, {100, 90}, {110, 90}}}), true)).empty()) << "a flaw of the font";
}

TEST(tvlScanConverter, SmallSizeLeavesThickShapesAlone) {
    const tvlOutline_t ring = polygons({square(70, 1100), square(400, 800, false)});
    EXPECT_EQ(testPictureOf(scan(ring, true)), testPictureOf(scan(ring)));
}

TEST(tvlOutlineFilters, FindContoursThatRunTheWrongWay) {
    const auto wrongWay = [](const std::vector<std::vector<tvlPoint_t>>& contours, bool mirrored = false) {
        return tvlFindWrongWay(polygons(contours), mirrored);
    };
    using testing::ElementsAre;
    // One flag per contour. In these cases a nested contour shares the verdict on the outermost
    // one around it, so an inner square that runs like its sound outer one is not reported.
    EXPECT_THAT(wrongWay({square(0, 900), square(300, 600, false), square(400, 500)}),
                ElementsAre(false, false, false));
    EXPECT_THAT(wrongWay({square(0, 900, false), square(300, 600), square(400, 500, false)}),
                ElementsAre(true, true, true));
    EXPECT_THAT(wrongWay({square(0, 900), square(300, 600)}), ElementsAre(false, false));
    EXPECT_THAT(wrongWay({square(0, 300), square(600, 900, false)}), ElementsAre(false, true));
    EXPECT_THAT(wrongWay({square(0, 900, false), square(300, 600), square(700, 800)}, true),
                ElementsAre(false, false, false));
    EXPECT_THAT(wrongWay({square(0, 900), square(1000, 1100, false)}, true), ElementsAre(true, false));
}

TEST(tvlOutlineFilters, FlattenByHalving) {
    tvlOutline_t curves, flat;
    curves.moveTo({0, 0}, false);
    curves.quadTo({64, 64}, {128, 0});
    curves.quadTo({192, 0}, {256, 0});
    curves.cubicTo({260, 8}, {264, 8}, {268, 0});
    tvlFlatten(curves, 64, flat);
    // The first curve splits at its middle, 64,32. The second has its control point on the chord
    // and stays one line. The cubic's middle is (256 + 3 * 260 + 3 * 264 + 268) / 8 = 262 across
    // and 6 up.
    EXPECT_EQ(testPathOf(flat), "M0,0 L64,32 L128,0 L256,0 L262,6 L268,0");
}

TEST(tvlOutlineFilters, EmboldenMovesTheFarEdges) {
    tvlOutline_t bold;
    tvlOutline_t outline = polygons({square(0, 640)});
    tvlEmbolden(outline, {64, 0}, false, bold);
    // The edge at 0 stays and the one at 640 moves to 704. Extra points at 64 join the moved part
    // to the unmoved one. Under the mirrored flag the two edges swap roles.
    EXPECT_EQ(testPathOf(bold), "M0,0 L0,640 L64,640 L704,640 L704,0 L64,0 L0,0");
    tvlEmbolden(outline, {64, 0}, true, bold);
    EXPECT_EQ(testPathOf(bold), "M64,0 L64,640 L704,640 L640,640 L640,0 L704,0 L64,0");

    // Edge times vector is far beyond 32 bits.
    tvlEmbolden(polygons({square(0, 1 << 20)}), {1 << 14, 0}, false, bold);
    EXPECT_EQ(tvlBoxOf(bold.points), (tvlBox_t{0, 0, (1 << 20) + (1 << 14), 1 << 20}));

    // The contour now ends away from its first point, and emboldening refuses an open contour.
    outline.lineTo({1, 1});
    EXPECT_THROW(tvlEmbolden(outline, {64, 0}, false, bold), tvlFailure);
}

TEST(tvlOutlineFilters, PromoteQuadraticsToCubics) {
    tvlOutline_t outline, cubics;
    outline.moveTo({0, 0}, false);
    outline.quadTo({10, 20}, {20, 0});
    outline.lineTo({0, 0});
    tvlToCubics(outline, cubics);
    // The controls lie two thirds of the way to 10,20, at 6.67,13.33 and 13.33,13.33, and are
    // rounded down.
    EXPECT_EQ(testPathOf(cubics), "M0,0 C6,13 13,13 20,0 L0,0");
}

}  // namespace
