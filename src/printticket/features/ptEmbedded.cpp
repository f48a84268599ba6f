/*
 * Joins the Value pieces of an embedded file's property into one shared text, and writes that text
 * back as a single property.
 */
#include "printticket/features/ptEmbedded.h"

ptEmbedded::ptEmbedded(const ptNode* scoredProperty) {
    const ptNode* property = scoredProperty ? scoredProperty->propertyChild(kPtEmbedded) : nullptr;
    if (!property) {
        return;
    }
    cmnString joined;
    for (const ptNode& child : property->children) {
        const auto* piece = std::get_if<cmnString>(&child.content);
        if (child.kind == ptNodeType::Value && piece) {
            joined += *piece;
        }
    }
    text_ = std::make_shared<const cmnString>(std::move(joined));
}

void ptEmbedded::appendTo(ptNode* scoredProperty) const {
    // Text that is not empty implies that text_ is set, so it can be dereferenced.
    if (scoredProperty && !text().empty()) {
        scoredProperty->append({ptNodeType::Property, kPtEmbedded, *text_});
    }
}
