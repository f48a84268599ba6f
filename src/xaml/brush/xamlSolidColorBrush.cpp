/*
 * Reads a brush of one colour from markup, paints areas and scan runs with it, and writes it out
 * again. Both drawing methods get their ink from paint(), which converts the colour for the target
 * and applies the caller's opacity; whether that ink came out opaque then helps to decide between
 * stencilling and compositing. Since the brush's own opacity lives in the alpha of color_, folding
 * a mask and writing the element need no other field.
 */
#include "xaml/brush/xamlSolidColorBrush.h"

#include "xaml/markup/xamlAttribute.h"
#include "xaml/markup/xamlStParse.h"
#include "xaml/markup/xamlStWrite.h"
#include "xaml/xamlStDraw.h"

namespace {

// The initial values are what absent optional attributes leave behind: full opacity and no key.
struct SolidAttrs {
    xamlColor_t color;
    float opacity = 1;
    std::optional<cmnStringView> key;
};
using A = xamlAttributes_t<SolidAttrs>;
constexpr xamlAttribute_t kAttributes[] = {
    A::Required<&SolidAttrs::color, xamlColor_t::ParseColor>(u"Color"),
    A::Optional<&SolidAttrs::opacity, xamlAttribute_t::ParseZeroOne>(u"Opacity"),
    A::Key(),
};

}  // namespace

xamlSolidColorBrush::xamlSolidColorBrush(xamlColor_t color, float opacity)
    : xamlBrush(xamlNodeType::SolidColorBrush), color_(std::move(color)) {
    // A colour of alpha 0.5 with an Opacity of 0.5 is kept as alpha 0.25, which is also what
    // opacity() then reports.
    color_.value.alpha *= opacity;
}

std::unique_ptr<xamlNode> xamlSolidColorBrush::Parse(xamlStParse& state, const xmlAttributes& attributes,
                                                     bool inDictionary) {
    constexpr const char* kFunction = "xamlSolidColorBrush::Parse";
    SolidAttrs attrs = A::read(kAttributes, state, attributes, kFunction);
    state.checkKey(kFunction, xamlNodeType::SolidColorBrush, inDictionary, attrs.key);
    return xamlMakeNode<xamlSolidColorBrush>(attrs.key, std::move(attrs.color), attrs.opacity);
}

void xamlSolidColorBrush::ParseRscRefColor(xamlStParse& state, cmnStringView value, xamlRef<xamlBrush>& out) {
    constexpr const char* kFunction = "xamlSolidColorBrush::ParseRscRefColor";
    const cmnStringView text = xamlTrim(value);
    // After trimming, a leading brace marks a resource reference; any other text has to parse as a
    // colour.
    if (!text.starts_with(u'{')) {
        xamlColor_t color;
        xamlColor_t::ParseColor(state, text, color);
        out = std::make_unique<xamlSolidColorBrush>(std::move(color));
        return;
    }
    const cmnStringView key = state.referenceKey(kFunction, text);
    out = state.lookupBrush(key);
    // A null result means that the key named no brush, which is reported with the key itself.
    if (!out) {
        state.fail(kFunction, "Failed to resolve named brush; nm: %ls", key);
    }
}

void xamlSolidColorBrush::OptiFoldOpacityMask(xamlStOptimize&, xamlStOptimize::iterator& position) {
    xamlVisual& node = position.node();
    const xamlBrush* mask = node.opacityMask();
    if (mask && mask->type() == xamlNodeType::SolidColorBrush) {
        // The two multiply: a node at 0.5 under a mask of alpha 0.4 ends at 0.2, and the mask's
        // hue plays no part. The alpha is read before the mask is dropped, as the node may hold
        // the last reference to it.
        node.setOpacity(node.opacity() * static_cast<const xamlSolidColorBrush*>(mask)->color_.value.alpha);
        node.setOpacityMask(nullptr);
    }
}

xamlSolidColorBrush::Paint_t xamlSolidColorBrush::paint(const cmnRect_t& area, xamlStDraw& state, float opacity,
                                                        const gphBitmap& target, gphHints& hints) const {
    constexpr const char* kFunction = "xamlSolidColorBrush::draw";
    gphColorMgr& colors = state.colorMgr();
    gphColorRef_t ink = colors.colorLayout(target.format());
    if (target.format().isAlphaOnly()) {
        // Such a target has no colour channels, so the profile and the conversion are skipped.
        ink.color.alpha = opacity * color_.value.alpha;
    } else {
        if (!colors.convertRef(colors.resolveColor(color_.profile.get(), color_.value), ink, hints)) {
            throw cmnException(kFunction, "Failed to convert color");
        }
        // This has to follow the conversion, which fills in `ink`, and precede premultiply(),
        // which scales the channels by the final alpha. Alpha 0.8 at opacity 0.5 gives 0.4, so a
        // full channel becomes 0.4 and not 0.8.
        ink.color.alpha *= opacity;
        if (!ink.color.isOpaque()) {
            ink.color.premultiply();
        }
    }

    gphTextureRef texture = colors.textureRef(ink, target.format(), hints);
    if (!texture) {
        throw cmnException(kFunction, "Failed to texture color");
    }
    texture->setOrigin(state.textureOrigin(target, area.left, area.top));
    // The texture must say that its channels already contain the alpha, or blending would apply it
    // a second time.
    if (ink.color.flags.has(cmnColorFlag::Premultiplied)) {
        texture->plane(0).flags.set(gphPlaneFlag::Premultiplied);
    }
    return {std::move(texture), ink.color.isOpaque()};
}

void xamlSolidColorBrush::draw(const cmnRect_t& area, xamlStDraw& state, gphBitmap& coverage,
                               const gphBitmap* opacityMask, float opacity, gphBitmap& target, gphHints& hints) {
    const Paint_t ink = paint(area, state, opacity, target, hints);
    // Stencilling replaces pixels outright, so it needs opaque ink and no opacity mask to vary it.
    if (ink.isOpaque && !opacityMask) {
        cmnSpend(cmnPrice::Fill, area);
        target.stencil(coverage, *ink.texture, area);
    } else {
        xamlSpendThrough(xamlPriceIn(target, cmnPrice::Blend), coverage, area);
        // The opacity is already in the ink; passing 0.5 again here would yield 0.25.
        target.composite(coverage, *ink.texture, area, 1.0f, opacityMask);
    }
}

void xamlSolidColorBrush::drawRuns(const xamlRuns_t& runs, const gphBitmap* mask, xamlStDraw& state, float opacity,
                                   gphBitmap& target, gphHints& hints, bool replaces) const {
    const Paint_t ink = paint(runs.ink, state, opacity, target, hints);
    const bool isStencil = ink.isOpaque || replaces;
    // Transitions come in pairs, a start and an end, so ten of them are charged as five runs.
    cmnSpend(isStencil ? cmnPrice::Row : cmnPrice::BlendedRun, runs.transitions.size() / 2);
    if (isStencil) {
        cmnSpend(mask ? cmnPrice::MaskedFill : cmnPrice::Fill, runs.covered);
        target.stencil(runs, mask, *ink.texture);
    } else {
        cmnSpend(xamlPriceIn(target, cmnPrice::Blend), runs.covered);
        target.composite(runs, mask, *ink.texture);
    }
}

void xamlSolidColorBrush::forEachPart(const std::function<void(opcPart&)>& visit) const {
    // A colour without a profile refers to no part, and `visit` is then not called.
    if (color_.profile) {
        visit(*color_.profile);
    }
}

void xamlSolidColorBrush::write(xamlStWrite& state) {
    // No Opacity attribute is written, because the colour's alpha has absorbed it.
    color_.write(state, u"Color");
    state.addKey(*this);
    state.emptyElement(xamlNodeType::SolidColorBrush);
}

void xamlSolidColorBrush::writeAttr(xamlStWrite& state, cmnStringView name) {
    if (isResource()) {
        state.addRscRef(name, *this);
    } else {
        color_.write(state, name);
    }
}
