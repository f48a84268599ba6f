// Conservative boxes of figure data, found without flattening.
#pragma once

#include "geometry/xamlGeomData.h"
#include "geometry/xamlStrokeStyle.h"

// The box of the figures under the matrix. A straight line gives a box without width or height; data without
// segments, or with a coordinate that is not finite, gives the canonical empty box.
cmnRectF_t xamlGeomBounds(const xamlGeomView_t& geometry, const cmnMatrix_t& matrix);

// Whether a stroke of the figures can have a join.
bool xamlGeomHasCorner(const xamlGeomView_t& geometry);

// How far a stroke of the given width reaches beyond the box of its geometry under the matrix. `mitered` says that
// the geometry has corners at which a miter can stand out.
float xamlStrokeReach(const xamlStrokeStyle_t& style, float width, const cmnMatrix_t& matrix, bool mitered);
