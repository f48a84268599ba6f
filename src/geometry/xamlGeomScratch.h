// The working memory and the points that the curve and stroke conversions of one page share.
#pragma once

#include <unordered_map>
#include <vector>

#include "common/cmnAllowance.h"
#include "geometry/xamlPathGen.h"
#include "geometry/xamlRoundTable.h"

class xamlGeomScratch {
public:
    explicit xamlGeomScratch(const cmnJobSize_t& job = {}) : points_(cmnLimits::kPoints, [job] { return job; }) {}

    // A figure's two records weigh as much as this many points.
    static constexpr size_t kFigureCost = 3;

    // The circle polygon for a radius in device pixels. It stays valid until the next call.
    const xamlRoundTable_t& roundTable(float deviceRadius, uint32_t steps);

    // A few bytes of markup can ask for billions of points, so conversions account for their output. Throws
    // cmnException once the page has too many.
    void addPoints(size_t count) {
        if (!points_.take(count)) {
            throwTooMany();
        }
    }

    xamlPathGen output;                     // the result of the latest conversion
    std::vector<xamlGeomPoint_t> polyline;  // one flattened curve, or the far side of one stroked run

private:
    [[noreturn]] static void throwTooMany();

    std::unordered_map<uint64_t, xamlRoundTable_t> roundTables_;
    cmnAllowance points_;
};
