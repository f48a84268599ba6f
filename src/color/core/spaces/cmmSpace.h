#pragma once

#include "color/core/cmmSignature.h"
#include "color/core/spaces/cmmCam02.h"
#include "color/core/spaces/cmmKernels.h"
#include "color/core/stages/cmmSequence.h"

// Whether the module converts to and from this space by itself, without a profile.
bool cmmSpaceTest(cmmSignature_t space);

// The channels of a space; 3 for a signature that the module does not know.
unsigned cmmSpaceChannels(cmmSignature_t space);
// The channel count that the exported records report: 0 for a signature that they do not list.
unsigned cmmExportSpaceChannels(cmmSignature_t space);

enum class cmmChainEnd_t { Front, Back };

// Adds the stages that turn one encoding into another; none for equal signatures. Throws SpaceMismatch when the
// signatures differ and one of them fails cmmSpaceTest.
void cmmSpaceConvertBuild(cmmSequence& chain, cmmSignature_t from, cmmSignature_t to,
                          cmmChainEnd_t end = cmmChainEnd_t::Back);

// Appends cmmBlackScaleEval for the perceptual intent, nothing for the absolute one, else cmmWhiteScaleEval.
void cmmSequenceAddBlackScale(cmmSequence& chain, const cmmScaleParams_t& scale, cmmIntent_t intent);

// A three-channel kernel as a stage, with a copy of its parameters where it takes some.
inline cmmFunctorPtr cmmKernelStage(void (*kernel)(const float*, float*)) {
    return cmmCallbackFunctorCreate(3, 3, kernel);
}

template <class Parameters>
cmmFunctorPtr cmmKernelStage(void (*kernel)(const float*, float*, const Parameters&), const Parameters& parameters) {
    return cmmCallbackFunctorCreate(3, 3, [=](const float* in, float* out) { kernel(in, out, parameters); });
}

// A kernel under its default white or viewing conditions, in a form that a table can hold.
template <auto Kernel>
void cmmWithDefaults(const float* in, float* out) {
    if constexpr (std::is_invocable_v<decltype(Kernel), const float*, float*, cmmXyz_t>) {
        Kernel(in, out, kCmmD50);
    } else {
        Kernel(in, out, cmmCam02Default());
    }
}
