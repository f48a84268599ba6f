#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "font/engine/postscript/tvlPsFontDict.h"
#include "font/engine/postscript/type1/tvlPsReader.h"
#include "font/engine/postscript/type1/tvlPsType1CharString.h"

// Where a CID-keyed font keeps its charstrings and subroutines, within the data after StartData.
struct tvlPsCidData_t {
    cmnByteView data;
    uint32_t cidCount = 0;
    uint32_t mapOffset = 0;
    uint32_t fdBytes = 0;
    uint32_t gdBytes = 0;
    uint32_t subrCount = 0;
    uint32_t subrMapOffset = 0;
    uint32_t sdBytes = 0;
};

// A Type 1 program, read up to its first charstring. A CID-keyed font has the Private dictionary of its first FD.
struct tvlPsType1Dict_t : tvlPsFontDict_t {
    int32_t lenIV = 4;
    std::optional<std::vector<tvlPsCharString_t>> subrs;
    tvlPool::Block subrsBlock;

    std::optional<tvlPsReader> charStrings;  // At the first entry.
    size_t charStringCapacity = 0;
    std::optional<tvlPsCidData_t> cid;

    // Of a multiple-master font, for the requested design where the font covers it.
    size_t axisCount = 0;
    std::vector<double> weights;
};

tvlPsType1Dict_t tvlPsParseFont(cmnByteView data, const std::array<uint16_t, 4>& design, tvlPool& pool);

// The length, the name that reads binary data, and the data, as Subrs and CharStrings have them.
struct tvlPsBinaryEntry_t {
    tvlPsCharString_t charString;
    bool hasEndName;
};
tvlPsBinaryEntry_t tvlPsReadBinaryEntry(tvlPsReader& reader, tvlPool& pool, tvlErr malformed, tvlErr noMemory);
