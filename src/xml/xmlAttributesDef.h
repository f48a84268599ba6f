// Table-driven attribute parsing, for elements that accept a fixed set of attributes:
//
//     constexpr xmlAttributeDef_t<Size> kSizeEntries[] = {
//         {u"Width", xmlNamespaceId_t::None, 0, [](xmlReader& r, cmnStringView v, Size& s) { s.w = ParseReal(r, v); }},
//         {u"lang", xmlNamespaceId_t::Xml, 0, nullptr},
//     };
//     constexpr xmlAttributesDef_t<Size> kSizeAttributes{kSizeEntries, 1u << 0};
//
// Further template arguments are the types of context objects that every parser receives by reference.
#pragma once

#include "common/cmnException.h"
#include "xml/xmlAttributes.h"

#include <bit>
#include <span>

class xmlReader;

template <class Target, class... Context>
struct xmlAttributeDef_t {
    cmnStringView name;
    xmlNamespaceId_t ns;
    uint32_t bit;  // 0 to 31: the attribute's place in the required and seen masks
    // Converts the value; reports a bad one and throws cmnException. Null: the attribute is accepted and ignored.
    void (*parser)(xmlReader& reader, cmnStringView value, Target& target, Context&... context);
};

// The failures of xmlAttributesDef_t::parse. Each records its event and answers false.
struct xmlAttributeFailure {
    static bool unexpected(const xmlReader& reader, const xmlName_t& name);
    static bool duplicate(const xmlReader& reader, cmnStringView name);
    static bool missing(const xmlReader& reader, cmnStringView name);
    static bool unparsed(const xmlReader& reader, cmnStringView name);
};

template <class Target, class... Context>
struct xmlAttributesDef_t {
    using Entry = xmlAttributeDef_t<Target, Context...>;

    std::span<const Entry> entries;
    uint32_t required = 0;

    // Runs the parser of each attribute, in document order. An unknown, repeated, missing or malformed attribute
    // is recorded and answers false. `seen` receives the bits met, or the required bits that are missing.
    bool parse(xmlReader& reader, const xmlAttributes& attributes, Target& target, uint32_t& seen,
               Context&... context) const {
        seen = 0;
        for (const xmlAttribute_t& attribute : attributes) {
            const Entry* entry = match(attribute);
            if (!entry)
                return xmlAttributeFailure::unexpected(reader, attribute);
            if (!entry->parser)
                continue;
            if (seen & (1u << entry->bit))
                return xmlAttributeFailure::duplicate(reader, attribute.local);
            try {
                entry->parser(reader, attribute.value, target, context...);
            } catch (const cmnException&) {
                return false;
            } catch (const std::exception&) {
                return xmlAttributeFailure::unparsed(reader, attribute.local);
            }
            seen |= 1u << entry->bit;
        }
        if ((required & ~seen) == 0)
            return true;
        seen = required & ~seen;
        return xmlAttributeFailure::missing(reader, nameOfBit(static_cast<uint32_t>(std::countr_zero(seen))));
    }

    bool parse(xmlReader& reader, const xmlAttributes& attributes, Target& target, Context&... context) const {
        uint32_t seen;
        return parse(reader, attributes, target, seen, context...);
    }

private:
    const Entry* match(const xmlName_t& name) const {
        const xmlNamespaceId_t ns = name.nsId();
        for (const Entry& entry : entries) {
            if (entry.name == name.local && entry.ns == ns)
                return &entry;
        }
        return nullptr;
    }

    cmnStringView nameOfBit(uint32_t bit) const {
        for (const Entry& entry : entries) {
            if (entry.parser && entry.bit == bit)
                return entry.name;
        }
        return {};
    }
};
