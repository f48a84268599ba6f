/*
 * Turns markup into a brush that paints an image part, replaces it by a plain colour where its
 * tiles are tiny, works out the box it can mark and writes it back as markup. Parse reads the
 * attributes, with ParseImageUri finding the parts, and may put the built-in sRGB profile in place
 * of the one named. The later steps all work from the two part references set then. Averaging and
 * measuring coverage need the part to be a gphImage, which pixels() checks, while flags and
 * writing ask only the part itself.
 */
#include "xaml/brush/xamlImageBrush.h"

#include "common/cmnByteView.h"
#include "config/cfgBase.h"
#include "image/gphImage.h"
#include "xaml/brush/xamlBrushParts.h"
#include "xaml/brush/xamlSolidColorBrush.h"
#include "xaml/markup/xamlStParse.h"
#include "xaml/markup/xamlStWrite.h"

namespace {

constexpr const char* kParseUri = "xamlImageBrush::ParseImageUri";
constexpr cmnStringView kConvertedKeyword = u"ColorConvertedBitmap";

struct ImageAttrs : xamlTiledAttrs_t {
    xamlImageSource_t source;
};
using A = xamlAttributes_t<ImageAttrs>;
constexpr auto kAttributes = xamlTiledBrush::Attributes<ImageAttrs>(
    A::Required<&ImageAttrs::source, xamlImageBrush::ParseImageUri>(u"ImageSource"));

// Takes a word off the front of `text`, with the white space around it.
cmnStringView takeWord(cmnStringView& text, char16_t closer) {
    xamlSkipSpace(text);
    const auto end = std::ranges::find_if(text, [=](char16_t unit) { return xamlIsSpace(unit) || unit == closer; });
    // The word is a view into the caller's characters, and the closer stays in `text`: "/a.icc }"
    // gives "/a.icc" and leaves "}". With neither white space nor closer ahead, the word runs to
    // the end and `text` becomes empty.
    const cmnStringView word(text.begin(), end);
    text.remove_prefix(word.size());
    xamlSkipSpace(text);
    return word;
}

// Images in the published sRGB profile share the colour conversions of the built-in one.
xpsProfile* preferBuiltIn(xamlStParse& state, xpsProfile* profile) {
    uint32_t space = 0;
    if (!profile || !profile->getColorSpace(space) || space != cmnTag("sRGB")) {
        return profile;
    }
    xpsProfile* builtIn = xamlBuiltInProfiles_t::Of(state).srgb;
    // The built-in profile must first be added to the parts related to the one being parsed. If
    // that is refused, the brush keeps the profile it named.
    return builtIn && state.part().relatedAdd(*builtIn) ? builtIn : profile;
}

cfgImageFormat fileFormatOf(opcPartType_t type) {
    switch (type) {
        case opcPartType_t::Jpeg: return cfgImageFormat::Jpeg;
        case opcPartType_t::Png: return cfgImageFormat::Png;
        case opcPartType_t::Tiff: return cfgImageFormat::Tiff;
        case opcPartType_t::HdPhoto: return cfgImageFormat::HdPhoto;
        default: return cfgImageFormat::None;
    }
}

}  // namespace

xamlImageBrush::xamlImageBrush(xamlTiledAttrs_t&& attrs, const xamlImageSource_t& source)
    : xamlTiledBrush(xamlNodeType::ImageBrush, std::move(attrs)), image_(source.image), profile_(source.profile) {}

xamlImageBrush::xamlImageBrush(const xamlImageBrush&) = default;
xamlImageBrush::~xamlImageBrush() = default;

std::unique_ptr<xamlNode> xamlImageBrush::Parse(xamlStParse& state, const xmlAttributes& attributes,
                                                bool inDictionary) {
    constexpr const char* kFunction = "xamlImageBrush::Parse";
    ImageAttrs attrs = A::read(kAttributes, state, attributes, kFunction);
    state.checkKey(kFunction, xamlNodeType::ImageBrush, inDictionary, attrs.key);
    // The source travels separately because the constructor takes the attributes as
    // xamlTiledAttrs_t, which has no source.
    const xamlImageSource_t source{attrs.source.image, preferBuiltIn(state, attrs.source.profile)};
    return xamlMakeNode<xamlImageBrush>(attrs.key, std::move(attrs), source);
}

void xamlImageBrush::ParseImageUri(xamlStParse& state, cmnStringView value, xamlImageSource_t& out) {
    // Without an opening brace the whole trimmed value is the image's name, and out.profile is
    // left as it was.
    cmnStringView text = xamlTrim(value), imageUri = text;
    if (xamlSkip(text, u'{')) {
        xamlSkipSpace(text);
        if (!text.starts_with(kConvertedKeyword)) {
            state.fail(kParseUri, "Expecting ColorConvertedBitmap keyword; val: %ls", value);
        }
        text.remove_prefix(kConvertedKeyword.size());
        // A space as closer adds nothing to white space, so a brace right after the image name is
        // taken as part of it: "{ColorConvertedBitmap /a.png}" yields "/a.png}" and then fails
        // because no text is left for a profile.
        imageUri = takeWord(text, u' ');
        if (text.empty()) {
            state.fail(kParseUri, "Unexpected end of value");
        }
        const cmnStringView profileUri = takeWord(text, u'}');
        if (!text.starts_with(u'}')) {
            state.fail(kParseUri, "Missing closing brace");
        }
        out.profile = &xamlUseProfile(state, kParseUri, profileUri);
    }
    out.image = &xamlUseImage(state, kParseUri, imageUri);
}

void xamlImageBrush::OptiPrepareImages(xamlStOptimize& walker, xamlStOptimize::iterator& position) {
    position.node().forEachBrush([&](xamlRef<xamlBrush>& brush) {
        if (brush->type() != xamlNodeType::ImageBrush) {
            return;
        }
        if (auto color = static_cast<xamlImageBrush&>(*brush).tinyTileReplacement(walker, position.matrix())) {
            brush = std::move(color);
            // The node's flags were worked out with an image among its brushes, so they have to be
            // computed again for the solid colour.
            position.node().renderFlags(true);
        }
    });
}

xamlRef<xamlBrush> xamlImageBrush::tinyTileReplacement(const xamlStOptimize& walker, const cmnMatrix_t& matrix) const {
    if (!hasTinyTiles(walker, matrix, walker.device.config.tinyTilesImgThreshold(), true)) {
        return nullptr;
    }
    gphImageColor_t average;
    // Only the pixels inside the Viewbox count, read in the brush's own profile if it has one.
    if (!pixels().getAvgColor(average, viewbox_, profile())) {
        throw cmnException("xamlImageBrush::tinyTileReplacement", "Could not reference image");
    }
    return std::make_unique<xamlSolidColorBrush>(xamlColor_t(average.profile, average.value), opacity());
}

gphImage& xamlImageBrush::pixels() const {
    auto* drawable = opcPartAs<gphImage>(image_.get());
    if (!drawable) {
        throw cmnException("xamlImageBrush::draw", "Could not reference image");
    }
    return *drawable;
}

void xamlImageBrush::forEachPart(const std::function<void(opcPart&)>& visit) const {
    visit(*image_);
    if (profile_) {
        visit(*profile_);
    }
}

xamlRenderFlags xamlImageBrush::renderFlags(bool) {
    using enum xamlRender;
    // Gray is asked first, so an image that is both gray and bilevel counts as Gray.
    xamlRenderFlags flags = Image | (image_->isGray() ? Gray : image_->isBilevel() ? BlackWhite : Color);
    flags.set(Transparency, opacity() != 1 || image_->isAlpha());
    return flags;
}

cmnRectF_t xamlImageBrush::mapCovered(const cmnMatrix_t& matrix) const {
    cmnRectF_t whole, covered;
    // When loadDim answers true the image fills the Viewbox, and the two rectangles are not
    // needed.
    if (pixels().loadDim(viewbox_, whole, covered)) {
        return matrix.transformRect(viewport_);
    }
    // The scale that takes `whole` to the Viewport also places `covered` in it. If `whole` spans 0
    // to 200, `covered` 0 to 100 and the Viewport 0 to 50, the image reaches from 0 to 25 before
    // `matrix` applies.
    return covered.isEmpty() ? cmnRectF_t::empty() : (MapRect(whole, viewport_) * matrix).transformRect(covered);
}

cmnRectF_t xamlImageBrush::bounds(const cmnMatrix_t& matrix, const cmnRectF_t& clip) {
    if (isDegenerate()) {
        return box_ = cmnRectF_t::empty();
    }
    // Tiles repeat without end, so they may mark all of the clip; a single image marks no more
    // than the box of its pixels.
    return box_ = isTiled() ? clip : mapCovered(transformUnder(matrix)).intersected(clip);
}

bool xamlImageBrush::mustConvert(const cfgBase& config) const {
    return config.convertImages() && config.imageConvertTarget(fileFormatOf(image_->type()), 0) != cfgImageFormat::None;
}

void xamlImageBrush::write(xamlStWrite& state) {
    writeAttrs(state);
    // This is the same syntax that ParseImageUri reads. The names come from the parts held now, so
    // a profile exchanged while parsing is written under the built-in one's name.
    state.addString(
        u"ImageSource",
        profile_ ? cmnFormatW(u"{%ls %ls %ls}", kConvertedKeyword, image_->name(), profile_->name()) : image_->name());
    if (state.isPage()) {
        mark(state);
    }
    state.addLastRef();
    state.emptyElement(xamlNodeType::ImageBrush);
}
