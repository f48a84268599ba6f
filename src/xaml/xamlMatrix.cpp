/*
 * Handles matrices as dictionary resources and as attribute values. Parse() makes a node from an
 * element, with an optional key, while ParseRscRefMatrix() serves attributes that hold either six
 * numbers or a reference; both read the numbers through ParseMatrix(). writeAttr() puts them out
 * in the same order, and write() uses it for the element form.
 */
#include "xaml/xamlMatrix.h"

#include "xaml/markup/xamlAttribute.h"
#include "xaml/markup/xamlStParse.h"
#include "xaml/markup/xamlStWrite.h"

namespace {

struct MatrixAttrs {
    cmnMatrix_t matrix;
    std::optional<cmnStringView> key;
};
using A = xamlAttributes_t<MatrixAttrs>;
constexpr xamlAttribute_t kAttributes[] = {A::Required<&MatrixAttrs::matrix, xamlMatrix::ParseMatrix>(u"Matrix"),
                                           A::Key()};

}  // namespace

std::unique_ptr<xamlNode> xamlMatrix::Parse(xamlStParse& state, const xmlAttributes& attributes, bool inDictionary) {
    constexpr const char* kFunction = "xamlMatrix::Parse";
    MatrixAttrs attrs;
    if (!A::parse(kAttributes, state, attributes, attrs)) {
        state.fail(kFunction, "Failed to parse attributes");
    }
    state.checkKey(kFunction, xamlNodeType::MatrixTransform, inDictionary, attrs.key);
    return xamlMakeNode<xamlMatrix>(attrs.key, attrs.matrix);
}

void xamlMatrix::ParseMatrix(xamlStParse& state, cmnStringView value, cmnMatrix_t& out) {
    cmnStringView text = xamlTrim(value);
    float m[6];
    // The list must use up the text: five numbers fail the first test, and a seventh is left over
    // for the second.
    if (!xamlAttribute_t::_ParseList(text, m) || !text.empty()) {
        state.fail("xamlMatrix::ParseMatrix", "Invalid matrix format; val: %ls", value);
    }
    out = {m[0], m[1], m[2], m[3], m[4], m[5]};
}

void xamlMatrix::ParseRscRefMatrix(xamlStParse& state, cmnStringView value, xamlRef<xamlMatrix>& out) {
    constexpr const char* kFunction = "xamlMatrix::ParseRscRefMatrix";
    // A leading brace marks a reference; anything else must be six numbers, which make a new
    // matrix without a key.
    if (!value.starts_with(u'{')) {
        cmnMatrix_t matrix;
        ParseMatrix(state, value, matrix);
        out = std::make_unique<xamlMatrix>(matrix);
        return;
    }
    const cmnStringView key = state.referenceKey(kFunction, value);
    out = state.lookupMatrix(key);
    if (!out) {
        state.fail(cmnErrorCategory::Content, cmnErrorCode::Missing, kFunction,
                   "Failed to resolve named matrix; nm: %ls", key);
    }
}

void xamlMatrix::write(xamlStWrite& state) {
    writeAttr(state, u"Matrix");
    state.addKey(*this);
    state.emptyElement(xamlNodeType::MatrixTransform);
}

void xamlMatrix::writeAttr(xamlStWrite& state, cmnStringView name) {
    // Must match the order in ParseMatrix(): a shift by (10, 20) has 10 and 20 as its last two
    // numbers, after 1, 0, 0, 1.
    state.addList(name, {{matrix_.m11, matrix_.m12, matrix_.m21, matrix_.m22, matrix_.dx, matrix_.dy}});
}
