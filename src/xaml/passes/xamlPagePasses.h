// The road of a parsed page to the output, in the order in which it is taken:
//
//     const xamlRenderFlags flags = xamlPreparePage(page);
//     ... page.bounds({}, imageableArea) gives the content; the flags decide on colour ...
//     const cmnRect_t side = xamlOptimizePage(page, device, placement);
//     ... begin the side, unless it is empty ...
//     xamlDrawPage(page, side, device, color);
//
// Failures are thrown; so is "Cancel detected", between the passes and before every band.
#pragma once

#include "xaml/xamlDevice.h"
#include "xaml/xamlFixedPage.h"

// Gives the page a private copy of every resource that it uses, and answers its render flags.
xamlRenderFlags xamlPreparePage(xamlFixedPage& page);

// Where a page goes on the output's present medium, and what its ticket asks of the passes.
struct xamlPlacement_t {
    cmnMatrix_t deviceTransform;  // from page units to device pixels
    cmnRect_t contentRect;        // the device pixels of the page's bounds, within the printable rectangle
    bool blackText = false;
};

// Sets the colour manager up for the page and rewrites the page, whose bounds must have been computed, into what can be
// drawn: device pixels, no curves or wide strokes, all transparency inside opacity groups. Answers the printable pixels
// that it covers; when there are none it is not fit for drawing.
cmnRect_t xamlOptimizePage(xamlFixedPage& page, const xamlDevice_t& device, const xamlPlacement_t& placement);

// The last step of xamlOptimizePage: regroups a page in device pixels so that every transparent object is drawn inside
// an opacity group (xamlAnchor). With `collectInsets`, opaque objects that lie wholly under one are moved into the
// group; otherwise only those filled with an image are, and the others are copied.
void xamlFlattenOpacity(xamlFixedPage& page, bool collectInsets);

// Draws the side band by band and delivers the bands to the output, deleting content as it is left behind.
// `color` says whether the side needs the output's colour format.
void xamlDrawPage(xamlFixedPage& page, cmnRect_t side, const xamlDevice_t& device, bool color);
