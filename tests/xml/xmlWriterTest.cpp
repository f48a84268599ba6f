#include "xml/xmlWriter.h"

#include <gtest/gtest.h>

#include "common/stream/cmnStreamMem.h"
#include "support/basic/testErrorLog.h"
#include "support/basic/testFolders.h"
#include "support/package/testXmlRecorder.h"

namespace {

struct xmlWriterTest : testing::Test {
    std::string readBack() {
        testXmlRecorder recorder;
        xmlReader reader(u"/p", std::make_shared<cmnStreamMem>(sink->bytes()), namespaces, {.text = true});
        EXPECT_TRUE(reader.parseAll(recorder)) << log.text();
        return recorder.events;
    }

    testErrorLog log;
    xmlNamespaceTbl namespaces;
    std::shared_ptr<cmnStreamVector> sink = std::make_shared<cmnStreamVector>();
};

TEST_F(xmlWriterTest, FormatsAndDeclaresNamespacesOncePerScope) {
    xmlWriter writer(sink, cmnEncoding::Utf8, namespaces, true, true);
    const xmlNamespace* own = namespaces.add(u"own");
    const xmlNamespace* other[] = {namespaces.add(u"other")};
    xmlAttributes attributes;
    attributes.add(u"a", own, u"1\r");
    attributes.add(u"lang", namespaces.get(xmlNamespaceId_t::Xml), u"en");

    writer.defaultNamespaceSet(own);
    writer.declaration();
    writer.beginElement(u"r", own, attributes);
    writer.comment(u"note");
    writer.beginElement(u"e", own, other);
    writer.beginElement(u"f", other[0], other);
    writer.endElement(u"f", other[0]);
    writer.endElement(u"e", own);
    writer.beginElement(u"t", other[0], other);
    writer.text(u"&amp;");
    writer.endElement(u"t", other[0]);
    writer.endElement(u"r", own);
    EXPECT_TRUE(writer.close());
    EXPECT_EQ(testText(sink->bytes()),
              "\xEF\xBB\xBF<?xml version=\"1.0\" encoding=\"utf-8\"?>\n"
              "<r xmlns=\"own\" a=\"1&#13;\" xml:lang=\"en\">\n"
              "\t<!-- note -->\n"
              "\t<e xmlns:ns0001=\"other\">\n"
              "\t\t<ns0001:f />\n"
              "\t</e>\n"
              "\t<ns0001:t xmlns:ns0001=\"other\">&amp;</ns0001:t>\n"
              "</r>\n");
}

TEST_F(xmlWriterTest, HostileTextReadsBackInBothEncodings) {
    const cmnString hostile = u"R&D \"'><x y=\"--> ]]> \t\u00E9\U0001F600&amp;";
    for (const cmnEncoding encoding : {cmnEncoding::Utf8, cmnEncoding::Utf16}) {
        sink = std::make_shared<cmnStreamVector>();
        const xmlNamespace* ns = namespaces.add(hostile);
        xmlAttributes attributes;
        attributes.add(u"v", hostile);
        xmlWriter writer(sink, encoding, namespaces, false, false);
        ASSERT_TRUE(writer.declaration() && writer.comment(hostile) && writer.beginElement(u"r", ns, attributes) &&
                    writer.textEscaped(hostile) && writer.endElement(u"r", ns) && writer.close());
        EXPECT_EQ(readBack(), cmnFormat("?xml<%ls|r v=%ls>[%ls]</%ls|r>", hostile, hostile, hostile, hostile));
    }
}

TEST_F(xmlWriterTest, NamespacesThatShareAPrefixStayApart) {
    const xmlNamespace* both[] = {namespaces.get(xmlNamespaceId_t::PrivateTicket),
                                  namespaces.get(xmlNamespaceId_t::PrivateXps)};
    xmlWriter writer(sink, cmnEncoding::Utf8, namespaces, false, false);
    writer.beginElement(u"r", nullptr, both);
    EXPECT_TRUE(writer.namespaceMap().prefix(both[0]) == u"zel");
    EXPECT_TRUE(writer.namespaceMap().prefix(both[1]) == u"zel12");
}

TEST_F(xmlWriterTest, ReportsABadEncodingAndAFullStream) {
    EXPECT_THROW(xmlWriter(sink, cmnEncoding(3), namespaces, false, false), cmnException);
    xmlWriter writer(std::make_shared<cmnStreamMem>(std::vector<uint8_t>(4), cmnStreamAccess::Write), cmnEncoding::Utf8,
                     namespaces, false, false);
    writer.declaration();
    EXPECT_FALSE(writer.close());
}

}  // namespace
