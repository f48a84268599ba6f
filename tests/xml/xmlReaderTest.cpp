/*
 * Checks the XML reader through the events it sends to a consumer and the errors it logs, then the
 * attribute table and the qualified names built on top of it. readWhole() gives the reader a
 * complete document in memory, while readTrickling() feeds it one byte at a time. Both return an
 * Outcome, so the two ways of arrival can be compared directly. The reader refers to a namespace
 * table that has to outlive it, which is why each test declares the table first.
 */
#include <gmock/gmock.h>

#include <random>

#include "common/stream/cmnStreamMem.h"
#include "support/basic/testErrorLog.h"
#include "support/basic/testFolders.h"
#include "support/package/testTrickleStream.h"
#include "support/package/testXmlRecorder.h"
#include "xml/xmlAttributesDef.h"

using testing::HasSubstr;

namespace {

constexpr xmlReaderOptions kEverything{.text = true, .comments = true};

// Comparing two outcomes covers the verdict, the events and the error text, so a differing message
// or line number counts as a difference too.
struct Outcome {
    bool ok;
    std::string events, errors;
    bool operator==(const Outcome&) const = default;
};

Outcome readWhole(std::string_view xml, const xmlReaderOptions& options = kEverything, bool withLines = false) {
    testErrorLog log;
    xmlNamespaceTbl namespaces;
    testXmlRecorder recorder;
    recorder.withLines = withLines;
    const bool ok =
        xmlReader(u"/p", std::make_shared<cmnStreamMem>(testBytes(xml)), namespaces, options).parseAll(recorder);
    return {ok, recorder.events, log.text()};
}

// One more byte arrives after each Pending, and the buffer starts as small as it can be.
Outcome readTrickling(std::string_view xml, xmlReaderOptions options) {
    testErrorLog log;
    xmlNamespaceTbl namespaces;
    testXmlRecorder recorder;
    recorder.withLines = true;
    // Forces the buffer to grow and names, values and entities to be met in pieces.
    options.bufferCharacters = 1;
    testTrickleStream source(testBytes(xml), {.chunk = 1, .arrived = 1});
    xmlReader reader(u"/p", cmnBorrow(source), namespaces, options);
    // Ends when parse() settles on a result or the source has no byte left to deliver. The reader
    // keeps its place between calls, and the recorder collects across all of them.
    while (reader.parse(recorder) == xmlResult::Pending && source.arrive(1)) {
    }
    // Finishes the document, or asks again after a failure. A reader that has failed must keep
    // failing here for the verdict to match readWhole().
    const bool ok = reader.parseAll(recorder);
    return {ok, recorder.events, log.text()};
}

// The bytes are taken as they lie in memory, so they fit the FF FE mark used below on a
// little-endian machine. The length is passed along because the text contains zero bytes.
std::string asUtf16(std::string_view utf8) {
    const cmnString wide = palToUtf16(utf8);
    return {reinterpret_cast<const char*>(wide.data()), wide.size() * 2};
}

// Packs in what is awkward to split: a prefix used before its declaration, a quote and a bracket
// inside a value, single dashes in a comment, "?>" inside an instruction's value, and a character
// that takes two units in UTF-16.
const std::string kRich =
    "<?xml version='1.0'?>\n<!-- a\n- b -->\n<r xmlns='u/d'\n p:k = \"1>'&amp;\xC3\xA9\xF0\x9F\x98\x80\" xmlns:p='u/p'>"
    "t &lt;&#x1F600; u\n<p:e a='a value that is longer than the smallest buffer'/>\n<?pi x='?>'?><e></e\n></r>";

TEST(xmlReader, DeliversDocuments) {
    // Each input is paired with its expected events, where a namespace shows as the last piece of
    // its URI. Reading ends with the root element, so what follows it does not matter. The name in
    // a closing tag is not compared with the opening one, and text with an unknown entity is
    // dropped without failing the document.
    const std::pair<const char*, const char*> cases[] = {
        {"<a><b/></a><never read", "<a><b></b></a>"},
        {"<a v='a&amp;b&#x41;&#66;&quot;&apos;&lt;&gt;' w=\"'>\"x=''/>", "<a v=a&bAB\"'<> w='> x=></a>"},
        {"\xEF\xBB\xBF<?xml encoding='UTF-8'?> <a>x &#x1F600;<!--c--> </a>",
         "?xml<a>[x \xF0\x9F\x98\x80]<!--c-->[ ]</a>"},
        {"<a xmlns='u/d' k='1' p:k='2' xml:lang='en' xmlns:p='u/p'/>", "<d|a k=1 p|k=2 xml|lang=en></d|a>"},
        {"<p:a xmlns:p='u/A'><p:b xmlns:p='u/B'/><p:c/></p:a>", "<A|a><B|b></B|b><A|c></A|c></A|a>"},
        {"<a xmlns:xml='http://www.w3.org/XML/1998/namespace' xml:lang='en'/>", "<a xml|lang=en></a>"},
        {"<a xmlns='u/d'><b xmlns=''/><c/></a>", "<d|a><b></b><d|c></d|c></d|a>"},
        {" \n<a></other>", "<a></other>"},
        {"<a>dropped &bad; text<b/></a>", "<a><b></b></a>"},
    };
    for (const auto& [xml, events] : cases) {
        const Outcome outcome = readWhole(xml);
        EXPECT_TRUE(outcome.ok) << xml << outcome.errors;
        EXPECT_EQ(outcome.events, events);
    }
    // With instructions off the encoding name is not examined either, so "x" passes here, while an
    // unknown name is refused when instructions are read.
    EXPECT_EQ(readWhole("<?xml encoding='x'?><a>t<!--c--></a>", {.instructions = false}).events, "<a></a>");
}

TEST(xmlReader, RefusesMalformedDocuments) {
    // The second string need only occur somewhere in the log. White space is refused before a
    // prolog, though it is accepted before a plain root element. The code x100000041 does not fit
    // in 32 bits; cut to that size it would pass as x41, the letter A.
    const std::pair<const char*, const char*> cases[] = {
        {"<!DOCTYPE a><a/>", "/p[1]: Comment parse error; sig: '<!DO'"},
        {"<a><![CDATA[x]]></a>", "Comment parse error; sig: '<![C'"},
        {"<a><!-- a -- b --></a>", "Missing brace following comment close signature; sig: -- "},
        {"\n<?xml version='1.0'?><a/>", "/p: Invalid prolog; whitespace before prolog."},
        {"<?xml encoding='ISO-8859-1'?><a/>", "Unrecognized encoding; enc: ISO-8859-1"},
        {"<?pi><a/>", "Malformed processing instruction"},
        {"<?pi xmlns='u'?><a/>", "Cannot define namespaces in processing instruction"},
        {"<1a/>", "Invalid starting character for XML name; '1'"},
        {"<a\xC3\xA9/>", "Failed to parse element name"},
        {"<a b/>", "Missing assignment following attribute name"},
        {"<a b=1/>", "Missing quote following attribute name assignment"},
        {"<a b='&copy;'/>", "Unrecognized entity reference sequence; seq: '&copy;'"},
        {"<a b='&#0;'/>", "Unrecognized literal code sequence"},
        {"<a b='&#x;'/>", "Unrecognized literal code sequence"},
        {"<a b='&#X41;'/>", "Unrecognized literal code sequence"},
        {"<a b='&#65'/>", "Unrecognized literal code sequence"},
        {"<a b='&#x100000041;'/>", "Unrecognized literal code sequence"},
        {"<a><b xmlns:p='u'/>\n<p:c/></a>", "Failed to resolve namespace for element; nm: c"},
        {"<a p:b=''/>", "Failed to resolve namespace for attribute; nm: b"},
        {"<a></a b=''>", "Element close cannot contain attributes"},
        {"<a></a xmlns='u'>", "Cannot introduce namespaces at element close"},
        {"</a>", "Failed to pop element scope"},
        {"<a><b c='", "Unexpected EOF reading from stream"},
    };
    for (const auto& [xml, error] : cases) {
        const Outcome outcome = readWhole(xml);
        EXPECT_FALSE(outcome.ok) << xml;
        EXPECT_THAT(outcome.errors, HasSubstr(error)) << xml;
    }
    // An empty stream throws instead of returning a failure, so it cannot be a row of the table.
    EXPECT_THROW(readWhole(""), cmnException);
}

TEST(xmlReader, CountsLinesInSkippedSpaceAndComments) {
    EXPECT_EQ(readWhole("<a>\n<!--\n--><b\nv='\n'/>t\n<c/></a>", {}, true).events, "<a>1<b v=\n>4</b><c>4</c></a>");
}

TEST(xmlReader, EventsDoNotDependOnEncodingOrArrival) {
    for (const xmlReaderOptions& options : {kEverything, xmlReaderOptions()}) {
        const Outcome expected = readWhole(kRich, options, true);
        ASSERT_TRUE(expected.ok) << expected.errors;
        // UTF-8 and UTF-16, each with and without a byte order mark. The events include line
        // numbers, so counting may not depend on the encoding either.
        for (const std::string& xml : {kRich, "\xEF\xBB\xBF" + kRich, asUtf16(kRich), "\xFF\xFE" + asUtf16(kRich)}) {
            EXPECT_EQ(readWhole(xml, options, true).events, expected.events);
            EXPECT_EQ(readTrickling(xml, options).events, expected.events);
        }
    }
}

TEST(xmlReader, MutatedDocumentsEndTheSameWayHoweverTheyArrive) {
    // The fixed seed repeats the same documents in each run, so a failure can be reproduced.
    std::mt19937 random(1);
    constexpr std::string_view kTroublesome = "<>/?!-'\"&#;:= x\n";
    for (int round = 0; round < 3000; ++round) {
        // Every fourth round cuts the document short. At least one character is kept, because an
        // empty document throws and the modulo below needs a size above zero.
        std::string xml = kRich.substr(0, round % 4 ? kRich.size() : 1 + random() % kRich.size());
        for (int change = 0; change < 2; ++change) {
            // The characters are mostly ones with a meaning in markup, which makes it likely that
            // a change hits the structure. A change may also break a multi-byte character apart.
            xml[random() % xml.size()] = kTroublesome[random() % kTroublesome.size()];
        }
        const xmlReaderOptions options = round % 3 ? kEverything : xmlReaderOptions();
        const Outcome whole = readWhole(xml, options, true);
        ASSERT_EQ(readTrickling(xml, options), whole) << xml;
        // A failure must never be silent.
        ASSERT_TRUE(whole.ok || !whole.errors.empty()) << xml;
    }
}

TEST(xmlReader, GrowsForLongValues) {
    const std::string value(3'000'000, 'M');
    // Compared inside EXPECT_TRUE so that a failure does not print millions of characters. The
    // entity at the end checks that decoding still works after the buffer has grown.
    EXPECT_TRUE(readWhole("<a v='" + value + "&amp;'/>").events == "<a v=" + value + "&></a>");
}

TEST(xmlReader, AConsumerCanStopFailOrThrow) {
    struct Consumer : xmlConsumer {
        // While this is empty, value() throws, which stands for a consumer that fails with an
        // exception.
        std::optional<xmlResult> answer;
        xmlResult beginElement(const xmlName_t&, xmlNamespaceList, const xmlAttributes&, xmlReader&) override {
            return answer.value();
        }
    } consumer;
    xmlNamespaceTbl namespaces;
    const auto open = [&] {
        // The document breaks off after the root's opening tag. That does no harm, since the
        // consumer ends the reading at the root in every case below.
        return xmlReader(u"/p", std::make_shared<cmnStreamMem>(testBytes("<a><cut")), namespaces);
    };

    xmlReader interrupted = open();
    EXPECT_THROW(interrupted.parse(consumer), std::bad_optional_access);
    consumer.answer = xmlResult::Stop;
    // The exception has left this reader unusable, so it fails even though the consumer would now
    // answer Stop.
    EXPECT_EQ(interrupted.parse(consumer), xmlResult::Fail);
    EXPECT_EQ(open().parse(consumer), xmlResult::Stop);
    // parseAll() takes a deliberate Stop as success, while parse() reports it as it is.
    EXPECT_TRUE(open().parseAll(consumer));
    consumer.answer = xmlResult::Fail;
    EXPECT_EQ(open().parse(consumer), xmlResult::Fail);
}

struct TableConsumer : xmlConsumer {
    static void Append(xmlReader&, cmnStringView value, cmnString& out) {
        // Lets a test raise an exception from inside a handler, which the table must turn into a
        // logged failure.
        if (value == u"bad") {
            throw std::runtime_error("not one of ours");
        }
        out += value;
    }
    // The number in an entry is the bit it sets in seen, so b sets bit 2 and the two attributes
    // named a set bits 1 and 4. An entry without a handler is accepted and ignored: lang may
    // appear twice and leaves bit 1 alone.
    static constexpr xmlAttributeDef_t<cmnString> kEntries[] = {{u"lang", xmlNamespaceId_t::Xml, 1, nullptr},
                                                                {u"b", xmlNamespaceId_t::None, 2, Append},
                                                                {u"a", xmlNamespaceId_t::None, 1, Append},
                                                                {u"a", xmlNamespaceId_t::Xml, 4, Append}};

    xmlResult beginElement(const xmlName_t&, xmlNamespaceList, const xmlAttributes& attributes,
                           xmlReader& reader) override {
        // The mask 0b110 requires bits 1 and 2, that is a and b without a namespace.
        return xmlOkIf(xmlAttributesDef_t<cmnString>{kEntries, 0b110}.parse(reader, attributes, values, seen));
    }

    cmnString values;
    uint32_t seen = 0;
};

TEST(xmlAttributesDef, MatchesChecksAndParses) {
    const struct {
        std::string attributes, values;
        uint32_t seen;
        std::string error;
    } cases[] = {
        {"b='1' xml:lang='x' xml:lang='y' a='2' xml:a='3'", "123", 0b10110, ""},
        {"a='1' a='2'", "1", 0b10, "Duplicate attribute; nm: a"},
        {"c=''", "", 0, "Unexpected attribute; nm: c, ns: <nul>"},
        {"xml:a='1'", "1", 0b110, "Required attribute missing; nm: a"},
        {"b='bad'", "", 0, "Attribute parse failed; nm: b"},
    };
    for (const auto& c : cases) {
        testErrorLog log;
        xmlNamespaceTbl namespaces;
        TableConsumer consumer;
        xmlReader reader(u"/p", std::make_shared<cmnStreamMem>(testBytes("<e " + c.attributes + "/>")), namespaces);
        EXPECT_EQ(reader.parseAll(consumer), c.error.empty());
        EXPECT_EQ(palToUtf8(consumer.values), c.values);
        EXPECT_EQ(consumer.seen, c.seen);
        // Compared as a whole, so exactly one message is logged for a failure and none for a
        // success.
        EXPECT_EQ(log.text(), c.error.empty() ? "" : "xmlAttributesDef_t::parse: /p[1]: " + c.error + "\n");
    }
}

TEST(xmlName, ResolvesQualifiedValues) {
    testErrorLog log;
    xmlNamespaceTbl namespaces;
    xmlNamespaceHash scopes(namespaces);
    const xmlNamespace* a = scopes.addMap(u"a", u"uri-a");
    const xmlNamespace* byDefault = scopes.addMap(u"", namespaces.get(xmlNamespaceId_t::Psk)->uri);
    // A URI that is not one of the standard ones gets the first number after them, while the next
    // line finds the fixed number of a known one.
    EXPECT_EQ(a->id, xmlNamespaceId_t::StandardCount);
    EXPECT_EQ(byDefault->id, xmlNamespaceId_t::Psk);

    xmlName_t name;
    // Only the first colon separates the prefix; the rest, "b:c", is the name.
    EXPECT_TRUE(name.setName(scopes, u"a:b:c") && name == (xmlName_t{u"b:c", a}));
    EXPECT_TRUE(name.setName(scopes, u"b") && name == xmlName_t{u"b"});
    // A name without a prefix takes the default namespace only when asked to by the last argument.
    // The line above leaves it out and gets no namespace.
    EXPECT_TRUE(name.setName(scopes, u"b", true) && name == (xmlName_t{u"b", byDefault}));
    EXPECT_FALSE(name.setName(scopes, u"z:b"));
    EXPECT_THAT(log.text(), HasSubstr("matching prefix; pfx: z"));
}

}  // namespace
