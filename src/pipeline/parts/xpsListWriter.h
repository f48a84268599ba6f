#pragma once

#include "package/opc/opcPart.h"
#include "pipeline/xpsMessage.h"
#include "xml/xmlWriter.h"

// Writes a part that is one root element around a flat list of empty ones. An incomplete part is stored as
// interleaved pieces, one for each flush().
class xpsListWriter {
public:
    // Null when the target's archive cannot create the part. `root` is a static text.
    static std::unique_ptr<xpsListWriter> Create(const opcPart& part, opcPackage& target, xmlNamespaceId_t ns,
                                                 cmnStringView root);

    bool rootBegin();
    bool element(cmnStringView name, const xmlAttributes& attributes);
    bool flush() { return writer_.flush(); }
    // Ends the root element and the stream, and marks the part as written. This alone records its failure.
    bool finish(opcPart& part, const xpsMessage_t& notFinished);

private:
    xpsListWriter(cmnStreamRef stream, opcPackage& target, xmlNamespaceId_t ns, cmnStringView root);

    xmlWriter writer_;
    const xmlNamespace* ns_;
    cmnStringView root_;
};
