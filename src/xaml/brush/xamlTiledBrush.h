#pragma once

#include <array>

#include "xaml/brush/xamlBrush.h"
#include "xaml/brush/xamlTiler.h"
#include "xaml/markup/xamlAttribute.h"
#include "xaml/xamlMatrix.h"

class xamlStOptimize;

// The attributes that ImageBrush and VisualBrush share; the base of their parse records.
struct xamlTiledAttrs_t {
    cmnRectF_t viewbox, viewport;
    xamlTileMode tileMode = xamlTileMode::None;
    xamlRef<xamlMatrix> transform;
    float opacity = 1;
    std::optional<cmnStringView> key;
};

// A brush that maps the Viewbox of some content onto its Viewport, and may repeat that over the plane. It can be drawn
// once applyTransform() has given it the whole way to the device, and bounds() has been called.
class xamlTiledBrush : public xamlBrush {
public:
    static void ParseTileMode(xamlStParse& state, cmnStringView value, xamlTileMode& out);
    static void ParseViewUnits(xamlStParse& state, cmnStringView value);
    // The attribute table of an element that has one attribute of its own.
    template <class Record>
    static constexpr auto Attributes(xamlAttribute_t own) {
        using A = xamlAttributes_t<Record>;
        return std::array{
            A::template Optional<&Record::opacity, xamlAttribute_t::ParseZeroOne>(u"Opacity"),
            A::template Optional<&Record::transform, xamlMatrix::ParseRscRefMatrix>(u"Transform"),
            A::template Required<&Record::viewbox, xamlAttribute_t::ParseBox>(u"Viewbox"),
            A::template Required<&Record::viewport, xamlAttribute_t::ParseBox>(u"Viewport"),
            A::template Optional<&Record::tileMode, ParseTileMode>(u"TileMode"),
            A::template Required<nullptr, ParseViewUnits>(u"ViewboxUnits"),
            A::template Required<nullptr, ParseViewUnits>(u"ViewportUnits"),
            own,
            A::Key(),
        };
    }

    // Takes `from` onto `to`; singular when either is empty.
    static cmnMatrix_t MapRect(const cmnRectF_t& from, const cmnRectF_t& to);
    // Whether tiles would print as a mush. A length is small below the threshold of the axis that it mostly follows;
    // `all` asks for both edges or both diagonals to be small, otherwise one will do. Less than a pixel always counts.
    static bool isTinyTile(const cmnRectF_t& tile, const cmnMatrix_t& toDevice, cmnPoint_t threshold, bool all);
    // Inks a rectangle of a 1-bit bitmap, within `mask` if there is one.
    static void fillTile(gphBitmap& target, const cmnRect_t& rect, const gphBitmap* mask);

    const cmnRectF_t& viewbox() const { return viewbox_; }
    const cmnRectF_t& viewport() const { return viewport_; }
    xamlTileMode tileMode() const { return tileMode_; }
    bool isTiled() const final { return tileMode_ != xamlTileMode::None; }
    bool hasUprightTiles() const { return xamlTiler::IsUpright(deviceTransform(), viewport_); }
    // The part of the area that the Viewport covers on the device, as a mask; null for none.
    std::unique_ptr<gphBitmap> viewportMask(const cmnRect_t& area, xamlStDraw& state) const;

    float opacity() const final { return opacity_; }
    const xamlMatrix* transform() const final { return transform_.get(); }
    xamlSlot* slot(xamlRole role) override;
    cmnRectF_t box() const final { return box_; }
    void applyTransform(const cmnMatrix_t& matrix) override;

protected:
    xamlTiledBrush(xamlNodeType type, xamlTiledAttrs_t&& attrs);

    bool isDegenerate() const { return viewbox_.isEmpty() || viewport_.isEmpty(); }
    // From the Viewport's space to the device, once applyTransform() has been called.
    cmnMatrix_t deviceTransform() const { return transformUnder({}); }
    cmnRectF_t deviceBox() const { return deviceTransform().transformRect(viewport_); }
    // isTinyTile() for this brush, used by a node with `matrix`; the threshold is in 1/96 inch.
    bool hasTinyTiles(const xamlStOptimize& walker, const cmnMatrix_t& matrix, float threshold, bool all) const;
    void writeAttrs(xamlStWrite& state) const;

    cmnRectF_t viewbox_, viewport_;
    xamlTileMode tileMode_;
    cmnRectF_t box_ = cmnRectF_t::empty();

private:
    xamlRef<xamlMatrix> transform_;
    float opacity_;
};
