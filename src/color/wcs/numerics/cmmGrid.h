#pragma once

#include "color/core/stages/cmmClut.h"

enum cmmGridMode_t : unsigned {
    // Multilinear interpolation between the table's points. Counts and clamping are those of cmmClut.
    CMM_GRID_LINEAR = 1,
    // The table holds the coefficients of one polynomial per output, and a grid size is its input's degree + 1.
    // Row a0 + g0 (a1 + g1 (a2 + ...)) belongs to x0^a0 x1^a1 ...; inputs are neither clamped nor scaled.
    CMM_GRID_POLYNOMIAL = 3,
};

// A look-up table with another way of evaluating. The table starts as the identity ramp unless one is given.
class cmmGrid final : public cmmCloneable<cmmGrid, cmmClut> {
public:
    // Throws BadArgument for another mode.
    cmmGrid(std::span<const unsigned> gridSizes, unsigned outputs, cmmGridMode_t mode, std::vector<float> table = {});

    void evaluate(cmmInput_t in, cmmOutput_t out) override;

private:
    void _evaluateLinear(cmmInput_t in, cmmOutput_t out);
    void _evaluatePolynomial(cmmInput_t in, cmmOutput_t out);

    cmmGridMode_t mode_;
    std::vector<float> terms_;     // scratch: the weights of a cell's corners, or the partial sums of a polynomial
    std::vector<size_t> corners_;  // scratch: the corners' places in the table
};

// A grid with `size` points along each of its inputs.
cmmGrid cmmGridCreate(unsigned inputs, unsigned outputs, unsigned size, cmmGridMode_t mode);

// Writes the table that brings the functor, whose outputs must be linear in its table and independent of each other,
// nearest to the samples in the least-squares sense. Throws Underdetermined for fewer samples than table rows,
// NoConvergence, and BadArgument when the arrays do not fit the functor.
void cmmTableFit(cmmClut& functor, cmmArrayDesc_t<const float> inputs, cmmArrayDesc_t<const float> outputs);
