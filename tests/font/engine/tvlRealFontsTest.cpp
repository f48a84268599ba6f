/*
 * Runs the engine on installed fonts and compares it with outside figures, with a second reader,
 * or with itself under other settings. Unhinted outlines must match the recorded numbers exactly,
 * while hinted ones need only stay close to the unhinted and do so at several sizes and angles.
 * The same face in four containers must draw the same points. The last test damages real files, so
 * it depends on which tables and glyphs the engine reads.
 */
#include <cmath>
#include <cstring>

#include "font/engine/core/tvlFixed.h"
#include "font/sfnt/cmnOtf.h"
#include "testEngine.h"

namespace {

using enum tvlOutputType;

// The glyph id, the advance, the box, and twice the area and the taxicab length of the control polygon, which do not
// depend on where a contour starts or on which points it implies.
using Figures = std::array<double, 8>;

Figures figuresOf(testEngine& engine, const cmnOtf& reader, char16_t character) {
    const uint16_t id = reader.charToGlyph(character);
    const tvlGlyph_t glyph = engine.glyph(id);
    const double unit = std::ldexp(1, glyph.exponent);
    double area = 0, length = 0;
    for (const tvlContourHeader_t& contour : glyph.outline.contours) {
        const std::span<const tvlPoint_t> p = glyph.outline.pointsOf(contour);
        // Consecutive pairs cover the whole contour only because its last point repeats the first.
        // The area keeps its sign until the end, so counters, which run the other way, are
        // subtracted.
        for (size_t i = 1; i < p.size(); ++i) {
            area += double(p[i - 1].x) * p[i].y - double(p[i - 1].y) * p[i].x;
            length += std::abs(p[i].x - p[i - 1].x) + std::abs(p[i].y - p[i - 1].y);
        }
    }
    EXPECT_EQ(glyph.advance, reader.getAdvance(id));
    const tvlBox_t box = glyph.bounds;
    return {double(id),      double(glyph.advance),        box.xMin * unit, box.yMin * unit, box.xMax * unit,
            box.yMax * unit, std::abs(area) * unit * unit, length * unit};
}

// The figures were dumped with fontTools: for 'g', for 'Å', and summed over the characters of Latin-1.
TEST(tvlRealFonts, OutlinesEqualThoseOfAnIndependentReader) {
    const testData dejaVu = testInstalledFont(kTestDejaVu);
    // The second entry puts two fonts in one collection and asks for face 1, so offsets into the
    // file must be right for a font that is not the first.
    const struct {
        testData file;
        uint16_t face;
        Figures g, aRing, total;
    } kFonts[] = {
        {dejaVu,
         0,
         {74, 1300, 113, -426, 1114, 1147, 1484816, 10350},
         {135, 1401, 16, 0, 1384, 1901, 1629462, 11584},
         {18718, 237551, 26065, 2368, 210731, 275677, 207973333, 1484484}},
        {testCollection({testSfnt::parse(dejaVu), testSfnt::parse(testInstalledFont(kTestLiberation))}),
         1,
         {74, 1024, 88, -442, 985, 1051, 1115085, 10616},
         {133, 1479, 20, 0, 1464, 1679, 1161376, 12090},
         {18352, 201619, 12879, 2540, 187586, 246311, 148793524, 1422138}},
        {testInstalledFont(kTestNimbusOtf),
         0,
         {72, 500, 28, -218, 470, 460, 224857, 5094},
         {175, 722, 15, 0, 706, 915, 259414, 5770},
         {21727, 98234, 5363, 63, 92153, 120415, 36449596, 713206}},
    };
    for (const auto& font : kFonts) {
        const cmnOtf reader(u"font", font.file, font.face);
        const bool isCff = font.file[0] == 'O';  // "OTTO"
        // With as many pixels to the em as the font has units, the figures come out in font units
        // and need no scaling.
        testEngine engine(font.file, reader.unitsPerEm(), isCff ? Cubics : Quadratics);
        engine.request.faceIndex = font.face;
        engine.request.options = tvlOption::NoHinting;
        EXPECT_EQ(figuresOf(engine, reader, u'g'), font.g);
        EXPECT_EQ(figuresOf(engine, reader, u'Å'), font.aRing);
        Figures total = {};
        for (char16_t character = 32; character < 256; ++character) {
            if (reader.charToGlyph(character)) {
                std::ranges::transform(total, figuresOf(engine, reader, character), total.begin(), std::plus());
            }
        }
        // Exact comparison of doubles works here: all terms are integers times powers of two, and
        // the sums stay far below 2^53.
        EXPECT_EQ(total, font.total);

        tvlMetrics_t metrics;
        // The call takes just a context and a glyph, so it depends on the font that the drawing
        // above selected.
        EXPECT_EQ(tvlGlyphMetrics(engine.context, uint32_t(font.g[0]), metrics), tvlErr::Ok);
        EXPECT_EQ(metrics.advance, font.g[1]);
        EXPECT_EQ(metrics.box, (tvlBox_t{int(font.g[2]), int(font.g[3]), int(font.g[4]), int(font.g[5])}));
    }
}

TEST(tvlRealFonts, EveryHintedGlyphStaysNearItsOutline) {
    for (const char* path : {kTestLiberation, "truetype/dejavu/DejaVuSerif.ttf"}) {
        testEngine engine(testInstalledFont(path), 0);
        const uint16_t count = cmnOtf(u"font", engine.data).glyphCount();
        for (const auto& [size, degrees] :
             {std::pair(13, 0), std::pair(50, 90), std::pair(83, 0), std::pair(60, 30), std::pair(40, 45)}) {
            const double angle = degrees * M_PI / 180;
            engine.setSize(size);
            engine.setMatrix(std::cos(angle), std::sin(angle), -std::sin(angle), std::cos(angle));
            int moved = 0;
            for (uint32_t id = 0; id < count; ++id) {
                // Set anew for each glyph, because the end of the loop body leaves the type at
                // Bitmap.
                engine.request.outputType = Quadratics;
                engine.request.options = tvlOption::NoHinting;
                const std::vector<tvlPoint_t> plain = engine.glyph(id).outline.points;
                engine.request.options = {};
                const std::vector<tvlPoint_t> hinted = engine.glyph(id).outline.points;
                // Points are compared by index, so a glyph whose hinted outline has another number
                // of points is passed over here.
                for (size_t i = 0; plain.size() == hinted.size() && i < plain.size(); ++i) {
                    const tvlPoint_t d = hinted[i] - plain[i];
                    // Coordinates are in 64ths of a pixel. The allowance grows with the size: 3 +
                    // 60 / 30 = 5 pixels at size 60.
                    ASSERT_LE(std::hypot(d.x, d.y) / 64, 3 + size / 30.0) << path << " " << id << " at " << size;
                }
                moved += plain != hinted;
                // The bitmap itself is not examined; the hinted outline merely has to get through
                // the scan converter.
                engine.request.outputType = Bitmap;
                engine.glyph(id);
            }
            // Without this, an engine that had quietly stopped hinting would pass the distance
            // check with ease.
            EXPECT_GT(moved, 400) << path << " at " << size;
        }
    }
}

TEST(tvlRealFonts, AStretchAlongOneAxisKeepsTheOther) {
    testEngine engine(testInstalledFont(kTestLiberation), 450, Quadratics);
    for (uint32_t id = 36; id < 200; ++id) {
        engine.request.options = tvlOption::NoHinting;
        engine.setMatrix(1, 0, 0, 1);
        const std::vector<tvlPoint_t> plain = engine.glyph(id).outline.points;
        engine.request.options = {};
        for (const int ratio : {4, 32, 277}) {
            engine.setMatrix(ratio, 0, 0, 1);
            const tvlGlyph_t glyph = engine.glyph(id);
            ASSERT_EQ(glyph.outline.points.size(), plain.size());
            for (size_t i = 0; i < plain.size(); ++i) {
                // At a ratio of 277 the em is 450 * 277 = 124650 pixels wide, so the unit of the
                // outline may differ from a 64th and has to be taken from the exponent. The two
                // pixels leave room for hinting.
                ASSERT_NEAR(std::ldexp(glyph.outline.points[i].y, glyph.exponent), plain[i].y / 64., 2) << id << ratio;
            }
        }
    }
}

TEST(tvlRealFonts, HintingPutsStemsOnTheGrid) {
    testEngine engine(testInstalledFont(kTestDejaVu), 11);
    engine.request.symbolSet = kTvlSymbolSetUnicode;
    EXPECT_EQ(engine.picture('E'), "#####/#..../#..../#####/#..../#..../#..../#####/");
    // A quarter turn to the left: the stem becomes the bottom row and the three bars become
    // columns, with the top bar leftmost. The strokes must be as crisp as upright.
    engine.setMatrix(0, 1, -1, 0);
    EXPECT_EQ(engine.picture('E'), "#..#...#/#..#...#/#..#...#/#..#...#/########/");
}

TEST(tvlRealFonts, OneFaceDrawsAlikeInEveryFormat) {
    testEngine otf(testInstalledFont(kTestNimbusOtf), 1000, Cubics);
    testEngine pfb(testInstalledFont(kTestNimbusPfb), 1000, Cubics, tvlFontFormat::PostScript);
    testEngine t1(testInstalledFont(kTestNimbusT1), 1000, Cubics, tvlFontFormat::PostScript);
    testEngine cff(testSfnt::parse(otf.data).tables.at("CFF "), 1000, Cubics, tvlFontFormat::PostScript);
    cff.request.symbolSet = kTvlSymbolSetFontEncoding;
    // A closing line may be stated or implied.
    const auto pointsOf = [](testEngine& engine, uint32_t code) {
        tvlGlyph_t glyph = engine.glyph(code);
        std::vector<tvlPoint_t>& points = glyph.outline.points;
        // Only neighbouring duplicates go, which removes a closing point where it repeats the one
        // before it.
        points.erase(std::unique(points.begin(), points.end()), points.end());
        return std::pair(glyph.advance, points);
    };
    const cmnOtf reader(u"font", otf.data);
    for (char16_t code = ' '; code <= '~'; ++code) {
        // The PostScript fonts follow the standard encoding, in which these two codes are the
        // curly quotes, while the OpenType font is asked through Unicode.
        const auto expected = pointsOf(otf, reader.charToGlyph(code == '\'' ? u'’' : code == '`' ? u'‘' : code));
        for (testEngine* engine : {&pfb, &t1, &cff}) {
            EXPECT_EQ(pointsOf(*engine, code), expected) << char(code);
        }
    }
    EXPECT_EQ(otf.status(1), tvlErr::EmptyGlyph);
}

TEST(tvlRealFonts, DamagedOnesNeitherCrashNorHang) {
    // Without the tables that the engine passes over, the damage falls on those it reads.
    testSfnt font = testSfnt::parse(testInstalledFont(kTestLiberation));
    // A table stays if its name occurs in the list. The name "cvt " includes its blank, which the
    // space before fpgm supplies.
    std::erase_if(font.tables, [](const auto& table) {
        return !std::strstr("head hhea maxp hmtx loca glyf cvt fpgm prep", table.first.c_str());
    });
    font.tables["glyf"].resize(40'000);
    testSurvivesDamage(font.build(), {4, 9, 36, 37, 48, 58, 68, 74, 80, 91}, 600);
    testSurvivesDamage(testInstalledFont(kTestNimbusOtf), {2, 7, 34, 52, 66, 72, 175, 200}, 400);
    testSurvivesDamage(testInstalledFont(kTestNimbusPfb), {'!', '&', 'A'}, 100,
                       [](testEngine& engine) { engine.request.fontFormat = tvlFontFormat::PostScript; });
}

}  // namespace
