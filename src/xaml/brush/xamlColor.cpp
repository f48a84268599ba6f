/*
 * Translates colours between markup text and samples with a profile. ParseColor() chooses the
 * notation by its prefix: hex digits become 8-bit samples, while the other two notations share
 * parseComponents() and become floats. write() chooses the notation from the profile instead, and
 * gets its samples through encoded(), which undoes any reversed channel order. renderFlags() sorts
 * colours by their 8-bit values.
 */
#include "xaml/brush/xamlColor.h"

#include "xaml/brush/xamlBrushParts.h"
#include "xaml/markup/xamlAttribute.h"
#include "xaml/markup/xamlStParse.h"
#include "xaml/markup/xamlStWrite.h"

namespace {

constexpr const char* kParseColor = "xamlColor_t::ParseColor";
constexpr cmnStringView kScRgbPrefix = u"sc#";
constexpr cmnStringView kContextPrefix = u"ContextColor";

std::optional<cmnColor_t> parseHex(cmnStringView digits) {
    // Eight digits begin with alpha: 80FF0000 gives an alpha of 128/255, about 0.502, with red 255
    // and green and blue 0. Six digits mean opaque.
    if (digits.size() != 6 && digits.size() != 8) {
        return std::nullopt;
    }
    uint32_t argb = 0;
    for (const char16_t unit : digits) {
        const int digit = cmnHexDigit(unit);
        if (digit < 0) {
            return std::nullopt;
        }
        argb = argb << 4 | uint32_t(digit);
    }
    const float alpha = digits.size() == 8 ? float((argb >> 24) * (1.0 / 255)) : 1.0f;
    cmnColor_t color = cmnColor_t::rgb8(uint8_t(argb >> 16), uint8_t(argb >> 8), uint8_t(argb), alpha);
    color.reverse();  // blue first, as the sRGB blend format has it
    return color;
}

// `count` channels, or alpha and then those.
cmnColor_t parseComponents(xamlStParse& state, cmnStringView value, uint32_t count, bool clamp) {
    constexpr const char* kFunction = "xamlColor_t::_ParseComps";
    // The extra element is for alpha. `count` must not exceed kMaxChannels, which
    // parseContextColor() checks before it calls.
    float numbers[cmnColor_t::kMaxChannels + 1];
    uint32_t read = 0;
    cmnStringView text = xamlTrim(value);
    for (; read < count && !text.empty(); ++read) {
        if (!xamlAttribute_t::_ParsePlainFloat(text, numbers[read])) {
            state.fail(kFunction, "Failed to parse color component; val: %ls", value);
        }
        // Space is allowed on both sides of the comma, but space alone does not separate two
        // numbers.
        xamlSkipSpace(text);
        if (!text.empty() && !xamlSkip(text, u',')) {
            state.fail(kFunction, "Unexpected characters following component value; val: %ls", value);
        }
        xamlSkipSpace(text);
    }
    if (read < count) {
        state.fail(kFunction, "Could not parse expected number of color components; cnt: %u, cmp: %u", read, count);
    }
    // Only a number left over after `count` of them shows that the first was alpha. With a count
    // of 3, "0.5,1,0,0" first reads 0.5, 1 and 0, then finds another 0: alpha is 0.5 and the
    // channels are 1, 0 and 0.
    const bool hasAlpha = !text.empty();
    if (hasAlpha && !xamlAttribute_t::_ParsePlainFloat(text, numbers[count])) {
        state.fail(kFunction, "Unable to parse color component; val: %ls", value);
    }
    if (!text.empty()) {
        state.fail(kFunction, "Unexpected characters following last color component; val: %ls", value);
    }

    cmnColor_t color;
    color.flags = cmnColorFlag::Float;
    color.count = uint8_t(count);
    // Alpha is limited to 0 to 1 in every case, the channels only on request.
    color.alpha = hasAlpha ? std::clamp(numbers[0], 0.0f, 1.0f) : 1.0f;
    for (uint32_t channel = 0; channel < count; ++channel) {
        // `hasAlpha` counts as 1 here and so skips the alpha at the front.
        const float number = numbers[channel + hasAlpha];
        color.f32[channel] = clamp ? std::clamp(number, 0.0f, 1.0f) : number;
    }
    return color;
}

xamlColor_t parseContextColor(xamlStParse& state, cmnStringView value) {
    cmnStringView text = value.substr(kContextPrefix.size());
    xamlSkipSpace(text);
    // The URI ends at the first white space, and what follows it is read as the components.
    const cmnStringView uri(text.begin(), std::find_if(text.begin(), text.end(), xamlIsSpace));
    if (uri.empty()) {
        state.fail(kParseColor, "Missing profile part URI; val: %ls", value);
    }
    xpsProfile& profile = xamlUseProfile(state, kParseColor, uri);
    uint32_t channels = 0;
    if (!profile.getChannels(channels) || channels == 0) {
        state.fail(kParseColor, "Failed to retrieve component count for colorspace; uri: %ls", profile.name());
    }
    // This must precede parseComponents(), whose array has room for kMaxChannels numbers and
    // alpha.
    if (channels > cmnColor_t::kMaxChannels) {
        state.fail(kParseColor, "Profile describes more color channels than supported; cnt: %u, max: %u", channels,
                   cmnColor_t::kMaxChannels);
    }
    return {&profile, parseComponents(state, text.substr(uri.size()), channels, true)};
}

// The colour in another encoding, with its channels in the order of the markup.
cmnColor_t encoded(const cmnColor_t& color, cmnColorFlag encoding) {
    cmnColor_t result;
    result.count = color.count;
    // Sets the encoding alone, without Reversed, so a hex colour that is stored blue first comes
    // out red first.
    result.flags = encoding;
    color.convert(result);
    return result;
}

cmnString hexText(const cmnColor_t& color) {
    const cmnColor_t rgb = encoded(color, cmnColorFlag::U8);
    // An opaque colour is written with six digits. With an alpha of 128/255, pure red becomes
    // "#80FF0000", which parses back to the same samples.
    const cmnString alpha = color.isOpaque() ? u"" : cmnFormatW(u"%02X", cmnRound(color.alpha * 255) & 0xFF);
    return cmnFormatW(u"#%ls%02X%02X%02X", alpha, rgb.u8[0], rgb.u8[1], rgb.u8[2]);
}

cmnString componentsText(const cmnColor_t& color, bool withAlpha) {
    const cmnColor_t floats = encoded(color, cmnColorFlag::Float);
    // Opaque red without alpha becomes "1.0000,0.0000,0.0000". With alpha, a further "1.0000,"
    // stands in front.
    cmnString text = withAlpha ? cmnFormatW(u"%.4f,", color.alpha) : u"";
    for (uint32_t channel = 0; channel < floats.count; ++channel) {
        text += cmnFormatW(channel ? u",%.4f" : u"%.4f", floats.f32[channel]);
    }
    return text;
}

}  // namespace

void xamlColor_t::ParseColor(xamlStParse& state, cmnStringView value, xamlColor_t& out) {
    const cmnStringView text = xamlTrim(value);
    if (text.starts_with(u'#')) {
        const std::optional<cmnColor_t> color = parseHex(text.substr(1));
        if (!color) {
            state.fail(kParseColor, "Unable to parse sRGB color from value; val: %ls", value);
        }
        // If the package has no such profile the pointer is null, which isSrgb() also takes as
        // sRGB.
        out = {xamlBuiltInProfiles_t::Of(state).srgb, *color};
    } else if (text.starts_with(kScRgbPrefix)) {
        // The channels are not clamped, because scRGB allows values below 0 and above 1.
        out = {xamlBuiltInProfiles_t::Of(state).scRgb,
               parseComponents(state, text.substr(kScRgbPrefix.size()), 3, false)};
    } else if (text.starts_with(kContextPrefix)) {
        // Passes the trimmed text, since parseContextColor() cuts the prefix off by its length.
        out = parseContextColor(state, text);
    } else {
        state.fail(kParseColor, "Unrecognized color format; val: %ls", value);
    }
}

void xamlColor_t::write(xamlStWrite& state, cmnStringView name) const {
    if (profile && state.isPage()) {
        state.markPart(*profile);
    }
    // This test has to come first: it also accepts a null profile, so the branches after it can
    // use the pointer.
    if (isSrgb()) {
        state.addString(name, hexText(value));
    } else if (profile->id() == kGphProfileScRgb) {
        state.addString(name, cmnString(kScRgbPrefix) + componentsText(value, !value.isOpaque()));
    } else {
        state.addString(name, cmnFormatW(u"%ls %ls %ls", kContextPrefix, profile->name(), componentsText(value, true)));
    }
}

xamlRenderFlags xamlColor_t::renderFlags() const {
    xamlRenderFlags flags = xamlRender::Color;
    if (isSrgb()) {
        // Samples that are already 8-bit can stay in reversed order, because the test only asks
        // whether all three are equal. Others are converted first, so differences too small for 8
        // bits do not count as colour.
        const cmnColor_t rgb = value.flags.has(cmnColorFlag::U8) ? value : encoded(value, cmnColorFlag::U8);
        if (rgb.u8[0] == rgb.u8[1] && rgb.u8[1] == rgb.u8[2]) {
            // Equal samples of 0 or 255 are black or white; 128, for example, is gray.
            flags = rgb.u8[0] == 0 || rgb.u8[0] == 255 ? xamlRender::BlackWhite : xamlRender::Gray;
        }
    }
    flags.set(xamlRender::Transparency, !value.isOpaque());
    return flags;
}
