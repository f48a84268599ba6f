#pragma once

#include "color/wcs/models/cmmDeviceModel.h"
#include "color/wcs/printer/cmmPrinterSamples.h"
#include "color/wcs/printer/cmmRgbPrinterModel.h"

// CMYK to XYZ as measured: one CMY model for each measured black level, blended linearly between them.
class cmmCmykModel_t final : public cmmCloneable<cmmCmykModel_t, cmmFunctor> {
public:
    // Throws UnusableData without a complete CMY cube at no black and at full black.
    explicit cmmCmykModel_t(const cmmDeviceModel_t& device);

    void evaluate(cmmInput_t in, cmmOutput_t out) override;

private:
    std::vector<float> blackLevels_;
    std::vector<cmmRgbPrinterModel_t> slices_;
};

// Jab to CMYK within the ink limit. It finds the CMY of a colour in a model without black and generates black from
// them; the relative intent then refines the result against the forward model. `prepared` are the device's samples.
cmmFunctorPtr cmmCmykModelInvert(const cmmDeviceModel_t& device, const cmmPreparedSamples_t& prepared,
                                 cmmIntent_t intent);
