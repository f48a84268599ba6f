#pragma once

#include <memory>

#include "printticket/ptNode.h"

// A file that a ticket carries in Base64, below the ScoredProperty that names it. Copies share the text.
class ptEmbedded {
public:
    ptEmbedded() = default;
    // The property may be null.
    explicit ptEmbedded(const ptNode* scoredProperty);

    // Empty when the ticket carries none.
    cmnStringView text() const { return text_ ? cmnStringView(*text_) : cmnStringView(); }
    void appendTo(ptNode* scoredProperty) const;

private:
    std::shared_ptr<const cmnString> text_;
};
