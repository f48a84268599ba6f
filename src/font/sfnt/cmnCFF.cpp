/*
 * Finds how high a CFF glyph reaches by running its charstring and noting the topmost point. The
 * constructor walks the table's leading indexes and collects the charstrings and subroutines;
 * glyphYMax runs one glyph and remembers the answer. In a CID-keyed font the local subroutines
 * depend on the glyph, so they are looked up then and not in the constructor.
 */
#include "font/sfnt/cmnCFF.h"

#include "common/cmnMath.h"

namespace {

constexpr size_t kTransientArraySize = 32;

[[noreturn]] void missing(const char* what) { throw cmnException("cmnCFF::cmnCFF", "CFF Font has no %s.", what); }

// The operands of the first `key`, when they are `Count` integers.
template <size_t Count>
std::optional<std::array<uint32_t, Count>> dictFind(cmnByteView data, cmnCFFKey key) {
    // The first match decides: with the wrong number of operands, or a real among them, the key
    // counts as absent.
    cmnCFFDict_t dict(data);
    while (const std::optional<cmnCFFKey> found = dict.next()) {
        if (*found != key) {
            continue;
        }
        if (dict.operands().size() != Count || dict.hasReal()) {
            break;
        }
        std::array<uint32_t, Count> values;
        // Going through int32_t gives negative operands a defined result: -1 becomes 4294967295.
        std::ranges::transform(dict.operands().values(), values.begin(), [](double v) { return uint32_t(int32_t(v)); });
        return values;
    }
    return std::nullopt;
}

cmnCFFIndex_t indexAfter(cmnByteView table, const cmnCFFIndex_t& previous, const char* name) {
    try {
        return cmnCFFIndex_t(table, previous.end());
    } catch (const cmnException&) {
        // Whatever keeps the index from being read is reported as its absence, under the name
        // given.
        missing(name);
    }
}

class HighestPoint final : public cmnType2Client {
public:
    void moveTo(cmnType2Point_t to) override { lineTo(to); }
    void lineTo(cmnType2Point_t to) override { y = std::max(y, to.y); }
    void curveTo(std::span<const cmnType2Point_t, 3> points) override {
        // Control points count too, so the result may lie above the curve: heights 0, 100, 100, 0
        // peak at 75 but give 100.
        y = std::max({y, points[0].y, points[1].y, points[2].y});
    }

    // Starting from 0 means that a glyph wholly below the baseline reports 0.
    double y = 0;
};

}  // namespace

cmnCFF::cmnCFF(cmnByteView table) : table_(table) {
    // The third byte of the header is its length. The name index starts there, and the top dict
    // index follows it.
    const cmnCFFIndex_t topDicts = indexAfter(table, cmnCFFIndex_t(table, table.u8(2)), "Top Dict");
    if (topDicts.count() == 0) {
        missing("Top Dict");
    }
    const cmnByteView topDict = topDicts.item(0);
    font_.globalSubrs = indexAfter(table, indexAfter(table, topDicts, "String Index"), "Global Subrs Index");

    const auto charStrings = dictFind<1>(topDict, cmnCFFKey::CharStrings);
    if (!charStrings) {
        missing("Charstrings Index");
    }
    charStrings_ = cmnCFFIndex_t(table, charStrings->front());

    // The Ros key marks a CID-keyed font, whose private dicts hang off its font dicts. Other fonts
    // must have one in the top dict.
    if (dictFind<3>(topDict, cmnCFFKey::Ros)) {
        cidTopDict_ = topDict;
    } else if (const auto subrs = localSubrsOf(topDict)) {
        font_.localSubrs = *subrs;
    } else {
        missing("Private Dict");
    }
    const auto type = dictFind<1>(topDict, cmnCFFKey::CharstringType);
    // Type 2, also the default when the key is absent, adds a bias to subroutine numbers; type 1
    // does not.
    font_.biased = !type || type->front() == 2;
    font_.needsEnd = true;
}

// No value means there is no private dict; an empty index means that the dict has no local
// subroutines.
std::optional<cmnCFFIndex_t> cmnCFF::localSubrsOf(cmnByteView fontDict) const {
    const auto extent = dictFind<2>(fontDict, cmnCFFKey::Private);
    if (!extent) {
        return std::nullopt;
    }
    const auto [size, offset] = *extent;
    const auto subrs = dictFind<1>(table_.sub(offset, size), cmnCFFKey::Subrs);
    // The Subrs offset counts from the start of the private dict: a dict at 1000 with Subrs 60 has
    // its index at 1060.
    return subrs ? cmnCFFIndex_t(table_, offset + subrs->front()) : cmnCFFIndex_t();
}

int32_t cmnCFF::glyphYMax(uint16_t glyph) {
    if (const auto known = yMax_.find(glyph); known != yMax_.end()) {
        return known->second;
    }
    // For a font that is not CID-keyed cidTopDict_ was never set, so nothing is found and the
    // constructor's local subroutines stay.
    if (const auto fdArray = dictFind<1>(cidTopDict_, cmnCFFKey::FdArray)) {
        if (const auto position = dictFind<1>(cidTopDict_, cmnCFFKey::FdSelect); position && !fdSelect_) {
            fdSelect_.emplace(table_, position->front());
        }
        const cmnCFFIndex_t fontDicts(table_, fdArray->front());
        // Replaced for each glyph, by an empty index if need be, so that subroutines of the
        // previous glyph's font dict are never called.
        font_.localSubrs =
            localSubrsOf(fontDicts.item(fdSelect_ ? fdSelect_->fontDictOf(glyph) : 0)).value_or(cmnCFFIndex_t());
    }
    cmnType2Registers_t registers;
    registers.buildCharArray.resize(kTransientArraySize);
    HighestPoint highest;
    cmnCFFStack stack;
    cmnType2(font_, registers, highest, stack).runGlyph(charStrings_.item(glyph));
    // Stored only after the charstring has run to its end; one that throws leaves no entry.
    return yMax_[glyph] = cmnRound(highest.y);
}
