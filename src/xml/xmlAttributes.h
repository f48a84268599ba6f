#pragma once

#include "xml/xmlName.h"

#include <forward_list>
#include <vector>

// In what the reader delivers, `local` and `value` are each followed by a NUL, so `value.data()` is also a
// terminated text. They point into the reader's buffer and die when the callback returns.
struct xmlAttribute_t : xmlName_t {
    cmnStringView value;
};

// The attributes of one element, in document order, without its namespace declarations.
class xmlAttributes {
public:
    xmlAttributes() = default;
    explicit xmlAttributes(size_t capacity) { entries_.reserve(capacity); }
    xmlAttributes(xmlAttributes&&) = default;
    xmlAttributes& operator=(xmlAttributes&&) = default;

    // Appends an attribute and keeps its value. The name is not copied: it is normally a literal.
    void add(cmnStringView local, const xmlNamespace* ns, cmnString value);
    void add(cmnStringView local, cmnString value) { add(local, nullptr, std::move(value)); }
    // Appends an attribute whose name and value the caller keeps alive.
    void addView(const xmlAttribute_t& attribute) { entries_.push_back(attribute); }
    void clear() {
        entries_.clear();
        ownedValues_.clear();
    }

    // The first attribute of that name, or null.
    const xmlAttribute_t* find(const xmlName_t& name) const { return find(name.local, name.nsId()); }
    const xmlAttribute_t* find(cmnStringView local, xmlNamespaceId_t ns = xmlNamespaceId_t::None) const;

    bool empty() const { return entries_.empty(); }
    size_t size() const { return entries_.size(); }
    const xmlAttribute_t& operator[](size_t index) const { return entries_[index]; }
    xmlAttribute_t& operator[](size_t index) { return entries_[index]; }
    const xmlAttribute_t* begin() const { return entries_.data(); }
    const xmlAttribute_t* end() const { return entries_.data() + entries_.size(); }

private:
    std::vector<xmlAttribute_t> entries_;
    std::forward_list<cmnString> ownedValues_;
};
