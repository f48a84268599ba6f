// Tiny CFF and Type 1 fonts built in code. Charstrings and DICTs are written as text: numbers, operator names, and
// "#A0" for a raw byte.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "support/fontdata/testSfnt.h"

testData testType2(const std::string& text);

struct testCffFontDict {
    std::string privateDict;
    std::vector<std::string> subrs;
    std::string entries;  // Of the Font DICT, in a CID-keyed font.
};

struct testCff {
    testData build() const;
    // As the 'CFF ' table of a font like testTrueType's.
    testSfnt wrap() const;

    std::vector<std::string> glyphs;
    std::vector<testCffFontDict> fontDicts = {{}};
    std::vector<std::string> globalSubrs;
    std::string topDict;
    testData fdSelect;  // Makes the font CID-keyed.
    testData charset, encoding;
    std::vector<testData> strings;
    std::vector<std::string> names = {"Test"};  // The fonts of the set differ only in `topDict`, which the last has.
};

enum class testType1Form { Binary, Hexadecimal, Segmented };

struct testType1 {
    testData build(testType1Form form = testType1Form::Binary) const;
    // The glyphs in the order of their names are the CIDs.
    testData buildCidKeyed() const;

    std::map<std::string, std::string> glyphs;
    std::vector<std::string> subrs;
    std::string fontDict;
    std::string privateDict;
};
