#pragma once

#include "color/core/icc/cmmTagStages.h"
#include "color/wcs/models/cmmDeviceModel.h"

// Appends the stage from the values of a camera or scanner to XYZ: its reference white goes to D50 at the white's
// own luminance, its reference black to zero.
//
// Throws UnsupportedKind for the inverse direction, which such a device does not have, UnusableData when white and
// black cannot be told apart, and Underdetermined for fewer than 64 samples.
void cmmCameraModelBuild(cmmSequence& chain, const cmmDeviceModel_t& device, cmmDirection_t direction);
