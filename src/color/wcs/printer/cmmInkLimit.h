// Keeps the total of three colorants within a limit, in device units, without changing their proportions.
//
// A mixture that would pass the limit at full strength is scaled along a smooth curve that ends at the limit; the
// others stay as they are. A limit of 0 or less leaves no ink. Both functions clamp to 0..255 first.
#pragma once

#include <array>

#include "color/core/stages/cmmFunctor.h"

using cmmCmy_t = std::array<float, 3>;

inline constexpr double kCmmNoCmyLimit = 3 * 255;

cmmCmy_t cmmInkLimitCompress(double limit, cmmInput_t colorants);
// Undoes the compression. A total above the limit counts as the limit.
cmmCmy_t cmmInkLimitExpand(double limit, cmmInput_t colorants);
