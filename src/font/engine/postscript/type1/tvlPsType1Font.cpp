/*
 * Finds the charstring for a character and gives the interpreter the subroutines that it calls.
 * mapChar leaves the chosen code in current_, which draw then runs, so mapChar has to come first.
 * Named glyphs come from CharStrings, read entry by entry as far as the wanted name and kept for
 * later lookups. Glyphs chosen by CID go through a map of offsets, and what one of them loads is
 * dropped when the next is mapped.
 */
#include "font/engine/postscript/type1/tvlPsType1Font.h"

#include "font/engine/postscript/tvlPsNames.h"

tvlPsType1Font::tvlPsType1Font(cmnByteView data, const tvlFontRequest_t& request, tvlPool& pool)
    : tvlPsFont_t(request), pool_(pool), dict_(tvlPsParseFont(data, request.designVector, pool)) {}

bool tvlPsType1Font::mapChar(const tvlFontRequest_t&, const tvlCharacter_t& character) {
    // Emptied first, so that a failed lookup leaves no earlier glyph to draw and no view of code
    // that the CID path is about to clear.
    current_ = {};
    const std::optional<cmnByteView> found = dict_.cid                     ? tvlPsLoadCidCharString(character.code)
                                             : character.glyphName.empty() ? standardGlyph(int32_t(character.code))
                                                                           : tvlPsFindCharString(character.glyphName);
    tvlRequire(found.has_value(), tvlErr::CodeNotMapped);
    current_ = *found;
    return false;
}

std::optional<cmnByteView> tvlPsType1Font::standardGlyph(int32_t code) {
    // A SID of 0 counts as no mapping, and mapChar then reports CodeNotMapped.
    const uint16_t sid = tvlPsStandardEncoding(uint32_t(code));
    return sid != 0 ? tvlPsFindCharString(tvlPsStandardString(sid)) : std::nullopt;
}

std::optional<cmnByteView> tvlPsType1Font::tvlPsFindCharString(std::string_view name) {
    while (dict_.charStrings && !charStrings_.contains(name)) {
        // A copy, so that a bad entry fails every lookup that gets as far.
        tvlPsReader reader = *dict_.charStrings;
        const tvlPsToken_t key = reader.nextToken();
        // At the end the reader is dropped, and later lookups search the stored entries alone.
        if (!key || key.is("end")) {
            dict_.charStrings.reset();
            break;
        }
        tvlRequire(key.isName(), tvlErr::BadCharStrings);
        tvlRequire(entriesRead_ < dict_.charStringCapacity, tvlErr::CharStringsFull);
        tvlPsBinaryEntry_t entry =
            tvlPsReadBinaryEntry(reader, pool_, tvlErr::BadCharStrings, tvlErr::NoCharStringMemory);
        tvlRequire(!entry.hasEndName || reader.nextToken().isND(), tvlErr::BadCharStrings);
        // emplace leaves an existing entry alone, so the first of two with the same name wins, yet
        // both count towards the capacity.
        charStrings_.emplace(key.text,
                             Entry_t{std::move(entry.charString),
                                     pool_.take(sizeof(Entry_t) + key.text.size(), tvlErr::NoCharStringsMemory)});
        ++entriesRead_;
        dict_.charStrings = reader;
    }
    const auto found = charStrings_.find(name);
    return found != charStrings_.end() ? std::optional(found->second.charString.code(dict_.lenIV)) : std::nullopt;
}

cmnByteView tvlPsType1Font::tvlPsLoadCidCharString(uint32_t cid) {
    const tvlPsCidData_t& map = *dict_.cid;
    tvlRequire(cid < map.cidCount, tvlErr::CharStringsFull);
    tvlRequire(map.fdBytes <= 4, tvlErr::BadCharStrings);
    cidCode_.clear();
    const uint32_t stride = map.fdBytes + map.gdBytes;
    // With mapOffset 100, fdBytes 1 and gdBytes 3, CID 5 has its offset at 100 + 5 * 4 + 1 = 121,
    // and the code ends at the offset held at 125.
    const cmnByteView code =
        loadCidRange(map.mapOffset + uint64_t(cid) * stride + map.fdBytes, map.gdBytes, stride, tvlErr::BadCharStrings);
    tvlRequire(!code.empty(), tvlErr::CodeNotMapped);
    return code;
}

// The code from the offset at `field` up to the offset in the next entry of its map.
cmnByteView tvlPsType1Font::loadCidRange(uint64_t field, uint32_t offsetSize, uint32_t stride, tvlErr fault) {
    // Charstrings and subroutines share this map, so a subroutine that a glyph calls repeatedly is
    // copied and charged to the pool once.
    auto loaded = cidCode_.find(field);
    if (loaded == cidCode_.end()) {
        const cmnByteView data = dict_.cid->data;
        tvlRequire(offsetSize >= 1 && offsetSize <= 4 && data.has(field, stride + offsetSize), fault);
        const uint32_t start = cmnCFFReadOffset(data, field, offsetSize);
        // Unsigned, so an end before the start wraps to a huge length, which the next check has to
        // refuse before anything is copied.
        const uint32_t length = cmnCFFReadOffset(data, field + stride, offsetSize) - start;
        tvlRequire(data.has(start, length), fault);
        tvlPool::Block block = pool_.take(length, tvlErr::NoCharStringMemory);
        const cmnByteView bytes = data.sub(start, length);
        loaded = cidCode_.try_emplace(field, std::vector(bytes.begin(), bytes.end()), std::move(block)).first;
    }
    return loaded->second.code(dict_.lenIV);
}

cmnByteView tvlPsType1Font::subr(int32_t number) {
    if (const std::optional<tvlPsCidData_t>& map = dict_.cid) {
        // As unsigned, a negative number becomes huge and fails the same test: -1 turns into
        // 4294967295.
        tvlRequire(uint32_t(number) < map->subrCount, tvlErr::BadSubrNumber);
        return loadCidRange(map->subrMapOffset + uint64_t(uint32_t(number)) * map->sdBytes, map->sdBytes, map->sdBytes,
                            tvlErr::BadCidSubrMap);
    }
    tvlRequire(dict_.subrs.has_value(), tvlErr::NoSubrs);
    tvlRequire(uint32_t(number) < dict_.subrs->size(), tvlErr::BadSubrNumber);
    return (*dict_.subrs)[uint32_t(number)].code(dict_.lenIV);
}
