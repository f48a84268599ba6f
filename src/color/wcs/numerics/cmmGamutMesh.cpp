/*
 * Finds the device values for a colour by searching a mesh of tetrahedra backwards. The colour is
 * first clamped in lightness and cut by the coarse chroma table. Three lookups follow, a later one
 * only when those before gave nothing: the crossing with the gamut's surface, the tetrahedron that
 * holds the colour, and extrapolation from the nearest one. They share one lightness band, and the
 * first and last may move the colour, which changes what later steps see.
 */
#include "color/wcs/numerics/cmmGamutMesh.h"

#include <optional>

#include "color/wcs/numerics/cmmChromaTable.h"

namespace {

using Band = cmmMeshGeometry::Band;
using Tetrahedron = cmmMeshGeometry::Tetrahedron;
using Device = std::array<float, 3>;

constexpr double kAlmostNeutral = 4;
// The differences are squared, so one unit of lightness weighs as much as five of chroma.
constexpr double kLightnessWeight = 25;
// The squared box distance beyond which a colour is moved to its tetrahedron instead of being extrapolated from it.
constexpr double kFarFromBox = 50 * 50;

// The shares are not yet divided by their total, which can have either sign, so all negative means
// inside just as all positive does. Zeros, on an edge or a face, fit both.
bool haveOneSign(std::span<const double> shares) {
    const auto [least, most] = std::ranges::minmax(shares);
    return least >= 0 || most <= 0;
}

Device mix(const cmmMeshGeometry& mesh, std::span<const uint32_t> vertices, std::span<const double> shares,
           double total) {
    Device device;
    for (unsigned c = 0; c < 3; ++c) {
        double sum = 0;
        for (size_t i = 0; i < vertices.size(); ++i) {
            sum += shares[i] * mesh.vertex(vertices[i]).device[c];
        }
        // Extrapolated shares can lead beyond the device's range, hence the clamp.
        device[c] = static_cast<float>(cmmClamp(sum / total, 0.0, 255.0));
    }
    return device;
}

// Where the line of a colour's lightness and hue meets the surface: the neutral axis is at 0, the colour at 1.
struct Crossing {
    double place;
    Device device;
};

std::optional<Crossing> cross(const cmmMeshGeometry& mesh, const cmmMeshGeometry::Triangle& triangle,
                              const cmmVector3_t& color) {
    const cmmVector3_t& origin = mesh.vertex(triangle[0]).color;
    const cmmVector3_t edge1 = cmmSubtract(mesh.vertex(triangle[1]).color, origin);
    const cmmVector3_t edge2 = cmmSubtract(mesh.vertex(triangle[2]).color, origin);
    const cmmVector3_t ray = {0, color[1], color[2]};
    const cmmVector3_t start = cmmSubtract({color[0], 0, 0}, origin);
    const cmmVector3_t q = cmmCross(ray, edge2);
    const cmmVector3_t r = cmmCross(start, edge1);
    const double total = cmmDot(edge1, q);
    const double u = cmmDot(start, q);
    const double v = cmmDot(ray, r);
    // Barycentric shares still multiplied by the determinant, which nears 0 when the line runs
    // parallel to the triangle; that case must be dropped before anything is divided by it.
    const double shares[] = {total - u - v, u, v};
    if (std::abs(total) <= 1e-6 || !haveOneSign(shares)) {
        return std::nullopt;
    }
    return Crossing{cmmDot(edge2, r) / total, mix(mesh, triangle, shares, total)};
}

// Moves a colour outside the gamut onto the surface and gives the device values there. A colour whose line meets the
// gamut only behind the neutral axis becomes neutral, and like one inside has still to be looked up.
std::optional<Device> clipToSurface(const cmmMeshGeometry& mesh, const Band& band, cmmVector3_t& color) {
    std::optional<Crossing> inner;
    std::optional<Crossing> outer;
    for (const uint32_t index : band.triangles) {
        if (const auto crossing = cross(mesh, mesh.surface()[index], color)) {
            inner = !inner || crossing->place < inner->place ? crossing : inner;
            outer = !outer || crossing->place > outer->place ? crossing : outer;
        }
    }
    if (!outer) {
        return std::nullopt;
    }
    // Places -0.5 and 0.75 put the colour outside, and its chroma shrinks to 0.75 of itself; 1.2
    // and 1.5 put the whole gamut farther out, and the chroma grows by 1.2. A nearest place within
    // 0.001 of 1 is left to the lookup inside.
    if (inner->place > 1.001 || (outer->place > 0 && outer->place < 0.999)) {
        const Crossing& nearest = inner->place > 1.001 ? *inner : *outer;
        cmmScaleChroma(color, nearest.place);
        return nearest.device;
    }
    if (outer->place < 0) {
        cmmScaleChroma(color, 0);
    }
    return std::nullopt;
}

std::optional<Device> lookUpInside(const cmmMeshGeometry& mesh, const Band& band, const cmmVector3_t& color) {
    const auto lightness = static_cast<float>(color[0]);
    for (const uint32_t index : band.around(color)) {
        const Tetrahedron& tetrahedron = mesh.tetrahedron(index);
        if (lightness >= tetrahedron.lightness.low && lightness <= tetrahedron.lightness.high) {
            const auto [shares, total] = mesh.weights(tetrahedron, color);
            if (haveOneSign(shares)) {
                return mix(mesh, tetrahedron.vertices, shares, total);
            }
        }
    }
    return std::nullopt;
}

// The degrees between a hue and an arc, the shorter way round.
double hueGap(cmmRange_t arc, double hue) {
    // Hue 10 against the arc 340..350 gives min(330, 360 - 340) = 20, counted across zero.
    return hue > arc.high  ? std::min(hue - arc.high, 360 - (hue - arc.low))
           : hue < arc.low ? std::min(arc.low - hue, 360 - (arc.high - hue))
                           : 0;
}

// Extrapolates from the tetrahedron whose box of lightness, chroma and hue is nearest. With `mayMove`, a colour far
// from that box is first moved to it.
Device lookUpOutside(const cmmMeshGeometry& mesh, const Band& band, cmmVector3_t& color, bool mayMove) {
    const double chroma = cmmChromaOf(color);
    const double hue = cmmHueOf(color);
    const bool hasHue = chroma > kCmmHuelessChroma;
    const Tetrahedron* nearest = &mesh.tetrahedron(band.tetrahedra.front());
    double least = HUGE_VAL;
    for (const uint32_t index : band.tetrahedra) {
        const Tetrahedron& box = mesh.tetrahedron(index);
        const double lighter = color[0] - box.lightness.clamp(color[0]);
        const double stronger = chroma - box.chroma.clamp(chroma);
        double distance = kLightnessWeight * lighter * lighter + stronger * stronger;
        // The hue term is never negative, so a box that has already lost without it needs no sine.
        if (hasHue && distance < least) {
            distance += chroma * std::sin(hueGap(box.hue, hue) * kCmmDegree / 2);
        }
        if (distance < least) {
            least = distance;
            nearest = &box;
        }
    }
    // A lightness gap above 10 is enough by itself, as 25 x 10 x 10 is 2500. A colour without a
    // usable hue takes the middle of the box's arc.
    if (mayMove && least > kFarFromBox) {
        color[0] = nearest->lightness.clamp(color[0]);
        cmmSetChromaAndHue(color, nearest->chroma.clamp(chroma),
                           hasHue ? hue : (nearest->hue.low + nearest->hue.high) / 2);
    }
    const auto [shares, total] = mesh.weights(*nearest, color);
    return mix(mesh, nearest->vertices, shares, total);
}

}  // namespace

// The table is built from the finished geometry, so the geometry has to be initialised first.
// Shared pointers let copies use the same mesh and table.
cmmGamutMesh_t::cmmGamutMesh_t(cmmFunctor& forward, unsigned cells)
    : cmmCloneable(3, 3),
      geometry_(std::make_shared<cmmMeshGeometry>(forward, cells)),
      chromaTable_(std::make_shared<cmmChromaTable>(*geometry_)) {}

void cmmGamutMesh_t::evaluate(cmmInput_t in, cmmOutput_t out) {
    const cmmMeshGeometry& mesh = *geometry_;
    const float lightness = in[0];
    const auto opponent = [](float value) { return std::isfinite(value) ? value - 128.0 : 0.0; };
    cmmVector3_t color = {mesh.lightness().clamp(lightness), opponent(in[1]), opponent(in[2])};
    chromaTable_->clip(color);
    // Not updated later: a colour that clipToSurface turns neutral still counts with this chroma
    // in the tests below.
    const double chroma = cmmChromaOf(color);

    const Band& band = mesh.band(color[0]);
    std::optional<Device> device = chroma > kCmmHuelessChroma ? clipToSurface(mesh, band, color) : std::nullopt;
    if (!device) {
        device = lookUpInside(mesh, band, color);
    }
    if (!device) {
        device = lookUpOutside(mesh, band, color, chroma > kAlmostNeutral);
    }

    // White and black are the device's pure extremes.
    const bool atEnd = lightness >= mesh.lightness().high - 0.1f || lightness <= mesh.lightness().low + 0.1f;
    // The first channel decides for all three: (2, 4, 5) becomes 0 throughout and (253, 250, 249)
    // becomes 255.
    if (const float first = (*device)[0]; atEnd && chroma < kAlmostNeutral && (first < 3 || first > 252)) {
        device->fill(first < 3 ? 0.0f : 255.0f);
    }

    std::ranges::copy(*device, out.begin());
    // A longer span also receives the colour reached, with a and b offset by 128 again and the
    // lightness as it was asked for.
    if (out.size() >= 6) {
        cmmStore({lightness, color[1] + 128, color[2] + 128}, &out[3]);
    }
}
