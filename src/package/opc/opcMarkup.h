#pragma once

#include "common/cmnContainers.h"
#include "xml/xmlConsumer.h"

#include <initializer_list>
#include <vector>

// The markup-compatibility filter. It stands between a reader and the real consumer for one parse, drops what the
// markup declares ignorable and the consumer does not understand, and selects one branch of each AlternateContent.
// Markup that breaks a rule is recorded and thrown as cmnException, out of xmlReader::parse.
class opcMarkup : public xmlConsumer {
public:
    opcMarkup(std::span<const xmlNamespaceId_t> understood, xmlConsumer& inner);
    opcMarkup(std::initializer_list<xmlNamespaceId_t> understood, xmlConsumer& inner)
        : opcMarkup(std::span(understood.begin(), understood.size()), inner) {}

    xmlResult beginElement(const xmlName_t& name, xmlNamespaceList declared, const xmlAttributes& attributes,
                           xmlReader& reader) override;
    xmlResult endElement(const xmlName_t& name, xmlReader& reader) override;
    xmlResult text(cmnStringView characters, xmlReader& reader) override;

private:
    enum class Role : uint8_t {
        Passed,       // the consumer sees it
        Skipped,      // dropped with everything inside it
        Transparent,  // dropped, but its content is processed
        Alternate     // an AlternateContent
    };
    enum class Unprefixed { Allowed, Refused, RequiresOnly };
    struct Element {
        Role role = Role::Transparent;
        bool opensScope = false;
        bool hasChoice = false;
        bool hasFallback = false;
        bool hasSelected = false;
    };
    // What one Ignorable attribute, and the ProcessContent beside it, add to the scopes around them.
    struct Scope {
        std::vector<const xmlNamespace*> ignorable;
        std::vector<cmnString> processed;
    };

    std::vector<cmnStringView> tokens(cmnStringView list, const xmlReader& reader);
    std::vector<const xmlNamespace*> resolvePrefixes(cmnStringView list, const xmlReader& reader, const char* function,
                                                     const char* failure);
    bool processAttrs(const xmlAttributes& attributes, const xmlReader& reader);
    void scopeOpen(cmnStringView prefixes, const xmlReader& reader);
    void scopeClose();
    void processContentAdd(cmnStringView names, const xmlReader& reader);
    void mustUnderstand(cmnStringView prefixes, const xmlReader& reader);
    void checkAttrs(const xmlAttributes& attributes, const xmlReader& reader, Unprefixed unprefixed) const;
    Role contentRole(const xmlName_t& name, const xmlAttributes& attributes, const xmlReader& reader) const;
    Role branchRole(Element& alternate, const xmlName_t& name, const xmlAttributes& attributes,
                    const xmlReader& reader);
    bool choiceIsUnderstood(const xmlAttributes& attributes, const xmlReader& reader);
    const xmlAttributes& filter(const xmlAttributes& attributes);

    bool isUnderstood(const xmlNamespace* ns) const;
    bool isIgnorable(const xmlNamespace* ns) const;
    bool isIgnored(const xmlNamespace* ns) const { return isIgnorable(ns) && !isUnderstood(ns); }
    bool isProcessContent(const xmlName_t& name) const;

    xmlConsumer& inner_;
    cmnSet understood_;                // by namespace id
    std::vector<uint32_t> ignorable_;  // by namespace id: how many open scopes name it
    cmnTextMap<uint32_t> processed_;   // likewise, for the names in ProcessContent
    std::vector<Scope> scopes_;
    std::vector<Element> elements_;
    xmlAttributes filtered_;
    size_t tokenCount_ = 0;
};
