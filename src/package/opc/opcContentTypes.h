#pragma once

#include "common/cmnContainers.h"
#include "package/opc/opcPart.h"
#include "xml/xmlConsumer.h"

class xmlWriter;

// The content-types part. It is read only as far as each question needs, so that an interleaved package can be
// processed before the part is complete.
class opcContentTypes : public opcPart, private xmlConsumer {
public:
    explicit opcContentTypes(opcPackage& package);
    ~opcContentTypes() override;

    // The Override for the name, else the Default for its extension, reading further pieces until one is known.
    bool typeLookup(cmnStringView partName, opcPartType_t& type);

    // A key that is already there is recorded and answers false.
    bool addOverride(opcPartType_t type, cmnStringView partName);
    bool addDefault(opcPartType_t type, cmnStringView extension);
    // The extensions of the packages that the system writes.
    bool addStandardDefaults();

    // Reads the next stretch of the part.
    bool digest() override;
    bool write(opcPackage& target) override;

    // Other for a text that is not recognised; "Unknown" for a type that has no text.
    static opcPartType_t typeFromText(cmnStringView contentType);
    static cmnStringView typeText(opcPartType_t type);

private:
    enum class Scope { Document, Types, Default, Override };
    struct Entry {
        opcPartType_t type;
        size_t serial;
    };
    using Entries = cmnNoCaseMap<Entry>;

    xmlResult beginElement(const xmlName_t& name, xmlNamespaceList declared, const xmlAttributes& attributes,
                           xmlReader& reader) override;
    xmlResult endElement(const xmlName_t& name, xmlReader& reader) override;
    bool beginEntry(const xmlName_t& name, const xmlAttributes& attributes, xmlReader& reader);
    bool readerAdvance();
    static bool entriesWrite(xmlWriter& writer, const Entries& entries, cmnStringView element,
                             cmnStringView keyAttribute, size_t groups);

    Entries overrides_;
    Entries defaults_;
    std::unique_ptr<xmlReader> reader_;
    Scope scope_ = Scope::Document;
    bool failed_ = false;
};
