#pragma once

#include <optional>
#include <vector>

#include "common/cmnContainers.h"
#include "xaml/xamlNode.h"

class xmlAttributes;

// The resources of a page or a Canvas, by key. A local dictionary is owned by its page or Canvas. A remote one is the
// content of a part of its own, and is shared like any other resource by the pages that name that part.
class xamlResourceDictionary final : public xamlNode {
public:
    explicit xamlResourceDictionary(opcPart* remotePart = nullptr);

    // The content of a Resources property: the dictionary of the part that Source names, else a new local one.
    static xamlSlot Parse(xamlStParse& state, const xmlAttributes& attributes);
    static void ParseDictUri(xamlStParse& state, cmnStringView value, xamlRef<xamlResourceDictionary>& out);
    // The key of "{StaticResource key}"; nothing for any other text.
    static std::optional<cmnStringView> ParseRscRefKey(cmnStringView text);

    // Takes over an Rsc node. False, and the node is deleted, when its key is taken. A remote dictionary must be
    // complete before the first page shares it.
    bool add(std::unique_ptr<xamlNode> resource);
    xamlNode* lookup(cmnStringView key) const;
    size_t size() const { return entries_.size(); }

    bool isRemote() const { return remotePart_ != nullptr; }
    bool isResource() const override { return isRemote(); }

    // A local dictionary that shares the entries of this one.
    std::unique_ptr<xamlNode> clone() const override;
    // In a page, a remote dictionary is written as a reference to its part.
    void write(xamlStWrite& state) override;
    void addRef() override;
    void release() override;
    void mark(xamlStWrite& state) override;
    void collectParts(xamlStWrite& state) override;
    void track(Track& used) override;

private:
    void forEachChild(const std::function<void(xamlNode&)>& visit) override;

    bool addEntry(xamlSlot entry);

    opcPart* remotePart_;
    std::vector<xamlSlot> entries_;               // in the order of the markup
    cmnTextMap<xamlNode*, cmnStringView> byKey_;  // the keys are those inside the entries
};
