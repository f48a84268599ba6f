#pragma once

#include "xml/xmlAttributes.h"

class xmlReader;

// What a consumer answers (Fail, Ok or Stop) and what a parse answers (any of them).
enum class xmlResult : uint32_t {
    Fail,    // the parse fails; whoever answers this has recorded why
    Ok,      // go on; of a parse: the document is complete
    Stop,    // stop at once, without an error
    Pending  // the source has no more data yet
};

constexpr xmlResult xmlOkIf(bool succeeded) { return succeeded ? xmlResult::Ok : xmlResult::Fail; }

// Receives a document from an xmlReader. Every text handed over points into the reader's buffer, is followed by
// a NUL and is valid only during the call. An exception thrown here fails the parse and passes through it.
class xmlConsumer {
public:
    virtual ~xmlConsumer() = default;

    // `declared` lists the namespaces that this tag declares, in the order of its xmlns attributes.
    virtual xmlResult beginElement(const xmlName_t& name, xmlNamespaceList declared, const xmlAttributes& attributes,
                                   xmlReader& reader) = 0;
    // The name is that of the end tag; the reader does not compare it with the start tag's.
    virtual xmlResult endElement(const xmlName_t& name, xmlReader& reader);
    // One run of character data between two tags, with its references expanded.
    virtual xmlResult text(cmnStringView characters, xmlReader& reader);
    // The whole comment, markers included.
    virtual xmlResult comment(cmnStringView characters, xmlReader& reader);
    // A processing instruction or the XML declaration. Refuses encodings other than UTF-8 and UTF-16.
    virtual xmlResult instruction(const xmlName_t& name, const xmlAttributes& attributes, xmlReader& reader);
};
