/*
 * Holds what brushes with a Viewbox and a Viewport share: parsing and writing their attributes,
 * mapping one rectangle onto another, judging whether tiles are too small, and masking the
 * Viewport. applyTransform() folds an outer matrix into transform_, and viewportMask() then takes
 * the result as the whole way to the device, so that order matters. hasTinyTiles() is given the
 * outer matrix as an argument instead, and so belongs before that step.
 */
#include "xaml/brush/xamlTiledBrush.h"

#include "render/gphBitmap.h"
#include "xaml/markup/xamlKeywords.h"
#include "xaml/markup/xamlStWrite.h"
#include "xaml/passes/xamlStOptimize.h"
#include "xaml/xamlFactory.h"

namespace {

// Serves both directions: ParseTileMode() looks up the text, writeAttrs() the mode.
constexpr xamlKeyword_t<xamlTileMode> kTileModes[] = {{u"None", xamlTileMode::None},
                                                      {u"Tile", xamlTileMode::Tile},
                                                      {u"FlipX", xamlTileMode::FlipX},
                                                      {u"FlipY", xamlTileMode::FlipY},
                                                      {u"FlipXY", xamlTileMode::FlipXY}};
constexpr cmnStringView kAbsolute = u"Absolute";

// In pixels. Shear can make a tile as thin as it likes while its edges and diagonals stay long.
constexpr double kSliver = 0.25;

}  // namespace

// Moves the transform out of the record and copies the rest; the key stays behind for the caller.
xamlTiledBrush::xamlTiledBrush(xamlNodeType type, xamlTiledAttrs_t&& attrs)
    : xamlBrush(type),
      viewbox_(attrs.viewbox),
      viewport_(attrs.viewport),
      tileMode_(attrs.tileMode),
      transform_(std::move(attrs.transform)),
      opacity_(attrs.opacity) {}

void xamlTiledBrush::ParseTileMode(xamlStParse& state, cmnStringView value, xamlTileMode& out) {
    out = xamlParseKeyword(kTileModes, state, value, "xamlTiledBrush::ParseTileMode", "tile mode");
}

// Checks the value and stores nothing, since a single unit is accepted.
void xamlTiledBrush::ParseViewUnits(xamlStParse& state, cmnStringView value) {
    if (value != kAbsolute) {
        state.fail("xamlTiledBrush::ParseViewUnits", "Unrecognized view units; val: %ls", value);
    }
}

cmnMatrix_t xamlTiledBrush::MapRect(const cmnRectF_t& from, const cmnRectF_t& to) {
    // The all-zero matrix also avoids dividing by a width or height of zero below.
    if (from.isEmpty() || to.isEmpty()) {
        return {0, 0, 0, 0, 0, 0};
    }
    // Steps apply in the order written. Taking (10,10)-(30,30) onto (100,0)-(140,40), the point
    // (20,20) moves to (10,10), doubles to (20,20) and lands on (120,20).
    cmnMatrix_t matrix;
    matrix.translate(-from.left, -from.top);
    matrix.scale(to.width() / from.width(), to.height() / from.height());
    matrix.translate(to.left, to.top);
    return matrix;
}

bool xamlTiledBrush::isTinyTile(const cmnRectF_t& tile, const cmnMatrix_t& toDevice, cmnPoint_t threshold, bool all) {
    const double thickness = xamlTiler::Thickness(toDevice, tile);
    // A tile of 100 by 0.2 pixels counts as tiny here whatever the threshold. Thickness 0 stands
    // for an empty tile or an unusable matrix, and the answer is then no.
    if (thickness < kSliver) {
        return thickness > 0;
    }
    const cmnPoint_t top = toDevice.transformVector({tile.width(), 0});
    const cmnPoint_t side = toDevice.transformVector({0, tile.height()});
    const auto isSmall = [&](cmnPoint_t v) {
        // The vector (3,4) has length 5 and leans towards y, so it is compared with threshold.y; a
        // tie also goes to y.
        return v.length() < (std::fabs(v.x) > std::fabs(v.y) ? threshold.x : threshold.y);
    };
    const auto decides = [&](cmnPoint_t a, cmnPoint_t b) {
        return a.length() < 1 || b.length() < 1 || (all ? isSmall(a) && isSmall(b) : isSmall(a) || isSmall(b));
    };
    // Diagonals catch sheared tiles whose edges are long. Edges (100,0) and (99,5) have a diagonal
    // (-1,5) of about 5.1 pixels, small for a threshold of 6.
    return decides(top, side) || decides(top + side, side - top);
}

bool xamlTiledBrush::hasTinyTiles(const xamlStOptimize& walker, const cmnMatrix_t& matrix, float threshold,
                                  bool all) const {
    constexpr float kInchesPerUnit = 1.0f / 96;
    // At a resolution of 600, a threshold of 8 units becomes 50 pixels.
    const cmnPoint_t pixels =
        cmnPoint_t{float(walker.resolutionX), float(walker.resolutionY)} * threshold * kInchesPerUnit;
    return isTiled() && !isDegenerate() &&
           isTinyTile(viewport_, transformUnder(matrix * walker.deviceTransform), pixels, all);
}

void xamlTiledBrush::fillTile(gphBitmap& target, const cmnRect_t& rect, const gphBitmap* mask) {
    target.fillRect(rect);
    if (mask) {
        // The And clears what the fill inked outside the mask, along with any earlier ink there.
        target.ropBlit(*mask, rect, gphRop::And);
    }
}

std::unique_ptr<gphBitmap> xamlTiledBrush::viewportMask(const cmnRect_t& area, xamlStDraw& state) const {
    // Saturating keeps a huge box within integer range, and cutting it to the area bounds the size
    // of the mask.
    const cmnRect_t box = deviceBox().toRectSat().intersected(area);
    if (box.isEmpty()) {
        return nullptr;
    }
    // The rectangle is built in the Viewport's space and then transformed, so a rotated Viewport
    // gives a slanted mask rather than its bounding box.
    const std::unique_ptr<xamlGeometry> geometry = xamlFactory::newGeometryRect(viewport_);
    geometry->applyTransform(deviceTransform());
    return geometry->makeClip(box, state);
}

xamlSlot* xamlTiledBrush::slot(xamlRole role) { return role == xamlRole::Transform ? &transform_ : nullptr; }

void xamlTiledBrush::applyTransform(const cmnMatrix_t& matrix) {
    // The new matrix includes the old one, so a second call adds to the first instead of replacing
    // it.
    transform_ = std::make_unique<xamlMatrix>(transformUnder(matrix));
}

void xamlTiledBrush::writeAttrs(xamlStWrite& state) const {
    state.addIfAttribute(u"Transform", transform_.get());
    state.addBox(u"Viewbox", viewbox_);
    state.addString(u"ViewboxUnits", cmnString(kAbsolute));
    state.addBox(u"Viewport", viewport_);
    state.addString(u"ViewportUnits", cmnString(kAbsolute));
    // Tile mode and opacity are left out at their parse defaults, None and 1; the units are always
    // written because the attribute table requires them.
    if (isTiled()) {
        state.addString(u"TileMode", xamlKeywordText(kTileModes, tileMode_));
    }
    if (opacity_ != 1) {
        state.addFloat(u"Opacity", opacity_);
    }
    state.addKey(*this);
}
