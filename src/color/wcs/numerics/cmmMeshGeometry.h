// What a gamut mesh is made of. Colours are lightness, a and b, without the encoding's offset.
#pragma once

#include <vector>

#include "color/core/stages/cmmFunctor.h"
#include "color/wcs/numerics/cmmPolar.h"

// Below this chroma a colour has no hue.
inline constexpr double kCmmHuelessChroma = 0.001;

struct cmmRange_t {
    float low = HUGE_VALF;
    float high = -HUGE_VALF;

    void include(double value) {
        low = std::min(low, static_cast<float>(value));
        high = std::max(high, static_cast<float>(value));
    }
    double clamp(double value) const { return cmmClamp<double>(value, low, high); }
    // 0 at the low end and 1 at the high one.
    double fraction(double value) const { return (value - low) / (high - low); }
};

// A device's colours on a regular grid of device values, every cell cut into five tetrahedra, and the faces of the
// device cube as triangles. Both are listed by lightness band, in the order of the cells.
class cmmMeshGeometry {
public:
    struct Vertex {
        cmmVector3_t color;  // in whole tenths
        std::array<float, 3> device;
    };

    struct Tetrahedron {
        std::array<uint32_t, 4> vertices;
        cmmRange_t lightness;
        cmmRange_t chroma;
        cmmRange_t hue;  // does not wrap: hues of 10 and 350 span 340 degrees
    };

    using Triangle = std::array<uint32_t, 3>;

    // The shares of a tetrahedron's vertices in a colour, each times `total`. They have its sign inside.
    struct Weights {
        std::array<double, 4> shares;
        double total;
    };

    struct Band {
        std::vector<uint32_t> tetrahedra;
        std::vector<uint32_t> triangles;

        // Those of `tetrahedra` that may hold a colour, in the same order.
        std::span<const uint32_t> around(const cmmVector3_t& color) const;

    private:
        friend cmmMeshGeometry;

        cmmRange_t a_;
        cmmRange_t b_;
        std::vector<std::vector<uint32_t>> squares_;  // the a-b plane in rows and columns
    };

    // Tetrahedra without volume are left out. Throws UnusableData when none is left or a colour is not finite.
    cmmMeshGeometry(cmmFunctor& forward, unsigned cells);

    const Vertex& vertex(uint32_t index) const { return vertices_[index]; }
    const Tetrahedron& tetrahedron(uint32_t index) const { return tetrahedra_[index]; }
    std::span<const Triangle> surface() const { return surface_; }
    cmmRange_t lightness() const { return lightness_; }
    // The band of that lightness, or the nearest one that has tetrahedra.
    const Band& band(double lightness) const;

    Weights weights(const Tetrahedron& tetrahedron, const cmmVector3_t& color) const;

private:
    static constexpr int kBands = 50;

    static int _bandIndex(double lightness);
    // The range of one colour channel over some vertices.
    cmmRange_t _extent(std::span<const uint32_t> vertices, unsigned channel) const;
    void _sample(cmmFunctor& forward, unsigned cells);
    void _cut(unsigned cells);
    void _addTetrahedron(const std::array<uint32_t, 4>& vertices, std::span<const float> hues);
    void _fillBands();
    void _fillSquares(Band& band) const;

    std::vector<Vertex> vertices_;
    std::vector<Tetrahedron> tetrahedra_;
    std::vector<Triangle> surface_;
    cmmRange_t lightness_;
    std::array<Band, kBands> bands_;
};
