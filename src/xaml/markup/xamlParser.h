#pragma once

#include <vector>

#include "xaml/markup/xamlElement.h"
#include "xaml/markup/xamlStParse.h"
#include "xml/xmlConsumer.h"

// Builds the tree of one FixedPage or ResourceDictionary part, by the table of elements. A node is attached to its
// owner at its end tag, so a reference sees only the resources that are complete.
class xamlParser final : private xmlConsumer {
public:
    enum class Mode { Page, PageHeader, Dictionary };

    // Null, with the reason in the job's log, when the markup is bad. `bytes`, if given, grows by about the memory that
    // the tree takes once its references are expanded.
    static std::unique_ptr<xamlNode> Run(xmlReader& reader, opcPart& part, Mode mode, uint64_t* bytes);

private:
    struct Open {
        const xamlElement_t* element;
        xamlNode* node;                   // the element's own, else that of the nearest one around it
        std::unique_ptr<xamlNode> built;  // its own node, until that is attached
        xamlSlot dictionary;              // instead of `built`, under a Resources property
        uint64_t bytesBefore;
        uint32_t deepestBefore;
        size_t scopeSize;
        bool hasContent = false;
        bool hasStops = false;
    };

    xamlParser(xmlReader& reader, opcPart& part, Mode mode);

    xmlResult beginElement(const xmlName_t& name, xmlNamespaceList declared, const xmlAttributes& attributes,
                           xmlReader& reader) override;
    xmlResult endElement(const xmlName_t& name, xmlReader& reader) override;

    const xamlElement_t& admit(const xmlName_t& name, const xmlAttributes& attributes);
    bool mayStandHere(const xamlElement_t& element) const;
    void admitProperty(const xamlElement_t& element);
    void open(const xamlElement_t& element, const xmlAttributes& attributes);
    void build(Open& opened, const xmlAttributes& attributes);
    void close();
    void settleCost(const Open& closed);
    void attach(Open& closed);

    xamlStParse state_;
    Mode mode_;
    std::vector<Open> open_;
    std::unique_ptr<xamlNode> root_;  // once it is complete
};
