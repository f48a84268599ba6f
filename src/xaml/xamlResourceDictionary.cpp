/*
 * Parses, stores and writes the keyed resources of a page or Canvas. entries_ holds the references
 * in markup order, while byKey_ finds the same nodes through keys that are views into them, so
 * both must change together. A dictionary with a remotePart_ leaves the counting of part uses to
 * that part and is written in a page as a mere reference. One without it is written out in full.
 */
#include "xaml/xamlResourceDictionary.h"

#include "package/opc/opcPackage.h"
#include "xaml/markup/xamlAttribute.h"
#include "xaml/markup/xamlStParse.h"
#include "xaml/markup/xamlStWrite.h"
#include "xaml/xpsResourceDict.h"

namespace {

struct DictionaryAttrs {
    xamlRef<xamlResourceDictionary> source;
};
using A = xamlAttributes_t<DictionaryAttrs>;
constexpr xamlAttribute_t kAttributes[] = {
    A::Optional<&DictionaryAttrs::source, xamlResourceDictionary::ParseDictUri>(u"Source")};

}  // namespace

xamlResourceDictionary::xamlResourceDictionary(opcPart* remotePart)
    : xamlNode(xamlNodeType::ResourceDictionary), remotePart_(remotePart) {}

xamlSlot xamlResourceDictionary::Parse(xamlStParse& state, const xmlAttributes& attributes) {
    DictionaryAttrs attrs = A::read(kAttributes, state, attributes, "xamlResourceDictionary::Parse");
    if (!attrs.source) {
        attrs.source = std::make_unique<xamlResourceDictionary>();
    }
    // A member is not moved by a plain return, and copying the reference would clone a local
    // dictionary.
    return std::move(attrs.source);
}

// The checks build on each other and rely on state.fail() not returning, since `part` is used
// right after the null test. The part is only looked up in the package's cache, so it must have
// been loaded and parsed before the page that names it.
void xamlResourceDictionary::ParseDictUri(xamlStParse& state, cmnStringView value,
                                          xamlRef<xamlResourceDictionary>& out) {
    constexpr const char* kFunction = "xamlResourceDictionary::ParseDictUri";
    cmnString name;
    if (!state.part().resolvePartUri(value, name)) {
        state.fail(cmnErrorCategory::Package, cmnErrorCode::Missing, kFunction,
                   "Failed to resolve dictionary part name; uri: %ls", value);
    }
    auto* part = opcPartAs<xpsResourceDict>(state.part().package().cache().find(name));
    if (!part) {
        state.fail(cmnErrorCategory::Package, cmnErrorCode::Missing, kFunction,
                   "Failed to find referenced dictionary part; uri: %ls", name);
    }
    // Only a page may name a remote dictionary, which rules out chains and cycles of dictionaries.
    if (!state.isPage()) {
        state.fail(kFunction,
                   "Remote resource dictionaries cannot reference other remote resource dictionaries; uri: %ls", name);
    }
    if (!state.usePart(*part)) {
        state.fail(cmnErrorCategory::Package, cmnErrorCode::Invalid, kFunction,
                   "Referenced dictionary does not have relation to page; uri: %ls", part->name());
    }
    if (!part->dictionary()) {
        state.fail(kFunction, "Referenced remote dictionary has not been parsed; uri: %ls", part->name());
    }
    out = xamlRef<xamlResourceDictionary>::Share(*part->dictionary());
}

// "{StaticResource Foo}" loses its 15 opening characters and the brace, which leaves " Foo", and
// then the space. The result is a view into the caller's text and lives no longer than that.
// "{StaticResource}" gives an empty key, not nullopt.
std::optional<cmnStringView> xamlResourceDictionary::ParseRscRefKey(cmnStringView text) {
    constexpr cmnStringView kOpening = u"{StaticResource";
    if (!text.starts_with(kOpening) || !text.ends_with(u'}')) {
        return std::nullopt;
    }
    text.remove_prefix(kOpening.size());
    text.remove_suffix(1);
    xamlSkipSpace(text);
    return text;
}

bool xamlResourceDictionary::add(std::unique_ptr<xamlNode> resource) { return addEntry(xamlSlot(std::move(resource))); }

// The first entry with a key wins; a refused one is let go when `entry` goes out of scope. The
// entry must not be empty.
bool xamlResourceDictionary::addEntry(xamlSlot entry) {
    xamlNode* node = entry.node();
    if (lookup(node->key())) {
        return false;
    }
    entries_.push_back(std::move(entry));
    // Moving the slot or growing the vector leaves the node where it is, so its key can serve as a
    // view for as long as the entry is held.
    byKey_.emplace(node->key(), node);
    return true;
}

xamlNode* xamlResourceDictionary::lookup(cmnStringView key) const {
    const auto found = byKey_.find(key);
    return found == byKey_.end() ? nullptr : found->second;
}

// Copying a slot shares the entry, as each is a resource. The result has no part, so the clone of
// a remote dictionary is local and may be changed.
std::unique_ptr<xamlNode> xamlResourceDictionary::clone() const {
    auto result = std::make_unique<xamlResourceDictionary>();
    for (const xamlSlot& entry : entries_) {
        result->addEntry(entry);
    }
    return result;
}

void xamlResourceDictionary::forEachChild(const std::function<void(xamlNode&)>& visit) {
    for (const xamlSlot& entry : entries_) {
        visit(*entry.node());
    }
}

void xamlResourceDictionary::write(xamlStWrite& state) {
    constexpr xamlNodeType kElement = xamlNodeType::ResourceDictionary;
    if (remotePart_ && state.isPage()) {
        state.addString(u"Source", remotePart_->name());
        // mark() must come before addLastRef(), as it is what lists the parts whose last use this
        // is.
        mark(state);
        state.addLastRef();
        state.emptyElement(kElement);
        return;
    }
    state.begin(kElement, {{xmlNamespaceId_t::ResourceKey}});
    forEachChild([&](xamlNode& entry) { entry.write(state); });
    state.end(kElement);
}

// The part of a remote dictionary passes references and uses on to the parts that the entries name.
void xamlResourceDictionary::addRef() {
    if (remotePart_) {
        remotePart_->addRef();
    }
}

void xamlResourceDictionary::release() {
    if (remotePart_) {
        remotePart_->releaseQuietly();
    }
}

void xamlResourceDictionary::mark(xamlStWrite& state) {
    if (remotePart_) {
        state.markPart(*remotePart_, true);
    } else {
        xamlNode::mark(state);
    }
}

// Unlike mark(), this does nothing for a local dictionary: its entries are not visited.
void xamlResourceDictionary::collectParts(xamlStWrite& state) {
    if (remotePart_) {
        state.collectPart(*remotePart_);
    }
}

// `used` must be complete by now, since an entry missing from it is dropped. A remote dictionary
// stays whole, because other pages may use what this one does not.
void xamlResourceDictionary::track(Track& used) {
    if (remotePart_) {
        return;
    }
    const auto unused = [&](const xamlNode* entry) { return !used.contains(entry); };
    // The map goes first, while the nodes that hold its keys still exist; erasing the slots may
    // delete them.
    std::erase_if(byKey_, [&](const auto& item) { return unused(item.second); });
    std::erase_if(entries_, [&](const xamlSlot& entry) { return unused(entry.node()); });
}
