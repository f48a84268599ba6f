#pragma once

#include <cstdint>
#include <span>

#include "common/cmnString.h"

inline constexpr size_t kGphFamilyNameLength = 28;
inline constexpr uint32_t kGphNameTableSize = 308;

// Gives a face a new 'name' table that calls it `family`, of kGphFamilyNameLength characters. The font file is the
// first `fileSize` bytes of `block`, and the table goes behind it, at `tableOffset`. Throws cmnRangeError when the
// face's directory or its 'head' table lies outside the file.
void gphFontRename(std::span<uint8_t> block, size_t fileSize, uint32_t directoryOffset, uint32_t tableOffset,
                   cmnStringView family);
