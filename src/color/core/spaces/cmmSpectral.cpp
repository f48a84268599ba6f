/*
 * Converts reflectance spectra to XYZ under a chosen illuminant and observer, and builds a simple
 * spectrum for a given XYZ. The constructor of the setup does the costly work once: it folds
 * illuminant and observer into one table of weights, and inverts the small matrix that belongs to
 * three chosen wavelengths. Both conversions then only read that setup. A non-negative XYZ turned
 * into a spectrum and back under the same setup returns to itself, apart from rounding.
 */
#include "color/core/spaces/cmmSpectral.h"

#include <algorithm>
#include <numeric>

namespace {

// The tables of CIE 15: the two standard observers and the daylight components S0, S1 and S2.
constexpr double kCie1931[3][kCmmSpectrumSamples] = {
    {0.001368, 0.004243, 0.01431, 0.04351, 0.13438, 0.2839,     0.34828,     0.3362,      0.2908,
     0.19536,  0.09564,  0.03201, 0.0049,  0.0093,  0.06327,    0.1655,      0.2904,      0.4334499,
     0.5945,   0.7621,   0.9163,  1.0263,  1.0622,  1.0026,     0.8544499,   0.6424,      0.4479,
     0.2835,   0.1649,   0.0874,  0.04677, 0.0227,  0.01135916, 0.005790346, 0.002899327, 0.001439971},
    {3.9e-05, 0.00012, 0.000396, 0.00121, 0.004, 0.0116,    0.023, 0.038,   0.06,     0.09098,  0.13902,  0.20802,
     0.323,   0.503,   0.71,     0.862,   0.954, 0.9949501, 0.995, 0.952,   0.87,     0.757,    0.631,    0.503,
     0.381,   0.265,   0.175,    0.107,   0.061, 0.032,     0.017, 0.00821, 0.004102, 0.002091, 0.001047, 0.00052},
    {0.006450001, 0.02005001,
     0.06785001,  0.2074,
     0.6456,      1.3856,
     1.74706,     1.77211,
     1.6692,      1.28764,
     0.8129501,   0.46518,
     0.272,       0.1582,
     0.07824999,  0.04216,
     0.0203,      0.008749999,
     0.0039,      0.0021,
     0.001650001, 0.0011,
     0.0008,      0.00034,
     0.00019,     4.999999e-05,
     2e-05,       0,
     0,           0,
     0,           0,
     0,           0,
     0,           0},
};
constexpr double kCie1964[3][kCmmSpectrumSamples] = {
    {0.000159952, 0.0023616, 0.0191097, 0.084736,  0.204492,  0.314679,   0.383734,   0.370702,   0.302273,
     0.195618,    0.080507,  0.016172,  0.003816,  0.037465,  0.117749,   0.236491,   0.376772,   0.529826,
     0.705224,    0.878655,  1.01416,   1.11852,   1.12399,   1.03048,    0.856297,   0.647467,   0.431567,
     0.268329,    0.152568,  0.0812606, 0.0408508, 0.0199413, 0.00957688, 0.00455263, 0.00217496, 0.00104476},
    {1.7364e-05, 0.0002534, 0.0020044, 0.008756,  0.021391,  0.038676,   0.062077,   0.089456,   0.128201,
     0.18519,    0.253589,  0.339133,  0.460777,  0.606741,  0.761757,   0.875211,   0.961988,   0.991761,
     0.99734,    0.955552,  0.868934,  0.777405,  0.658341,  0.527963,   0.398057,   0.283493,   0.179828,
     0.107633,   0.060281,  0.0318004, 0.0159051, 0.0077488, 0.00371774, 0.00176847, 0.00084619, 0.00040741},
    {0.000704776, 0.0104822, 0.0860109, 0.389366, 0.972542, 1.55348,  1.96728,  1.9948,   1.74537,
     1.31756,     0.772125,  0.415254,  0.218502, 0.112044, 0.060709, 0.030451, 0.013676, 0.003988,
     0,           0,         0,         0,        0,        0,        0,        0,        0,
     0,           0,         0,         0,        0,        0,        0,        0,        0},
};
// At index 18, which is 560 nm, S0 is 100 while S1 and S2 are 0, so a daylight spectrum is 100
// there whatever its temperature.
constexpr double kDaylight[3][kCmmSpectrumSamples] = {
    {63.4,  65.8,  94.8,  104.8, 105.9, 96.8,  113.9, 125.6, 125.5, 121.3, 121.3, 113.5,
     113.1, 110.8, 106.5, 108.8, 105.3, 104.4, 100,   96,    95.1,  89.1,  90.5,  90.3,
     88.4,  84,    85.1,  81.9,  82.6,  84.9,  81.3,  71.9,  74.3,  76.4,  63.3,  71.7},
    {38.5, 35,   43.4, 46.3, 43.9, 37.1, 36.7, 35.9, 32.6,  27.9,  24.3, 20.1, 16.2,  13.2, 8.6,   6.1,   4.2,   1.9,
     0,    -1.6, -3.5, -3.5, -5.8, -7.2, -8.6, -9.5, -10.9, -10.7, -12,  -14,  -13.6, -12,  -13.3, -12.9, -10.6, -11.6},
    {3, 1.2, -1.1, -0.5, -0.7, -1.2, -2.6, -2.9, -2.8, -2.6, -2.6, -1.8, -1.5, -1.3, -1.2, -1,  -0.5, -0.3,
     0, 0.2, 0.5,  2.1,  3.2,  4.1,  4.7,  5.1,  6.7,  7.3,  8.6,  9.8,  10.2, 8.3,  9.6,  8.5, 7,    7.6},
};

}  // namespace

// Finds the chromaticity of daylight at the temperature, then mixes the three components to match
// it. The temperature is a divisor and must not be 0.
cmmSpectrum_t cmmDaylightSpectrum(float temperature) {
    const float t = temperature / 1000;
    // Separate fits apply up to 7000 K and above. For 5000 K, t = 5 gives x = 0.1187 - 0.0369 +
    // 0.0198 + 0.2441, about 0.3457, and then y is about 0.3587.
    const float x = t <= 7 ? 2.9678f / (t * t) - 4.607f / (t * t * t) + 0.09911f / t + 0.244063f
                           : 1.9018f / (t * t) - 2.0064f / (t * t * t) + 0.24748f / t + 0.23704f;
    const float y = 2.87f * x - 3 * x * x - 0.275f;
    // m1 and m2 are the amounts of S1 and S2 to add to S0, with m as their common denominator. At
    // 5000 K m1 is about -1.04.
    const float m = 0.0241f + 0.2562f * x - 0.7341f * y;
    const float m1 = (5.9114f * y - 1.7703f * x - 1.3515f) / m;
    const float m2 = (0.03f - 31.4424f * x + 30.0717f * y) / m;
    cmmSpectrum_t spectrum;
    for (unsigned i = 0; i < kCmmSpectrumSamples; ++i) {
        spectrum[i] = static_cast<float>(kDaylight[0][i] + m1 * kDaylight[1][i] + m2 * kDaylight[2][i]);
    }
    return spectrum;
}

// `component` indexes the table unchecked, so it must be 0 to 2. With each row scaled to sum to 1,
// an illuminant of equal energy gives a flat reflector equal X, Y and Z.
cmmSpectrum_t cmmObserverRow(cmmObserver_t observer, unsigned component) {
    const auto& table = (observer == cmmObserver_t::Cie1964 ? kCie1964 : kCie1931)[component];
    const double sum = std::accumulate(std::begin(table), std::end(table), 0.0);
    cmmSpectrum_t row;
    std::ranges::transform(table, row.begin(), [sum](double value) { return static_cast<float>(value / sum); });
    return row;
}

cmmSpectralSetup_t::cmmSpectralSetup_t(const cmmSpectralParams_t& parameters) {
    // A temperature above 0 wins over `illuminant`, which is then ignored. The default temperature
    // is 5000, so a caller with its own illuminant must also set the temperature to 0 or less.
    const cmmSpectrum_t illuminant =
        parameters.temperature > 0 ? cmmDaylightSpectrum(parameters.temperature) : parameters.illuminant;
    const cmmSpectrum_t luminosity = cmmObserverRow(parameters.observer, 1);
    // Dividing by this total makes the weights for Y sum to 1. A perfect reflector, 127.5 in each
    // sample, thus gets Y = 127.5 however bright the illuminant is.
    const double total = std::inner_product(luminosity.begin(), luminosity.end(), illuminant.begin(), 0.0);
    for (unsigned c = 0; c < 3; ++c) {
        const cmmSpectrum_t row = cmmObserverRow(parameters.observer, c);
        // The peak is taken from the observer alone, not from the weights, so the illuminant does
        // not move it. Both observers have theirs at indices 22, 18 and 7, that is 600, 560 and
        // 450 nm.
        peaks[c] = static_cast<unsigned>(std::ranges::max_element(row) - row.begin());
        for (unsigned i = 0; i < kCmmSpectrumSamples; ++i) {
            weights[c][i] = double{row[i]} * illuminant[i] / total;
        }
    }
    cmmMatrix3_t spikesToXyz;
    for (unsigned c = 0; c < 3; ++c) {
        // Row c holds what a spike of height 1 at each of the three peaks adds to component c. The
        // inverse therefore gives the spike heights that produce a wanted XYZ.
        spikesToXyz[c] = {weights[c][peaks[0]], weights[c][peaks[1]], weights[c][peaks[2]]};
    }
    xyzToSpikes = cmmInvert(spikesToXyz);
}

void cmmSpectrumToXyz(const float* in, float* out, const cmmSpectralSetup_t& setup) {
    cmmVector3_t xyz;
    for (unsigned c = 0; c < 3; ++c) {
        // A spectrum with negative samples can give a negative sum, which is cut to 0. The results
        // wait in `xyz` because `out` may be the start of `in`, which is still needed for the next
        // component.
        xyz[c] = std::max(std::inner_product(setup.weights[c].begin(), setup.weights[c].end(), in, 0.0), 0.0);
    }
    cmmStore(xyz, out);
}

void cmmXyzToSpectrum(const float* in, float* out, const cmmSpectralSetup_t& setup) {
    // The heights must be computed before the fill, which would erase the input when converting in
    // place. They are not clamped, so a saturated colour can get negative samples or some above
    // 127.5. `out` needs room for all 36 samples.
    const cmmVector3_t spikes = cmmMultiply(setup.xyzToSpikes, cmmVector3(in));
    std::fill_n(out, kCmmSpectrumSamples, 0.0f);
    for (unsigned c = 0; c < 3; ++c) {
        out[setup.peaks[c]] = static_cast<float>(spikes[c]);
    }
}
