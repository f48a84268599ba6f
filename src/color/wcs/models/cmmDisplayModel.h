// CRTs, LCDs and projectors: three tone curves and a matrix, fitted to measured ramps, greys, white and black. The
// white is then adapted to D50.
#pragma once

#include "color/wcs/models/cmmDeviceModel.h"
#include "color/wcs/models/cmmTone.h"

struct cmmDisplayFit_t {
    cmmMatrix3_t matrix;  // from linear RGB, 0..255, to XYZ adapted to D50
    cmmRgbTones_t tones;
};

// With no grey between black and white, the curves are those of the tone entry. Throws UnusableData when a primary
// was not measured or the curves give no light, and SingularMatrix.
cmmDisplayFit_t cmmDisplayModelFit(const cmmDeviceModel_t& device);

void cmmDisplayModelBuild(cmmSequence& chain, const cmmDeviceModel_t& device, cmmDirection_t direction);

// Gives a profile the colorant and curve tags of the fit, so that it serves as an ICC display profile. The
// colorants add up to D50, with Y = 1, and the curves end at 1.
void cmmDisplayIccTagsWrite(const cmmDeviceModel_t& device, cmmProfile& profile);
