/*
 * Writes a ticket in two walks over the nodes. The first collects the namespaces in use, because
 * they are declared on the root element, which is written before the nodes. The second writes each
 * node as an element with its value and children. The steps are chained with &&, so the first one
 * that fails ends the writing and the answer is false.
 */
#include "printticket/ptXml.h"
#include "xml/xmlWriter.h"

namespace {

using enum xmlNamespaceId_t;

// The namespaces to declare, each once, in order of first use.
class Declarations {
public:
    explicit Declarations(const xmlNamespaceTbl& table) : table_(table), listed_(table.count()) {}

    xmlNamespaceList list() const { return list_; }

    void add(xmlNamespaceId_t id) {
        const xmlNamespace* ns = table_.get(id);
        // listed_ has a flag for each entry of the table, by its index. An id that the table does
        // not know is skipped.
        if (ns && !listed_[ns->index()]) {
            listed_[ns->index()] = true;
            list_.push_back(ns);
        }
    }

    void addUsedBy(const ptNode& node) {
        add(node.name.ns);
        if (node.kind == ptNodeType::Value) {
            // The type attribute belongs to Xsi and its value names a type in Xsd.
            add(Xsi);
            add(Xsd);
        }
        // A name in the content is written with its prefix, so its namespace needs a declaration
        // as well.
        if (const auto* name = std::get_if<ptName>(&node.content)) {
            add(name->ns);
        }
        for (const ptNode& child : node.children) {
            addUsedBy(child);
        }
    }

private:
    const xmlNamespaceTbl& table_;
    std::vector<bool> listed_;
    std::vector<const xmlNamespace*> list_;
};

class NodeWriter {
public:
    explicit NodeWriter(xmlWriter& writer) : writer_(writer), framework_(writer.namespaces().get(Psf)) {}

    bool write(const ptNode& node) {
        const bool isValue = node.kind == ptNodeType::Value;
        xmlAttributes attributes;
        if (isValue) {
            // The index of the held type picks its name, from the same table by which the reader
            // finds the type again.
            attributes.add(u"type", writer_.namespaces().get(Xsi),
                           spell({Xsd, kPtValueTypeNames[node.content.index()]}));
        } else if (node.kind != ptNodeType::Option || !node.name.empty()) {
            attributes.add(u"name", spell(node.name.key()));
        }
        const cmnStringView element = kPtElementNames[size_t(node.kind)];
        return writer_.beginElement(element, framework_, attributes) && (!isValue || std::visit(*this, node.content)) &&
               std::ranges::all_of(node.children, [&](const ptNode& child) { return write(child); }) &&
               writer_.endElement(element, framework_);
    }

    // For an empty string the element stays without text; the reader restores it from the type
    // alone.
    bool operator()(const cmnString& value) { return value.empty() || writer_.textEscaped(value); }
    bool operator()(const ptName& value) { return (*this)(spell(value.key())); }
    bool operator()(int32_t value) { return writer_.text(cmnFormatW(u"%d", value)); }
    bool operator()(float value) { return writer_.text(cmnFormatW(u"%2f", value)); }

private:
    cmnString spell(ptKey name) const {
        cmnString text;
        xmlName_t{name.local, writer_.namespaces().get(name.ns)}.qnameBuild(text, writer_.namespaceMap());
        return text;
    }

    xmlWriter& writer_;
    const xmlNamespace* framework_;
};

}  // namespace

bool ptXmlWrite(xmlWriter& writer, std::span<const xmlNamespaceId_t> namespaces, std::span<const ptNode* const> nodes) {
    Declarations declarations(writer.namespaces());
    for (const xmlNamespaceId_t id : namespaces) {
        declarations.add(id);
    }
    // Needed even without nodes, as the root element itself is in this namespace.
    declarations.add(Psf);
    for (const ptNode* node : nodes) {
        declarations.addUsedBy(*node);
    }

    xmlAttributes attributes;
    // ptXmlRead refuses a root without a version.
    attributes.add(u"version", u"1");
    const cmnStringView root = kPtElementNames[size_t(ptNodeType::Root)];
    const xmlNamespace* framework = writer.namespaces().get(Psf);
    NodeWriter nodeWriter(writer);
    return writer.declaration() && writer.beginElement(root, framework, declarations.list(), attributes) &&
           std::ranges::all_of(nodes, [&](const ptNode* node) { return nodeWriter.write(*node); }) &&
           writer.endElement(root, framework);
}
