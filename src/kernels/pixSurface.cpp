/*
 * Keeps palette colours as finished pixels packed end to end in one byte table, filling it through
 * the same bounded copy that later changes use.
 */
#include "kernels/pixSurface.h"

#include <cstring>

pixPalette_t::pixPalette_t(size_t pixelBytes, const void* black)
    : pixelBytes_(pixelBytes), entries_(kEntryCount * pixelBytes) {
    for (size_t index = 0; black && index < kEntryCount; ++index) {
        set(index, black);
    }
}

void pixPalette_t::set(size_t index, const void* pixel) {
    if (index < kEntryCount && pixelBytes_ != 0) {
        std::memcpy(entries_.data() + index * pixelBytes_, pixel, pixelBytes_);
    }
}
