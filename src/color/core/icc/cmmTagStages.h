// The stages that the tags of a profile describe. A tag that is absent throws MissingTag, one that is cut short
// ReadPastEnd.
#pragma once

#include "color/core/icc/cmmProfile.h"
#include "color/core/icc/cmmTag.h"
#include "color/core/stages/cmmCurve.h"
#include "color/core/stages/cmmSequence.h"

enum class cmmDirection_t {
    Inverse,  // from the connection space to the device
    Forward,
};

// One "curv" or "para" element at the stream's position. Throws BadCurveType for anything else.
cmmCurve cmmCurveTagRead(cmmStream& stream, cmmDirection_t direction);

// The stages of an "mft1", "mft2", "mAB " or "mBA " tag, as a chain that has the tag's channel counts. Throws
// BadLutType for another type or an impossible grid, and SpaceMismatch when the counts are not the header's.
cmmSequence cmmLutTagRead(const cmmProfile& profile, cmmSignature_t tag, cmmDirection_t direction);

// One curve for each of the tags.
cmmFunctorPtr cmmTrcRead(const cmmProfile& profile, std::span<const cmmSignature_t> tags, cmmDirection_t direction);
// Between linear RGB and XYZ, scaled so that full RGB is exactly D50. Throws SingularMatrix.
cmmFunctorPtr cmmColorantMatrixRead(const cmmProfile& profile, cmmDirection_t direction);

// On XYZ. Forward: from relative to media-absolute colorimetry; from the profile's black point to zero.
cmmFunctorPtr cmmWhitePointStage(const cmmProfile& profile, cmmDirection_t direction);
cmmFunctorPtr cmmBlackPointStage(const cmmProfile& profile, cmmDirection_t direction);
