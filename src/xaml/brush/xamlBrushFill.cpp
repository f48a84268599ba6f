/*
 * Brings pixels that a brush has prepared into the target. drawTexture() narrows the coverage to
 * what was painted, and paintTexture() then makes a texture in the target's format and stencils or
 * composites it. xamlMosaic collects tiles on a blank sheet over the fill's area: add() runs for
 * each tile, then draw() passes the whole sheet to drawTexture().
 */
#include "xaml/brush/xamlBrushFill.h"

#include "common/cmnException.h"
#include "common/cmnOwnership.h"
#include "xaml/brush/xamlTiledBrush.h"

namespace {

bool hasWholeBytes(const gphFormat_t& format) {
    return std::all_of(format.planes.begin(), format.planes.begin() + format.planeCount, [](const auto& plane) {
        const uint32_t bits = plane.bitsPerPixel;
        return bits == 8 || bits == 16 || bits == 24 || bits == 32 || bits == 48;
    });
}

}  // namespace

const gphFormat_t& xamlBrushFill_t::workingFormat(bool withTags) const {
    const gphPageFormats_t& page = state.formats();
    const gphFormat_t& own = target.format();
    const auto inFamily = [&](const gphFormat_t& planes, const gphFormat_t& plain,
                              const gphFormat_t& tagged) -> const gphFormat_t* {
        // The target may have any of the family's three formats. If the plain one is not made of
        // whole bytes, the family is passed over and the blend formats below serve instead.
        if ((own.id != planes.id && own.id != plain.id && own.id != tagged.id) || !hasWholeBytes(plain)) {
            return nullptr;
        }
        // A target in the plain format gets no tags even when they are asked for.
        return withTags && own.id != plain.id ? &tagged : &plain;
    };
    if (const gphFormat_t* first = inFamily(page.planes1, page.composite1, page.composite1Tag)) {
        return *first;
    }
    if (const gphFormat_t* second = inFamily(page.planes2, page.composite2, page.composite2Tag)) {
        return *second;
    }
    if (own.isAlphaOnly()) {
        return own;
    }
    if (own.hasAlpha()) {
        return withTags ? page.blendAlphaTag : page.blendAlpha;
    }
    return withTags ? page.blendTag : page.blend;
}

void xamlBrushFill_t::drawTexture(gphBitmap& pixels, const gphBitmap& painted, const char* function,
                                  const char* failure) const {
    const cmnRect_t rect = pixels.bounds();
    if (rect.isEmpty() || !painted.isMarked()) {
        paintNothing();
        return;
    }
    // The And works only inside `rect`, so coverage beyond it has to be cleared separately;
    // nothing was painted there.
    coverage.ropBlit(painted, rect, gphRop::And);
    coverage.clearOutside(rect, false);
    if (coverage.isMarked()) {
        paintTexture(pixels, function, failure);
    }
}

void xamlBrushFill_t::paintTexture(gphBitmap& pixels, const char* function, const char* failure) const {
    const cmnRect_t rect = pixels.bounds();
    cmnSpend(xamlPriceIn(pixels, cmnPrice::Copy), rect);
    // The texture is made with a shifted origin. The guard puts the caller's back on every way
    // out, including the throw below, and `rect` keeps the real position for the painting.
    const cmnScopeExit restore([&] { pixels.setOrigin({rect.left, rect.top}); });
    pixels.setOrigin(state.textureOrigin(target, rect.left, rect.top));
    const gphTextureRef texture = state.colorMgr().textureImage(pixels, target.format(), hints);
    if (!texture) {
        throw cmnException(function, "%s", failure);
    }
    if (target.format().hasAlpha()) {
        target.composite(coverage, *texture, rect, opacity, opacityMask);
    } else {
        target.stencil(coverage, *texture, rect);
    }
}

xamlBrushSheet_t::xamlBrushSheet_t(xamlStDraw& state, const gphFormat_t& format, const cmnRect_t& rect)
    : pixels(format, rect, state, kGphPriorityScratch), painted(state.formats().mask, rect) {
    cmnSpend(cmnPrice::Clear, rect);
    pixels.pin();
    pixels.clear(false);
    painted.clear(false);
}

// The member tilesOverlap_ must stay declared before viewport_, whose initializer reads it.
xamlMosaic::xamlMosaic(const xamlBrushFill_t& fill, const gphFormat_t& format, const xamlTiledBrush& brush)
    : fill_(fill),
      sheet_(fill.state, format, fill.area),
      fresh_(fill.state.formats().mask, 0, 0, false),
      tilesOverlap_(!brush.hasUprightTiles()),
      viewport_(tilesOverlap_ ? brush.viewportMask(fill.area, fill.state) : nullptr) {}

void xamlMosaic::add(const gphBitmap& tile, const gphBitmap& mask, const cmnRect_t& reach) {
    // The turn is used up before the early return, so when the first tile misses the area, the
    // next one is still kept out of the viewport.
    const bool isFirst = std::exchange(isFirst_, false);
    const cmnRect_t whole = tile.bounds(), part = whole.intersected(reach);
    if (part.isEmpty()) {
        return;
    }
    const cmnRect_t shown = whole.intersected(fill_.area);
    cmnSpend(cmnPrice::MaskedFill, part);
    // An upright tile whose visible pixels all lie within the reach can use its own mask. The
    // others need a mask cut down in fresh_.
    if (tilesOverlap_ || part != shown) {
        cmnSpend(cmnPrice::Node);
        cmnSpend(cmnPrice::MaskedFill, part);
        // A mask that is full covers all of the tile, so this one takes in a pixel of what is left out.
        fresh_.reshape(cmnRect_t{part.left - 1, part.top - 1, part.right + 1, part.bottom + 1}.intersected(shown));
        fresh_.clear(false);
        xamlTiledBrush::fillTile(fresh_, part, &mask);
        if (tilesOverlap_) {
            // Leaves out what earlier tiles painted. This has to come before the Or below, or the
            // tile would mask itself.
            fresh_.ropBlit(sheet_.painted, part, gphRop::AndNot);
        }
        if (viewport_ && !isFirst) {
            fresh_.ropBlit(*viewport_, part.intersected(viewport_->bounds()), gphRop::AndNot);
        }
        sheet_.pixels.stencil(fresh_, tile, whole);
        sheet_.painted.ropBlit(fresh_, part, gphRop::Or);
    } else {
        sheet_.pixels.stencil(mask, tile, whole);
        sheet_.painted.ropBlit(mask, part, gphRop::Or);
    }
}

void xamlMosaic::draw() {
    const gphFormat_t& format = sheet_.pixels.format();
    // add() takes only premultiplied colour, so a sheet with colour and alpha is marked to match.
    // An alpha-only sheet has no colour to which this could apply.
    sheet_.pixels.plane(0).flags.set(gphPlaneFlag::Premultiplied, format.hasAlpha() && !format.isAlphaOnly());
    fill_.drawTexture(sheet_.pixels, sheet_.painted);
}
