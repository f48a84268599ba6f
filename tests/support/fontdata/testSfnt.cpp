/*
 * Builds sfnt fonts byte by byte from big-endian words and longs, and takes existing files apart
 * into the same map of tables. testTrueType fills that map, its callers may replace or patch
 * tables, and testSfnt::build then lays out the directory and the padded tables. testCollection
 * calls build for each face with the face's place in the file, since table offsets count from the
 * start of the file. Checksums are written as 0, so a patched table needs nothing recomputed.
 */
#include "support/fontdata/testSfnt.h"

#include <random>

#include "font/sfnt/cmnSfnt.h"
#include "support/basic/testFolders.h"

testData operator+(testData a, const testData& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// Keeps the low 16 bits of each value, so signed and unsigned fields can be mixed: -224 gives FF
// 20, and 0xFFFF gives FF FF.
testData testWords(std::initializer_list<int> values) {
    testData data;
    for (const int value : values) {
        data.insert(data.end(), {uint8_t(value >> 8), uint8_t(value)});
    }
    return data;
}

testData testLongs(std::initializer_list<int64_t> values) {
    testData data;
    for (const int64_t value : values) {
        data = std::move(data) + testWords({int(value >> 16), int(value & 0xFFFF)});
    }
    return data;
}

testData testBits(std::string_view digits) {
    testData data;
    size_t count = 0;
    for (const char digit : digits) {
        if (digit == '0' || digit == '1') {
            // Adds a zero byte at every eighth digit and otherwise changes nothing. Digits fill a
            // byte from its top bit down, so "001 10" gives 0x30.
            data.resize(count / 8 + 1);
            data.back() |= uint8_t((digit - '0') << (7 - count++ % 8));
        }
    }
    return data;
}

testData testInstalledFont(const char* path) { return testReadFile(std::string("/usr/share/fonts/") + path); }

testSfnt testSfnt::parse(const testData& file) {
    const cmnSfntDirectory directory(file, 0);
    testSfnt font{directory.version()};
    for (uint32_t i = 0; i < directory.count(); ++i) {
        const cmnSfntRecord_t record = directory.record(i);
        const cmnByteView table = cmnByteView(file).sub(record.offset, record.length);
        font.tables[testText(testLongs({record.tag}))] = {table.begin(), table.end()};
    }
    return font;
}

// Overwrites two bytes in place. A missing tag or an offset beyond the table throws instead of
// growing anything, and the returned reference lets calls be chained.
testSfnt& testSfnt::setWord(const std::string& tag, size_t offset, int value) {
    tables.at(tag).at(offset) = uint8_t(value >> 8);
    tables.at(tag).at(offset + 1) = uint8_t(value);
    return *this;
}

testData testSfnt::build(size_t position) const {
    testData directory = testLongs({version}) + testWords({int(tables.size()), 0, 0, 0});
    testData body;
    // The tables start after a header of 12 bytes and a record of 16 for each: with two tables and
    // a position of 0, at 44.
    position += 12 + 16 * tables.size();
    for (const auto& [tag, table] : tables) {
        directory = directory + testBytes(tag) + testLongs({0, int64_t(position + body.size()), int64_t(table.size())});
        // The size is unsigned, so its negation wraps and the remainder is the padding up to a
        // multiple of 4: 5 bytes get 3 more, 8 get none. The record above holds the unpadded
        // length.
        body = std::move(body) + table + testData(-table.size() % 4);
    }
    return directory + body;
}

testData testCollection(const std::vector<testSfnt>& faces) {
    testData header = testBytes("ttcf") + testLongs({0x10000, int64_t(faces.size())});
    testData body;
    for (const testSfnt& face : faces) {
        // With two faces the header takes 20 bytes, so the first face lies at 20 and the second
        // directly after it.
        const size_t position = 12 + 4 * faces.size() + body.size();
        header = header + testLongs({int64_t(position)});
        body = body + face.build(position);
    }
    return header + body;
}

testContour testRectangle(int left, int bottom, int right, int top) {
    return {{left, bottom}, {left, top}, {right, top}, {right, bottom}};
}

// The first contour must have a point, which starts the bounding box. Flags carry only the
// on-curve bit, so every coordinate is a two-byte difference from the point before, even across
// contours.
testData testSimpleGlyph(const std::vector<testContour>& contours, const testData& instructions) {
    testData ends, flags, xs, ys;
    testGlyphPoint previous{0, 0};
    testGlyphPoint low = contours[0][0], high = low;
    for (const testContour& contour : contours) {
        for (const testGlyphPoint point : contour) {
            flags.push_back(point.onCurve);
            xs = xs + testWords({point.x - previous.x});
            ys = ys + testWords({point.y - previous.y});
            low = {std::min(low.x, point.x), std::min(low.y, point.y)};
            high = {std::max(high.x, point.x), std::max(high.y, point.y)};
            previous = point;
        }
        // Points are numbered through all contours: two rectangles end at 3 and 7.
        ends = ends + testWords({int(flags.size()) - 1});
    }
    return testWords({int(contours.size()), low.x, low.y, high.x, high.y}) + ends +
           testWords({int(instructions.size())}) + instructions + flags + xs + ys;
}

testData testCompositeGlyph(const testData& components) { return testWords({-1, 0, 0, 0, 0}) + components; }

testSfnt testTrueType(const std::vector<testData>& glyphs) {
    const int count = int(glyphs.size());
    testSfnt font;
    auto& tables = font.tables;
    // The 1 before the last word selects long offsets in 'loca'. They count bytes, so glyphs of
    // odd length need no padding.
    tables["head"] = testLongs({0x10000, 0, 0, 0x5F0F3CF5}) + testWords({0, 1024}) + testData(16) +
                     testWords({-128, -256, 1024, 896, 0, 0, 0, 1, 0});
    tables["hhea"] = testWords({1, 0, 800, -224}) + testData(26) + testWords({count});
    tables["maxp"] = testWords({1, 0, count, 64, 8, 64, 8, 2, 4, 8, 4, 2, 32, 0, 3, 2});
    tables["post"] = testLongs({0x30000}) + testData(28);
    tables["cmap"] = testCmap({});
    tables["name"] = testNames({});
    tables["loca"] = testLongs({0});
    for (const testData& glyph : glyphs) {
        tables["glyf"] = tables["glyf"] + glyph;
        // Runs after the glyph is appended, so the entry is its end and the next one's start. The
        // leading 0 makes one entry more than there are glyphs.
        tables["loca"] = tables["loca"] + testLongs({int64_t(tables["glyf"].size())});
        tables["hmtx"] = tables["hmtx"] + testWords({600, glyph.size() < 4 ? 0 : cmnByteView(glyph).i16(2)});
    }
    return font;
}

testData testCmap(const std::vector<testCmapSubtable>& subtables) {
    testData records = testWords({0, int(subtables.size())});
    testData body;
    for (const auto& [platform, encoding, data] : subtables) {
        // Offsets count from the start of the table, so a single subtable lies at 4 + 8 = 12.
        records =
            records + testWords({platform, encoding}) + testLongs({int64_t(4 + 8 * subtables.size() + body.size())});
        body = body + data;
    }
    return records + body;
}

// The delta is added modulo 65536: mapping 65 to glyph 3 stores -62. The second segment is the
// closing one that the format requires, and its delta of 1 takes 0xFFFF to glyph 0.
testData testSegmentMap(int first, int last, int glyph) {
    return testWords({4, 32, 0, 4, 4, 1, 0, last, 0xFFFF, 0, first, 0xFFFF, glyph - first, 1, 0, 0});
}

testData testGroupMap(int first, int last, int glyph) { return testLongs({12 << 16, 28, 0, 1, first, last, glyph}); }

testData testNames(const std::vector<testName>& names) {
    testData records = testWords({0, int(names.size()), int(6 + 12 * names.size())});
    testData strings;
    for (const testName& name : names) {
        records = records + testWords({name.platform, name.encoding, name.language, name.id, int(2 * name.text.size()),
                                       int(strings.size())});
        for (const char16_t unit : name.text) {
            strings = strings + testWords({unit});
        }
    }
    return records + strings;
}

// The font must not be empty, as its size is a divisor. Below 1,000 bytes 1 to 4 bytes are
// rewritten, some perhaps twice or with their old value, and one seed in about 16 also cuts the
// end off.
testData testMutated(testData font, uint32_t seed) {
    constexpr uint8_t kTelling[] = {0, 1, 0x7F, 0x80, 0xFF};
    std::mt19937 random(seed);
    for (size_t count = 1 + random() % (4 + font.size() / 1000); count > 0; --count) {
        uint8_t& byte = font[random() % font.size()];
        byte = random() % 2 ? uint8_t(random()) : kTelling[random() % std::size(kTelling)];
    }
    if (random() % 16 == 0) {
        font.resize(random() % font.size());
    }
    // An exact allocation, so that a sanitizer sees any read beyond the end.
    return testData(font.begin(), font.end());
}
