#pragma once

#include "kernels/pixSurface.h"

// Turns a plane of 1, 2, 4, 8, 16, 24, 32 or 48 bits per pixel clockwise by a multiple of 90 degrees, then mirrors the
// result left to right and writes it bottom-up as asked. Any other angle or depth changes nothing.
//
// Of the destination only bits and stride are read: it has the source's depth and the turned size, and does not overlap
// the source. Its packed rows must be padded to 32 bits, because they are written in whole units whose pixels past the
// row's end are 0: 8 pixels for a quarter turn, and a byte (1 bit) or a word (2 and 4 bits) for a half turn. A plain
// copy takes the source's last byte as it is.
void rotatePlane(const pixSurface_t& destination, const pixSurface_t& source, uint32_t angle, bool mirror = false,
                 bool flip = false);
