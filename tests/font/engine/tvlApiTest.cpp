/*
 * Checks the engine's arithmetic, its memory pool and its public calls with TrueType fonts. The
 * pool is tried alone with a tiny budget, the calls through testEngine: their order, the number of
 * each refusal, the place and padding of bitmaps, and the change to outlines at large sizes. The
 * later tests draw glyphs, purge or overfill the caches, and judge by the bytes freed and by
 * drawing again.
 */
#include "font/engine/core/tvlFixed.h"
#include "font/engine/core/tvlPool.h"
#include "testEngine.h"

namespace {

using enum tvlOutputType;

// Glyph 0 is empty and glyph 1 fills the em of 1024 units, so its bitmap is as many pixels wide as
// the size asked for.
testData squareFont() { return testTrueType({{}, testSimpleGlyph({testRectangle(0, 0, 1024, 1024)})}).build(); }

TEST(tvlFixed, RoundsAwayFromZeroAndSaturates) {
    // Halves go away from zero: -3 / 2 gives -2 and 21 / -2 gives -11. The lower limit is the
    // negative of the upper one, not INT32_MIN. Division by zero saturates too, and 0 / 0 goes to
    // the negative end.
    const std::pair<int32_t, int32_t> kCases[] = {
        {tvlFixMul(-3, 1, 1), -2},         {tvlFixMul(INT32_MIN, INT32_MAX), -INT32_MAX},
        {tvlFixDiv(2, 3), 43691},          {tvlFixDiv(5, 0), INT32_MAX},
        {tvlFixDiv(0, 0), -INT32_MAX},     {tvlFixMulDiv(0, 7, 0), 0},
        {tvlFixMulDiv(7, 3, -2), -11},     {tvlFixMulDiv(-2, 3, 0), -INT32_MAX},
        {tvlRoundToShort(-40000), -32767}, {tvlRoundToLong(-2.5), -3},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(c.first, c.second) << "case " << &c - kCases;
    }
}

TEST(tvlPool, EvictsOnlyForRequestsWithinItsBudget) {
    int evictions = 0;
    // The hook counts its calls and returns false, for nothing that could be freed.
    tvlPool pool(1000, [&] { return ++evictions < 0; });
    EXPECT_THROW(void(pool.take(1001, tvlErr::NoCacheMemory)), tvlFailure);
    EXPECT_EQ(evictions, 0);
    // A request of 993 is within the budget, but not with the 8 bytes that a block costs on top,
    // so the pool asks for an eviction before it fails. The 992 below fit exactly.
    EXPECT_THROW(void(pool.take(993, tvlErr::NoCacheMemory)), tvlFailure);
    EXPECT_EQ(evictions, 1);
    tvlPool::Block all = pool.take(992, tvlErr::NoCacheMemory);
    EXPECT_EQ(pool.freeBytes(), 0u);
    all = {};
    EXPECT_EQ(pool.freeBytes(), 1000u);
}

TEST(tvlApi, ChecksItsCallingOrder) {
    testEngine engine(squareFont(), 16);
    EXPECT_EQ(tvlConfigure(engine.context, {0}), tvlErr(9));
    EXPECT_EQ(tvlConfigure(engine.context, {5}), tvlErr(1));
    EXPECT_EQ(tvlEnter(engine.context), tvlErr(33));
    // The constructor has entered the context but selected no font, and a glyph needs both.
    EXPECT_EQ(tvlMakeGlyph(engine.context, 1, engine.last), tvlErr(53));
    EXPECT_EQ(engine.status(1), tvlErr::Ok);
    EXPECT_EQ(engine.request.strokeWeight, 3277u);
    EXPECT_EQ(tvlExit(engine.context), tvlErr::Ok);
    // Leaving the context ends the selection as well.
    EXPECT_EQ(tvlMakeGlyph(engine.context, 1, engine.last), tvlErr(53));
    EXPECT_EQ(tvlEnter(engine.context), tvlErr::Ok);
}

TEST(tvlApi, RefusesRequestsByNumber) {
    const std::pair<std::function<void(tvlFontRequest_t&)>, int> kCases[] = {
        {[](auto& r) { r.fontFormat = tvlFontFormat::None; }, 3},
        {[](auto& r) { r.fontFormat = tvlFontFormat::Unknown; }, 52},
        {[](auto& r) { r.symbolSet = 0x0155; }, 54},
        {[](auto& r) { r.formatFlags = {}; }, 402},
        {[](auto& r) { r.fontData = nullptr; }, 412},
        {[](auto& r) { r.strokeWeight = 255; }, 423},
        {[](auto& r) { r.strokeWeight = 8193; }, 423},
        {[](auto& r) { r.xEmSize = 40000 * 256; }, 603},
        {[](auto& r) { r.form = 1; }, 606},
        {[](auto& r) { r.xEmSize = r.yEmSize = 0; }, 607},
        {[](auto& r) { r.outputType = tvlOutputType(4); }, 950},
        {[](auto& r) { r.embolden = 32769; }, 1103},
        {[](auto& r) { r.fontLength = 40; }, 3003},
    };
    for (const auto& [spoil, status] : kCases) {
        // A new engine for each case keeps one refused request from influencing the next.
        testEngine engine(squareFont(), 16);
        spoil(engine.request);
        EXPECT_EQ(engine.status(1), tvlErr(status));
    }
}

TEST(tvlApi, PlacesAndPadsBitmaps) {
    testEngine engine(testTrueType({testSimpleGlyph({testRectangle(128, -64, 640, 128)})}).build(), 16);
    for (const auto& [alignment, rowBytes] : {std::pair(1, 2), std::pair(3, 3), std::pair(4, 4)}) {
        // The cached bitmap still has the old padding, so it must go before the new alignment can
        // show.
        tvlPurge(engine.context, tvlPurgeMode::Glyphs);
        tvlConfigure(engine.context, {uint16_t(alignment)});
        const tvlGlyph_t glyph = engine.glyph(0);
        EXPECT_EQ(testPictureOf(glyph.bitmap), "########/########/########/");
        // At 16 pixels to the em a pixel is 64 units: the rectangle starts at x = 2 and ends at
        // the top at y = 2. Both are given in sixteenths, 2 * 16 = 32.
        EXPECT_EQ(std::tie(glyph.bitmap.left, glyph.bitmap.top, glyph.bitmap.rowBytes), std::tuple(32, 32, rowBytes));
        // The advance is 600 units, or 9.375 pixels. The device advance is rounded to 9 pixels, in
        // sixteenths; the vector keeps the fraction, as 9.375 * 65536 = 600 << 10.
        EXPECT_EQ(std::tie(glyph.advance, glyph.deviceAdvance, glyph.advanceVector.x),
                  std::tuple(600, 9 * 16, 600 << 10));
    }
}

TEST(tvlApi, AGlyphTooBigForABitmapComesAsAnOutline) {
    testEngine engine(squareFont(), 1700);
    EXPECT_EQ(engine.glyph(1).bitmap.width, 1700);
    for (const int em : {1800, 6000}) {
        engine.setSize(em);
        // This outline has 64 units to the pixel, so dividing by 64 * em brings the square to a
        // side of 1.
        EXPECT_EQ(engine.path(1, 64 * em), "M0,0 L0,1 L1,1 L1,0 L0,0");
        EXPECT_TRUE(engine.last->bitmap.bits.empty());
    }
}

TEST(tvlApi, ScalesHugeOutlinesDown) {
    testEngine engine(squareFont(), 40000, Lines);
    const tvlGlyph_t glyph = engine.glyph(1);
    // The outline goes from 64ths of a pixel to 16ths, two bits fewer, so 40,000 pixels become
    // 640,000 units instead of 2,560,000.
    EXPECT_EQ(glyph.exponent, 2 - 6);
    EXPECT_EQ(glyph.bounds, (tvlBox_t{0, 0, 40000 << 4, 40000 << 4}));
}

TEST(tvlApi, KeepsGlyphsUntilTheyAreForgotten) {
    testEngine engine(squareFont(), 16);
    EXPECT_EQ(engine.status(0), tvlErr::EmptyGlyph);
    EXPECT_EQ(engine.status(1), tvlErr::Ok);
    engine.setSize(17);
    EXPECT_EQ(engine.status(1), tvlErr::Ok);

    // What is cached no longer needs the font.
    EXPECT_GT(tvlPurge(engine.context, tvlPurgeMode::Fonts), 0u);
    // A mode that does not exist frees nothing.
    EXPECT_EQ(tvlPurge(engine.context, tvlPurgeMode(4)), 0u);
    // With the font's bytes gone, the glyphs below can come only from the cache.
    std::ranges::fill(engine.data, 0);
    engine.setSize(16);
    EXPECT_EQ(engine.status(0), tvlErr::EmptyGlyph);
    EXPECT_EQ(engine.glyph(1).bitmap.width, 16);

    // Forgetting goes by the address of the font and takes its glyphs along, so nothing is left to
    // purge and the next call has to read the zeroed bytes.
    tvlForgetFont(engine.context, {.fontData = engine.data.data()});
    EXPECT_EQ(tvlPurge(engine.context, tvlPurgeMode::All), 0u);
    EXPECT_EQ(engine.status(1), tvlErr::NoOutlineTable);
}

TEST(tvlApi, AnOversizedGlyphGoesFirst) {
    testEngine engine(squareFont(), 16);
    for (const int size : {16, 1000, 17}) {
        engine.setSize(size);
        engine.glyph(1);
    }
    // The bitmap of 1000 pixels alone takes 125,000 bytes. Less than 6720 were left, so it was
    // dropped while both small glyphs stayed.
    EXPECT_THAT(tvlPurge(engine.context, tvlPurgeMode::Glyphs),
                testing::AllOf(testing::Gt(2 * 2240u), testing::Lt(3 * 2240u)));
}

TEST(tvlApi, EvictionChangesNoBitmap) {
    testEngine engine(testInstalledFont(kTestLiberation), 0);
    engine.request.formatFlags |= tvlFormatFlag::KeepFontNumber;
    // Font numbers give each request a record of its own, so that both pools overflow.
    const auto draw = [&](uint32_t i) {
        engine.request.fontNumber = i % 200;
        // Together with the 200 font numbers, the seven sizes from 9 to 249 make all 1000 requests
        // different.
        engine.setSize(9 + i % 7 * 40);
        return engine.glyph(4 + i % 331).bitmap;
    };
    std::vector<tvlBitmap_t> first;
    for (uint32_t i = 0; i < 1000; ++i) {
        first.push_back(draw(i));
    }
    // Going backwards meets the latest glyphs first, while they may still be cached, and then
    // older ones that have to be made again.
    for (uint32_t i = 1000; i-- > 0;) {
        ASSERT_EQ(draw(i), first[i]) << i;
    }
    EXPECT_LE(tvlPurge(engine.context, tvlPurgeMode::Glyphs), tvlPool::kGlyphBudget);
    // More than nine tenths full shows that the font pool really reached its limit.
    EXPECT_THAT(tvlPurge(engine.context, tvlPurgeMode::Fonts),
                testing::AllOf(testing::Le(tvlPool::kFontBudget), testing::Gt(tvlPool::kFontBudget * 9 / 10)));
}

}  // namespace
