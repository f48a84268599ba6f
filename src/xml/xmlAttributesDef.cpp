/*
 * Words the failures of table-driven attribute parsing and passes them to the reader's reject().
 */
#include "xml/xmlAttributesDef.h"

#include "xml/xmlReader.h"

namespace {

constexpr const char* kFunction = "xmlAttributesDef_t::parse";

}  // namespace

bool xmlAttributeFailure::unexpected(const xmlReader& reader, const xmlName_t& name) {
    // The leading %ls[%u] gets no argument here; reject() has to supply both values ahead of those
    // passed.
    return reader.reject(kFunction, "%ls[%u]: Unexpected attribute; nm: %ls, ns: %ls", name.local, name.nsUri());
}

bool xmlAttributeFailure::duplicate(const xmlReader& reader, cmnStringView name) {
    return reader.reject(kFunction, "%ls[%u]: Duplicate attribute; nm: %ls", name);
}

bool xmlAttributeFailure::missing(const xmlReader& reader, cmnStringView name) {
    return reader.reject(kFunction, "%ls[%u]: Required attribute missing; nm: %ls", name);
}

// For exceptions other than cmnException, whose thrower has already reported the problem.
bool xmlAttributeFailure::unparsed(const xmlReader& reader, cmnStringView name) {
    return reader.reject(kFunction, "%ls[%u]: Attribute parse failed; nm: %ls", name);
}
