#pragma once

#include "font/gphFontStrike.h"
#include "font/xpsFont.h"
#include "xaml/brush/xamlBrush.h"
#include "xaml/passes/xamlStOptimize.h"
#include "xaml/text/xamlGlyphIndices.h"

class xamlPath;
class xmlAttributes;

// The attributes of a Glyphs.
struct xamlGlyphsAttrs_t : xamlVisualAttrs_t {
    xpsFont* font = nullptr;
    uint32_t faceIndex = 0;
    float emSize = 0;
    float originX = 0;
    float originY = 0;
    int32_t bidiLevel = 0;
    bool sideways = false;
    gphFontStrikeStyle style = gphFontStrikeStyle::None;
    std::optional<cmnStringView> text;
    std::optional<xamlGlyphIndices> indices;
    xamlRef<xamlBrush> fill;
};

// One glyph of a run that has been laid out.
struct xamlGlyphPlaced_t {
    uint16_t glyph;
    cmnPoint_t origin;  // in the run's own coordinates
    cmnRectF_t box;     // under the transforms that have been baked in
};

// A run of glyphs of one face at one size. It is laid out by the first operation that needs its glyphs, which throws
// for a bad font. Over a font part that is not the renderer's (gphFont) it has none.
class xamlGlyphs : public xamlVisual {
public:
    // Moves the references and the indices out of `attrs`, which must name a font.
    explicit xamlGlyphs(xamlGlyphsAttrs_t& attrs);

    static std::unique_ptr<xamlNode> Parse(xamlStParse& state, const xmlAttributes& attributes, bool inDictionary);
    static void ParseFontUri(xamlStParse& state, cmnStringView value, xamlGlyphsAttrs_t& out);
    static void ParseIndices(xamlStParse& state, cmnStringView value, std::optional<xamlGlyphIndices>& out);
    static void ParseStyleSimulations(xamlStParse& state, cmnStringView value, gphFontStrikeStyle& out);

    // Fills with black, except in an opacity mask.
    static void OptiBlackText(xamlStOptimize& walker, xamlStOptimize::iterator& position);
    // Replaces a run by boxes or by outlines, where the configuration asks for that at its size on the device.
    static void OptiGlyphVisuals(xamlStOptimize& walker, xamlStOptimize::iterator& position);

    // As in the markup: a leading "{}" is an escape, not text.
    const cmnString& text() const { return text_; }
    xpsFont& font() const { return *font_; }
    float emSize() const { return setting_.emSize; }
    cmnPoint_t origin() const { return origin_; }
    xamlBrush* fillBrush() const { return fill_.get(); }
    // Whether a font of the device can print the run.
    bool usesDeviceFont() const { return usesDeviceFont_; }
    virtual bool isStroked() const { return false; }

    const std::vector<xamlGlyphPlaced_t>& glyphsFlatten();
    // A Path that takes over the fill and the effects of this node: of the glyphs' boxes, or of their outlines. Null,
    // and nothing is taken, when they cannot be had.
    std::unique_ptr<xamlPath> greekToPath();
    std::unique_ptr<xamlPath> outlineToPath(xamlStOptimize& walker);

    std::unique_ptr<xamlNode> clone() const override { return std::make_unique<xamlGlyphs>(*this); }
    xamlSlot* slot(xamlRole role) override { return role == xamlRole::Fill ? &fill_ : xamlVisual::slot(role); }
    void forEachPart(const std::function<void(opcPart&)>& visit) const override { visit(*heldPart_); }
    bool isInvisible(const cmnMatrix_t& matrix) override;
    cmnRectF_t bounds(const cmnMatrix_t& matrix, const cmnRectF_t& clip) override;
    void applyTransform(const cmnMatrix_t& matrix) override;
    void draw(const cmnRect_t& area, xamlStDraw& state, gphBitmap* coverage, gphBitmap& target) override;
    void write(xamlStWrite& state) override;

protected:
    xamlRenderFlags contentFlags(bool recompute) override;

    xamlRef<xamlBrush> fill_;

private:
    bool _deviceFontUsable() const;
    void _dropIndexGlyphs();
    void relateFont(xamlStParse& state);
    void layOut(const gphFontStrike& strike);
    void rasterize(const cmnRect_t& area, xamlStDraw& state, gphBitmap& mask) const;
    std::unique_ptr<xamlPath> handOverTo(xamlGeomData_t figures);

    xpsFont* font_;
    gphFont* renderFont_;    // the same part, or null
    opcPartRef<> heldPart_;  // the font, or the part that stands for a device font
    uint32_t faceIndex_;
    int32_t bidiLevel_;
    gphFontSetting_t setting_;
    cmnPoint_t origin_;
    cmnString text_;
    std::optional<xamlGlyphIndices> indices_;
    bool usesDeviceFont_ = false;

    bool laidOut_ = false;
    std::vector<xamlGlyphPlaced_t> placed_;
    cmnRectF_t extent_ = cmnRectF_t::empty();  // of the placed boxes
    cmnMatrix_t placement_;                    // the transforms that have been baked in
};

// A run that is drawn as the outlines of its glyphs, one unit wide, in the colour of its fill.
class xamlGlyphsStroked final : public xamlGlyphs {
public:
    using xamlGlyphs::xamlGlyphs;

    // Replaces such a run by a stroked Path. Where the rasteriser gives no outlines, that is recorded and the run is
    // left out.
    static void OptiConvertStrokedGlyphs(xamlStOptimize& walker, xamlStOptimize::iterator& position);

    bool isStroked() const override { return true; }
    std::unique_ptr<xamlNode> clone() const override { return std::make_unique<xamlGlyphsStroked>(*this); }

private:
    xamlRenderFlags contentFlags(bool recompute) override {
        return xamlGlyphs::contentFlags(recompute) | xamlRender::Stroke;
    }
};

// The characters of a UnicodeString, without the escape that may lead them.
constexpr cmnStringView xamlUnescaped(cmnStringView text) { return text.substr(text.starts_with(u"{}") ? 2 : 0); }
