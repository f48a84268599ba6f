#include "support/job/testTicket.h"

#include "common/cmnFormat.h"
#include "xml/xmlNamespace.h"

std::string testTicket(std::string_view content) {
    using enum xmlNamespaceId_t;
    const xmlNamespaceTbl table;
    std::string declarations;
    for (const xmlNamespaceId_t id : {Psf, Psk, PrivateTicket, Xsi, Xsd}) {
        declarations +=
            cmnFormat(" xmlns:%s='%s'", xmlNamespaceTbl::standardPrefix(*table.get(id)), table.get(id)->uri);
    }
    return cmnFormat("<psf:PrintTicket version='1'%s>%s</psf:PrintTicket>", declarations, content);
}

std::string testFeature(std::string_view name, std::string_view option, std::string_view content) {
    return cmnFormat("<psf:Feature name='%s'><psf:Option name='%s'>%s</psf:Option></psf:Feature>", name, option,
                     content);
}

std::string testScored(std::string_view name, int value) {
    return cmnFormat(
        "<psf:ScoredProperty name='%s'><psf:Value xsi:type='xsd:integer'>%d</psf:Value></psf:ScoredProperty>", name,
        value);
}

std::string testParameter(std::string_view name, int value) {
    return cmnFormat(
        "<psf:ParameterInit name='%s'><psf:Value xsi:type='xsd:integer'>%d</psf:Value></psf:ParameterInit>", name,
        value);
}

std::string testParameter(std::string_view name, std::string_view value) {
    return cmnFormat("<psf:ParameterInit name='%s'><psf:Value xsi:type='xsd:string'>%s</psf:Value></psf:ParameterInit>",
                     name, value);
}

std::string testResolution(int dpi) {
    return testFeature("psk:PageResolution", "psk:Option",
                       testScored("psk:ResolutionX", dpi) + testScored("psk:ResolutionY", dpi));
}
