#pragma once

#include "common/cmnContainers.h"
#include "xml/xmlNamespace.h"

#include <vector>

// The prefixes in scope while a document is read. The empty prefix stands for the default namespace.
// Entering and leaving an element that declares nothing allocates nothing.
class xmlNamespaceHash {
public:
    // Starts with one scope, which maps the prefix xml.
    explicit xmlNamespaceHash(xmlNamespaceTbl& table);

    void scopePush() { ++depth_; }
    // Ends the innermost scope and uncovers what it hid. False when only the initial scope is left.
    bool scopePop();
    // The number of scopes pushed above the initial one.
    size_t depth() const { return depth_; }

    // Maps the prefix in the innermost scope. An empty prefix with an empty URI removes the default namespace
    // for that scope and answers null. Throws when there are unreasonably many.
    const xmlNamespace* addMap(cmnStringView prefix, cmnStringView uri);
    // The innermost mapping of the prefix; null if there is none. Records nothing.
    const xmlNamespace* resolve(cmnStringView prefix) const { return prefix.empty() ? default_ : lookup(prefix); }
    // As resolve(), for a prefix that has to be in scope: records an event if it is not.
    const xmlNamespace* require(cmnStringView prefix) const;

    xmlNamespaceTbl& table() const { return table_; }

private:
    struct Hidden {
        size_t depth;
        cmnString prefix;
        const xmlNamespace* outer;
    };

    const xmlNamespace* lookup(cmnStringView prefix) const;
    void bind(cmnStringView prefix, const xmlNamespace* ns);

    xmlNamespaceTbl& table_;
    const xmlNamespace* default_ = nullptr;
    cmnTextMap<const xmlNamespace*> prefixes_;
    std::vector<Hidden> hidden_;
    size_t depth_ = 0;
};
