/*
 * Keeps each declared namespace's prefix at the index of its id, and uses the length of declared_
 * noted at each push to clear, on pop, just what that scope declared.
 */
#include "xml/xmlNamespaceMap.h"

xmlNamespaceMap::xmlNamespaceMap(const xmlNamespaceTbl& table) {
    const xmlNamespace& xml = *table.get(xmlNamespaceId_t::Xml);
    addMap(xmlNamespaceTbl::standardPrefix(xml), xml);
}

void xmlNamespaceMap::scopePop() {
    if (scopeStarts_.empty()) {
        return;
    }
    for (; declared_.size() > scopeStarts_.back(); declared_.pop_back()) {
        prefixes_[declared_.back()].reset();
    }
    scopeStarts_.pop_back();
}

void xmlNamespaceMap::addMap(cmnString prefix, const xmlNamespace& ns) {
    if (ns.index() >= prefixes_.size()) {
        prefixes_.resize(ns.index() + 1);
    }
    declared_.push_back(ns.index());
    prefixes_[ns.index()] = std::move(prefix);
}

bool xmlNamespaceMap::isDeclared(const xmlNamespace& ns) const {
    // An empty prefix counts as declared, being the default namespace; prefix() answers empty in
    // both cases, so only this tells them apart.
    return ns.index() < prefixes_.size() && prefixes_[ns.index()].has_value();
}

cmnStringView xmlNamespaceMap::prefix(const xmlNamespace* ns) const {
    return ns && isDeclared(*ns) ? cmnStringView(*prefixes_[ns->index()]) : cmnStringView();
}
