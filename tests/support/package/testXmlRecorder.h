#pragma once

#include "xml/xmlReader.h"

// Writes down what a consumer is told, as "<name a=1>", "</name>", "[text]" and "?name". A name in a namespace is
// preceded by the URI's last segment and "|".
struct testXmlRecorder : xmlConsumer {
    std::string events;
    bool withLines = false;

    static std::string spell(const xmlName_t& name) {
        const cmnStringView uri = name.nsUri();
        return name.ns ? cmnFormat("%ls|%ls", uri.substr(uri.rfind(u'/') + 1), name.local) : palToUtf8(name.local);
    }

    xmlResult beginElement(const xmlName_t& name, xmlNamespaceList, const xmlAttributes& attributes,
                           xmlReader& reader) override {
        events += "<" + spell(name);
        for (const xmlAttribute_t& attribute : attributes) {
            // Through data(), so that a missing terminator shows.
            events += cmnFormat(" %s=%ls", spell({attribute.local.data(), attribute.ns}), attribute.value.data());
        }
        events += withLines ? cmnFormat(">%u", reader.line()) : ">";
        return xmlResult::Ok;
    }
    xmlResult endElement(const xmlName_t& name, xmlReader&) override { return note("</" + spell(name) + ">"); }
    xmlResult text(cmnStringView characters, xmlReader&) override {
        return note(cmnFormat("[%ls]", characters.data()));
    }
    xmlResult comment(cmnStringView characters, xmlReader&) override { return note(palToUtf8(characters)); }
    xmlResult instruction(const xmlName_t& name, const xmlAttributes& attributes, xmlReader& reader) override {
        note("?" + palToUtf8(name.local));
        return xmlConsumer::instruction(name, attributes, reader);
    }

private:
    xmlResult note(const std::string& event) {
        events += event;
        return xmlResult::Ok;
    }
};
