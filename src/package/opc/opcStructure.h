// What the package's own two XML vocabularies, content types and relationships, have in common: a root without
// attributes that holds a flat list of empty elements, all in one namespace.
#pragma once

#include <functional>

#include "xml/xmlAttributes.h"

class opcPackage;
class xmlReader;
class xmlWriter;

// Each records, under `function`, why it answers false.
bool opcCheckNamespace(const xmlReader& reader, const char* function, const xmlName_t& name, xmlNamespaceId_t wanted);
bool opcCheckRoot(const xmlReader& reader, const char* function, const xmlName_t& name, const xmlAttributes& attributes,
                  cmnStringView wanted);

struct opcStructurePart_t {
    cmnStringView name;
    xmlNamespaceId_t ns;
    cmnStringView root;
    bool compress;
    bool byteOrderMark;
};

// Writes such a part into `target`; `children` writes what the root holds.
bool opcWriteStructurePart(opcPackage& target, const opcStructurePart_t& part,
                           const std::function<bool(xmlWriter&)>& children);
