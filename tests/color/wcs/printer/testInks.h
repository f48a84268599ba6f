// An analytic printer: up to eight inks with dot gain on a slightly tinted paper.
#pragma once

#include "color/core/stages/cmmClut.h"
#include "color/wcs/models/cmmDeviceModel.h"
#include "support/color/testColor.h"

// Cyan, magenta, yellow, black, then four spot colours; all amounts are 0..255.
inline testLevels testPrintInks(cmmInput_t amounts) {
    // The share of red, green and blue light that a solid lets through.
    constexpr cmmVector3_t kSolids[] = {{0.06, 0.45, 0.80}, {0.78, 0.08, 0.35}, {0.95, 0.86, 0.08}, {0.07, 0.07, 0.07},
                                        {0.90, 0.30, 0.06}, {0.08, 0.60, 0.20}, {0.20, 0.10, 0.70}, {0.50, 0.80, 0.90}};
    constexpr cmmMatrix3_t kToXyz = {{{0.4361, 0.3851, 0.1430}, {0.2225, 0.7169, 0.0606}, {0.0139, 0.0971, 0.7139}}};
    cmmVector3_t light = {0.90, 0.89, 0.86};
    for (size_t ink = 0; ink < amounts.size(); ++ink) {
        const double area = amounts[ink] / 255.0;
        const double coverage = area + 0.5 * area * (1 - area);
        for (unsigned c = 0; c < 3; ++c) {
            light[c] *= 1 - coverage * (1 - kSolids[ink % 8][c]);
        }
    }
    testLevels xyz(3);
    cmmStore(cmmMultiply(kToXyz, {127.5 * (light[0] + 0.01), 127.5 * (light[1] + 0.01), 127.5 * (light[2] + 0.01)}),
             xyz.data());
    return xyz;
}

// Measured on a regular grid of `sizes` levels per ink.
inline cmmDeviceModel_t testInkPrinter(cmmDeviceModelKind_t kind, const std::vector<unsigned>& sizes) {
    const auto inks = unsigned(sizes.size());
    cmmDeviceModel_t device{
        .kind = kind, .subtractive = true, .samples = {inks, 3, 0}, .inkLimit = 255.0f * float(inks)};
    cmmGridForEach(sizes, [&](cmmInput_t amounts) { device.samples.append(amounts, testPrintInks(amounts)); });
    return device;
}

inline cmmDeviceModel_t testCmyPrinter() { return testInkPrinter(cmmDeviceModelKind_t::Printer3, {9, 9, 9}); }
inline cmmDeviceModel_t testCmykPrinter() { return testInkPrinter(cmmDeviceModelKind_t::Printer4, {5, 5, 5, 5}); }

// Measured on its solid overprints and on one unevenly spaced ramp per ink.
inline cmmDeviceModel_t testSpotPrinter(unsigned inks) {
    cmmDeviceModel_t device = testInkPrinter(cmmDeviceModelKind_t::PrinterN, std::vector(inks, 2u));
    for (unsigned ink = 0; ink < inks; ++ink) {
        for (const float level : {10, 25, 51, 102, 153, 204}) {
            testLevels amounts(inks);
            amounts[ink] = level;
            device.samples.append(amounts, testPrintInks(amounts));
        }
    }
    return device;
}
