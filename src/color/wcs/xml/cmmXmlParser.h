// The colour module's own XML parser. It is lenient on purpose: what it does not understand it skips up to the
// next "<", and the end of the stream is the end of the document, wherever it comes. Of 16-bit text, in either byte
// order, it keeps the low bytes. Text counts only where it directly follows a start tag.
#pragma once

#include <functional>

#include "color/wcs/xml/cmmXmlElement.h"

enum class cmmXmlPhase_t { Begin, End };

struct cmmXmlEvent_t {
    cmmXmlPhase_t phase;
    cmmXmlNodeType_t type;
    // The name where something begins; the value or content where it ends.
    std::string_view token;
    bool wide;
};

// Returns true to stop the parse.
using cmmXmlHandler_t = std::function<bool(const cmmXmlEvent_t&)>;

// Reads the stream to its end; the last event is DocumentEnd. Throws XmlSyntax for a "<" that is followed by a
// character outside printable ASCII.
void cmmXmlParse(cmmStream& stream, const cmmXmlHandler_t& handler);

// Also throws XmlSyntax for nesting deeper than 256, and OutOfMemory for millions of nodes.
cmmXmlElement_t cmmXmlParseTree(cmmStream& stream);
