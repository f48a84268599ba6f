#pragma once

#include "color/core/stages/cmmCurve.h"
#include "color/core/stages/cmmPointMap.h"
#include "color/wcs/numerics/cmmGrid.h"

inline constexpr unsigned kCmmMaxModelColorants = 8;

// The Neugebauer model of a printer: colorant amounts to XYZ. The solid overprints are mixed by the colorants'
// effective coverages, which each colorant's own ramp gives separately for X, Y and Z.
class cmmNclrModel_t final : public cmmCloneable<cmmNclrModel_t, cmmFunctor> {
public:
    // From prepared samples of kCmmMaxModelColorants at most. Throws UnusableData for a ramp that changes and ends
    // where it began.
    explicit cmmNclrModel_t(const cmmPointMap& samples);

    void evaluate(cmmInput_t in, cmmOutput_t out) override;

private:
    std::vector<cmmCurve> coverage_;  // for X, Y and Z
    cmmGrid primaries_;
};

// Jab to the amounts of four or more colorants. Each colour is printed with the three that come nearest to it; the
// last colorant is never used.
cmmFunctorPtr cmmNclrModelInvert(cmmNclrModel_t model);
