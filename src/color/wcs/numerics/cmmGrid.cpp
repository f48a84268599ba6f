/*
 * Evaluates a table either as a multilinear interpolation or as polynomial coefficients, and fits
 * such a table to samples. The mode given at construction sizes the scratch vectors and picks the
 * path through them; evaluating writes to that scratch, so two threads must not evaluate one grid
 * at the same time. The fit reaches the functor through its evaluation and its table alone: it
 * probes one table row after another to build a matrix, then solves for the whole table.
 */
#include "color/wcs/numerics/cmmGrid.h"

#include "color/core/cmmStatus.h"
#include "color/wcs/numerics/cmmSolvers.h"

namespace {

constexpr unsigned kMaxInputs = 16;

}  // namespace

cmmGrid::cmmGrid(std::span<const unsigned> gridSizes, unsigned outputs, cmmGridMode_t mode, std::vector<float> table)
    : cmmCloneable(gridSizes, outputs, std::move(table)), mode_(mode) {
    cmmRequire((mode == CMM_GRID_LINEAR || mode == CMM_GRID_POLYNOMIAL) && inputs() <= kMaxInputs,
               cmmStatus_t::BadArgument);
    if (mode == CMM_GRID_LINEAR) {
        terms_.resize(size_t{1} << inputs());
        corners_.resize(terms_.size());
    } else {
        terms_.resize(this->table().samples().size());
    }
}

void cmmGrid::evaluate(cmmInput_t in, cmmOutput_t out) {
    if (mode_ == CMM_GRID_LINEAR) {
        _evaluateLinear(in, out);
    } else {
        _evaluatePolynomial(in, out);
    }
}

// Every input that lies between two grid points splits each corner found so far in two.
void cmmGrid::_evaluateLinear(cmmInput_t in, cmmOutput_t out) {
    corners_[0] = locate(in);
    terms_[0] = 1;
    size_t count = 1;
    for (const Position& position : positions()) {
        if (position.fraction == 0) {
            continue;
        }
        // The upper half is written first because both halves need the old weight. Fractions 0.25
        // and 0.5 turn the weight 1 into 0.75, 0.25 and then into 0.375, 0.125, 0.375, 0.125.
        for (size_t i = 0; i < count; ++i) {
            corners_[count + i] = corners_[i] + position.step;
            terms_[count + i] = terms_[i] * position.fraction;
            terms_[i] *= 1 - position.fraction;
        }
        count *= 2;
    }
    const float* values = table().data;
    for (size_t c = 0; c < std::min<size_t>(out.size(), outputs()); ++c) {
        float sum = 0;
        for (size_t i = 0; i < count; ++i) {
            sum += terms_[i] * values[corners_[i] + c];
        }
        out[c] = sum;
    }
}

// Horner's rule for one input at a time turns the coefficients into those of a polynomial in the remaining inputs.
void cmmGrid::_evaluatePolynomial(cmmInput_t in, cmmOutput_t out) {
    cmmArrayDesc_t<float> from = table();
    for (unsigned i = 0; i < inputs(); ++i) {
        const unsigned powers = gridSizes()[i];
        // From the second input on, both arrays lie in terms_. This works because a row is written
        // after its own sources were read, and later rows read only from places further on.
        const cmmArrayDesc_t<float> to{outputs(), from.count / powers, terms_.data()};
        for (size_t row = 0; row < to.count; ++row) {
            for (unsigned c = 0; c < outputs(); ++c) {
                float sum = 0;
                for (unsigned power = powers; power-- > 0;) {
                    // Coefficients 1, 2, 3 at an input of 2 give 3, then 2 * 3 + 2 = 8, then 2 * 8
                    // + 1 = 17.
                    sum = in[i] * sum + from[row * powers + power][c];
                }
                to[row][c] = sum;
            }
        }
        from = to;
    }
    std::copy_n(terms_.begin(), std::min<size_t>(out.size(), outputs()), out.begin());
}

cmmGrid cmmGridCreate(unsigned inputs, unsigned outputs, unsigned size, cmmGridMode_t mode) {
    return {std::vector<unsigned>(inputs, size), outputs, mode};
}

// The functor itself yields the design matrix: with a single 1 in its table it evaluates one basis function.
void cmmTableFit(cmmClut& functor, cmmArrayDesc_t<const float> inputs, cmmArrayDesc_t<const float> outputs) {
    cmmRequire(
        inputs.channels == functor.inputs() && outputs.channels == functor.outputs() && inputs.count == outputs.count,
        cmmStatus_t::BadArgument);
    const cmmArrayDesc_t<float> table = functor.table();
    cmmSvdSolver_t solver(inputs.count, static_cast<unsigned>(table.count));
    // The old table is lost from here on, even if the solver throws later.
    std::ranges::fill(table.samples(), 0.0f);
    for (size_t row = 0; row < table.count; ++row) {
        table[row][0] = 1;
        for (size_t sample = 0; sample < inputs.count; ++sample) {
            float basis = 0;
            // The first output speaks for all of them, so one factorisation serves every output
            // channel.
            functor.evaluate(inputs[sample], {&basis, 1});
            solver.matrix()[sample][row] = basis;
        }
        table[row][0] = 0;
    }
    solver.factor();
    solver.solve(outputs, table);
}
