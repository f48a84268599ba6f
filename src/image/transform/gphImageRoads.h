// The two ways of laying an image's planes into device pixels.
//
// Each fills a target of the size of placement.area(), and sets the coverage, which starts out erased, where it drew.
// The source lies at its place in the image and holds at least what the road's `Needs` function names. Its planes have
// the target's depths; a uniform plane stays uniform, and an alpha plane that it lacks becomes opaque.
#pragma once

#include "config/cfgSettings.h"
#include "image/codec/xpsImageGrid.h"
#include "image/transform/gphImagePlacement.h"
#include "render/gphBitmap.h"

class gphOut;
class xamlScanner;

// ---- The blit road: a quarter turn and a stretch blit, for axis-aligned nearest-neighbour drawing ----

bool gphCanBlit(const gphImagePlacement_t& placement, const gphPlaneFormat_t& format);
// Exactly the rows and columns that it reads.
xpsImageGrid_t gphBlitGrid(const gphImagePlacement_t& placement);
cmnRect_t gphBlitNeeds(const gphImagePlacement_t& placement);
// With a palette of target pixels, the source's first plane holds indices into it.
void gphRotateBlit(const gphImagePlacement_t& placement, const gphBitmap& source, const pixPalette_t* palette,
                   gphBitmap& target, gphBitmap& coverage);

// ---- The affine road: each covered pixel is mapped back into the source. The output may take a plane over. ----

// Rows and columns that lie a device pixel apart.
xpsImageGrid_t gphResampleGrid(const gphImagePlacement_t& placement);
cmnRect_t gphResampleNeeds(const gphImagePlacement_t& placement, const gphOut& out);
// Smooth filters mix neighbours. So that they mix in no colour that nobody was to see, this gives each wholly
// transparent pixel the colour of a visible one within kGphClearReach, where there is one.
inline constexpr int32_t kGphClearReach = 3;
void gphHideClearColors(gphBitmap& source);
void gphResample(const gphImagePlacement_t& placement, const gphBitmap& source, cfgResample method, gphOut& out,
                 xamlScanner& scanner, gphBitmap& target, gphBitmap& coverage);

// ---- Shared by both ----

// The source plane whose pixels are to go into a plane of the target. Null when there are none, and the target plane
// has been settled by its flags.
const gphPlane_t* gphPlaneToDraw(const gphBitmap& source, gphBitmap& target, uint32_t index);
