/*
 * Stands between the XML reader and an inner consumer and applies the markup compatibility rules,
 * so that the inner consumer sees just what is left for it to judge. Each open element has a role
 * on a stack: Passed ones are forwarded, Transparent ones vanish but their children are
 * considered, Skipped ones vanish with their content, and Alternate ones choose among branches. An
 * Ignorable attribute opens a scope, whose namespaces and processed names are counted across
 * nested scopes and taken back when its element ends.
 */
#include "package/opc/opcMarkup.h"

#include "xml/xmlReader.h"

namespace {

constexpr xmlNamespaceId_t kMc = xmlNamespaceId_t::MarkupCompatibility;
constexpr const char* kBeginElement = "opcMarkup::beginElement";
constexpr const char* kProcessAttrs = "opcMarkup::processAttrs";

template <class... Args>
[[noreturn]] void violation(const xmlReader& reader, const char* function, std::string_view format,
                            const Args&... args) {
    reader.raise(cmnErrorCategory::Compatibility, cmnErrorCode::Failure, function, format, args...);
}

// The namespace index fills the first two characters, high half first, so the local name starts at
// a fixed place and different names cannot give the same key. Index 0x10002 gives the characters 1
// and 2.
cmnString processKey(const xmlNamespace& ns, cmnStringView local) {
    return cmnString{char16_t(ns.index() >> 16), char16_t(ns.index())}.append(local);
}

}  // namespace

// elements_ starts with one entry for the document itself, so that the root element has a parent
// too.
opcMarkup::opcMarkup(std::span<const xmlNamespaceId_t> understood, xmlConsumer& inner) : inner_(inner), elements_(1) {
    for (const xmlNamespaceId_t id : understood) {
        // isUnderstood tests the bit at a namespace's index, so the index of a known namespace has
        // to equal its id.
        understood_.set(uint32_t(id));
    }
}

std::vector<cmnStringView> opcMarkup::tokens(cmnStringView list, const xmlReader& reader) {
    constexpr cmnStringView kSeparators = u" \t\n\v\f\r";
    // In one part. Each may be held for as long as its element is open.
    constexpr size_t kMaxTokens = 1 << 19;
    std::vector<cmnStringView> result;
    // After the last token `end` is npos, from where the next search finds nothing. An empty list
    // gives no tokens. The results are views into `list`.
    for (size_t begin, end = 0; (begin = list.find_first_not_of(kSeparators, end)) != list.npos;) {
        if (++tokenCount_ > kMaxTokens) {
            violation(reader, kProcessAttrs, "%ls[%u]: Too many names in MarkupCompatibility attributes");
        }
        end = list.find_first_of(kSeparators, begin);
        result.push_back(list.substr(begin, end - begin));
    }
    return result;
}

std::vector<const xmlNamespace*> opcMarkup::resolvePrefixes(cmnStringView list, const xmlReader& reader,
                                                            const char* function, const char* failure) {
    std::vector<const xmlNamespace*> namespaces;
    for (const cmnStringView prefix : tokens(list, reader)) {
        // violation does not return, so a vector that comes back holds no null and callers may
        // dereference its entries.
        if (!namespaces.emplace_back(reader.scopes().resolve(prefix))) {
            violation(reader, function, failure);
        }
    }
    return namespaces;
}

xmlResult opcMarkup::beginElement(const xmlName_t& name, xmlNamespaceList declared, const xmlAttributes& attributes,
                                  xmlReader& reader) {
    Element& parent = elements_.back();
    if (parent.role == Role::Skipped) {
        // Nothing inside a skipped element is examined, but an entry is still pushed so that
        // endElement pops the right one.
        elements_.push_back({Role::Skipped});
        return xmlResult::Ok;
    }
    // Most elements of a page have only unprefixed attributes, which neither say nor lose anything here.
    const bool plain = std::ranges::none_of(attributes, &xmlAttribute_t::ns);
    // Comes before the role is decided, because an element's own Ignorable and ProcessContent
    // apply to its own name as well.
    const bool opensScope = !plain && processAttrs(attributes, reader);
    const Role role = parent.role == Role::Alternate ? branchRole(parent, name, attributes, reader)
                                                     : contentRole(name, attributes, reader);
    // `parent` refers into elements_, which may move when it grows, so it must not be used after
    // this.
    elements_.push_back({role, opensScope});
    return role == Role::Passed ? inner_.beginElement(name, declared, plain ? attributes : filter(attributes), reader)
                                : xmlResult::Ok;
}

xmlResult opcMarkup::endElement(const xmlName_t& name, xmlReader& reader) {
    const Element element = elements_.back();
    elements_.pop_back();
    if (element.opensScope) {
        scopeClose();
    }
    if (element.role == Role::Alternate && !element.hasChoice) {
        return xmlOkIf(reader.reject(cmnErrorCategory::Compatibility, cmnErrorCode::Failure, "opcMarkup::endElement",
                                     "%ls[%u]: AlternateContent had no Choice elements"));
    }
    return element.role == Role::Passed ? inner_.endElement(name, reader) : xmlResult::Ok;
}

xmlResult opcMarkup::text(cmnStringView characters, xmlReader& reader) {
    // Characters directly inside a Transparent, Alternate or Skipped element are dropped.
    return elements_.back().role == Role::Passed ? inner_.text(characters, reader) : xmlResult::Ok;
}

opcMarkup::Role opcMarkup::contentRole(const xmlName_t& name, const xmlAttributes& attributes,
                                       const xmlReader& reader) const {
    // Tested before isIgnorable, because an open scope counts this namespace as ignorable too. A
    // Choice or Fallback that arrives here is not a direct child of AlternateContent and is
    // refused.
    if (name.nsId() == kMc) {
        if (name.local != u"AlternateContent") {
            violation(reader, kBeginElement, "%ls[%u]: Unexpected MarkupCompatiblity element; nm: %ls", name.local);
        }
        checkAttrs(attributes, reader, Unprefixed::Refused);
        return Role::Alternate;
    }
    // An element that is not ignorable goes through even when its namespace is not understood;
    // judging it is left to the inner consumer.
    if (!isIgnorable(name.ns)) {
        return Role::Passed;
    }
    const bool processed = isProcessContent(name);
    if (processed) {
        checkAttrs(attributes, reader, Unprefixed::Allowed);
    }
    // Say x is ignorable but not understood, and ProcessContent lists x:Group. Then x:Group is
    // Transparent and its children are considered, while x:Note is Skipped. Were x understood,
    // both would be Passed.
    return isUnderstood(name.ns) ? Role::Passed : processed ? Role::Transparent : Role::Skipped;
}

opcMarkup::Role opcMarkup::branchRole(Element& alternate, const xmlName_t& name, const xmlAttributes& attributes,
                                      const xmlReader& reader) {
    bool selected = false;
    if (name.is(kMc, u"Choice")) {
        if (alternate.hasFallback) {
            violation(reader, kBeginElement, "%ls[%u]: Choice appears after Fallback already encountered");
        }
        checkAttrs(attributes, reader, Unprefixed::RequiresOnly);
        // choiceIsUnderstood stands first so that the Requires of a later Choice is still checked
        // once a branch has been selected. Of two understood Choices, the second is Skipped.
        selected = choiceIsUnderstood(attributes, reader) && !alternate.hasSelected;
        alternate.hasChoice = true;
    } else if (name.is(kMc, u"Fallback")) {
        if (alternate.hasFallback) {
            violation(reader, kBeginElement, "%ls[%u]: Multiple Fallbacks encountered");
        }
        checkAttrs(attributes, reader, Unprefixed::Refused);
        selected = alternate.hasFallback = !alternate.hasSelected;
    } else if (name.is(kMc, u"AlternateContent")) {
        violation(reader, kBeginElement, "%ls[%u]: Nested AlternateContent elements not allowed");
    } else if (!isIgnored(name.ns)) {
        violation(reader, kBeginElement, "%ls[%u]: Non-ignored child element of alternate content; nm: %ls",
                  name.local);
    }
    alternate.hasSelected |= selected;
    return selected ? Role::Transparent : Role::Skipped;
}

bool opcMarkup::choiceIsUnderstood(const xmlAttributes& attributes, const xmlReader& reader) {
    const xmlAttribute_t* required = attributes.find(u"Requires");
    if (!required) {
        violation(reader, kBeginElement, "%ls[%u]: Choice is missing Requires attribute");
    }
    // A prefix that does not resolve is an error, whereas a namespace that resolves but is not
    // understood merely rules this branch out.
    return std::ranges::all_of(
        resolvePrefixes(required->value, reader, kBeginElement, "%ls[%u]: Choice requiring unknown namespaces"),
        [this](const xmlNamespace* ns) { return isUnderstood(ns); });
}

// Answers whether the element has opened a scope.
bool opcMarkup::processAttrs(const xmlAttributes& attributes, const xmlReader& reader) {
    // Looked up ahead of the loop, wherever it stands among the attributes, because
    // processContentAdd needs the scope that it opens.
    const xmlAttribute_t* ignorable = attributes.find(u"Ignorable", kMc);
    if (ignorable) {
        scopeOpen(ignorable->value, reader);
    }
    for (const xmlAttribute_t& attribute : attributes) {
        const cmnStringView name = attribute.local;
        if (attribute.nsId() != kMc || name == u"Ignorable") {
            continue;
        }
        if (name == u"MustUnderstand") {
            mustUnderstand(attribute.value, reader);
        } else if (name != u"ProcessContent" && name != u"PreserveElements" && name != u"PreserveAttributes") {
            // The two Preserve attributes are recognised, and need Ignorable beside them, but have
            // no further effect.
            violation(reader, kProcessAttrs, "%ls[%u]: Unrecognized attribute; nm: %ls", name);
        } else if (!ignorable) {
            violation(reader, kProcessAttrs, "%ls[%u]: %ls attribute appears without Ignorable attribute", name);
        } else if (name == u"ProcessContent") {
            processContentAdd(attribute.value, reader);
        }
    }
    return ignorable != nullptr;
}

void opcMarkup::scopeOpen(cmnStringView prefixes, const xmlReader& reader) {
    Scope scope{resolvePrefixes(prefixes, reader, kProcessAttrs,
                                "%ls[%u]: Unable to resolve namespaces in Ignorable attribute")};
    // With this namespace counted as well, checkAttrs accepts its attributes within the scope.
    scope.ignorable.push_back(reader.namespaces().get(kMc));
    // Follows the resolving of the prefixes, so that the table has room for each index counted
    // below.
    ignorable_.resize(reader.namespaces().count());
    for (const xmlNamespace* ns : scope.ignorable) {
        // Counts let scopes overlap: if an outer and an inner element both list x, its count is 2
        // and falls to 1 when the inner one ends, which leaves x ignorable.
        ++ignorable_[ns->index()];
    }
    scopes_.push_back(std::move(scope));
}

void opcMarkup::scopeClose() {
    for (const xmlNamespace* ns : scopes_.back().ignorable) {
        --ignorable_[ns->index()];
    }
    for (const cmnString& key : scopes_.back().processed) {
        // A key must go once its count is zero, since isProcessContent asks only whether it is
        // present.
        if (--processed_[key] == 0) {
            processed_.erase(key);
        }
    }
    scopes_.pop_back();
}

void opcMarkup::processContentAdd(cmnStringView names, const xmlReader& reader) {
    for (const cmnStringView text : tokens(names, reader)) {
        xmlName_t name;
        if (!name.setName(reader.scopes(), text)) {
            violation(reader, kProcessAttrs, "%ls[%u]: Unable to resolve qualified names in ProcessContent list");
        }
        if (!isIgnorable(name.ns)) {
            violation(reader, kProcessAttrs, "%ls[%u]: ProcessContent namespace is not ignorable; ns: %ls",
                      name.nsUri());
        }
        // The key is also noted in the scope that processAttrs has just opened for this element,
        // from which scopeClose takes it back.
        ++processed_[scopes_.back().processed.emplace_back(processKey(*name.ns, name.local))];
    }
}

void opcMarkup::mustUnderstand(cmnStringView prefixes, const xmlReader& reader) {
    for (const xmlNamespace* ns :
         resolvePrefixes(prefixes, reader, kProcessAttrs, "%ls[%u]: Unable to resolve namespaces in MustUnderstand")) {
        // Being ignorable does not help a namespace here; it has to be understood.
        if (!isUnderstood(ns)) {
            violation(reader, kProcessAttrs, "%ls[%u]: MustUnderstand namespace not supported; uri: %ls", ns->uri);
        }
    }
}

// For elements that may be dropped, whose attributes no consumer would otherwise judge.
void opcMarkup::checkAttrs(const xmlAttributes& attributes, const xmlReader& reader, Unprefixed unprefixed) const {
    constexpr const char* kFunction = "opcMarkup::checkAttrs";
    for (const xmlAttribute_t& attribute : attributes) {
        if (!attribute.ns) {
            // AlternateContent and Fallback refuse unprefixed attributes, Choice takes just
            // Requires, and an element named by ProcessContent may have others.
            if (unprefixed == Unprefixed::Refused ||
                (unprefixed == Unprefixed::RequiresOnly && attribute.local != u"Requires")) {
                violation(reader, kFunction, "%ls[%u]: Unprefixed attribute not allowed; nm: %ls", attribute.local);
            }
        } else if (attribute.is(xmlNamespaceId_t::Xml, u"lang") || attribute.is(xmlNamespaceId_t::Xml, u"space")) {
            violation(reader, kFunction, "%ls[%u]: Element may not contain xml:lang or xml:space attributes");
        } else if (!isUnderstood(attribute.ns) && !isIgnorable(attribute.ns)) {
            violation(reader, kFunction, "%ls[%u]: Unrecognized attribute; nm: %ls", attribute.local);
        }
    }
}

// The result is a member that is refilled on each call, so it holds only until the next one.
const xmlAttributes& opcMarkup::filter(const xmlAttributes& attributes) {
    filtered_.clear();
    for (const xmlAttribute_t& attribute : attributes) {
        if (attribute.nsId() != kMc && !isIgnored(attribute.ns)) {
            filtered_.addView(attribute);
        }
    }
    return filtered_;
}

bool opcMarkup::isUnderstood(const xmlNamespace* ns) const { return ns && understood_.test(ns->index()); }

bool opcMarkup::isIgnorable(const xmlNamespace* ns) const {
    // A namespace first met after the last resize has an index beyond the table. No open scope has
    // counted it, so it is not ignorable.
    return ns && ns->index() < ignorable_.size() && ignorable_[ns->index()] > 0;
}

// name.ns must not be null, which contentRole ensures by asking isIgnorable first. An entry x:* is
// stored under the local name * and covers every element of x.
bool opcMarkup::isProcessContent(const xmlName_t& name) const {
    return !processed_.empty() &&
           (processed_.contains(processKey(*name.ns, name.local)) || processed_.contains(processKey(*name.ns, u"*")));
}
