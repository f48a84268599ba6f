/*
 * Turns the Indices text of a glyph run into a list of entries and back. Reading goes through the
 * text once, taking each part off the front of rest_, in the fixed order cluster, glyph,
 * distances. The count of glyphs that an open cluster still expects is the one thing carried from
 * entry to entry. The given flags tell values that stood in the text from defaults, and writing
 * goes by them.
 */
#include "xaml/text/xamlGlyphIndices.h"

#include "xaml/markup/xamlAttribute.h"
#include "xaml/markup/xamlStParse.h"

namespace {

using enum xamlGlyphField;

// entry = ["(" units [":" glyphs] ")"] [glyph] ["," [advance] ["," [u] ["," v]]]
class Reader {
public:
    Reader(const xamlStParse& state, cmnStringView value) : state_(state), value_(value), rest_(value) {}

    xamlGlyphIndices readAll() {
        xamlGlyphIndices entries;
        // One more than the semicolons is the most entries there can be: "1;2;3" has two and gives
        // three.
        entries.reserve(size_t(std::ranges::count(value_, u';')) + 1);
        while (!rest_.empty()) {
            xamlGlyphIndex_t& entry = entries.emplace_back();
            readCluster(entry);
            readGlyph(entry);
            readDistances(entry);
            // A final semicolon leaves rest_ empty and so adds no entry, while one at the start
            // gives an entry with nothing set.
            if (!rest_.empty() && !xamlSkip(rest_, u';')) {
                fail("expected semicolon", "  ");
            }
        }
        return entries;
    }

private:
    [[noreturn]] void fail(const char* what, const char* gap = " ") const {
        state_.fail("xamlGlyphs::ParseIndices", "Parse error: %s; offset: %d;%sindices: %ls", what,
                    value_.size() - rest_.size(), gap, value_);
    }

    // Returns whether there was any digit; without one, out becomes 0. The limit is tested after
    // each digit, so number cannot overflow however long the text is.
    bool readNumber(uint16_t& out) {
        const size_t before = rest_.size();
        uint32_t number = 0;
        for (; !rest_.empty() && cmnIsDigit(rest_.front()); rest_.remove_prefix(1)) {
            number = number * 10 + (rest_.front() - u'0');
            if (number > UINT16_MAX) {
                fail("number out of range");
            }
        }
        out = uint16_t(number);
        return rest_.size() != before;
    }

    void readCluster(xamlGlyphIndex_t& entry) {
        if (!rest_.starts_with(u'(')) {
            // Outside a cluster an entry consumes one code unit, inside it none, because the first
            // entry took them all. "(2:3)10;11;12" gives 2, 0 and 0.
            entry.codeUnits = clusterGlyphsLeft_ == 0;
            return;
        }
        if (clusterGlyphsLeft_ != 0) {
            fail("nested cluster map");
        }
        rest_.remove_prefix(1);
        entry.given.set(CodeUnits);
        if (!readNumber(entry.codeUnits)) {
            fail("missing code unit count");
        }
        if (xamlSkip(rest_, u':')) {
            entry.given.set(GlyphCount);
            if (!readNumber(entry.glyphCount)) {
                fail("missing glyph count");
            }
        }
        if (!xamlSkip(rest_, u')')) {
            fail("missing close-paren");
        }
        // Without a colon this is the default of 1, so "(2)" still demands a glyph in the same
        // entry.
        clusterGlyphsLeft_ = entry.glyphCount;
    }

    void readGlyph(xamlGlyphIndex_t& entry) {
        if (readNumber(entry.glyph)) {
            entry.given.set(Glyph);
            // Counts down to 0 and stops there, as the unsigned counter would otherwise wrap and
            // leave a cluster open.
            clusterGlyphsLeft_ -= clusterGlyphsLeft_ != 0;
        } else if (clusterGlyphsLeft_ != 0) {
            // Inside a cluster no single character could supply the glyph, so it has to be named.
            fail("missing glyph index");
        }
    }

    // False when there is no comma, and so no further distance either.
    bool readDistance(xamlGlyphIndex_t& entry, xamlGlyphField field, float& out) {
        // A comma with no number behind it leaves the field unset but still returns true, so the
        // next place is read. Thus ",,5" sets the u-offset alone.
        const bool hasPlace = xamlSkip(rest_, u',');
        if (float distance = 0; hasPlace && xamlAttribute_t::_ParseFloat(rest_, distance)) {
            entry.given.set(field);
            out = distance;
        }
        return hasPlace;
    }

    void readDistances(xamlGlyphIndex_t& entry) {
        if (!readDistance(entry, Advance, entry.advance)) {
            return;
        }
        if (entry.advance < 0) {
            fail("negative advance");
        }
        // The v-offset is the last place, so a comma that opens it must be followed by a number:
        // ",,5," fails.
        if (readDistance(entry, UOffset, entry.uOffset) && readDistance(entry, VOffset, entry.vOffset) &&
            !entry.given.has(VOffset)) {
            fail("missing v-offset", "  ");
        }
    }

    const xamlStParse& state_;
    const cmnStringView value_;
    cmnStringView rest_;
    // Zero means that no cluster is open.
    uint32_t clusterGlyphsLeft_ = 0;
};

void appendEntry(cmnString& text, const xamlGlyphIndex_t& entry) {
    if (entry.given.has(CodeUnits)) {
        text += entry.given.has(GlyphCount) ? cmnFormatW(u"(%u:%u)", entry.codeUnits, entry.glyphCount)
                                            : cmnFormatW(u"(%u)", entry.codeUnits);
    }
    if (entry.given.has(Glyph)) {
        cmnAppendUInt(text, entry.glyph);
    }
    // Commas are held back until a value needs them. An entry with just a u-offset of 5 passes two
    // places and becomes ",,5"; places after the last value leave no commas behind.
    size_t commas = 0;
    for (const auto& [field, distance] :
         {std::pair(Advance, entry.advance), std::pair(UOffset, entry.uOffset), std::pair(VOffset, entry.vOffset)}) {
        ++commas;
        if (entry.given.has(field)) {
            text.append(std::exchange(commas, 0), u',');
            cmnAppendFloat(text, distance);
        }
    }
}

}  // namespace

xamlGlyphIndices xamlParseIndices(const xamlStParse& state, cmnStringView value) {
    return Reader(state, value).readAll();
}

cmnString xamlIndicesText(std::span<const xamlGlyphIndex_t> indices) {
    cmnString text;
    for (const xamlGlyphIndex_t& entry : indices) {
        // Comparing addresses finds the first entry, which gets no semicolon before it.
        if (&entry != indices.data()) {
            text += u';';
        }
        appendEntry(text, entry);
    }
    return text;
}
