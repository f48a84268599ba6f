/*
 * Checks and writes the plain XML parts that a package keeps about itself. A check that fails
 * passes its message to the reader's reject() and answers what that gives. Writing opens a member
 * in the target's archive, wraps it in an xmlWriter and lets the caller's function fill in the
 * root element.
 */
#include "package/opc/opcStructure.h"

#include "config/cfgBase.h"
#include "package/opc/opcPackage.h"
#include "xml/xmlReader.h"
#include "xml/xmlWriter.h"

bool opcCheckNamespace(const xmlReader& reader, const char* function, const xmlName_t& name, xmlNamespaceId_t wanted) {
    return name.nsId() == wanted ||
           reader.reject(function, "%ls[%u]: Invalid element encountered; nm: %ls, ns: %ls", name.local, name.nsUri());
}

bool opcCheckRoot(const xmlReader& reader, const char* function, const xmlName_t& name, const xmlAttributes& attributes,
                  cmnStringView wanted) {
    if (name.local != wanted) {
        return reader.reject(function, "%ls[%u]: Unexpected element encountered; nm: %ls", name.local);
    }
    return attributes.empty() ||
           reader.reject(function, "%ls[%u]: Unexpected attribute for %ls element; nm: %ls, ns: %ls", wanted,
                         name.local, name.nsUri());
}

bool opcWriteStructurePart(opcPackage& target, const opcStructurePart_t& part,
                           const std::function<bool(xmlWriter&)>& children) {
    // Stored as one member, not as pieces.
    cmnStreamRef stream = target.archive().partCreate(part.name, false, part.compress);
    if (!stream) {
        return false;
    }
    xmlWriter writer(std::move(stream), cmnEncoding::Utf8, target.namespaces(), target.settings().formattedXml(),
                     part.byteOrderMark);
    const xmlNamespace* ns = target.namespaces().get(part.ns);
    writer.defaultNamespaceSet(ns);
    // The chain stops at the first failure, so if `children` answers false, neither the end tag
    // nor close() follows.
    return writer.declaration() && writer.beginElement(part.root, ns) && children(writer) &&
           writer.endElement(part.root, ns) && writer.close();
}
