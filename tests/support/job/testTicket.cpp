/*
 * Builds PrintTicket markup by nesting strings: testElement() and testValue() write the basic
 * elements, the functions after them combine these into features, properties and parameters, and
 * testTicket() wraps the result in a root with the namespace declarations. Text goes in unescaped,
 * so markup passes through as content, and a caller must escape a literal ampersand or quote
 * itself.
 */
#include "support/job/testTicket.h"

#include "common/cmnFormat.h"
#include "xml/xmlNamespace.h"

std::string testTicket(std::string_view content) {
    using enum xmlNamespaceId_t;
    // URIs and prefixes come from the program's own table. Xsi and Xsd are needed because
    // testValue() writes an xsi:type attribute with an xsd: type name.
    const xmlNamespaceTbl table;
    std::string declarations;
    for (const xmlNamespaceId_t id : {Psf, Psk, PrivateTicket, Xsi, Xsd}) {
        declarations +=
            cmnFormat(" xmlns:%s='%s'", xmlNamespaceTbl::standardPrefix(*table.get(id)), table.get(id)->uri);
    }
    return cmnFormat("<psf:PrintTicket version='1'%s>%s</psf:PrintTicket>", declarations, content);
}

std::string testElement(std::string_view element, std::string_view name, std::string_view content) {
    return cmnFormat("<psf:%s%s>%s</psf:%s>", element, name.empty() ? "" : cmnFormat(" name='%s'", name), content,
                     element);
}

std::string testValue(std::string_view type, std::string_view text) {
    return cmnFormat("<psf:Value xsi:type='xsd:%s'>%s</psf:Value>", type, text);
}

std::string testFeature(std::string_view name, std::string_view option, std::string_view content,
                        std::string_view subFeatures) {
    // The sub-features land after the closed Option, as its siblings inside the Feature.
    return testElement("Feature", name, testElement("Option", option, content).append(subFeatures));
}

std::string testScored(std::string_view name, int value) {
    return testElement("ScoredProperty", name, testValue("integer", std::to_string(value)));
}

// The type of the argument chooses the overload: the number 5 is written as xsd:integer, the text
// "5" as xsd:string. `more` follows the value inside the property.
std::string testScored(std::string_view name, std::string_view value, std::string_view more) {
    return testElement("ScoredProperty", name, testValue("string", value).append(more));
}

std::string testScoredRef(std::string_view name, std::string_view parameter, std::string_view more) {
    return testElement("ScoredProperty", name, testElement("ParameterRef", parameter).append(more));
}

std::string testEmbedded(std::string_view base64) {
    return testElement("Property", "zel:Embedded", testValue("string", base64));
}

std::string testMediaAndBin(std::string_view type, int bin) {
    return testFeature("zel:MediaType", type) +
           testFeature("zel:InputBin", "psk:Manual",
                       testElement("Property", "zel:SelectionIndex", testValue("integer", std::to_string(bin))));
}

std::string testParameter(std::string_view name, int value) {
    return testElement("ParameterInit", name, testValue("integer", std::to_string(value)));
}

std::string testParameter(std::string_view name, std::string_view value) {
    return testElement("ParameterInit", name, testValue("string", value));
}

std::string testResolution(int dpi) {
    return testFeature("psk:PageResolution", "psk:Option",
                       testScored("psk:ResolutionX", dpi) + testScored("psk:ResolutionY", dpi));
}

std::string testNUp(int pages, std::string_view subFeatures) {
    // The empty option name yields an Option without a name attribute.
    return testFeature("psk:DocumentNUp", "", testScored("psk:PagesPerSheet", pages), subFeatures);
}
