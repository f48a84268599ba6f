// Namespaces are interned once per job, so that names compare them by identity and code tests them by id.
#pragma once

#include "common/cmnContainers.h"

#include <cstdint>
#include <deque>
#include <span>

// The namespaces that every table starts with. Others are numbered from StandardCount in order of appearance.
enum class xmlNamespaceId_t : uint32_t {
    Xml,                  // the prefix xml; its URI here is the text "xml"
    Xps,                  // page, document and sequence markup
    Relationships,        // rel
    ContentTypes,         // cont
    Psf,                  // Print Schema framework
    Psk,                  // Print Schema keywords
    Xsd,                  // XML Schema
    Xsi,                  // XML Schema instance
    DiscardControl,       // dc
    ResourceKey,          // x, as in x:Key
    MarkupCompatibility,  // mc
    PrivateTicket,        // zel: our own PrintTicket keywords
    PrivateXps,           // zel: our own page markup extensions
    OemTicket,            // oem
    StandardCount,
    None = 0xFFFFFFFF  // the id of a name that has no namespace
};

// Owned by its xmlNamespaceTbl. A null `const xmlNamespace*` means "no namespace" everywhere.
struct xmlNamespace {
    xmlNamespaceId_t id;
    cmnString uri;

    uint32_t index() const { return static_cast<uint32_t>(id); }
};

using xmlNamespaceList = std::span<const xmlNamespace* const>;

// The job's namespaces. Entries stay where they are for the life of the table. Not locked.
class xmlNamespaceTbl {
public:
    // Starts with the standard namespaces.
    xmlNamespaceTbl();
    xmlNamespaceTbl(const xmlNamespaceTbl&) = delete;
    xmlNamespaceTbl& operator=(const xmlNamespaceTbl&) = delete;

    // The namespace with this URI, added under the next id if it is new. Throws when the table is full.
    const xmlNamespace* add(cmnStringView uri);
    // Null for an id that the table does not hold, None included.
    const xmlNamespace* get(xmlNamespaceId_t id) const;
    uint32_t count() const { return static_cast<uint32_t>(namespaces_.size()); }

    // The prefix that a namespace is written with: its customary one if it is standard, else ns0000, ns0001 ...
    static cmnString standardPrefix(const xmlNamespace& ns);

private:
    void addStandard();

    std::deque<xmlNamespace> namespaces_;
    cmnTextMap<const xmlNamespace*, cmnStringView> byUri_;
    size_t bytes_ = 0;
};
