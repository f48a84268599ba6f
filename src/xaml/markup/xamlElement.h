#pragma once

#include <optional>

#include "xaml/xamlNode.h"

class xmlAttributes;

// What the parser knows of one element. It checks where the element stands, attaches nodes to their parents,
// properties and dictionaries, and leaves the rest to the three functions, which throw on bad markup.
struct xamlElement_t {
    xamlNodeType type;
    cmnStringView name;
    xamlKind kind;

    // For an element that becomes a node.
    std::unique_ptr<xamlNode> (*parse)(xamlStParse& state, const xmlAttributes& attributes,
                                       bool inDictionary) = nullptr;
    // For one that only adds to xamlStParse::topNode(): figures, segments and stops.
    void (*begin)(xamlStParse& state, const xmlAttributes& attributes) = nullptr;
    // For either, at the end tag; the element's own node, if any, is still the top node.
    void (*end)(xamlStParse& state) = nullptr;

    // The kind of the child elements, property elements aside; none may have any where this is empty.
    std::optional<xamlKind> content = std::nullopt;
    // For a property element: whose it is, and the slot that its one child goes into (none for a list of stops).
    xamlNodeType owner = xamlNodeType::FixedPage;
    std::optional<xamlRole> role = std::nullopt;
};

const xamlElement_t& xamlElementOf(xamlNodeType type);
// Null for a name that the markup does not have.
const xamlElement_t* xamlFindElement(cmnStringView name);
