/*
 * Multiplies samples by a matrix held row by row, reading 255 for a column that has no input. The
 * constructors copy coefficients or overwrite parts of the identity pattern, and invert3 turns the
 * mapping round in place. evaluate writes to scratch_, so one object cannot serve two threads at
 * once.
 */
#include "color/core/stages/cmmMatrix.h"

cmmMatrix::cmmMatrix(unsigned inputs, unsigned outputs, cmmInput_t coefficients)
    : cmmCloneable(inputs, outputs), columns_(inputs), coefficients_(size_t{inputs} * outputs), scratch_(outputs) {
    if (coefficients.empty()) {
        reset();
    } else {
        cmmRequire(coefficients.size() == coefficients_.size(), cmmStatus_t::BadArgument);
        std::ranges::copy(coefficients, coefficients_.begin());
    }
}

cmmMatrix::cmmMatrix(const cmmMatrix3_t& matrix) : cmmMatrix(3, 3) { _setLeft(matrix); }

cmmMatrix::cmmMatrix(const cmmMatrix3_t& matrix, const cmmVector3_t& offsets) : cmmMatrix(4, 3) {
    // The base was built with four columns; declaring three inputs makes evaluate feed the fourth
    // with 255, so an offset of 0.1 adds 25.5.
    setPorts(3, 3);
    _setLeft(matrix);
    _setColumn(3, offsets);
}

void cmmMatrix::_setColumn(unsigned column, const cmmVector3_t& values) {
    for (unsigned row = 0; row < 3; ++row) {
        at(row, column) = static_cast<float>(values[row]);
    }
}

void cmmMatrix::_setLeft(const cmmMatrix3_t& matrix) {
    for (unsigned row = 0; row < 3; ++row) {
        cmmStore(matrix[row], &at(row, 0));
    }
}

void cmmMatrix::invert3() {
    cmmRequire(outputs() == 3 && columns_ >= 3, cmmStatus_t::BadArgument);
    const cmmMatrix3_t inverse = cmmInvert({cmmVector3(&at(0, 0)), cmmVector3(&at(1, 0)), cmmVector3(&at(2, 0))});
    _setLeft(inverse);
    // The old offsets are still in place here. A scale of 2 with offset 0.1 turns into 0.5 with
    // -0.05.
    for (unsigned column = 3; column < columns_; ++column) {
        _setColumn(column, cmmMultiply(inverse, {-at(0, column), -at(1, column), -at(2, column)}));
    }
}

void cmmMatrix::evaluate(cmmInput_t in, cmmOutput_t out) {
    const size_t given = std::min<size_t>(in.size(), inputs());
    const size_t rows = std::min<size_t>(out.size(), outputs());
    const float* coefficient = coefficients_.data();
    for (size_t row = 0; row < rows; ++row, coefficient += columns_) {
        float sum = 0;
        for (size_t column = 0; column < columns_; ++column) {
            sum += (column < given ? in[column] : 255.0f) * coefficient[column];
        }
        scratch_[row] = sum;
    }
    // Copied only after the rows are summed, so out may be the same memory as in.
    for (size_t row = 0; row < rows; ++row) {
        out[row] = scratch_[row];
    }
}

void cmmMatrix::reset() {
    for (unsigned row = 0; row < outputs(); ++row) {
        for (unsigned column = 0; column < columns_; ++column) {
            // The ones end at the last output and last input: with four inputs and three outputs,
            // row 0 takes column 1.
            at(row, column) = column + outputs() == row + inputs() ? 1.0f : 0.0f;
        }
    }
}
