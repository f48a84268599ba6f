/*
 * Holds what one part's parse shares between element parsers: the dictionaries in scope, the
 * nesting depth and the content allowance. A parser turns a reference's text into a key with
 * referenceKey(), then passes the key to lookup(), which charges the resource's cost before
 * sharing its node. Bad markup leaves through raise(), which throws, so callers go on without
 * testing for it. An unknown resource or a refused part is instead reported by the result, and the
 * caller decides.
 */
#include "xaml/markup/xamlStParse.h"

#include "package/opc/opcPackage.h"
#include "package/opc/opcPart.h"
#include "xaml/xamlResourceDictionary.h"
#include "xaml/xamlVisual.h"
#include "xml/xmlReader.h"

namespace {

// Far beyond any real page, and well within a thread's stack.
constexpr uint32_t kMaxDepth = 512;

}  // namespace

// Both `part` and `reader` are kept by reference, so they must outlive this object.
xamlStParse::xamlStParse(opcPart& part, const xmlReader& reader, bool isPage)
    : part_(part),
      reader_(reader),
      isPage_(isPage),
      content_(cmnLimits::kContent, [&part] { return part.package().size(); }) {}

const cmnString& xamlStParse::partName() const { return part_.name(); }

// Asks the reader at the moment of the call, so a message names the line reached by then, not
// necessarily the one where the element began.
uint32_t xamlStParse::line() const { return reader_.line(); }

void xamlStParse::raise(cmnErrorCategory category, cmnErrorCode code, const char* function,
                        const cmnStringA& message) const {
    cmnErrorLog::Throw(category, code, function, "%ls[%u]: %s", partName(), line(), message);
}

cmnStringView xamlStParse::referenceKey(const char* function, cmnStringView value) const {
    const std::optional<cmnStringView> key = xamlResourceDictionary::ParseRscRefKey(value);
    if (!key) {
        fail(function, "Invalid resource reference format; ref: %ls", value);
    }
    return *key;
}

xamlSlot xamlStParse::lookup(cmnStringView key, xamlKind kind) {
    for (auto dictionary = scope_.rbegin(); dictionary != scope_.rend(); ++dictionary) {
        if (xamlNode* found = (*dictionary)->lookup(key)) {
            // A hit of the wrong kind ends the search: it hides any resource of the same key in an
            // outer dictionary, even one whose kind would fit.
            if (xamlKindOf(found->type()) != kind) {
                break;
            }
            // Charged at each use although the node is shared, so ten references to one resource
            // take its bytes ten times. This bounds resources that refer to others many times
            // over.
            charge(found->resource()->cost);
            return xamlSlot::Share(*found);
        }
    }
    return {};
}

void xamlStParse::charge(const xamlCost_t& cost) {
    constexpr const char* kFunction = "xamlStParse::charge";
    // With 500 elements open, a resource 12 deep reaches 512 and passes; one 13 deep fails.
    deepest_ = std::max(deepest_, depth_ + cost.depth);
    if (deepest_ > kMaxDepth) {
        fail(kFunction, "Content is nested too deeply; max: %u", kMaxDepth);
    }
    if (!content_.take(cost.bytes)) {
        fail(kFunction, "Markup, resources and tiles expand to too much content");
    }
}

void xamlStParse::checkKey(const char* function, xamlNodeType element, bool inDictionary,
                           const std::optional<cmnStringView>& key, const char* rule) const {
    if (inDictionary && !key) {
        fail(function, "%ls missing resource Key attribute", xamlElementName(element));
    }
    if (!inDictionary && key) {
        fail(function, "%ls cannot have a Key outside a resource dictionary%s", xamlElementName(element), rule);
    }
}

void xamlStParse::checkKey(const char* function, xamlNodeType element, bool inDictionary,
                           const xamlVisualAttrs_t& attrs, const char* rule) const {
    checkKey(function, element, inDictionary, attrs.key, rule);
    if (inDictionary && attrs.name) {
        fail(function, "%ls resource may not have a Name attribute [M9.10]", xamlElementName(element));
    }
}

bool xamlStParse::usePart(opcPart& used) const {
    // A page's related parts have been counted once before its markup is read. A dictionary may be read while some
    // page's counts stand, so they say nothing about it.
    if (isPage_ ? used.useCount() == 0 : !part_.relatedAdd(used)) {
        // Returns before seqNext(), so a refused part is not counted as used.
        return false;
    }
    used.seqNext();
    return true;
}
