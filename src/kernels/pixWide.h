// Private to the kernels: loops for processors with 32-byte vectors, chosen at run time. They give the same pixels as
// the plain loops, which serve every other processor and the ends of rows.
#pragma once

#include "kernels/pixSurface.h"

#ifdef __x86_64__
#define PIX_WIDE gnu::target("avx2,bmi,bmi2")
inline bool pixHasWideVectors() { return __builtin_cpu_supports("avx2") && __builtin_cpu_supports("bmi2"); }
#else
#define PIX_WIDE
inline bool pixHasWideVectors() { return false; }
#endif

template <class Fn>
[[PIX_WIDE, gnu::flatten]] void pixCompiledWide(const Fn& fn) {
    fn();
}

// Calls fn(), of which the compiler makes a second version with all that it calls.
template <class Fn>
void pixVectorised(const Fn& fn) {
    pixHasWideVectors() ? pixCompiledWide(fn) : fn();
}

// Each of these does as many whole blocks of columns as fit the width, from the left, and answers how many columns that
// was: none without wide vectors, or for a depth or a coverage that it does not know. The rest is the caller's.

// Write one pixel value, or the pixels of `source`, where a mask is set. Other pixels are rewritten as they are.
int32_t pixWideFill(pixRows_t target, ptrdiff_t pixelBytes, pixSize_t size, const pixCoverage_t& coverage,
                    const uint8_t* value);
int32_t pixWideCopy(pixRows_t target, ptrdiff_t pixelBytes, pixSize_t size, const pixCoverage_t& coverage,
                    pixConstRows_t source);
// Copies the first three bytes, or those reversed, of source pixels of 3 or 4 bytes. It spills into the next columns.
int32_t pixWideGather24(pixRows_t target, pixConstRows_t source, ptrdiff_t sourceBytes, pixSize_t size, bool reversed);
