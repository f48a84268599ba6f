#pragma once

#include "color/core/stages/cmmCurve.h"
#include "color/core/stages/cmmPointMap.h"
#include "color/wcs/numerics/cmmGamutMesh.h"
#include "color/wcs/numerics/cmmGrid.h"

// Three colorants, RGB or CMY, to XYZ through a grid whose nodes lie at the measured levels.
//
// Under an ink limit the device values count as compressed ones: they are expanded before the grid is asked.
class cmmRgbPrinterModel_t final : public cmmCloneable<cmmRgbPrinterModel_t, cmmFunctor> {
public:
    // Throws UnusableData for fewer than 8 samples and for too many levels.
    cmmRgbPrinterModel_t(cmmPointMap samples, double inkLimit, bool subtractive);

    void evaluate(cmmInput_t in, cmmOutput_t out) override;
    // As if there were no ink limit.
    void evaluateUnlimited(cmmInput_t in, cmmOutput_t out);

    // Evens out the noise of the measurements, where the grid has enough nodes for that.
    void smooth();
    // Jab to device values before compression, through the smoothed model. Throws UnusableData for a flat gamut.
    cmmGamutMesh_t mesh(unsigned cells) const;

    double inkLimit() const { return inkLimit_; }

private:
    double inkLimit_;
    cmmCurve levelCurve_;
    cmmGrid grid_;
};

inline constexpr unsigned kCmmPrinterMeshCells = 32;

// Jab to device values within the model's ink limit.
cmmFunctorPtr cmmRgbPrinterModelInvert(const cmmRgbPrinterModel_t& model, unsigned meshCells);
