// Strokes of a few device pixels, drawn as lines without caps or joins instead of as filled outlines.
//
// Both renderers take flattened geometry in device pixels and add the stroked edges to the mask within `window`,
// which lies inside the mask. A pixel never depends on the window.
#pragma once

#include "geometry/xamlGeomData.h"
#include "geometry/xamlMaskRows.h"

// The pen of a thin stroke.
struct xamlThinPen_t {
    uint32_t width = 1;  // pixels of the coarser resolution
    uint32_t resolutionX = 96;
    uint32_t resolutionY = 96;
    bool hasCaps = false;  // they are not drawn, but make a dot of a figure without length
};

// The part of `window` outside which neither draws anything. In one band a long slanted line takes little of its box.
cmnRect_t xamlThinStrokeReach(const xamlGeomView_t& geometry, const xamlThinPen_t& pen, const cmnRect_t& window);

// Lines one pixel wide, both ends included.
void xamlStrokeHairline(const xamlGeomView_t& geometry, const xamlThinPen_t& pen, const cmnRect_t& window,
                        const xamlMaskRows_t& mask);

// Lines of the pen's width, widened along the axis of the finer resolution.
void xamlStrokeThin(const xamlGeomView_t& geometry, const xamlThinPen_t& pen, const cmnRect_t& window,
                    const xamlMaskRows_t& mask);
