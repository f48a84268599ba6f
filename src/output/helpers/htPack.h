#pragma once

#include <cstddef>
#include <cstdint>

// Packs `count` levels, one a byte, into `bits` (1 to 4) bits each, the first in the highest bits. The rest of a last
// partial byte is zero.
void htPackRow(const uint8_t* levels, size_t count, unsigned bits, uint8_t* packed);
