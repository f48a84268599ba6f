/*
 * Turns fonts written as text into the binary forms of CFF and Type 1. assemble translates words
 * into operators and numbers for one of three syntaxes, indexOf packs the results into CFF INDEX
 * structures, and encrypt applies the Type 1 cipher. testCff::build lays these pieces out twice to
 * settle its offsets, and wrap puts the result into an sfnt. testType1 writes its program as
 * plain, segmented or hexadecimal text and data, or as a CID-keyed font with binary maps.
 */
#include "support/fontdata/testPostScript.h"

#include <cmath>
#include <sstream>

#include "common/cmnFormat.h"
#include "support/basic/testFolders.h"

namespace {

enum class Syntax { Type1, Type2, Dict };

// Two-byte operators carry the escape byte 12 in their high byte, so testWords writes both bytes
// in order.
constexpr int kEscape = 0x0C00;

// Charstring and DICT operators share this map, so a number can occur under several names, as 16
// does for lineto, blend and Encoding. Nothing checks that a name suits the syntax.
const std::map<std::string, int> kOperators = {
    {"hstem", 1},
    {"vstem", 3},
    {"vmoveto", 4},
    {"rlineto", 5},
    {"hlineto", 6},
    {"vlineto", 7},
    {"rrcurveto", 8},
    {"closepath", 9},
    {"callsubr", 10},
    {"return", 11},
    {"hsbw", 13},
    {"endchar", 14},
    {"moveto", 15},
    {"lineto", 16},
    {"blend", 16},
    {"curveto", 17},
    {"hintmask", 19},
    {"cntrmask", 20},
    {"rmoveto", 21},
    {"hmoveto", 22},
    {"rcurveline", 24},
    {"rlinecurve", 25},
    {"vvcurveto", 26},
    {"hhcurveto", 27},
    {"callgsubr", 29},
    {"vhcurveto", 30},
    {"hvcurveto", 31},
    {"vstem3", kEscape | 1},
    {"and", kEscape | 3},
    {"or", kEscape | 4},
    {"not", kEscape | 5},
    {"seac", kEscape | 6},
    {"sbw", kEscape | 7},
    {"store", kEscape | 8},
    {"abs", kEscape | 9},
    {"add", kEscape | 10},
    {"sub", kEscape | 11},
    {"div", kEscape | 12},
    {"load", kEscape | 13},
    {"neg", kEscape | 14},
    {"eq", kEscape | 15},
    {"callothersubr", kEscape | 16},
    {"pop", kEscape | 17},
    {"drop", kEscape | 18},
    {"put", kEscape | 20},
    {"get", kEscape | 21},
    {"ifelse", kEscape | 22},
    {"random", kEscape | 23},
    {"mul", kEscape | 24},
    {"sqrt", kEscape | 26},
    {"dup", kEscape | 27},
    {"exch", kEscape | 28},
    {"index", kEscape | 29},
    {"roll", kEscape | 30},
    {"setcurrentpoint", kEscape | 33},
    {"hflex", kEscape | 34},
    {"flex", kEscape | 35},
    {"hflex1", kEscape | 36},
    {"flex1", kEscape | 37},
    {"BlueValues", 6},
    {"StdVW", 11},
    {"charset", 15},
    {"Encoding", 16},
    {"CharStrings", 17},
    {"Private", 18},
    {"Subrs", 19},
    {"defaultWidthX", 20},
    {"nominalWidthX", 21},
    {"CharstringType", kEscape | 6},
    {"FontMatrix", kEscape | 7},
    {"SyntheticBase", kEscape | 20},
    {"MultipleMaster", kEscape | 24},
    {"ROS", kEscape | 30},
    {"FDArray", kEscape | 36},
    {"FDSelect", kEscape | 37},
};

testData dictReal(const std::string& word) {
    testData data = {30};
    // Each character becomes the nibble of its position in kNibbles, and $ is the end mark 15. An
    // odd length needs one, an even length two: "0.001" gives 0A 00 1F and "-0.5" gives E0 A5 FF.
    const std::string nibbles = word + (word.size() % 2 ? "$" : "$$");
    for (size_t i = 0; i < nibbles.size(); i += 2) {
        constexpr std::string_view kNibbles = "0123456789.E__-$";
        data.push_back(uint8_t(kNibbles.find(nibbles[i]) << 4 | kNibbles.find(nibbles[i + 1])));
    }
    return data;
}

// A DICT's integers all have the same length, so that offsets can be filled in later.
testData number(const std::string& word, Syntax syntax) {
    const double value = std::stod(word);
    // The spelling decides, not the value: "1.0" counts as a real and "1" as an integer.
    const bool isReal = word.find_first_of(".E") != word.npos;
    if (syntax == Syntax::Dict) {
        return isReal ? dictReal(word) : testData{29} + testLongs({int64_t(value)});
    }
    if (!isReal && std::abs(value) <= 107) {
        // Maps -107 to 107 onto the single bytes 32 to 246.
        return {uint8_t(value + 139)};
    }
    if (!isReal && std::abs(value) <= 1131) {
        // Covers 108 to 1131 on either side of zero in two bytes. For 500 the remainder 392
        // carries into the first byte and gives 248, 136; -108 gives 251, 0.
        return testWords({(value > 0 ? 247 : 251) * 256 + int(std::abs(value)) - 108});
    }
    if (!isReal && syntax == Syntax::Type2) {
        return testData{28} + testWords({int(value)});
    }
    // Type 2 reads these four bytes as 16.16 fixed point, so 0.5 becomes 32768. Type 1 reads a
    // whole number, and a fraction is cut off.
    return testData{255} + testLongs({int64_t(value * (syntax == Syntax::Type2 ? 65536 : 1))});
}

testData assemble(const std::string& text, Syntax syntax) {
    testData data;
    std::istringstream words(text);
    for (std::string word; words >> word;) {
        // Names are looked up before numbers are tried, so a misspelt operator such as "rlinto"
        // ends up in std::stod, which throws.
        if (const auto op = kOperators.find(word); op != kOperators.end()) {
            data = std::move(data) + (op->second < kEscape ? testData{uint8_t(op->second)} : testWords({op->second}));
        } else {
            // A word such as #80 puts in that one hexadecimal byte as it stands, for instance for
            // the mask after a hintmask.
            data = std::move(data) +
                   (word[0] == '#' ? testData{uint8_t(std::stoi(word.substr(1), nullptr, 16))} : number(word, syntax));
        }
    }
    return data;
}

testData indexOf(const std::vector<testData>& items) {
    if (items.empty()) {
        // An empty INDEX is its count alone, without offset size or offsets.
        return testWords({0});
    }
    testData offsets = testWords({int(items.size())}) + testData{2} + testWords({1});
    testData body;
    for (const testData& item : items) {
        body = std::move(body) + item;
        // Offsets count from the byte before the body, hence the 1: items of 3 and 5 bytes give 1,
        // 4 and 9. At two bytes each, they limit the body to 65534 bytes.
        offsets = std::move(offsets) + testWords({int(body.size()) + 1});
    }
    return offsets + body;
}

testData indexOf(const std::vector<std::string>& texts, Syntax syntax) {
    std::vector<testData> items;
    for (const std::string& text : texts) {
        items.push_back(assemble(text, syntax));
    }
    return indexOf(items);
}

testData encrypt(const testData& plain, uint16_t key) {
    // Type 1 decryption throws away the first four bytes, and these take that place.
    testData cipher = testBytes("salt") + plain;
    for (uint8_t& byte : cipher) {
        byte ^= uint8_t(key >> 8);
        // The next key depends on the encrypted byte, so the XOR has to come first. The product
        // can reach about 3.48 billion, too much for a signed int, hence the cast.
        key = uint16_t((uint32_t(byte) + key) * 52845 + 22719);
    }
    return cipher;
}

testData type1CharString(const std::string& text) { return encrypt(assemble(text, Syntax::Type1), 4330); }

std::string binaryEntry(const std::string& text) {
    const testData data = type1CharString(text);
    // The length includes the four leading bytes. Exactly one space may follow RD, as the data
    // begins right after it.
    return std::to_string(data.size()) + " RD " + testText(data);
}

testData segment(uint8_t type, const testData& data) {
    // The length is stored lowest byte first with its upper two bytes fixed at 0, so a segment has
    // to stay below 65536 bytes.
    return testData{0x80, type, uint8_t(data.size()), uint8_t(data.size() >> 8), 0, 0} + data;
}

}  // namespace

testData testType2(const std::string& text) { return assemble(text, Syntax::Type2); }

testData testCff::build() const {
    testData head, body;
    // The first round finds the length of the head.
    for (int round = 0; round < 2; ++round) {
        body.clear();
        const auto place = [&](const testData& data) {
            body = body + data;
            // Answers where the data begins: the length of the head plus that of the body before
            // it was added.
            return std::to_string(head.size() + body.size() - data.size());
        };
        std::string top = fdSelect.empty() ? "" : "0 0 0 ROS ";
        top += place(indexOf(glyphs, Syntax::Type2)) + " CharStrings ";
        top += charset.empty() ? "" : place(charset) + " charset ";
        std::vector<std::string> dicts;
        for (const testCffFontDict& dict : fontDicts) {
            // The 6 bytes are the Subrs entry itself, five for its integer and one for the
            // operator. Its offset counts from the start of the Private DICT, and the subroutines
            // follow directly, so the offset equals this size.
            const size_t size = assemble(dict.privateDict, Syntax::Dict).size() + (dict.subrs.empty() ? 0 : 6);
            const std::string subrs = dict.subrs.empty() ? "" : cmnFormat(" %u Subrs", size);
            const std::string offset =
                place(assemble(dict.privateDict + subrs, Syntax::Dict) + indexOf(dict.subrs, Syntax::Type2));
            dicts.push_back(cmnFormat("%s %u %s Private ", dict.entries, size, offset));
        }
        if (fdSelect.empty()) {
            // Without fdSelect only the first font DICT is used, merged into the top DICT, so
            // there has to be one.
            top += dicts[0];
        } else {
            top += place(indexOf(dicts, Syntax::Dict)) + " FDArray ";
            top += place(fdSelect) + " FDSelect ";
        }
        top += encoding.empty() ? "" : place(encoding) + " Encoding ";

        std::vector<testData> nameItems;
        std::ranges::transform(names, std::back_inserter(nameItems), testBytes);
        std::vector<std::string> tops(names.size(), top);
        // Each name gets a top DICT, but only the last one gets the extra entries of topDict.
        // names must not be empty.
        tops.back() = topDict + " " + top;
        // The four bytes are version 1.0, the header's size of 4 and an offset size of 2.
        head = testData{1, 0, 4, 2} + indexOf(nameItems) + indexOf(tops, Syntax::Dict) + indexOf(strings) +
               indexOf(globalSubrs, Syntax::Type2);
    }
    return head + body;
}

testSfnt testCff::wrap() const {
    // Empty outlines, one per glyph, provide the remaining tables with the right glyph count; glyf
    // and loca then make way for the CFF table.
    testSfnt font = testTrueType(std::vector<testData>(glyphs.size()));
    // These four bytes spell OTTO, the sfnt version for CFF outlines.
    font.version = 0x4F54544F;
    font.tables.erase("glyf");
    font.tables.erase("loca");
    font.tables["CFF "] = build();
    // Offset 18 in head is unitsPerEm; 1000 goes with the usual font matrix of 0.001.
    font.setWord("head", 18, 1000);
    return font;
}

testData testType1::build(testType1Form form) const {
    const testData clear = testBytes("%!PS-AdobeFont-1.0: Test\n/FontMatrix [0.001 0 0 0.001 0 0] def\n" + fontDict +
                                     "\ncurrentfile eexec\r\n");
    std::string text = "dup /Private 8 dict dup begin /RD {string currentfile exch readstring pop} def\n" + privateDict;
    text += cmnFormat("\n/Subrs %u array\n", subrs.size());
    for (size_t i = 0; i < subrs.size(); ++i) {
        // Alternates between two endings found in real fonts, so a parser has to cope with both.
        text += "dup " + std::to_string(i) + " " + binaryEntry(subrs[i]) + (i % 2 ? " NP\n" : " noaccess put\n");
    }
    text += cmnFormat("ND\n2 index /CharStrings %u dict dup begin\n", glyphs.size());
    for (const auto& [name, charString] : glyphs) {
        text += "/" + name + " " + binaryEntry(charString) + " ND\n";
    }
    // The charstrings, already encrypted one by one with 4330, are encrypted again here as part of
    // the whole private portion.
    const testData cipher = encrypt(testBytes(text + "end end"), 55665);
    if (form != testType1Form::Hexadecimal) {
        return form == testType1Form::Binary ? clear + cipher : segment(1, clear) + segment(2, cipher);
    }
    std::string hex;
    for (size_t i = 0; i < cipher.size(); ++i) {
        // Breaks the line after every 32 bytes. The last byte of a full line is in lower case and
        // the others in upper case, so a reader meets both.
        hex += cmnFormat(i % 32 == 31 ? "%02x\n" : "%02X", cipher[i]);
    }
    return clear + testBytes(hex);
}

testData testType1::buildCidKeyed() const {
    // A glyph's map entry has one byte for its font DICT and two for its offset, and each map has
    // one entry more to mark the end. Two glyphs and one subroutine put the subroutine map at 9
    // and the charstrings at 13.
    const size_t subrMap = 3 * (glyphs.size() + 1);
    const size_t start = subrMap + 2 * (subrs.size() + 1);
    testData maps, body;
    const auto here = [&] { return testWords({int(start + body.size())}); };
    for (const auto& [name, text] : glyphs) {
        // The offset is taken before the body grows. It has two bytes, so maps and charstrings
        // together must stay below 65536 bytes.
        maps = maps + testData{0} + here();
        // An empty text adds nothing, so two equal offsets in a row mark a glyph without a
        // charstring.
        body = body + (text.empty() ? testData() : type1CharString(text));
    }
    // Closes the glyph map: a charstring's length is the distance to the next offset, and the last
    // one needs a next as well.
    maps = maps + testData{0} + here();
    for (const std::string& text : subrs) {
        maps = maps + here();
        body = body + type1CharString(text);
    }
    const std::string header = cmnFormat(
        "%%!PS-Adobe-3.0 Resource-CIDFont\n/CIDInit /ProcSet findresource begin\n"
        "/CIDMapOffset 0 def /FDBytes 1 def /GDBytes 2 def /CIDCount %u def\n"
        "/FDArray 1 array dup 0 4 dict begin /FontMatrix [0.001 0 0 0.001 0 0] def /Private 9 dict dup begin\n"
        "/SubrMapOffset %u def /SDBytes 2 def /SubrCount %u def %s end def currentdict end put def\n"
        "(Binary) %u StartData ",
        glyphs.size(), subrMap, subrs.size(), privateDict, start + body.size());
    // The here() in the middle closes the subroutine map in the same way and brings the maps to
    // exactly `start` bytes.
    return testBytes(header) + maps + here() + body;
}
