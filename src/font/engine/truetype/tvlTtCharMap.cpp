/*
 * Maps characters to glyph indexes through a chosen cmap subtable, and glyphs to their vertical
 * forms through GSUB. select() must come before glyphOf(): it stores the ids and the subtable that
 * glyphOf() reads, and serves() judges a symbol set by those ids. tvlTtVerticalForms works
 * separately: it settles on one substitution subtable when constructed and searches it for each
 * glyph.
 */
#include "font/engine/truetype/tvlTtCharMap.h"

#include "font/engine/core/tvlFailure.h"

namespace {

constexpr uint16_t kChineseSymbolSet = 0xFFFB;

struct WindowsEncoding {
    uint16_t symbolSet;
    uint16_t encoding;
};

// Every other encoding counts as Unicode, and every other symbol set prefers it.
constexpr WindowsEncoding kWindowsEncodings[] = {
    {kTvlSymbolSetUcs4, kSfntUcs4}, {0xFFF2, kSfntSymbol}, {0xFFF3, kSfntJohab},
    {0xFFF4, kSfntWansung},         {0xFFF9, kSfntBig5},   {kChineseSymbolSet, kSfntGbk},
    {0xFFFE, kSfntShiftJis},
};

constexpr uint32_t kMaxLookupSubtables = 1 << 16;

// The number of glyphs that a coverage table of format 1 or 2 lists.
uint32_t coveredCount(cmnByteView coverage) {
    const uint32_t count = coverage.u16(2);
    if (coverage.u16(0) == 1 || count == 0) {
        return count;
    }
    const cmnByteView last = coverage.sub(4 + 6 * (count - 1), 6);
    // A range record holds its first glyph, last glyph and the index of the first. A last range of
    // 50 to 54 that starts at index 10 gives 54 - 50 + 10 + 1 = 15.
    return last.u16(2) - last.u16(0) + last.u16(4) + 1;
}

bool hasVertFeature(cmnByteView features) {
    for (uint32_t i = 0; i < features.u16(0); ++i) {
        // Records are six bytes, a tag and an offset. Only the presence of the tag counts here.
        if (features.u32(2 + 6 * i) == cmnTag("vert")) {
            return true;
        }
    }
    return false;
}

}  // namespace

tvlTtCharMap::tvlTtCharMap(const tvlTtFace& face) : cmap_(face.openTable("cmap")), name_(face.openTable("name")) {}

void tvlTtCharMap::select(const tvlFontRequest_t& request, const tvlCharacter_t& character) {
    const Ids ids = choose(request, character);
    if (subtable_ && ids == ids_) {
        return;
    }
    // Cleared before the checks: if one of them fails, no old subtable is left behind, and the
    // next call with the same ids looks again.
    subtable_.reset();
    ids_ = ids;
    const auto record = cmnCmapRecord_t::find(*cmap_, ids.platform, ids.encoding);
    tvlRequire(record && cmap_->u16(0) == 0, tvlErr::NoCmapSubtable);
    const cmnCmap subtable(cmap_->from(record->offset));
    tvlRequire(subtable.isReadable(), tvlErr::BadCmapFormat);
    subtable_ = subtable;
}

tvlTtCharMap::Ids tvlTtCharMap::choose(const tvlFontRequest_t& request, const tvlCharacter_t& character) const {
    // The order matters: ids named in the request come first, then a symbol set that stands for a
    // cmap, then the character's own symbol set, and last the packed ids.
    if (request.symbolSet == kTvlSymbolSetExplicitCmap) {
        return {request.cmapPlatform, request.cmapEncoding};
    }
    if (tvlIsCmapSymbolSet(request.symbolSet)) {
        return nearest(request.symbolSet);
    }
    if (character.symbolSet) {
        return {character.symbolSet->cmapPlatform(), character.symbolSet->cmapEncoding()};
    }
    // The platform is in the low four bits and the encoding above them: 0x13 is platform 3,
    // encoding 1.
    return {uint16_t(request.packedCmap & 15), uint16_t(request.packedCmap >> 4)};
}

// The subtable that the symbol set prefers, or else one of the first two that is not Mac Roman.
tvlTtCharMap::Ids tvlTtCharMap::nearest(uint16_t symbolSet) const {
    const auto* known = std::ranges::find(kWindowsEncodings, symbolSet, &WindowsEncoding::symbolSet);
    const Ids preferred{kSfntWindows, known != std::end(kWindowsEncodings) ? known->encoding : uint16_t(kSfntUcs2)};
    // Without names the preferred ids are returned unchecked, and select() reports it if the font
    // lacks them.
    if (!name_) {
        return preferred;
    }
    // Traditional Chinese fonts file their map under Big5.
    constexpr Ids kBig5{kSfntWindows, kSfntBig5};
    const uint16_t language = symbolSet == kChineseSymbolSet ? nameLanguage(kBig5) : 0;
    const bool takesBig5 = language == kSfntTaiwan || language == kSfntHongKong;

    Ids fallback;
    for (uint32_t i = 0; i < cmnCmapRecord_t::count(*cmap_); ++i) {
        const cmnCmapRecord_t record = cmnCmapRecord_t::read(*cmap_, i);
        const Ids ids{record.platform, record.encoding};
        // Records are taken in file order, so where Big5 is accepted, whichever of the two comes
        // first is used.
        if (ids == preferred || (takesBig5 && ids == kBig5)) {
            return ids;
        }
        // If both of the first two records qualify, the second is kept.
        if (i < 2 && ids != Ids{kSfntMac, kSfntMacRoman}) {
            fallback = ids;
        }
    }
    return fallback;
}

uint16_t tvlTtCharMap::nameLanguage(Ids ids) const {
    for (uint32_t i = 0; i < cmnSfntName_t::count(*name_); ++i) {
        if (const cmnSfntName_t name = cmnSfntName_t::read(*name_, i); Ids{name.platform, name.encoding} == ids) {
            return name.language;
        }
    }
    // No matching name gives 0, which is neither of the languages that nearest() looks for.
    return 0;
}

// Codes are never converted, so only Unicode and a subtable that the caller has named can be served.
bool tvlTtCharMap::serves(uint16_t symbolSet) const {
    // Searched by encoding here, not by symbol set as in nearest(). An encoding listed in the
    // table under the Windows platform is not plain Unicode, and that includes UCS-4.
    const auto* known = std::ranges::find(kWindowsEncodings, ids_.encoding, &WindowsEncoding::encoding);
    const bool isOther = ids_.platform == kSfntWindows && known != std::end(kWindowsEncodings);
    switch (symbolSet) {
        case kTvlSymbolSetExplicitCmap: return true;
        case kTvlSymbolSetUcs4: return isOther && known->symbolSet == kTvlSymbolSetUcs4;
        case kTvlSymbolSetUnicode: return !isOther && ids_ != Ids{kSfntMac, kSfntMacJapanese};
        default: return false;
    }
}

uint16_t tvlTtCharMap::glyphOf(const tvlFontRequest_t& request, const tvlCharacter_t& character) const {
    uint32_t code = character.code;
    if (tvlIsCmapSymbolSet(request.symbolSet)) {
        tvlRequire(serves(request.symbolSet), tvlErr::SymbolSetNotAvailable);
    } else {
        // With SubstituteCode the code is used as it stands. Otherwise the character's symbol set
        // converts it, and without one it becomes 0, which is refused below.
        if (!request.options.has(tvlOption::SubstituteCode)) {
            code = character.symbolSet ? character.symbolSet->characterOf(code) : 0;
        }
        tvlRequire(code != 0, tvlErr::CodeNotMapped);
    }
    // A code that the subtable lacks gives glyph 0, as does having no subtable.
    return subtable_ ? subtable_->lookup(code).value_or(0) : 0;
}

tvlTtVerticalForms::tvlTtVerticalForms(const tvlTtFace& face) {
    if (const auto gsub = face.table("GSUB"); gsub && hasVertFeature(gsub->from(gsub->u16(6)))) {
        findSubtable(gsub->from(gsub->u16(8)));
    }
}

// The last of the leading subtables that pair each covered glyph with a substitute.
void tvlTtVerticalForms::findSubtable(cmnByteView lookups) {
    // Counted across all lookups, so that the limit holds for the whole search.
    uint32_t seen = 0;
    for (uint32_t i = 0; i < lookups.u16(0); ++i) {
        const cmnByteView lookup = lookups.from(lookups.u16(2 + 2 * i));
        for (uint32_t j = 0; j < lookup.u16(4); ++j) {
            const cmnByteView subtable = lookup.from(lookup.u16(6 + 2 * j));
            // The first subtable of another format ends the search, and whatever was found before
            // it stays in use.
            if (subtable.u16(0) != 2 || ++seen > kMaxLookupSubtables) {
                return;
            }
            const cmnByteView coverage = subtable.from(subtable.u16(2));
            if (coverage.u16(0) == 1 || coverage.u16(0) == 2) {
                // substituteOf() uses the coverage index to read the substitute array, so the two
                // counts must agree. A mismatch also ends the search.
                if (coveredCount(coverage) != subtable.u16(4)) {
                    return;
                }
                subtable_ = subtable;
            }
        }
    }
}

std::optional<uint16_t> tvlTtVerticalForms::substituteOf(uint16_t glyph) const {
    if (subtable_.empty()) {
        return std::nullopt;
    }
    const cmnByteView coverage = subtable_.from(subtable_.u16(2));
    const bool isList = coverage.u16(0) == 1;
    for (uint32_t i = 0; i < coverage.u16(2); ++i) {
        // A list entry is a single glyph of two bytes, a range entry six bytes with both ends and
        // a starting index.
        const cmnByteView entry = coverage.from(4 + (isList ? 2 : 6) * i);
        if (glyph >= entry.u16(0) && glyph <= entry.u16(isList ? 0 : 2)) {
            // In a range of 50 to 54 starting at index 10, glyph 52 has index 12, so its
            // substitute is at byte 6 + 24 = 30.
            return subtable_.u16(6 + 2 * (isList ? i : entry.u16(4) + glyph - entry.u16(0)));
        }
    }
    return std::nullopt;
}
