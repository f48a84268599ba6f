/*
 * Models a three-colorant printer as a curve followed by a grid, and inverts it through a mesh.
 * The curve takes device values to grid positions, and the grid takes these to XYZ; fitting and
 * evaluation must use the same curve. Ink-limit expansion comes before the forward model, and the
 * matching compression after the inverse.
 */
#include "color/wcs/printer/cmmRgbPrinterModel.h"

#include "color/core/spaces/cmmCam02.h"
#include "color/wcs/numerics/cmmGridFit.h"
#include "color/wcs/printer/cmmInkLimit.h"
#include "color/wcs/printer/cmmPrinterSamples.h"

namespace {

// Pulls an XYZ that no ink can have, as smoothing may leave one, onto a wide RGB cube whose white is D50.
void cmmWideRgbClip(float* xyz) {
    constexpr cmmMatrix3_t kToRgb = {{{1.462495, -0.18449545, -0.27353883},
                                      {-0.5228805, 1.4479039, 0.06819909},
                                      {0.034601886, -0.09581579, 1.2879776}}};
    // The rows add up to 0.9642, 1 and 0.8249, the D50 white, so three equal components at the
    // upper limit come back as that white.
    constexpr cmmMatrix3_t kToXyz = {{{0.7164, 0.101, 0.1468}, {0.258713, 0.724716, 0.016571}, {0.0, 0.0512, 0.7737}}};
    cmmVector3_t rgb = cmmMultiply(kToRgb, cmmVector3(xyz));
    for (double& component : rgb) {
        component = cmmClamp<double>(component, 0, kCmmD50[1]);
    }
    cmmStore(cmmMultiply(kToXyz, rgb), xyz);
}

// Replaces the device values by grid positions in its own copy of the samples, so that the fit
// sees evenly spaced nodes, one for each row of the curve.
cmmGrid fitAtLevels(cmmPointMap samples, cmmCurve& levelCurve) {
    cmmPointMapApply(samples, levelCurve, cmmPointMapMode_t::InPlaceOnInput);
    return cmmPrinterGridFit(samples, static_cast<unsigned>(levelCurve.rows()));
}

}  // namespace

// levelCurve_ must stay declared before grid_: it reads the samples before they are moved away,
// and the grid fit needs it finished.
cmmRgbPrinterModel_t::cmmRgbPrinterModel_t(cmmPointMap samples, double inkLimit, bool subtractive)
    : cmmCloneable(3, 3),
      inkLimit_(inkLimit),
      levelCurve_(cmmPrinterLevelCurve(samples, subtractive)),
      grid_(fitAtLevels(std::move(samples), levelCurve_)) {}

void cmmRgbPrinterModel_t::evaluate(cmmInput_t in, cmmOutput_t out) {
    evaluateUnlimited(cmmInkLimitExpand(inkLimit_, in), out);
}

void cmmRgbPrinterModel_t::evaluateUnlimited(cmmInput_t in, cmmOutput_t out) {
    float place[3];
    levelCurve_.evaluate(in, place);
    grid_.evaluate(place, out);
}

void cmmRgbPrinterModel_t::smooth() {
    if (levelCurve_.rows() < kCmmSmoothingWindow) {
        return;
    }
    const cmmGrid measured = grid_;
    cmmGridSmooth(grid_);
    // The white and the black stay: were the paper to become lighter, its own colour would take ink.
    for (const size_t corner : {size_t{0}, measured.table().count - 1}) {
        std::ranges::copy(measured.table()[corner], grid_.table()[corner].begin());
    }
}

// Smooths a copy, so the forward model keeps its measured grid. The clip has to come before the
// conversion to Jab.
cmmGamutMesh_t cmmRgbPrinterModel_t::mesh(unsigned cells) const {
    cmmRgbPrinterModel_t smoothed = *this;
    smoothed.smooth();
    cmmCallback toJab(3, 3, [&](const float* in, float* out) {
        smoothed.evaluateUnlimited({in, 3}, {out, 3});
        cmmWideRgbClip(out);
        cmmCam02Forward(out, out);
    });
    return {toJab, cells};
}

cmmFunctorPtr cmmRgbPrinterModelInvert(const cmmRgbPrinterModel_t& model, unsigned meshCells) {
    // Owns its mesh and limit, so the model need not outlive the functor. The mesh answers in
    // unlimited device values, hence the compression as the last step.
    return cmmCallbackFunctorCreate(
        3, 3, [mesh = model.mesh(meshCells), limit = model.inkLimit()](const float* in, float* out) mutable {
            cmmCmy_t cmy;
            mesh.evaluate({in, 3}, cmy);
            std::ranges::copy(cmmInkLimitCompress(limit, cmy), out);
        });
}
