// The factory's creators of Glyphs.
#include "xaml/xamlFactory.h"

namespace {

// Common body of the three creators below; Node picks the class while the result is handed out as
// a plain xamlGlyphs. Fields that are not set here keep their defaults, so a run made by the
// factory has no indices, uses face 0, has bidi level 0 and stands upright.
template <class Node>
std::unique_ptr<xamlGlyphs> make(cmnStringView text, xpsFont& font, float emSize, xamlRef<xamlBrush> fill,
                                 cmnPoint_t origin, float opacity, gphFontStrikeStyle style,
                                 const cmnMatrix_t* matrix) {
    xamlGlyphsAttrs_t attrs;
    attrs.text = text;
    attrs.font = &font;
    attrs.emSize = emSize;
    attrs.fill = std::move(fill);
    attrs.originX = origin.x;
    attrs.originY = origin.y;
    attrs.opacity = opacity;
    attrs.style = style;
    attrs.transform = xamlFactory::newTransform(matrix);
    // The constructor takes attrs by non-const reference and moves the fill and the transform out
    // of it, so attrs must not be read after this call.
    return std::make_unique<Node>(attrs);
}

}  // namespace

std::unique_ptr<xamlGlyphs> xamlFactory::newGlyphsFrom(cmnStringView text, xpsFont& font, float emSize,
                                                       xamlRef<xamlBrush> fill, cmnPoint_t origin, float opacity,
                                                       gphFontStrikeStyle style, const cmnMatrix_t* matrix) {
    return make<xamlGlyphs>(text, font, emSize, std::move(fill), origin, opacity, style, matrix);
}

std::unique_ptr<xamlGlyphs> xamlFactory::newGlyphs(cmnStringView text, xpsFont& font, float emSize,
                                                   const xamlColor_t& fill, cmnPoint_t origin, float opacity,
                                                   gphFontStrikeStyle style, const cmnMatrix_t* matrix) {
    // The colour is wrapped in a solid brush, and the rest of the work is that of newGlyphsFrom().
    return newGlyphsFrom(text, font, emSize, newSolidColorBrush(fill), origin, opacity, style, matrix);
}

std::unique_ptr<xamlGlyphs> xamlFactory::newGlyphsStroked(cmnStringView text, xpsFont& font, float emSize,
                                                          const xamlColor_t& stroke, cmnPoint_t origin, float opacity,
                                                          gphFontStrikeStyle style, const cmnMatrix_t* matrix) {
    // The outline of an emboldened glyph crosses itself.
    style = gphFontSetting_t{.style = style}.isItalic() ? gphFontStrikeStyle::Italic : gphFontStrikeStyle::None;
    // By now the bold part of the style is gone: Bold has become None, and a style that isItalic()
    // accepts has become Italic. The fill is a solid brush, which OptiConvertStrokedGlyphs()
    // insists on when it turns the run into a Path.
    return make<xamlGlyphsStroked>(text, font, emSize, newSolidColorBrush(stroke), origin, opacity, style, matrix);
}
