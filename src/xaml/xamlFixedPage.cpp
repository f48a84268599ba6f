/*
 * Reads, measures, draws and writes the root of a page. Parsing fills a PageAttrs through the
 * attribute table, then sets the size and checks the two boxes against it. bounds() leaves the
 * page's extent in box_, applyTransform() moves it along with the content, and draw() clips to it,
 * so bounds() comes before drawing. write() leaves out boxes that match the page, which parsing
 * puts back as defaults.
 */
#include "xaml/xamlFixedPage.h"

#include "config/cfgBase.h"
#include "xaml/markup/xamlAttribute.h"
#include "xaml/markup/xamlStParse.h"
#include "xaml/markup/xamlStWrite.h"
#include "xaml/xamlResourceDictionary.h"

namespace {

struct PageAttrs {
    float width = 0;
    float height = 0;
    std::optional<cmnRectF_t> contentBox;
    std::optional<cmnRectF_t> bleedBox;
    cmnStringView language;
};

void parseBox(xamlStParse& state, cmnStringView value, std::optional<cmnRectF_t>& out) {
    xamlAttribute_t::ParseBox(state, value, out.emplace());
}

void parseLanguage(xamlStParse& state, cmnStringView value, cmnStringView& out) {
    xamlAttribute_t::ParseLang(state, value);
    out = value;
}

using A = xamlAttributes_t<PageAttrs>;
constexpr xamlAttribute_t kAttributes[] = {
    A::Required<&PageAttrs::width, xamlAttribute_t::ParseGEOne>(u"Width"),
    A::Required<&PageAttrs::height, xamlAttribute_t::ParseGEOne>(u"Height"),
    A::Optional<&PageAttrs::contentBox, parseBox>(u"ContentBox"),
    A::Optional<&PageAttrs::bleedBox, parseBox>(u"BleedBox"),
    {u"lang", A::Space::Xml, A::Use::Required, A::Store<&PageAttrs::language, parseLanguage>},
    A::Ignored(u"Name"),
};

bool sameBox(const cmnRectF_t& a, const cmnRectF_t& b) {
    return cmnPoint_t{a.left, a.top}.equals({b.left, b.top}) &&
           cmnPoint_t{a.right, a.bottom}.equals({b.right, b.bottom});
}

}  // namespace

xamlFixedPage::xamlFixedPage(float width, float height) : xamlParent(xamlNodeType::FixedPage), language_(u"en-US") {
    setSize(width, height);
}

xamlFixedPage::xamlFixedPage(xamlStParse& state, const xmlAttributes& attributes)
    : xamlParent(xamlNodeType::FixedPage) {
    constexpr const char* kFunction = "xamlFixedPage::xamlFixedPage";
    PageAttrs attrs;
    if (!A::parse(kAttributes, state, attributes, attrs)) {
        throw cmnException(kFunction, "Parse failure; uri: %ls", state.partName());
    }
    // Has to come before the boxes: it resets both to the whole page, and `whole` is built from
    // the size it stores.
    setSize(attrs.width, attrs.height);
    language_ = attrs.language;

    const cmnRectF_t whole{0, 0, width_, height_};
    if (const auto& box = attrs.contentBox) {
        // The content box must lie within the page. On a page of 800 by 1000, one with its right
        // edge at 810 is reported as invalid.
        if (!whole.contains(*box)) {
            state.fail(cmnErrorCategory::Content, cmnErrorCode::Invalid, kFunction,
                       "Invalid content box; box: (%g, %g, %g, %g)", box->left, box->top, box->width(), box->height());
        }
        contentBox_ = *box;
    }
    // The test is the other way round here: the bleed box must enclose the page. On 800 by 1000,
    // one from (-10, -10) to (810, 1010) is kept, while one that starts at (10, 10) is ignored
    // without an error and the whole page stays.
    if (attrs.bleedBox && attrs.bleedBox->contains(whole)) {
        bleedBox_ = *attrs.bleedBox;
    }
}

void xamlFixedPage::setSize(float width, float height) {
    width_ = width;
    height_ = height;
    contentBox_ = bleedBox_ = {0, 0, width, height};
}

cmnRectF_t xamlFixedPage::bounds(const cmnMatrix_t& matrix, const cmnRectF_t& clip) {
    return box_ = childBounds(matrix, clip);
}

void xamlFixedPage::applyTransform(const cmnMatrix_t& matrix) {
    xamlParent::applyTransform(matrix);
    if (!box_.isEmpty()) {
        box_ = matrix.transformRect(box_);
    }
}

void xamlFixedPage::draw(const cmnRect_t& area, xamlStDraw& state, gphBitmap* coverage, gphBitmap& target) {
    drawChildren(area.intersected(box_.toRectSat()), state, coverage, target);
}

void xamlFixedPage::write(xamlStWrite& state) {
    using enum xmlNamespaceId_t;
    static constexpr xmlNamespaceId_t kSpaces[] = {Xps, ResourceKey, MarkupCompatibility, PrivateXps};
    // The private namespace is declared only with releaseOnLastRef, and is named in Ignorable so
    // that readers that do not know it can skip its markup.
    const bool lastRef = state.config().releaseOnLastRef();
    if (lastRef) {
        state.addString(u"Ignorable", state.prefixOf(PrivateXps), MarkupCompatibility);
    }
    state.addFloat(u"Width", width_);
    state.addFloat(u"Height", height_);
    const cmnRectF_t whole{0, 0, width_, height_};
    if (!sameBox(contentBox_, whole)) {
        state.addBox(u"ContentBox", contentBox_);
    }
    if (!sameBox(bleedBox_, whole)) {
        state.addBox(u"BleedBox", bleedBox_);
    }
    // Required, so it is written even when empty.
    state.addString(u"lang", language_, Xml);

    // The order in kSpaces matters: the first two are declared on every page, the last two only
    // along with Ignorable.
    state.begin(xamlNodeType::FixedPage, std::span(kSpaces).first(lastRef ? 4 : 2));
    if (resources()) {
        state.property(xamlNodeType::FixedPageResources, *resources());
    }
    writeChildren(state);
    state.end(xamlNodeType::FixedPage);
}

// Deferred content has to be replaced by a real page before writing; draw(), by contrast, quietly
// does nothing.
void xamlFixedPageDeferred::write(xamlStWrite&) {
    throw cmnException("xamlFixedPageDeferred::write", "Page contents have not been loaded; uri: %ls", partName_);
}
