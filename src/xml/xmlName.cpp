/*
 * Translates between the spelling of a qualified name and its namespace: setName() reads a prefix
 * through the reader's scopes, qnameBuild() spells one from the writer's declarations.
 */
#include "xml/xmlName.h"

#include "xml/xmlNamespaceHash.h"
#include "xml/xmlNamespaceMap.h"

bool xmlName_t::setName(const xmlNamespaceHash& scopes, cmnStringView text, bool useDefault) {
    const size_t colon = text.find(u':');
    if (colon == text.npos) {
        *this = {text, useDefault ? scopes.resolve({}) : nullptr};
        return true;
    }
    const xmlNamespace* prefixed = scopes.require(text.substr(0, colon));
    // On an unknown prefix the name keeps its former value.
    if (prefixed) {
        *this = {text.substr(colon + 1), prefixed};
    }
    return prefixed != nullptr;
}

void xmlName_t::qnameBuild(cmnString& out, const xmlNamespaceMap& map) const {
    if (const cmnStringView prefix = map.prefix(ns); !prefix.empty()) {
        out.append(prefix).push_back(u':');
    }
    out.append(local);
}
