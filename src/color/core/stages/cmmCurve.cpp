/*
 * Evaluates one-dimensional curves per channel, forward or inverse, from a shared float table:
 * evenly spaced samples, gamma parameters, or points joined by Bezier segments, cubic splines or
 * Taylor polynomials. Point kinds need their handles or second derivatives worked out from the
 * points before evaluation, while the sampled and gamma kinds are digested on the first value()
 * after a table access. Writable access to the table marks the digests stale. value() then picks
 * the evaluator by kind, and evaluate() runs it channel by channel.
 */
#include "color/core/stages/cmmCurve.h"

#include <array>

#include "color/core/cmmStatus.h"

namespace {

using Kind = cmmCurveKind_t;

constexpr unsigned kIncoming = 2;  // Bezier: the groups of the handles' x; their y follows
constexpr unsigned kOutgoing = 4;
constexpr unsigned kSecondDerivative = 2;
// Counts floats over all rows, groups and channels, and also bounds the order, so order + 1 cannot
// wrap.
constexpr double kMaxTableSize = 1 << 24;

struct Point {
    double x, y;

    Point operator+(Point other) const { return {x + other.x, y + other.y}; }
    Point operator-(Point other) const { return {x - other.x, y - other.y}; }
    Point operator*(double factor) const { return {x * factor, y * factor}; }
    double squaredLength() const { return x * x + y * y; }
};

unsigned groupCount(Kind kind, unsigned order) {
    if (kind >= Kind::Spline) {
        cmmRequire(order > 0 && order < kMaxTableSize, cmmStatus_t::BadArgument);
        return order + 1;
    }
    return kind >= Kind::CubicSpline ? 3 : kind >= Kind::Bezier ? 6 : 1;
}

// Shortens `handle`, which is relative to `point`, so that it stays within minX..maxX and 0..255.
Point confineHandle(Point point, Point handle, double minX, double maxX) {
    const auto confine = [&handle](double start, double reach, double low, double high) {
        const double end = start + reach;
        // Scaling the whole handle keeps its direction. From y = 200 a handle of y = 110 would end
        // at 310, so both coordinates are multiplied by 55 / 110 = 0.5. The y pass starts from
        // what the x pass left.
        if (reach != 0 && (end < low || end > high)) {
            handle = handle * (((end < low ? low : high) - start) / reach);
        }
    };
    confine(point.x, handle.x, minX, maxX);
    confine(point.y, handle.y, 0, 255);
    return handle;
}

// The y at which a cubic segment, rising in x, passes `x`.
double bisectBezier(std::array<Point, 4> p, double x) {
    constexpr double kTolerance = 0.008;
    constexpr int kMaxSteps = 64;
    Point middle{};
    for (int step = 0; step < kMaxSteps; ++step) {
        // The curve's point at parameter 0.5. Each step splits the segment there and keeps the
        // half that contains x, so the ends close in on the answer.
        middle = (p[0] + p[1] * 3 + p[2] * 3 + p[3]) * 0.125;
        if (middle.x > x) {
            p = {p[0], (p[0] + p[1]) * 0.5, (p[0] + p[1] * 2 + p[2]) * 0.25, middle};
        } else {
            p = {middle, (p[1] + p[2] * 2 + p[3]) * 0.25, (p[2] + p[3]) * 0.5, p[3]};
        }
        // Written as a negation so that a NaN also ends the loop.
        if (!(std::abs(p[3].y - p[0].y) > kTolerance)) {
            break;
        }
    }
    return middle.y;
}

double quotientOr(double dividend, double divisor, double fallback) {
    return divisor != 0 ? dividend / divisor : fallback;
}

}  // namespace

cmmCurve::cmmCurve(unsigned channels, size_t rows, Kind kind, unsigned order)
    : cmmCloneable(channels, channels), kind_(kind), rows_(rows), groups_(groupCount(kind, order)) {
    // Multiplied as double because the integer product could wrap and pass. Counting at least one
    // row keeps the channel count bounded for a curve without rows.
    cmmRequire(static_cast<double>(std::max<size_t>(rows, 1)) * groups_ * channels <= kMaxTableSize,
               cmmStatus_t::BadArgument);
    table_.resize(rows * groups_ * channels);
    digests_.resize(channels);
    reset();
}

cmmCurve::cmmCurve(Kind kind, cmmInput_t rows) : cmmCurve(1, rows.size(), kind) {
    // A flat list of rows fills the table only where a row is one value, so kinds with several
    // groups per row are refused.
    cmmRequire(!passesThroughPoints(), cmmStatus_t::BadArgument);
    std::ranges::copy(rows, table_.begin());
}

cmmArrayDesc_t<float> cmmCurve::table() {
    // The caller may write through the result, so the digests count as stale from here. A
    // descriptor kept across a later value() does not mark them again: fetch a new one before
    // writing.
    digested_ = false;
    return {groups_ * inputs(), rows_, table_.data()};
}

void cmmCurve::reset() {
    // At least 1, so a single row becomes 0 and not 0 / 0. Five rows become 0, 63.75, 127.5,
    // 191.25 and 255.
    const auto last = static_cast<float>(std::max<size_t>(rows_, 2) - 1);
    for (size_t row = 0; row < rows_; ++row) {
        std::ranges::fill(table()[row], 255.0f * static_cast<float>(row) / last);
    }
    prepare();
}

void cmmCurve::prepare() {
    // The helpers below compute rows_ - 1, which would wrap without rows.
    if (!passesThroughPoints() || rows_ == 0) {
        return;
    }
    for (unsigned channel = 0; channel < inputs(); ++channel) {
        if (kind_ <= Kind::InversBezier) {
            _prepareBezier(channel);
        } else if (groups_ > kSecondDerivative) {
            _prepareSpline(channel);
        }
    }
}

void cmmCurve::invert() {
    // Partners are an even value and the odd one after it, so flipping the lowest bit switches
    // between them. New kinds must be added in such pairs.
    kind_ = static_cast<Kind>(static_cast<unsigned>(kind_) ^ 1);
    // A Bezier's handles serve both directions, but second derivatives belong to one.
    if (kind_ >= Kind::CubicSpline) {
        prepare();
    }
}

void cmmCurve::_prepareBezier(unsigned channel) {
    const auto point = [&](size_t row) { return Point{_read(row, kX, channel), _read(row, kY, channel)}; };
    const auto setHandle = [&](size_t row, unsigned group, Point handle) {
        at(row, group, channel) = static_cast<float>(handle.x);
        at(row, group + 1, channel) = static_cast<float>(handle.y);
    };
    const size_t last = rows_ - 1;
    for (const unsigned group : {kIncoming, kOutgoing}) {
        setHandle(0, group, point(0));
        setHandle(last, group, {255, point(last).y});
    }
    for (size_t row = 1; row < last; ++row) {
        const Point here = point(row);
        Point incoming = (point(row - 1) - here) * (1.0 / 3);
        Point outgoing = (point(row + 1) - here) * (1.0 / 3);
        // Both handles move together until the point lies between them, which makes the joint smooth.
        const double total = incoming.squaredLength() + outgoing.squaredLength();
        // Zero only when all three points coincide; the handles are then zero already.
        if (total > 0) {
            // Leaves both handles on one line through the point, parallel to the line joining its
            // neighbours. Handles (-10, 0) and (16, 12) have squared lengths 100 and 400, so the
            // weight is 0.2 and they become (-5.2, -2.4) and (20.8, 9.6).
            const Point shift = incoming + (outgoing - incoming) * (incoming.squaredLength() / total);
            incoming = incoming - shift;
            outgoing = outgoing - shift;
        }
        // Neither handle may pass the neighbouring point in x. Between interior points that rise
        // in x, this stops a segment from turning back, which bisectBezier() relies on.
        setHandle(row, kIncoming, here + confineHandle(here, incoming, point(row - 1).x, HUGE_VAL));
        setHandle(row, kOutgoing, here + confineHandle(here, outgoing, -HUGE_VAL, point(row + 1).x));
    }
}

// The second derivatives of the natural cubic spline, by one tridiagonal sweep.
void cmmCurve::_prepareSpline(unsigned channel) {
    // An inverse kind fits x as a function of y, so the two columns swap roles.
    const auto x = [&](size_t row) -> double { return _read(row, _isInverse() ? kY : kX, channel); };
    const auto y = [&](size_t row) -> double { return _read(row, _isInverse() ? kX : kY, channel); };
    std::vector<double> factor(rows_);
    std::vector<double> term(rows_);
    for (size_t i = 1; i + 1 < rows_; ++i) {
        const double before = x(i) - x(i - 1);
        const double after = x(i + 1) - x(i);
        // Covers repeated x as well as a change of direction. Factor and term stay 0, which makes
        // the second derivative 0 here and separates the two sides. Steadily falling x gives a
        // positive product and is fitted normally.
        if (before * after <= 0) {
            continue;  // the curve has a step here: each side ends naturally
        }
        const double share = before / (before + after);
        const double pivot = share * factor[i - 1] + 2;
        // Change of slope across the point. For (0, 0), (100, 100), (200, 0) it is -1 - 1 = -2;
        // with share 0.5 and pivot 2 the term is 6 x -2 / 200 / 2 = -0.03.
        const double bend = (y(i + 1) - y(i)) / after - (y(i) - y(i - 1)) / before;
        factor[i] = (share - 1) / pivot;
        term[i] = (6 * bend / (before + after) - share * term[i - 1]) / pivot;
    }
    double derivative = 0;
    // Back substitution from the last row. Both end rows have factor and term 0, hence a second
    // derivative of 0.
    for (size_t i = rows_; i-- > 0;) {
        derivative = factor[i] * derivative + term[i];
        at(i, kSecondDerivative, channel) = static_cast<float>(derivative);
    }
}

void cmmCurve::_indexIntervals(unsigned channel, Digest& digest) const {
    for (size_t row = 1; row < rows_; ++row) {
        // A falling sample or a NaN leaves the index empty, and _inverseLinear() then bisects the
        // whole moving range.
        if (!(at(row, 0, channel) >= at(row - 1, 0, channel))) {
            return;
        }
    }
    size_t row = digest.firstMoving;
    for (unsigned level = 0; level <= 255; ++level) {
        // Stops one short of lastMoving, so the row found always has a successor to interpolate
        // towards. Samples 0, 100, 200, 255 give row 0 for levels 0..99, row 1 for 100..199 and
        // row 2 from 200 up.
        while (row + 1 < digest.lastMoving && at(row + 1, 0, channel) <= static_cast<float>(level)) {
            ++row;
        }
        digest.intervals.push_back(static_cast<uint32_t>(row));
    }
}

void cmmCurve::_digest() {
    for (unsigned channel = 0; channel < inputs(); ++channel) {
        Digest digest;
        const auto row = [&](size_t index) { return _read(index, 0, channel); };
        if (kind_ == Kind::InversLinear) {
            digest.lastMoving = rows_ - 1;
            // Samples 0, 0, 0, 128, 255, 255 give firstMoving 2 and lastMoving 4. If all are equal
            // the two cross, which marks a constant.
            while (digest.firstMoving + 1 < rows_ && row(digest.firstMoving + 1) == row(0)) {
                ++digest.firstMoving;
            }
            while (digest.lastMoving > 0 && row(digest.lastMoving - 1) == row(rows_ - 1)) {
                --digest.lastMoving;
            }
            _indexIntervals(channel, digest);
        } else if (kind_ == Kind::Gamma || kind_ == Kind::InversGamma) {
            double* const parameters[] = {&digest.g, &digest.a, &digest.b, &digest.c, &digest.d, &digest.e, &digest.f};
            // Parameters without a row keep the defaults of Digest, and rows past the seventh are
            // ignored.
            for (size_t i = 0; i < std::min(rows_, std::size(parameters)); ++i) {
                *parameters[i] = row(i) / 255.0;
            }
            if (rows_ == 3 || rows_ == 4) {
                // No row supplies d here, so the branches meet where ax + b reaches 0: a = 0.5 and
                // b = -0.1 give d = 0.2.
                digest.d = quotientOr(-digest.b, digest.a, 0);
            }
        }
        digests_[channel] = std::move(digest);
    }
    digested_ = true;
}

float cmmCurve::value(unsigned channel, float input) {
    // Also protects the evaluators, which use rows_ - 1.
    if (rows_ == 0) {
        return input;
    }
    if (!digested_) {
        _digest();
    }
    switch (kind_) {
        case Kind::Linear: return _linear(channel, input);
        case Kind::InversLinear: return _inverseLinear(channel, input);
        case Kind::Gamma: return _gamma(channel, input);
        case Kind::InversGamma: return _inverseGamma(channel, input);
        default: return _throughPoints(channel, input);
    }
}

void cmmCurve::evaluate(cmmInput_t in, cmmOutput_t out) {
    // Outputs beyond the smallest of the three counts are left untouched.
    const size_t channels = std::min({in.size(), out.size(), size_t{inputs()}});
    for (unsigned channel = 0; channel < channels; ++channel) {
        out[channel] = value(channel, in[channel]);
    }
}

float cmmCurve::_linear(unsigned channel, float input) const {
    const size_t stride = inputs();
    // Position in rows: with six rows, input 127.5 gives 2.5, halfway between rows 2 and 3.
    const float place = static_cast<float>(rows_ - 1) * cmmClampLevel(input) / 255.0f;
    const auto row = static_cast<size_t>(static_cast<int32_t>(place));
    // The last row has no successor to read; a single row always ends here.
    if (row >= rows_ - 1) {
        return table_[(rows_ - 1) * stride + channel];
    }
    const float* sample = &table_[row * stride + channel];
    return sample[0] + (sample[stride] - sample[0]) * (place - static_cast<float>(row));
}

float cmmCurve::_inverseLinear(unsigned channel, float input) const {
    size_t low = digests_[channel].firstMoving;
    size_t high = digests_[channel].lastMoving;
    if (low >= high) {
        return 0;  // a constant has no inverse
    }
    const size_t stride = inputs();
    const float* samples = &table_[channel];
    // Negating both samples and input lets a falling curve be searched as a rising one.
    const float sign = samples[high * stride] > samples[low * stride] ? 1.0f : -1.0f;
    const float target = sign * input;
    if (const std::vector<uint32_t>& intervals = digests_[channel].intervals; !intervals.empty()) {
        const auto level = static_cast<unsigned>(cmmClampLevel(input));
        // Narrows the search to the rows between two whole levels. With samples 0, 100, 200, 255,
        // input 150 gives rows 1 and 2 at once, fraction 0.5 and the result 1.5 x 255 / 3 = 127.5.
        low = input >= 0 ? intervals[level] : low;
        high = level < 255 ? intervals[level + 1] + 1 : high;
    }
    while (high - low > 1) {
        const size_t middle = (low + high) / 2;
        const bool beyond = sign * samples[middle * stride] > target;
        high = beyond ? middle : high;
        low = beyond ? low : middle;
    }
    const double a = sign * samples[low * stride];
    const double b = sign * samples[high * stride];
    // Inputs outside the samples stick to the nearer end, and a < b rules out a division by zero.
    const double fraction = target > a && a < b ? std::min((target - a) / (b - a), 1.0) : 0.0;
    return static_cast<float>((static_cast<double>(low) + fraction) * 255.0 / static_cast<double>(rows_ - 1));
}

float cmmCurve::_gamma(unsigned channel, float input) const {
    const Digest& p = digests_[channel];
    const double x = input / 255.0;
    // The base is held at 0 or more because pow() of a negative base with a fractional exponent is
    // NaN.
    return static_cast<float>(255 * (x >= p.d ? std::pow(std::max(p.a * x + p.b, 0.0), p.g) + p.e : p.c * x + p.f));
}

// Where a branch is flat, the answer is the point at which the branches meet.
float cmmCurve::_inverseGamma(unsigned channel, float input) const {
    const Digest& p = digests_[channel];
    const double y = input / 255.0;
    // The lower branch's value at d decides which branch to undo.
    if (y < p.c * p.d + p.f) {
        return static_cast<float>(255 * quotientOr(y - p.f, p.c, p.d));
    }
    const double x = p.g == 0 ? p.d : quotientOr(std::pow(std::max(y - p.e, 0.0), 1 / p.g) - p.b, p.a, p.d);
    return static_cast<float>(255 * x);
}

// The inverse kinds read the same points with x and y exchanged, and mirrored when y falls.
float cmmCurve::_throughPoints(unsigned channel, float input) const {
    const unsigned from = _isInverse() ? kY : kX;
    const unsigned to = _isInverse() ? kX : kY;
    // Only the end points decide whether an inverse kind is mirrored.
    const double sign = !_isInverse() || at(rows_ - 1, kY, channel) > at(0, kY, channel) ? 1 : -1;
    const auto point = [&](size_t row, unsigned group = 0) {
        return Point{sign * at(row, group + from, channel), at(row, group + to, channel)};
    };
    const double x = sign * input;
    size_t low = 0;
    size_t high = rows_ - 1;
    while (high - low > 1) {
        const size_t middle = (low + high) / 2;
        (point(middle).x > x ? high : low) = middle;
    }
    const Point start = point(low);
    const Point end = point(high);

    if (kind_ >= Kind::Spline) {
        // The second sign undoes the mirroring, since the coefficients apply to unmirrored
        // distances.
        const double distance = sign * (x - start.x);
        double sum = 0;
        for (unsigned group = groups_ - 1; group > 1; --group) {
            // Horner's scheme with the factorials built in: groups 2 and 3 add c2 x d + c3 x d^2 /
            // 2.
            sum = (sum + at(low, group, channel)) * distance / (group - 1);
        }
        return static_cast<float>(start.y + sum);
    }
    // Holds the first value to the left of the curve and for NaN. The second test catches a step
    // and a single row, where the width would be 0.
    if (!(x > start.x) || start.x >= end.x) {
        return static_cast<float>(start.y);
    }
    if (x >= end.x) {
        return static_cast<float>(end.y);
    }
    if (kind_ <= Kind::InversBezier) {
        return static_cast<float>(bisectBezier({start, point(low, kOutgoing), point(high, kIncoming), end}, x));
    }
    const double width = end.x - start.x;
    const double a = (end.x - x) / width;
    const double b = (x - start.x) / width;
    const double bend =
        (a * a * a - a) * at(low, kSecondDerivative, channel) + (b * b * b - b) * at(high, kSecondDerivative, channel);
    // Linear blend plus the spline's bend. For (0, 0), (100, 100), (200, 0) at x = 50 the blend is
    // 50 and the bend adds 0.01125 x 10000 / 6 = 18.75, giving 68.75.
    return static_cast<float>(a * start.y + b * end.y + bend * width * width / 6);
}
