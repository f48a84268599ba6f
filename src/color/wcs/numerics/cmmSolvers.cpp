/*
 * Solves square linear systems by LU decomposition and overdetermined ones, in the least-squares
 * sense, by singular value decomposition. With either solver the caller fills the matrix, factors
 * it once and may then solve for many right-hand sides; factoring overwrites the matrix with its
 * factors. The singular value path first reduces the matrix to two diagonals by reflections, then
 * unfolds those reflections into the outer factors, and finally rotates the remaining
 * superdiagonal away, one singular value at a time.
 */
#include "color/wcs/numerics/cmmSolvers.h"

#include "color/core/cmmStatus.h"

namespace {

constexpr double kSmallestPivot = 1e-15;
constexpr int kMaxSweeps = 29;

// Part of a row or a column of a matrix.
struct Line {
    // A view that owns nothing: the step is 1 along a row and the matrix width down a column. Its
    // const methods still write to the matrix.
    double* first;
    size_t step;
    size_t size;

    double& operator[](size_t index) const { return first[index * step]; }

    double dot(const Line& other) const {
        double sum = 0;
        for (size_t i = 0; i < size; ++i) {
            sum += (*this)[i] * other[i];
        }
        return sum;
    }

    void add(double factor, const Line& other) const {
        for (size_t i = 0; i < size; ++i) {
            (*this)[i] += factor * other[i];
        }
    }

    void scale(double factor) const {
        for (size_t i = 0; i < size; ++i) {
            (*this)[i] *= factor;
        }
    }
};

// From an element to the lower and to the right edge.
Line down(cmmArrayDesc_t<double> matrix, size_t row, size_t column) {
    return {&matrix[row][column], matrix.channels, matrix.count - row};
}

Line right(cmmArrayDesc_t<double> matrix, size_t row, size_t column) {
    return {&matrix[row][column], 1, matrix.channels - column};
}

// Replaces `line` by the Householder vector that reflects it onto its first axis, applies that reflection to the
// `others` lines that follow it at `distance`, and returns the one value that is left of the line.
double reflect(const Line& line, size_t others, size_t distance) {
    // Dividing by the sum of magnitudes keeps the squares below from overflowing or vanishing.
    double scale = 0;
    for (size_t i = 0; i < line.size; ++i) {
        scale += std::abs(line[i]);
    }
    // A line of zeros needs no reflection. The returned 0 later tells the accumulating steps to
    // skip it.
    if (scale == 0) {
        return 0;
    }
    for (size_t i = 0; i < line.size; ++i) {
        line[i] /= scale;
    }
    const double squares = line.dot(line);
    const double head = line[0] >= 0 ? -std::sqrt(squares) : std::sqrt(squares);
    // Minus half the squared length of the finished vector. After scaling back, it equals the
    // vector's first element times the returned value, which is how the accumulating steps recover
    // it: 8 * -5 = -40 for the vector 8, 4.
    const double divisor = line[0] * head - squares;
    line[0] -= head;
    for (size_t i = 1; i <= others; ++i) {
        const Line other{line.first + i * distance, line.step, line.size};
        other.add(line.dot(other) / divisor, line);
    }
    line.scale(scale);
    return scale * head;
}

void rotateColumns(cmmArrayDesc_t<double> matrix, size_t first, size_t second, double cosine, double sine) {
    for (size_t row = 0; row < matrix.count; ++row) {
        const double y = matrix[row][first];
        const double z = matrix[row][second];
        matrix[row][first] = y * cosine + z * sine;
        matrix[row][second] = z * cosine - y * sine;
    }
}

// True when the value is lost in rounding beside the norm; with a norm of 0 only 0 qualifies.
bool negligible(double value, double norm) { return std::abs(value) + norm == norm; }

}  // namespace

cmmLuSolver_t::cmmLuSolver_t(unsigned order)
    : order_(order), a_(size_t{order} * order), rowScales_(order), pivots_(order) {}

void cmmLuSolver_t::factor() {
    const cmmArrayDesc_t<double> a = matrix();
    for (unsigned i = 0; i < order_; ++i) {
        const double largest = std::abs(std::ranges::max(a[i], {}, [](double value) { return std::abs(value); }));
        cmmRequire(largest != 0, cmmStatus_t::SingularMatrix);
        // Pivots are compared relative to their row's largest element, so multiplying a row by a
        // constant does not change the choice.
        rowScales_[i] = 1 / largest;
    }
    for (unsigned j = 0; j < order_; ++j) {
        unsigned pivot = j;
        double best = 0;
        // Rows above the diagonal yield the upper factor; the others are candidates for the pivot.
        // For rows 1, 2 and 3, 4 the merits are 0.5 and 0.75, so the second row moves up, the
        // multiplier is 1/3 and the last pivot is 2 - 4/3 = 2/3.
        for (unsigned i = 0; i < order_; ++i) {
            for (unsigned k = 0; k < std::min(i, j); ++k) {
                a[i][j] -= a[i][k] * a[k][j];
            }
            if (const double merit = rowScales_[i] * std::abs(a[i][j]); i >= j && merit >= best) {
                best = merit;
                pivot = i;
            }
        }
        if (pivot != j) {
            std::ranges::swap_ranges(a[pivot], a[j]);
            // The other half of the swap is not needed, as row j takes no further part in the
            // choice.
            rowScales_[pivot] = rowScales_[j];
        }
        pivots_[j] = pivot;
        // Keeps the divisions here and in solve() defined, so only a row of zeros is reported as
        // singular.
        if (a[j][j] == 0) {
            a[j][j] = kSmallestPivot;
        }
        for (unsigned i = j + 1; i < order_; ++i) {
            a[i][j] /= a[j][j];
        }
    }
}

void cmmLuSolver_t::solve(std::span<double> values) const {
    const cmmArrayDesc_t<const double> a{order_, order_, a_.data()};
    for (unsigned i = 0; i < order_; ++i) {
        // Repeats the row swaps in the order in which they were made. A later swap touches only
        // places from its own index on, so the values already substituted stay put.
        std::swap(values[i], values[pivots_[i]]);
        for (unsigned k = 0; k < i; ++k) {
            values[i] -= a[i][k] * values[k];
        }
    }
    for (unsigned i = order_; i-- > 0;) {
        for (unsigned k = i + 1; k < order_; ++k) {
            values[i] -= a[i][k] * values[k];
        }
        values[i] /= a[i][i];
    }
}

cmmSvdSolver_t::cmmSvdSolver_t(size_t rows, unsigned columns, double tolerance)
    : rows_(rows), columns_(columns), tolerance_(tolerance) {
    cmmRequire(rows >= columns, cmmStatus_t::Underdetermined);
    u_.resize(rows * columns);
    v_.resize(size_t{columns} * columns);
    w_.resize(columns);
    work_.resize(columns);
}

void cmmSvdSolver_t::factor() {
    // NaN and infinity would spread through every reflection and never become negligible.
    cmmRequire(std::ranges::all_of(u_, [](double value) { return std::isfinite(value); }), cmmStatus_t::NoConvergence);
    const double norm = _bidiagonalize();
    // The right factor must come first: it reads the row reflections that the left one clears from
    // the matrix.
    _accumulateRight();
    _accumulateLeft();
    double largest = 0;
    // Runs from the last value to the first, because each settled value splits off the lower end
    // of the matrix.
    for (unsigned k = columns_; k-- > 0;) {
        _settle(k, norm);
        largest = std::max(largest, w_[k]);
    }
    std::ranges::replace_if(
        w_, [&](double value) { return value < largest * tolerance_; }, 0.0);
}

// Leaves the diagonal in w_, the superdiagonal in work_ and the reflections in u_. Returns the size against which
// an element counts as negligible.
double cmmSvdSolver_t::_bidiagonalize() {
    double norm = 0;
    for (unsigned i = 0; i < columns_; ++i) {
        // The 0 in front has no superdiagonal element behind it and keeps _accumulateRight from
        // reaching for row -1.
        work_[i] = i == 0 ? 0 : reflect(right(matrix(), i - 1, i), rows_ - i, columns_);
        w_[i] = reflect(down(matrix(), i, i), columns_ - i - 1, 1);
        norm = std::max(norm, std::abs(w_[i]) + std::abs(work_[i]));
    }
    return norm;
}

void cmmSvdSolver_t::_accumulateRight() {
    const cmmArrayDesc_t<double> v = _v();
    std::ranges::fill(v_, 0.0);
    for (unsigned i = columns_; i-- > 0;) {
        v[i][i] = 1;
        if (work_[i] == 0) {
            continue;
        }
        const Line reflection = right(matrix(), i - 1, i);
        // Going backwards, everything outside the lower right part is still the identity, so
        // columns from i on suffice.
        for (unsigned j = i; j < columns_; ++j) {
            const Line column = down(v, i, j);
            column.add(reflection.dot(column) / reflection[0] / work_[i], reflection);
        }
    }
}

void cmmSvdSolver_t::_accumulateLeft() {
    const cmmArrayDesc_t<double> u = matrix();
    for (unsigned i = columns_; i-- > 0;) {
        const Line reflection = down(u, i, i);
        for (unsigned j = i + 1; j < columns_; ++j) {
            u[i][j] = 0;
            if (w_[i] != 0) {
                const Line column = down(u, i, j);
                column.add(reflection.dot(column) / reflection[0] / w_[i], reflection);
            }
        }
        // Turns the stored vector into the first column of its reflection. For 8, 4 and the value
        // -5 this gives -1.6 + 1 and -0.8, that is -0.6, -0.8, and -5 times that is the original
        // 3, 4. A zero value leaves a unit vector.
        reflection.scale(w_[i] != 0 ? 1 / w_[i] : 0);
        reflection[0] += 1;
    }
}

// Iterates until the singular value `last` stands alone.
void cmmSvdSolver_t::_settle(unsigned last, double norm) {
    for (int sweep = 0;; ++sweep) {
        unsigned first = last;
        // Walks up to where the matrix falls apart: at a negligible superdiagonal element, or
        // below a negligible diagonal one once its neighbour is cancelled.
        for (; first > 0 && !negligible(work_[first], norm); --first) {
            if (negligible(w_[first - 1], norm)) {
                _cancel(first, last, norm);
                break;
            }
        }
        if (first == last) {
            break;
        }
        cmmRequire(sweep < kMaxSweeps, cmmStatus_t::NoConvergence);
        _sweep(first, last);
    }
    if (w_[last] < 0) {
        w_[last] = -w_[last];
        // Flipping the sign of the matching right column keeps the product of the factors
        // unchanged.
        down(_v(), 0, last).scale(-1);
    }
}

// The diagonal is zero before `first`: chases the superdiagonal element beside it out of the matrix.
void cmmSvdSolver_t::_cancel(unsigned first, unsigned last, double norm) {
    double cosine = 0;
    double sine = 1;
    for (unsigned i = first; i <= last; ++i) {
        const double bulge = sine * work_[i];
        work_[i] *= cosine;
        if (negligible(bulge, norm)) {
            break;
        }
        const double length = std::hypot(bulge, w_[i]);
        cosine = w_[i] / length;
        sine = -bulge / length;
        w_[i] = length;
        rotateColumns(matrix(), first - 1, i, cosine, sine);
    }
}

// One QR step on the block first..last, shifted by an eigenvalue of its lowest 2 x 2 minor.
void cmmSvdSolver_t::_sweep(unsigned first, unsigned last) {
    double x = w_[first];
    double y = w_[last - 1];
    double z = w_[last];
    double g = work_[last - 1];
    double h = work_[last];
    double f = ((y - z) * (y + z) + (g - h) * (g + h)) / (2 * h * y);
    // Taking the sign of f for the root makes both terms add up, so the divisor is at least 1 in
    // size.
    f = ((x - z) * (x + z) + h * (y / (f + std::copysign(std::hypot(f, 1.0), f)) - h)) / x;

    double c = 1;
    double s = 1;
    for (unsigned j = first; j < last; ++j) {
        h = s * work_[j + 1];
        g = c * work_[j + 1];
        work_[j] = std::hypot(f, h);
        c = f / work_[j];
        s = h / work_[j];
        rotateColumns(_v(), j, j + 1, c, s);
        f = x * c + g * s;
        g = g * c - x * s;
        h = w_[j + 1] * s;
        y = w_[j + 1] * c;
        w_[j] = std::hypot(f, h);
        // When both parts are 0 any rotation will do, so the previous one stays in use.
        if (w_[j] != 0) {
            c = f / w_[j];
            s = h / w_[j];
        }
        rotateColumns(matrix(), j, j + 1, c, s);
        f = c * g + s * y;
        x = c * y - s * g;
    }
    // The loop's first pass wrote a length here, but the block has no superdiagonal element at its
    // start.
    work_[first] = 0;
    work_[last] = f;
    w_[last] = x;
}

void cmmSvdSolver_t::solve(cmmArrayDesc_t<const float> b, cmmArrayDesc_t<float> x) {
    const cmmArrayDesc_t<double> u = matrix();
    for (unsigned channel = 0; channel < b.channels; ++channel) {
        for (unsigned j = 0; j < columns_; ++j) {
            double sum = 0;
            for (size_t i = 0; i < rows_; ++i) {
                sum += b[i][channel] * u[i][j];
            }
            // A direction whose singular value was zeroed contributes nothing, which selects the
            // smallest of the equally good solutions. work_ is free for this, as factor() has
            // finished with the superdiagonal.
            work_[j] = w_[j] != 0 ? sum / w_[j] : 0;
        }
        for (unsigned j = 0; j < columns_; ++j) {
            x[j][channel] = static_cast<float>(right(_v(), j, 0).dot({work_.data(), 1, columns_}));
        }
    }
}
