#pragma once

#include "common/stream/cmnTranscode.h"
#include "xml/xmlAttributes.h"
#include "xml/xmlNamespaceMap.h"

#include <memory>

// Writes one XML document. An operation answers false when the stream refuses its bytes, and records nothing.
// Only close() tells whether everything reached the stream.
class xmlWriter {
public:
    // Throws for an encoding other than UTF-8 and UTF-16. `formatted` adds line breaks and tab indentation.
    xmlWriter(cmnStreamRef stream, cmnEncoding encoding, const xmlNamespaceTbl& namespaces, bool formatted,
              bool byteOrderMark);
    ~xmlWriter();

    // The namespace that is declared as the default: its elements and attributes are written without a prefix.
    // Set it before the element that declares it.
    void defaultNamespaceSet(const xmlNamespace* ns) { defaultNamespace_ = ns; }
    const xmlNamespaceTbl& namespaces() const { return namespaces_; }
    // What is declared at present, for xmlName_t::qnameBuild.
    const xmlNamespaceMap& namespaceMap() const { return map_; }

    bool declaration();
    // Declares those of `declare` that no open element has declared, then likewise the namespaces of the element
    // and its attributes. Attribute values are escaped.
    bool beginElement(cmnStringView local, const xmlNamespace* ns, xmlNamespaceList declare = {},
                      const xmlAttributes& attributes = {});
    bool beginElement(cmnStringView local, const xmlNamespace* ns, const xmlAttributes& attributes) {
        return beginElement(local, ns, {}, attributes);
    }
    bool endElement(cmnStringView local, const xmlNamespace* ns);
    bool emptyElement(cmnStringView local, const xmlNamespace* ns, const xmlAttributes& attributes) {
        return beginElement(local, ns, attributes) && endElement(local, ns);
    }
    // Character data as it stands: for text that is known to need no escaping.
    bool text(cmnStringView characters);
    bool textEscaped(cmnStringView characters);
    bool comment(cmnStringView characters);

    // Passes on what has been written so far; over a piece stream this ends the current piece.
    bool flush();
    // Passes on what is pending and lets go of the stream. If nobody else holds the stream it is closed as well,
    // and a failure of that is answered. Further calls answer true.
    bool close();
    // The stream given at construction; null after close().
    cmnStream* stream() const { return target_.get(); }

private:
    void declareIfNew(const xmlNamespace* ns);
    void closeStartTag(bool breakLine);
    void indent(size_t depth);
    bool emit();

    cmnStreamRef target_;
    std::shared_ptr<cmnTranscode> encoder_;
    const xmlNamespaceTbl& namespaces_;
    xmlNamespaceMap map_;
    const xmlNamespace* defaultNamespace_ = nullptr;
    cmnString pending_;
    cmnString declarations_;
    bool formatted_;
    bool startTagOpen_ = false;
    bool hasText_ = false;
};
