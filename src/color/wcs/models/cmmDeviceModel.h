#pragma once

#include <optional>

#include "color/core/cmmSignature.h"
#include "color/core/spaces/cmmKernels.h"
#include "color/core/stages/cmmCurve.h"
#include "color/core/stages/cmmPointMap.h"

enum class cmmDeviceModelKind_t : uint32_t {
    None = 0,
    Crt = cmnTag("CRT "),
    Lcd = cmnTag("LCD "),
    Projector = cmnTag("pjtv"),
    Virtual = cmnTag("virt"),
    Scanner = cmnTag("scnr"),
    Camera = cmnTag("dcam"),
    Printer3 = cmnTag("prt\3"),  // RGB or CMY
    Printer4 = cmnTag("prt\4"),
    PrinterN = cmnTag("prtn"),
};

enum class cmmBlackMethod_t : uint32_t {
    None = 0,
    GrayComponentReplacement = cmnTag("KGCR"),
    UnderColorRemoval = cmnTag("KUCR"),
    Skeleton = cmnTag("KSKE"),
};

// What a WCS profile says about a device; the model builders turn it into stages. Device values are 0..255 per
// channel, and amounts of ink count 255 for each colorant at 100 %.
struct cmmDeviceModel_t {
    cmmDeviceModelKind_t kind = cmmDeviceModelKind_t::None;
    bool subtractive = false;  // 0 is no ink
    cmmXyz_t measurementWhite = kCmmD50;
    // Device values to XYZ. A display may have a tone entry among them, marked by a negative first value.
    cmmPointMap samples;

    // Printers only.
    float inkLimit = 0;
    std::optional<cmmCurve> linearization;  // from linear device values to those sent to the device
    cmmBlackMethod_t blackMethod = cmmBlackMethod_t::None;
    float startBlack = 0;  // the darkness, 0 white to 255 black, at which black starts
    float maximumBlack = 255;
    float inkCoverage = 0;
    std::optional<cmmCurve> blackReplacement;  // channel 0: replacement by darkness; 1: attenuation by chroma

    bool isPrinter() const {
        return kind == cmmDeviceModelKind_t::Printer3 || kind == cmmDeviceModelKind_t::Printer4 ||
               kind == cmmDeviceModelKind_t::PrinterN;
    }
};
