#pragma once

#include "xml/xmlNamespace.h"

class xmlNamespaceHash;
class xmlNamespaceMap;

// A qualified name that does not own its text. Names are equal when namespace and local name (case matters) are.
struct xmlName_t {
    cmnStringView local;
    const xmlNamespace* ns = nullptr;

    bool operator==(const xmlName_t& other) const { return ns == other.ns && local == other.local; }

    xmlNamespaceId_t nsId() const { return ns ? ns->id : xmlNamespaceId_t::None; }
    bool is(xmlNamespaceId_t id, cmnStringView localName) const { return nsId() == id && local == localName; }
    // For messages: the namespace's URI, or "<nul>".
    cmnStringView nsUri() const { return ns ? cmnStringView(ns->uri) : cmnStringView(u"<nul>"); }

    // Resolves "prefix:local" (split at the first colon) in a reader's scopes; `local` then points into `text`.
    // A text without a prefix gets the default namespace only if `useDefault`. An unknown prefix is recorded
    // and answers false.
    bool setName(const xmlNamespaceHash& scopes, cmnStringView text, bool useDefault = false);
    // Appends the name as a writer spells it at present: "prefix:local", or the local name alone.
    void qnameBuild(cmnString& out, const xmlNamespaceMap& map) const;
};

// A name that outlives the callback that delivered it.
struct xmlOwnedName {
    cmnString local;
    const xmlNamespace* ns = nullptr;

    xmlOwnedName() = default;
    explicit xmlOwnedName(const xmlName_t& name) : local(name.local), ns(name.ns) {}

    xmlName_t view() const { return {local, ns}; }
    operator xmlName_t() const { return view(); }
    bool operator==(const xmlOwnedName&) const = default;
};
