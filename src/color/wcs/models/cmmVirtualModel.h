#pragma once

#include "color/core/icc/cmmTagStages.h"
#include "color/wcs/models/cmmDeviceModel.h"

// Appends the stages of an RGB encoding that is defined by primaries and a tone curve, between its values and XYZ
// adapted to D50. Throws BadArgument unless the model has exactly six samples, among them the tone entry, the three
// primaries and the white, and SingularMatrix.
void cmmVirtualModelBuild(cmmSequence& chain, const cmmDeviceModel_t& device, cmmDirection_t direction);
