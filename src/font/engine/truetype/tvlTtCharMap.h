#pragma once

#include <cstdint>
#include <optional>

#include "font/engine/truetype/tvlTtFace.h"
#include "font/sfnt/cmnCmap.h"

// Character codes to glyphs, through the 'cmap' subtable that suits a request's symbol set.
class tvlTtCharMap {
public:
    explicit tvlTtCharMap(const tvlTtFace& face);

    bool exists() const { return cmap_.has_value(); }

    void select(const tvlFontRequest_t& request, const tvlCharacter_t& character);
    // 0 when the subtable has no glyph for the character.
    uint16_t glyphOf(const tvlFontRequest_t& request, const tvlCharacter_t& character) const;

private:
    struct Ids {
        uint16_t platform = 0;
        uint16_t encoding = 0;

        bool operator==(const Ids&) const = default;
    };

    Ids choose(const tvlFontRequest_t& request, const tvlCharacter_t& character) const;
    Ids nearest(uint16_t symbolSet) const;
    uint16_t nameLanguage(Ids ids) const;
    bool serves(uint16_t symbolSet) const;

    std::optional<cmnByteView> cmap_, name_;
    Ids ids_;
    std::optional<cmnCmap> subtable_;
};

// The vertical form of a glyph, from the single substitutions of a face that has a 'vert' feature.
class tvlTtVerticalForms {
public:
    explicit tvlTtVerticalForms(const tvlTtFace& face);

    std::optional<uint16_t> substituteOf(uint16_t glyph) const;

private:
    void findSubtable(cmnByteView lookups);

    cmnByteView subtable_;
};
