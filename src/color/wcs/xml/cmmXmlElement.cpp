/*
 * Searches and writes an XML tree in which elements, attributes, texts and instructions are all
 * nodes of one type, and parses the numbers in its texts. A text node keeps its content in `name`,
 * an attribute in `value`. Lookups go one level deep and give the first match, as a pointer or
 * view into the tree that is good only while the tree stays unchanged. A missing attribute or text
 * reads as an empty string, which the number functions answer with their fallback.
 */
#include "color/wcs/xml/cmmXmlElement.h"

#include <cmath>

#include "common/cmnNumber.h"

using enum cmmXmlNodeType_t;

const cmmXmlElement_t* cmmXmlElement_t::findChild(std::string_view elementName) const {
    const auto found = std::ranges::find_if(children, [&](const auto& child) { return child.isElement(elementName); });
    return found != children.end() ? &*found : nullptr;
}

const cmmXmlElement_t* cmmXmlElement_t::findAttribute(std::string_view attributeName) const {
    const auto found = std::ranges::find(attributes, attributeName, &cmmXmlElement_t::name);
    return found != attributes.end() ? &*found : nullptr;
}

std::string_view cmmXmlElement_t::attribute(std::string_view attributeName) const {
    const cmmXmlElement_t* found = findAttribute(attributeName);
    return found ? std::string_view(found->value) : std::string_view();
}

std::string_view cmmXmlElement_t::text() const {
    const auto found = std::ranges::find(children, Text, &cmmXmlElement_t::type);
    return found != children.end() ? std::string_view(found->name) : std::string_view();
}

void cmmXmlElement_t::write(cmmStream& stream) const {
    const auto put = [&](const std::string& text) {
        // Going through unsigned bytes keeps a wide character from being sign-extended: 0xE9 is
        // written as 0x00E9, not 0xFFE9.
        const std::vector<uint8_t> bytes(text.begin(), text.end());
        wide ? stream.writeTyped<uint16_t>(std::vector<uint16_t>(bytes.begin(), bytes.end()))
             : stream.writeBytes(bytes);
    };
    const auto putAll = [&](const std::vector<cmmXmlElement_t>& nodes, const std::string& before) {
        for (const cmmXmlElement_t& node : nodes) {
            put(before);
            // A node writes itself by its own `wide`, so the nodes of one tree have to agree on
            // it.
            node.write(stream);
        }
    };
    switch (type) {
        case Document: putAll(children, ""); break;
        case Text: put(name); break;
        case Cdata: put("<![CDATA[" + name + "]]>\n"); break;
        case Comment: put("<!--" + name + "-->\n"); break;
        case Attribute: put(value.empty() ? name : name + "=\"" + value + '"'); break;
        case Instruction:
            put("<?" + name);
            putAll(attributes, " ");
            put("?>\n");
            break;
        case Element:
            put('<' + name);
            putAll(attributes, " ");
            if (children.empty()) {
                put("/>\n");
                break;
            }
            // A lone text stays on the line of its tags, as a line break there would become part
            // of the text.
            put(children.size() == 1 && children.front().type == Text ? ">" : ">\n");
            putAll(children, "");
            put("</" + name + ">\n");
            break;
        default: break;
    }
}

float cmmXmlFloat(std::string_view text, float fallback) {
    // Small enough that the readers' changes of scale leave it finite.
    constexpr double kLargest = 1e30;
    const cmnParsed_t<double> number = cmnParseDouble(text);
    // Not-a-number fails the comparison and gives the fallback, as a number beyond the limit does.
    // At the limit, a scale of 255 / 200 gives 1.275e30, far below the largest float of about
    // 3.4e38.
    return number.length > 0 && std::abs(number.value) <= kLargest ? static_cast<float>(number.value) : fallback;
}

int32_t cmmXmlInteger(std::string_view text, int32_t fallback) {
    const cmnParsed_t<int32_t> number = cmnParseI32(cmnString(text.begin(), text.end()));
    // A length of 0 means that no number was found, which keeps a parsed 0 apart from a missing
    // one.
    return number.length > 0 ? number.value : fallback;
}
