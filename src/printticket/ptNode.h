// A PrintTicket as the Print Schema framework sees it: a tree of plain values.
#pragma once

#include <variant>
#include <vector>

#include "common/cmnException.h"
#include "xml/xmlNamespace.h"

// Thrown while a feature is read from a ticket or carried into another.
class ptException : public std::exception {
public:
    enum Code : uint32_t {
        kInvalid = 1,  // the ticket is unusable
        kForeign = 4,  // the feature is somebody else's form of it: it is left as it stands, and the ticket is fine
    };

    explicit ptException(Code code) : code_(code) {}
    Code code() const { return code_; }
    const char* what() const noexcept override { return "Invalid PrintTicket feature"; }

private:
    Code code_;
};

// A qualified name that borrows its text.
struct ptKey {
    xmlNamespaceId_t ns = xmlNamespaceId_t::None;
    cmnStringView local;

    constexpr bool operator==(const ptKey&) const = default;
};

// The names of the Print Schema's keywords, and our own.
constexpr ptKey ptPsk(cmnStringView local) { return {xmlNamespaceId_t::Psk, local}; }
constexpr ptKey ptZel(cmnStringView local) { return {xmlNamespaceId_t::PrivateTicket, local}; }

// The Property in which a ticket carries a file.
inline constexpr ptKey kPtEmbedded = ptZel(u"Embedded");

struct ptName {
    xmlNamespaceId_t ns = xmlNamespaceId_t::None;
    cmnString local;

    ptName() = default;
    ptName(ptKey key) : ns(key.ns), local(key.local) {}

    ptKey key() const { return {ns, local}; }
    bool empty() const { return key() == ptKey{}; }
};

// The XML Schema types string, QName, integer and decimal.
using ptValue = std::variant<cmnString, ptName, int32_t, float>;
inline constexpr cmnStringView kPtValueTypeNames[] = {u"string", u"QName", u"integer", u"decimal"};

enum class ptNodeType : uint8_t { Root, Feature, Option, ParameterInit, ParameterRef, Property, ScoredProperty, Value };
inline constexpr cmnStringView kPtElementNames[] = {u"PrintTicket",  u"Feature",  u"Option",         u"ParameterInit",
                                                    u"ParameterRef", u"Property", u"ScoredProperty", u"Value"};

struct ptNode {
    ptNodeType kind = ptNodeType::Root;
    ptName name;      // empty for the root, a Value and an Option without one
    ptValue content;  // of a Value
    std::vector<ptNode> children;

    ptNode() = default;
    explicit ptNode(ptNodeType type, ptKey key = {}) : kind(type), name(key) {}
    // A node that holds one Value.
    ptNode(ptNodeType type, ptKey key, ptValue value);

    // The first such child, or null.
    const ptNode* child(ptNodeType type) const;
    const ptNode* child(ptNodeType type, ptKey key) const;
    const ptNode* featureChild(ptKey key) const { return child(ptNodeType::Feature, key); }
    const ptNode* propertyChild(ptKey key) const { return child(ptNodeType::Property, key); }
    const ptNode* scoredPropertyChild(ptKey key) const { return child(ptNodeType::ScoredProperty, key); }

    // The characters of the names and values in it, other than embedded files.
    size_t textSize() const;

    // The first Value child, if it has this type.
    template <class T>
    const T* value() const {
        const ptNode* first = child(ptNodeType::Value);
        return first ? std::get_if<T>(&first->content) : nullptr;
    }

    // Answers the child, which stays in place until the next one is appended.
    ptNode& append(ptNode node) { return children.emplace_back(std::move(node)); }
    ptNode& append(ptNodeType type, ptKey key = {}) { return children.emplace_back(type, key); }
    void appendScoredValue(ptKey key, ptValue value);
    // A Feature with one Option; answers the Option.
    ptNode& appendChoice(ptKey feature, ptKey option);
};

// What a feature cannot do without: throws kInvalid for null.
template <class T>
const T& ptRequired(const T* part) {
    if (!part) {
        throw ptException(ptException::kInvalid);
    }
    return *part;
}
