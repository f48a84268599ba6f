#pragma once

#include <list>
#include <memory>
#include <optional>
#include <string_view>

#include "font/engine/core/tvlPool.h"
#include "font/engine/postscript/cff/tvlPsCffDict.h"
#include "font/engine/postscript/tvlPsFont.h"
#include "font/engine/postscript/type1/tvlPsType1CharString.h"

// One font of a CFF font set, bare or as the 'CFF ' table of an OpenType font.
class tvlPsCffFont final : public tvlPsFont_t, private tvlPsType1Source {
public:
    // Use tvlPsOpenCff.
    tvlPsCffFont(cmnByteView data, std::string_view name, const tvlFontRequest_t& request, tvlPool& pool);

    // Makes a glyph current. `sfntAdvance` stands in when its charstring gives the default width.
    void selectGlyph(uint32_t glyph, std::optional<uint16_t> sfntAdvance = std::nullopt);

    bool matches(const tvlFontRequest_t& request) const override;
    bool mapChar(const tvlFontRequest_t& request, const tvlCharacter_t& character) override;

private:
    class Type2Glyph;

    const tvlPsFontDict_t& dict() const override { return current_; }
    tvlPsWidths_t draw(tvlPsOutline& outline) override;

    cmnByteView subr(int32_t number) override;
    std::optional<cmnByteView> standardGlyph(int32_t code) override;
    std::span<const double> weights() const override;

    std::optional<uint32_t> findFont(std::string_view name) const;
    void selectFontDict(uint32_t number);
    cmnByteView charStringOf(uint32_t glyph);
    uint32_t glyphOf(const tvlFontRequest_t& request, const tvlCharacter_t& character) const;
    uint32_t glyphOfCode(uint32_t code) const;
    uint32_t glyphOfSid(uint32_t sid) const;
    uint32_t sidOfName(std::string_view name) const;

    tvlPsCffFontSet_t fontSet_;
    uint32_t fontIndex_ = 0;
    cmnType2Registers_t registers_;
    tvlPool::Block block_;
    tvlPsCffDict_t top_;

    // The Top DICT, or in a CID-keyed font that with the current glyph's Font DICT.
    tvlPsCffDict_t current_;
    std::optional<uint32_t> fontDict_;
    uint32_t glyph_ = 0;
    std::optional<uint16_t> sfntAdvance_;
    std::list<tvlPsCharString_t> decrypted_;  // For the glyph being drawn.
};

bool tvlPsLooksLikeCff(cmnByteView data);

// Opens the font of that name, or with an empty name the first.
std::unique_ptr<tvlPsCffFont> tvlPsOpenCff(cmnByteView data, std::string_view name, const tvlFontRequest_t& request,
                                           tvlPool& pool);
