#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "color/core/io/cmmStream.h"

enum class cmmXmlNodeType_t : uint32_t {
    Document = 1,
    Element = 2,
    Text = 3,
    Cdata = 4,
    Comment = 5,
    Instruction = 6,
    Include = 7,
    Attribute = 13,
    DocumentBegin = 14,  // only an event of the parser
    DocumentEnd = 15,
};

// A node of the colour module's XML trees, with everything below it. Names and values are plain bytes: entities
// are not decoded, and a namespace prefix is part of the name. The content of text, comments and sections is their
// name.
struct cmmXmlElement_t {
    cmmXmlNodeType_t type = cmmXmlNodeType_t::Document;
    bool wide = false;  // written as 16-bit units
    std::string name;
    std::string value;  // of an attribute
    std::vector<cmmXmlElement_t> attributes;
    std::vector<cmmXmlElement_t> children;

    bool isElement(std::string_view elementName) const {
        return type == cmmXmlNodeType_t::Element && name == elementName;
    }

    // The first of its kind, or null.
    const cmmXmlElement_t* findChild(std::string_view elementName) const;
    const cmmXmlElement_t* findAttribute(std::string_view attributeName) const;
    // Empty when there is none.
    std::string_view attribute(std::string_view attributeName) const;
    std::string_view text() const;

    // As XML text, with nothing escaped.
    void write(cmmStream& stream) const;

    bool operator==(const cmmXmlElement_t&) const = default;
};

// The number at the start of a text, whatever the locale; `fallback` when there is none or it is absurdly large.
float cmmXmlFloat(std::string_view text, float fallback);
int32_t cmmXmlInteger(std::string_view text, int32_t fallback);
