// The stages that the link builder adds of its own accord.
#pragma once

#include "color/core/icc/cmmTagStages.h"

struct cmmDeviceSpace_t {
    cmmSignature_t signature;
    unsigned channels;
};

// Between a grey level and the neutral axis of a connection space.
cmmFunctorPtr cmmGrayStage(cmmSignature_t pcs, cmmDirection_t direction);

// On Lab: colours that the destination cannot reproduce lose their chroma.
cmmFunctorPtr cmmGamutWarningStage(const cmmProfile& destination);

// The preservation stages take the converted colour followed by a carried copy, and give the converted colour.
// Those for a CMYK destination need its "A2B1" or "A2B0" tag.

// Carried: the source's CMYK. What was black ink alone stays so, at the lightness of the converted colour.
cmmFunctorPtr cmmPreserveKOnlyStage(const cmmProfile& destination);
// Carried: the colour in Lab. The nearer it is to neutral, the more black takes the place of the other inks.
cmmFunctorPtr cmmPreserveNeutralsStage(const cmmProfile& destination);
// Carried: the source's CMYK. The same colour is printed with about the source's share of black.
cmmFunctorPtr cmmKeepBlackStage(const cmmProfile& destination);
// Carried: the source's device values. A colorant that a pure primary or secondary does not use stays unused.
cmmFunctorPtr cmmPurePrimariesStage(cmmDeviceSpace_t source, cmmDeviceSpace_t destination);
