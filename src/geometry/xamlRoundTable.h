// The polygon of a circle, from which strokes take their round joins and caps without any trigonometry.
#pragma once

#include <vector>

#include "geometry/xamlGeomData.h"

class xamlRoundTable_t {
public:
    // Fine enough for a circle of `radius` device pixels at the curve granularity `steps`.
    xamlRoundTable_t(uint32_t radius, uint32_t steps);

    // Appends the corners of the circle about `center` that lie strictly between the unit vectors `from` and `to`,
    // turning through falling angles. The turn is at most a half circle.
    void appendBetween(std::vector<xamlGeomPoint_t>& out, const cmnPoint_t& center, float radius,
                       const cmnPoint_t& from, const cmnPoint_t& to) const;

private:
    struct Entry {
        cmnPoint_t unit;
        float order;  // rises with the angle
    };
    std::vector<Entry> entries_;  // by falling angle, ending with (1, 0)
};
