/*
 * Reads a command-data property into a list of texts and a Base64 flag, and writes both back. The
 * type is written first, then the texts in the order they were read, numbered from 0.
 */
#include "printticket/features/ptDeviceData.h"

namespace {

constexpr cmnStringView kDataType = u"DataType";
constexpr cmnStringView kPlain = u"String";
constexpr cmnStringView kBase64 = u"BinaryBase64";

// Depends on the order of the ptFeatureId enumerators: a new one must be placed in the range whose
// name it should get. DocumentEndOCMData itself already belongs to the last range.
cmnStringView dataPropertyFormat(ptFeatureId id) {
    return id <= ptFeatureId::DocumentEndPJL      ? u"PJLData%i"
           : id < ptFeatureId::DocumentEndOCMData ? u"ColorCmdData%i"
                                                  : u"OCMData%i";
}

}  // namespace

ptCommandData::ptCommandData(const ptSource_t& source) : ptCopyable(source.id) {
    std::vector<cmnString> texts;
    bool typed = false;
    for (const ptNode& child : source.node.children) {
        if (child.kind == ptNodeType::Value) {
            texts.push_back(ptRequired(std::get_if<cmnString>(&child.content)));
            continue;
        }
        // The first Property, and no other, is the type.
        const cmnString& text = ptRequired(child.value<cmnString>());
        const bool isType = child.name.local == kDataType;
        // One comparison rejects two errors: a second DataType (both true) and a data property
        // before the type (both false). Value children never reach this test.
        if (isType == typed || (isType && text != kPlain && text != kBase64)) {
            throw ptException(ptException::kInvalid);
        }
        if (isType) {
            typed = true;
            base64_ = text == kBase64;
        } else {
            texts.push_back(text);
        }
    }
    // The list is constant behind a shared pointer, so copies of the element share it.
    texts_ = std::make_shared<const std::vector<cmnString>>(std::move(texts));
}

std::optional<ptNode> ptCommandData::toXml() const {
    ptNode property(ptNodeType::Property, keyword());
    property.append({ptNodeType::Property, ptZel(kDataType), cmnString(base64_ ? kBase64 : kPlain)});
    for (size_t i = 0; i < texts().size(); ++i) {
        property.append({ptNodeType::Property, ptZel(cmnFormatW(dataPropertyFormat(id()), i)), texts()[i]});
    }
    return property;
}
