#pragma once

#include "common/cmnColor.h"
#include "render/color/xpsProfile.h"
#include "xaml/xamlNodeType.h"

class xamlStParse;
class xamlStWrite;

// A colour of the markup, with a reference on the profile that gives its space. Without one it is sRGB.
struct xamlColor_t {
    opcPartRef<xpsProfile> profile;
    cmnColor_t value;

    xamlColor_t() = default;
    xamlColor_t(xpsProfile* space, const cmnColor_t& color) : profile(space), value(color) {}

    // "#RRGGBB", "#AARRGGBB", "sc#[a,]r,g,b" or "ContextColor uri [a,]c1,...".
    static void ParseColor(xamlStParse& state, cmnStringView text, xamlColor_t& out);
    // Adds the colour as an attribute, and in a page counts the use of its profile.
    void write(xamlStWrite& state, cmnStringView name) const;

    bool isSrgb() const { return !profile || profile->id() == kGphProfileSrgb; }
    // Color, Gray or BlackWhite, with Transparency unless it is opaque. Only sRGB can be without colour.
    xamlRenderFlags renderFlags() const;
};
