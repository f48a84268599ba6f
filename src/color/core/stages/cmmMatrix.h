#pragma once

#include <vector>

#include "color/core/cmmMatrix3.h"
#include "color/core/stages/cmmFunctor.h"

// output r = sum over c of at(r, c) x input c. Columns for which no input is given are offsets: they are
// multiplied by 255.
class cmmMatrix final : public cmmCloneable<cmmMatrix, cmmFunctor> {
public:
    // `coefficients` row by row, or none for the identity pattern.
    cmmMatrix(unsigned inputs, unsigned outputs, cmmInput_t coefficients = {});
    explicit cmmMatrix(const cmmMatrix3_t& matrix);
    // Three inputs and a column of offsets.
    cmmMatrix(const cmmMatrix3_t& matrix, const cmmVector3_t& offsets);

    unsigned columns() const { return columns_; }
    float& at(unsigned row, unsigned column) { return coefficients_[row * columns_ + column]; }
    float at(unsigned row, unsigned column) const { return coefficients_[row * columns_ + column]; }

    // Inverts a matrix of three rows and three or more columns, offsets included. Throws SingularMatrix, and then
    // changes nothing.
    void invert3();

    void evaluate(cmmInput_t in, cmmOutput_t out) override;
    void reset() override;

private:
    void _setColumn(unsigned column, const cmmVector3_t& values);
    void _setLeft(const cmmMatrix3_t& matrix);

    unsigned columns_;
    std::vector<float> coefficients_;
    std::vector<float> scratch_;
};
