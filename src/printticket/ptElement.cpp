/*
 * Maps option names to positions and gives typed features their shared keyword, copying and node
 * building.
 */
#include "printticket/ptElement.h"

#include "printticket/ptFeatureTable.h"

uint32_t ptOptions_t::valueOf(ptKey name) const {
    const auto found =
        rule == kAnyNamespace ? std::ranges::find(names, name.local, &ptKey::local) : std::ranges::find(names, name);
    if (found != names.end()) {
        return uint32_t(found - names.begin());
    }
    // With kUsual, an unlisted namespace is foreign and an unknown name in a listed one invalid.
    // An unknown name under kAnyNamespace is invalid.
    const bool foreign = rule == kLenient || (rule == kUsual && std::ranges::count(names, name.ns, &ptKey::ns) == 0);
    throw ptException(foreign ? ptException::kForeign : ptException::kInvalid);
}

ptKey ptElement::keyword() const { return ptFeatureRow(id_).keyword; }

std::unique_ptr<ptElement> ptElement::clone(ptTree& target) const {
    auto copy = _copy();
    copy->_bind(target);
    return copy;
}

ptNode ptElement::_featureNode(ptKey option) const {
    ptNode feature(ptNodeType::Feature, keyword());
    feature.append(ptNodeType::Option, option);
    return feature;
}
