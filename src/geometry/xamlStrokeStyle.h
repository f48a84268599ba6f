// How a path is stroked, apart from its brush.
#pragma once

#include <cstdint>
#include <vector>

enum class xamlLineCap : uint8_t { Flat = 0, Round = 1, Square = 2, Triangle = 3 };
enum class xamlLineJoin : uint8_t { Miter = 0, Bevel = 1, Round = 2 };

struct xamlStrokeStyle_t {
    float dashOffset = 0;
    float miterLimit = 10;
    float thickness = 1;
    xamlLineCap dashCap = xamlLineCap::Flat;
    xamlLineCap endCap = xamlLineCap::Flat;
    xamlLineCap startCap = xamlLineCap::Flat;
    xamlLineJoin lineJoin = xamlLineJoin::Miter;
    std::vector<float> dashes;  // dash and gap lengths in turn, in units of the thickness; empty for a solid stroke

    bool operator==(const xamlStrokeStyle_t&) const = default;
};
