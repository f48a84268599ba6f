#pragma once

#include <cstdint>
#include <optional>

#include "font/engine/postscript/tvlPsFontDict.h"
#include "font/sfnt/cmnType2.h"

// The INDEXes that the fonts of a set share.
struct tvlPsCffFontSet_t {
    explicit tvlPsCffFontSet_t(cmnByteView data);

    cmnByteView data;
    cmnCFFIndex_t names, topDicts, strings, globalSubrs;
};

// A Top DICT or a Font DICT with its Private DICT. Offsets count from the start of the font set.
struct tvlPsCffDict_t : tvlPsFontDict_t {
    uint32_t charset = 0;
    uint32_t encoding = 0;
    cmnCFFIndex_t charStrings, localSubrs;
    int32_t defaultWidth = 0;
    int32_t nominalWidth = 0;
    bool hasType2CharStrings = true;
    bool isEncrypted = false;
    bool isFixedPitch = false;
    size_t axisCount = 0;

    bool isCidKeyed = false;
    uint32_t fdArray = 0;
    std::optional<cmnCFFFdSelect> fdSelect;
};

// Reads one DICT and those that it refers to into `dict`. For a multiple-master font it also sets up the registers,
// for the requested design where the font can give it and for its default design otherwise.
void tvlPsParseDict(const tvlPsCffFontSet_t& fontSet, cmnByteView data, const std::array<uint16_t, 4>& design,
                    cmnType2Registers_t& registers, tvlPsCffDict_t& dict);
