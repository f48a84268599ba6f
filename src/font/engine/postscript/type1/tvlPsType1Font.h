#pragma once

#include <map>
#include <string>

#include "font/engine/postscript/tvlPsFont.h"
#include "font/engine/postscript/type1/tvlPsType1Dict.h"

// A Type 1 font: plain, multiple-master or CID-keyed. A character code is one of StandardEncoding, or a CID.
class tvlPsType1Font final : public tvlPsFont_t, private tvlPsType1Source {
public:
    tvlPsType1Font(cmnByteView data, const tvlFontRequest_t& request, tvlPool& pool);

    bool matches(const tvlFontRequest_t& request) const override { return hasDesign(request, dict_.axisCount); }
    bool mapChar(const tvlFontRequest_t& request, const tvlCharacter_t& character) override;

private:
    struct Entry_t {
        tvlPsCharString_t charString;
        tvlPool::Block nameBlock;
    };

    const tvlPsFontDict_t& dict() const override { return dict_; }
    tvlPsWidths_t draw(tvlPsOutline& outline) override { return tvlPsRunType1(current_, *this, outline); }

    cmnByteView subr(int32_t number) override;
    std::optional<cmnByteView> standardGlyph(int32_t code) override;
    std::span<const double> weights() const override { return dict_.weights; }

    std::optional<cmnByteView> tvlPsFindCharString(std::string_view name);
    cmnByteView tvlPsLoadCidCharString(uint32_t cid);
    cmnByteView loadCidRange(uint64_t field, uint32_t offsetSize, uint32_t stride, tvlErr fault);

    tvlPool& pool_;
    tvlPsType1Dict_t dict_;
    // CharStrings is read only as far as the names asked for.
    std::map<std::string, Entry_t, std::less<>> charStrings_;
    size_t entriesRead_ = 0;
    // What the current glyph of a CID-keyed font uses, by the position of its offset.
    std::map<uint64_t, tvlPsCharString_t> cidCode_;
    cmnByteView current_;
};
