// The working memory and the work budget that the curve and stroke conversions of one page share.
#pragma once

#include <unordered_map>
#include <vector>

#include "geometry/xamlPathGen.h"
#include "geometry/xamlRoundTable.h"

class xamlGeomScratch {
public:
    // The circle polygon for a radius in device pixels. It stays valid until the next call.
    const xamlRoundTable_t& roundTable(float deviceRadius, uint32_t steps);

    // A few bytes of markup can ask for billions of points. Conversions earn an allowance in proportion to their
    // input and spend it on their output; spend() throws cmnException once the page is overdrawn.
    void earn(size_t points) { allowance_ += static_cast<int64_t>(points); }
    void spend(size_t points) {
        allowance_ -= static_cast<int64_t>(points);
        if (allowance_ < 0) {
            overdrawn();
        }
    }

    xamlPathGen output;                     // the result of the latest conversion
    std::vector<xamlGeomPoint_t> polyline;  // one flattened curve, or the far side of one stroked run

private:
    [[noreturn]] static void overdrawn();

    std::unordered_map<uint64_t, xamlRoundTable_t> roundTables_;
    int64_t allowance_ = 12'000'000;
};
