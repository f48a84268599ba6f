/*
 * Stores attributes, with their values where needed, and finds them by linear search.
 */
#include "xml/xmlAttributes.h"

void xmlAttributes::add(cmnStringView local, const xmlNamespace* ns, cmnString value) {
    // List nodes stay put as others are added, so earlier views remain valid.
    addView({{local, ns}, ownedValues_.emplace_front(std::move(value))});
}

const xmlAttribute_t* xmlAttributes::find(cmnStringView local, xmlNamespaceId_t ns) const {
    for (const xmlAttribute_t& attribute : entries_) {
        if (attribute.is(ns, local)) {
            return &attribute;
        }
    }
    return nullptr;
}
