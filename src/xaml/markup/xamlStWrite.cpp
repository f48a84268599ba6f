/*
 * Writes a tree of nodes as markup. Write() lets the root write itself, and nodes call back into
 * the shared state: they add attributes, which begin() sends with the start tag and then clears.
 * An element's attributes must therefore be added before its begin(), or they end up on the next
 * element. Meanwhile markPart() and collectPart() gather parts in a list that addLastRef()
 * empties. A failed tag throws, and Write() turns that into a log entry and false.
 */
#include "xaml/markup/xamlStWrite.h"

#include "common/cmnErrorLog.h"
#include "config/cfgBase.h"
#include "package/opc/opcPackage.h"
#include "xaml/brush/xamlBrush.h"
#include "xaml/xamlVisual.h"
#include "xml/xmlWriter.h"

namespace {

void require(bool written, xamlNodeType element) {
    if (!written) {
        throw cmnException("xamlStWrite::write", "Failed to write element; nm: %ls", xamlElementName(element));
    }
}

}  // namespace

bool xamlStWrite::Write(xamlNode& root, xmlWriter& writer, const opcPart& part) {
    try {
        xamlStWrite state(writer, part.package().settings(), root.type() != xamlNodeType::ResourceDictionary);
        // begin() puts each element in this namespace, so it becomes the default before the first
        // start tag goes out.
        writer.defaultNamespaceSet(state.spaceOf(xmlNamespaceId_t::Xps));
        root.write(state);
        return true;
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Markup, "xamlNode::write", exception);
        return false;
    }
}

const xmlNamespace* xamlStWrite::spaceOf(xmlNamespaceId_t id) const { return writer_.namespaces().get(id); }

cmnString xamlStWrite::prefixOf(xmlNamespaceId_t space) const {
    return xmlNamespaceTbl::standardPrefix(*spaceOf(space));
}

void xamlStWrite::addString(cmnStringView name, cmnString value, xmlNamespaceId_t space) {
    attributes_.add(name, spaceOf(space), std::move(value));
}

void xamlStWrite::addInteger(cmnStringView name, int32_t value) { addString(name, cmnFormatW(u"%d", value)); }

// A box with left 10, top 20, right 110 and bottom 70 is written as "10,20,100,50".
void xamlStWrite::addBox(cmnStringView name, const cmnRectF_t& box) {
    addList(name, {{box.left, box.top, box.width(), box.height()}});
}

void xamlStWrite::addList(cmnStringView name, std::span<const float> values) {
    cmnString text;
    for (const float value : values) {
        if (!text.empty()) {
            text += u',';
        }
        cmnAppendFloat(text, value);
    }
    addString(name, std::move(text));
}

void xamlStWrite::addRscRef(cmnStringView name, const xamlNode& resource) {
    addString(name, cmnFormatW(u"{StaticResource %ls}", resource.key()));
}

void xamlStWrite::addOpacityMask(const xamlVisual& node) {
    if (xamlNode* mask = node.opacityMask(); mask && mask->isResource()) {
        // The qualified call skips virtual dispatch. An override could write a plain colour here,
        // which this property does not take. Masks that are not resources are left to
        // opacityMaskProperty(), whose test is the exact opposite, so calling both writes a mask
        // once.
        mask->xamlNode::writeAttr(*this, u"OpacityMask");
    }
}

void xamlStWrite::addKey(const xamlNode& node) {
    if (const xamlResource* resource = node.resource()) {
        addString(u"Key", resource->key, xmlNamespaceId_t::ResourceKey);
    }
}

void xamlStWrite::addLastRef() {
    // With the setting off the list is left untouched, and parts() still returns it.
    if (!config_.lastRef()) {
        return;
    }
    cmnString names;
    // The exchange empties the list even when a dictionary is being written, although the
    // attribute itself goes only on pages.
    for (const opcPart* part : std::exchange(parts_, {})) {
        names += names.empty() ? u"" : u", ";
        names += part->name();
    }
    if (isPage_ && !names.empty()) {
        addString(u"LastRef", std::move(names), xmlNamespaceId_t::PrivateXps);
    }
}

void xamlStWrite::begin(xamlNodeType element, std::span<const xmlNamespaceId_t> declare) {
    std::vector<const xmlNamespace*> spaces;
    for (const xmlNamespaceId_t id : declare) {
        spaces.push_back(spaceOf(id));
    }
    require(writer_.beginElement(xamlElementName(element), spaceOf(xmlNamespaceId_t::Xps), spaces, attributes_),
            element);
    // Without this, the next start tag would repeat the same attributes.
    attributes_.clear();
}

void xamlStWrite::end(xamlNodeType element) {
    require(writer_.endElement(xamlElementName(element), spaceOf(xmlNamespaceId_t::Xps)), element);
}

// Attributes still pending would land on the property element, so the owner's begin() has to come
// first.
void xamlStWrite::property(xamlNodeType element, xamlNode& content) {
    begin(element);
    content.write(*this);
    end(element);
}

void xamlStWrite::opacityMaskProperty(xamlNodeType element, const xamlVisual& node) {
    if (xamlNode* mask = node.opacityMask(); mask && !mask->isResource()) {
        property(element, *mask);
    }
}

void xamlStWrite::comment(cmnStringView text) { writer_.comment(text); }

void xamlStWrite::markPart(opcPart& part, bool deep) {
    // The use is counted before the flag is tested, so built-in parts are counted too. A part with
    // three references is listed when seqNext() returns 3.
    if (part.seqNext(deep) == part.references() && !part.hasFlag(opcPartFlags::BuiltIn)) {
        parts_.push_back(&part);
    }
}

void xamlStWrite::collectPart(opcPart& part) {
    // Here the flag is tested first, so a built-in part is not even counted. Comparing with 1
    // lists a part at its first use and keeps later uses from adding it again.
    if (!part.hasFlag(opcPartFlags::BuiltIn) && part.seqNext() == 1) {
        parts_.push_back(&part);
    }
}
