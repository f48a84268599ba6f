#pragma once

#include <optional>
#include <vector>

#include "common/cmnAllowance.h"
#include "common/cmnErrorLog.h"
#include "geometry/xamlPathGen.h"
#include "xaml/xamlNode.h"
#include "xaml/xamlSt.h"

class xmlReader;
struct xamlVisualAttrs_t;

// What the element and attribute parsers see of the parse of one FixedPage or ResourceDictionary part. They report
// bad markup through fail(); the parse then ends, and whatever has been built is deleted.
class xamlStParse : public xamlSt {
public:
    xamlStParse(opcPart& part, const xmlReader& reader, bool isPage);

    opcPart& part() const { return part_; }
    const cmnString& partName() const;
    uint32_t line() const;
    // False for a dictionary part.
    bool isPage() const { return isPage_; }
    // The node of the innermost open element that has one: the PathGeometry of a figure, the brush of a stop.
    xamlNode& topNode() const { return *topNode_; }

    // Records "<part>[<line>]: <message>" and throws.
    template <class... Args>
    [[noreturn]] void fail(const char* function, const char* format, const Args&... args) const {
        raise(cmnErrorCategory::Markup, cmnErrorCode::Invalid, function, cmnFormat(format, args...));
    }
    template <class... Args>
    [[noreturn]] void fail(cmnErrorCategory category, cmnErrorCode code, const char* function, const char* format,
                           const Args&... args) const {
        raise(category, code, function, cmnFormat(format, args...));
    }

    // The key of a resource reference; fails with "Invalid resource reference format" for any other text.
    cmnStringView referenceKey(const char* function, cmnStringView value) const;
    // Share the resource of that key from the innermost dictionary that has it. Empty when there is none, or when it
    // is of another kind. Fail when the page would grow or nest beyond reason.
    xamlSlot lookup(cmnStringView key, xamlKind kind);
    xamlRef<xamlBrush> lookupBrush(cmnStringView key) { return xamlRef<xamlBrush>(lookup(key, xamlKind::Brush)); }
    xamlRef<xamlMatrix> lookupMatrix(cmnStringView key) { return xamlRef<xamlMatrix>(lookup(key, xamlKind::Matrix)); }
    xamlRef<xamlGeometry> lookupGeometry(cmnStringView key) {
        return xamlRef<xamlGeometry>(lookup(key, xamlKind::Geometry));
    }

    // Fail unless there is a key exactly when the element is in a dictionary; a visual must have no Name there either.
    // `rule` ends the message about a stray key: " [M4.1]".
    void checkKey(const char* function, xamlNodeType element, bool inDictionary,
                  const std::optional<cmnStringView>& key, const char* rule = "") const;
    void checkKey(const char* function, xamlNodeType element, bool inDictionary, const xamlVisualAttrs_t& attrs,
                  const char* rule) const;

    // Counts one use of an image, font or profile part. A page must be related to it already (false if it is not); a
    // dictionary part becomes related to it (false if that fails).
    bool usePart(opcPart& used) const;

    xamlPathGen figures;  // of the geometry being read

private:
    friend class xamlParser;

    [[noreturn]] void raise(cmnErrorCategory category, cmnErrorCode code, const char* function,
                            const cmnStringA& message) const;
    // Accounts for something that lies `cost.depth` elements below the innermost open one.
    void charge(const xamlCost_t& cost);

    opcPart& part_;
    const xmlReader& reader_;
    bool isPage_;
    xamlNode* topNode_ = nullptr;
    std::vector<const xamlResourceDictionary*> scope_;  // innermost last
    uint32_t depth_ = 0;                                // open elements
    uint32_t deepest_ = 0;                              // reached inside the innermost open element
    cmnAllowance content_;                              // in bytes, with references expanded
};

// Rsc<T> when there is a key, else a plain T.
template <class T, class... Args>
std::unique_ptr<T> xamlMakeNode(const std::optional<cmnStringView>& key, Args&&... args) {
    if (key) {
        return std::make_unique<Rsc<T>>(*key, std::forward<Args>(args)...);
    }
    return std::make_unique<T>(std::forward<Args>(args)...);
}
