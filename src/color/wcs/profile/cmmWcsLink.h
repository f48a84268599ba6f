#pragma once

#include "color/core/icc/cmmTagStages.h"

struct cmmWcsLinkOptions_t {
    // Measure the source's stimuli on sRGB, not on the chain built so far.
    bool srgbStimuli = false;
    // Without "MS00", read the private tag "ZEL ", which has the same form.
    bool privateTag = false;
};

// Appends the stages of a profile's WCS documents.
//
// Forward: from device values through the device model and the appearance model into `space`.
// Inverse: from `space`, where the chain ends, through the intent's gamut-mapping program, the appearance model and
// the inverse device model. The program's constants "SrcWhite" ... "DstYellow" are first set to the colours that the
// chain and the device give for their white, black, primaries and secondaries.
//
// Throws NoWcsData without the tag, NotAProfile when a document cannot be read, NotADeviceModel or
// NotAGamutMapModel for a document in the wrong place, and what the device models throw.
void cmmWcsLinkBuild(cmmSequence& chain, cmmSignature_t space, const cmmProfile& profile, cmmDirection_t direction,
                     cmmIntent_t intent, cmmWcsLinkOptions_t options = {});
