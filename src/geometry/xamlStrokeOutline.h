// Strokes into filled polygons.
#pragma once

#include "geometry/xamlFlattener.h"
#include "geometry/xamlStrokeStyle.h"

// The area that a stroke of the flattened geometry covers, as figures to be filled by the NonZero rule. The result
// lies in scratch.output, where `geometry` must not lie, and is empty when the stroke covers nothing.
//
// A dash pattern that cannot be walked (a negative entry, no length) or whose period is far below a device pixel
// strokes solid.
xamlGeomView_t xamlStrokeOutline(const xamlGeomView_t& geometry, const xamlStrokeStyle_t& style,
                                 const xamlGeomDevice_t& device, xamlGeomScratch& scratch);
