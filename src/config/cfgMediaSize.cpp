/*
 * Answers two questions about standard papers from one constant table: the size behind a Print
 * Schema keyword, and the Windows paper code behind a size. Both lookups walk the same rows from
 * the top, and the first match wins. They don't invert each other, because several codes share a
 * size: "PRC5Envelope" is row 100 with 1100 x 2200, but that size answers code 27. The table never
 * changes, so the lookups can be called in any order.
 */
#include "config/cfgMediaSize.h"

#include <algorithm>
#include <cmath>

namespace {

// The code isn't stored in a row, it is the row's index, which the trailing numbers repeat.
// Adding, dropping or moving a row in the middle would shift the code of the rows after it, so
// codes without a paper here, such as 48 and 49, keep a row of zeros. An empty keyword hides a row
// from cfgMediaSizeNamed but not from cfgPaperCode: row 4 is how 4318 x 2794 gets its code.
// Rotated papers have rows of their own with the sides exchanged, as 9 and 77 do for A4.
constexpr cfgMediaSize_t kMediaSizes[] = {
    {u"", 0, 0},                                         // 0
    {u"NorthAmericaLetter", 2159, 2794},                 // 1
    {u"", 2159, 2794},                                   // 2
    {u"NorthAmericaTabloid", 2794, 4318},                // 3
    {u"", 4318, 2794},                                   // 4
    {u"NorthAmericaLegal", 2159, 3556},                  // 5
    {u"NorthAmericaStatement", 1397, 2159},              // 6
    {u"NorthAmericaExecutive", 1842, 2667},              // 7
    {u"ISOA3", 2970, 4200},                              // 8
    {u"ISOA4", 2100, 2970},                              // 9
    {u"", 2100, 2970},                                   // 10
    {u"ISOA5", 1480, 2100},                              // 11
    {u"JISB4", 2570, 3640},                              // 12
    {u"JISB5", 1820, 2570},                              // 13
    {u"OtherMetricFolio", 2159, 3302},                   // 14
    {u"NorthAmericaQuarto", 2150, 2750},                 // 15
    {u"NorthAmerica10x14", 2540, 3556},                  // 16
    {u"NorthAmerica11x17", 2794, 4318},                  // 17
    {u"NorthAmericaNote", 2159, 2794},                   // 18
    {u"NorthAmericaNumber9Envelope", 984, 2254},         // 19
    {u"NorthAmericaNumber10Envelope", 1048, 2413},       // 20
    {u"NorthAmericaNumber11Envelope", 1143, 2635},       // 21
    {u"NorthAmericaNumber12Envelope", 1207, 2794},       // 22
    {u"NorthAmericaNumber14Envelope", 1270, 2921},       // 23
    {u"NorthAmericaCSheet", 4318, 5588},                 // 24
    {u"NorthAmericaDSheet", 5588, 8636},                 // 25
    {u"NorthAmericaESheet", 8636, 11176},                // 26
    {u"ISODLEnvelope", 1100, 2200},                      // 27
    {u"ISOC5Envelope", 1620, 2290},                      // 28
    {u"ISOC3Envelope", 3240, 4580},                      // 29
    {u"ISOC4Envelope", 2290, 3240},                      // 30
    {u"ISOC6Envelope", 1140, 1620},                      // 31
    {u"ISOC6C5Envelope", 1140, 2290},                    // 32
    {u"ISOB4Envelope", 2500, 3530},                      // 33
    {u"ISOB5Envelope", 1760, 2500},                      // 34
    {u"", 1760, 1250},                                   // 35
    {u"OtherMetricItalianEnvelope", 1100, 2300},         // 36
    {u"NorthAmericaMonarchEnvelope", 984, 1905},         // 37
    {u"NorthAmericaPersonalEnvelope", 921, 1651},        // 38
    {u"", 3778, 2794},                                   // 39
    {u"NorthAmericaGermanStandardFanfold", 2159, 3048},  // 40
    {u"NorthAmericaGermanLegalFanfold", 2159, 3302},     // 41
    {u"ISOB4", 2500, 3530},                              // 42
    {u"JapanHagakiPostcard", 1000, 1480},                // 43
    {u"NorthAmerica9x11", 2286, 2794},                   // 44
    {u"NorthAmerica10x11", 2540, 2794},                  // 45
    {u"", 3810, 2794},                                   // 46
    {u"OtherMetricInviteEnvelope", 2200, 2200},          // 47
    {u"", 0, 0},                                         // 48
    {u"", 0, 0},                                         // 49
    {u"NorthAmericaLetterExtra", 2413, 3048},            // 50
    {u"NorthAmericaLegalExtra", 2413, 3810},             // 51
    {u"NorthAmericaTabloidExtra", 2969, 4572},           // 52
    {u"ISOA4Extra", 2355, 3223},                         // 53
    {u"", 2159, 2794},                                   // 54
    {u"", 2100, 2970},                                   // 55
    {u"", 2413, 3048},                                   // 56
    {u"NorthAmericaSuperA", 2270, 3560},                 // 57
    {u"NorthAmericaSuperB", 3050, 4870},                 // 58
    {u"NorthAmericaLetterPlus", 2159, 3223},             // 59
    {u"OtherMetricA4Plus", 2100, 3300},                  // 60
    {u"", 1480, 2100},                                   // 61
    {u"", 1820, 2570},                                   // 62
    {u"ISOA3Extra", 3220, 4450},                         // 63
    {u"ISOA5Extra", 1740, 2350},                         // 64
    {u"ISOB5Extra", 2010, 2760},                         // 65
    {u"ISOA2", 4200, 5940},                              // 66
    {u"", 2970, 4200},                                   // 67
    {u"", 3220, 4450},                                   // 68
    {u"JapanDoubleHagakiPostcard", 2000, 1480},          // 69
    {u"ISOA6", 1050, 1480},                              // 70
    {u"JapanKaku2Envelope", 2400, 3320},                 // 71
    {u"JapanKaku3Envelope", 2160, 2770},                 // 72
    {u"JapanChou3Envelope", 1200, 2350},                 // 73
    {u"JapanChou4Envelope", 900, 2050},                  // 74
    {u"NorthAmericaLetterRotated", 2794, 2159},          // 75
    {u"ISOA3Rotated", 4200, 2970},                       // 76
    {u"ISOA4Rotated", 2970, 2100},                       // 77
    {u"ISOA5Rotated", 2100, 1480},                       // 78
    {u"JISB4Rotated", 3640, 2570},                       // 79
    {u"JISB5Rotated", 2570, 1820},                       // 80
    {u"JapanHagakiPostcardRotated", 1480, 1000},         // 81
    {u"", 1480, 2000},                                   // 82
    {u"ISOA6Rotated", 1480, 1050},                       // 83
    {u"JapanKaku2EnvelopeRotated", 3320, 2400},          // 84
    {u"JapanKaku3EnvelopeRotated", 2770, 2160},          // 85
    {u"JapanChou3EnvelopeRotated", 2350, 1200},          // 86
    {u"JapanChou4EnvelopeRotated", 2050, 900},           // 87
    {u"JISB6", 1280, 1820},                              // 88
    {u"JISB6Rotated", 1820, 1280},                       // 89
    {u"", 3048, 2794},                                   // 90
    {u"JapanYou4Envelope", 1050, 2350},                  // 91
    {u"JapanYou4EnvelopeRotated", 2350, 1050},           // 92
    {u"PRC16K", 1460, 2150},                             // 93
    {u"PRC32K", 970, 1510},                              // 94
    {u"PRC32KBig", 970, 1510},                           // 95
    {u"PRC1Envelope", 1020, 1650},                       // 96
    {u"PRC2Envelope", 1020, 1760},                       // 97
    {u"PRC3Envelope", 1250, 1760},                       // 98
    {u"PRC4Envelope", 1100, 2080},                       // 99
    {u"PRC5Envelope", 1100, 2200},                       // 100
    {u"PRC6Envelope", 1200, 2300},                       // 101
    {u"PRC7Envelope", 1600, 2300},                       // 102
    {u"PRC8Envelope", 1200, 3090},                       // 103
    {u"PRC9Envelope", 2290, 3240},                       // 104
    {u"PRC10Envelope", 3240, 4580},                      // 105
    {u"PRC16KRotated", 2150, 1460},                      // 106
    {u"PRC32KRotated", 1510, 970},                       // 107
    {u"PRC32KBigRotated", 1510, 970},                    // 108
    {u"PRC1EnvelopeRotated", 1650, 1020},                // 109
    {u"PRC2EnvelopeRotated", 1760, 1020},                // 110
    {u"PRC3EnvelopeRotated", 1760, 1250},                // 111
    {u"PRC4EnvelopeRotated", 2080, 1100},                // 112
    {u"PRC5EnvelopeRotated", 2200, 1100},                // 113
    {u"PRC6EnvelopeRotated", 2300, 1200},                // 114
    {u"PRC7EnvelopeRotated", 2300, 1600},                // 115
    {u"PRC8EnvelopeRotated", 3090, 1200},                // 116
    {u"PRC9EnvelopeRotated", 3240, 2290},                // 117
    {u"PRC10EnvelopeRotated", 4580, 3240},               // 118
    {u"", 0, 0},                                         // 119
};

}  // namespace

// The pointer leads into the constant table, so it stays valid for the whole run and the caller
// must not free it. The keyword has to equal a row's in full: "ISOA4" gives row 9 with 2100 x
// 2970, while "ISOA" gives null.
const cfgMediaSize_t* cfgMediaSizeNamed(cmnStringView keyword) {
    // The projection compares just the keyword of a row. Without a match the result is the end of
    // the array, which must not be dereferenced.
    const auto* row = std::ranges::find(kMediaSizes, keyword, &cfgMediaSize_t::keyword);
    // The empty keyword needs its own test, because the search does find it, in row 0, and the
    // caller would get a paper of 0 x 0 instead of null.
    return keyword.empty() || row == std::end(kMediaSizes) ? nullptr : row;
}

// Width and height are compared as given, not exchanged: 2100 x 2970 is code 9 and 2970 x 2100 is
// code 77. Lengths in other units must be converted first, as 8.5 inches to 2159.
std::optional<uint32_t> cfgPaperCode(float width, float height) {
    // Going upwards makes the lowest code win where rows share a size: 2100 x 2970 stops at 9 and
    // doesn't get to 10 or 55. Row 0 takes part too, so a size of 0 x 0 answers code 0, not an
    // empty result.
    for (uint32_t code = 0; code < std::size(kMediaSizes); ++code) {
        // Both sides must be off by less than the tolerance, which lets rounded sizes still match:
        // 8.27 inches is 2100.58 and passes for 2100. The bound itself is outside, so with a
        // height of 2970 a width of 2104 matches row 9 and 2105 doesn't.
        if (std::abs(float(kMediaSizes[code].width) - width) < kCfgPaperTolerance &&
            std::abs(float(kMediaSizes[code].height) - height) < kCfgPaperTolerance) {
            return code;
        }
    }
    // No standard paper; cfgUPDF2::_border then skips the paper offsets and takes the border of
    // its base class.
    return std::nullopt;
}
