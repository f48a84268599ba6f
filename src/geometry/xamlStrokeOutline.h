// Strokes into filled polygons.
#pragma once

#include <optional>

#include "geometry/xamlFlattener.h"
#include "geometry/xamlStrokeStyle.h"

// A pen that is round in the geometry is an ellipse on the device, and can be thinner than a dot in one direction while
// it is wide in another. In this frame the same pen gives an ellipse that is a dot wide at least, so that lines, joins
// and caps of all directions still fit together.
struct xamlPenFrame_t {
    cmnMatrix_t enter;  // from the geometry's points
    cmnMatrix_t leave;  // back to them

    // None when the pen is wide enough in the geometry's own frame.
    static std::optional<xamlPenFrame_t> For(float thickness, const xamlGeomDevice_t& device);
};

// The area that a stroke of the flattened geometry covers, as figures to be filled by the NonZero rule. The result
// lies in scratch.output, where `geometry` must not lie, and is empty when the stroke covers nothing.
//
// A dash pattern that cannot be walked (a negative entry, no length) or whose period is far below a device pixel
// strokes solid. No line comes out thinner than device.dot, and dashes and gaps shorter than that still show as such.
xamlGeomView_t xamlStrokeOutline(const xamlGeomView_t& geometry, const xamlStrokeStyle_t& style,
                                 const xamlGeomDevice_t& device, xamlGeomScratch& scratch);
