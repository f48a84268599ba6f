#pragma once

#include "xml/xmlNamespace.h"

#include <optional>
#include <vector>

// The namespaces declared so far while a document is written, each with its prefix.
class xmlNamespaceMap {
public:
    // Starts with one scope, which declares the prefix xml.
    explicit xmlNamespaceMap(const xmlNamespaceTbl& table);

    void scopePush() { scopeStarts_.push_back(declared_.size()); }
    // Ends the declarations of the innermost scope. Does nothing when only the initial scope is left.
    void scopePop();
    // The number of scopes pushed above the initial one.
    size_t depth() const { return scopeStarts_.size(); }

    // Declares, in the innermost scope, a namespace that has no declaration. No prefix makes it the default.
    void addMap(cmnString prefix, const xmlNamespace& ns);
    bool isDeclared(const xmlNamespace& ns) const;
    // Empty for the default namespace, for one that is not declared and for null.
    cmnStringView prefix(const xmlNamespace* ns) const;

private:
    std::vector<std::optional<cmnString>> prefixes_;  // by namespace id
    std::vector<uint32_t> declared_;
    std::vector<size_t> scopeStarts_;
};
