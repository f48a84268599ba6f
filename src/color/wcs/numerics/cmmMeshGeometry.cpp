/*
 * Builds a tetrahedral mesh of a device's colours and an index for finding the tetrahedra near a
 * colour. Construction samples the device, cuts the grid cells and then fills the lists, each step
 * reading what the one before it stored. A lookup goes from lightness to a band, from a and b to a
 * square of that band, and ends with weights that tell whether a candidate holds the colour. After
 * construction nothing changes, and indices into the vectors serve as references throughout.
 */
#include "color/wcs/numerics/cmmMeshGeometry.h"

#include "color/core/stages/cmmClut.h"

namespace {

// A cell's corners are numbered by bits: 4, 2 and 1 for its upper side along the first, second and third axis.
struct CellCut {
    // The first tetrahedron joins four corners of which no two share a cell edge; each of the
    // other four cuts off one remaining corner.
    uint8_t tetrahedra[5][4];
    uint8_t faces[2][3][2][3];  // two triangles for the lower and for the upper side along each axis
};

// Neighbouring cells take turns, so that the diagonals of their common face agree.
constexpr CellCut kCuts[2] = {
    {{{1, 2, 4, 7}, {2, 4, 6, 7}, {1, 4, 5, 7}, {1, 2, 3, 7}, {0, 1, 2, 4}},
     {{{{0, 1, 2}, {1, 2, 3}}, {{0, 1, 4}, {1, 4, 5}}, {{0, 2, 4}, {2, 4, 6}}},
      {{{4, 6, 7}, {4, 5, 7}}, {{2, 3, 7}, {2, 6, 7}}, {{1, 5, 7}, {1, 3, 7}}}}},
    {{{0, 3, 5, 6}, {3, 5, 6, 7}, {0, 4, 5, 6}, {0, 2, 3, 6}, {0, 1, 3, 5}},
     {{{{0, 1, 3}, {0, 2, 3}}, {{0, 4, 5}, {0, 1, 5}}, {{0, 2, 6}, {0, 4, 6}}},
      {{{5, 6, 7}, {4, 5, 6}}, {{3, 6, 7}, {2, 3, 6}}, {{3, 5, 7}, {1, 3, 5}}}}},
};

// With corners on whole tenths a determinant is a multiple of 0.001; anything smaller is a rounded 0.
constexpr double kLeastDeterminant = 0.0005;
constexpr double kLargestCoordinate = 1e6;
constexpr int kSquares = 24;

// A band with tetrahedra has a range wider than 0, since a tetrahedron with volume extends along
// every channel; the fraction therefore has a divisor. In a range from -60 to 60 the value 0 falls
// into square 12. The high end would give 24 and is clamped to 23, as are values beyond it.
int squareIndex(cmmRange_t range, double value) {
    return std::clamp(cmnFloor(range.fraction(value) * kSquares), 0, kSquares - 1);
}

}  // namespace

cmmMeshGeometry::cmmMeshGeometry(cmmFunctor& forward, unsigned cells) {
    cmmRequire(forward.inputs() == 3 && forward.outputs() == 3 && cells >= 1 && cells <= UINT8_MAX,
               cmmStatus_t::BadArgument);
    _sample(forward, cells);
    _cut(cells);
    // band() searches outwards until it meets a band with tetrahedra, so it would not end without
    // this check.
    cmmRequire(!tetrahedra_.empty(), cmmStatus_t::UnusableData);
    _fillBands();
}

void cmmMeshGeometry::_sample(cmmFunctor& forward, unsigned cells) {
    const unsigned sizes[] = {cells + 1, cells + 1, cells + 1};
    vertices_.reserve(cmmGridPointCount(sizes, 3));
    cmmGridForEach(sizes, [&](cmmInput_t device) {
        float encoded[3];
        forward.evaluate(device, encoded);
        Vertex vertex{{}, {device[0], device[1], device[2]}};
        for (unsigned c = 0; c < 3; ++c) {
            // The comparison is false for NaN as well, so that is rejected along with infinities
            // and huge values.
            cmmRequire(std::abs(encoded[c]) < kLargestCoordinate, cmmStatus_t::UnusableData);
            // An encoded lightness of 53.27 becomes 533.2, is cut to 533 and stored as 53.3. An
            // encoded a of 100.04 becomes 100.0 and, less the offset, -28.0.
            vertex.color[c] = std::trunc(encoded[c] / 0.1f + 0.5f) / 10.0 - (c == 0 ? 0 : 128);
        }
        lightness_.include(vertex.color[0]);
        vertices_.push_back(vertex);
    });
}

void cmmMeshGeometry::_cut(unsigned cells) {
    std::vector<float> hues;
    for (const Vertex& vertex : vertices_) {
        hues.push_back(static_cast<float>(cmmHueOf(vertex.color)));
    }
    const uint32_t cellCount = cells * cells * cells;
    tetrahedra_.reserve(size_t{5} * cellCount);
    surface_.reserve(size_t{12} * cells * cells);
    for (uint32_t cell = 0; cell < cellCount; ++cell) {
        const uint32_t at[3] = {cell / (cells * cells), cell / cells % cells, cell % cells};
        const auto corner = [&](uint32_t bits) {
            // Must follow the order in which the vertices were sampled, the third axis fastest.
            // With 4 cells per axis, cell 27 lies at 1, 2, 3; its corner 0 is vertex (1 * 5 + 2) *
            // 5 + 3 = 38 and its corner 7 is vertex 69.
            return ((at[0] + (bits >> 2)) * (cells + 1) + at[1] + (bits >> 1 & 1)) * (cells + 1) + at[2] + (bits & 1);
        };
        // A step to a neighbour changes the sum by one and so selects the other cut.
        const CellCut& cut = kCuts[(at[0] + at[1] + at[2] + 1) % 2];
        for (const auto& [p, q, r, s] : cut.tetrahedra) {
            _addTetrahedron({corner(p), corner(q), corner(r), corner(s)}, hues);
        }
        for (unsigned side = 0; side < 2; ++side) {
            for (unsigned axis = 0; axis < 3; ++axis) {
                // With a single cell per axis, both sides belong to that cell.
                if (at[axis] == side * (cells - 1)) {
                    for (const auto& [p, q, r] : cut.faces[side][axis]) {
                        surface_.push_back({corner(p), corner(q), corner(r)});
                    }
                }
            }
        }
    }
}

void cmmMeshGeometry::_addTetrahedron(const std::array<uint32_t, 4>& vertices, std::span<const float> hues) {
    Tetrahedron tetrahedron{vertices};
    // The total does not depend on the colour, so any will do. Its sign follows the order of the
    // vertices and says nothing about the volume.
    if (std::abs(weights(tetrahedron, {}).total) < kLeastDeterminant) {
        return;
    }
    for (const uint32_t index : vertices) {
        tetrahedron.lightness.include(vertices_[index].color[0]);
        // The ranges cover the vertices. Inside, chroma can fall below the low end when the
        // tetrahedron surrounds the grey axis, but it cannot exceed the high end.
        tetrahedron.chroma.include(cmmChromaOf(vertices_[index].color));
        tetrahedron.hue.include(hues[index]);
    }
    tetrahedra_.push_back(tetrahedron);
}

cmmMeshGeometry::Weights cmmMeshGeometry::weights(const Tetrahedron& tetrahedron, const cmmVector3_t& color) const {
    const cmmVector3_t& origin = vertices_[tetrahedron.vertices[0]].color;
    const auto edge = [&](size_t i) { return cmmSubtract(vertices_[tetrahedron.vertices[i]].color, origin); };
    const cmmVector3_t e1 = edge(1), e2 = edge(2), e3 = edge(3);
    // Cramer's rule without its division: each normal measures the distance from the face opposite
    // one vertex, and the first vertex gets what is left of the total. With edges of length 2
    // along the axes the total is 8, and a colour 1 along the first edge has the shares 4, 4, 0,
    // 0.
    const cmmMatrix3_t normals = {cmmCross(e2, e3), cmmCross(e3, e1), cmmCross(e1, e2)};
    const double total = cmmDot(normals[0], e1);
    const auto [w1, w2, w3] = cmmMultiply(normals, cmmSubtract(color, origin));
    return {{total - w1 - w2 - w3, w1, w2, w3}, total};
}

int cmmMeshGeometry::_bandIndex(double lightness) {
    // A lightness of 51 gives band 10. Values below 0 go to the first band and those from 255 up
    // to the last.
    return std::clamp(cmnFloor(static_cast<float>(lightness) * kBands / 255), 0, kBands - 1);
}

void cmmMeshGeometry::_fillBands() {
    // An item enters every band that its lightness range touches, so a lookup needs to search just
    // one.
    const auto enter = [&](std::vector<uint32_t> Band::*list, uint32_t index, cmmRange_t lightness) {
        for (int i = _bandIndex(lightness.low); i <= _bandIndex(lightness.high); ++i) {
            (bands_[i].*list).push_back(index);
        }
    };
    for (uint32_t index = 0; index < tetrahedra_.size(); ++index) {
        enter(&Band::tetrahedra, index, tetrahedra_[index].lightness);
    }
    for (uint32_t index = 0; index < surface_.size(); ++index) {
        enter(&Band::triangles, index, _extent(surface_[index], 0));
    }
    for (Band& band : bands_) {
        band.tetrahedra.shrink_to_fit();
        band.triangles.shrink_to_fit();
        _fillSquares(band);
    }
}

void cmmMeshGeometry::_fillSquares(Band& band) const {
    for (const uint32_t index : band.tetrahedra) {
        for (const uint32_t vertex : tetrahedra_[index].vertices) {
            // Whole tetrahedra count here, including the parts that reach outside the band.
            band.a_.include(vertices_[vertex].color[1]);
            band.b_.include(vertices_[vertex].color[2]);
        }
    }
    band.squares_.resize(band.tetrahedra.empty() ? 0 : kSquares * kSquares);
    for (const uint32_t index : band.tetrahedra) {
        // Entering the bounding rectangle is generous: a square may list tetrahedra that miss it,
        // but it lacks none that meets it.
        const cmmRange_t a = _extent(tetrahedra_[index].vertices, 1);
        const cmmRange_t b = _extent(tetrahedra_[index].vertices, 2);
        const int firstColumn = squareIndex(band.b_, b.low), lastColumn = squareIndex(band.b_, b.high);
        for (int row = squareIndex(band.a_, a.low), lastRow = squareIndex(band.a_, a.high); row <= lastRow; ++row) {
            for (int column = firstColumn; column <= lastColumn; ++column) {
                band.squares_[row * kSquares + column].push_back(index);
            }
        }
    }
}

cmmRange_t cmmMeshGeometry::_extent(std::span<const uint32_t> vertices, unsigned channel) const {
    cmmRange_t range;
    for (const uint32_t index : vertices) {
        range.include(vertices_[index].color[channel]);
    }
    return range;
}

std::span<const uint32_t> cmmMeshGeometry::Band::around(const cmmVector3_t& color) const {
    // Rounded as the extents were, so that a colour on a square's border is looked for where it was entered.
    return squares_[squareIndex(a_, static_cast<float>(color[1])) * kSquares +
                    squareIndex(b_, static_cast<float>(color[2]))];
}

const cmmMeshGeometry::Band& cmmMeshGeometry::band(double lightness) const {
    const int own = _bandIndex(lightness);
    for (int distance = 0;; ++distance) {
        // From band 7 the order is 7, 6, 8, 5, 9 and so on; the darker band wins a tie.
        for (const int index : {own - distance, own + distance}) {
            if (index >= 0 && index < kBands && !bands_[index].tetrahedra.empty()) {
                return bands_[index];
            }
        }
    }
}
