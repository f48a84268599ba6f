#pragma once

#include "color/core/icc/cmmTagStages.h"
#include "color/core/stages/cmmSequence.h"
#include "color/wcs/models/cmmDeviceModel.h"

// Appends the stages of an RGB, CMY, CMYK or n-colorant printer: forward from device values to XYZ, inverse from Jab
// to device values. Throws UnusableData for measurements that no model can be built from, and UnsupportedKind for
// another kind of device, for more than 8 colorants, and for the inverse of fewer than 3.
void cmmPrinterModelBuild(cmmSequence& chain, const cmmDeviceModel_t& device, cmmDirection_t direction,
                          cmmIntent_t intent);

// Appends what the relative intents' forward model undoes, on XYZ: the step from white to the paper's own luminance.
// A gamut-mapping program needs none, as it is told the paper's colour.
void cmmPrinterPaperScaleAdd(cmmSequence& chain, const cmmDeviceModel_t& device, cmmIntent_t intent);
