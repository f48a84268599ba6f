#include "package/opc/opcMarkup.h"

#include "archiveFixtures.h"
#include "support/package/testXmlRecorder.h"

namespace {

// What the consumer sees inside the root, or the first message. It understands the prefix u, but not x or y.
std::string filtered(std::string_view content) {
    testErrorLog log;
    xmlNamespaceTbl namespaces;
    const std::string xml = cmnFormat("<r xmlns:mc='%ls' xmlns:u='u' xmlns:x='x' xmlns:y='y'>%s</r>",
                                      namespaces.get(xmlNamespaceId_t::MarkupCompatibility)->uri, content);
    testXmlRecorder recorder;
    opcMarkup markup({namespaces.add(u"u")->id, xmlNamespaceId_t::MarkupCompatibility}, recorder);
    xmlReader reader(u"/p", std::make_shared<cmnStreamMem>(testBytes(xml)), namespaces, {.text = true});
    try {
        if (reader.parseAll(markup)) {
            return recorder.events.substr(3, recorder.events.size() - 7);
        }
    } catch (const cmnException&) {
    }
    return log.events().at(0).message;
}

std::string alternate(const std::string& branches) {
    return "<mc:AlternateContent mc:Ignorable='y'>" + branches + "</mc:AlternateContent>";
}

const std::string kKnown = "<mc:Choice Requires='u'><known/></mc:Choice>";
const std::string kUnknown = "<mc:Choice Requires='u x'><unknown/></mc:Choice>";
const std::string kFallback = "<mc:Fallback>lost<fallback/></mc:Fallback>";

TEST(opcMarkup, PassesWhatTheConsumerIsMeantToSee) {
    const std::pair<std::string, const char*> cases[] = {
        {"<x:a x:k='1'>t</x:a>", "<x|a x|k=1>[t]</x|a>"},
        {"<a mc:Ignorable='x' k='1' x:k='2' y:k='3' mc:PreserveElements='x:*'/>", "<a k=1 y|k=3></a>"},
        {"<a mc:Ignorable='x'><x:b>t<c mc:Bad=''/></x:b><d/></a>", "<a><d></d></a>"},
        {"<a mc:Ignorable=' x\tu '><u:b u:k='1'/></a><x:c/>", "<a><u|b u|k=1></u|b></a><x|c></x|c>"},
        {"<a mc:ProcessContent='x:A' mc:Ignorable='x'><x:B><b/></x:B><x:A k=''>t<c/></x:A></a>", "<a><c></c></a>"},
        {"<x:A mc:Ignorable='x y' mc:ProcessContent='x:*'><b/><y:A><c/></y:A></x:A>", "<b></b>"},
        {"<a mc:Ignorable='x' mc:ProcessContent='x:A'><b mc:Ignorable='y' x:k=''><x:A><c/></x:A><y:d/></b><y:e/></a>",
         "<a><b><c></c></b><y|e></y|e></a>"},
        {"<a mc:Ignorable='x'><b mc:Ignorable='x' mc:ProcessContent='x:A'/><x:A><c/></x:A></a>", "<a><b></b></a>"},
        {"<a mc:MustUnderstand='u'/>", "<a></a>"},
        {alternate(kUnknown + "<y:note/>" + kKnown + kKnown + kFallback), "<known></known>"},
        {alternate(kUnknown + kFallback), "<fallback></fallback>"},
        {alternate(kUnknown), ""},
        {alternate("<mc:Choice Requires='u'>" + alternate(kUnknown + kFallback) + "</mc:Choice>"),
         "<fallback></fallback>"},
    };
    for (const auto& [content, expected] : cases) {
        EXPECT_EQ(filtered(content), expected) << content;
    }
}

TEST(opcMarkup, StopsAtABrokenRule) {
    const std::pair<std::string, const char*> cases[] = {
        {"<a mc:Ignorable='z'/>", "Unable to resolve namespaces in Ignorable attribute"},
        {"<a mc:MustUnderstand='u x'/>", "MustUnderstand namespace not supported; uri: x"},
        {"<a mc:ProcessContent='x:A'/>", "ProcessContent attribute appears without Ignorable attribute"},
        {"<a mc:PreserveAttributes='x:A'/>", "PreserveAttributes attribute appears without Ignorable attribute"},
        {"<a mc:Ignorable='x' mc:ProcessContent='y:A'/>", "ProcessContent namespace is not ignorable; ns: y"},
        {"<a mc:Ignorable='x' mc:ProcessContent='A'/>", "ProcessContent namespace is not ignorable; ns: <nul>"},
        {"<a mc:Other=''/>", "Unrecognized attribute; nm: Other"},
        {kKnown, "Unexpected MarkupCompatiblity element; nm: Choice"},
        {alternate(kFallback), "AlternateContent had no Choice elements"},
        {alternate(kUnknown + kFallback + kKnown), "Choice appears after Fallback already encountered"},
        {alternate(kUnknown + kFallback + kFallback), "Multiple Fallbacks encountered"},
        {alternate(alternate(kKnown)), "Nested AlternateContent elements not allowed"},
        {alternate("<x:a/>"), "Non-ignored child element of alternate content; nm: a"},
        {alternate("<mc:Choice/>"), "Choice is missing Requires attribute"},
        {alternate("<mc:Choice Requires='z'/>"), "Choice requiring unknown namespaces"},
        {alternate("<mc:Choice Requires='u' k=''/>"), "Unprefixed attribute not allowed; nm: k"},
        {alternate("<mc:Choice Requires='u' x:k=''/>"), "Unrecognized attribute; nm: k"},
        {alternate(kKnown + "<mc:Fallback xml:lang='en'/>"),
         "Element may not contain xml:lang or xml:space attributes"},
    };
    for (const auto& [content, error] : cases) {
        EXPECT_EQ(filtered(content), std::string("/p[1]: ") + error) << content;
    }
}

}  // namespace
