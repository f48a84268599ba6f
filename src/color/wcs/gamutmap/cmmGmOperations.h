// The operations of the gamut-mapping language that are plain functions of their operands.
//
// They work on real values: (L or J, a, b), (L or J, C, h in degrees), or XYZ with the white near 1. As a truth
// value 0 is true, so that a comparison can index "Select".
#pragma once

#include <string_view>

#include "color/core/stages/cmmFunctor.h"

// As a count of an operation: the "XDim" of its element.
inline constexpr unsigned kCmmGmXDim = 0xffff;

struct cmmGmFunctorDef_t {
    std::string_view name;
    unsigned inputs;
    unsigned outputs;
    unsigned leastOperands;
    // The spans do not overlap.
    void (*evaluate)(cmmInput_t in, cmmOutput_t out);
};

// Null for an unknown name, and for "Split", "Call", "Value", "Watch" and "Curve", which depend on their element.
const cmmGmFunctorDef_t* cmmGmFunctorFind(std::string_view name);

// Between real values and the module's Lab or Jab encoding; only decoding clamps. Both may convert in place.
void cmmGmLabEncode(const float* in, float* out);
void cmmGmLabDecode(const float* in, float* out);
