#pragma once

#include "color/wcs/models/cmmDeviceModel.h"
#include "color/wcs/printer/cmmInkLimit.h"

using cmmCmyk_t = std::array<float, 4>;

// What decides how much black a colour may take. Both are on the scale 0..255.
struct cmmTone_t {
    float darkness;  // 0 at the paper's white
    float chroma;
};

// Turns CMY into CMYK by a printer's black settings, and pulls nearly equal CMY onto the printer's neutral axis.
// Without settings the darkest mixtures still get some black on top.
class cmmBlackGenerator {
public:
    struct Result {
        cmmCmyk_t cmyk;
        float exchanged;  // the grey component that black stands for, plus that black
    };

    // `greyAxis` passes through points: a grey level, 0 white to 255 black, and its neutral C, M and Y.
    cmmBlackGenerator(const cmmDeviceModel_t& device, cmmCurve greyAxis);

    Result generate(const cmmCmy_t& cmy, cmmTone_t tone);

private:
    Result _addBlack(const cmmCmy_t& cmy, cmmTone_t tone);
    void _pullToNeutral(cmmOutput_t cmy);

    cmmBlackMethod_t method_ = cmmBlackMethod_t::None;
    float startBlack_ = 0;
    float maximumBlack_ = 255;
    cmmCurve blackTable_;  // channel 0: replacement by darkness; 1: attenuation by chroma
    cmmCurve greyAxis_;
    cmmCurve greyLevel_;  // from a neutral's largest colorant back to its grey level
};
