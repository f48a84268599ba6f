// The working memory and the work budget that the curve and stroke conversions of one page share.
#pragma once

#include <unordered_map>
#include <vector>

#include "geometry/xamlPathGen.h"
#include "geometry/xamlRoundTable.h"

class xamlGeomScratch {
public:
    explicit xamlGeomScratch(uint64_t jobBytes = 0);

    // The circle polygon for a radius in device pixels. It stays valid until the next call.
    const xamlRoundTable_t& roundTable(float deviceRadius, uint32_t steps);

    // A few bytes of markup can ask for billions of points, so conversions spend an allowance on their output. It grows
    // with the size of the job. Throws cmnException once the page is overdrawn.
    void spend(size_t points) {
        if (points > allowance_) {
            overdrawn();
        }
        allowance_ -= points;
    }

    xamlPathGen output;                     // the result of the latest conversion
    std::vector<xamlGeomPoint_t> polyline;  // one flattened curve, or the far side of one stroked run

private:
    [[noreturn]] static void overdrawn();

    std::unordered_map<uint64_t, xamlRoundTable_t> roundTables_;
    uint64_t allowance_;
};
