/*
 * Tracks which namespace a prefix means while scopes open and close. Only the current mappings are
 * held, in default_ and prefixes_; a declaration first saves what it replaces in hidden_, tagged
 * with the scope's depth. Leaving a scope takes those records back from the end, so the mappings
 * outside it apply again.
 */
#include "xml/xmlNamespaceHash.h"

#include "common/cmnErrorLog.h"
#include "common/cmnException.h"

xmlNamespaceHash::xmlNamespaceHash(xmlNamespaceTbl& table) : table_(table) {
    bind(u"xml", table.get(xmlNamespaceId_t::Xml));
}

bool xmlNamespaceHash::scopePop() {
    if (depth_ == 0) {
        return false;
    }
    // Going backwards matters when one scope maps a prefix twice: from 1 to 2 to 3, it saves 1 and
    // 2, and restoring 2 and then 1 ends at 1.
    for (; !hidden_.empty() && hidden_.back().depth == depth_; hidden_.pop_back()) {
        bind(hidden_.back().prefix, hidden_.back().outer);
    }
    --depth_;
    return true;
}

const xmlNamespace* xmlNamespaceHash::addMap(cmnStringView prefix, cmnStringView uri) {
    constexpr size_t kMaxInScope = 1 << 17;
    if (hidden_.size() == kMaxInScope) {
        throw cmnException("xmlNamespaceHash::addMap", "Too many namespace declarations in scope");
    }
    const xmlNamespace* ns = prefix.empty() && uri.empty() ? nullptr : table_.add(uri);
    // Saved before bind() replaces it; a null `outer` makes scopePop() remove the mapping.
    hidden_.push_back({depth_, cmnString(prefix), resolve(prefix)});
    bind(prefix, ns);
    return ns;
}

const xmlNamespace* xmlNamespaceHash::require(cmnStringView prefix) const {
    const xmlNamespace* ns = resolve(prefix);
    if (!ns) {
        cmnErrorLog::Record(cmnErrorCategory::Xml, cmnErrorCode::Failure, "xmlNamespaceHash::resolve",
                            "Failed to locate namespace in scope matching prefix; pfx: %ls", prefix);
    }
    return ns;
}

const xmlNamespace* xmlNamespaceHash::lookup(cmnStringView prefix) const {
    const auto mapping = prefixes_.find(prefix);
    return mapping == prefixes_.end() ? nullptr : mapping->second;
}

void xmlNamespaceHash::bind(cmnStringView prefix, const xmlNamespace* ns) {
    if (prefix.empty()) {
        default_ = ns;
    } else if (ns) {
        prefixes_.insert_or_assign(cmnString(prefix), ns);
    } else {
        prefixes_.erase(cmnString(prefix));
    }
}
