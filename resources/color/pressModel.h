#pragma once

#include <string>

#include "color/core/spaces/cmmKernels.h"
#include "color/core/stages/cmmClut.h"

// A four-colour press, fitted to its characterisation data. Inks and colours are on the module's 0..255 scale;
// colours are Lab relative to the paper, which is exactly white.
class pressModel {
public:
    using Inks = std::array<float, 4>;
    using Lab = std::array<float, 3>;

    static constexpr unsigned kGridSize = 17;

    // Reads a CGATS table whose rows are: number, C, M, Y and K in percent, X, Y, Z, and anything further.
    explicit pressModel(const std::string& path);

    const cmmXyz_t& paper() const { return paper_; }
    Lab print(const Inks& inks);
    // The inks that come nearest to a colour within the press's ink limit, with black for what is dark and neutral.
    Inks separate(const Lab& color);

private:
    using Residuals = std::array<double, 5>;

    Residuals _residuals(const Inks& inks, const Lab& target, float black);

    cmmXyz_t paper_;
    cmmClut table_;
};
