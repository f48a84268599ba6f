/*
 * Parses Glyphs elements inside a fixture page and checks the logged message for refused markup,
 * or the rewritten markup and the chosen font for accepted markup. Small helpers build the text,
 * parse makes a tree of it, and write turns the tree back into text, so a round trip shows what
 * the parser kept. Reference counts on the font parts show whether an element holds a font.
 */
#include <gmock/gmock.h>

#include "support/text/testTextPage.h"
#include "xaml/xamlFactory.h"

namespace {

using testing::HasSubstr;

std::string inDictionary(const std::string& entries) {
    return "<FixedPage.Resources><ResourceDictionary>" + entries + "</ResourceDictionary></FixedPage.Resources>";
}

std::string withFontUri(const char* uri) {
    return cmnFormat("<Glyphs FontUri='%s' FontRenderingEmSize='9' OriginX='0' OriginY='0' Indices='1'/>", uri);
}

// Falls back to the log when parsing fails, so that a mismatch prints the parser's reason and no
// null root is dereferenced.
std::string rewritten(testPage& page, const std::string& markup) {
    const auto root = page.parse(markup);
    return root ? page.write(*root) : page.log.text();
}

TEST(xamlGlyphs, RefusesBadMarkup) {
    // Offsets in the messages count from the start of the Indices value: in (1:2)1;(1)2 the second
    // map opens at offset 7, while the first still lacks one of its two glyphs.
    const std::pair<std::string, const char*> cases[] = {
        {testGlyphs(""), "Glyphs: [M5.2]: Neither UnicodeString nor Indices are present"},
        {testGlyphs("UnicodeString='{}' Indices=''"), "[M5.2]: UnicodeString is empty, but Indices are not present"},
        {testGlyphs("UnicodeString='{abc'"), "Glyphs UnicodeString has un-escaped { character"},
        {testGlyphs("UnicodeString='{}ab' Indices='(3:1)7'"), "map 3 code units but UnicodeString only has 2"},
        {testGlyphs("Indices='1' BidiLevel='1' IsSideways='true'"), "[M5.15]"},
        {testGlyphs("Indices='1' StyleSimulations='bold'"), "Unrecognized simulation style; val: bold"},
        {testGlyphs("Indices='1' x:Key='a'"), "Glyphs: cannot have a Key outside a resource dictionary [M5.3]"},
        {inDictionary(testGlyphs("Indices='1'")), "Glyphs: [M5.3]: missing resource Key attribute"},
        {inDictionary(testGlyphs("Indices='1' x:Key='a' Name='b'")), "[M9.10]"},
        {inDictionary("<MatrixTransform x:Key='m' Matrix='1,0,0,1,0,0'/>") +
             testGlyphs("Indices='1' OpacityMask='{StaticResource m}'"),
         "Failed to resolved resource"},
        {testGlyphs("Indices='(1:2)1;(1)2'"), "nested cluster map; offset: 7; indices: (1:2)1;(1)2"},
        {testGlyphs("Indices='(:1)1'"), "missing code unit count; offset: 1;"},
        {testGlyphs("Indices='(1:)1'"), "missing glyph count"},
        {testGlyphs("Indices='(1'"), "missing close-paren"},
        {testGlyphs("Indices='(2)'"), "missing glyph index"},
        {testGlyphs("Indices='(1:2)5;;'"), "missing glyph index"},
        {testGlyphs("Indices='1,-3'"), "negative advance"},
        {testGlyphs("Indices='1,2,,'"), "missing v-offset; offset: 5;  indices: 1,2,,"},
        {testGlyphs("Indices='1 2'"), "expected semicolon; offset: 1;  indices: 1 2"},
        {testGlyphs("Indices='65537'"), "Parse error: number out of range"},
        {testGlyphs("Indices='(65537)1'"), "Parse error: number out of range"},
        {withFontUri("f.ttf#1x"), "Invalid face number; val: f.ttf#1x"},
        {withFontUri("f.ttf#-1"), "Invalid face number"},
        {withFontUri("g.ttf"), "Failed to find referenced font part; uri: /g.ttf"},
        {withFontUri("p.icc"), "Referenced part is not a font; uri: /p.icc, type: 11"},
        {withFontUri("stray.ttf"), "Referenced font does not have relation to page; uri: /stray.ttf"},
    };
    for (const auto& [markup, message] : cases) {
        testTextPage page;
        // The profile is a known part of the wrong type, while the stray font goes straight into
        // the cache, so it can be found but has no relation to the page.
        page.addPart<xpsProfile>(u"/p.icc", page.package());
        page.package().cache().emplace<xpsFont>(u"/stray.ttf", opcPartType_t::Font, page.package());
        EXPECT_FALSE(page.parse(markup)) << markup;
        EXPECT_THAT(page.log.text(), HasSubstr(message)) << markup;
        // One reference is the count with no element using the font, so a refused element has to
        // give back whatever it took.
        EXPECT_EQ(page.font->references(), 1u) << markup;
    }
}

TEST(xamlGlyphs, WritesIndicesBackInTheirShortestForm) {
    // An empty field stays where something follows it and goes at the end: 1,2,,3 is kept whole,
    // but 1,2, becomes 1,2. Numbers are normalized, 007 to 7 and 1e1 to 10.
    const std::pair<const char*, const char*> cases[] = {
        {"(2:2)10;11", "(2:2)10;11"}, {"(1:2)5", "(1:2)5"},      {"(2)007;", "(2)7"}, {";;65535", ";;65535"},
        {",50.5", ",50.5"},           {",,,-5", ",,,-5"},        {"1,2,", "1,2"},     {"1,2,,3", "1,2,,3"},
        {"1,,4;,0", "1,,4;,0"},       {"1,1e1,2,3", "1,10,2,3"},
    };
    testTextPage page;
    for (const auto& [given, written] : cases) {
        EXPECT_THAT(rewritten(page, testGlyphs(cmnFormat("Indices='%s'", given))),
                    HasSubstr(cmnFormat("Indices=\"%s\"", written)));
    }
}

TEST(xamlGlyphs, WritesWhatDiffersFromTheDefaults) {
    testTextPage page;
    // The expected text is contiguous from the tag up to FontUri, so StyleSimulations at its
    // default cannot stand within it. The {} must come back, since a string that begins with a
    // bare brace is refused.
    EXPECT_THAT(rewritten(page, testGlyphs("UnicodeString='{}{A' StyleSimulations='None' Opacity='1' CaretStops='x'")),
                HasSubstr(R"(<Glyphs FontRenderingEmSize="16" OriginX="8" OriginY="32" UnicodeString="{}{A" )"
                          R"(FontUri="/f.ttf")"));
    EXPECT_THAT(rewritten(page, withFontUri(" ./F.TTF#0x1 ")), HasSubstr(R"(FontUri="/f.ttf#1")"));

    const std::string full = rewritten(
        page, testGlyphs("UnicodeString='A' BidiLevel='2' IsSideways='true' Fill='#FF0000' Opacity='0.5' "
                         "StyleSimulations='BoldItalicSimulation' RenderTransform='2,0,0,2,0,0' Clip='M0,0 L9,0 0,9Z'",
                         16, 8, 32, "<Glyphs.OpacityMask><SolidColorBrush Color='#80000000'/></Glyphs.OpacityMask>"));
    EXPECT_THAT(full, testing::ContainsRegex(
                          R"(BidiLevel="2" Fill="#FF0000" Opacity="0.5" .* IsSideways="true" UnicodeString="A" )"
                          R"(StyleSimulations="BoldItalicSimulation" RenderTransform="2,0,0,2,0,0" Clip=.*)"
                          R"(<Glyphs.OpacityMask>)"));
    // Written markup is a fixed point: parsing and writing it again must change nothing, which
    // also covers the Clip data that the pattern skips.
    EXPECT_EQ(rewritten(page, full), full);
}

TEST(xamlGlyphs, UsesADeviceFontOnlyForPlainCharacters) {
    // A null second value means that the page font stays, an empty one that the device font is
    // used with no Indices to look for. In the second case the glyph indices and the one-to-one
    // map go and only the advance of 70 remains. Glyph 3 for B, a two-to-one cluster or absent
    // text rule the device font out.
    const std::pair<const char*, const char*> cases[] = {
        {"UnicodeString='AB'", ""},
        {"UnicodeString='AB' Indices='1,70;(1:1)2'", "Indices=\",70;\""},
        {"UnicodeString='AB' Indices='1;3'", nullptr},
        {"UnicodeString='AB' Indices='(2:1)1'", nullptr},
        {"Indices='1'", nullptr},
    };
    for (const auto& [attributes, indices] : cases) {
        testTextPage page;
        page.font->setFlag(opcPartFlags::DeviceFontMatched);
        const opcPart& standIn =
            page.package().cache().emplace<xpsFont>(u"/devFont.otf", opcPartType_t::Font, page.package());
        const auto root = page.parse(testGlyphs(attributes));
        ASSERT_TRUE(root) << page.log.text();
        EXPECT_EQ(static_cast<xamlGlyphs*>(root->firstChild())->usesDeviceFont(), indices != nullptr) << attributes;
        // The element's reference moves with the choice: the page font is at 2 when used and at 1
        // when not, the device font at 2 or 0.
        EXPECT_EQ(page.font->references(), indices ? 1u : 2u);
        EXPECT_EQ(standIn.references(), indices ? 2u : 0u);
        EXPECT_THAT(page.write(*root),
                    testing::AllOf(HasSubstr(indices ? indices : ""), HasSubstr(indices ? "/devFont.otf" : "/f.ttf")));
    }
}

}  // namespace
