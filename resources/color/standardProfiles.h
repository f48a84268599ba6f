// The profiles that follow from IEC 61966-2-1 (sRGB) and IEC 61966-2-2 (scRGB).
#pragma once

#include <string_view>

#include "color/core/cmmMatrix3.h"
#include "color/core/icc/cmmProfile.h"

inline constexpr cmmVector3_t kD50 = {0.9642, 1, 0.8249};

// A version 2 header, a description, a copyright notice and a media white of D50.
cmmProfile describedProfile(cmmSignature_t profileClass, cmmSignature_t space, cmmSignature_t pcs,
                            std::string_view description);

cmmProfile srgbProfile();
cmmProfile scrgbProfile();
cmmProfile sgrayProfile();
cmmProfile scgrayProfile();
