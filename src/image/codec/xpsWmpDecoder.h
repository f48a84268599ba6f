#pragma once

#include <cstdint>
#include <span>

// jxrlib's decoder in plain types. The library's header defines macros and COM types that clash with the standard
// library's and the platform layer's, so only this function's source includes it.

struct xpsWmpStart_t {
    uint64_t memory;  // about as much as the library takes from the first row on
    bool storesAlpha;
};

inline constexpr int32_t kWmpBandRows = 16;  // as many rows are decoded at once

// For a palChild, because the library does not survive damaged data. It sends an xpsWmpStart_t and then the pixels, row
// after row, or ends early when the file contradicts itself or has no pixels of that size.
void xpsWmpSend(std::span<const uint8_t> file, uint32_t bitsPerPixel);
