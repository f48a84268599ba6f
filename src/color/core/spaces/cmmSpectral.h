#pragma once

#include <array>

#include "color/core/cmmMatrix3.h"

// "SPTR": a reflectance spectrum at 380, 390, ... 730 nm, a perfect reflector being 127.5.
inline constexpr unsigned kCmmSpectrumSamples = 36;
using cmmSpectrum_t = std::array<float, kCmmSpectrumSamples>;

enum class cmmObserver_t { Cie1931, Cie1964 };

struct cmmSpectralParams_t {
    float temperature = 5000;  // above 0: CIE daylight of so many kelvin; otherwise `illuminant`
    cmmObserver_t observer = cmmObserver_t::Cie1931;
    cmmSpectrum_t illuminant{};
};

cmmSpectrum_t cmmDaylightSpectrum(float temperature);
// One colour-matching function (0 x, 1 y, 2 z), scaled to sum to 1.
cmmSpectrum_t cmmObserverRow(cmmObserver_t observer, unsigned component);

// An illuminant and an observer, prepared for any number of conversions.
struct cmmSpectralSetup_t {
    // Throws SingularMatrix when the illuminant is dark at one of the observer's peaks.
    explicit cmmSpectralSetup_t(const cmmSpectralParams_t& parameters = {});

    std::array<std::array<double, kCmmSpectrumSamples>, 3> weights;
    std::array<unsigned, 3> peaks;
    cmmMatrix3_t xyzToSpikes;
};

// Both may convert in place. The spectrum of a colour is three spikes, at the peaks of the observer.
void cmmSpectrumToXyz(const float* in, float* out, const cmmSpectralSetup_t& setup);
void cmmXyzToSpectrum(const float* in, float* out, const cmmSpectralSetup_t& setup);
