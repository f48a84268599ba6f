/*
 * Parses short texts into trees and compares them as one-line outlines, so that a whole tree fits
 * in a string literal. The cases fix what the parser forgives, what it refuses with XmlSyntax, and
 * the layout that the writer gives back.
 */
#include "color/wcs/xml/cmmXmlParser.h"
#include "support/basic/testFolders.h"
#include "support/color/testColor.h"

namespace {

// The bytes and the stream end with this call, so the returned tree must own its names and values.
cmmXmlElement_t parse(const std::string& text) {
    const std::vector<uint8_t> bytes = testBytes(text);
    cmmMemStream stream(bytes);
    return cmmXmlParseTree(stream);
}

// type:name[attributes](children), without the node that marks the document's end.
std::string outline(const cmmXmlElement_t& node) {
    std::string text;
    for (const cmmXmlElement_t& child : node.children) {
        if (child.type == cmmXmlNodeType_t::DocumentEnd) {
            continue;
        }
        text += std::to_string(unsigned(child.type)) + ':' + child.name;
        for (const cmmXmlElement_t& attribute : child.attributes) {
            text += '[' + attribute.name + '=' + attribute.value + ']';
        }
        text += '(' + outline(child) + ')';
    }
    return text;
}

TEST(cmmXml, EveryEncodingGivesOneTree) {
    const std::string narrow = "<?xml version=\"1.0\"?>\n<p:a x='1\"' y = \"2\">hi</p:a>";
    std::string little;
    std::string big;
    for (const char c : narrow) {
        little += {c, '\0'};
        big += {'\0', c};
    }
    // UTF-8 and both byte orders of UTF-16, each without and with a byte order mark. Unmarked wide
    // text can only be told by where its zero bytes stand.
    for (const std::string& text :
         {narrow, "\xef\xbb\xbf" + narrow, little, "\xff\xfe" + little, big, "\xfe\xff" + big}) {
        const cmmXmlElement_t document = parse(text);
        EXPECT_EQ(outline(document), "6:xml[version=1.0]()2:p:a[x=1\"][y=2](3:hi())");
        EXPECT_EQ(document.wide, text.size() >= big.size());
    }
}

TEST(cmmXml, IsLenient) {
    // Text after a child element is dropped, entities stay undecoded, and an unquoted value
    // becomes an attribute of its own. Input that ends early closes the open elements. The control
    // character passes inside an open element, while the next test has one refused after the root.
    const std::pair<std::string, std::string> kCases[] = {
        {"<a> hi <b/> tail</a> ", "2:a(3: hi ()2:b())"},
        {"<a>&amp;</a><b></b>\n<c/>", "2:a(3:&amp;())2:b()2:c()"},
        {"<a b c=d e='' /><f/>", "2:a[b=][c=][d=][e=]()2:f()"},
        {"<!-- x-y -- z --><![CDATA[a]b]]c]]><![INCLUDE[i]]> ", "5: x-y -- z ()4:a]b]]c()7:i()"},
        {"<![IGNORE[<a/>]]]><!- <b/> -><!ENTITY e '<c/>'><? <d/><e/>", "2:e()"},
        {"<!DOCTYPE a [<!ELEMENT b [<c/>]> <d/>]><a/>", "2:a()"},
        {"</x></y><a/>", "2:a()"},
        {"<a><b x='1'><c y='unfinished", "2:a(2:b[x=1](2:c[y=]()))"},
        {"<a><\x01<b/>", "2:a(2:b())"},
        {"no markup", ""},
    };
    for (const auto& [text, expected] : kCases) {
        EXPECT_EQ(outline(parse(text)), expected) << text;
    }
}

TEST(cmmXml, RefusesControlCharactersAndDeepNesting) {
    std::string deep;
    for (int depth = 0; depth < 100000; ++depth) {
        deep += "<a>";
    }
    EXPECT_EQ(testStatusOf([] { parse("<a/><\x01"); }), cmmStatus_t::XmlSyntax);
    EXPECT_EQ(testStatusOf([&] { parse(deep); }), cmmStatus_t::XmlSyntax);
    EXPECT_EQ(testStatusOf([&] { parse(deep.substr(0, 3 * 200)); }), std::nullopt);
}

TEST(cmmXml, WritesWhatItRead) {
    const std::string text =
        "<?xml v=\"1\"?>\n<a flag>\n<b>text</b>\n<!--note-->\n<c x=\"1\"/>\n<![CDATA[raw]]>\n</a>\n";
    EXPECT_EQ(testText(testWritten(parse(text))), text);
    // The lengths are explicit because the strings hold null characters. Little-endian input is
    // written back big-endian, with a line break added.
    EXPECT_EQ(testText(testWritten(parse(std::string("<\0a\0/\0>\0", 8)))), std::string("\0<\0a\0/\0>\0\n", 10));
}

}  // namespace
