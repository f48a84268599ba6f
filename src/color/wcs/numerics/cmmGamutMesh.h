#pragma once

#include <memory>

#include "color/core/stages/cmmFunctor.h"

class cmmMeshGeometry;
class cmmChromaTable;

// The inverse of a three-channel device: maps lightness, a + 128 and b + 128 to the device values that give that
// colour, by interpolating in tetrahedra that fill the device's gamut. A colour outside is first brought onto the
// gamut at its own lightness and hue.
//
// Copies share the mesh, which never changes.
class cmmGamutMesh_t final : public cmmCloneable<cmmGamutMesh_t, cmmFunctor> {
public:
    // Samples `forward` on a grid of `cells` cells per device axis. Throws UnusableData when its colours are not
    // finite or enclose no volume.
    cmmGamutMesh_t(cmmFunctor& forward, unsigned cells);

    // An output of six values also receives the colour that was looked up: the given lightness with the clipped
    // a and b.
    void evaluate(cmmInput_t in, cmmOutput_t out) override;

private:
    std::shared_ptr<const cmmMeshGeometry> geometry_;
    std::shared_ptr<const cmmChromaTable> chromaTable_;
};
