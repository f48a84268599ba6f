#pragma once

#include "color/core/icc/cmmTagStages.h"
#include "color/core/stages/cmmSequence.h"
#include "color/wcs/models/cmmDeviceModel.h"

// Appends the stages of an RGB, CMY, CMYK or n-colorant printer: forward from device values to XYZ, inverse from Jab
// to device values. Throws UnusableData for measurements that no model can be built from, and UnsupportedKind for
// another kind of device, for more than 8 colorants, and for the inverse of fewer than 3.
void cmmPrinterModelBuild(cmmSequence& chain, const cmmDeviceModel_t& device, cmmDirection_t direction,
                          cmmIntent_t intent);
