/*
 * Opens one font of a CFF font set, finds the glyph for a character and draws it. The constructor
 * parses the Top DICT into `top_`, which glyph lookup uses throughout. Drawing uses `current_`,
 * which in a CID-keyed font is rebuilt when a glyph from another Font DICT is selected, so
 * selectGlyph has to come before draw. Type 2 charstrings run through Type2Glyph, which feeds
 * stems and curves to the outline; the others go to the Type 1 interpreter, which asks this class
 * for subroutines, accent parts and weights.
 */
#include "font/engine/postscript/cff/tvlPsCffFont.h"

#include "common/cmnWorkMeter.h"
#include "font/engine/core/tvlFixed.h"
#include "font/engine/postscript/tvlPsNames.h"
#include "font/sfnt/cmnSfnt.h"

namespace {

constexpr size_t kMaxStems = 96;
constexpr int kMaxHintMasks = 1024;
constexpr int kMaxAccentDepth = 2;
constexpr int kLenIV = 4;

int32_t whole(double value) { return cmnSaturate<int32_t>(value); }
tvlPoint_t whole(cmnType2Point_t point) { return {whole(point.x), whole(point.y)}; }

template <size_t Count>
std::array<tvlPoint_t, Count> whole(std::span<const cmnType2Point_t, Count> points) {
    std::array<tvlPoint_t, Count> result;
    std::ranges::transform(points, result.begin(), [](cmnType2Point_t point) { return whole(point); });
    return result;
}

// A point goes through `a` first and then through `b`.
tvlPsFontMatrix concatenate(const tvlPsFontMatrix& a, const tvlPsFontMatrix& b) {
    return {a[0] * b[0] + a[1] * b[2], a[0] * b[1] + a[1] * b[3], a[2] * b[0] + a[3] * b[2], a[2] * b[1] + a[3] * b[3]};
}

// Encodings and charsets list, from glyph 1 on, either single values or ranges of a first value and the number of
// further ones. Returns the glyph that has the value, or 0.
uint32_t findInList(cmnByteView list, uint32_t valueSize, uint32_t countSize, uint32_t entryCount, uint32_t glyphCount,
                    uint32_t value) {
    cmnSpend(cmnPrice::FontEntry, entryCount);
    uint32_t glyph = 1;
    for (uint32_t i = 0; i < entryCount && glyph < glyphCount; ++i) {
        // With a `countSize` of 0 the entries are single values. For ranges, take a first entry of
        // 34 with 9 further values: looking for 40 gives an offset of 6, below the count of 10,
        // and so glyph 1 + 6 = 7. A value below the first wraps to a huge offset and fails the
        // same test.
        const uint32_t at = i * (valueSize + countSize);
        const uint32_t offset = value - cmnCFFReadOffset(list, at, valueSize);
        const uint32_t count = cmnCFFReadOffset(list, at + valueSize, countSize) + 1;
        if (offset < count) {
            return glyph + offset < glyphCount ? glyph + offset : 0;
        }
        glyph += count;
    }
    return 0;
}

}  // namespace

// Draws one Type 2 charstring. Its stems wait for the first hint mask or move, which says which of them count.
class tvlPsCffFont::Type2Glyph final : public cmnType2Client {
public:
    Type2Glyph(tvlPsCffFont& font, tvlPsOutline& outline, int depth) : font_(font), outline_(outline), depth_(depth) {}

    // Returns the width if the charstring gives one. The stack is new for each run, while the
    // registers are the font's own and carry the multiple-master weights.
    std::optional<double> run(cmnByteView charString, cmnType2Point_t origin) {
        const cmnType2Font_t subrs{font_.fontSet_.globalSubrs, font_.current_.localSubrs, true, true};
        cmnCFFStack stack;
        return cmnType2(subrs, font_.registers_, *this, stack).runGlyph(charString, origin);
    }

    void moveTo(cmnType2Point_t to) override {
        // A move without an earlier mask means that all stems count. fitStems raises `maskCount_`,
        // so later moves leave the hints alone.
        if (maskCount_ == 0) {
            fitStems([](size_t) { return true; });
        }
        outline_.moveTo(whole(to));
    }
    void lineTo(cmnType2Point_t to) override { outline_.lineTo(whole(to)); }
    void curveTo(std::span<const cmnType2Point_t, 3> points) override { outline_.curveTo(whole(points)); }
    void flex(cmnType2Point_t start, std::span<const cmnType2Point_t, 6> curves, double height) override {
        outline_.flex(whole(start), whole(curves), whole(height));
    }

    void stem(bool vertical, double from, double to) override {
        tvlRequire(stems_.size() < kMaxStems, tvlErr::TooManyStems);
        stems_.push_back({vertical, whole(from), whole(to)});
    }
    void hintMask(cmnByteView mask) override {
        // The highest bit comes first: stem 0 is 0x80 of byte 0, and stem 9 is 0x40 of byte 1.
        fitStems([&](size_t i) { return (mask.u8(i / 8) & 0x80 >> i % 8) != 0; });
    }

    // The old accent form of endchar: the accent's x and y shift, then the standard codes of base
    // and accent. The base is drawn at the glyph's origin and the accent is shifted from there.
    void compose(cmnType2Point_t at, std::span<const double> operands) override {
        tvlRequire(operands.size() == 4, tvlErr::BadEndChar);
        // The glyph itself has depth 0, so parts may be composed once more, but the parts of those
        // may not.
        tvlRequire(depth_ < kMaxAccentDepth, tvlErr::BadCharString);
        drawComponent(whole(operands[2]), at);
        drawComponent(whole(operands[3]), {at.x + operands[0], at.y + operands[1]});
    }

private:
    struct Stem {
        bool vertical;
        int32_t from, to;
    };

    template <class IsActive>
    void fitStems(IsActive isActive) {
        tvlRequire(++maskCount_ <= kMaxHintMasks, tvlErr::BadCharString);
        // A mask replaces the stems of the one before it, so the hints start empty every time.
        outline_.hints().reset();
        for (size_t i = 0; i < stems_.size(); ++i) {
            if (isActive(i)) {
                outline_.hints().addStem(stems_[i].vertical, stems_[i].from, stems_[i].to);
            }
        }
    }

    void drawComponent(int32_t code, cmnType2Point_t origin) {
        const std::optional<cmnByteView> charString = font_.standardGlyph(code);
        tvlRequire(charString.has_value(), tvlErr::NoGlyph);
        // The part gets its own stems and mask count but draws into the same outline. Its width is
        // dropped, since the composed glyph's own one counts.
        Type2Glyph(font_, outline_, depth_ + 1).run(*charString, origin);
    }

    tvlPsCffFont& font_;
    tvlPsOutline& outline_;
    int depth_;
    std::vector<Stem> stems_;
    int maskCount_ = 0;
};

bool tvlPsLooksLikeCff(cmnByteView data) {
    // The first byte is the major version and the fourth an offset size of 1 to 4. A Type 1
    // program starts with '%' as text or with 0x80 when segmented, so it fails the first test.
    return data.has(0, 4) && data.u8(0) < '%' && data.u8(3) >= 1 && data.u8(3) <= 4;
}

std::unique_ptr<tvlPsCffFont> tvlPsOpenCff(cmnByteView data, std::string_view name, const tvlFontRequest_t& request,
                                           tvlPool& pool) {
    tvlRequire(tvlPsLooksLikeCff(data), tvlErr::BadCharString);
    return tvlPsGuarded([&] { return std::make_unique<tvlPsCffFont>(data, name, request, pool); });
}

// A font's place in the name INDEX is also that of its Top DICT. The DICT must be parsed before
// the pool is asked for memory, because only a multiple-master operator in it tells the size of
// the BuildCharArray.
tvlPsCffFont::tvlPsCffFont(cmnByteView data, std::string_view name, const tvlFontRequest_t& request, tvlPool& pool)
    : tvlPsFont_t(request), fontSet_(data) {
    const std::optional<uint32_t> index = findFont(name);
    tvlRequire(index.has_value(), tvlErr::FontNameNotFound);
    fontIndex_ = *index;
    tvlPsParseDict(fontSet_, fontSet_.topDicts.item(fontIndex_), request.designVector, registers_, top_);
    block_ = pool.take(sizeof(double) * registers_.buildCharArray.size(), tvlErr::NoFontMemory);
    current_ = top_;
}

std::optional<uint32_t> tvlPsCffFont::findFont(std::string_view name) const {
    for (uint32_t i = 0; i < fontSet_.names.count(); ++i) {
        if (name.empty() || fontSet_.names.item(i).text() == name) {
            return i;
        }
    }
    return std::nullopt;
}

bool tvlPsCffFont::matches(const tvlFontRequest_t& request) const {
    // A name that is not found gives an empty optional, which equals no index. The design counts
    // too, since the weights in the registers were worked out for it.
    return tvlPsGuarded([&] { return findFont(tvlPsFontName(request)); }) == fontIndex_ &&
           hasDesign(request, top_.axisCount);
}

bool tvlPsCffFont::mapChar(const tvlFontRequest_t& request, const tvlCharacter_t& character) {
    selectGlyph(tvlPsGuarded([&] { return glyphOf(request, character); }));
    return false;
}

// Apart from the font's own encoding and glyph numbers, which return directly, the character is
// turned into a string number and the charset gives the glyph. For unmapped codes the code is that
// number already, and 0 stays glyph 0 instead of failing.
uint32_t tvlPsCffFont::glyphOf(const tvlFontRequest_t& request, const tvlCharacter_t& character) const {
    if (request.symbolSet == kTvlSymbolSetFontEncoding) {
        return glyphOfCode(character.code);
    }
    uint32_t sid = character.code;
    if (request.symbolSet == kTvlSymbolSetUnmapped) {
        if (sid == 0) {
            return 0;
        }
    } else if (!character.glyphName.empty()) {
        sid = sidOfName(character.glyphName);
    } else if (request.symbolSet == kTvlSymbolSetGlyphIds) {
        // Not checked here; selectGlyph refuses numbers past the last charstring.
        return character.code;
    } else {
        tvlRequire(!character.symbolSet || character.symbolSet->covers(character.code), tvlErr::CodeNotInSymbolSet);
        sid =
            tvlPsFindCodeIndex(character.symbolSet ? character.symbolSet->characterOf(character.code) : character.code);
        tvlRequire(sid != 0, tvlErr::CodeNotInTable);
    }
    const uint32_t glyph = glyphOfSid(sid);
    tvlRequire(glyph != 0, tvlErr::NoGlyph);
    return glyph;
}

uint32_t tvlPsCffFont::glyphOfCode(uint32_t code) const {
    // 0 and 1 name the predefined encodings; larger values are offsets into the font set.
    if (top_.encoding <= 1) {
        return glyphOfSid(top_.encoding == 0 ? tvlPsStandardEncoding(code) : tvlPsExpertEncoding(code));
    }
    const cmnByteView encoding = fontSet_.data.from(top_.encoding);
    const uint32_t format = encoding.u8(0);
    // The format number doubles as the size of the count field: format 0 lists single codes,
    // format 1 ranges with a one-byte count. Other formats give glyph 0.
    return format <= 1 ? findInList(encoding.from(2), 1, format, encoding.u8(1), 256, code) : 0;
}

uint32_t tvlPsCffFont::glyphOfSid(uint32_t sid) const {
    const uint32_t glyphCount = top_.charStrings.count();
    if (top_.charset < kTvlPsPredefinedCharsetCount) {
        const uint32_t glyph = tvlPsPredefinedGlyph(top_.charset, sid);
        return glyph < glyphCount ? glyph : 0;
    }
    const cmnByteView charset = fontSet_.data.from(top_.charset);
    const uint32_t format = charset.u8(0);
    // Here too the format is the size of the count, up to two bytes. A charset does not store its
    // number of entries, so the glyph count serves as the limit. String 0 belongs to glyph 0,
    // which the list leaves out.
    return format <= 2 && sid != 0 ? findInList(charset.from(1), 2, format, glyphCount, glyphCount, sid) : 0;
}

uint32_t tvlPsCffFont::sidOfName(std::string_view name) const {
    if (const uint32_t sid = tvlPsFindStdName(name)) {
        return sid;
    }
    for (uint32_t i = 0; i < fontSet_.strings.count(); ++i) {
        if (fontSet_.strings.item(i).text() == name) {
            // The font set's own strings are numbered on from the standard ones, so the first of
            // them has the number kTvlPsStandardStringCount.
            return kTvlPsStandardStringCount + i;
        }
    }
    return 0;
}

// The glyph is stored last, so when its Font DICT cannot be read the earlier selection stays.
void tvlPsCffFont::selectGlyph(uint32_t glyph, std::optional<uint16_t> sfntAdvance) {
    tvlRequire(glyph < top_.charStrings.count(), tvlErr::NoSuchCharString);
    if (top_.isCidKeyed) {
        tvlPsGuarded([&] { selectFontDict(top_.fdSelect ? top_.fdSelect->fontDictOf(glyph) : 0); });
    }
    glyph_ = glyph;
    sfntAdvance_ = sfntAdvance;
}

void tvlPsCffFont::selectFontDict(uint32_t number) {
    // `fontDict_` is empty at first, so Font DICT 0 is parsed as well when it is first needed.
    if (fontDict_ == number) {
        return;
    }
    // Starting from the Top DICT keeps its values where the Font DICT has none. The matrix is
    // cleared to show whether the Font DICT brings its own: 0.5 there and 0.001 in the Top DICT
    // combine to 0.0005, and a single one is used as it is.
    tvlPsCffDict_t dict = top_;
    dict.matrix.reset();
    tvlPsParseDict(fontSet_, cmnCFFIndex_t(fontSet_.data, top_.fdArray).item(number), design(), registers_, dict);
    if (top_.matrix) {
        dict.matrix = dict.matrix ? concatenate(*dict.matrix, *top_.matrix) : top_.matrix;
    }
    current_ = std::move(dict);
    fontDict_ = number;
}

cmnByteView tvlPsCffFont::charStringOf(uint32_t glyph) {
    const cmnByteView bytes = top_.charStrings.item(glyph);
    tvlRequire(!bytes.empty(), tvlErr::NoSuchCharString);
    if (!current_.isEncrypted) {
        return bytes;
    }
    cmnSpend(cmnPrice::FontEntry, bytes.size());
    // The view points into the decrypted copy, so the copy must outlive it. A list does not move
    // its elements when accent parts add more, and draw empties it before the next glyph.
    return decrypted_.emplace_back(std::vector(bytes.begin(), bytes.end())).code(kLenIV);
}

tvlPsWidths_t tvlPsCffFont::draw(tvlPsOutline& outline) {
    decrypted_.clear();
    const cmnByteView charString = charStringOf(glyph_);
    if (!current_.hasType2CharStrings) {
        return tvlPsRunType1(charString, *this, outline);
    }
    const std::optional<double> width = Type2Glyph(*this, outline, 0).run(charString, {});
    // A charstring stores its width as the difference from the nominal width: -20 with a nominal
    // 500 gives 480. Without one the default width holds.
    const int32_t advance = width ? int16_t(tvlAdd(current_.nominalWidth, whole(*width))) : current_.defaultWidth;
    return {{}, sfntAdvance_ && !current_.isFixedPitch && advance == current_.defaultWidth ? *sfntAdvance_ : advance};
}

cmnByteView tvlPsCffFont::subr(int32_t number) {
    tvlRequire(current_.localSubrs.count() != 0, tvlErr::NoSubrs);
    // The cast turns negative numbers into huge ones, which fail here too.
    tvlRequire(uint32_t(number) < current_.localSubrs.count(), tvlErr::BadSubrNumber);
    return current_.localSubrs.item(uint32_t(number));
}

std::optional<cmnByteView> tvlPsCffFont::standardGlyph(int32_t code) {
    // Glyph 0 means that the font lacks the character, so the caller gets nothing rather than the
    // missing-glyph shape.
    const uint32_t glyph = glyphOfSid(tvlPsStandardEncoding(uint32_t(code)));
    return glyph != 0 ? std::optional(charStringOf(glyph)) : std::nullopt;
}

std::span<const double> tvlPsCffFont::weights() const {
    return std::span(registers_.weights).first(registers_.masterCount);
}
