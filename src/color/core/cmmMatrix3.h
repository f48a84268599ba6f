/*
 * Supplies the small matrix algebra that colour matrices need, as constexpr functions on plain
 * arrays. Products are built from row-by-vector dot products, and the inverse from cofactors,
 * which the determinant shares. Values are widened from float on the way in and narrowed on the
 * way out, so rounding to float happens only when a vector is stored.
 */
#pragma once

#include <array>
#include <cmath>

#include "color/core/cmmStatus.h"

// 3 x 3 algebra in double precision, for colour matrices. Rows first.
using cmmVector3_t = std::array<double, 3>;
using cmmMatrix3_t = std::array<cmmVector3_t, 3>;

constexpr double cmmDot(const cmmVector3_t& a, const cmmVector3_t& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

constexpr cmmVector3_t cmmCross(const cmmVector3_t& a, const cmmVector3_t& b) {
    return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}

constexpr cmmVector3_t cmmSubtract(const cmmVector3_t& a, const cmmVector3_t& b) {
    return {a[0] - b[0], a[1] - b[1], a[2] - b[2]};
}

constexpr cmmVector3_t cmmMultiply(const cmmMatrix3_t& m, const cmmVector3_t& v) {
    return {cmmDot(m[0], v), cmmDot(m[1], v), cmmDot(m[2], v)};
}

constexpr cmmMatrix3_t cmmTranspose(const cmmMatrix3_t& m) {
    return {{{m[0][0], m[1][0], m[2][0]}, {m[0][1], m[1][1], m[2][1]}, {m[0][2], m[1][2], m[2][2]}}};
}

// The matrix that applies `b`, then `a`.
constexpr cmmMatrix3_t cmmCompose(const cmmMatrix3_t& a, const cmmMatrix3_t& b) {
    // Row i of the product holds the dot products of row i of `a` with the columns of `b`. With
    // `b` transposed, its columns are rows, and cmmMultiply delivers such a row in one call.
    const cmmMatrix3_t columns = cmmTranspose(b);
    return {cmmMultiply(columns, a[0]), cmmMultiply(columns, a[1]), cmmMultiply(columns, a[2])};
}

// `m` with column c multiplied by factors[c].
constexpr cmmMatrix3_t cmmScaleColumns(const cmmMatrix3_t& m, const cmmVector3_t& factors) {
    // The diagonal matrix stands on the right, so the factors act on the input before `m` mixes
    // it; on the left it would scale rows.
    return cmmCompose(m, {{{factors[0], 0, 0}, {0, factors[1], 0}, {0, 0, factors[2]}}});
}

constexpr double cmmCofactor(const cmmMatrix3_t& m, unsigned row, unsigned column) {
    // Taking the next two indices cyclically builds the alternating sign into the product. For row
    // 0, column 1 the columns are 2 and 0, and their swapped order already negates the minor, so
    // callers must not add a sign.
    const unsigned r1 = (row + 1) % 3, r2 = (row + 2) % 3, c1 = (column + 1) % 3, c2 = (column + 2) % 3;
    return m[r1][c1] * m[r2][c2] - m[r1][c2] * m[r2][c1];
}

constexpr double cmmDeterminant(const cmmMatrix3_t& m) {
    return m[0][0] * cmmCofactor(m, 0, 0) + m[0][1] * cmmCofactor(m, 0, 1) + m[0][2] * cmmCofactor(m, 0, 2);
}

// Throws SingularMatrix when the determinant is below 1e-6 in magnitude.
constexpr cmmMatrix3_t cmmInvert(const cmmMatrix3_t& m) {
    const double determinant = cmmDeterminant(m);
    // Written as a negated test so that a NaN determinant, which fails both comparisons, is
    // refused as well.
    if (!(determinant >= 1e-6 || determinant <= -1e-6)) {
        throw cmmError(cmmStatus_t::SingularMatrix);
    }
    cmmMatrix3_t inverse{};
    for (unsigned row = 0; row < 3; ++row) {
        for (unsigned column = 0; column < 3; ++column) {
            // Row and column are swapped on purpose: the inverse is the transposed cofactor matrix
            // over the determinant. For a diagonal of 2, 4, 5 the determinant is 40 and the first
            // cofactor 20, which gives 0.5.
            inverse[row][column] = cmmCofactor(m, column, row) / determinant;
        }
    }
    return inverse;
}

constexpr cmmVector3_t cmmVector3(const float* values) { return {values[0], values[1], values[2]}; }

constexpr void cmmStore(const cmmVector3_t& vector, float* values) {
    for (unsigned i = 0; i < 3; ++i) {
        values[i] = static_cast<float>(vector[i]);
    }
}
