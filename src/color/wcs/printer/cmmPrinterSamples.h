// A printer's measurements, device values to XYZ, made ready for fitting. Every failure is UnusableData.
#pragma once

#include <optional>

#include "color/core/spaces/cmmKernels.h"
#include "color/core/stages/cmmCurve.h"
#include "color/core/stages/cmmPointMap.h"

// Lightness, a + 128 and b + 128 under the default viewing conditions.
using cmmJab_t = std::array<float, 3>;

cmmJab_t cmmJabOf(cmmInput_t xyz);

struct cmmPreparedSamples_t {
    cmmPointMap samples;
    cmmScaleParams_t media;  // the white and the black, as they were before they were made neutral
};

// Makes the device's white and black the lightest and the darkest sample, then adapts all samples so that those two
// are neutral under D50. Refuses an empty set, device values outside 0..255, absurd colours and a white that is no
// lighter than the black. The functions below take only samples that have passed here.
cmmPreparedSamples_t cmmPrinterSamplesPrepare(cmmPointMap samples);

// The curve that moves the levels at which three colorants were measured onto the nodes of a regular grid. It has one
// row per node, a power of two plus 1. Refuses more than 64 levels.
cmmCurve cmmPrinterLevelCurve(const cmmPointMap& samples, bool subtractive);

// The CMYK samples of one black level, without their black.
cmmPointMap cmmPrinterBlackSlice(const cmmPointMap& samples, float blackLevel);

// The black levels at which all eight corners of the CMY cube were measured, in rising order. Refuses more than 64,
// and a set without no black or without full black.
std::vector<float> cmmCmykBlackLevels(const cmmPointMap& samples);

// The place of a device value in a table of 256 levels.
inline size_t cmmLevelIndex(float value) { return static_cast<size_t>(cmmClampLevel(value) + 0.5); }

// The number of the corner of the device cube at which the values lie, the first in the highest bit; none when one of
// them is further than `tolerance` from both 0 and 255.
std::optional<size_t> cmmCornerIndex(cmmInput_t values, float tolerance);
