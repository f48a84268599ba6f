#pragma once

#include <xpsfilter/vnxCmm.h>

#include "color/core/icc/cmmProfile.h"
#include "color/core/stages/cmmSequence.h"
#include "common/cmnFlags.h"

enum class cmmWorldFlag : uint32_t {
    GamutWarning = 0x1,
    PreserveK = VNX_CMMFLAG_PRESERVE_K,
    KeepBlack = VNX_CMMFLAG_KEEPBLACK,
    PurePrimaries = VNX_CMMFLAG_PUREPRIMARIES,
    BlackPointCompensation = VNX_CMMFLAG_RELATIVEBLACKCOLORIMETRIC,
    UseWcs = VNX_CMMFLAG_USEWCS,  // a profile with an "MS00" tag is linked through its WCS documents
    FullInputRange = 0x800,       // sample the whole input scale even where only a part holds real colours
    QualityMask = 0x7000,
    KeepChain = 0x8000,
};
CMN_FLAGS(cmmWorldFlag)
using cmmWorldFlags = cmnFlags<cmmWorldFlag>;

using cmmProfileList_t = std::span<const cmmProfile* const>;

// The stages that take colours through a list of profiles.
struct cmmLinkState_t {
    cmmSequence chain;
    cmmSignature_t inputSpace = 0;
    cmmSignature_t space = 0;  // where the chain ends
    cmmIntent_t intent = cmmIntent_t::Default;
};

// Links each profile to the next, or takes a single one from its device space to its connection space. Every pair
// takes the next of the intents, or its source profile's own when they are used up.
//
// Throws SpaceMismatch when a profile does not continue the chain, MissingTag when it lacks what its kind needs,
// and whatever the readers of its tags throw.
cmmLinkState_t cmmLinkBuild(cmmProfileList_t profiles, std::span<const cmmIntent_t> intents, cmmWorldFlags flags);
