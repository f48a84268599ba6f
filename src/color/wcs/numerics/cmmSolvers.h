// Dense linear solvers. Fill matrix(), call factor() once, then solve any number of right-hand sides.
#pragma once

#include <span>
#include <vector>

#include "color/core/cmmArray.h"

// Square systems, by Crout's LU decomposition with scaled partial pivoting.
class cmmLuSolver_t {
public:
    explicit cmmLuSolver_t(unsigned order);

    // Indexed [row][column]. After factor() it holds the factors and may be filled again.
    cmmArrayDesc_t<double> matrix() { return {order_, order_, a_.data()}; }

    // Throws SingularMatrix for a row of zeros. A zero pivot counts as 1e-15.
    void factor();
    // Turns the right-hand side into the solution.
    void solve(std::span<double> values) const;

private:
    unsigned order_;
    std::vector<double> a_;
    std::vector<double> rowScales_;
    std::vector<unsigned> pivots_;
};

// Least squares by the Golub-Reinsch singular value decomposition, A = U diag(w) Vt.
class cmmSvdSolver_t {
public:
    // Throws Underdetermined for fewer rows than columns. Singular values below `tolerance` times the largest
    // become 0.
    cmmSvdSolver_t(size_t rows, unsigned columns, double tolerance = 1e-10);

    // Indexed [row][column]: A before factor(), U after it.
    cmmArrayDesc_t<double> matrix() { return {columns_, rows_, u_.data()}; }
    // Not negative and not sorted.
    std::span<const double> singularValues() const { return w_; }
    cmmArrayDesc_t<const double> rightVectors() const { return {columns_, columns_, v_.data()}; }

    // Throws NoConvergence.
    void factor();
    // The least-squares solution of smallest norm, for each channel of `b` into that channel of `x`. `b` has one
    // entry per row and `x` one per column.
    void solve(cmmArrayDesc_t<const float> b, cmmArrayDesc_t<float> x);

private:
    cmmArrayDesc_t<double> _v() { return {columns_, columns_, v_.data()}; }

    double _bidiagonalize();
    void _accumulateRight();
    void _accumulateLeft();
    void _settle(unsigned last, double norm);
    void _cancel(unsigned first, unsigned last, double norm);
    void _sweep(unsigned first, unsigned last);

    size_t rows_;
    unsigned columns_;
    double tolerance_;
    std::vector<double> u_;
    std::vector<double> v_;
    std::vector<double> w_;
    std::vector<double> work_;  // the superdiagonal while factoring, Ut b while solving
};
