#pragma once

#include <span>
#include <vector>

#include "xaml/xamlNode.h"
#include "xml/xmlAttributes.h"

class xmlWriter;

// Turns nodes back into markup. Attributes are added first, and go out with the next start tag:
//
//     state.addFloat(u"Opacity", opacity_);
//     state.begin(xamlNodeType::Path);
//     state.property(xamlNodeType::PathFill, *fill_);
//     state.end(xamlNodeType::Path);
//
// Attribute names are not copied. When the writer fails, the operation throws.
class xamlStWrite {
public:
    // Writes a FixedPage, or a ResourceDictionary as the content of its part. `part` is the one being written.
    static bool Write(xamlNode& root, xmlWriter& writer, const opcPart& part);

    xamlStWrite(xmlWriter& writer, const cfgBase& config, bool isPage)
        : writer_(writer), config_(config), isPage_(isPage) {}

    const cfgBase& config() const { return config_; }
    // False for a dictionary part. Uses of parts are counted only in pages.
    bool isPage() const { return isPage_; }

    void addString(cmnStringView name, cmnString value, xmlNamespaceId_t space = xmlNamespaceId_t::None);
    void addBool(cmnStringView name, bool value) { addString(name, value ? u"true" : u"false"); }
    void addInteger(cmnStringView name, int32_t value);
    void addFloat(cmnStringView name, float value) { addList(name, {{value}}); }
    void addPoint(cmnStringView name, cmnPoint_t point) { addList(name, {{point.x, point.y}}); }
    // As "x,y,width,height".
    void addBox(cmnStringView name, const cmnRectF_t& box);
    // Joined by commas.
    void addList(cmnStringView name, std::span<const float> values);
    void addRscRef(cmnStringView name, const xamlNode& resource);
    // The node, if there is one and it can be written as an attribute; propertyIfElement() takes the others.
    void addIfAttribute(cmnStringView name, xamlNode* node) {
        if (node && node->hasAttrSyntax()) {
            node->writeAttr(*this, name);
        }
    }
    // OpacityMask takes only a reference, even for a brush that is just a colour; opacityMaskProperty() takes the
    // others.
    void addOpacityMask(const xamlVisual& node);
    // x:Key, if the node has one.
    void addKey(const xamlNode& node);
    // If the configuration asks for it: names the parts that have been listed since the last call.
    void addLastRef();

    // `declare` lists namespaces to declare here even if this element does not use them.
    void begin(xamlNodeType element, std::span<const xmlNamespaceId_t> declare = {});
    void end(xamlNodeType element);
    void emptyElement(xamlNodeType element) {
        begin(element);
        end(element);
    }
    // A property element around `content`.
    void property(xamlNodeType element, xamlNode& content);
    void propertyIfElement(xamlNodeType element, xamlNode* content) {
        if (content && !content->hasAttrSyntax()) {
            property(element, *content);
        }
    }
    void opacityMaskProperty(xamlNodeType element, const xamlVisual& node);
    void comment(cmnStringView text);
    cmnString prefixOf(xmlNamespaceId_t space) const;

    // Count one use of a part, and list it if that was its last, or its first. Built-in parts are never listed.
    void markPart(opcPart& part, bool deep = false);
    void collectPart(opcPart& part);
    const std::vector<opcPart*>& parts() const { return parts_; }

private:
    const xmlNamespace* spaceOf(xmlNamespaceId_t id) const;

    xmlWriter& writer_;
    const cfgBase& config_;
    bool isPage_;
    xmlAttributes attributes_;
    std::vector<opcPart*> parts_;
};
