#pragma once

#include "color/core/icc/cmmProfile.h"
#include "pressModel.h"

// The CMYK output profile of the TR 003 press, with tables in both directions. The perceptual and saturation
// tables are the colorimetric ones with the press's darkest neutral stretched to black.
cmmProfile pressProfile(pressModel press);
