/*
 * Builds a tree of nodes from the reader's events and refuses markup that breaks the grammar. The
 * stack open_ runs from the root to the innermost open element: beginElement checks the new
 * element against its top and pushes a node, text() gathers the characters of a Value, and
 * endElement parses them and pops. The type of a Value is settled at its start tag, so its text
 * can be converted at the end tag without another look at the attributes.
 */
#include <cfloat>
#include <cmath>
#include <utility>

#include "package/opc/opcPackage.h"
#include "printticket/ptNumber.h"
#include "printticket/ptTree.h"
#include "printticket/ptXml.h"
#include "xml/xmlReader.h"

namespace {

// Nodes are copied, searched and destroyed by recursion.
constexpr size_t kMaxDepth = 256;
// A real ticket has some hundreds.
constexpr size_t kMaxNodes = 200'000;
constexpr size_t kMaxIntegerLength = 31;

bool mayContain(ptNodeType parent, ptNodeType child) {
    using enum ptNodeType;
    switch (child) {
        case ParameterInit: return parent == Root;
        case Feature: return parent == Root || parent == Feature;
        case Property:
            return parent == Root || parent == Feature || parent == Option || parent == Property ||
                   parent == ScoredProperty;
        case Option: return parent == Feature;
        case ScoredProperty: return parent == Option || parent == ScoredProperty;
        case ParameterRef: return parent == ScoredProperty;
        case Value: return parent == ParameterInit || parent == Property || parent == ScoredProperty;
        case Root: break;
    }
    return false;
}

// The position in kPtElementNames is the number of the kind, so that table and ptNodeType have to
// keep the same order.
std::optional<ptNodeType> elementKind(const xmlName_t& name) {
    const auto* found = std::ranges::find(kPtElementNames, name.local);
    if (name.nsId() != xmlNamespaceId_t::Psf || found == std::end(kPtElementNames)) {
        return std::nullopt;
    }
    return ptNodeType(found - kPtElementNames);
}

// An empty value of the type that a Value element names.
std::optional<ptValue> emptyValue(const xmlAttributes& attributes, const xmlReader& reader) {
    const xmlAttribute_t* type = attributes.find(u"type", xmlNamespaceId_t::Xsi);
    if (!type) {
        return cmnString();
    }
    xmlName_t name;
    if (name.setName(reader.scopes(), type->value)) {
        // The index of each candidate picks the type name to compare, and the candidate itself is
        // the empty value to return. A type other than these four gives none, which ends the read.
        for (const ptValue& value : {ptValue(cmnString()), ptValue(ptName()), ptValue(0), ptValue(0.0f)}) {
            if (name.is(xmlNamespaceId_t::Xsd, kPtValueTypeNames[value.index()])) {
                return value;
            }
        }
    }
    return std::nullopt;
}

// Reads the text of a Value into the type that it has.
struct ValueParser {
    cmnString& text;
    const xmlNamespaceHash& scopes;

    static bool endsAt(cmnStringView number, size_t length) {
        return length == number.size() || kPtSpace.find(number[length]) != cmnStringView::npos;
    }

    bool operator()(cmnString& value) const {
        const cmnStringView trimmed = ptTrim(text);
        // The text is moved when nothing was trimmed, which spares a copy.
        value = trimmed.size() == text.size() ? std::move(text) : cmnString(trimmed);
        return true;
    }
    bool operator()(ptName& value) const {
        const cmnStringView name = text;
        const size_t colon = name.find(u':');
        // An undeclared prefix is no error: psk:A4 without a declaration of psk becomes the local
        // name psk:A4 in no namespace.
        const xmlNamespace* ns = colon == name.npos ? nullptr : scopes.resolve(name.substr(0, colon));
        value = ns ? ptKey{ns->id, name.substr(colon + 1)} : ptKey{.local = name};
        return true;
    }
    bool operator()(int32_t& value) const {
        const cmnStringView number = ptSkipSpace(text).substr(0, kMaxIntegerLength);
        const auto parsed = cmnParseI32(number, ptIntegerBase(number));
        value = parsed.value;
        // INT32_MAX counts as a failed parse, so the text 2147483647 is refused too. endsAt
        // refuses 12px but accepts 12 with a space after it.
        return value != INT32_MAX && endsAt(number, parsed.length);
    }
    bool operator()(float& value) const {
        const cmnStringView number = ptSkipSpace(text);
        const auto parsed = cmnParseDouble(number);
        // Clamped before it is narrowed, so 1e300 becomes FLT_MAX. The check below takes the
        // number as parsed, so infinity and NaN still fail.
        value = float(std::clamp<double>(parsed.value, -FLT_MAX, FLT_MAX));
        return std::isfinite(parsed.value) && endsAt(number, parsed.length);
    }
};

class TicketBuilder final : public xmlConsumer {
public:
    explicit TicketBuilder(opcPackage* package) : package_(package) {}

    ptMarkup_t markup;

    xmlResult beginElement(const xmlName_t& name, xmlNamespaceList declared, const xmlAttributes& attributes,
                           xmlReader& reader) override {
        const auto kind = elementKind(name);
        if (!open_.empty()) {
            return xmlOkIf(kind && beginNode(*kind, attributes, reader));
        }
        for (const xmlNamespace* ns : declared) {
            if (ns) {
                markup.namespaces.push_back(ns->id);
            }
        }
        open_.push_back(&markup.root);
        // The version has to be there, but its value is not looked at.
        return xmlOkIf(kind == ptNodeType::Root && attributes.find(u"version"));
    }

    xmlResult endElement(const xmlName_t& name, xmlReader& reader) override {
        if (open_.empty() || elementKind(name) != open_.back()->kind) {
            return xmlResult::Fail;
        }
        ptValue& content = open_.back()->content;
        // Only the pointer is popped; the node stays in the tree, so content remains valid.
        open_.pop_back();
        cmnString text = std::exchange(text_, {});
        // Without text, a Value keeps the empty value of its type. Other nodes gather no text and
        // so never reach the parser.
        return xmlOkIf(text.empty() || std::visit(ValueParser{text, reader.scopes()}, content));
    }

    // A comment divides the text of a Value.
    xmlResult text(cmnStringView characters, xmlReader&) override {
        if (!open_.empty() && open_.back()->kind == ptNodeType::Value) {
            keep(0, characters);
            text_ += characters;
        }
        return xmlResult::Ok;
    }

private:
    void keep(size_t bytes, cmnStringView text) const {
        if (package_) {
            package_->keep(bytes + text.size() * sizeof(char16_t));
        }
    }

    bool beginNode(ptNodeType kind, const xmlAttributes& attributes, const xmlReader& reader) {
        const xmlAttribute_t* nameText = attributes.find(u"name");
        xmlName_t name;
        // The root counts among the open nodes: with 256 open a child is still accepted, with 257
        // it is not.
        if (!mayContain(open_.back()->kind, kind) || open_.size() > kMaxDepth || ++nodeCount_ > kMaxNodes ||
            (nameText && !name.setName(reader.scopes(), nameText->value))) {
            return false;
        }
        // Only a child of the root, begun while one node is open, will take a place in a ptTree.
        keep(sizeof(ptNode) + (open_.size() == 1 ? ptTree::kPlaceBytes : 0), name.local);
        ptNode& node = open_.back()->append(kind);
        open_.push_back(&node);
        if (kind == ptNodeType::Value) {
            const auto value = emptyValue(attributes, reader);
            // The type set here decides which ValueParser overload endElement will run.
            node.content = value.value_or(ptValue());
            return value.has_value();
        }
        node.name = ptKey{name.nsId(), name.local};
        return nameText || kind == ptNodeType::Option;
    }

    opcPackage* package_;
    // Each points to the newest child of the one before. A node gets its next child only after the
    // last one was popped, so append() cannot move a node that is still open.
    std::vector<ptNode*> open_;
    cmnString text_;  // of the open Value
    size_t nodeCount_ = 0;
};

}  // namespace

std::optional<ptMarkup_t> ptXmlRead(xmlReader& reader, opcPackage* package) {
    TicketBuilder builder(package);
    if (!reader.parseAll(builder)) {
        return std::nullopt;
    }
    return std::move(builder.markup);
}
