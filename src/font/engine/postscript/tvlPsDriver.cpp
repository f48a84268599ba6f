/*
 * Chooses the font class by the data's first bytes: what looks like CFF is opened under the
 * requested name, everything else as Type 1.
 */
#include "font/engine/postscript/tvlPsDriver.h"

#include "font/engine/postscript/cff/tvlPsCffFont.h"
#include "font/engine/postscript/type1/tvlPsType1Font.h"

std::unique_ptr<tvlFontRecord_t> tvlPsOpen(const tvlFontRequest_t& request, tvlPool& pool) {
    const cmnByteView data(request.fontData, request.fontLength);
    tvlRequire(data.data() && !data.empty(), tvlErr::BadCharString);
    if (tvlPsLooksLikeCff(data)) {
        return tvlPsOpenCff(data, tvlPsFontName(request), request, pool);
    }
    return std::make_unique<tvlPsType1Font>(data, request, pool);
}
