/*
 * Checks how a lattice of repeated tiles under a matrix is cut down to those that touch an area,
 * and when a tile counts as tiny. startPhase has to come before next, which then hands out one
 * tile at a time until it returns nothing. The expected tiles are written out for upright lattices
 * and traced back from the pixels for random ones.
 */
#include "xaml/brush/xamlTiler.h"

#include <gmock/gmock.h>

#include <map>
#include <random>

#include "xaml/brush/xamlTiledBrush.h"

namespace {

using Corner = std::pair<int32_t, int32_t>;

// Takes the tiler by value, so that running through it leaves the caller's where it was.
std::vector<Corner> cornersOf(xamlTiler tiler, xamlTiler::Phase_t phase = {}, xamlTileMargins_t margins = {}) {
    std::vector<Corner> corners;
    tiler.startPhase(phase, margins);
    while (const auto tile = tiler.next()) {
        corners.emplace_back(cmnRound(tile->x), cmnRound(tile->y));
    }
    return corners;
}

cmnMatrix_t turned(float degrees, cmnMatrix_t matrix = {}) {
    matrix.rotate(degrees);
    return matrix;
}

TEST(xamlTiler, UprightTilesComeColumnByColumnHoweverTheyAreTurned) {
    const std::vector<Corner> expected{{1000, -500}, {1000, -490}, {1010, -500}, {1010, -490}};
    for (const float mirror : {1.f, -1.f}) {
        for (const float degrees : {0.f, 90.f, 180.f, 270.f}) {
            // Turning or mirroring a square lattice about its own corner at 0,0 gives the same
            // lattice, so one list serves all eight matrices. A column at 1020 would only touch
            // the area's edge and is left out.
            const xamlTiler tiler(turned(degrees, {mirror, 0, 0, 1, 0, 0}), {0, 0, 10, 10}, {1002, -498, 1020, -480},
                                  xamlTileMode::Tile);
            EXPECT_EQ(cornersOf(tiler), expected) << mirror << ' ' << degrees;
            EXPECT_TRUE(tiler.isUpright());
        }
    }
}

TEST(xamlTiler, AnUprightTileReachesNoPixelOfItsNeighbour) {
    for (const float height : {9.7f, 10.f, 10.4f}) {
        xamlTiler tiler({}, {0, 0, 10, height}, {2, 0, 8, 1000}, xamlTileMode::Tile);
        // The area lies within one column, so the tiles come from top to bottom, and each reach
        // has to start where the last one ended in spite of the margins.
        tiler.startPhase({}, {0, 0, 1, 1});
        int32_t bottom = 0;
        while (const auto tile = tiler.next()) {
            EXPECT_EQ(tile->reach.top, bottom);
            bottom = tile->reach.bottom;
        }
        EXPECT_EQ(bottom, 1000);
    }
}

// Every pixel is traced back to the tile that it lies in, which must be listed once, in its phase, and reach it.
TEST(xamlTiler, MatchesTheLattice) {
    std::mt19937 random(1);
    const auto between = [&](float low, float high) { return std::uniform_real_distribution(low, high)(random); };
    for (int round = 0; round < 300; ++round) {
        SCOPED_TRACE(round);
        const cmnMatrix_t sheared(round % 2 ? 1.f : -1.f, 0, round % 3 ? 0 : between(-3, 3), 1, between(-99, 99), 0);
        const cmnMatrix_t matrix = turned(round % 4 ? between(0, 360) : float(round / 4 % 4 * 90), sheared);
        const cmnRectF_t tile{3, -7, 3 + between(2, 90), -7 + between(2, 30)};
        const cmnRect_t area = cmnRect_t{0, 0, 70, 1 + round % 40}.translated(cmnRound(between(-3000, 3000)), round);
        const auto mode = xamlTileMode(1 + round / 5 % 4);

        const cmnMatrix_t toTile = matrix.invert();
        const auto indexAt = [&](double x, double y) {
            const cmnPoint_t p = toTile.transformPoint({float(x), float(y)});
            return Corner{cmnFloor((p.x - tile.left) / tile.width()), cmnFloor((p.y - tile.top) / tile.height())};
        };
        const cmnRectF_t box = matrix.transformRect(tile);
        std::map<Corner, cmnRect_t> listed;
        xamlTiler tiler(matrix, tile, area, mode);
        for (const xamlTiler::Phase_t phase : xamlTiler::kPhases) {
            tiler.startPhase(phase, {});
            while (const auto found = tiler.next()) {
                // The middle of the bounding box is also the middle of the tile, far from its
                // edges, so rounding errors cannot push it into a neighbour's index.
                const Corner index = indexAt(found->x + box.width() / 2, found->y + box.height() / 2);
                ASSERT_TRUE(listed.emplace(index, found->reach).second);
                // Compared with 0 and not 1, because an odd negative index leaves -1.
                ASSERT_EQ(phase.flipX, xamlFlipsX(mode) && index.first % 2 != 0);
                ASSERT_EQ(phase.flipY, xamlFlipsY(mode) && index.second % 2 != 0);
                ASSERT_TRUE(area.contains(found->reach));
            }
        }
        for (int y = area.top; y < area.bottom; ++y) {
            for (int x = area.left; x < area.right; ++x) {
                const auto found = listed.find(indexAt(x + kCmnSamplingPoint, y + kCmnSamplingPoint));
                ASSERT_TRUE(found != listed.end() && found->second.contains({x, y, x + 1, y + 1})) << x << ',' << y;
            }
        }
    }
}

TEST(xamlTiler, ALongSlantedTileReachesOnlyWhereItCrosses) {
    xamlTiler tiler(turned(45), {0, 0, 100000, 10}, {0, 0, 5000, 8}, xamlTileMode::Tile);
    tiler.startPhase({}, {1, 1, 1, 1});
    int64_t columns = 0;
    while (const auto tile = tiler.next()) {
        columns += tile->reach.width();
    }
    // A tile crosses a row over 10 * 1.41 = 14 pixels, so some 350 tiles share the area. Reaching
    // across its whole width, they would add up to well over a million columns.
    EXPECT_GE(columns, 5000);
    EXPECT_LT(columns, 4 * 5000);
}

TEST(xamlTiler, ADegenerateLatticeHasNoTiles) {
    for (const cmnMatrix_t& matrix :
         {cmnMatrix_t(1, 1, 2, 2, 0, 0), cmnMatrix_t(1, 0, 1, 1e-20f, 0, 0), cmnMatrix_t(NAN, 0, 0, 1, 0, 0),
          cmnMatrix_t(1, 0, 0, 1, 1e30f, 0), cmnMatrix_t(1, 0, 0, INFINITY, 0, 0)}) {
        // cornersOf loops until next returns nothing, so a lattice that is singular or not finite
        // has to end at once.
        EXPECT_TRUE(cornersOf({matrix, {0, 0, 10, 10}, {0, 0, 99, 99}, xamlTileMode::Tile}).empty());
    }
}

TEST(xamlTiledBrush, TinyTiles) {
    const struct {
        cmnRectF_t tile;
        cmnMatrix_t matrix;
        cmnPoint_t threshold;
        // What to expect with the last argument false, where one short side is enough, and true.
        // Upright, 3 by 30 passes the thresholds 2 and 4; turned by 90 degrees it is 30 by 3, and
        // 3 falls below 4.
        bool byOne, byAll;
    } cases[] = {
        {{0, 0, 0.5f, 100}, {}, {0, 0}, true, true},
        {{0, 0, 3, 1.5f}, {}, {2, 2}, true, false},
        {{0, 0, 1.5f, 1.5f}, {}, {2, 2}, true, true},
        {{0, 0, 3, 30}, {}, {2, 4}, false, false},
        {{0, 0, 3, 30}, turned(90), {2, 4}, true, false},
        {{0, 0, 10, 10}, {1, 0, 0.9f, 0.1f, 0, 0}, {2, 2}, true, false},  // one short diagonal
        {{0, 0, 10, 10}, {1, 0, 3, 0.001f, 0, 0}, {2, 2}, true, true},    // a sliver
        {{0, 0, 10, 10}, {1, 0, 3, 0, 0, 0}, {2, 2}, false, false},       // nothing at all
    };
    for (const auto& c : cases) {
        EXPECT_EQ(xamlTiledBrush::isTinyTile(c.tile, c.matrix, c.threshold, false), c.byOne) << &c - cases;
        EXPECT_EQ(xamlTiledBrush::isTinyTile(c.tile, c.matrix, c.threshold, true), c.byAll) << &c - cases;
    }
}

}  // namespace
