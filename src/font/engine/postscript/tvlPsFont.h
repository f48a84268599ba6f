#pragma once

#include <string_view>

#include "font/engine/core/tvlFailure.h"
#include "font/engine/core/tvlFontRecord.h"
#include "font/engine/postscript/tvlPsOutline.h"
#include "font/sfnt/cmnCFFData.h"

struct tvlPsWidths_t {
    tvlPoint_t sideBearing;
    int32_t advance = 0;
};

// What fonts of charstrings share: hinting and scaling the glyph that a subclass draws.
class tvlPsFont_t : public tvlFontRecord_t {
public:
    tvlFontFormat outlineFormat() const final { return tvlFontFormat::PostScript; }
    cmnFlags<tvlFontStyle> style() const final { return dict().style; }
    tvlMetrics_t glyphMetrics() final;
    void makeGlyph(const tvlFontRequest_t& request, const tvlTransform_t& transform, tvlOutlineInfo_t& info) final;

protected:
    explicit tvlPsFont_t(const tvlFontRequest_t& request) : design_(request.designVector) {}

    const std::array<uint16_t, 4>& design() const { return design_; }
    // Whether the request asks for the instance of a multiple-master font that this record is.
    bool hasDesign(const tvlFontRequest_t& request, size_t axisCount) const;

    // Both for the current glyph.
    virtual const tvlPsFontDict_t& dict() const = 0;
    virtual tvlPsWidths_t draw(tvlPsOutline& outline) = 0;

private:
    tvlMetrics_t run(const tvlPsMatrix_t& matrix, const tvlBox_t& guard, cmnFlags<tvlFormatFlag> flags,
                     tvlOutline_t& result);

    std::array<uint16_t, 4> design_;
};

std::string_view tvlPsFontName(const tvlFontRequest_t& request);

tvlErr tvlPsStatusOf(cmnCFFFault fault);

// Runs code that uses the shared readers, and turns their exceptions into this driver's statuses.
template <class Call>
auto tvlPsGuarded(Call call) {
    try {
        return call();
    } catch (const cmnCFFError& error) {
        throw tvlFailure(tvlPsStatusOf(error.fault()));
    } catch (const cmnRangeError&) {
        throw tvlFailure(tvlErr::ShortCffData);
    }
}
