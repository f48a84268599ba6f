#pragma once

#include "color/wcs/numerics/cmmMeshGeometry.h"

// The largest chroma of a gamut by lightness and hue: a coarse outline that spares the exact clip most of its work.
// Where the gamut lies wholly on the far side of the neutral axis, the chroma is negative.
class cmmChromaTable {
public:
    explicit cmmChromaTable(const cmmMeshGeometry& geometry);

    // Cuts the colour's chroma to the outline, along its own hue.
    void clip(cmmVector3_t& color) const;

private:
    static constexpr int kTopLevel = 100;
    static constexpr int kHueCells = 720;

    using Level = std::array<float, kHueCells>;
    using Directions = std::array<cmmVector3_t, kHueCells>;

    void _addTriangle(const cmmMeshGeometry& geometry, const cmmMeshGeometry::Triangle& triangle,
                      const Directions& directions);
    static void _addSegment(Level& level, cmmVector3_t from, cmmVector3_t to, const Directions& directions);
    static void _fillGaps(Level& level);

    cmmRange_t lightness_;
    std::vector<Level> levels_;
};
