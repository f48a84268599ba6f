/*
 * Builds the chain of stages that carries colours between a printer's device values and XYZ or
 * Jab. The kind is checked first, then the samples are prepared, and the kind with the number of
 * inputs picks the CMYK, the n-colorant or the three-colorant model. Forward, the chain is the
 * inverted linearization, the model and, except for PrinterN, a black scale. Inverse, it is the
 * inverted model followed by the linearization as stored.
 */
#include "color/wcs/printer/cmmPrinterModel.h"

#include "color/core/spaces/cmmSpace.h"
#include "color/core/stages/cmmMatrix.h"
#include "color/wcs/printer/cmmCmykModel.h"
#include "color/wcs/printer/cmmNclrModel.h"

namespace {

using enum cmmDeviceModelKind_t;

// For an n-colorant printer that has three.
constexpr unsigned kCoarseMeshCells = 8;

// One or two colorants pass for PrinterN in the forward direction alone, since the inverse prints
// with three of them.
bool isSupported(const cmmDeviceModel_t& device, cmmDirection_t direction) {
    const unsigned colorants = device.samples.inputs();
    switch (device.kind) {
        case Printer3: return colorants == 3;
        case Printer4: return colorants == 4;
        case PrinterN:
            return colorants <= kCmmMaxModelColorants && (colorants >= 3 || direction == cmmDirection_t::Forward);
        default: return false;
    }
}

// The CMYK model takes the device with its raw samples, the others the prepared ones. PrinterN
// with three inputs shares the RGB and CMY model, but is smoothed.
cmmFunctorPtr forwardModel(const cmmDeviceModel_t& device, const cmmPreparedSamples_t& prepared) {
    if (device.kind == Printer4) {
        return cmmCmykModel_t(device);
    }
    if (device.samples.inputs() != 3) {
        return cmmNclrModel_t(prepared.samples);
    }
    cmmRgbPrinterModel_t model(prepared.samples, device.inkLimit, device.subtractive);
    if (device.kind == PrinterN) {
        model.smooth();
    }
    return model;
}

// The white and black as the forward model gives them. Only the CMYK model is fitted to unprepared samples; scaling
// the others by the measured white would take the paper's tint off a second time.
cmmScaleParams_t modelledMedia(const cmmDeviceModel_t& device, const cmmScaleParams_t& measured) {
    cmmScaleParams_t media = measured;
    if (device.kind != Printer4) {
        cmmBlackScaleEval(measured.white.data(), media.white.data(), measured);
        cmmBlackScaleEval(measured.black.data(), media.black.data(), measured);
    }
    return media;
}

cmmFunctorPtr inverseModel(const cmmDeviceModel_t& device, const cmmPreparedSamples_t& prepared, cmmIntent_t intent) {
    if (device.kind == Printer4) {
        return cmmCmykModelInvert(device, prepared, intent);
    }
    if (device.samples.inputs() != 3) {
        return cmmNclrModelInvert(cmmNclrModel_t(prepared.samples));
    }
    return cmmRgbPrinterModelInvert({prepared.samples, device.inkLimit, device.subtractive},
                                    device.kind == PrinterN ? kCoarseMeshCells : kCmmPrinterMeshCells);
}

}  // namespace

// The linearization always stands on the device's side of the model.
void cmmPrinterModelBuild(cmmSequence& chain, const cmmDeviceModel_t& device, cmmDirection_t direction,
                          cmmIntent_t intent) {
    // Comes before the preparation, so that an unsupported kind is reported as such and not as
    // UnusableData.
    cmmRequire(isSupported(device, direction), cmmStatus_t::UnsupportedKind);
    const cmmPreparedSamples_t prepared = cmmPrinterSamplesPrepare(device.samples);
    if (direction == cmmDirection_t::Inverse) {
        chain.append(inverseModel(device, prepared, intent));
        if (device.linearization) {
            chain.append(*device.linearization);
        }
        return;
    }
    if (std::optional<cmmCurve> curve = device.linearization) {
        // Works on a copy, as the device must keep its curve in the direction in which the inverse
        // chain uses it.
        curve->invert();
        chain.append(std::move(*curve));
    }
    chain.append(forwardModel(device, prepared));
    if (device.kind != PrinterN) {
        cmmSequenceAddBlackScale(chain, modelledMedia(device, prepared.media), intent);
    }
}

void cmmPrinterPaperScaleAdd(cmmSequence& chain, const cmmDeviceModel_t& device, cmmIntent_t intent) {
    if (device.kind != PrinterN && (intent == cmmIntent_t::Relative || intent == cmmIntent_t::Saturation)) {
        // The same factor goes to X, Y and Z, so the chromaticity stays: a white whose Y is 0.8 of
        // kCmmXyzOne gives 0.8 on the whole diagonal.
        const double scale = cmmPrinterSamplesPrepare(device.samples).media.white[1] / kCmmXyzOne;
        chain.append(cmmMatrix({{{scale, 0, 0}, {0, scale, 0}, {0, 0, scale}}}));
    }
}
