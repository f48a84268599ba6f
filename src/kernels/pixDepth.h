// Private to the kernels: the two sample widths of alpha arithmetic.
#pragma once

#include <cstdint>

#include "common/cmnMath.h"

struct pixDepth8 {
    using Sample = uint8_t;
    static constexpr uint32_t kMax = 255;

    static uint32_t scale(uint32_t value, uint32_t factor) { return pixDiv255(value * factor); }
};

// An scRGB sample is scaled less its offset. Below the offset that difference wraps, and the low 16 bits of the result
// come out at most one above the signed product's; printed pixels depend on exactly this.
struct pixDepth16 {
    using Sample = uint16_t;
    static constexpr uint32_t kMax = 65535;

    static uint32_t scale(uint32_t value, uint32_t factor) { return pixDiv65535(value * factor); }
};
