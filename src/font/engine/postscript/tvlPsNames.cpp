/*
 * Answers lookups among the predefined strings, encodings and charsets of the Compact Font Format.
 * A string's SID is its index in the string table, so names and characters are found by scanning
 * that table, and encodings and charsets hold only ranges of SIDs. An encoding leads from a code
 * to a SID, and a charset from a SID to a glyph number. The tables are constant, so the lookups
 * share no changing state and can be called in any order. Those that search return 0 when they
 * find nothing.
 */
#include "font/engine/postscript/tvlPsNames.h"

#include <algorithm>
#include <span>

namespace {

// An entry's place in the table is its SID, so entries must not be moved, added or removed. A
// character of 0 marks a string that has no Unicode character here, such as the small capitals,
// the old-style digits and the weight names at the end.
struct StandardString {
    const char* name;
    char16_t character = 0;
};

// clang-format off
constexpr StandardString kStandardStrings[] = {
    {".notdef"}, {"space", 0x0020}, {"exclam", 0x0021}, {"quotedbl", 0x0022}, {"numbersign", 0x0023},
    {"dollar", 0x0024}, {"percent", 0x0025}, {"ampersand", 0x0026}, {"quoteright", 0x2019}, {"parenleft", 0x0028},
    {"parenright", 0x0029}, {"asterisk", 0x002A}, {"plus", 0x002B}, {"comma", 0x002C}, {"hyphen", 0x002D},
    {"period", 0x002E}, {"slash", 0x002F}, {"zero", 0x0030}, {"one", 0x0031}, {"two", 0x0032}, {"three", 0x0033},
    {"four", 0x0034}, {"five", 0x0035}, {"six", 0x0036}, {"seven", 0x0037}, {"eight", 0x0038}, {"nine", 0x0039},
    {"colon", 0x003A}, {"semicolon", 0x003B}, {"less", 0x003C}, {"equal", 0x003D}, {"greater", 0x003E},
    {"question", 0x003F}, {"at", 0x0040}, {"A", 0x0041}, {"B", 0x0042}, {"C", 0x0043}, {"D", 0x0044}, {"E", 0x0045},
    {"F", 0x0046}, {"G", 0x0047}, {"H", 0x0048}, {"I", 0x0049}, {"J", 0x004A}, {"K", 0x004B}, {"L", 0x004C},
    {"M", 0x004D}, {"N", 0x004E}, {"O", 0x004F}, {"P", 0x0050}, {"Q", 0x0051}, {"R", 0x0052}, {"S", 0x0053},
    {"T", 0x0054}, {"U", 0x0055}, {"V", 0x0056}, {"W", 0x0057}, {"X", 0x0058}, {"Y", 0x0059}, {"Z", 0x005A},
    {"bracketleft", 0x005B}, {"backslash", 0x005C}, {"bracketright", 0x005D}, {"asciicircum", 0x005E},
    {"underscore", 0x005F}, {"quoteleft", 0x2018}, {"a", 0x0061}, {"b", 0x0062}, {"c", 0x0063}, {"d", 0x0064},
    {"e", 0x0065}, {"f", 0x0066}, {"g", 0x0067}, {"h", 0x0068}, {"i", 0x0069}, {"j", 0x006A}, {"k", 0x006B},
    {"l", 0x006C}, {"m", 0x006D}, {"n", 0x006E}, {"o", 0x006F}, {"p", 0x0070}, {"q", 0x0071}, {"r", 0x0072},
    {"s", 0x0073}, {"t", 0x0074}, {"u", 0x0075}, {"v", 0x0076}, {"w", 0x0077}, {"x", 0x0078}, {"y", 0x0079},
    {"z", 0x007A}, {"braceleft", 0x007B}, {"bar", 0x007C}, {"braceright", 0x007D}, {"asciitilde", 0x007E},
    {"exclamdown", 0x00A1}, {"cent", 0x00A2}, {"sterling", 0x00A3}, {"fraction", 0x2044}, {"yen", 0x00A5},
    {"florin", 0x0192}, {"section", 0x00A7}, {"currency", 0x00A4}, {"quotesingle", 0x0027}, {"quotedblleft", 0x201C},
    {"guillemotleft", 0x00AB}, {"guilsinglleft", 0x2039}, {"guilsinglright", 0x203A}, {"fi", 0xFB01}, {"fl", 0xFB02},
    {"endash", 0x2013}, {"dagger", 0x2020}, {"daggerdbl", 0x2021}, {"periodcentered", 0x00B7}, {"paragraph", 0x00B6},
    {"bullet", 0x2022}, {"quotesinglbase", 0x201A}, {"quotedblbase", 0x201E}, {"quotedblright", 0x201D},
    {"guillemotright", 0x00BB}, {"ellipsis", 0x2026}, {"perthousand", 0x2030}, {"questiondown", 0x00BF},
    {"grave", 0x0060}, {"acute", 0x00B4}, {"circumflex", 0x02C6}, {"tilde", 0x02DC}, {"macron", 0x00AF},
    {"breve", 0x02D8}, {"dotaccent", 0x02D9}, {"dieresis", 0x00A8}, {"ring", 0x02DA}, {"cedilla", 0x00B8},
    {"hungarumlaut", 0x02DD}, {"ogonek", 0x02DB}, {"caron", 0x02C7}, {"emdash", 0x2014}, {"AE", 0x00C6},
    {"ordfeminine", 0x00AA}, {"Lslash", 0x0141}, {"Oslash", 0x00D8}, {"OE", 0x0152}, {"ordmasculine", 0x00BA},
    {"ae", 0x00E6}, {"dotlessi", 0x0131}, {"lslash", 0x0142}, {"oslash", 0x00F8}, {"oe", 0x0153},
    {"germandbls", 0x00DF}, {"onesuperior", 0x00B9}, {"logicalnot", 0x00AC}, {"mu", 0x00B5}, {"trademark", 0x2122},
    {"Eth", 0x00D0}, {"onehalf", 0x00BD}, {"plusminus", 0x00B1}, {"Thorn", 0x00DE}, {"onequarter", 0x00BC},
    {"divide", 0x00F7}, {"brokenbar", 0x00A6}, {"degree", 0x00B0}, {"thorn", 0x00FE}, {"threequarters", 0x00BE},
    {"twosuperior", 0x00B2}, {"registered", 0x00AE}, {"minus", 0x2212}, {"eth", 0x00F0}, {"multiply", 0x00D7},
    {"threesuperior", 0x00B3}, {"copyright", 0x00A9}, {"Aacute", 0x00C1}, {"Acircumflex", 0x00C2},
    {"Adieresis", 0x00C4}, {"Agrave", 0x00C0}, {"Aring", 0x00C5}, {"Atilde", 0x00C3}, {"Ccedilla", 0x00C7},
    {"Eacute", 0x00C9}, {"Ecircumflex", 0x00CA}, {"Edieresis", 0x00CB}, {"Egrave", 0x00C8}, {"Iacute", 0x00CD},
    {"Icircumflex", 0x00CE}, {"Idieresis", 0x00CF}, {"Igrave", 0x00CC}, {"Ntilde", 0x00D1}, {"Oacute", 0x00D3},
    {"Ocircumflex", 0x00D4}, {"Odieresis", 0x00D6}, {"Ograve", 0x00D2}, {"Otilde", 0x00D5}, {"Scaron", 0x0160},
    {"Uacute", 0x00DA}, {"Ucircumflex", 0x00DB}, {"Udieresis", 0x00DC}, {"Ugrave", 0x00D9}, {"Yacute", 0x00DD},
    {"Ydieresis", 0x0178}, {"Zcaron", 0x017D}, {"aacute", 0x00E1}, {"acircumflex", 0x00E2}, {"adieresis", 0x00E4},
    {"agrave", 0x00E0}, {"aring", 0x00E5}, {"atilde", 0x00E3}, {"ccedilla", 0x00E7}, {"eacute", 0x00E9},
    {"ecircumflex", 0x00EA}, {"edieresis", 0x00EB}, {"egrave", 0x00E8}, {"iacute", 0x00ED}, {"icircumflex", 0x00EE},
    {"idieresis", 0x00EF}, {"igrave", 0x00EC}, {"ntilde", 0x00F1}, {"oacute", 0x00F3}, {"ocircumflex", 0x00F4},
    {"odieresis", 0x00F6}, {"ograve", 0x00F2}, {"otilde", 0x00F5}, {"scaron", 0x0161}, {"uacute", 0x00FA},
    {"ucircumflex", 0x00FB}, {"udieresis", 0x00FC}, {"ugrave", 0x00F9}, {"yacute", 0x00FD}, {"ydieresis", 0x00FF},
    {"zcaron", 0x017E}, {"exclamsmall"}, {"Hungarumlautsmall"}, {"dollaroldstyle"}, {"dollarsuperior"},
    {"ampersandsmall"}, {"Acutesmall"}, {"parenleftsuperior", 0x207D}, {"parenrightsuperior", 0x207E},
    {"twodotenleader", 0x2025}, {"onedotenleader", 0x2024}, {"zerooldstyle"}, {"oneoldstyle"}, {"twooldstyle"},
    {"threeoldstyle"}, {"fouroldstyle"}, {"fiveoldstyle"}, {"sixoldstyle"}, {"sevenoldstyle"}, {"eightoldstyle"},
    {"nineoldstyle"}, {"commasuperior"}, {"threequartersemdash"}, {"periodsuperior"}, {"questionsmall"}, {"asuperior"},
    {"bsuperior"}, {"centsuperior"}, {"dsuperior"}, {"esuperior"}, {"isuperior"}, {"lsuperior"}, {"msuperior"},
    {"nsuperior", 0x207F}, {"osuperior"}, {"rsuperior"}, {"ssuperior"}, {"tsuperior"}, {"ff", 0xFB00}, {"ffi", 0xFB03},
    {"ffl", 0xFB04}, {"parenleftinferior", 0x208D}, {"parenrightinferior", 0x208E}, {"Circumflexsmall"},
    {"hyphensuperior"}, {"Gravesmall"}, {"Asmall"}, {"Bsmall"}, {"Csmall"}, {"Dsmall"}, {"Esmall"}, {"Fsmall"},
    {"Gsmall"}, {"Hsmall"}, {"Ismall"}, {"Jsmall"}, {"Ksmall"}, {"Lsmall"}, {"Msmall"}, {"Nsmall"}, {"Osmall"},
    {"Psmall"}, {"Qsmall"}, {"Rsmall"}, {"Ssmall"}, {"Tsmall"}, {"Usmall"}, {"Vsmall"}, {"Wsmall"}, {"Xsmall"},
    {"Ysmall"}, {"Zsmall"}, {"colonmonetary", 0x20A1}, {"onefitted"}, {"rupiah"}, {"Tildesmall"}, {"exclamdownsmall"},
    {"centoldstyle"}, {"Lslashsmall"}, {"Scaronsmall"}, {"Zcaronsmall"}, {"Dieresissmall"}, {"Brevesmall"},
    {"Caronsmall"}, {"Dotaccentsmall"}, {"Macronsmall"}, {"figuredash", 0x2012}, {"hypheninferior"}, {"Ogoneksmall"},
    {"Ringsmall"}, {"Cedillasmall"}, {"questiondownsmall"}, {"oneeighth", 0x215B}, {"threeeighths", 0x215C},
    {"fiveeighths", 0x215D}, {"seveneighths", 0x215E}, {"onethird", 0x2153}, {"twothirds", 0x2154},
    {"zerosuperior", 0x2070}, {"foursuperior", 0x2074}, {"fivesuperior", 0x2075}, {"sixsuperior", 0x2076},
    {"sevensuperior", 0x2077}, {"eightsuperior", 0x2078}, {"ninesuperior", 0x2079}, {"zeroinferior", 0x2080},
    {"oneinferior", 0x2081}, {"twoinferior", 0x2082}, {"threeinferior", 0x2083}, {"fourinferior", 0x2084},
    {"fiveinferior", 0x2085}, {"sixinferior", 0x2086}, {"seveninferior", 0x2087}, {"eightinferior", 0x2088},
    {"nineinferior", 0x2089}, {"centinferior"}, {"dollarinferior"}, {"periodinferior"}, {"commainferior"},
    {"Agravesmall"}, {"Aacutesmall"}, {"Acircumflexsmall"}, {"Atildesmall"}, {"Adieresissmall"}, {"Aringsmall"},
    {"AEsmall"}, {"Ccedillasmall"}, {"Egravesmall"}, {"Eacutesmall"}, {"Ecircumflexsmall"}, {"Edieresissmall"},
    {"Igravesmall"}, {"Iacutesmall"}, {"Icircumflexsmall"}, {"Idieresissmall"}, {"Ethsmall"}, {"Ntildesmall"},
    {"Ogravesmall"}, {"Oacutesmall"}, {"Ocircumflexsmall"}, {"Otildesmall"}, {"Odieresissmall"}, {"OEsmall"},
    {"Oslashsmall"}, {"Ugravesmall"}, {"Uacutesmall"}, {"Ucircumflexsmall"}, {"Udieresissmall"}, {"Yacutesmall"},
    {"Thornsmall"}, {"Ydieresissmall"}, {"001.000"}, {"001.001"}, {"001.002"}, {"001.003"}, {"Black"}, {"Bold"},
    {"Book"}, {"Light"}, {"Medium"}, {"Regular"}, {"Roman"}, {"Semibold"},
};
// clang-format on
static_assert(std::size(kStandardStrings) == kTvlPsStandardStringCount);

// Consecutive codes that have consecutive SIDs.
struct CodeRange {
    // Both ends belong to the range, and sid is that of the first code. {161, 175, 96} gives code
    // 163 the SID 96 + 2 = 98, which is "sterling".
    uint8_t first, last;
    uint16_t sid;
};

// Codes in the gaps, such as 127 to 160, have no glyph. Code 39 gives SID 8, "quoteright", and
// code 96 gives SID 65, "quoteleft", which is why those two names carry the curly quotes U+2019
// and U+2018 in the string table.
constexpr CodeRange kStandardEncoding[] = {
    {32, 126, 1},    {161, 175, 96},  {177, 180, 111}, {182, 189, 115}, {191, 191, 123},
    {193, 200, 124}, {202, 203, 132}, {205, 208, 134}, {225, 225, 138}, {227, 227, 139},
    {232, 235, 140}, {241, 241, 144}, {245, 245, 145}, {248, 251, 146},
};

// Code 48 gives SID 239, "zerooldstyle", where the standard encoding has the plain "zero".
// Punctuation that both encodings share keeps its low SID: code 44 is SID 13, "comma", in both.
constexpr CodeRange kExpertEncoding[] = {
    {32, 32, 1},     {33, 34, 229},   {36, 43, 231},   {44, 46, 13},    {47, 47, 99},    {48, 57, 239},
    {58, 59, 27},    {60, 63, 249},   {65, 69, 253},   {73, 73, 258},   {76, 79, 259},   {82, 84, 263},
    {86, 86, 266},   {87, 88, 109},   {89, 91, 267},   {93, 126, 270},  {161, 163, 304}, {166, 170, 307},
    {172, 172, 312}, {175, 175, 313}, {178, 179, 314}, {182, 184, 316}, {188, 188, 158}, {189, 189, 155},
    {190, 190, 163}, {191, 197, 319}, {200, 200, 326}, {201, 201, 150}, {202, 202, 164}, {203, 203, 169},
    {204, 255, 327},
};

// The SIDs of consecutive glyphs, from glyph 1.
struct SidRange {
    // Both ends belong to the range. There is no glyph number, because it follows from the lengths
    // of the ranges before.
    uint16_t first, last;
};

// Glyph numbers and SIDs are the same in this charset, up to 228.
constexpr SidRange kIsoAdobeCharset[] = {{1, 228}};

// The order of the ranges is the order of the glyphs, so they must not be sorted by SID. Their
// lengths add up to 165, which makes 165 the last glyph.
constexpr SidRange kExpertCharset[] = {
    {1, 1},     {229, 238}, {13, 15},   {99, 99},   {239, 248}, {27, 28},   {249, 266}, {109, 110}, {267, 318},
    {158, 158}, {155, 155}, {163, 163}, {319, 326}, {150, 150}, {164, 164}, {169, 169}, {327, 378},
};

// As above, the order counts. The lengths add up to 86, so the last glyph is 86, with SID 346.
constexpr SidRange kExpertSubsetCharset[] = {
    {1, 1},     {231, 232}, {235, 238}, {13, 15},   {99, 99},   {239, 248}, {27, 28},   {249, 251},
    {253, 266}, {109, 110}, {267, 270}, {272, 272}, {300, 302}, {305, 305}, {314, 315}, {158, 158},
    {155, 155}, {163, 163}, {320, 326}, {150, 150}, {164, 164}, {169, 169}, {327, 346},
};

// Codes above 255 are allowed: they lie in no range and give 0, like the codes in the gaps.
uint16_t encode(std::span<const CodeRange> ranges, uint32_t code) {
    const auto range = std::ranges::find_if(ranges, [&](CodeRange r) { return code >= r.first && code <= r.last; });
    // In the standard encoding code 65 lies in {32, 126, 1} and gives 1 + 65 - 32 = 34, the SID of
    // "A".
    return range != ranges.end() ? uint16_t(range->sid + code - range->first) : 0;
}

// The scan runs from SID 0 upwards and stops at the first match, so the lowest SID wins if several
// entries match.
template <class Match>
uint16_t findString(Match match) {
    const auto* found = std::ranges::find_if(kStandardStrings, match);
    // The distance from the start of the table is the SID. It fits 16 bits, as the table has 391
    // entries.
    return found != std::end(kStandardStrings) ? uint16_t(found - kStandardStrings) : 0;
}

}  // namespace

// The index is not checked, so the caller must keep to the limit. A font's own strings, which are
// numbered from 391 on, have to be looked up elsewhere. The view points to a literal and stays
// valid.
std::string_view tvlPsStandardString(uint32_t sid) { return kStandardStrings[sid].name; }

// The match is exact and minds case: "AE" and "ae" are different strings. A result of 0 means
// either that the name is unknown or that it is ".notdef". Strings that name no glyph are found
// too; "Bold" gives 384.
uint16_t tvlPsFindStdName(std::string_view name) {
    return findString([&](const StandardString& string) { return string.name == name; });
}

// U+0041 gives 34, the SID of "A". Characters beyond U+FFFF match nothing, because the table holds
// 16-bit values.
uint16_t tvlPsFindCodeIndex(uint32_t character) {
    // Character 0 equals the mark for "no character" in many entries, but ".notdef" comes first,
    // so the result is still 0.
    return findString([&](const StandardString& string) { return string.character == character; });
}

uint16_t tvlPsStandardEncoding(uint32_t code) { return encode(kStandardEncoding, code); }
uint16_t tvlPsExpertEncoding(uint32_t code) { return encode(kExpertEncoding, code); }

// The charset must be below kTvlPsPredefinedCharsetCount, as it is used as an index unchecked.
uint32_t tvlPsPredefinedGlyph(uint32_t charset, uint32_t sid) {
    // The order here gives the charsets their numbers.
    static constexpr std::span<const SidRange> kCharsets[] = {kIsoAdobeCharset, kExpertCharset, kExpertSubsetCharset};
    // The number of the first glyph in the range at hand. It starts at 1 because glyph 0 is
    // ".notdef", which the ranges leave out.
    uint32_t glyph = 1;
    for (const SidRange range : kCharsets[charset]) {
        if (sid >= range.first && sid <= range.last) {
            // For SID 14 in the Expert charset, {1, 1} and {229, 238} move the count from 1 to 2
            // and then to 12, and {13, 15} gives 12 + 14 - 13 = 13.
            return glyph + sid - range.first;
        }
        // Both ends count, hence the 1.
        glyph += range.last - range.first + 1;
    }
    // SID 0 ends up here as well, and glyph 0 is the right answer for it.
    return 0;
}
