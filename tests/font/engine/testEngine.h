/*
 * Drives the font engine for tests and turns its results into text that can be compared in one
 * line. A testEngine owns the font's bytes, a request that points into them and a context that has
 * been entered; a test changes the request, then asks for a status, glyph, path or picture by
 * code. Each of these selects the font again before it makes the glyph, so changes take effect at
 * the next call. testSurvivesDamage builds on this to draw from many damaged fonts.
 */
#pragma once

#include <gmock/gmock.h>

#include <string>

#include "font/engine/tvlApi.h"
#include "support/fontdata/testSfnt.h"

inline void PrintTo(tvlErr status, std::ostream* out) { *out << int(status); }
inline void PrintTo(const tvlPoint_t& point, std::ostream* out) { *out << point.x << "," << point.y; }
inline void PrintTo(const tvlBox_t& b, std::ostream* out) {
    *out << b.xMin << "," << b.yMin << " " << b.xMax << "," << b.yMax;
}

// As path data, in the outline's own units divided by `unit`: "M0,0 L0,64 Q...".
inline std::string testPathOf(const tvlOutline_t& outline, double unit = 1) {
    std::ostringstream text;
    // The points of all segments lie in one list, so this pointer runs on from segment to segment
    // and is never set back.
    const tvlPoint_t* point = outline.points.data();
    for (const tvlSegment segment : outline.segments) {
        for (uint32_t i = 0; i < tvlPointCount(segment); ++i, ++point) {
            // The letter comes only before a segment's first point: a string of length 1 or 0 is
            // built from it. A quadratic with two points gives "Q1,2 3,4".
            text << (point == outline.points.data() ? "" : " ") << std::string(i == 0, "MLQC"[int(segment)])
                 << point->x / unit << "," << point->y / unit;
        }
    }
    return text.str();
}

inline bool testInkAt(const tvlBitmap_t& bitmap, int column, int row) {
    // Outside the bitmap there is no ink, so callers need not check. The leftmost pixel is the
    // highest bit: column 10 is in byte 1, under 0x80 >> 2 = 0x20.
    return column >= 0 && column < bitmap.width && row >= 0 && row < bitmap.rows &&
           bitmap.bits[row * bitmap.rowBytes + column / 8] & 0x80 >> column % 8;
}

// Rows from the top, each ended by '/'.
inline std::string testPictureOf(const tvlBitmap_t& bitmap) {
    std::string picture;
    for (int row = 0; row < bitmap.height; ++row, picture += '/') {
        for (int column = 0; column < bitmap.width; ++column) {
            picture += testInkAt(bitmap, column, row) ? '#' : '.';
        }
    }
    return picture;
}

// An entered context with one font. Each call selects `request` as it then stands.
struct testEngine {
    testEngine(testData font, double emPixels, tvlOutputType type = tvlOutputType::Bitmap,
               tvlFontFormat format = tvlFontFormat::TrueType)
        : data(std::move(font)) {
        // The shifts give the number of fraction bits: sizes are in 256ths of a pixel and matrix
        // entries in 65536ths, which setSize and setMatrix must match.
        request = {.fontData = data.data(), .fontLength = data.size(), .matrixShift = 16, .emSizeShift = 8};
        request.outputType = type;
        request.fontFormat = format;
        setSize(emPixels);
        setMatrix(1, 0, 0, 1);
        tvlInit(context);
        tvlEnter(context);
    }

    void setSize(double emPixels) { request.xEmSize = request.yEmSize = int32_t(emPixels * 256); }
    void setMatrix(double m00, double m01, double m10, double m11) {
        request.m00 = int32_t(m00 * 65536);
        request.m01 = int32_t(m01 * 65536);
        request.m10 = int32_t(m10 * 65536);
        request.m11 = int32_t(m11 * 65536);
    }

    tvlErr status(uint32_t code) {
        // Cleared first, so that after a failed selection no glyph of an earlier call is taken for
        // the new one.
        last = nullptr;
        const tvlErr selected = tvlSelectFont(context, request);
        return selected != tvlErr::Ok ? selected : tvlMakeGlyph(context, code, last);
    }
    tvlGlyph_t glyph(uint32_t code) {
        // An empty glyph, such as a space, is a proper result. After any other failure the test
        // goes on with a default glyph instead of a null pointer.
        EXPECT_THAT(status(code), testing::AnyOf(tvlErr::Ok, tvlErr::EmptyGlyph)) << "code " << code;
        return last ? *last : tvlGlyph_t();
    }
    // The outline, or the number of any status but Ok.
    std::string path(uint32_t code, double unit = 1) {
        const tvlErr result = status(code);
        return result == tvlErr::Ok ? testPathOf(last->outline, unit) : std::to_string(int(result));
    }
    std::string picture(uint32_t code) { return testPictureOf(glyph(code).bitmap); }

    // The request holds the address of these bytes, so they may be overwritten in place but must
    // not be reallocated while it is in use.
    testData data;
    tvlFontRequest_t request;
    tvlContext_t context;
    const tvlGlyph_t* last = nullptr;
};

// Draws from damaged copies of a font, in the ways that a job can ask for. Some must still give glyphs.
inline void testSurvivesDamage(
    const testData& font, std::initializer_list<uint32_t> codes, uint32_t rounds,
    const std::function<void(testEngine&)>& adjust = [](testEngine&) {}) {
    uint32_t drawn = 0;
    for (uint32_t seed = 0; seed < rounds; ++seed) {
        // The choices go by remainders of 3, 5, 7 and 4, which share no factor, so every
        // combination comes up within 420 rounds.
        testEngine engine(testMutated(font, seed), seed % 3 ? 16 : 150,
                          seed % 5 ? tvlOutputType::Bitmap : tvlOutputType::Cubics);
        engine.request.embolden = seed % 7 ? 0 : 328;
        if (seed % 4 == 0) {
            // A turn that also stretches one axis to twice its length: the rows have lengths 1 and
            // 2 and are at right angles.
            engine.setMatrix(0.6, 0.8, -1.6, 1.2);
        }
        // Runs last, so a caller can override the choices made above.
        adjust(engine);
        for (const uint32_t code : codes) {
            drawn += engine.status(code) == tvlErr::Ok;
        }
    }
    // Any status will do for a single glyph, but if almost none were drawn, the damage would be
    // stopping the engine before the code under test. With 4000 rounds more than 200 must succeed.
    EXPECT_GT(drawn, rounds / 20);
}
